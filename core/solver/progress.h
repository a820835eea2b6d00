// How far a factorization has come: all threads add their work, and one of them tells the user.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <cstdio>
#include <cstring>

#include "core/solver/factor_view.h"
#include "ozr/serv.h"

namespace ozr::solver {

class Progress {
 public:
  // `total` is the sum of work_of() over all panels. With `printed` the percentages also go to standard output.
  Progress(int64_t total, bool printed, const char* stage = "Quorbex: factorization phase")
      : total_(std::max<int64_t>(total, 1)), printed_(printed), stage_(stage) {
    if (printed_) std::printf("Percentage of the factorization:\n");
  }

  template <class I, class T>
  static int64_t work_of(const Panel<I, T>& panel) {
    return panel.width * panel.list.count;
  }
  void add(int64_t work) { done_.fetch_add(work, std::memory_order_relaxed); }

  // For one thread only. True if the user asks to stop.
  [[nodiscard]] bool report() { return report(done_.load(std::memory_order_relaxed) * 100 / total_); }
  // After all work, of which the reporting thread may have had none.
  [[nodiscard]] bool report_end() { return reported_ < 100 && report(100); }
  void finish(bool succeeded) {
    if (succeeded) show(100);
    if (printed_) std::printf("\n");
  }

 private:
  bool report(int32_t percent) {
    const int32_t thread = 0;
    const bool stop = ozr_serv_progress(&thread, &percent, stage_, std::strlen(stage_) + 1) != 0;
    show(percent);
    return stop;
  }
  void show(int32_t percent) {
    if (percent <= reported_) return;
    reported_ = percent;
    if (!printed_) return;
    std::printf(" %d %%", percent);
    std::fflush(stdout);
  }

  const int64_t total_;
  const bool printed_;
  const char* const stage_;
  int32_t reported_ = 0;
  alignas(64) std::atomic<int64_t> done_{0};
};

}  // namespace ozr::solver
