// Sorting the entries of one row by their columns, in place.
#pragma once

#include <algorithm>
#include <cstdint>

namespace ozr::spblas {

// Shell's method: rows are short and often sorted already, and it needs no memory. An entry has `area` values; a
// pattern has none.
template <class T, class I>
void sort_row(I* column, T* value, int64_t count, int64_t area = 1) {
  if (std::is_sorted(column, column + count)) return;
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

}  // namespace ozr::spblas
