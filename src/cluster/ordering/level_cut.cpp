// The first cut of a small graph: by the levels of a breadth-first search from a far-out vertex. Then a greedy cover of
// the cut edges makes a separator of it.
#include <algorithm>

#include "cluster/ordering/level.h"

namespace ozr::cluster::dissection {
namespace {

// For a start. A tree would have one for each leaf, and more hardly ever find a lighter separator.
constexpr int64_t most_searches = 16;

// Of a breadth-first search. A vertex that it didn't reach counts as level 0.
struct Levels {
  Numbers of, order;  // the level of each vertex, and the vertices by it
  Numbers first;      // where each level begins in `order`, and one more
  int64_t height() const { return std::ssize(first) - 2; }
  std::span<const int64_t> operator[](int64_t level) const {
    return {order.data() + first[level], order.data() + first[level + 1]};
  }
};

// found(u, from) for the vertices that `start` reaches and that aren't yet seen.
template <class Found>
void walk(const Level& graph, int64_t start, List<char>& seen, Numbers& queue, Found&& found) {
  queue.assign(1, start);
  seen[start] = true;
  for (size_t next = 0; next < queue.size(); ++next)
    for (const int64_t u : graph[queue[next]])
      if (!std::exchange(seen[u], true)) found(u, queue[next]), queue.push_back(u);
}

// Keeps the memory that `levels` has.
void search(const Level& graph, int64_t start, List<char>& seen, Levels& levels) {
  const int64_t n = graph.size();
  seen.assign(n, false);
  levels.of.assign(n, 0);
  levels.first.assign({0, 1});
  walk(graph, start, seen, levels.order, [&](int64_t u, int64_t from) {
    if ((levels.of[u] = levels.of[from] + 1) == std::ssize(levels.first) - 1) levels.first.push_back(0);
    ++levels.first.back();
  });
  std::partial_sum(levels.first.begin(), levels.first.end(), levels.first.begin());
  if (std::ssize(levels.order) == n) return;
  for (int64_t v = 0; v < n; ++v)
    if (!seen[v]) levels.order.push_back(v);
  const int64_t missed = n - levels.first.back();
  std::rotate(levels.order.begin() + 1, levels.order.end() - missed, levels.order.end());
  for (size_t level = 1; level < levels.first.size(); ++level) levels.first[level] += missed;
}

bool has_neighbour_above(const Level& graph, const Numbers& level, int64_t v) {
  return std::ranges::any_of(graph[v], [&](int64_t u) { return level[u] > level[v]; });
}

// Lets vertices sink that no higher level needs, in a widening band about the middle level, while the balance of the
// two sides doesn't suffer. Gives the weight of the separator at the middle level.
int64_t nd_balance_level_cut(const Level& graph, Levels& levels) {
  const int64_t cut = levels.height() / 2;
  Numbers& level = levels.of;
  Sides where(graph.size(), lower);
  int64_t weight[3] = {};
  for (int64_t l = 0; l <= levels.height(); ++l) {
    const Side usual = l > cut ? upper : lower;
    int64_t of_usual = 0;
    for (const int64_t v : levels[l]) {
      if (l == cut && has_neighbour_above(graph, level, v)) {
        where[v] = separator;
        weight[separator] += graph.weight(v);
      } else {
        where[v] = usual;
        of_usual += graph.weight(v);
      }
    }
    weight[usual] += of_usual;
  }
  const auto update_side = [&](int64_t v) {
    const Side side = level[v] > cut                                            ? upper
                      : level[v] == cut && has_neighbour_above(graph, level, v) ? separator
                                                                                : lower;
    const Side old = std::exchange(where[v], side);
    if (side == old) return;
    weight[old] -= graph.weight(v);
    weight[side] += graph.weight(v);
  };
  const auto balance = [&] {
    const auto [light, heavy] = std::minmax(weight[lower], weight[upper]);
    return (light + 1.0) / (heavy + 1.0);
  };
  int64_t best_separator = weight[separator];
  double best_balance = balance();

  // Whoever stays in the band is held by a neighbour above. So only the top level can begin to sink, and what it held.
  Numbers candidates, next, sunk;
  for (int64_t top = cut; top < levels.height(); ++top) {
    sunk.clear();
    candidates.assign(levels[top].begin(), levels[top].end());
    for (int64_t m = top; m >= std::max<int64_t>(cut - 1, 0) && (top == cut || !candidates.empty()); --m) {
      if (m < cut && top == cut) candidates.insert(candidates.end(), levels[m].begin(), levels[m].end());
      next.clear();
      for (const int64_t v : candidates) {
        if (level[v] != m || has_neighbour_above(graph, level, v)) continue;
        --level[v];
        sunk.push_back(v);
        next.push_back(v);
        next.insert(next.end(), graph[v].begin(), graph[v].end());
      }
      candidates.swap(next);
    }
    for (const int64_t v : sunk) {
      update_side(v);
      for (const int64_t u : graph[v]) update_side(u);
    }
    if (balance() < best_balance) {
      for (const int64_t v : sunk) ++level[v];
      break;
    }
    best_balance = balance();
    best_separator = weight[separator];
  }
  return best_separator;
}

// Tries the last level of the best structure so far for one that is higher, or as high with a lighter separator.
int64_t nd_find_start_vertex(const Level& graph, int64_t start) {
  Levels best, levels;
  List<char> seen, tried(graph.size());
  search(graph, start, seen, best);
  int64_t score = std::ssize(best[best.height() / 2]);
  tried[start] = true;
  const auto open = [&](int64_t v) { return best.of[v] == best.height() && !tried[v]; };
  for (int64_t v = 0, searches = 0; v < graph.size() && searches < most_searches; ++v) {
    if (!open(v)) continue;
    int64_t candidate = v;
    for (const int64_t u : graph[v])
      if (open(u) && graph.degree(u) < graph.degree(candidate)) candidate = u;
    for (const int64_t u : graph[candidate]) tried[u] |= open(u);
    tried[candidate] = true;
    search(graph, candidate, seen, levels);
    ++searches;
    if (levels.height() < best.height()) continue;
    const int64_t weight = nd_balance_level_cut(graph, levels);
    if (levels.height() > best.height() || weight < score)
      start = candidate, score = weight, std::swap(best, levels), v = -1;
  }
  return start;
}

}  // namespace

Sides cut_by_levels(const Level& graph) {
  const int64_t n = graph.size();
  Numbers piece_of(n), piece_weight, queue;
  List<char> seen(n);
  for (int64_t v = 0; v < n; ++v) {
    if (seen[v]) continue;
    walk(graph, v, seen, queue, [](int64_t, int64_t) {});
    piece_weight.push_back(0);
    for (const int64_t u : queue) piece_of[u] = piece_weight.size() - 1, piece_weight.back() += graph.weight(u);
  }
  const int64_t total = std::reduce(piece_weight.begin(), piece_weight.end());
  const int64_t heaviest = std::ranges::max_element(piece_weight) - piece_weight.begin();
  Sides where(n, upper);

  // Connected pieces that can be dealt out evenly enough need no separator.
  if (3 * piece_weight[heaviest] < 2 * total) {
    Sides side_of(piece_weight.size(), upper);
    int64_t weight[3] = {0, 0, piece_weight[heaviest]};
    for (int64_t piece = 0; piece < std::ssize(piece_weight); ++piece)
      if (piece != heaviest)
        weight[side_of[piece] = weight[lower] < weight[upper] ? lower : upper] += piece_weight[piece];
    for (int64_t v = 0; v < n; ++v) where[v] = side_of[piece_of[v]];
    return where;
  }

  int64_t start = -1;
  for (int64_t v = 0; v < n; ++v)
    if (piece_of[v] == heaviest && (start < 0 || graph.degree(v) < graph.degree(start))) start = v;
  Levels levels;
  search(graph, nd_find_start_vertex(graph, start), seen, levels);
  nd_balance_level_cut(graph, levels);
  int64_t weight = 0;
  for (const Level by_level = sorted_by(levels.of, levels.height() + 1); const int64_t v : by_level.adjncy) {
    if (weight > total / 2 && levels.of[v] > 0) break;
    where[v] = lower;
    weight += graph.weight(v);
  }
  return where;
}

void nd_cover_cut_edges(const Level& graph, Sides& where) {
  Numbers boundary, uncovered(graph.size());
  for (int64_t v = 0; v < graph.size(); ++v) {
    uncovered[v] = std::ranges::count_if(graph[v], [&](int64_t u) { return where[u] != where[v]; });
    if (uncovered[v] > 0) boundary.push_back(v);
  }
  int64_t taken[3] = {};
  const auto take = [&](int64_t v) {
    const Side side = std::exchange(where[v], separator);
    ++taken[side];
    uncovered[v] = 0;
    for (const int64_t u : graph[v]) uncovered[u] -= where[u] == opposite(side);
  };
  // Counts only fall, so one pass from the back takes all vertices of the largest count, the last one first.
  for (int64_t most = graph.size(); most > 1 && !boundary.empty();) {
    most = uncovered[*std::ranges::max_element(boundary, {}, [&](int64_t v) { return uncovered[v]; })];
    for (auto v = boundary.rbegin(); v != boundary.rend(); ++v) {
      if (uncovered[*v] != most) continue;
      take(*v);
      if (most == 1) break;
    }
    std::erase_if(boundary, [&](int64_t v) { return uncovered[v] == 0; });
  }
  // The edges that are left share no end.
  for (const int64_t v : boundary) {
    if (uncovered[v] == 0) continue;
    const int64_t u = *std::ranges::find(graph[v], opposite(where[v]), [&](int64_t w) { return where[w]; });
    take(where[v] == (taken[upper] > taken[lower] ? lower : upper) ? v : u);
  }
}

}  // namespace ozr::cluster::dissection
