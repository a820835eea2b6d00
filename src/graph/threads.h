// How many threads a graph product gets.
#pragma once

#include "core/service/regions.h"
#include "ozr/serv.h"

namespace ozr::graph {

// `terms` says about how many pairs of entries a product joins. While the library may choose, one of fewer than
// `least` stays on the calling thread: a team would cost more than it saves. One thread joins `rate` of them in a
// microsecond.
inline int64_t threads_for(double terms, double least, double rate = 2000, core::TeamCost cost = {}) {
  if (terms < least && ozr_serv_get_dynamic()) return 1;
  return core::useful_threads(ozr_serv_get_max_threads(), terms / rate, cost);
}

}  // namespace ozr::graph
