// A few threads of a team that work on one task together. All members make the same calls, each with its own rank.
#pragma once

#include "common/barrier.h"
#include "common/splits.h"

namespace ozr::lapack {

struct Crew {
  int rank = 0;
  int size = 1;
  ozr_barrier* meeting = nullptr;  // a crew of one needs none
  int first = 0;                   // the leader's number in the whole team, to tell crews apart

  bool leads() const { return rank == 0; }
  void barrier() const { ozr_barrier_wait(meeting, rank, size); }
  // This member's part of n items, in whole blocks of `block`.
  Range share(int64_t n, int64_t block = 1) const { return block_split(n, size, rank, block); }
};

}  // namespace ozr::lapack
