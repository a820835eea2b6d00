// LU, Cholesky and QR factorizations of small matrices. Right-hand sides can come along: then the systems are solved,
// too.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "common/builds.h"

namespace ozr::core {

inline constexpr int64_t most_small_rows = 64, most_small = 32;  // columns, and so the order of a square matrix
inline constexpr int64_t most_small_reflectors = 64;             // columns for QR
inline constexpr int64_t most_small_sides = 4;  // more of them are solved faster by the ordinary kernels

template <class T>
struct SmallSides {  // as many rows as the matrix, which is square
  int64_t count = 0;
  T* b = nullptr;
  int64_t ldb = 0;
};

// A = P*L*U. Gives the first column with a zero pivot, or 0; the right-hand sides stay as they are if there is one.
template <class T>
int64_t factor_small(int64_t m, int64_t n, T* a, int64_t lda, int64_t* pivots, const SmallSides<T>& sides = {});

// A = L*L^H or U^H*U, where columns(j)[i] is element (i, j). Gives the order of the first leading minor that is not
// positive, or 0.
template <class T, class Columns>
OZR_HOT int64_t factor_small_definite(bool upper, int64_t n, const Columns columns) {
  T l[most_small];  // column k of L
  for (int64_t k = 0; k < n; ++k) {
    const real_t<T> pivot = std::real(columns(k)[k]), root = std::sqrt(pivot), factor = 1 / root;
    columns(k)[k] = pivot;
    if (!(pivot > 0)) return k + 1;
    columns(k)[k] = root;
    for (int64_t i = k + 1; i < n; ++i) {
      T& element = upper ? columns(i)[k] : columns(k)[i];
      element *= factor;
      l[i] = upper ? conjugate(element) : element;
    }
    for (int64_t j = k + 1; j < n; ++j) {
      T* const column = columns(j);
      const T mirrored = conjugate(l[j]);
      for (int64_t i = upper ? k + 1 : j, end = upper ? j + 1 : n; i < end; ++i) column[i] -= l[i] * mirrored;
    }
  }
  return 0;
}

// Solves with that factor: by L from the first unknown to the last, then by L^H back.
template <class T, class Columns>
OZR_HOT void solve_small_definite(bool upper, int64_t n, const Columns columns, const SmallSides<T> sides) {
  T l[most_small];
  for (int64_t step = 0; step < 2 * n; ++step) {
    const bool back = step >= n;
    const int64_t k = back ? 2 * n - 1 - step : step, first = back ? 0 : k + 1, end = back ? k : n;
    for (int64_t i = first; i < end; ++i) l[i] = back == upper ? columns(k)[i] : conjugate(columns(i)[k]);
    for (int64_t s = 0; s < sides.count; ++s) {
      T* const x = sides.b + s * sides.ldb;
      const T value = x[k] /= std::real(columns(k)[k]);
      for (int64_t i = first; i < end; ++i) x[i] -= l[i] * value;
    }
  }
}

// A = Q*R, with the reflectors below R.
template <class T>
void factor_small_orthogonal(int64_t m, int64_t n, T* a, int64_t lda, T* tau);

}  // namespace ozr::core
