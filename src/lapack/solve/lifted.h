// Solves with subnormal pivots. The serial kernels multiply by reciprocals, which overflow then; they get the pivots,
// in a copy of the factor, and the right-hand sides in larger units.
#pragma once

#include "core/blas/pivot.h"
#include "core/lapack/symmetric_columns.h"
#include "lapack/packed/solve.h"

namespace ozr::lapack {

template <class T>
struct RightSides {
  int64_t n, count;
  T* b;
  int64_t ldb;

  // To be enlarged, and for what a solve adds up. Solutions can be enlarged instead, but small ones lose digits.
  bool has_room() const {
    using R = real_t<T>;
    constexpr R largest = std::numeric_limits<R>::max() / core::lift<R> / core::lift<R>;
    for (int64_t j = 0; j < count; ++j)
      for (int64_t i = 0; i < n; ++i)
        if (core::size_of(b[i + j * ldb]) > largest) return false;
    return true;
  }
};

// What a factor divides by. A small pivot has a small element on the diagonal; `certain` looks at the pivots
// themselves. lift(copy) multiplies them, and what stands beside them in the solve that divides, by core::lift.
template <class T, class Diagonal, class Certain, class Lift, class Solve>
void solve_with_pivots(const T* factor, int64_t size, const RightSides<T>& x, Diagonal diagonal, Certain certain,
                       Lift lift, Solve solve) {
  bool tiny = false;
  for (int64_t k = 0; k < x.n && x.count > 0; ++k)
    tiny |= core::size_of(diagonal(k)) < std::numeric_limits<real_t<T>>::min();
  const WorkArray<T> copy(tiny && certain() ? size : -1);
  if (!copy) return solve(factor);
  std::copy_n(factor, size, copy.data());
  lift(copy.data());
  const auto enlarge = [&] {
    for (int64_t j = 0; j < x.count; ++j)
      for (int64_t i = 0; i < x.n; ++i) x.b[i + j * x.ldb] *= core::lift<real_t<T>>;
  };
  const bool has_room = x.has_room();
  if (has_room) enlarge();
  solve(copy.data());
  if (!has_room) enlarge();
}

// A triangle with a zero on the diagonal is refused, and the right-hand sides stay as they are.
template <class Diagonal>
bool no_zero(int64_t n, Diagonal diagonal) {
  for (int64_t k = 0; k < n; ++k)
    if (diagonal(k) == decltype(diagonal(k))(0)) return false;
  return true;
}

// ---- L*D*L' and U*D*U' ----

// visit(row, column, whether the element tells the size of its pivot) for all elements of D.
template <class Visit>
void each_of_d(bool upper, int64_t n, const int64_t* ipiv, Visit visit) {
  for (int64_t k = 0; k < n; ++k) {
    const bool single = ipiv[k] > 0 || k + 1 == n;
    visit(k, k, single);
    if (single) continue;
    visit(upper ? k : k + 1, upper ? k + 1 : k, true);
    ++k;
    visit(k, k, false);
  }
}

// columns(factor)(j)[i] is element (i, j).
template <class T, class Columns, class Solve>
void solve_indefinite(bool upper, ozr_in ipiv, const T* factor, int64_t size, const RightSides<T>& x, Columns columns,
                      Solve solve) {
  const auto certain = [&] {
    bool tiny = false;
    each_of_d(upper, x.n, ipiv, [&](int64_t i, int64_t j, bool tells) {
      const T pivot = columns(factor)(j)[i];
      tiny |= tells && core::is_subnormal(pivot) && pivot != T(0);
    });
    return tiny;
  };
  const auto lift = [&](T* copy) {
    each_of_d(upper, x.n, ipiv, [&](int64_t i, int64_t j, bool) { columns(copy)(j)[i] *= core::lift<real_t<T>>; });
  };
  const auto diagonal = [&](int64_t k) { return columns(factor)(k)[k]; };
  solve_with_pivots(factor, size, x, diagonal, certain, lift, solve);
}

template <class T, auto serial>
void full_indefinite_columns(ozr_letter uplo, ozr_in n, ozr_in nrhs, const T* a, ozr_in lda, ozr_in ipiv, T* b,
                             ozr_in ldb, int64_t* info) {
  const auto solve = [&](const T* factor) { serial(uplo, n, nrhs, factor, lda, ipiv, b, ldb, info); };
  if (*n < 1 || *lda < *n || *ldb < *n) return solve(a);
  const auto columns = [&]<class E>(E* factor) { return kernel::FullColumns<E>{factor, *lda}; };
  solve_indefinite(is(uplo, 'U'), ipiv, a, (*n - 1) * *lda + *n, {*n, *nrhs, b, *ldb}, columns, solve);
}

template <class T, auto serial>
void packed_indefinite_columns(ozr_letter uplo, ozr_in n, ozr_in nrhs, const T* ap, ozr_in ipiv, T* b, ozr_in ldb,
                               int64_t* info) {
  const auto solve = [&](const T* factor) { serial(uplo, n, nrhs, factor, ipiv, b, ldb, info); };
  if (*n < 1 || *ldb < *n) return solve(ap);
  const bool upper = is(uplo, 'U');
  const auto columns = [&]<class E>(E* factor) { return kernel::PackedColumns<E>{factor, *n, upper}; };
  solve_indefinite(upper, ipiv, ap, *n * (*n + 1) / 2, {*n, *nrhs, b, *ldb}, columns, solve);
}

// ---- Triangles: real kernels do divide ----

template <class T>
void packed_triangle_columns(ozr_letter uplo, ozr_letter trans, ozr_letter diag, ozr_in n, ozr_in nrhs, const T* ap,
                             T* b, ozr_in ldb, int64_t* info) {
  const auto solve = [&](const T* factor) { tptrs_columns(uplo, trans, diag, n, nrhs, factor, b, ldb, info); };
  if (!is_complex<T> || !is(diag, 'N') || *n < 1 || *ldb < *n) return solve(ap);
  const kernel::PackedColumns<const T> columns{ap, *n, is(uplo, 'U')};
  const int64_t size = *n * (*n + 1) / 2;
  const auto diagonal = [&](int64_t k) { return columns(k)[k]; };
  const auto lift = [&](T* copy) {
    for (int64_t i = 0; i < size; ++i) copy[i] *= core::lift<real_t<T>>;
  };
  solve_with_pivots(
      ap, size, {*n, *nrhs, b, *ldb}, diagonal, [&] { return no_zero(*n, diagonal); }, lift, solve);
}

// The first `rows` of the band's `height` ones are the triangle that divides.
template <class T, class Solve>
void solve_band(int64_t rows, int64_t height, int64_t diagonal_row, const T* ab, int64_t ldab, const RightSides<T>& x,
                Solve solve) {
  if (!is_complex<T> || rows < 1 || height < rows || ldab < height || x.n < 1 || x.ldb < x.n) return solve(ab);
  const auto diagonal = [&](int64_t k) { return ab[diagonal_row + k * ldab]; };
  const auto lift = [&](T* copy) {
    for (int64_t j = 0; j < x.n; ++j)
      for (int64_t i = 0; i < rows; ++i) copy[i + j * ldab] *= core::lift<real_t<T>>;
  };
  solve_with_pivots(
      ab, (x.n - 1) * ldab + height, x, diagonal, [&] { return no_zero(x.n, diagonal); }, lift, solve);
}

template <class T>
void gbtrs_columns(ozr_letter trans, ozr_in n, ozr_in kl, ozr_in ku, ozr_in nrhs, const T* ab, ozr_in ldab, ozr_in ipiv,
                   T* b, ozr_in ldb, int64_t* info) {
  const int64_t above = *kl + *ku;
  solve_band(above + 1, above + 1 + *kl, above, ab, *ldab, {*n, *nrhs, b, *ldb},
             [&](const T* factor) { kernel::gbtrs(trans, n, kl, ku, nrhs, factor, ldab, ipiv, b, ldb, info); });
}

template <class T>
void tbtrs_columns(ozr_letter uplo, ozr_letter trans, ozr_letter diag, ozr_in n, ozr_in kd, ozr_in nrhs, const T* ab,
                   ozr_in ldab, T* b, ozr_in ldb, int64_t* info) {
  const int64_t rows = is(diag, 'N') ? *kd + 1 : 0;
  solve_band(rows, rows, is(uplo, 'U') ? *kd : 0, ab, *ldab, {*n, *nrhs, b, *ldb},
             [&](const T* factor) { kernel::tbtrs(uplo, trans, diag, n, kd, nrhs, factor, ldab, b, ldb, info); });
}

}  // namespace ozr::lapack
