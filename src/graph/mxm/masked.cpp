// C<M> = A B for a sparse mask: C takes the mask's places. Each is the dot product of a row of A with a column of B, or
// a whole row of them is summed up from rows of B, where that is much shorter. Places without a value are marked and
// closed up at the end, unless the caller keeps them.
#include <cstring>

#include "common/road.h"
#include "common/splits.h"
#include "common/team.h"
#include "core/graph/masked_by_rows.h"
#include "graph/forms.h"
#include "graph/kernel_table.h"
#include "graph/mxm/blocks.h"
#include "graph/mxm/drivers.h"
#include "graph/mxm/operands.h"
#include "graph/threads.h"

namespace ozr::graph {
namespace {

// For the three result types, each with narrow and wide indices.
using MaskedRows = int64_t(int64_t first, int64_t end, const kernel::MaskedProduct& product, uint64_t* bits,
                           void* values);
// The slot is 2 * result digit + 1 for wide indices: int64 with wide indices is slot 3.
constexpr auto by_columns_of_b = build_table<MaskedRows, 6>(
    []<int slot>() -> MaskedRows* { return &kernel::masked_rows<product_at<slot / 2>, index_at<slot % 2>>; });
using MaskedRow = int64_t(int64_t row, const kernel::MaskedProduct& product, uint64_t* column_bits, void* sums,
                          uint64_t* row_bits);
constexpr auto by_rows_of_b = build_table<MaskedRow, 6>(
    []<int slot>() -> MaskedRow* { return &kernel::masked_row_by_rows<product_at<slot / 2>, index_at<slot % 2>>; });

template <class P, class I, class V>
int64_t remove_zombies(int64_t nrows, void* ptr, void* idx, void* values) {
  const auto is_alive = [columns = static_cast<const I*>(idx)](int64_t, int64_t place) { return columns[place] >= 0; };
  return kernel::filter_entries<P, I, V>(nrows, ptr, idx, values, is_alive);
}
using RemoveZombies = int64_t(int64_t nrows, void* ptr, void* idx, void* values);
// Values are only moved, not computed with, so their width is enough: fp32 goes as int32_t. 64-bit
// pointers, 64-bit indices and 8-byte values are slot 0 + 2 + 1 = 3.
constexpr auto remove_zombies_from = build_table<RemoveZombies, 8>([]<int slot>() -> RemoveZombies* {
  return &remove_zombies<pointer_at<digit(slot, 4, 2)>, index_at<digit(slot, 2, 2)>,
                         std::conditional_t<slot % 2 == 1, int64_t, int32_t>>;  // of either width
});

// Whether the mask fits the product: a graph_status_code.
int32_t check_mask(int32_t output, graph_matrix_handle* mask, const graph_descriptor* d, bool structure_only) {
  // The result can only have places that the mask lists, so a complement has no way through here.
  if (mask->nrows < 1 || is_set(d, &graph_descriptor::mask, complement_bit)) return OZR_GRAPH_NOT_SUPPORTED;
  if (is_dense_mask(mask)) return OZR_GRAPH_INVALID_VALUE;
  const int32_t status = make_form(mask, false, structure_only);
  // The type of the mask's values matters only if they are read: not by structure, and not for a
  // mask without entries.
  if (status != OZR_GRAPH_SUCCESS || structure_only || !mask->csr.ptr) return status;
  const int32_t type = mask->csr.values.type();
  return type == OZR_GRAPH_BOOL || type == output ? OZR_GRAPH_SUCCESS : OZR_GRAPH_NOT_SUPPORTED;
}

// The mask's rows, starting at place 0 and with zeros for values.
template <class P>
void copy_row_pointers(int64_t rows, const Array& from, const Array& to) {
  // A mask may start at a place other than 0: pointers 5, 7, 10 become 0, 2, 5. Rows + 1 entries
  // are copied, the end of the last row included.
  const P *source = from.as<P>(), base = source[0];
  for (int64_t i = 0; i <= rows; ++i) to.as<P>()[i] = source[i] - base;
}
int32_t copy_structure(const Form& mask, int64_t rows, int64_t nnz, int32_t output, int64_t threads, Form& c) {
  const int32_t ptr_type = mask.ptr.type(), idx_type = mask.idx.type();
  const int64_t idx_size = ozr_graph_sizeof_type(idx_type), value_size = ozr_graph_sizeof_type(output);
  c.ptr = Array::create((rows + 1) * ozr_graph_sizeof_type(ptr_type), ptr_type);
  c.idx = Array::create(nnz * idx_size, idx_type);
  c.values = Array::create(nnz * value_size, output);
  if (!c.ptr || !c.idx || !c.values) return OZR_GRAPH_NO_MEMORY;
  if (ptr_type == OZR_GRAPH_INDEX32) copy_row_pointers<int32_t>(rows, mask.ptr, c.ptr);
  else copy_row_pointers<int64_t>(rows, mask.ptr, c.ptr);
  // Skips what lies before the mask's first place, to agree with the pointers shifted to 0.
  const char* const columns = mask.idx.as<char>() + mask.ptr.index_at(0) * idx_size;
  run_team(threads, [&](Team team) {  // fresh pages cost more than all else here
    const Range mine = block_split(nnz, team.size, team.rank);
    std::memcpy(c.idx.as<char>() + mine.first * idx_size, columns + mine.first * idx_size, mine.count * idx_size);
    std::memset(c.values.as<char>() + mine.first * value_size, 0, mine.count * value_size);
  });
  return OZR_GRAPH_SUCCESS;
}

// Whether the columns of B that the mask asks for are so long that it pays to look for a shorter way, row by row.
bool has_long_columns(const Form& mask, int64_t rows, const Form& b) {
  // Looks at about 256 places spread evenly, not at all of them: 100,000 places give a step of 391
  // and 256 looks. The + 1 keeps the step above 0.
  const int64_t first = mask.ptr.index_at(0), end = mask.ptr.index_at(rows), nnz = end - first, step = nnz / 256 + 1;
  // Small masks don't repay the look. This also keeps looked_at above 0 for the division below.
  if (nnz < 10000) return false;
  int64_t length = 0, looked_at = 0;
  for (int64_t k = first; k < end; k += step, ++looked_at) {
    const int64_t column = mask.idx.index_at(k);
    length += b.ptr.index_at(column + 1) - b.ptr.index_at(column);
  }
  const double mean = static_cast<double>(length) / looked_at;
  // Both must hold: columns longer than 32 on average, and more than 256 entries to read for each
  // row. With 100,000 places and a mean of 40, that is 4,000,000 entries: enough for 10,000 rows
  // (2,560,000), not for 20,000 (5,120,000).
  return mean > 32 && mean * nnz > 256.0 * rows;
}

// Gives the number of zombies, or -1 without memory.
int64_t run_kernels(int32_t output, bool wide_indices, const kernel::MaskedProduct& product, int64_t rows,
                    int64_t columns, int64_t inner, int64_t threads) {
  const int slot = 2 * product_digit(output) + wide_indices;
  const int64_t value_size = ozr_graph_sizeof_type(output);
  const auto rows_are_shorter = wide_indices ? kernel::rows_are_shorter<int64_t> : kernel::rows_are_shorter<int32_t>;
  // masked_product leaves b_rows empty where the way by rows can't serve or wouldn't pay. Then the
  // larger work arrays below aren't allocated either.
  const bool may_choose = product.b_rows.ptr;
  RowQueue queue(rows, threads);
  std::atomic<int64_t> zombies{0};
  run_team(threads, [&](Team) {
    // `bits` has one bit for each column of A, `column_bits` one for each column of C. The + 1
    // covers a last word that is only partly used: 100 columns take 2 words.
    const int64_t words = inner / 64 + 1, column_words = columns / 64 + 1;
    const WorkArray<uint64_t> bits(words);
    const WorkArray<char> values(product.a.values ? inner * value_size : 0);
    // A thread that returns here takes no rows; the queue tells at the end whether rows were left
    // over.
    if (!bits || !values) return;
    std::fill_n(bits.data(), words, 0);
    WorkArray<uint64_t> column_bits;
    WorkArray<kernel::ColumnSum<int64_t>> sums;  // as large for all types
    if (may_choose) {
      column_bits = WorkArray<uint64_t>(column_words);
      sums = WorkArray<kernel::ColumnSum<int64_t>>(columns);
      if (!column_bits || !sums) return;
      std::fill_n(column_bits.data(), column_words, 0);
    }
    // Counted by each thread for itself and added once, which keeps the shared counter out of the
    // loop.
    int64_t mine = 0;
    queue.drain([&](int64_t first, int64_t end) {
      for (int64_t stop; first < end; first = stop) {
        // With a choice to make, rows go one at a time, as neighbours may differ. Without one, the
        // whole range goes to the kernel in a single call.
        stop = may_choose ? first + 1 : end;
        // Both kernels get the same `bits`, which were cleared only once for the thread. Whatever
        // a kernel sets there, it must clear again before the next row.
        if (may_choose && rows_are_shorter(first, product))
          mine += by_rows_of_b[slot](first, product, column_bits.data(), sums.data(), bits.data());
        else mine += by_columns_of_b[slot](first, stop, product, bits.data(), values.data());
      }
    });
    zombies += mine;
  });
  // -1 can't be mistaken for a count: 0 means that every place got a value.
  return queue.finished() ? zombies.load() : -1;
}

}  // namespace

int32_t masked_product(int32_t output, graph_matrix_handle* c, graph_matrix_handle* mask, graph_matrix_handle* a,
                       graph_matrix_handle* b, const graph_descriptor* d) {
  if (!mask) return OZR_GRAPH_NOT_SUPPORTED;
  const bool a_structure = is_set(d, &graph_descriptor::first_input, structure_only_bit);
  const bool b_structure = is_set(d, &graph_descriptor::second_input, structure_only_bit);
  const bool mask_structure = is_set(d, &graph_descriptor::mask, structure_only_bit);
  const bool a_by_columns = is_set(d, &graph_descriptor::first_input, transpose_bit);
  // Turned round against A's flag: a dot product reads B by columns, so a plain B needs its column
  // form and a transposed B its row form.
  const bool b_by_columns = !is_set(d, &graph_descriptor::second_input, transpose_bit);
  const bool keeps_mask = is_set(d, &graph_descriptor::output, keep_mask_structure_bit);

  int32_t status = check_mask(output, mask, d, mask_structure);
  if (status == OZR_GRAPH_SUCCESS) status = make_form(a, a_by_columns, a_structure);
  if (status == OZR_GRAPH_SUCCESS) status = make_form(b, b_by_columns, b_structure);
  if (status != OZR_GRAPH_SUCCESS) return status;
  const View left = view_of(a, a_by_columns), right = view_of(b, b_by_columns);
  status = check_types(*left.form, *right.form, a_structure || b_structure);
  // The result takes over the mask's index types, and the kernels read mask and operands with one
  // width, so these must agree. The mask's values were judged in check_mask.
  if (status == OZR_GRAPH_SUCCESS) status = check_types(mask->csr, *left.form, true);
  if (status != OZR_GRAPH_SUCCESS) return status;
  // `right` is B seen by columns: its rows are C's columns, and its columns are the inner
  // dimension. For A of 3 x 4 and B of 4 x 5, right is 5 x 4 and the mask must be 3 x 5.
  if (left.columns != right.columns || mask->nrows != left.rows || mask->ncols != right.rows)
    return OZR_GRAPH_INVALID_VALUE;

  const int64_t rows = mask->nrows, columns = mask->ncols;
  const bool no_entries = !left.form->ptr || !right.form->ptr;
  // When an operand is empty but the caller keeps the mask's structure, the call goes on: C gets
  // all places of the mask with zeros, and no kernel runs.
  if (!mask->csr.ptr || (no_entries && !keeps_mask)) {
    become_empty(c, rows, columns);
    return OZR_GRAPH_SUCCESS;
  }
  const int64_t base = mask->csr.ptr.index_at(0);
  int64_t nnz = mask->csr.ptr.index_at(rows) - base;
  // Every place of the mask reads a column of B.
  const int64_t threads =
      threads_for(static_cast<double>(nnz) * b->nnz / right.rows, 5e4, 800, {.late = 10, .a_thread = 10});
  Form result;
  // The copy is lighter than the product, so it gets a thread count of its own, at most that of
  // the product.
  status = copy_structure(mask->csr, rows, nnz, output, std::min(threads, threads_for(nnz, 5e4)), result);
  if (status != OZR_GRAPH_SUCCESS) return status;

  const char* mask_values = mask_structure ? nullptr : mask->csr.values.as<char>();
  const bool flags = mask->csr.values.type() == OZR_GRAPH_BOOL;
  const int64_t value_size = ozr_graph_sizeof_type(output);
  const kernel::CompressedRows left_rows = left.arrays(a_structure), right_columns = right.arrays(b_structure);
  const View right_rows = view_of(b, !b_by_columns);
  // B's other form is used if it is already there and agrees in type; it isn't made for this.
  // Without it all rows go by columns of B.
  const bool rows_serve = !no_entries && right_rows.form->ptr && right_rows.form->usable(b->nnz, b_structure) &&
                          check_types(*right.form, *right_rows.form, b_structure) == OZR_GRAPH_SUCCESS;
  const int64_t searchable = no_entries ? 0 : right.form->ptr.index_at(right.rows) / kernel::longest_read_whole;
  // One byte for each full stretch of longest_read_whole entries of B, and one for the rest. Lack
  // of memory here is no error: the call goes on without the array.
  const WorkArray<uint8_t> column_order(searchable > 0 ? searchable + 1 : -1);
  if (column_order) std::fill_n(column_order.data(), searchable + 1, 0);
  // At most one of the two mask pointers is set: bytes for a boolean mask, otherwise values of the
  // result's type. Both are moved on by `base`, so that they run in step with the result's places:
  // base 5 with 4-byte values is 20 bytes. `!keeps_mask` asks for places without a value to be
  // marked.
  kernel::MaskedProduct product{left_rows,
                                right_columns,
                                rows_serve && has_long_columns(mask->csr, rows, *right.form)
                                    ? right_rows.arrays(b_structure)
                                    : kernel::CompressedRows{},
                                left.form->ptr.type() == OZR_GRAPH_INDEX64,
                                result.ptr.data(),
                                result.idx.data(),
                                result.values.data(),
                                mask_values && flags ? reinterpret_cast<const uint8_t*>(mask_values) + base : nullptr,
                                mask_values && !flags ? mask_values + base * value_size : nullptr,
                                !keeps_mask,
                                column_order.data()};
  // The block product needs the mask to be A itself, not just an equal matrix. It uses the values
  // as stored, without as_type, and removes no zombies, since fits_blocks demands that the mask's
  // structure is kept.
  if (!no_entries && mask == a && fits_blocks(output, a, b, d)) {
    OZR_ROAD("graph.mxm.blocks");
    status = multiply_blocks(output, a, product, threads);
    if (status != OZR_GRAPH_SUCCESS) return status;
  } else if (!no_entries) {
    OZR_ROAD("graph.mxm.masked");
    if (product.b_rows.ptr) OZR_ROAD("graph.mxm.masked_by_rows");
    // Values are converted only for operands that aren't taken by structure. The arrays must
    // outlive run_kernels, because `product` gets bare pointers into them.
    const Array left_values = a_structure ? Array() : as_type(output, *left.form, left.rows),
                right_values = b_structure ? Array() : as_type(output, *right.form, right.rows),
                row_values = product.b_rows.values ? as_type(output, *right_rows.form, right_rows.rows) : Array();
    // A null array is a failure only where values were wanted; for an input taken by structure it
    // is the normal case.
    if ((!a_structure && !left_values) || (!b_structure && !right_values) || (product.b_rows.values && !row_values))
      return OZR_GRAPH_NO_MEMORY;
    product.a.values = left_values.data();
    product.b.values = right_values.data();
    product.b_rows.values = row_values.data();
    const int64_t zombies =
        run_kernels(output, left.form->idx.type() == OZR_GRAPH_INDEX64, product, rows, columns, left.columns, threads);
    if (zombies < 0) return OZR_GRAPH_NO_MEMORY;
    if (zombies > 0) {
      const int slot = 4 * pointer_digit(result.ptr.type()) + 2 * index_digit(result.idx.type()) + (value_size == 8);
      const int64_t kept = remove_zombies_from[slot](rows, result.ptr.data(), result.idx.data(), result.values.data());
      // Kept and marked places must add up to the mask's: of 10 places with 3 zombies, 7 remain.
      // Any other sum means that the marks and the count disagree, and c isn't touched.
      if (kept + zombies != nnz) return OZR_GRAPH_INTERNAL_ERROR;
      nnz = kept;
    }
  }
  // c changes only from here on. After zombies were removed, nnz is smaller than the arrays, which
  // keep the length of the mask.
  become_empty(c, rows, columns);
  c->nnz = nnz;
  c->csr = std::move(result);
  return OZR_GRAPH_SUCCESS;
}

}  // namespace ozr::graph
