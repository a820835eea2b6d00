// Nested dissection over the ranks. All members of a group hold its graph and bisect it alike; then the lower half of
// them goes on with one part and the upper half with the other, and an odd one sits out. So messages are needed only to
// gather the graph at first, and to sum what the first rank of each group has written at the end.
#include <bit>

#include "cluster/ordering/level.h"
#include "cluster/ordering/rows.h"
#include "common/road.h"
#include "core/cluster/threaded/ordering.h"
#include "solver/analysis/lists.h"

namespace ozr::cluster {
namespace dissection {
namespace {

constexpr int64_t small_vertices = 25;

// Runs of vertices that share 99% of their neighbours with the first of the run. The last vertex stays alone.
Numbers group_similar(const Level& graph) {
  Numbers group_of(graph.size());
  for (int64_t leader = 0, v = 1; v < graph.size(); ++v) {
    const auto [shorter, longer] = std::minmax({graph.degree(leader), graph.degree(v)});
    const bool similar = v + 1 < graph.size() && 100 * shorter >= 99 * longer &&
                         100 * solver::matches(leader, graph[leader], v, graph[v]) >= 99 * longer;
    group_of[v] = group_of[leader] + !similar;
    if (!similar) leader = v;
  }
  return group_of;
}

// Next comes the vertex for which its degree plus the numbered vertices that it reaches through such is least.
Numbers nd_order_small_part(const Level& graph) {
  uint32_t reached[small_vertices] = {}, done = 0;
  Numbers order;
  while (std::ssize(order) < graph.size()) {
    const auto score = [&](int64_t v) { return graph.degree(v) + std::popcount(reached[v]); };
    int64_t next = -1;
    for (int64_t v = 0; v < graph.size(); ++v)
      if (!(done >> v & 1) && (next < 0 || score(v) < score(next))) next = v;
    order.push_back(next);
    done |= 1u << next;
    const uint32_t joined = reached[next] | 1u << next;
    for (int64_t v = 0; v < graph.size(); ++v)
      if (reached[v] & joined) reached[v] |= joined;
    for (const int64_t v : graph[next]) reached[v] |= joined;
  }
  return order;
}

struct Part {
  Level graph;
  Numbers orig_vertex;
  int64_t first_number = 0;
  int depth = 1;
  Range ranks;
};

Part nd_extract_local_part(const Part& whole, const Sides& where, Side side) {
  Part part;
  part.depth = whole.depth + 1;
  Numbers index(where.size());
  for (size_t v = 0; v < where.size(); ++v)
    if (where[v] == side) index[v] = part.orig_vertex.size(), part.orig_vertex.push_back(whole.orig_vertex[v]);
  for (size_t v = 0; v < where.size(); ++v) {
    if (where[v] != side) continue;
    for (const int64_t u : whole.graph[v])
      if (where[u] == side) part.graph.adjncy.push_back(index[u]);
    part.graph.xadj.push_back(part.graph.adjncy.size());
  }
  return part;
}

class Dissection {
 public:
  Dissection(int rank, int64_t domains, int64_t levels) : tree_values(2 * domains), rank_(rank) {
    for (int64_t slots = 2; std::ssize(level_next_) < levels && slots <= 2 * domains; slots *= 2)
      level_next_.push_back(2 * domains - slots);
  }

  // Lower parts first, which is the order of the slots. They wait in a list: bad cuts could exhaust the stack.
  void nd_recursive_dissection(Level graph, int ranks) {
    order.resize(graph.size());
    weights_ = std::exchange(graph.vwgt, {});
    graph.adjwgt = Numbers();
    Numbers all(graph.size());
    std::iota(all.begin(), all.end(), 0);
    waiting_.push_back({std::move(graph), std::move(all), 0, 1, {0, ranks}});
    while (!waiting_.empty()) {
      const Part part = std::move(waiting_.back());
      waiting_.pop_back();
      if (part.depth > 1 && part.graph.size() <= small_vertices) number(part, nd_order_small_part(part.graph));
      else divide(part);
    }
  }

  // This rank's terms of both.
  Numbers order, tree_values;

 private:
  bool writes(const Part& part) const { return rank_ == part.ranks.first; }
  int64_t weight(const Part& part, int64_t v) const { return weights_.empty() ? 1 : weights_[part.orig_vertex[v]]; }

