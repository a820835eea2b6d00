// Cuts compressed lines where their work does.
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

}  // namespace ozr::spblas
