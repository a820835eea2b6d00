// The steps of sparse products under the names by which the library exports them, on plain arrays.
//
// Operands are a base, values, columns, and the starts and ends of rows. A sparse result goes in and out by three
// places: values, columns, row pointers. Its arrays go back by ozr_serv_free; a failure leaves null. Block layouts are
// 0 by rows, else by columns; a result lies by columns if both factors do.
#include "sparse/by_sparse/drivers.h"

namespace ozr::sparse {
namespace {

template <class T, class I>
Rows<T, I> operand(int64_t rows, int64_t columns, int64_t base, const T* values, const I* index, const I* start,
                   const I* end, int64_t layout, int64_t size) {
  Rows<T, I> a = spblas::operand(rows, base, values, index, start, end);
  a.cols = columns;
  a.block_size = size;
  a.block_layout = layout != 0;
  return a;
}

// Lends the caller's arrays to a matrix for one stage.
template <class T, class I, class Step>
int run(int stage, const Rows<T, I>& shape, T** values, I** index, I** start, Step step) {
  const bool finish = stage == OZR_SPARSE_STAGE_FINISH;
  Matrix<T, I> c;
  static_cast<Rows<T, I>&>(c) = shape;
  if (!counts_rows(stage)) c.own_start = Array<I>(*start);
  if (finish) c.own_index = Array<I>(*index);
  if (finish || stage == OZR_SPARSE_STAGE_ALL) c.own_values = Array<T>(*values);
  const int status = step(c);
  *start = c.own_start.hand_over();
  *index = c.own_index.hand_over();
  *values = c.own_values.hand_over();
  return status;
}

template <class T, class I>
int spmm(I m, I n, I a_base, const T* a_values, const I* a_index, const I* a_start, const I* a_end, I b_base,
         const T* b_values, const I* b_index, const I* b_start, const I* b_end, I c_base, T** c_values, I** c_index,
         I** c_start, int32_t stage, I a_layout = 0, I b_layout = 0, I size = 1) {
  const auto a = operand(m, 0, a_base, a_values, a_index, a_start, a_end, a_layout, size);
  const auto b = operand(0, n, b_base, b_values, b_index, b_start, b_end, b_layout, size);
  return run<T, I>(stage, {m, n, size, c_base != 0, a_layout && b_layout}, c_values, c_index, c_start,
                   [&](Matrix<T, I>& c) { return make_product(stage, a, b, c); });
}

// The upper triangle of A At for op PLAIN, else of At A, where A is m by k. There are no patterns, and the entries are
// always new arrays.
template <class T, class I>
int syrk(int32_t stage, int32_t op, I m, I k, int32_t a_base, const T* a_values, const I* a_index, const I* a_start,
         const I* a_end, int32_t at_base, const T* at_values, const I* at_index, const I* at_start, const I* at_end,
         int32_t c_base, T** c_values, I** c_index, I** c_start, I layout = 0, I size = 1) {
  if (stage != OZR_SPARSE_STAGE_COUNT && stage != OZR_SPARSE_STAGE_FINISH) stage = OZR_SPARSE_STAGE_ALL;
  auto left = operand(m, k, a_base, a_values, a_index, a_start, a_end, layout, size);
  auto right = operand(k, m, at_base, at_values, at_index, at_start, at_end, layout, size);
  if (op != OZR_SPARSE_PLAIN) std::swap(left, right);
  *c_values = nullptr;
  *c_index = nullptr;
  return run<T, I>(stage, {left.rows, left.rows, size, c_base != 0, layout != 0}, c_values, c_index, c_start,
                   [&](Matrix<T, I>& c) { return make_square(stage, left, right, c); });
}

// A B At for op PLAIN, else At B A. At has the base of A, whatever at_base says.
template <class T, class I>
int sypr(int32_t stage, int32_t op, I m, I k, int32_t a_base, const T* a_values, const I* a_index, const I* a_start,
         const I* a_end, int32_t, const T* at_values, const I* at_index, const I* at_start, const I* at_end,
         const Descriptor* db, Opaque<I>* b, int32_t c_base, T** c_values, I** c_index, I** c_start, I a_layout = 0,
         I b_layout = 0, I size = 1) {
  auto left = operand(m, k, a_base, a_values, a_index, a_start, a_end, a_layout, size);
  auto right = operand(k, m, a_base, at_values, at_index, at_start, at_end, a_layout, size);
  if (op != OZR_SPARSE_PLAIN) std::swap(left, right);
  return run<T, I>(stage, {left.rows, left.rows, size, c_base != 0, a_layout && b_layout}, c_values, c_index, c_start,
                   [&](Matrix<T, I>& c) { return make_triple<T, I>(stage, left, *typed<T>(b)->inner, *db, right, c); });
}

template <class T, class I>
int spmmd(I m, I n, I a_base, const T* a_values, const I* a_index, const I* a_start, const I* a_end, I b_base,
          const T* b_values, const I* b_index, const I* b_start, const I* b_end, T* c, int32_t layout, I ldc, T alpha,
          T beta, I a_layout = 0, I b_layout = 0, I size = 1) {
  add_product<T, I>(operand(m, 0, a_base, a_values, a_index, a_start, a_end, a_layout, size),
                    operand(0, n, b_base, b_values, b_index, b_start, b_end, b_layout, size),
                    {c, ldc, layout != OZR_SPARSE_BY_ROWS, alpha, beta});
  return OZR_SPARSE_SUCCESS;
}

}  // namespace

// clang-format off
#define OPERAND(Base, T, I) Base, const T*, const I*, const I*, const I*
#define PLACES(Base, T, I) Base, T**, I**, I**
#define NAMED(w, p, name, body, ...) OZR_EXPORT(int32_t, ozr_sparse_##p##_##name##_##w, body, __VA_ARGS__)
#define SPMM(T, I) I, I, OPERAND(I, T, I), OPERAND(I, T, I), PLACES(I, T, I), int32_t
#define SYRK(T, I) int32_t, int32_t, I, I, OPERAND(int32_t, T, I), OPERAND(int32_t, T, I), PLACES(int32_t, T, I)
#define SYPR(T, I) int32_t, int32_t, I, I, OPERAND(int32_t, T, I), OPERAND(int32_t, T, I), const Descriptor*, Opaque<I>*, \
                   PLACES(int32_t, T, I)
#define SPMMD(T, I) I, I, OPERAND(I, T, I), OPERAND(I, T, I), T*, int32_t, I, T, T

#define EXPORT(w, p, T, I)                                            \
  NAMED(w, p, csr__g_n_spmm, (spmm<T, I>), SPMM(T, I))                \
  NAMED(w, p, bsr__g_n_spmm, (spmm<T, I>), SPMM(T, I), I, I, I)       \
  NAMED(w, p, csr__g_n_syrk, (syrk<T, I>), SYRK(T, I))                \
  NAMED(w, p, bsr__g_n_syrk, (syrk<T, I>), SYRK(T, I), I, I)          \
  NAMED(w, p, csr__g_n_sypr, (sypr<T, I>), SYPR(T, I))                \
  NAMED(w, p, bsr__g_n_sypr, (sypr<T, I>), SYPR(T, I), I, I, I)       \
  NAMED(w, p, csr_ng_n_spmmd, (spmmd<T, I>), SPMMD(T, I))             \
  NAMED(w, p, bsr_ng_n_spmmd, (spmmd<T, I>), SPMMD(T, I), I, I, I)
OZR_FOR_SPARSE(EXPORT)
// clang-format on

}  // namespace ozr::sparse
