// The frame of the threaded vector operations: a vector is cut into one contiguous slice a thread, and the serial
// kernel runs on each slice.
#pragma once

#include <algorithm>
#include <cstdint>

#include "common/road.h"
#include "common/splits.h"
#include "common/team.h"
#include "ozr/serv.h"

namespace ozr::blas {

// From this length on two vectors are worth threads; a single one needs twice as many elements.
template <class T> constexpr int64_t threshold = 32768 / sizeof(T);

// How many threads a vector of n elements is worth: none gets fewer than about `half` = half the threshold.
inline int64_t vector_threads(int64_t n, int64_t threshold) {
  if (n < threshold) return 1;  // short vectors never ask the thread-control service
  const int64_t most = ozr_serv_domain_get_max_threads(OZR_DOMAIN_BLAS), half = threshold / 2;
  return std::min(most, (n + half - 1) / half);
}

// Runs piece(range) for the slices of 0 .. n-1 on `threads` threads.
template <class Piece>
int on_slices(int64_t n, int64_t threads, Piece&& piece) {
  return run_team(threads, [&](Team team) { piece(block_split(n, team.size, team.rank), team); });
}

}  // namespace ozr::blas
