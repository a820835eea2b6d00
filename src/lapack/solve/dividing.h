// Solves that divide by pivots. The published ones multiply by reciprocals, which overflow for subnormal pivots. Those
// with triangles are plain loops, as hardly anybody needs them.
#pragma once

#include "core/blas/pivot.h"
#include "core/blas/symmetric_columns.h"
#include "lapack/packed/solve.h"

namespace ozr::lapack {

// Solves triangular, banded and symmetric indefinite systems in place, one column at a time, with
// division where a reciprocal of the pivot would not do. Each routine ending in _columns describes
// the caller's arrays by a Triangle or an IndefiniteFactor, which copy no elements, and asks
// must_divide. It then calls the kernel with all columns or with none, so that arguments are
// checked and info is set either way. The loops here follow only if the kernel got no columns and
// left info at zero.
template <class T>
T quotient(T x, const T& pivot) {
  if (!core::is_subnormal(pivot)) return x / pivot;
  // Works in place on a vector of one element, here the local copy of x.
  core::divide_by_pivot(1, pivot, &x);
  return x;
}

// ---- Triangles: real kernels do divide ----

// columns(k)[i] is element (i, k), which is not zero up to `width` places beside the diagonal.
template <class Columns>
struct Triangle {
  bool upper;
  // A full triangle has width n, which cuts nothing off.
  int64_t n, width;
  Columns columns;

