// What it costs to wake sleeping threads.
#pragma once

#include <cstdint>

#include "common/callback.h"
#include "common/team.h"
#include "ozr/types.h"

namespace ozr::core {

// Microseconds until all threads of a team are at work, and what they lose in further regions.
OZR_API double waking_time(int64_t threads, double regions = 1);

// After a long pause the other threads sleep. So many threads, or one if it has done work of so many microseconds
// before the others are awake; a loop of such calls wakes them once it would have been worth it. Not for a result that
// depends on the team, as the answer does on the time.
OZR_API int64_t awake_threads(int64_t threads, double microseconds, bool same_result = true);

// If it is one, it runs all regions alone while this lives: for calls of which run_ranks deals out all that depends on
// the team.
class OZR_API AloneAfterPause {
 public:
  AloneAfterPause(int64_t threads, double microseconds, bool same_result = true);
  ~AloneAfterPause();
  AloneAfterPause(const AloneAfterPause&) = delete;

 private:
  bool before_;
};
OZR_API bool stays_alone();

// run_team for threads that never meet. Whoever stays alone does the pieces of all ranks one after the other, as their
// ends may tell how results are rounded.
inline void run_ranks(int64_t wanted, Callback<void(Team)> body) {
  if (!stays_alone()) run_team(wanted, body);
  else
    for (int rank = 0; rank < wanted; ++rank) body(Team{rank, static_cast<int>(wanted)});
}

}  // namespace ozr::core
