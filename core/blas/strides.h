// Sums over elements that don't lie side by side.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>

#include "common/builds.h"
#include "common/vectors.h"

namespace ozr::core {

// The reals of up to as many elements as a vector holds, and zeros. The two of a complex number come together.
template <int bytes, class T>
[[gnu::always_inline]] inline simd::Vector<real_t<T>, bytes> gathered(const T* x, int64_t step, int count) {
  if constexpr (bytes == sizeof(T)) return vector_at<bytes>(reinterpret_cast<const real_t<T>*>(x));
  using Cell = std::conditional_t<is_complex<T>, double, T>;
  simd::Vector<Cell, bytes> cells = {};
#pragma GCC unroll 4
  for (int e = 0; e < count; ++e) {
    Cell cell;
    std::memcpy(&cell, x + e * step, sizeof cell);
    cells[e] = cell;
  }
  return reinterpret_cast<simd::Vector<real_t<T>, bytes>>(cells);
}

// Adds up part(v) for vectors v of some elements; the last one ends with zeros, whose part must be 0. Each part has as
// many lanes as v, of type Sum. Longer vectors than these take longer to fill.
template <int widest, class Sum, class T, class Part>
[[gnu::always_inline]] inline Sum sum_over_strides(int64_t n, const T* x, int64_t step, Part part) {
  using R = real_t<T>;
  constexpr int bytes = std::min<int>(widest, 16 / sizeof(R) * sizeof(Sum)), lanes = bytes / sizeof(Sum);
  constexpr int size = lanes * sizeof(R), elements = size / sizeof(T),
                chains = 4;  // no addition waits for the one before
  simd::Vector<Sum, bytes> sums[chains] = {};
  int64_t i = 0;
  for (; i + chains * elements <= n; i += chains * elements)
#pragma GCC unroll 4
    for (int k = 0; k < chains; ++k) sums[k] += part(gathered<size>(x + (i + k * elements) * step, step, elements));
  for (; i < n; i += elements) sums[0] += part(gathered<size>(x + i * step, step, std::min<int64_t>(elements, n - i)));
  sums[0] = (sums[0] + sums[2]) + (sums[1] + sums[3]);
  Sum sum = 0;
  for (int l = 0; l < lanes; ++l) sum += sums[0][l];
  return sum;
}

}  // namespace ozr::core
