// How many threads a LAPACK call is worth, and how the columns of a triangle are dealt to them.
#pragma once

#include <algorithm>
#include <cstdint>

#include "common/builds.h"
#include "common/splits.h"
#include "common/team.h"
#include "core/service/regions.h"
#include "ozr/serv.h"

namespace ozr::lapack {

// Threads for `work` operations, none with fewer than `least`, for which one thread takes so many microseconds. Small
// calls never ask the thread-control service.
inline int64_t threads_for(int64_t work, int64_t least, double microseconds = 4, core::TeamCost cost = {}) {
  if (work < 2 * least) return 1;
  const int64_t threads = std::min<int64_t>(ozr_serv_get_max_threads(), work / least);
  const double all = microseconds * static_cast<double>(work) / static_cast<double>(least);
  return core::useful_threads(threads, all, cost);
}

// That one thread takes for so many operations, `rate` of them a microsecond in double precision.
template <class T>
double microseconds_for(double operations, double rate) {
  const double of_an_element = (is_complex<T> ? 4.0 : 1.0) * sizeof(real_t<T>) / sizeof(double);
  return operations * of_an_element / rate;
}

// The threads that are done with them soonest.
template <class T>
int64_t threads_for_all(double operations, double rate, core::TeamCost cost = {}) {
  return core::useful_threads(ozr_serv_get_max_threads(), microseconds_for<T>(operations, rate), cost);
}

// The same for factorizations and others that go from block to block. All wait for the first ones, and then a team does
// this share of the work as slowly as one thread.
template <class T>
int64_t threads_for_blocks(double operations, double in_order = 0.25) {
  const double alone = microseconds_for<T>(operations, 65'000);
  return core::useful_threads(ozr_serv_get_max_threads(), alone,
                              {.late = 40 + in_order * alone, .regions = 3, .a_thread = 5});
}

// Columns 0 .. n-1 of a triangle or trapezoid: the thread with the short columns of one half takes the long ones of
// the other.
template <class Body>
void on_triangle_columns(int64_t n, Team team, Body&& body) {
  const int64_t half = n / 2;
  const Range front = block_split(half, team.size, team.rank);
  const Range back = block_split(n - half, team.size, team.size - 1 - team.rank);
  for (int64_t j = front.first; j < front.end(); ++j) body(j);
  for (int64_t j = half + back.first; j < half + back.end(); ++j) body(j);
}

}  // namespace ozr::lapack
