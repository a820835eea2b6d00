// Multilevel bisection: the graph is contracted along heavy edges, cut when it is small, and the separator is refined
// on the way back.
#include "cluster/ordering/level.h"

namespace ozr::cluster::dissection {
namespace {

constexpr int64_t coarsest_vertices = 1000, heaviest_vertex = 8191, visit_stride = 10;
// The finest graph has depth 1, so a graph is contracted at most seven times.
constexpr int deepest = 8;

// Gives the number of pairs and single vertices.
int64_t nd_match_heavy_edges(const Level& graph, Numbers& coarse_map) {
  coarse_map.assign(graph.size(), -1);
  int64_t count = 0;
  for (int64_t first = 0; first < visit_stride; ++first)
    for (int64_t v = first; v < graph.size(); v += visit_stride) {
      if (coarse_map[v] >= 0) continue;
      // Only edges of positive weight count, and the first of equally heavy ones wins. A vertex
      // without a free neighbour that is light enough stays its own partner and forms a group
      // alone.
      int64_t partner = v, heaviest = 0;
      for (int64_t p = graph.xadj[v]; p < graph.xadj[v + 1]; ++p)
        if (const int64_t u = graph.adjncy[p]; coarse_map[u] < 0 && graph.edge_weight(p) > heaviest &&
                                               graph.weight(u) + graph.weight(v) <= heaviest_vertex)
          partner = u, heaviest = graph.edge_weight(p);
      coarse_map[v] = coarse_map[partner] = count++;
    }
  return count;
}

Sides bisect(const Level& graph, int depth) {
  const int64_t n = graph.size();
  Numbers coarse_map;
  // If no pair is found, coarse equals n and the graph is cut as it is, so each recursion works on
  // a smaller graph.
  const int64_t coarse = n > coarsest_vertices && depth < deepest ? nd_match_heavy_edges(graph, coarse_map) : n;
  Sides where;
  if (coarse < n) {
    const Sides of_coarse = bisect(contract(graph, coarse_map, coarse), depth + 1);
    where.resize(n);
    // An edge between two groups survives contraction, so a separator of the coarse graph
    // separates this one as well.
    for (int64_t v = 0; v < n; ++v) where[v] = of_coarse[coarse_map[v]];
  } else {
    where = cut_by_levels(graph);
    nd_cover_cut_edges(graph, where);
  }
  refine_separator(graph, depth == 1, where);
  return where;
}

// One pass is enough although sides change on the way: in a chain lower, s1, s2, upper, s1 goes to
// lower, and s2 then touches both sides and stays. A vertex that touches neither side goes to
// upper.
void nd_clean_separator(const Level& graph, Sides& where) {
  for (int64_t v = 0; v < graph.size(); ++v) {
    if (where[v] != separator) continue;
    bool touches[3] = {};
    for (const int64_t u : graph[v]) touches[where[u]] = true;
    where[v] = !touches[lower] ? upper : touches[upper] ? separator : lower;
  }
}

}  // namespace

Level contract(const Level& graph, const Numbers& group_of, int64_t groups) {
  const Level members = sorted_by(group_of, groups);
  Level coarse;
  coarse.vwgt.resize(groups);
  coarse.xadj.reserve(groups + 1);
  coarse.adjncy.reserve(graph.adjncy.size());
  coarse.adjwgt.reserve(graph.adjncy.size());
  Numbers place(groups, -1);
  for (int64_t g = 0; g < groups; ++g) {
    for (const int64_t v : members[g]) {
      coarse.vwgt[g] += graph.weight(v);
      for (int64_t p = graph.xadj[v]; p < graph.xadj[v + 1]; ++p) {
        const int64_t other = group_of[graph.adjncy[p]];
        if (other == g) continue;
        // The places are not reset between groups, because one before the start of the current row
        // belongs to an earlier group. If this row starts at 40, a place of 12 means that the edge
        // is new.
        if (place[other] < coarse.xadj[g]) {
          place[other] = coarse.adjncy.size();
          coarse.adjncy.push_back(other);
          coarse.adjwgt.push_back(0);
        }
        coarse.adjwgt[place[other]] += graph.edge_weight(p);
      }
    }
    coarse.xadj.push_back(coarse.adjncy.size());
  }
  return coarse;
}

Sides nd_multilevel_bisect(const Level& graph) {
  Sides where = bisect(graph, 1);
  nd_clean_separator(graph, where);
  return where;
}

}  // namespace ozr::cluster::dissection
