// Sums over elements that don't lie side by side.
#pragma once

#include <cstdint>

namespace ozr::core {

// Adds up part(x) for all elements. No addition waits for the one before.
template <class Sum, class T, class Part>
Sum sum_over_strides(int64_t n, const T* x, int64_t step, Part part) {
  Sum sums[4] = {};
  int64_t i = 0;
  for (; i + 4 <= n; i += 4)
    for (int k = 0; k < 4; ++k) sums[k] += part(x[(i + k) * step]);
  for (; i < n; ++i) sums[0] += part(x[i * step]);
  return (sums[0] + sums[2]) + (sums[1] + sums[3]);
}

}  // namespace ozr::core
