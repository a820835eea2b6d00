// Work on some stored columns of a symmetric or Hermitian matrix, so that threads can share one triangle:
// their part of a matrix-vector product, each column standing for its mirrored row too, and their part of a
// rank-2 update.
//
// Columns come as a function: columns(c)[r] is element (r, c). Full and packed triangles differ in nothing
// else.
#pragma once

#include <algorithm>

#include "common/builds.h"
#include "common/vectors.h"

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

// Callers may leave anything in the imaginary parts of a Hermitian diagonal, and a NaN there would spread.
template <class Columns>
void make_diagonal_real(int64_t n, const Columns& columns) {
  for (int64_t j = 0; j < n; ++j) columns(j)[j] = std::real(columns(j)[j]);
}

inline constexpr int column_group = 4;

// One pass over a group of columns: y += sum of x_c * a_c, and sums[c] += a_c^H * x. Reading the matrix is
// what takes the time, so both uses share the read. No arrays and no loops over the four columns: the
// compiler would keep them in memory.
template <int bytes, class T>
void multiply_group(int64_t rows, const T* const* a, const T* factors, const T* x, T* y, T* sums) {
  using R = real_t<T>;
  constexpr int64_t lanes = bytes / sizeof(T), numbers = bytes / sizeof(R);
  using Pack = simd::Vector<R, bytes>;
  const auto at = [](const T* p) -> Pack { return vector_at<bytes>(reinterpret_cast<const R*>(p)); };
  const T *const a0 = a[0], *const a1 = a[1], *const a2 = a[2], *const a3 = a[3];
  const T f0 = factors[0], f1 = factors[1], f2 = factors[2], f3 = factors[3];
  int64_t r = 0;
  if constexpr (!is_complex<T>) {
    Pack s0 = {}, s1 = {}, s2 = {}, s3 = {};
    for (; r + lanes <= rows; r += lanes) {
      const Pack xs = at(x + r), p0 = at(a0 + r), p1 = at(a1 + r), p2 = at(a2 + r), p3 = at(a3 + r);
      const Pack ys = at(y + r);
      asm volatile("" ::: "memory");  // or every element is read twice
      s0 += p0 * xs, s1 += p1 * xs, s2 += p2 * xs, s3 += p3 * xs;
      vector_at<bytes>(reinterpret_cast<R*>(y + r)) = (ys + p0 * f0 + p1 * f1) + (p2 * f2 + p3 * f3);
    }
    for (int64_t l = 0; l < numbers; ++l) sums[0] += s0[l], sums[1] += s1[l], sums[2] += s2[l], sums[3] += s3[l];
  } else {
    // Pairs of (real, imaginary): products with the pairs as they are and with the pairs turned round.
    simd::Indices<R, bytes> turn;
    Pack sign;
    for (int64_t l = 0; l < numbers; ++l) turn[l] = l ^ 1, sign[l] = l % 2 ? 1 : -1;
    Pack s0 = {}, s1 = {}, s2 = {}, s3 = {}, t0 = {}, t1 = {}, t2 = {}, t3 = {};
    for (; r + lanes <= rows; r += lanes) {
      const Pack xs = at(x + r), p0 = at(a0 + r), p1 = at(a1 + r), p2 = at(a2 + r), p3 = at(a3 + r);
      const Pack ys = at(y + r);
      asm volatile("" ::: "memory");
      const Pack xt = __builtin_shuffle(xs, turn);
      s0 += p0 * xs, s1 += p1 * xs, s2 += p2 * xs, s3 += p3 * xs;
      t0 += p0 * xt, t1 += p1 * xt, t2 += p2 * xt, t3 += p3 * xt;
      const Pack yt = p0 * f0.imag() + p1 * f1.imag() + p2 * f2.imag() + p3 * f3.imag();
      vector_at<bytes>(reinterpret_cast<R*>(y + r)) =
          ys + p0 * f0.real() + p1 * f1.real() + p2 * f2.real() + p3 * f3.real() + sign * __builtin_shuffle(yt, turn);
    }
    const auto total = [&](const Pack& straight, const Pack& crossed) {
      T sum = 0;
      for (int64_t l = 0; l < numbers; ++l) sum += T(straight[l], -sign[l] * crossed[l]);
      return sum;
    };
    sums[0] += total(s0, t0), sums[1] += total(s1, t1), sums[2] += total(s2, t2), sums[3] += total(s3, t3);
  }
  for (; r < rows; ++r) {
    const T xr = x[r];
    sums[0] += conjugate(a0[r]) * xr, sums[1] += conjugate(a1[r]) * xr;
    sums[2] += conjugate(a2[r]) * xr, sums[3] += conjugate(a3[r]) * xr;
    y[r] += a0[r] * f0 + a1[r] * f1 + a2[r] * f2 + a3[r] * f3;
  }
}

template <class T>
void multiply_group(int64_t rows, const T* const* a, const T* factors, const T* x, T* y, T* sums) {
  constexpr int widest = is_complex<T> ? 64 : 32;  // as measured; columns are not aligned
  with_vectors<16, widest>([&]<int bytes> { multiply_group<bytes>(rows, a, factors, x, y, sums); });
}

// y += what columns first ... last-1 contribute to A*x. The triangle has rows begin ... end-1. Calls that
// take turns going forwards and backwards find some of the columns in the cache.
template <class T, class Columns>
void symv_columns(bool upper, int64_t begin, int64_t end, int64_t first, int64_t last, const Columns& columns,
                  const T* x, T* y, bool backwards = false) {
  const int64_t groups = (last - first + column_group - 1) / column_group;
  for (int64_t g = 0; g < groups; ++g) {
    const int64_t c0 = first + (backwards ? groups - 1 - g : g) * column_group;
    const int64_t c1 = std::min<int64_t>(c0 + column_group, last);
    const int count = static_cast<int>(c1 - c0);
    const T* a[column_group];
    T factors[column_group] = {}, sums[column_group] = {};
    for (int i = 0; i < column_group; ++i) a[i] = columns(i < count ? c0 + i : c0);  // times zero where none is left
    std::copy_n(x + c0, count, factors);
    for (int i = 0; i < count; ++i) {  // the corner on the diagonal
      sums[i] += std::real(a[i][c0 + i]) * factors[i];
      for (int j = upper ? 0 : i + 1; j < (upper ? i : count); ++j) {
        sums[j] += a[i][c0 + j] * factors[i];
        sums[i] += conjugate(a[i][c0 + j]) * factors[j];
      }
    }
    const int64_t row = upper ? begin : c1, rows = (upper ? c0 : end) - row;
    for (const T*& column : a) column += row;
    if (rows > 0) multiply_group(rows, a, factors, x + row, y + row, sums);
    for (int i = 0; i < count; ++i) y[c0 + i] += sums[i];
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
