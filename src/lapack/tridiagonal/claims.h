// Pieces of work for whoever asks first.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>

namespace ozr::lapack {

// Gives out the numbers 0, 1, ...
class Claims {
 public:
  // The next number, or `end` when all before it are taken.
  int64_t take(int64_t end) {
    int64_t n = next_.load(std::memory_order_relaxed);
    while (n < end && !next_.compare_exchange_weak(n, n + 1, std::memory_order_relaxed)) {
    }
    return std::min(n, end);
  }

 private:
  std::atomic<int64_t> next_{0};
};

}  // namespace ozr::lapack
