// Dealing out items of uneven work, and sorting indices.
#pragma once

#include <algorithm>
#include <cstdint>
#include <numeric>

#include "common/builds.h"
#include "common/work.h"

namespace ozr::kernel {

// Cuts n items into parts of about equal work; part p is bounds[p] .. bounds[p + 1] - 1 and can be empty. `before`
// holds the work before each item and, last, the whole. An item costs a little even without work, so that long
// runs of empty ones are cut as well.
template <class P>
void balance_work(int64_t n, int64_t parts, const P* before, int64_t* bounds) {
  const auto cost = [&](int64_t i) { return static_cast<int64_t>(before[i]) - before[0] + i; };
  const auto whole = static_cast<double>(n > 0 ? cost(n) : 0);
  bounds[0] = 0;
  for (int64_t p = 1; p < parts; ++p) {
    const auto wanted = static_cast<int64_t>(whole * p / parts);
    int64_t low = bounds[p - 1], high = n;
    while (low < high) {
      const int64_t middle = low + (high - low) / 2;
      if (cost(middle) < wanted) low = middle + 1;
      else high = middle;
    }
    bounds[p] = low;
  }
  bounds[parts] = n;
}

template <class P>
OZR_HOT int64_t count_empty(int64_t n, const P* before) {
  int64_t empty = 0;
  for (int64_t i = 0; i < n; ++i) empty += before[i + 1] == before[i];
  return empty;
}

}  // namespace ozr::kernel
