// Work on some stored columns of a symmetric or Hermitian matrix, so that threads can share one triangle:
// their part of a matrix-vector product, each column standing for its mirrored row too, and their part of a
// rank-2 update.
//
// Columns come as a function: columns(c)[r] is element (r, c). Full and packed triangles differ in nothing
// else.
#pragma once

#include <algorithm>

#include "common/builds.h"

namespace ozr::kernel {

template <class T>
struct FullColumns {
  T* a;
  int64_t lda;
  T* operator()(int64_t c) const { return a + c * lda; }
};

template <class T>
struct PackedColumns {
  T* ap;
  int64_t n;
  bool upper;
  T* operator()(int64_t c) const { return ap + (upper ? c * (c + 1) / 2 : c * (2 * n - c - 1) / 2); }
};

inline constexpr int column_group = 4;

// One pass over a group of columns: y += sum of x_c * a_c, and sums[c] = a_c^H * x. Reading the matrix is
// what takes the time, so both uses share the read.
template <class T>
OZR_HOT void multiply_group(int64_t rows, const T* const* a, const T* factors, const T* x, T* y, T* sums) {
  using R = real_t<T>;
  typedef R Pack __attribute__((vector_size(64), aligned(alignof(R)), may_alias));
  constexpr int64_t lanes = 64 / sizeof(T);
  const auto at = [](const T* p) { return reinterpret_cast<const Pack*>(p); };
  int64_t r = 0;
  if constexpr (!is_complex<T>) {
    Pack sum[column_group] = {};
    for (; r + lanes <= rows; r += lanes) {
      const Pack xs = *at(x + r);
      Pack ys = *at(y + r);
      for (int c = 0; c < column_group; ++c) {
        const Pack as = *at(a[c] + r);
        ys += as * factors[c];
        sum[c] += as * xs;
      }
      *reinterpret_cast<Pack*>(y + r) = ys;
    }
    for (int c = 0; c < column_group; ++c) {
      sums[c] = 0;
      for (int64_t l = 0; l < lanes; ++l) sums[c] += sum[c][l];
    }
  } else {
    // Pairs of (real, imaginary): products with the pairs as they are and with the pairs turned round.
    using Int = std::conditional_t<sizeof(R) == 8, int64_t, int32_t>;
    typedef Int Order __attribute__((vector_size(64)));
    Order turn;
    Pack sign;
    for (int64_t l = 0; l < 2 * lanes; ++l) turn[l] = l ^ 1, sign[l] = l % 2 ? 1 : -1;
    Pack straight[column_group] = {}, crossed[column_group] = {};
    for (; r + lanes <= rows; r += lanes) {
      const Pack xs = *at(x + r), xt = __builtin_shuffle(xs, turn);
      Pack ys = *at(y + r), yt = {};
      for (int c = 0; c < column_group; ++c) {
        const Pack as = *at(a[c] + r);
        ys += as * factors[c].real();
        yt += as * factors[c].imag();
        straight[c] += as * xs;
        crossed[c] += as * xt;
      }
      *reinterpret_cast<Pack*>(y + r) = ys + sign * __builtin_shuffle(yt, turn);
    }
    for (int c = 0; c < column_group; ++c) {
      R re = 0, im = 0;
      for (int64_t l = 0; l < 2 * lanes; ++l) re += straight[c][l], im -= sign[l] * crossed[c][l];
      sums[c] = T(re, im);
    }
  }
  for (; r < rows; ++r)
    for (int c = 0; c < column_group; ++c) {
      y[r] += a[c][r] * factors[c];
      sums[c] += conjugate(a[c][r]) * x[r];
    }
}

// y += what columns first ... last-1 contribute to A*x. The triangle has rows begin ... end-1.
template <class T, class Columns>
void symv_columns(bool upper, int64_t begin, int64_t end, int64_t first, int64_t last, const Columns& columns,
                  const T* x, T* y) {
  for (int64_t c0 = first; c0 < last; c0 += column_group) {
    const int64_t c1 = std::min<int64_t>(c0 + column_group, last);
    const T* a[column_group];
    T factors[column_group], sums[column_group];
    for (int i = 0; i < column_group; ++i) {  // a short group repeats its first column, times zero
      const bool there = c0 + i < c1;
      a[i] = columns(there ? c0 + i : c0);
      factors[i] = there ? x[c0 + i] : T(0);
    }
    for (int64_t c = c0; c < c1; ++c) {  // the corner on the diagonal
      const T* column = a[c - c0];
      y[c] += std::real(column[c]) * x[c];
      for (int64_t r = upper ? c0 : c + 1; r < (upper ? c : c1); ++r) {
        y[r] += column[r] * x[c];
        y[c] += conjugate(column[r]) * x[r];
      }
    }
    const int64_t row = upper ? begin : c1, rows = (upper ? c0 : end) - row;
    for (const T*& column : a) column += row;
    multiply_group(rows, a, factors, x + row, y + row, sums);
    for (int64_t c = c0; c < c1; ++c) y[c] += sums[c - c0];
  }
}

template <class T>
OZR_HOT void add_two(int64_t rows, const T* x, const T* y, T p, T q, T* a) {
  for (int64_t r = 0; r < rows; ++r) a[r] -= x[r] * p + y[r] * q;
}

// A -= x*y^H + y*x^H on columns first ... last-1 of the same triangle.
template <class T, class Columns>
void syr2_columns(bool upper, int64_t begin, int64_t end, int64_t first, int64_t last, const Columns& columns,
                  const T* x, const T* y) {
  for (int64_t c = first; c < last; ++c) {
    const int64_t row = upper ? begin : c, rows = (upper ? c + 1 : end) - row;
    add_two(rows, x + row, y + row, conjugate(y[c]), conjugate(x[c]), columns(c) + row);
    if constexpr (is_complex<T>) columns(c)[c] = std::real(columns(c)[c]);
  }
}

}  // namespace ozr::kernel
