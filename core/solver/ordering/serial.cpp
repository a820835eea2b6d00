// The control record's work space and timers, and the roads that need no threads.
#include "core/service/service.h"
#include "core/solver/ordering/multilevel.h"
#include "core/solver/threaded.h"

namespace ozr::solver::ordering {

// Holds the two ends of an ordering on one thread. The workspace is sized from the graph's
// vertices and list entries, and control owns it until it is freed. dissect_components() bisects,
// numbers the separator last and recurses into both parts until a graph is small enough for
// minimum degree. find_separator() makes just one bisection with an arena of its own and copies
// the sides out.
bool allocate_workspace(metis_ctrl& control, const metis_graph& graph) {
  // About what all coarser levels take. Pages that stay untouched cost nothing.
  control.arena = new Arena(size_t{128} * graph.n + 32 * graph.vertices[graph.n].first);
  return control.arena != nullptr;
}

// The exchange leaves null behind, so a second call deletes nothing.
void free_workspace(metis_ctrl& control) { delete std::exchange(control.arena, nullptr); }

void print_timers(const metis_ctrl& control) {
  ozr_serv_printf_s("Ordering: %.3f s, of which covers of edge cuts: %.3f s\n", control.total_seconds,
                    control.separator_seconds);
}

template <class I>
bool dissect_components(metis_ctrl& control, metis_graph& graph, I* ordering, float imbalance, I upper) {
  if (graph.n <= leaf_vertices) {
    minimum_degree_order(graph, ordering, upper);
    graph.release();
    return true;
  }
  OwnedGraph first, second;
  if (!node_bisection(control, graph, imbalance) || !split_graph(control, graph, first, second)) return false;
  number_separator(graph, ordering, upper);
  // Positions are handed out from the top down. With upper = 100, a separator of 10 and second.n =
  // 40, the second part ends at 90 and the first at 50.
  upper -= graph.separator_size;
  graph.release();
  // second.n is read after the call on second has released that graph, so release() must leave n
  // as it is.
  return dissect_components(control, second, ordering, imbalance, upper) &&
         dissect_components<I>(control, first, ordering, imbalance, upper - second.n);
}

template <class I>
bool find_separator(Pattern<I> pattern, Side* side) {
  Arena arena;
  metis_ctrl control{.arena = &arena};
  OwnedGraph graph;
  if (!setup_graph(graph, pattern) || !node_bisection(control, graph, usual_imbalance)) return false;
  // side is written only on success and needs room for n entries.
  std::copy_n(graph.side, graph.n, side);
  return true;
}

#define INSTANTIATE(b, I)                                                    \
  template bool dissect_components(metis_ctrl&, metis_graph&, I*, float, I); \
  template bool find_separator(Pattern<I>, Side*);
OZR_FOR_SOLVER_INDICES(INSTANTIATE)

}  // namespace ozr::solver::ordering
