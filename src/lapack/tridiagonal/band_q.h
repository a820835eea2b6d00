// Q times the reflectors of kd chasing sweeps, from the right. Threads build the block reflectors, then each
// takes rows of Q through all of them.
#pragma once

#include "common/meeting.h"
#include "core/lapack/sweep_reflectors.h"
#include "lapack/claims.h"
#include "lapack/support.h"

namespace ozr::lapack {

template <class T>
class SweepProduct {
 public:
  // For n rows of Q and reflectors on m columns, with at most n threads.
  static int64_t work_size(int64_t n, int64_t m, int64_t kd, int64_t threads) {
    return 4 * kd * (m + kd) + threads * rows_at_once(n, threads) * kd;
  }
  SweepProduct(int64_t n, int64_t m, int64_t kd, int64_t threads, T* work)
      : n_(n),
        rows_(rows_at_once(n, threads)),
        area_(2 * kd * kd),
        w_(work),
        v_(w_ + 2 * kd * (m + kd)),
        y_(v_ + 2 * kd * (m + kd)) {}

  // All threads of the team call it, again for each set of reflectors. When it returns the reflectors are
  // free for new ones, while other threads may still be at their rows.
  void apply(Team team, const kernel::SweepReflectors<T>& reflectors, T* q, int64_t ldq) {
    const int64_t stages = reflectors.stages();
    T* const y = y_ + team.rank * rows_ * reflectors.kd;
    meeting_.wait(team.size);
    for (int64_t s = team.rank; s < stages; s += team.size) reflectors.build(s, w_ + s * area_, v_ + s * area_, y);
    if (team.master()) last_block_ += (n_ + rows_ - 1) / rows_;
    meeting_.wait(team.size);
    const int64_t end = last_block_, begin = end - (n_ + rows_ - 1) / rows_;
    for (Range block; !(block = next_.take(end)).empty();) {
      const int64_t first = (block.first - begin) * rows_, rows = std::min(rows_, n_ - first);
      for (int64_t s = stages; s-- > 0;)
        reflectors.apply_stage(s, w_ + s * area_, v_ + s * area_, rows, q + first, ldq, y);
    }
  }

 private:
  // A block that stays in cache from stage to stage.
  static int64_t rows_at_once(int64_t n, int64_t threads) {
    return std::min<int64_t>(128, (n + threads - 1) / threads);
  }

  const int64_t n_, rows_, area_;
  T *const w_, *const v_, *const y_;
  int64_t last_block_ = 0;  // blocks of rows are counted on from call to call
  Claims next_;
  Meeting meeting_;
};

}  // namespace ozr::lapack
