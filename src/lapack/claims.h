// Pieces of work for whoever asks first.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>

#include "common/splits.h"

namespace ozr::lapack {

// Gives out the numbers 0, 1, ...
class Claims {
 public:
  // The next `most` numbers, or what is left before `end`.
  Range take(int64_t end, int64_t most = 1) {
    int64_t first = next_.load(std::memory_order_relaxed), count;
    do {
      count = std::clamp<int64_t>(end - first, 0, most);
    } while (count > 0 && !next_.compare_exchange_weak(first, first + count, std::memory_order_relaxed));
    return {first, count};
  }

 private:
  std::atomic<int64_t> next_{0};
};

}  // namespace ozr::lapack
