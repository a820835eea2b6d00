// The graph algorithms under nested dissection, and their two records. The threaded library drives the recursion
// (src/solver/ordering). Both index widths share the records. A kernel that gives false had no memory.
#pragma once

#include <cstdint>

#include "common/builds.h"
#include "core/solver/ordering/crew.h"
#include "core/solver/ordering/graph.h"

namespace ozr::solver::ordering {

// Parts of no more vertices are ordered by minimum degree.
inline constexpr int32_t leaf_vertices = 200;
// Of a whole graph with no more, the analysis takes many times as long as a factorization.
inline constexpr int32_t small_graph = 12000;
// The larger part may hold half of the weight and this, less 1, of it more.
inline constexpr float usual_imbalance = 1.1f;

enum class Operation : int32_t { edge_cut_and_cover = 3, vertex_separator = 4 };

// Settings and work space. It serves one thread at a time: a copy needs a work space of its own.
struct metis_ctrl {
  int32_t coarsen_to = 100;
  int32_t debug = 0;
  Operation operation = Operation::vertex_separator;
  int32_t separators = 1;
  int32_t flags = 0;
  bool brief = false;  // search no longer where a separator is good enough
  Arena* arena = nullptr;
  Crew* crew = nullptr;  // threads that help with the next kernels; the results are the same without
  double total_seconds = 0, separator_seconds = 0;
};

// A part of the whole graph. Behind the neighbours of a vertex, up to the next list, stands its halo: the labels of
// its neighbours in earlier separators.
struct metis_graph : Graph {
  void* graph_block = nullptr;  // the two blocks and the labels come from ozr_serv_malloc
  void* cut_block = nullptr;
  int32_t* label = nullptr;  // each vertex's number in the whole graph
  Side* side = nullptr;      // from here on: of the last bisection
  int32_t* separator_list = nullptr;
  int32_t separator_size = 0;

  std::span<const int32_t> halo(int32_t v) const {
    return {lists + vertices[v].first + vertices[v].degree, lists + vertices[v + 1].first};
  }
  void release() {
    ozr_serv_free(std::exchange(graph_block, nullptr));
    ozr_serv_free(std::exchange(cut_block, nullptr));
    ozr_serv_free(std::exchange(label, nullptr));
  }
};

// Releases what is left of a graph at the end of a scope.
struct OwnedGraph : metis_graph {
  OwnedGraph() = default;
  OwnedGraph(const OwnedGraph&) = delete;
  ~OwnedGraph() { release(); }
};

// The caller's graph, counted from 0.
template <class I>
struct Pattern {
  I n;
  const I* xadj;
  const I* adjncy;
};

// Three ways to fill a record. They also fail for 2^31 vertices or more.
template <class I>
OZR_API bool setup_graph(metis_graph& graph, Pattern<I> pattern, int64_t threads = 1);
// Leaves out the vertices of more than `factor` times the mean degree. piperm: those kept, then the others.
template <class I>
OZR_API bool prune_graph(metis_graph& graph, Pattern<I> pattern, I* piperm, float factor, int64_t threads = 1);
// Merges neighbours that have the same neighbours, if fewer than `paying_compression` of the vertices remain.
// Vertex c then stands for cind[cptr[c] .. cptr[c + 1] - 1].
template <class I>
OZR_API bool compress_graph(metis_graph& graph, Pattern<I> pattern, I* cptr, I* cind, int64_t threads = 1);
inline constexpr double paying_compression = 0.85;

OZR_API bool allocate_workspace(metis_ctrl& control, const metis_graph& graph);
OZR_API void free_workspace(metis_ctrl& control);
OZR_API void print_timers(const metis_ctrl& control);

// Sets the sides and the separator. Neither part is the whole graph.
OZR_API bool node_bisection(metis_ctrl& control, metis_graph& graph, float imbalance);
// Sets the sides, with no separator; the second turns that into the fewest vertices that cover the edges between.
OZR_API bool edge_bisection(metis_ctrl& control, metis_graph& graph, float imbalance);
OZR_API bool min_cover_separator(metis_ctrl& control, metis_graph& graph);
// The graphs on both sides of the separator. They may hold blocks after a failure, too.
OZR_API bool split_graph(metis_ctrl& control, const metis_graph& graph, metis_graph& first, metis_graph& second);

// The three below give positions that end before `upper`, in ordering[label].
template <class I>
void number_separator(const metis_graph& graph, I* ordering, I upper) {
  for (int32_t i = 0; i < graph.separator_size; ++i) ordering[graph.label[graph.separator_list[i]]] = upper - 1 - i;
}
// For at most `leaf_vertices`.
template <class I>
OZR_API void minimum_degree_order(const metis_graph& graph, I* ordering, I upper);
// Serial nested dissection that takes the connected pieces apart first. Releases the graph.
template <class I>
OZR_API bool dissect_components(metis_ctrl& control, metis_graph& graph, I* ordering, float imbalance, I upper);

// One bisection of a caller's graph on the calling thread: the side of each vertex.
template <class I>
OZR_API bool find_separator(Pattern<I> pattern, Side* side);

}  // namespace ozr::solver::ordering
