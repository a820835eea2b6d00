// A mask without a pattern of its own: a whole matrix of values, laid over a finished product.
#include "graph/kernel_table.h"
#include "graph/mxm/drivers.h"
#include "graph/mxm/operands.h"

namespace ozr::graph {
namespace {

// `mask` has a value for each of the nrows x ncols places.
using ApplyMask = int64_t(int64_t nrows, int64_t ncols, const void* mask, bool complement, void* ptr, void* idx,
                          void* values);

// Keeps the entries whose place in the mask isn't zero, or is zero with `complement`. The mask
// lies row after row: with 4 columns, row 2 and column 3 are at 2 * 4 + 3 = 11. Gives the number
// of entries kept.
template <class P, class I, class V>
int64_t apply_mask(int64_t nrows, int64_t ncols, const void* mask_any, bool complement, void* ptr, void* idx,
                   void* values) {
  const auto selects = [=, mask = static_cast<const V*>(mask_any), columns = static_cast<const I*>(idx)](
                           int64_t row, int64_t place) {
    return (mask[row * ncols + columns[place]] != V(0)) != complement;
  };
  return kernel::filter_entries<P, I, V>(nrows, ptr, idx, values, selects);
}
// 2 pointer types x 2 index types x 5 value types. 32-bit pointers, 32-bit indices and float
// values are slot 10 + 0 + 2 = 12.
constexpr auto apply_dense_matrix_mask = build_table<ApplyMask, 20>([]<int slot>() -> ApplyMask* {
  return &apply_mask<pointer_at<digit(slot, 10, 2)>, index_at<digit(slot, 5, 2)>, value_at<digit(slot, 1, 5)>>;
});

}  // namespace

// A matrix with no arrays at all isn't dense: it goes on as a sparse mask without entries.
bool is_dense_mask(const graph_matrix_handle* mask) { return !mask->csr.ptr && !mask->csr.idx && mask->csr.values; }

int32_t ozr_graph_is_supported_apply_matrix_mask_thr(int32_t value_type, const graph_matrix_handle* mask,
                                                     const graph_descriptor* descriptor) {
  // One value type serves mask and product in apply_mask, so the two must agree.
  const bool supported = is_dense_mask(mask) && !is_set(descriptor, &graph_descriptor::mask, structure_only_bit) &&
                         mask->csr.values.type() == value_type;
  return supported ? OZR_GRAPH_SUCCESS : OZR_GRAPH_NOT_SUPPORTED;
}

int32_t ozr_graph_apply_matrix_mask_thr(graph_matrix_handle* product, const graph_matrix_handle* mask,
                                        const graph_descriptor* descriptor) {
  if (mask->nrows != product->nrows || mask->ncols != product->ncols || mask->csc.values)
    return OZR_GRAPH_INVALID_VALUE;
  // The entries are filtered in place: the count shrinks, the arrays aren't allocated anew.
  if (product->nnz > 0) {
    const Form& rows = product->csr;
    if (!rows.ptr) return OZR_GRAPH_NOT_SUPPORTED;  // the mask lies by rows, the product by columns
    ApplyMask* apply = apply_dense_matrix_mask[10 * pointer_digit(rows.ptr.type()) + 5 * index_digit(rows.idx.type()) +
                                               value_digit(rows.values.type())];
    const bool complement = is_set(descriptor, &graph_descriptor::mask, complement_bit);
    product->nnz = apply(product->nrows, product->ncols, mask->csr.values.data(), complement, rows.ptr.data(),
                         rows.idx.data(), rows.values.data());
  }
  // Reached by a product that came without entries and without row pointers. One that lost its
  // last entry to the mask keeps its pointers.
  if (product->nnz == 0 && !product->csr.ptr) become_empty(product, mask->nrows, mask->ncols);
  return OZR_GRAPH_SUCCESS;
}

}  // namespace ozr::graph
