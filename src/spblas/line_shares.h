// What the lengths of compressed lines tell: where to cut them, and whether they vary.
#pragma once

#include <cstdint>

namespace ozr::spblas {

// Where k of `parts` equal shares of the work end. A line costs one, and one for each entry; before(line) counts the
// entries of all earlier lines, up to line = lines.
template <class Before>
int64_t line_at_share(int64_t lines, int64_t k, int64_t parts, Before before) {
  const int64_t goal = (lines + before(lines)) * k / parts;
  int64_t low = 0, high = lines;
  while (low < high) {
    const int64_t middle = (low + high) / 2;
    if (before(middle) + middle < goal) low = middle + 1;
    else high = middle;
  }
  return low;
}

// Whether more than a quarter of some neighbouring rows differ in length(row).
template <class Length>
bool lengths_vary(int64_t rows, Length length) {
  constexpr int64_t samples = 256;
  int64_t differ = 0, all = 0;
  for (int64_t i = 0; i + 1 < rows; i += 1 + rows / samples, ++all) differ += length(i) != length(i + 1);
  return 4 * differ > all;
}

}  // namespace ozr::spblas
