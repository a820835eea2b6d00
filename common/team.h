// Thread teams: the one way into a parallel region.
//
//   const int ran = run_team(wanted, [&](Team team) { ... split by team.size, work as team.rank ... });
//
// The team can be smaller than wanted, down to the caller alone: split by what was granted.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>

#include "common/callback.h"
#include "common/meeting.h"
#include "common/shared_word.h"
#include "common/switches.h"
#include "common/wait.h"
#include "platform/openmp.h"

namespace ozr {

struct Team {
  int rank = 0;
  int size = 1;
  Meeting* meeting = nullptr;  // of the region; whoever makes a smaller team of it brings another

  bool master() const { return rank == 0; }
  // All threads of the team meet. A team of one may sit inside somebody else's region and must not wait there.
  void barrier() const {
    if (size > 1) meeting->wait(size);
  }
};

// Runs body(Team) on up to `wanted` threads, the caller among them, and gives the size of the team that ran.
[[gnu::noinline]] inline int run_team(int64_t wanted, Callback<void(Team)> body,
                                      platform::Region kind = platform::Region::roomy) {
  static constinit SharedWord<int32_t> limit;
  const int32_t most = limit.found_by([] { return &ozr_core_switches()->team_limit; }).load(std::memory_order_relaxed);
  if (most > 0) wanted = std::min<int64_t>(wanted, most);
  if (wanted <= 1 && !(kind == platform::Region::visible && platform::in_active_region())) {
    body(Team{});
    return 1;
  }
  struct Call {
    Callback<void(Team)> body;
    int granted;
    Meeting meeting;
  } call{body, 1, {}};
  platform::parallel_region(
      static_cast<int>(std::max<int64_t>(wanted, 1)), kind,
      [](void* context, int rank, int size) {
        auto& c = *static_cast<Call*>(context);
        if (rank == 0) c.granted = size;
        c.body(Team{rank, size, &c.meeting});
      },
      &call);
  return call.granted;
}

// The same for a body that runs code of the caller: the OpenMP runtime tells that code the same team.
inline int run_visible_team(int64_t wanted, Callback<void(Team)> body) {
  return run_team(wanted, body, platform::Region::visible);
}

// Lets the threads of a team through one after the other, in iteration order. Iterations count from 0, and every
// one must take its turn.
class OrderedTurns {
 public:
  void wait_for(int64_t iteration) const {
    wait_until([&] { return next_.load(std::memory_order_acquire) == iteration; });
  }
  template <class Body>
  void take(int64_t iteration, Body&& body) {
    wait_for(iteration);
    body();
    next_.store(iteration + 1, std::memory_order_release);
  }

 private:
  std::atomic<int64_t> next_{0};
};

}  // namespace ozr