  // Without transposition, a finished x[k] is subtracted from the rows still open. Transposed,
  // column k serves as a row, and x[k] collects the finished unknowns before its division.
  template <class T>
  void solve(char trans, T* x) const {
    // Lower triangles start at the top and upper ones at the bottom; transposition swaps the two.
    const bool plain = trans == 'N', forward = upper != plain;
    for (int64_t step = 0; step < n; ++step) {
      const int64_t k = forward ? step : n - 1 - step;
      const auto* const column = columns(k);
      const auto element = [&](int64_t i) { return trans == 'C' ? conjugate(column[i]) : column[i]; };
      // The neighbours of k without the diagonal: for n = 10, width = 2 and k = 5 these are rows 3
      // and 4 in an upper triangle, 6 and 7 in a lower one.
      const int64_t first = upper ? std::max<int64_t>(0, k - width) : k + 1;
      const int64_t end = upper ? k : std::min(n, k + 1 + width);
      // Must come before the loop, which subtracts multiples of the final x[k].
      if (plain) x[k] = quotient(x[k], column[k]);
      for (int64_t i = first; i < end; ++i) {
        if (plain) x[i] -= column[i] * x[k];
        else x[k] -= element(i) * x[i];
      }
      // Must come after the loop, when all other terms of the equation are gone.
      if (!plain) x[k] = quotient(x[k], element(k));
    }
  }
  // Whether the published solve would overflow. It refuses triangles with a zero on the diagonal.
  bool must_divide() const {
    using T = std::decay_t<decltype(columns(0)[0])>;
    const auto diagonal = [&](int64_t k) { return columns(k)[k]; };
    // Real types leave at once, as their kernels divide anyway.
    if (!is_complex<T> || !core::has_subnormal_pivot(n, diagonal)) return false;
    for (int64_t k = 0; k < n; ++k)
      if (diagonal(k) == T(0)) return false;
    return true;
  }
};

// Solves with a packed triangle. An implied unit diagonal needs no division, so only diag = 'N'
// can lead to the loops here.
template <class T>
void packed_triangle_columns(ozr_letter uplo, ozr_letter trans, ozr_letter diag, ozr_in n, ozr_in nrhs, const T* ap,
                             T* b, ozr_in ldb, int64_t* info) {
  const bool upper = is(uplo, 'U');
  const Triangle<kernel::PackedColumns<const T>> triangle{upper, *n, *n, {ap, *n, upper}};
  // must_divide stands last because it reads the diagonal.
  const bool divides = is(diag, 'N') && *nrhs > 0 && *ldb >= *n && triangle.must_divide();
  const int64_t others = divides ? 0 : *nrhs;  // with 0 columns the kernel only checks the arguments
  tptrs_columns(uplo, trans, diag, n, &others, ap, b, ldb, info);
  // The difference is either nrhs or 0, so no column is solved twice.
  for (int64_t j = 0; j < *nrhs - others && *info == 0; ++j) triangle.solve(capital(trans), b + j * *ldb);
}

// Lets band storage be indexed by the row number. One step less than ldab per column makes up for
// the diagonal staying in one row of the array: with ldab = 4, element (3, 3) is at 3 * 3 + 3 = 12
// = 3 * 4 behind element (0, 0).
template <class T>
struct BandColumns {
  const T* diagonal;
  int64_t ldab;
  const T* operator()(int64_t k) const { return diagonal + k * (ldab - 1); }
};

template <class T>
void tbtrs_columns(ozr_letter uplo, ozr_letter trans, ozr_letter diag, ozr_in n, ozr_in kd, ozr_in nrhs, const T* ab,
                   ozr_in ldab, T* b, ozr_in ldb, int64_t* info) {
  const bool upper = is(uplo, 'U');
  // The diagonal is row kd of the array for an upper triangle and row 0 for a lower one.
  const Triangle<BandColumns<T>> triangle{upper, *n, *kd, {ab + (upper ? *kd : 0), *ldab}};
  const bool divides = is(diag, 'N') && *nrhs > 0 && *kd >= 0 && *ldab > *kd && *ldb >= *n && triangle.must_divide();
  const int64_t others = divides ? 0 : *nrhs;
  kernel::tbtrs(uplo, trans, diag, n, kd, &others, ab, ldab, b, ldb, info);
  for (int64_t j = 0; j < *nrhs - others && *info == 0; ++j) triangle.solve(capital(trans), b + j * *ldb);
}

template <class T>
void gbtrs_columns(ozr_letter trans, ozr_in n, ozr_in kl, ozr_in ku, ozr_in nrhs, const T* ab, ozr_in ldab, ozr_in ipiv,
                   T* b, ozr_in ldb, int64_t* info) {
  // Row exchanges widen U by kl diagonals, so it has kl + ku of them above its own. The
  // multipliers of L follow below the diagonal, hence the demand for more than 2 * kl + ku rows:
  // at least 5 for kl = 1 and ku = 2.
  const int64_t above = *kl + *ku;
  const Triangle<BandColumns<T>> triangle{true, *n, above, {ab + above, *ldab}};
  const bool divides =
      std::min(*kl, *ku) >= 0 && *nrhs > 0 && *ldab > above + *kl && *ldb >= *n && triangle.must_divide();
  const int64_t others = divides ? 0 : *nrhs;
  kernel::gbtrs(trans, n, kl, ku, &others, ab, ldab, ipiv, b, ldb, info);
  for (int64_t j = 0; j < *nrhs - others && *info == 0; ++j) {
    T* const x = b + j * *ldb;
    const char op = capital(trans);
    // Transposed, U comes first and the steps of L run backwards after it.
    if (op != 'N') triangle.solve(op, x);
    // The last column has nothing below its diagonal, so n - 1 steps are enough.
    const int64_t steps = *kl > 0 ? *n - 1 : 0;  // a triangle needs no pivots
    for (int64_t step = 0; step < steps; ++step) {
      const int64_t k = op == 'N' ? step : steps - 1 - step, end = std::min(*n, k + 1 + *kl);
      const T* const column = triangle.columns(k);
      // Exchanges alternate with the elimination steps and cannot all be done beforehand, because
      // the stored multipliers were not exchanged along with later rows. Pivots count from one.
      if (op == 'N') std::swap(x[k], x[ipiv[k] - 1]);
      for (int64_t i = k + 1; i < end; ++i) {
        if (op == 'N') x[i] -= column[i] * x[k];
        else x[k] -= (op == 'C' ? conjugate(column[i]) : column[i]) * x[i];
      }
      if (op != 'N') std::swap(x[k], x[ipiv[k] - 1]);
    }
    if (op == 'N') triangle.solve(op, x);
  }
}

// ---- L*D*L' and U*D*U' ----

template <class T>
struct IndefiniteFactor {
  // Tells whether the half that is not stored is the conjugate of the other or just its mirror
  // image.
  bool hermitian, upper;
  int64_t n;
  // Positive for a pivot of one row; a pair has negative entries in both places, so it is
  // recognized from either end.
  ozr_in ipiv;
  const T* a;
  int64_t lda;  // 0: packed

  const T* columns(int64_t k) const {
    return lda ? kernel::FullColumns<const T>{a, lda}(k) : kernel::PackedColumns<const T>{a, n, upper}(k);
  }

  // Pivots of one or two rows and columns, in the order in which the factorization found them or back.
  template <class Visit>
  void each_pivot(bool from_the_top, Visit visit) const {
    for (int64_t done = 0, size; done < n; done += size) {
      // A single row that is left over counts as one whatever its sign, which keeps the walk
      // within n. From the bottom with n = 5 and a negative last entry, the first visit is to rows
      // 3 and 4.
      size = ipiv[from_the_top ? done : n - 1 - done] > 0 || done + 1 == n ? 1 : 2;
      visit(from_the_top ? done : n - done - size, size);
    }
  }

  // Looks at the plain diagonal first and walks the pivots only if something subnormal is there.
  // For a pair the element beside the diagonal decides, since divide_pair divides by that. Zero
  // does not count.
  bool must_divide() const {
    if (!core::has_subnormal_pivot(n, [&](int64_t k) { return columns(k)[k]; })) return false;
    bool tiny = false;
    each_pivot(true, [&](int64_t k, int64_t size) {
      const T pivot = size == 1 ? columns(k)[k] : beside(k);
      tiny |= core::is_subnormal(pivot) && pivot != T(0);
    });
    return tiny;
  }

