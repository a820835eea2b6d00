// Products of two sparse matrices into a sparse one: all of A B, and the upper triangle of X X^H.
#include "sparse/by_sparse/drivers.h"
#include "sparse/utilities.h"

namespace ozr::sparse {
namespace {

template <Cut cut, class T, class I>
int multiply(int stage, const Rows<T, I>& a, const Rows<T, I>& b, int64_t columns, Places<T, I> places) {
  const int64_t size = a.block_size, work = work_of(a, b);
  const Rows<T, I> c{a.rows, columns, size, 0, a.block_layout & b.block_layout};
  if (size == 1) return build_stage(stage, Product<T, I, Scalars, cut>{a, b}, c, work, places);
  const BlockProduct<T> blocks(size, a.block_layout, b.block_layout, c.block_layout, size);
  return build_stage(stage, Product<T, I, BlockProduct<T>, cut>{a, b, blocks}, c, work, places);
}

template <class T, class I>
int spmm(OZR_SPMM(T, I), I a_layout = 0, I b_layout = 0, I size = 1) {
  return multiply<Cut::whole, T, I>(stage, OZR_ROWS(a, m, size, a_layout), OZR_ROWS(b, 0, size, b_layout), n,
                                    {c_base, c_values, c_index, c_start});
}

// There are no patterns here, and the entries are always new arrays. A failure writes no place but to forget the row
// pointers it took.
template <class T, class I>
int syrk(OZR_SYRK(T, I), I layout = 0, I size = 1) {
  if (stage != OZR_SPARSE_STAGE_COUNT && stage != OZR_SPARSE_STAGE_FINISH) stage = OZR_SPARSE_STAGE_ALL;
  Rows<T, I> left = OZR_ROWS(a, m, size, layout), right = OZR_ROWS(at, k, size, layout);
  if (op != OZR_SPARSE_PLAIN) std::swap(left, right);
  T* values = nullptr;
  I *index = nullptr, *start = counts_rows(stage) ? nullptr : std::exchange(*c_start, nullptr);
  if (const int status = multiply<Cut::upper, T, I>(stage, left, right, left.rows, {c_base, &values, &index, &start}))
    return status;
  *c_values = values;
  *c_index = index;
  *c_start = start;
  return OZR_SPARSE_SUCCESS;
}

template <class T, class I>
int prepare_factors(Handle<T, I>& h, bool sorted) {
  const int status = sorted ? make_sorted(*h.inner) : OZR_SPARSE_SUCCESS;
  return status ? status : make_transposed(h, OZR_SPARSE_CONJUGATE_TRANSPOSE);
}

}  // namespace

// clang-format off
#define SPMM m, n, OZR_PASS(a), OZR_PASS(b), OZR_PASS_PLACES, stage
#define SYRK stage, op, m, k, OZR_PASS(a), OZR_PASS(at), OZR_PASS_PLACES
#define EXPORT(w, p, T, I)                                                                                     \
  OZR_DRIVER(p, csr__g_n_spmm, w)(OZR_SPMM(T, I)) { return spmm<T, I>(SPMM); }                                 \
  OZR_DRIVER(p, bsr__g_n_spmm, w)(OZR_SPMM(T, I), I a_layout, I b_layout, I size) {                            \
    return spmm<T, I>(SPMM, a_layout, b_layout, size);                                                         \
  }                                                                                                            \
  OZR_DRIVER(p, csr__g_n_syrk, w)(OZR_SYRK(T, I)) { return syrk<T, I>(SYRK); }                                 \
  OZR_DRIVER(p, bsr__g_n_syrk, w)(OZR_SYRK(T, I), I layout, I size) { return syrk<T, I>(SYRK, layout, size); } \
  OZR_DRIVER(p, prepare_factors, w)(Opaque<I>* a, int32_t sorted) { return prepare_factors(*typed<T>(a), sorted); }
OZR_FOR_SPARSE(EXPORT)
// clang-format on

}  // namespace ozr::sparse
