// Sums over elements that don't lie side by side.
#pragma once

#include <cstdint>

namespace ozr::core {

// Adds up part(x) for all elements. No addition waits for the one before.
template <class Sum, class T, class Part>
Sum sum_over_strides(int64_t n, const T* x, int64_t step, Part part) {
  constexpr int chains = 8;
  Sum sums[chains] = {};
  int64_t i = 0;
  for (; i + chains <= n; i += chains)
#pragma GCC unroll 8
    for (int k = 0; k < chains; ++k) sums[k] += part(x[(i + k) * step]);
  for (; i < n; ++i) sums[0] += part(x[i * step]);
  for (int k = 1; k < chains; ++k) sums[0] += sums[k];
  return sums[0];
}

}  // namespace ozr::core
