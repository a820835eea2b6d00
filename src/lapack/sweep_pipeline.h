// Bulge chasing on a team: sweep after sweep goes through a band matrix in steps, each sweep a few steps behind the
// one before.
#pragma once

#include "common/meeting.h"
#include "common/work.h"
#include "lapack/claims.h"

namespace ozr::lapack {

class SweepPipeline {
 public:
  static constexpr int64_t distance = 3;  // sweeps that are so many steps apart must work on different elements

  explicit SweepPipeline(int64_t sweeps) : progress_(sweeps) {
    for (int64_t s = 0; progress_ && s < sweeps; ++s) new (&progress_[s]) std::atomic<int32_t>(0);
  }
  explicit operator bool() const { return static_cast<bool>(progress_); }

  // Takes sweeps before `end`, `together` at a time, until none is left; all threads of a team call it. A sweep s has
  // steps(s) steps, never more than the one before, and step(s, number) does one.
  //
  // One thread's sweeps go down the band side by side: their part of it stays in the cache, and only the last one has
  // a neighbour to tell.
  template <class Steps, class Step>
  void run(int64_t end, int64_t together, Steps&& steps, Step&& step) {
    for (Range sweeps; !(sweeps = next_.take(end, together)).empty();) {
      const int64_t first = sweeps.first, last = sweeps.end() - 1;
      for (int64_t wave = 0; wave < steps(first) + distance * (last - first); ++wave)
        for (int64_t s = first; s <= last; ++s) {
          const int64_t number = wave - distance * (s - first);
          if (number < 0 || number >= steps(s)) continue;
          if (s == first && s > 0)
            sleep_until(progress_[s - 1], [=](int32_t before) { return before >= number + distance; });
          step(s, number);
          if (s == last) tell(progress_[s], static_cast<int32_t>(number + 1));
        }
      tell(progress_[last], finished);
    }
  }

 private:
  static constexpr int32_t finished = INT32_MAX;
  const WorkArray<std::atomic<int32_t>> progress_;  // steps that each sweep has done
  Claims next_;
};

}  // namespace ozr::lapack
