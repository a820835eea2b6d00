// Householder reflectors H = I - tau*v*v^H, v(0) = 1, from a norm that the caller has already summed.
//
// The caller forms the squared norm of x, and with it other products of x; then
//   checkvec   tells whether that norm is safe to use (flag 0) or not (flag 1),
//   larfgn     makes the reflector of (alpha, x). Flag 0: x stays as it is, and `norm` becomes the factor that
//              turns it into v. Flag 1: the published generator, which scales x itself; `norm` becomes 1.
// For a panel whose column products y_i = A_i^H * x are there already:
//   dfirstval  turns them into -tau * A_i^H * v, diagonal row included,
//   larfser    finishes a segment of rows: the column becomes v, the later columns H^H times their values.
#pragma once

#include <cmath>
#include <limits>

#include "common/builds.h"
#include "core/lapack/kernels.h"

namespace ozr::kernel {

// The smallest squared norm that is still accurate; its inverse is the largest.
template <class T>
constexpr real_t<T> smallest_square = std::numeric_limits<real_t<T>>::min() / std::numeric_limits<real_t<T>>::epsilon();

// products[0] is the squared norm; the others only have to be finite.
template <class T>
void checkvec(int64_t n, const T* products, real_t<T> smallest, int64_t* flag) {
  const real_t<T> norm = std::real(products[0]);
  bool safe = norm >= smallest && norm <= 1 / smallest;
  for (int64_t i = 1; i < n; ++i) safe = safe && std::isfinite(std::real(products[i]) + std::imag(products[i]));
  *flag = safe ? 0 : 1;
}

template <class T>
void larfgn(int64_t n, T* alpha, T* x, int64_t incx, T* norm, T* tau, const int64_t* flag) {
  if (*flag > 0) {
    larfg(&n, alpha, x, &incx, tau);
    *norm = T(1);
    return;
  }
  using R = real_t<T>;
  const R square = std::norm(*alpha) + std::real(*norm);
  const R length =
      square <= 1 / smallest_square<T> ? std::sqrt(square) : std::hypot(std::abs(*alpha), std::sqrt(std::real(*norm)));
  const R beta = -std::copysign(length, std::real(*alpha));
  *tau = (T(beta) - *alpha) / beta;
  *norm = T(1) / (*alpha - T(beta));
  *alpha = T(beta);
}

// `row` is the diagonal row of the panel from the first column of y on; scale is the factor that larfgn gave.
template <class T>
void dfirstval(int64_t n, T* y, const T* row, int64_t lda, T scale, T tau) {
  for (int64_t i = 0; i < n; ++i) y[i] = -tau * (scale * y[i] + conjugate(row[i * lda]));
}

// Column number `column` (from 1) of n; `a` is its first entry in this segment, y[0] the factor of larfgn.
// The segment whose first row has the column's number begins with the diagonal row, which holds 1 and is not
// scaled.
template <class T>
void larfser(int64_t column, T* a, int64_t n, int64_t lda, const T* y, int64_t first_row, int64_t rows) {
  const int64_t one = 1, later = n - column, skipped = first_row == column ? 1 : 0, below = rows - skipped;
  const T unit = 1;
  if (y[0] != unit) scal(&below, y, a + skipped, &one);
  if (later < 1) return;
  if constexpr (is_complex<T>) gerc(&rows, &later, &unit, a, &one, y + 1, &one, a + lda, &lda);
  else ger(&rows, &later, &unit, a, &one, y + 1, &one, a + lda, &lda);
}

// The whole of it for one vector: x becomes v(1 ...), alpha becomes beta.
template <class T>
void reflect(int64_t n, T* alpha, T* x, int64_t incx, T* tau) {
  const int64_t rest = n - 1;
  int64_t flag;
  T norm = 0;
  if constexpr (is_complex<T>) norm = dotc(&rest, x, &incx, x, &incx);
  else norm = dot(&rest, x, &incx, x, &incx);
  checkvec<T>(1, &norm, smallest_square<T>, &flag);
  larfgn(n, alpha, x, incx, &norm, tau, &flag);
  if (norm != T(1)) scal(&rest, &norm, x, &incx);
}

}  // namespace ozr::kernel
