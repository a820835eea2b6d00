// Teams get smaller while others need the processors (regions.cpp), but not while a WholeTeams lives: for tests that
// count threads.
#pragma once

#include <atomic>
#include <cstdint>

#include "ozr/serv.h"
#include "ozr/types.h"

extern "C" {
OZR_API std::atomic<int32_t>* ozr_core_whole_teams(void);  // how many live, in the whole process

// How many times longer than usual a region takes to begin. With OMP_WAIT_POLICY=passive idle threads sleep at once,
// and must be woken each time.
OZR_API int32_t ozr_core_region_weight(void);
}

namespace ozr::core {

// What a routine pays for its team, beside the work.
struct TeamCost {
  double late = 0;     // microseconds until all threads have enough to do, or that they spend on waiting for each other
  double regions = 1;  // that it opens one after the other, or times that the team meets in them
};

// Whether work that takes one thread so many microseconds is done sooner by a team. Where idle threads sleep, each
// region wakes them one after the other, the first one from a deeper sleep.
inline bool worth_a_team(double microseconds, int64_t threads, TeamCost cost = {}) {
  constexpr double wake_up = 12;  // as measured
  if (threads <= 1) return false;
  if (ozr_core_whole_teams()->load(std::memory_order_relaxed) != 0 || !ozr_serv_get_dynamic()) return true;
  const auto team = static_cast<double>(threads);
  const double waking = ozr_core_region_weight() > 1 ? wake_up * team * (1 + cost.regions) : 0;
  return microseconds * (1 - 1 / team) > cost.late + waking;
}

// All these threads, or the calling one alone where it is done sooner.
inline int64_t useful_threads(int64_t threads, double microseconds, TeamCost cost = {}) {
  return worth_a_team(microseconds, threads, cost) ? threads : 1;
}

class WholeTeams {
 public:
  WholeTeams() { ozr_core_whole_teams()->fetch_add(1, std::memory_order_relaxed); }
  ~WholeTeams() { ozr_core_whole_teams()->fetch_sub(1, std::memory_order_relaxed); }
  WholeTeams(const WholeTeams&) = delete;
};

}  // namespace ozr::core
