// Sums over elements that don't lie side by side.
#pragma once

#include <cstdint>

namespace ozr::core {

// Several sums side by side: each addition would wait for the one before.
template <class Sum, class T, class Part>
[[gnu::always_inline]] inline Sum sum_over_strides(int64_t n, const T* x, int64_t step, Part part) {
  constexpr int chains = 8;
  Sum sums[chains] = {};
  int64_t i = 0;
  for (; i + chains <= n; i += chains)
#pragma GCC unroll 8
    for (int k = 0; k < chains; ++k) sums[k] += part(x[(i + k) * step]);
  for (; i < n; ++i) sums[0] += part(x[i * step]);
  return ((sums[0] + sums[4]) + (sums[2] + sums[6])) + ((sums[1] + sums[5]) + (sums[3] + sums[7]));
}

}  // namespace ozr::core
