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

// The threads that are done soonest, of at most so many, with work that takes one of them so many microseconds. All
// entries ask here, and small calls never ask the thread-control service.
inline int64_t threads_for(double microseconds, core::TeamCost cost = {}, int64_t most = INT64_MAX,
                           double shared = 0.2) {
  // Also threads that are awake come late, and fetch their parts from the caller's cache. They lose a share of the time
  // that one takes, as they share memory and cores.
  constexpr double shortest = 0.5, begin = 7;
  if (microseconds < shortest || most <= 1) return 1;
  cost.late += begin + shared * microseconds;
  return core::useful_threads(std::min<int64_t>(ozr_serv_get_max_threads(), most), microseconds, cost);
}

// That one thread takes for so many operations, `rate` of them a microsecond in double precision.
template <class T>
double microseconds_for(double operations, double rate) {
  const double of_an_element = (is_complex<T> ? 4.0 : 1.0) * sizeof(real_t<T>) / sizeof(double);
  return operations * of_an_element / rate;
}

// For QR by panels, which are factored one after the other. `late` is what a team costs the caller beside it.
template <class T>
int64_t threads_for_qr(int64_t m, int64_t n, double late = 0) {
  constexpr double rate = 57'000, width = 64;  // as if panels were so wide
  const auto order = static_cast<double>(std::min(m, n)), longer = static_cast<double>(std::max(m, n));
  const double alone = microseconds_for<T>(2 * order * order * (longer - order / 3), rate);
  const double panels = microseconds_for<T>(2 * order * width * (static_cast<double>(m) - order / 3), rate);
  return threads_for(alone, {.late = late + 0.5 * order + panels, .regions = 3});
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
