// The frame of the threaded vector operations: a vector is cut into one contiguous slice a thread, and the serial
// kernel runs on each slice.
#pragma once

#include <algorithm>
#include <cstdint>

#include "blas/engine/region_cost.h"
#include "common/road.h"
#include "common/splits.h"
#include "common/team.h"
#include "core/service/data_call.h"
#include "ozr/serv.h"

namespace ozr::blas {

// Threads share two vectors in pieces of at least half as many elements, and a single one in pieces twice as long.
template <class T>
constexpr int64_t threshold = 32768 / sizeof(T);

// That one thread takes for a vector of n elements, and how many threads it is worth.
inline double vector_microseconds(int64_t n, int64_t threshold) {
  return 0.7 * static_cast<double>(n) / static_cast<double>(threshold);
}
inline int64_t vector_threads(int64_t n, int64_t threshold) {
  const int64_t half = threshold / 2;
  return std::min(threads_to_read(vector_microseconds(n, threshold)), (n + half - 1) / half);
}

// Slices begin at multiples of so many elements, so that vectors read them no slower than the whole: from afar, reads
// across two cache lines take up to twice as long.
constexpr int64_t whole_lines = 64;

// Runs piece(range) for the slices of 0 .. n-1 on `threads` threads, or on the calling one where the data lie.
template <class Piece>
int on_slices(int64_t n, int64_t threads, std::initializer_list<core::Elements> data, Piece&& piece) {
  const core::DataCall call(threads, data);
  return run_team(call.threads(), [&](Team team) { piece(block_split(n, team.size, team.rank, whole_lines), team); });
}

}  // namespace ozr::blas
