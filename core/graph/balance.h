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

// Sorts indices below `limit`, digit by digit. False without memory for its scratch.
template <class I>
bool sort_indices(int64_t count, I* indices, int64_t limit) {
  if (count < 1000) {
    std::sort(indices, indices + count);
    return true;
  }
  const WorkArray<I> scratch(count);
  if (!scratch) return false;
  constexpr int bits = 11;
  I *from = indices, *to = scratch.data();
  for (int shift = 0; limit >> shift > 0; shift += bits) {
    const auto digit = [=](I index) { return index >> shift & ((1 << bits) - 1); };
    int64_t next[1 << bits] = {};
    for (int64_t i = 0; i < count; ++i) ++next[digit(from[i])];
    std::exclusive_scan(std::begin(next), std::end(next), next, int64_t{0});
    for (int64_t i = 0; i < count; ++i) to[next[digit(from[i])]++] = from[i];
    std::swap(from, to);
  }
  if (from != indices) std::copy_n(from, count, indices);
  return true;
}

}  // namespace ozr::kernel
