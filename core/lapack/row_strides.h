// Sweeps along the rows of a matrix. If the elements of a row lie a multiple of 512 bytes apart, they meet in few sets
// of the cache and drive each other out: with 512 columns a sweep takes ten times as long as with 511.
#pragma once

#include <cstdint>

namespace ozr::core {

template <class T>
bool rows_collide(int64_t ld) {
  return ld * sizeof(T) % 512 == 0;
}

// A leading dimension of an odd number of cache lines.
template <class T>
int64_t spread_ld(int64_t rows) {
  constexpr int64_t line = 64 / sizeof(T);
  return (rows + line - 1) / line * line | line;
}

}  // namespace ozr::core
