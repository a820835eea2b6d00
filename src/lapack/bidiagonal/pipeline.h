// Bulge chasing on a team: sweep after sweep goes through a band matrix in steps, each sweep a few steps
// behind the one before.
#pragma once

#include "common/meeting.h"
#include "common/work.h"

namespace ozr::lapack {

class Pipeline {
 public:
  explicit Pipeline(int64_t sweeps) : sweeps_(sweeps), progress_(sweeps) {
    for (int64_t s = 0; progress_ && s < sweeps; ++s) new (&progress_[s]) std::atomic<int32_t>(0);
  }
  explicit operator bool() const { return static_cast<bool>(progress_); }

  // Takes sweeps until none is left; all threads of a team call it. step(sweep, number) does one step and
  // tells whether there is another. Sweeps that are three steps apart must work on different elements.
  template <class Step>
  void run(Step&& step) {
    for (int64_t s; (s = next_++) < sweeps_;) {
      int32_t done = 0;
      for (bool more = true; more;) {
        if (s > 0) sleep_until(progress_[s - 1], [=](int32_t before) { return before >= done + 3; });
        more = step(s, done);
        progress_[s].store(more ? ++done : finished, std::memory_order_release);
        progress_[s].notify_all();
      }
    }
  }

 private:
  static constexpr int32_t finished = INT32_MAX;
  const int64_t sweeps_;
  const WorkArray<std::atomic<int32_t>> progress_;  // steps done
  std::atomic<int64_t> next_{0};
};

}  // namespace ozr::lapack
