// Q times the reflectors of kd chasing sweeps, from the right. Threads build the block reflectors, then each takes rows
// of Q through all of them.
#pragma once

#include <atomic>

#include "core/lapack/sweep_reflectors.h"
#include "lapack/support.h"

namespace ozr::lapack {

template <class T>
class SweepProduct {
 public:
  // For n rows of Q, on at most n threads.
  static int64_t work_size(int64_t n, int64_t m, int64_t kd, int64_t threads) {
    return 4 * kd * (m + kd) + threads * rows_at_once(n, threads) * kd;
  }

  SweepProduct(const kernel::SweepReflectors<T>& reflectors, T* work) : r_(reflectors), work_(work) {}

  void apply(int64_t n, T* q, int64_t ldq, int64_t threads) const {
    const int64_t rows = rows_at_once(n, threads);
    std::atomic<int64_t> next{0};
    run_team(threads, [&](Team team) {
      const int64_t stages = r_.stages();
      T* const y = v(stages) + team.rank * rows * r_.kd;
      for (int64_t s = team.rank; s < stages; s += team.size) r_.build(s, w(s), v(s), y);
      team.barrier();
      for (int64_t first; (first = rows * next.fetch_add(1, std::memory_order_relaxed)) < n;)
        for (int64_t s = stages; s-- > 0;) r_.apply_stage(s, w(s), v(s), std::min(rows, n - first), q + first, ldq, y);
    });
  }

 private:
  // A block that stays in cache from stage to stage.
  static int64_t rows_at_once(int64_t n, int64_t threads) { return std::min<int64_t>(128, (n + threads - 1) / threads); }
  int64_t area() const { return 2 * r_.kd * r_.kd; }
  T* w(int64_t stage) const { return work_ + stage * area(); }
  T* v(int64_t stage) const { return work_ + (r_.stages() + stage) * area(); }

  const kernel::SweepReflectors<T> r_;
  T* const work_;
};

}  // namespace ozr::lapack
