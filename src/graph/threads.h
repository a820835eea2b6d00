// How many threads a graph product gets, and how they share out its rows.
#pragma once

#include <algorithm>
#include <atomic>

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

// Deals out rows of very uneven cost: each thread takes the next few when it is free.
class RowQueue {
 public:
  RowQueue(int64_t rows, int64_t threads)
      : rows_(rows), chunk_(threads == 1 ? rows : std::clamp<int64_t>(rows / (threads * 64), 1, 64)) {}

  template <class Body>
  void drain(Body&& body) {
    for (;;) {
      const int64_t first = next_.fetch_add(chunk_, std::memory_order_relaxed);
      if (first >= rows_) return;
      body(first, std::min(rows_, first + chunk_));
    }
  }
  // False when every thread had to leave before the work was done.
  bool finished() const { return next_.load(std::memory_order_relaxed) >= rows_; }

 private:
  const int64_t rows_, chunk_;
  std::atomic<int64_t> next_{0};
};

}  // namespace ozr::graph