  // The first sweep removes the outer triangle and divides by D, the second removes the transposed
  // triangle in the opposite order. Upper factors begin at the bottom, lower ones at the top.
  void solve(T* x) const {
    const auto exchange = [&](int64_t k, int64_t size) {
      // For a pair only the row next to the unfinished part moves: in a lower factor with k = 2
      // and ipiv[2] = -6, x[3] and x[5] change places.
      std::swap(x[upper ? k : k + size - 1], x[std::abs(ipiv[k]) - 1]);
    };
    const int64_t one = 1;
    // visit(rows, x of these rows, what lies there in column c, c)
    const auto on_others = [&](int64_t k, int64_t size, auto visit) {
      // The rows outside the pivot that its columns reach: those above it in an upper factor,
      // those below it in a lower one.
      const int64_t first = upper ? 0 : k + size, rows = upper ? k : n - first;
      for (int64_t c = k; c < k + size && rows > 0; ++c) visit(rows, x + first, columns(c) + first, c);
    };
    each_pivot(!upper, [&](int64_t k, int64_t size) {
      exchange(k, size);
      on_others(k, size, [&](int64_t rows, T* others, const T* column, int64_t c) {
        const T factor = -x[c];
        kernel::axpy(&rows, &factor, column, &one, others, &one);
      });
      if (size == 1) x[k] = quotient(x[k], columns(k)[k]);
      else divide_pair(k, x + k);
    });
    each_pivot(upper, [&](int64_t k, int64_t size) {
      on_others(k, size, [&](int64_t rows, const T* others, const T* column, int64_t c) {
        // dotc conjugates its first vector, so the column of the factor must stand there.
        if constexpr (!is_complex<T>) x[c] -= kernel::dot(&rows, column, &one, others, &one);
        else if (hermitian) x[c] -= kernel::dotc(&rows, column, &one, others, &one);
        else x[c] -= kernel::dotu(&rows, column, &one, others, &one);
      });
      // Undoes the order of the first sweep, where the exchange came before the subtraction.
      exchange(k, size);
    });
  }

 private:
  T mirrored(T x) const { return hermitian ? conjugate(x) : x; }
  T beside(int64_t k) const { return upper ? columns(k + 1)[k] : mirrored(columns(k)[k + 1]); }  // element (k, k + 1)

  // The element beside the diagonal is the largest of the four.
  void divide_pair(int64_t k, T* x) const {
    const T e = beside(k), below = mirrored(e);
    // Each equation is divided by its element beside the diagonal, which leaves ones there and
    // keeps the products small. For the matrix (1 2; 2 1) and x = (5, 4): first = second = 0.5, u
    // = 2.5, v = 2, determinant = -0.75, and the result is (1, 2).
    const T first = quotient(columns(k)[k], e), second = quotient(columns(k + 1)[k + 1], below);
    const T u = quotient(x[0], e), v = quotient(x[1], below), determinant = first * second - T(1);
    x[0] = (second * u - v) / determinant;
    x[1] = (first * v - u) / determinant;
  }
};

// A single column is solved here even with ordinary pivots; several go to the kernel unless a
// pivot demands division.
template <class T, auto serial, bool hermitian>
void full_indefinite_columns(ozr_letter uplo, ozr_in n, ozr_in nrhs, const T* a, ozr_in lda, ozr_in ipiv, T* b,
                             ozr_in ldb, int64_t* info) {
  const IndefiniteFactor<T> factor{hermitian, is(uplo, 'U'), *n, ipiv, a, *lda};
  const bool sound = *nrhs > 0 && std::min(*lda, *ldb) >= *n;
  const int64_t others = sound && (*nrhs == 1 || factor.must_divide()) ? 0 : *nrhs;
  serial(uplo, n, &others, a, lda, ipiv, b, ldb, info);
  for (int64_t j = 0; j < *nrhs - others && *info == 0; ++j) factor.solve(b + j * *ldb);
}

// The same choice for packed storage, which the leading dimension 0 stands for in the factor.
template <class T, auto serial, bool hermitian>
void packed_indefinite_columns(ozr_letter uplo, ozr_in n, ozr_in nrhs, const T* ap, ozr_in ipiv, T* b, ozr_in ldb,
                               int64_t* info) {
  const IndefiniteFactor<T> factor{hermitian, is(uplo, 'U'), *n, ipiv, ap, 0};
  const bool sound = *nrhs > 0 && *ldb >= *n;
  const int64_t others = sound && (*nrhs == 1 || factor.must_divide()) ? 0 : *nrhs;
  serial(uplo, n, &others, ap, ipiv, b, ldb, info);
  for (int64_t j = 0; j < *nrhs - others && *info == 0; ++j) factor.solve(b + j * *ldb);
}

}  // namespace ozr::lapack
