// What the lengths of compressed lines tell: where to cut them, and whether they vary.
#pragma once

#include <algorithm>
#include <cstdint>

#include "common/any_index.h"
#include "common/splits.h"
#include "common/vectors.h"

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

// From the least to the greatest of some indices.
template <class I>
Range range_of(const I* index, int64_t count) {
  if (count < 1) return {0, 0};
  return with_vectors<16, 32>([=]<int> {
    I least = index[0], most = least;
    for (int64_t p = 0; p < count; ++p) {
      const I i = index[p];
      least = i < least ? i : least;
      most = i > most ? i : most;
    }
    return Range{least, int64_t{most} - least + 1};
  });
}
inline Range range_of(AnyIndex index, int64_t first, int64_t count) {
  if (index.is_wide()) return range_of(static_cast<const int64_t*>(index) + first, count);
  return range_of(static_cast<const int32_t*>(index) + first, count);
}
// The rows that both name, and those between them.
inline Range hull(Range a, Range b) {
  if (a.empty() || b.empty()) return a.empty() ? b : a;
  const int64_t first = std::min(a.first, b.first);
  return {first, std::max(a.end(), b.end()) - first};
}

// Whether more than a quarter of some neighbouring rows differ in length(row).
template <class Length>
bool lengths_vary(int64_t rows, Length length) {
  constexpr int64_t samples = 256;
  int64_t differ = 0, all = 0;
  for (int64_t i = 0; i + 1 < rows; i += 1 + rows / samples, ++all) differ += length(i) != length(i + 1);
  return 4 * differ > all;
}

// Whether more than a third of some lengths are a surprise to who remembers what last came after the same six, much
// as processors do.
template <class Length>
bool lengths_surprise(int64_t rows, Length length) {
  constexpr int64_t stretches = 8, stretch = 128, contexts = 1 << 12;
  uint8_t next[contexts] = {};
  int64_t wrong = 0, context = 0;
  for (int64_t s = 0; s < stretches; ++s)
    for (int64_t i = s * (rows - stretch) / stretches, end = i + stretch; i < end; ++i) {
      const auto now = static_cast<uint8_t>(length(i));
      wrong += std::exchange(next[context], now) != now;
      context = (4 * context + now) % contexts;
    }
  return 3 * wrong > stretches * stretch;
}

}  // namespace ozr::spblas