  // The vertices get the last numbers of the part.
  void number(const Part& part, const Numbers& vertices) {
    int64_t next = part.first_number + part.graph.size() - vertices.size(), numbered = 0, whole = 0;
    for (const int64_t v : vertices) {
      if (writes(part)) order[part.orig_vertex[v]] = next++;
      numbered += weight(part, v);
    }
    if (part.depth > std::ssize(level_next_)) return;
    for (int64_t v = 0; v < part.graph.size(); ++v) whole += weight(part, v);
    const int64_t slot = level_next_[part.depth - 1]++;
    if (writes(part)) tree_values[slot] = part.depth == std::ssize(level_next_) ? whole : numbered;
  }

  void divide(const Part& part) {
    const Sides where = nd_multilevel_bisect(part.graph);
    const int64_t below = std::ranges::count(where, lower);
    const bool divided = below > 0 && std::ranges::count(where, upper) > 0;
    Numbers last;
    for (int64_t v = 0; v < part.graph.size(); ++v)
      if (!divided || where[v] == separator) last.push_back(v);
    // A hub that came first would fill the whole part.
    if (!divided) std::ranges::sort(last, {}, [&](int64_t v) { return std::pair(part.graph.degree(v), v); });
    number(part, last);
    if (!divided) return;

    const int64_t half = part.ranks.count / 2;
    for (const Side side : {upper, lower}) {
      const Range ranks = half == 0 ? part.ranks : Range{part.ranks.first + (side == upper ? half : 0), half};
      if (rank_ < ranks.first || rank_ >= ranks.end()) continue;
      waiting_.push_back(nd_extract_local_part(part, where, side));
      waiting_.back().first_number = part.first_number + (side == upper ? below : 0);
      waiting_.back().ranks = ranks;
      // The lower half takes its slots unseen.
      if (half > 0 && side == upper)
        for (size_t k = part.depth; k < level_next_.size(); ++k) level_next_[k] += int64_t{1} << (k - part.depth);
    }
  }

  int rank_;
  Numbers weights_, level_next_;
  List<Part> waiting_;
};

// Leaves this rank's terms in perm and `tree_values`.
template <class I>
void dissect(const Comm& comm, solver::PatternData<I>& d, OwnedGraph<I>& gathered, I* tree_values) {
  Level graph{Numbers(gathered.starts.begin(), gathered.starts.end()),
              Numbers(gathered.entries.begin(), gathered.entries.end())};
  gathered = {};
  const bool grouped = comm.size() == 1;
  Numbers place_of;
  if (grouped) {
    place_of = group_similar(graph);
    graph = contract(graph, place_of, place_of.back() + 1);
  }
  Dissection dissection(comm.rank(), d.n_nd_domains, d.n_nd_levels);
  dissection.nd_recursive_dissection(std::move(graph), comm.size());
  std::ranges::copy(dissection.tree_values, tree_values);
  if (!grouped) return void(std::ranges::copy(dissection.order, d.perm.data()));
  for (int64_t& group : place_of) group = dissection.order[group];
  I place = 0;
  for (const Level in_order = sorted_by(place_of, dissection.order.size()); const int64_t v : in_order.adjncy)
    d.perm[v] = place++;
}

template <class I>
int32_t order(solver::PatternData<I>& d, I* tree_values) {
  OZR_ROAD("cluster.ordering.dissect");
  Together all(d);
  const int64_t slots = 2 * int64_t{d.n_nd_domains};
  Array<I> own_values;
  all.take(own_values, slots, 0);
  all.take(d.perm, d.n);
  OwnedGraph<I> graph;
  if (!gather_rows(all, Graph<I>{d.nrows_local, d.graph_xadj.data(), d.graph_adjncy.data()}, d.row_block_displs.data(),
                   graph))
    return OZR_SOLVER_NO_MEMORY;
  bool done = true;
  try {
    if (d.n > 0) dissect(all.comm, d, graph, own_values.data());
  } catch (const std::bad_alloc&) {
    done = false;
  }
  if (!all.comm.agree_on_success(done)) return OZR_SOLVER_NO_MEMORY;
  all.comm.all_reduce(d.perm.data(), d.perm.data(), d.n);
  all.comm.all_reduce(own_values.data(), tree_values, slots);
  return 0;
}

}  // namespace
}  // namespace dissection

#define EXPORT(b, I, R)                                                                        \
  int32_t threaded::ozr_cqbx_##b##my_metis_omp(solver::PatternData<I>* data, I* tree_values) { \
    return dissection::order(*data, tree_values);                                              \
  }
OZR_FOR_SOLVER(EXPORT)

}  // namespace ozr::cluster
