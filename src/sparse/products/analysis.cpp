// The analyses of mv, dotmv and mm: which procedure serves a request, and what it needs.
#include "core/sparse/analyses.h"
#include "sparse/products/procedures.h"
#include "sparse/products/slices.h"

namespace ozr::sparse {
namespace {

constexpr int most_row_parts = 1022;

// Whether op(A) is a general matrix that the handle has, or can make of a triangle.
template <class T, class I>
bool is_whole(const Request<T, I>& r) {
  const Descriptor d = r.descriptor;
  return d.type == OZR_SPARSE_GENERAL ||
         (d.type == OZR_SPARSE_SYMMETRIC && !is_unit(d) && r.op != OZR_SPARSE_CONJUGATE_TRANSPOSE);
}

// Makes the multiplied matrix. Rows with gaps are left to the default procedure.
template <class T, class I>
int prepare_matrix(Handle<T, I>& h, const Request<T, I>& r) {
  const bool symmetric = r.descriptor.type == OZR_SPARSE_SYMMETRIC;
  if (!(symmetric ? *h.inner : matrix_of(h, r.op)).three_array()) return OZR_SPARSE_NOT_SUPPORTED;
  return symmetric ? make_general_form(h, Mirror::of(r.descriptor)) : OZR_SPARSE_SUCCESS;
}

// A product with a vector that fits the cache of one processor stays on its cores.
template <class T, class I>
int row_parts(const Head& h, const Rows<T, I>& a, int kind) {
  const int threads = std::min(ozr_serv_get_max_threads(), most_row_parts);
  if (h.format != OZR_SPARSE_CSR || kind == OZR_SPARSE_MM || h.kernel_branch != avx2_branch) return threads;
  const int64_t bytes = a.nnz() * (sizeof(T) + sizeof(I)) + (a.rows + 1) * sizeof(I) + 2 * a.rows * sizeof(T);
  return bytes < 1 << 20 ? std::min(threads, ozr_serv_get_ncorespercpu()) : threads;
}

// Balances the blocks that count. Null without memory.
template <class T, class I>
Owned<Partition> partition_rows(const Rows<T, I>& a, BlockCut cut, int parts) {
  const bool whole = cut.lower && cut.upper;
  Array<int64_t> in_triangle;
  if (!whole) {
    if (!in_triangle.take(a.rows + 1, 0)) return nullptr;
    for_rows(a, [&](int64_t i) {
      for (int64_t k = a.first(i); k < a.end(i); ++k)
        in_triangle[i + 1] += cut.lower ? a.column(k) <= i : a.column(k) >= i;
    });
    std::partial_sum(in_triangle.data(), in_triangle.data() + a.rows + 1, in_triangle.data());
  }
  const auto before = [&](int64_t row) { return whole ? a.first(row) : in_triangle[row]; };
  auto partition = make<Partition>();
  if (!partition || !partition->cut(a.rows, parts, before(a.rows) * a.area(), before)) return nullptr;
  return partition;
}

template <class T, class I>
int install_on_rows(Handle<T, I>& h, Request<T, I>& r, typename Request<T, I>::Procedure procedure) {
  if (const int status = prepare_matrix(h, r)) return status;
  Matrix<T, I>& a = multiplied_matrix(h, r.op, r.descriptor);
  const BlockCut cut = cut_of(r.op, r.descriptor);
  Slot& slot = partition_slot(a.optimized, cut);
  if (!slot) slot = partition_rows(a, cut, row_parts(h, a, r.kind));
  if (!slot) return OZR_SPARSE_NO_MEMORY;
  r.procedure = procedure;
  return OZR_SPARSE_SUCCESS;
}

// dotmv has no DIA kernel.
template <class T, class I>
std::optional<SliceLayout> choose_layout(const Head& h, const Rows<T, I>& a, const Request<T, I>& r) {
  if (h.memory_hint != OZR_SPARSE_ALLOW_COPIES) return {};
  if (r.expected_calls == OZR_SPARSE_CALLS_FORCE_ESB) return SliceLayout::esb;
  const auto layout = r.expected_calls == OZR_SPARSE_CALLS_FORCE_DIA ? SliceLayout::dia : Slices<T, I>::inspect(a);
  return layout == SliceLayout::dia && r.kind == OZR_SPARSE_DOTMV ? std::nullopt : layout;
}

// Also dotmv. Where a copy in slices can't be made, the rows serve.
template <class T, class I>
int analyse_csr_mv(Handle<T, I>& h, Request<T, I>& r) {
  using Procedures = VectorProcedures<T, I>;
  if (!is_whole(r)) return OZR_SPARSE_NOT_SUPPORTED;
  if (const int status = prepare_matrix(h, r)) return status;
  Matrix<T, I>& a = multiplied_matrix(h, r.op, r.descriptor);
  if (const auto layout = choose_layout(h, a, r)) {
    Slot& slot = slot_of(a.optimized, *layout);
    if (!slot) slot = Slices<T, I>::build(a, *layout);
    if (slot) r.procedure = layout == SliceLayout::esb ? Procedures::esb : Procedures::dia;
  }
  return r.procedure ? OZR_SPARSE_SUCCESS : install_on_rows(h, r, Procedures::csr);
}

template <class T, class I>
int analyse_bsr_mv(Handle<T, I>& h, Request<T, I>& r) {
  const Descriptor d = r.descriptor;
  const bool triangle = d.type == OZR_SPARSE_BLOCK_TRIANGULAR || (d.type == OZR_SPARSE_TRIANGULAR && !is_unit(d));
  const bool whole = is_whole(r) && (d.type == OZR_SPARSE_GENERAL || !h.layout_mismatch);
  return whole || triangle ? install_on_rows(h, r, BlockProcedures<T, I>::mv) : OZR_SPARSE_NOT_SUPPORTED;
}

// Other descriptors take the classic runs, which the default procedure picks at the call.
template <class T, class I>
int analyse_mm(Handle<T, I>& h, Request<T, I>& r) {
  if (is_whole(r)) return install_on_rows(h, r, analysed_mm<T, I>);
  return h.format == OZR_SPARSE_CSR ? OZR_SPARSE_SUCCESS : OZR_SPARSE_NOT_SUPPORTED;
}

}  // namespace

OZR_SPARSE_EXPORT_ANALYSIS(csr_mv, analyse_csr_mv)
OZR_SPARSE_EXPORT_ANALYSIS(csr_dotmv, analyse_csr_mv)
OZR_SPARSE_EXPORT_ANALYSIS(bsr_mv, analyse_bsr_mv)
OZR_SPARSE_EXPORT_ANALYSIS(csr_mm, analyse_mm)
OZR_SPARSE_EXPORT_ANALYSIS(bsr_mm, analyse_mm)

}  // namespace ozr::sparse
