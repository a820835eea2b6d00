// The central spin barrier of the BLAS, LAPACK and solver teams: two words, no system object. It serves a team of
// fixed size any number of times; exactly one thread has rank 0.
#pragma once

#include <atomic>
#include <cstdint>

#include "common/wait.h"

namespace ozr {

struct ozr_barrier {
  std::atomic<uint64_t> arrived{0};   // arrivals of threads other than rank 0, ever
  std::atomic<uint64_t> released{0};  // the target of the last finished episode
};
static_assert(sizeof(ozr_barrier) == 16);

inline void ozr_fetch_and_add_1(ozr_barrier* b) { b->arrived.fetch_add(1, std::memory_order_acq_rel); }

inline void ozr_barrier_wait(ozr_barrier* b, int64_t rank, int64_t team) {
  if (team == 1) return;
  const uint64_t target = b->released.load(std::memory_order_acquire) + static_cast<uint64_t>(team - 1);
  if (rank != 0) {
    ozr_fetch_and_add_1(b);
    wait_until([&] { return b->released.load(std::memory_order_acquire) >= target; });
  } else {
    wait_until([&] { return b->arrived.load(std::memory_order_acquire) >= target; });
    b->released.store(target, std::memory_order_release);
  }
}

}  // namespace ozr
