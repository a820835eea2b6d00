// What the code knows of the processor's caches, and results that are shared out so that no two threads write into one
// cache line.
#pragma once

#include <algorithm>
#include <cstdint>

#include "common/splits.h"

namespace ozr {

// So many bytes a thread finds again near it. A constant, so that a call takes the same road on every machine.
inline constexpr int64_t cached_bytes = 4 << 20;

template <class T>
inline constexpr int64_t cache_line = 64 / sizeof(T);  // elements

// How many elements lie before x in its cache line, or since the last multiple of `unit` elements.
template <class T>
int64_t before_in_line(const T* x, int64_t unit = cache_line<T>) {
  return static_cast<int64_t>(reinterpret_cast<uintptr_t>(x) / sizeof(T) % unit);
}

// block_split in whole units, the first of which has begun so many elements earlier.
inline Range split_by_lines(int64_t n, int64_t t, int64_t k, int64_t unit, int64_t before) {
  const Range all = block_split(before + n, t, k, unit);
  const int64_t first = std::max<int64_t>(all.first - before, 0);
  return {first, all.end() - before - first};
}

}  // namespace ozr
