// Sorting the entries of one row by their columns, in place.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "common/vectors.h"

namespace ozr::spblas {

// Whether a > b, as a number. The oldest vectors can't compare long indices, but subtract and shift them.
template <class I>
OZR_INLINE I is_after(I a, I b) {
  if constexpr (sizeof(I) == 8) return static_cast<I>(static_cast<uint64_t>(b - a) >> 63);
  else return a > b;
}

// Counts for every entry how many belong before it: far more comparisons than others make, but none of them is a guess.
constexpr int64_t most_counted = 96;
template <class T, class I>
[[gnu::noinline]] void sort_by_counting(I* column, T* value, int64_t count) {
  I places[most_counted];
  I columns[most_counted];
  alignas(T) std::byte room[most_counted * sizeof(T)];  // an array of complex numbers would be cleared each time
  T* const values = reinterpret_cast<T*>(room);
  const auto find_places = [&](auto few) __attribute__((always_inline)) {
    for (int64_t p = 0; p < count; ++p) {
      const I j = column[p];
      I later = 0;
      for (int64_t before = 0; before < p; ++before) {
        if (few) asm("");  // vectors only pay for more
        const I moves = is_after(column[before], j);
        places[before] += moves;
        later += moves;
      }
      places[p] = static_cast<I>(p) - later;
      columns[p] = j;
      if (value) values[p] = value[p];
    }
  };
  if (count <= 16) find_places(std::true_type());
  else find_places(std::false_type());
  for (int64_t p = 0; p < count; ++p) {
    column[places[p]] = columns[p];
    if (value) value[places[p]] = values[p];
  }
}

// The longest rows, and those of blocks, go by Shell's method, which needs no memory. So do short ones with few `falls`
// from one column to the next: they need few steps, and the processor guesses these right where such rows are alike.
template <class T, class I>
[[gnu::noinline]] void sort_unsorted_row(I* column, T* value, int64_t count, int64_t area, int64_t falls) {
  if (!value) return count <= most_counted ? sort_by_counting(column, value, count) : std::sort(column, column + count);
  const bool few_steps = count == 2 || (count <= 16 && 4 * falls < count);
  if (area == 1 && count <= most_counted && !few_steps) return sort_by_counting(column, value, count);
  int64_t gap = 1;
  while (gap < count / 3 && !few_steps) gap = 3 * gap + 1;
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
OZR_INLINE void sort_row(I* column, T* value, int64_t count, int64_t area = 1) {
  int64_t falls = 0;
  for (int64_t p = 1; p < count; ++p) falls += is_after(column[p - 1], column[p]);
  if (falls > 0) sort_unsorted_row(column, value, count, area, falls);
}

}  // namespace ozr::spblas
