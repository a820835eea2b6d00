// LU factorization of tridiagonal matrices without pivoting, and solves with it: d and du hold U, dl the multipliers.
#pragma once

#include <algorithm>
#include <cstdint>

#include "common/builds.h"
#include "core/blas/pivot.h"

namespace ozr::core {

// Gives the number of the first zero pivot, from 1, or 0.
template <class T>
int64_t factor_tridiagonal(int64_t n, T* dl, T* d, const T* du) {
  for (int64_t i = 0; i + 1 < n; ++i) {
    if (d[i] == T(0)) return i + 1;
    dl[i] /= d[i];
    d[i + 1] -= dl[i] * du[i];
  }
  return n > 0 && d[n - 1] == T(0) ? n : 0;
}

// B := op(A)^-1 B for trans 'N', 'T', 'C'. Several columns at once hide the latency of the recurrence.
template <class T>
void solve_tridiagonal(char trans, int64_t n, int64_t nrhs, const T* dl, const T* d, const T* du, T* b, int64_t ldb) {
  const bool plain = trans == 'N';
  const auto op = [trans](T x) { return trans == 'C' ? conjugate(x) : x; };
  constexpr int64_t most = 8;
  for (int64_t first = 0; first < nrhs; first += most) {
    const int64_t width = std::min(most, nrhs - first);
    T* const x = b + first * ldb;
    // x(i) := (x(i) - factor * x(neighbour)) / pivot, in all these columns
    const auto step = [&](int64_t i, int64_t neighbour, T factor, T pivot) {
      const bool tiny = is_subnormal(pivot);
      const T scale = tiny ? T(1) : T(1) / pivot;
      for (int64_t c = 0; c < width; ++c) x[i + c * ldb] = (x[i + c * ldb] - factor * x[neighbour + c * ldb]) * scale;
      for (int64_t c = 0; c < width && tiny; ++c) divide_by_pivot(1, pivot, x + i + c * ldb);
    };
    const auto divide = [&](int64_t i) {
      for (int64_t c = 0; c < width; ++c) divide_by_pivot(1, op(d[i]), x + i + c * ldb);
    };
    if (!plain) divide(0);
    for (int64_t i = 1; i < n; ++i) step(i, i - 1, plain ? dl[i - 1] : op(du[i - 1]), plain ? T(1) : op(d[i]));
    if (plain) divide(n - 1);
    for (int64_t i = n - 2; i >= 0; --i) step(i, i + 1, plain ? du[i] : op(dl[i]), plain ? d[i] : T(1));
  }
}

}  // namespace ozr::core
