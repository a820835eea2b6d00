// How threads share results that lie side by side.
#pragma once

#include <algorithm>
#include <cstdint>

#include "common/splits.h"

namespace ozr::fft {

// block_split for columns of results: no two threads write to one cache line, wherever the array begins.
template <class T>
Range split_by_lines(int64_t n, int64_t threads, int64_t rank, int64_t block, const T* results) {
  const int64_t before = static_cast<int64_t>(reinterpret_cast<uintptr_t>(results) / sizeof(T) % block);
  const Range all = block_split(before + n, threads, rank, block);
  const int64_t first = std::max<int64_t>(all.first - before, 0);
  return {first, all.end() - before - first};
}

}  // namespace ozr::fft
