// How many threads a graph product gets.
#pragma once

#include "ozr/serv.h"

namespace ozr::graph {

// `terms` says about how many pairs of entries a product joins. While the library may choose, one of fewer than
// `least` stays on the calling thread: a team would cost more than it saves.
inline int64_t threads_for(double terms, double least) {
  return terms < least && ozr_serv_get_dynamic() ? 1 : ozr_serv_get_max_threads();
}

}  // namespace ozr::graph
