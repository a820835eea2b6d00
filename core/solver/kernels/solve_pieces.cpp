#include "core/solver/kernels/solve_pieces.h"

#include <algorithm>

#include "core/blas/kernels.h"
#include "core/solver/threaded.h"

namespace ozr::solver {
namespace {

constexpr int64_t columns_at_once = 64;

// With fewer right sides, packing a panel for the BLAS costs more than it gains; with fewer columns, so does the call.
template <class T>
bool worth_product(int64_t width, int64_t count) {
  return is_complex<T> ? count >= 4 && width >= 8 : count >= 16 && width >= 16;
}
template <class T>
void conjugate_rows(int64_t rows, const Columns<T>& x) {
  for (int64_t c = 0; c < x.count; ++c)
    for (int64_t i = 0; i < rows; ++i) x.x[i + c * x.ld] = conjugate(x.x[i + c * x.ld]);
}

// visit(x, to, work) for as many of their columns at a time as the work space holds.
template <class T, class Visit>
void in_batches(const SolveBlock<T>& a, T* work, const Columns<T>& x, const Columns<T>& to, Visit visit) {
  if (a.rows <= 0 || a.columns <= 0) return;
  for (int64_t first = 0; first < x.count; first += columns_at_once) {
    const int64_t n = std::min(columns_at_once, x.count - first);
    visit(Columns<T>{x.x + first * x.ld, n, x.ld}, Columns<T>{to.x + first * to.ld, n, to.ld},
          Columns<T>{work, n, a.rows});
  }
}

}  // namespace

template <class T>
bool worth_blocked_triangle(int64_t width, int64_t count) {
  return width >= 32 && worth_product<T>(width, count);
}

template <class T>
void subtract_block(const SolveBlock<T>& a, bool transposed, const Columns<T>& x, const Columns<T>& y) {
  if (!worth_product<T>(a.columns, x.count))
    return transposed ? subtract_transposed_product(a, x, y) : subtract_product(a, x, y);
  const char* const op = !transposed ? "N" : a.conjugated ? "C" : "T";
  const int64_t depth = transposed ? a.rows : a.columns, rows = transposed ? a.columns : a.rows;
  const T minus_one(-1), one(1);
  if (rows > 0 && depth > 0)
    kernel::gemm(op, "N", &rows, &x.count, &depth, &minus_one, a.values, &a.ld, x.x, &x.ld, &one, y.x, &y.ld);
}

template <class T>
void solve_block(const SolveBlock<T>& a, SolveTriangle shape, const Columns<T>& own) {
  if (!worth_blocked_triangle<T>(a.rows, own.count)) return solve_triangle(a, shape, own);
  const T one(1);
  if (a.conjugated) conjugate_rows(a.rows, own);
  kernel::trsm("L", shape.lower ? "L" : "U", shape.transposed ? "T" : "N", shape.unit ? "U" : "N", &a.rows, &own.count,
               &one, a.values, &a.ld, own.x, &own.ld);
  if (a.conjugated) conjugate_rows(a.rows, own);
}

template <class I, class T>
void subtract_from_rows(const Piece<I, T>& piece, T* work, const Columns<T>& all_x, const Columns<T>& all_to) {
  const SolveBlock<T>& a = piece.a;
  in_batches(a, work, all_x, all_to, [&](const Columns<T>& x, const Columns<T>& to, const Columns<T>& below) {
    const Columns<T> own = from_row(x, piece.first_column);
    const T minus_one(-1), zero(0);
    const int64_t n = x.count;
    if (!worth_product<T>(a.columns, n)) {
      std::fill_n(work, a.rows * n, zero);
      subtract_product(a, own, below);
    } else if (!a.conjugated) {
      kernel::gemm("N", "N", &a.rows, &n, &a.columns, &minus_one, a.values, &a.ld, own.x, &own.ld, &zero, work,
                   &a.rows);
    } else {  // the BLAS conjugate only what they transpose too, so this product is formed transposed
      kernel::gemm("T", "C", &n, &a.rows, &a.columns, &minus_one, own.x, &own.ld, a.values, &a.ld, &zero, work, &n);
      for (int64_t c = 0; c < n; ++c) piece.add(work + c, n, to.x + c * to.ld);
      return;
    }
    for (int64_t c = 0; c < n; ++c) piece.add(work + c * a.rows, 1, to.x + c * to.ld);
  });
}

template <class I, class T>
void subtract_from_columns(const Piece<I, T>& piece, T* work, const Columns<T>& all_x, const Columns<T>& all_to) {
  const SolveBlock<T>& a = piece.a;
  in_batches(a, work, all_x, all_to, [&](const Columns<T>& x, const Columns<T>& to, const Columns<T>& below) {
    const Columns<T> own = from_row(to, piece.first_column);
    for (int64_t c = 0; c < x.count; ++c) piece.gather(x.x + c * x.ld, work + c * a.rows);
    if (!worth_product<T>(a.columns, x.count)) return subtract_transposed_product(a, below, own);
    const T minus_one(-1), one(1);
    kernel::gemm(a.conjugated ? "C" : "T", "N", &a.columns, &x.count, &a.rows, &minus_one, a.values, &a.ld, work,
                 &a.rows, &one, own.x, &own.ld);
  });
}

template <class T>
int64_t solve_work_size(int64_t tallest, int64_t columns) {
  constexpr int64_t line = 128 / sizeof(T);
  return (tallest * std::min(columns, columns_at_once) / line + 1) * line;
}

#define INSTANTIATE_SIZE(p, T)                                                                    \
  template int64_t solve_work_size<T>(int64_t, int64_t);                                          \
  template bool worth_blocked_triangle<T>(int64_t, int64_t);                                      \
  template void subtract_block(const SolveBlock<T>&, bool, const Columns<T>&, const Columns<T>&); \
  template void solve_block(const SolveBlock<T>&, SolveTriangle, const Columns<T>&);
OZR_FOR_ELEMENTS(INSTANTIATE_SIZE)
#define INSTANTIATE(I, T)                                                                         \
  template void subtract_from_rows(const Piece<I, T>&, T*, const Columns<T>&, const Columns<T>&); \
  template void subtract_from_columns(const Piece<I, T>&, T*, const Columns<T>&, const Columns<T>&);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
