// The other way to a separator: cut edges, then cover them with the fewest vertices.
#include "core/solver/ordering/multilevel.h"

namespace ozr::solver::ordering {
namespace {

// A largest matching of the edges between the parts, by augmenting paths from part 0.
class CutMatching {
 public:
  CutMatching(Arena& arena, const metis_graph& graph)
      : graph_(graph),
        mate_(arena.take<int32_t>(graph.n, none)),
        came_from_(arena.take<int32_t>(graph.n, none)),
        queue_(arena.take<int32_t>(graph.n)) {
    for (int32_t v = 0; v < graph.n; ++v)
      if (graph.side[v] == part0) augment(v);
  }

  // One end of each matched edge: that in part 1 if a search in vain has reached it.
  bool covers(int32_t v) const {
    if (mate_[v] == none) return false;
    return graph_.side[v] == part1 ? came_from_[v] != none : came_from_[mate_[v]] == none;
  }

 private:
  static constexpr int32_t none = -1;

  // A search in vain keeps its marks: no later path can lead through them.
  void augment(int32_t root) {
    int32_t tail = 0;
    queue_[tail++] = root;
    for (int32_t head = 0; head < tail; ++head)
      for (const int32_t u : graph_.neighbours(queue_[head])) {
        if (graph_.side[u] != part1 || came_from_[u] != none) continue;
        came_from_[u] = queue_[head];
        if (mate_[u] == none) return flip_path(u, tail);
        queue_[tail++] = mate_[u];
      }
  }

  void flip_path(int32_t end, int32_t queued) {
    for (int32_t k = 1; k < queued; ++k) queue_[k] = mate_[queue_[k]];
    queue_[0] = end;
    for (int32_t u = end; u != none;) {
      mate_[u] = came_from_[u];
      u = std::exchange(mate_[mate_[u]], u);
    }
    for (const int32_t u : std::span(queue_, queued)) came_from_[u] = none;
  }

  const metis_graph& graph_;
  int32_t *mate_, *came_from_, *queue_;
};

}  // namespace

// The edges along one face of a good separator are a good cut.
bool edge_bisection(metis_ctrl& control, metis_graph& graph, float imbalance) {
  if (!node_bisection(control, graph, imbalance)) return false;
  int64_t lead = 0;
  for (int32_t v = 0; v < graph.n; ++v)
    if (graph.side[v] != separator) lead += graph.side[v] == part0 ? graph.weight(v) : -graph.weight(v);
  for (const int32_t v : std::span(graph.separator_list, graph.separator_size))
    graph.side[v] = lead < 0 ? part0 : part1;
  graph.separator_size = 0;
  return true;
}

bool min_cover_separator(metis_ctrl& control, metis_graph& graph) {
  return had_memory(control, [&](Hands hands) {
    const CutMatching matching(hands.arena, graph);
    graph.separator_size = 0;
    for (int32_t v = 0; v < graph.n; ++v)
      if (matching.covers(v)) graph.separator_list[graph.separator_size++] = v;
    for (const int32_t v : std::span(graph.separator_list, graph.separator_size)) graph.side[v] = separator;
  });
}

}  // namespace ozr::solver::ordering
