// Sorting the entries of one row by their columns, in place.
#pragma once

#include <algorithm>
#include <cstdint>

namespace ozr::spblas {

// Shell's method: rows are short, and it needs no memory.
template <class T, class I>
[[gnu::noinline]] void sort_unsorted_row(I* column, T* value, int64_t count, int64_t area) {
  if (!value) return std::sort(column, column + count);
  int64_t gap = 1;
  while (gap < count / 3) gap = 3 * gap + 1;
  for (; gap > 0; gap /= 3)
    for (int64_t p = gap; p < count; ++p) {
      const I j = column[p];
      int64_t to = p;
      if (area == 1) {
        const T v = value[p];
        for (; to >= gap && column[to - gap] > j; to -= gap) {
          column[to] = column[to - gap];
          value[to] = value[to - gap];
        }
        value[to] = v;
      } else {
        for (; to >= gap && column[to - gap] > j; to -= gap) {
          column[to] = column[to - gap];
          std::swap_ranges(value + to * area, value + (to + 1) * area, value + (to - gap) * area);
        }
      }
      column[to] = j;
    }
}

// An entry has `area` values; a pattern has none. Most rows are sorted already, and looking at all of a short one is
// quicker than to stop early.
template <class T, class I>
[[gnu::always_inline]] inline void sort_row(I* column, T* value, int64_t count, int64_t area = 1) {
  bool sorted = true;
  for (int64_t p = 1; p < count; ++p) sorted &= column[p - 1] <= column[p];
  if (!sorted) sort_unsorted_row(column, value, count, area);
}

}  // namespace ozr::spblas
