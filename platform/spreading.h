// Keeps the threads of a team on different processors, where that helps.
#pragma once

#include <sched.h>
#include <time.h>

#include <array>
#include <atomic>
#include <utility>

#include "platform/openmp.h"

namespace ozr::platform {

// The system often starts or wakes two threads of a team on one processor and parts them only after many milliseconds.
// Till then each waits for the other's time slices, even at the end of a region that does next to nothing. So whoever
// finds another one on its processor moves on.
class Spreading {
 public:
  // The caller's own processor counts from the start: another thread there may run first.
  Spreading() { take(sched_getcpu()); }

  // For teams whose waiting threads sleep: nobody needs to wait for those who come later.
  void part(int rank) {
    while (rank > 0 && !take(sched_getcpu()) && move_on()) continue;
  }

  // Each thread of the team calls this once. All go on together: whoever has to sleep at a barrier may wake up on the
  // processor of another one again.
  [[gnu::noinline]] void join(int rank, int team) {
    part(rank);
    ++settled_;
    // Those on the same processor run only while this thread sleeps. If it yielded, other programs might keep it
    // waiting. Most are on the caller's, so that one is the first to sleep.
    const timespec moment{.tv_sec = 0, .tv_nsec = 1};
    const int spins = rank == 0 ? 2000 : 8000;
    for (int naps = 0; naps < 5 && !is_complete(team, spins); ++naps) nanosleep(&moment, nullptr);
    given_up_ = true;
  }

 private:
  // Whether there is nobody to wait for any more, or soon.
  bool is_complete(int team, int most_spins) const {
    for (int spins = 0; spins < most_spins; ++spins) {
      if (settled_ == team || given_up_) return true;
      __builtin_ia32_pause();
    }
    return false;
  }

  // False if there is no free one.
  bool move_on() {
    cpu_set_t allowed, free;
    if (sched_getaffinity(0, sizeof allowed, &allowed) != 0) return false;
    CPU_ZERO(&free);
    for (int cpu = 0; cpu < CPU_SETSIZE; ++cpu)
      if (CPU_ISSET(cpu, &allowed) && !taken_[cpu].load(std::memory_order_relaxed)) CPU_SET(cpu, &free);
    if (CPU_COUNT(&free) == 0 || sched_setaffinity(0, sizeof free, &free) != 0) return false;
    sched_setaffinity(0, sizeof allowed, &allowed);
    return true;
  }

  // False if another one has it.
  bool take(int cpu) { return cpu < 0 || cpu >= CPU_SETSIZE || !taken_[cpu].exchange(true, std::memory_order_relaxed); }

  std::array<std::atomic<bool>, CPU_SETSIZE> taken_{};
  std::atomic<int> settled_{0};
  std::atomic<bool> given_up_{false};  // by one, so by all
};

// The threads that the runtime keeps for a caller. Where those of all callers are more than processors, it lets them
// sleep as soon as they wait for each other: then two on one processor lose no time slices, and spreading them only
// costs.
class KeptThreads {
 public:
  bool fit_with(int own) {
    keep(own);
    const int all = all_.load(std::memory_order_relaxed);
    if (std::exchange(judged_, all) != all) fit_ = all <= available_processors();
    return fit_;
  }
  int count() const { return own_; }
  void end() { keep(judged_ = 0); }
  static void forget() { all_.store(0, std::memory_order_relaxed); }

 private:
  void keep(int own) { all_.fetch_add(own - std::exchange(own_, own), std::memory_order_relaxed); }

  static constinit inline std::atomic<int> all_{0};
  int own_ = 0, judged_ = 0;
  bool fit_ = true;
};

}  // namespace ozr::platform
