// The recursion of nested dissection: a separator takes the last positions of its graph, part 1 those before it, and
// part 0 the first. Two drivers share the steps: one opens nested regions, one divides a group of running threads.
#pragma once

#include <atomic>

#include "common/barrier.h"
#include "core/solver/ordering/kernels.h"
#include "core/solver/ordering/threaded.h"

namespace ozr::solver::ordering {

inline constexpr int no_memory = -1;

// What is the same for all subgraphs.
template <class I>
struct Dissection {
  I* ordering;
  I* range_table;
  float imbalance;

  void record(I row, I first, I last) const { range_table[2 * row] = first, range_table[2 * row + 1] = last; }
};

// Where a subgraph belongs in the order and in the range table.
template <class I>
struct Place {
  I upper;          // its positions end before this
  I leaf_row;       // its first
  I countdown;      // leaf domains wanted of it; 0 below them
  I separator_row;  // the row before its separator's
};

// A graph that has lost its separator. The arrays go by Side.
template <class I>
struct Halves {
  OwnedGraph graph[2];
  Place<I> place[2];
  I whole_row[2];  // takes the range of a part that is not dissected further
};

// A copy of the settings, with a work space of its own.
struct OwnedControl : metis_ctrl {
  OwnedControl() = default;
  OwnedControl(const OwnedControl&) = delete;
  ~OwnedControl() { free_workspace(*this); }

  bool take(const metis_ctrl& settings, const metis_graph& graph) {
    metis_ctrl::operator=(settings);
    crew = nullptr;
    return allocate_workspace(*this, graph);
  }
};

// Numbers and records a separator, and releases the graph for its halves. Here and below: false without memory.
template <class I>
bool halve(const Dissection<I>& job, metis_ctrl& control, metis_graph& graph, Place<I> place, Halves<I>& halves);

// Orders a graph, in nested regions while the budget of threads exceeds the branches that run side by side.
template <class I>
bool dissect(const Dissection<I>& job, metis_ctrl& control, metis_graph& graph, Place<I> place, I branches, I budget);

// The same for one half, or minimum degree if it is small.
template <class I>
bool order_half(const Dissection<I>& job, metis_ctrl& control, Halves<I>& halves, Side side, I branches, I budget);

// What the threads of a group share. Its creator fills the first three fields.
template <class I>
struct nd_task_record {
  metis_ctrl* control = nullptr;
  metis_graph* graph = nullptr;
  Place<I> place{};
  Crew crew;
  Halves<I>* halves = nullptr;  // the master's, like the children; null if it failed
  nd_task_record* children = nullptr;

  explicit nd_task_record(int size) : crew(size) {}
};

// Called by all threads of a group: a power of two, at least 2. It uses 2 * size - 1 barriers, in pre-order.
template <class I>
void dissect_in_group(const Dissection<I>& job, ozr_barrier* barriers, int index, nd_task_record<I>& task,
                      std::atomic<bool>& failed);

}  // namespace ozr::solver::ordering

#define OZR_DECLARE(b, I)                                                                                       \
  extern "C" OZR_API void ozr_qbx_##b##metis_mlevelnesteddissection_quorbex(                                    \
      ozr::solver::ordering::metis_ctrl* control, ozr::solver::ordering::metis_graph* graph, I* ordering,       \
      float imbalance, I upper, I* range_table, I leaf_row, I countdown, I branches, I budget, I separator_row, \
      I* status);
OZR_FOR_SOLVER_INDICES(OZR_DECLARE)
#undef OZR_DECLARE
