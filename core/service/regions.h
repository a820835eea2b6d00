// Teams get smaller while others need the processors (regions.cpp), but not while a WholeTeams lives: for tests that
// count threads.
#pragma once

#include <atomic>
#include <cstdint>

#include "ozr/serv.h"
#include "ozr/types.h"

extern "C" {
OZR_API std::atomic<int32_t>* ozr_core_whole_teams(void);  // how many live, in the whole process
}

namespace ozr::core {

// What a routine pays for its team, beside the work.
struct TeamCost {
  double late = 0;  // microseconds until all threads have enough to do, or that they spend on waiting for each other
  // That it opens one after the other, or times that the team meets in them. Those after the first one cost something
  // only where idle threads sleep.
  double regions = 1;
  double a_thread = 0;  // microseconds more for each thread of the team
};

// How many threads are done soonest with work that takes one of them so many microseconds: these, the half of them and
// so on, or the calling one alone.
OZR_API int64_t useful_threads(int64_t threads, double microseconds, TeamCost cost = {});

// Whether all of them are done sooner than the calling one.
OZR_API bool worth_a_team(double microseconds, int64_t threads, TeamCost cost = {});

// Whether teams may get smaller, as nobody asked for reproducible results or for fixed counts.
bool teams_may_vary();

class WholeTeams {
 public:
  WholeTeams() { ozr_core_whole_teams()->fetch_add(1, std::memory_order_relaxed); }
  ~WholeTeams() { ozr_core_whole_teams()->fetch_sub(1, std::memory_order_relaxed); }
  WholeTeams(const WholeTeams&) = delete;
};

}  // namespace ozr::core
