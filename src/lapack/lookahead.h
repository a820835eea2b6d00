// The frame of the factorizations that go panel by panel on one team: while the calling thread prepares panel k+1,
// the others update the rest of the matrix with panel k, and it joins them when the panel is ready.
#pragma once

#include <atomic>
#include <cstdint>

#include "common/team.h"

namespace ozr::lapack {

// `steps` offers
//   bool prepare(k)             brings panel k up to date with panel k-1 and factors it; false ends the work here
//   int64_t pieces(k)           in how many pieces the matrix beyond panel k+1 waits for panel k
//   void update(k, piece, rank) updates one of them
// Panels k and k+1 are in use at the same time. All updates with the panels before a false one are still done.
template <class Steps>
void run_panels(int64_t threads, int64_t count, Steps& steps) {
  struct Step {
    std::atomic<int64_t> next{0};
    bool ready = true;
  } step[2];
  if (!steps.prepare(0)) return;
  run_team(threads, [&](Team team) {
    for (int64_t k = 0; k < count; ++k) {
      Step &now = step[k % 2], &after = step[(k + 1) % 2];
      if (team.master() && k + 1 < count) {
        after.next = 0;  // everybody left that step before the last barrier
        after.ready = steps.prepare(k + 1);
      }
      const int64_t pieces = steps.pieces(k);
      for (int64_t i; (i = now.next++) < pieces;) steps.update(k, i, team.rank);
      team.barrier();
      if (!after.ready) return;
    }
  });
}

}  // namespace ozr::lapack
