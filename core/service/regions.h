// Teams get smaller while others need the processors (regions.cpp), but not while a WholeTeams lives: for tests that
// count threads.
#pragma once

#include <atomic>
#include <cstdint>

#include "ozr/types.h"

extern "C" {
OZR_API std::atomic<int32_t>* ozr_core_whole_teams(void);  // how many live, in the whole process

// How many times longer than usual a region takes to begin. With OMP_WAIT_POLICY=passive idle threads sleep at once,
// and must be woken each time.
OZR_API int32_t ozr_core_region_weight(void);
}

namespace ozr::core {

class WholeTeams {
 public:
  WholeTeams() { ozr_core_whole_teams()->fetch_add(1, std::memory_order_relaxed); }
  ~WholeTeams() { ozr_core_whole_teams()->fetch_sub(1, std::memory_order_relaxed); }
  WholeTeams(const WholeTeams&) = delete;
};

}  // namespace ozr::core
