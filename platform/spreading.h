// Keeps the threads of a team on different processors.
#pragma once

#include <sched.h>
#include <time.h>

#include <array>
#include <atomic>

namespace ozr::platform {

// The system often starts or wakes two threads of a team on one processor and parts them only after many milliseconds.
// Till then each waits for the other's time slices, even at the end of a region that does next to nothing. So whoever
// finds another one on its processor moves on.
class Spreading {
 public:
  // The caller's own processor counts from the start: another thread there may run first.
  Spreading() { take(sched_getcpu()); }

  // Each thread of the team calls this once.
  [[gnu::noinline]] void join(int rank, int team) {
    if (rank == 0) {
      // Those on the caller's processor run only while it sleeps. If it yielded, other programs might keep it waiting.
      const timespec moment{.tv_sec = 0, .tv_nsec = 1};
      if (!spin_until([&] { return begun_ || settled_ == team - 1; }, 2000)) nanosleep(&moment, nullptr);
      begun_ = true;
    } else {
      if (!take(sched_getcpu()) && !move_on()) begun_ = true;  // too few processors to wait for anybody
      ++settled_;
      // All begin together: whoever has to sleep at a barrier may wake up on the processor of another one again.
      spin_until([&] { return begun_.load(); }, 10000);
    }
  }

 private:
  // False if it takes too long.
  template <class Ready>
  static bool spin_until(Ready ready, int most) {
    for (int spins = 0; spins < most; ++spins) {
      if (ready()) return true;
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
    take(sched_getcpu());
    sched_setaffinity(0, sizeof allowed, &allowed);
    return true;
  }

  // False if another one has it.
  bool take(int cpu) { return cpu < 0 || cpu >= CPU_SETSIZE || !taken_[cpu].exchange(true, std::memory_order_relaxed); }

  std::array<std::atomic<bool>, CPU_SETSIZE> taken_{};
  std::atomic<int> settled_{0};
  std::atomic<bool> begun_{false};
};

}  // namespace ozr::platform
