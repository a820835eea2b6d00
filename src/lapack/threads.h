// How many threads a LAPACK call is worth, and how the columns of a triangle are dealt to them.
#pragma once

#include <algorithm>
#include <cstdint>

#include "common/splits.h"
#include "common/team.h"
#include "ozr/serv.h"

namespace ozr::lapack {

// Threads for `work` operations, none with fewer than `least`. Small calls never ask the thread-control service.
inline int64_t threads_for(int64_t work, int64_t least) {
  if (work < 2 * least) return 1;
  return std::min<int64_t>(ozr_serv_get_max_threads(), work / least);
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
