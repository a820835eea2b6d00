// Columns so short that one to four vectors hold them: going through them one by one takes longer than their elements.
#pragma once

#include <algorithm>
#include <complex>
#include <cstdint>

#include "common/builds.h"
#include "common/vectors.h"
#include "core/blas/complex_lanes.h"

namespace ozr::core {

// Calls work<bytes, vectors>() for the vectors that a column of so many bytes fills. The last one ends with the column,
// so it can overlap the one before. False where there are too many, or only one number.
template <class R, int bytes, bool widest = true, class Work>
[[gnu::always_inline]] inline bool on_column_vectors(int64_t height, Work work) {
  if constexpr (bytes > 2 * sizeof(R))
    if (height < bytes) return on_column_vectors<R, bytes / 2, false>(height, work);
  if (height < bytes || height > (widest ? std::min(4 * bytes, 128) : 2 * bytes)) return false;
  if constexpr (widest && bytes < 64)
    if (height > 2 * bytes) {
      if (height > 3 * bytes) work.template operator()<bytes, 4>();
      else work.template operator()<bytes, 3>();
      return true;
    }
  if (height == bytes) work.template operator()<bytes, 1>();
  else work.template operator()<bytes, 2>();
  return true;
}

template <int bytes, int vectors, bool adds, class T>
[[gnu::always_inline]] inline void update_with(int64_t m, int64_t n, T alpha, const T* x, const T* y, int64_t incy,
                                               bool conjugated, T* c, int64_t ldc) {
  using R = real_t<T>;
  using V = simd::Vector<R, bytes>;
  constexpr int64_t lanes = bytes / sizeof(R), parts = sizeof(T) / sizeof(R);
  const int64_t last = m * parts - lanes;
  const auto place = [last](int v) { return std::min(v * lanes, last); };
  V straight[vectors], turned[vectors];  // x and i * x
  for (int v = 0; v < vectors; ++v) {
    straight[v] = vector_at<bytes>(reinterpret_cast<const R*>(x) + place(v));
    if constexpr (is_complex<T>)
      for (int l = 0; l < lanes; ++l) turned[v][l] = l % 2 ? straight[v][l - 1] : -straight[v][l + 1];
  }
  for (int64_t j = 0; j < n; ++j) {
    const T factor = alpha * (conjugated ? conjugate(y[j * incy]) : y[j * incy]);
    R* const column = reinterpret_cast<R*>(c + j * ldc);
    V result[vectors];
    for (int v = 0; v < vectors; ++v) {
      result[v] = straight[v] * std::real(factor);
      if constexpr (is_complex<T>) result[v] += turned[v] * std::imag(factor);
      if constexpr (adds) result[v] += vector_at<bytes>(column + place(v));
    }
    for (int v = 0; v < vectors; ++v) vector_at<bytes>(column + place(v)) = result[v];
  }
}

// C := alpha * x * y^T, or adds that to C, if its m rows are so few. False if they are not, or there is one column or
// one row of reals.
template <bool adds, class T>
bool update_short_columns(int64_t m, int64_t n, T alpha, const T* x, const T* y, int64_t incy, bool conjugated, T* c,
                          int64_t ldc) {
  if (vector_bytes() == 16 || m * sizeof(T) <= sizeof(real_t<T>) || m * sizeof(T) > 128 || n == 1) return false;
  return with_vectors<32>([=]<int widest> {
    return on_column_vectors<real_t<T>, widest>(m * sizeof(T), [=]<int bytes, int vectors> {
      update_with<bytes, vectors, adds>(m, n, alpha, x, y, incy, conjugated, c, ldc);
    });
  });
}

template <int bytes, int vectors, class T>
[[gnu::always_inline]] inline void scale_with(int64_t m, int64_t n, T factor, T* c, int64_t ldc) {
  using R = real_t<T>;
  using V = simd::Vector<R, bytes>;
  constexpr int64_t lanes = bytes / sizeof(R), parts = sizeof(T) / sizeof(R);
  const int64_t last = m * parts - lanes;
  const bool clears = factor == T(0);  // also what is not a number
  R* column = reinterpret_cast<R*>(c);
  for (int64_t j = 0; j < n; ++j, column += ldc * parts) {
    V x[vectors] = {};  // all are read before any is written, since the last two can overlap
    if (!clears)
      for (int v = 0; v < vectors; ++v) x[v] = times(V(vector_at<bytes>(column + std::min(v * lanes, last))), factor);
    for (int v = 0; v < vectors; ++v) vector_at<bytes>(column + std::min(v * lanes, last)) = x[v];
  }
}

// C := factor * C, if its m rows are so few. False if they are not, or it had better go column by column: zeros follow
// each other so soon that their lines, where they share few places in the cache, are driven out before they are
// written.
template <class T>
bool scale_short_columns(int64_t m, int64_t n, T factor, T* c, int64_t ldc) {
  const int64_t step = ldc * sizeof(T);
  if (m < 1 || m * sizeof(T) > 128 || (factor == T(0) && step % 1024 == 0 && n * step > 512 << 10)) return false;
  if (m * sizeof(T) == sizeof(real_t<T>)) {
    for (int64_t j = 0; j < n; ++j) c[j * ldc] = factor == T(0) ? T(0) : factor * c[j * ldc];
    return true;
  }
  return with_vectors([=]<int widest> {
    return on_column_vectors<real_t<T>, widest>(
        m * sizeof(T), [=]<int bytes, int vectors> { scale_with<bytes, vectors>(m, n, factor, c, ldc); });
  });
}

}  // namespace ozr::core
