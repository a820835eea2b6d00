// Graphs for the tests and the benchmark of the ordering, and what an order costs.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <numeric>
#include <random>
#include <utility>
#include <vector>

namespace ozr::test {

// Builds undirected graphs as neighbour lists, lays them out as the compressed arrays an ordering
// takes, and counts the Cholesky fill that an order would cause. Both directions of an edge are
// stored, by join or by symmetric loops, and the count relies on that. The random shapes use a
// fixed seed, so repeated runs see the same graphs.
struct Lists {
  std::vector<std::vector<int32_t>> of;

  explicit Lists(int32_t n = 0) : of(n) {}
  int32_t size() const { return of.size(); }
  void join(int32_t u, int32_t v) { of[u].push_back(v), of[v].push_back(u); }
  Lists& add_piece(const Lists& piece) {
    const int32_t first = size();
    for (const auto& list : piece.of)
      for (int32_t& u : of.emplace_back(list)) u += first;
    return *this;
  }
  // A new vertex next to all others.
  Lists& add_hub() {
    of.emplace_back();
    for (int32_t v = 0; v + 1 < size(); ++v) join(v, size() - 1);
    return *this;
  }
};

template <class I>
struct Adjacency {
  I n;
  std::vector<I> xadj, adjncy;

  // Two joined vertices with base 1 give xadj 1, 2, 3 and adjncy 2, 1.
  explicit Adjacency(const Lists& lists, I base = 0) : n(lists.size()), xadj{base} {
    for (const auto& list : lists.of) {
      for (const int32_t u : list) adjncy.push_back(u + base);
      xadj.push_back(adjncy.size() + base);
    }
  }
};

// m x m x depth points of so many unknowns, joined along the axes or to all points around.
inline Lists grid(int m, int depth, bool all_around = false, int unknowns = 1) {
  Lists g(m * m * depth * unknowns);
  for (int v = 0; v < g.size(); ++v) {
    const int point = v / unknowns, x = point % m, y = point / m % m, z = point / m / m;
    for (int k = std::max(z - 1, 0); k <= std::min(z + 1, depth - 1); ++k)
      for (int j = std::max(y - 1, 0); j <= std::min(y + 1, m - 1); ++j)
        for (int i = std::max(x - 1, 0); i <= std::min(x + 1, m - 1); ++i) {
          // The point itself has distance 0 and passes, which joins its unknowns to one another;
          // only u == v is left out below.
          if (!all_around && std::abs(i - x) + std::abs(j - y) + std::abs(k - z) > 1) continue;
          for (int c = 0; c < unknowns; ++c)
            if (const int u = ((k * m + j) * m + i) * unknowns + c; u != v) g.of[v].push_back(u);
        }
  }
  return g;
}

// An irregular mesh: the points of a grid, shaken, and joined where they lie close.
inline Lists cloud(int m, int depth) {
  const Lists around = grid(m, depth, true);
  std::mt19937 random(1);
  const auto shaken = [&](int x) { return x + random() % 1000 / 1000.0; };
  std::vector<std::array<double, 3>> at;
  for (int v = 0; v < around.size(); ++v) at.push_back({shaken(v % m), shaken(v / m % m), shaken(v / m / m)});
  Lists g(around.size());
  for (int v = 0; v < g.size(); ++v)
    for (const int u : around.of[v])
      if (std::hypot(at[u][0] - at[v][0], at[u][1] - at[v][1], at[u][2] - at[v][2]) < 1.55) g.of[v].push_back(u);
  return g;
}

struct Fill {
  double entries = 0, operations = 0;  // of the Cholesky factor
};

// Column counts by the leaves of the row subtrees, in nearly linear time.
template <class I>
Fill fill_of(const Lists& g, const std::vector<I>& position) {
  const int32_t n = g.size();
  std::vector<int32_t> vertex(n), parent(n, n), ancestor(n, n);
  for (int32_t v = 0; v < n; ++v) vertex[position[v]] = v;
  // Elimination tree: the climb from an earlier neighbour stops at j or past a root, and the
  // vertices it passed now point straight to j, which shortens later climbs. The value n means no
  // parent yet.
  for (int32_t j = 0; j < n; ++j)
    for (const int32_t u : g.of[vertex[j]])
      for (int32_t i = position[u]; i < j; i = std::exchange(ancestor[i], j))
        if (ancestor[i] == n) parent[i] = j;

  std::vector<int32_t> size(n + 1, 1), next(n + 1, 0), postorder(n);
  for (int32_t j = 0; j < n; ++j) size[parent[j]] += size[j];
  // Parents come before children here: a vertex takes the next free stretch of its parent's range
  // and stands at the end of it, after its descendants.
  for (int32_t j = n - 1; j >= 0; --j) {
    next[j] = std::exchange(next[parent[j]], next[parent[j]] + size[j]);
    postorder[next[j] + size[j] - 1] = j;
  }

  std::vector<int32_t> count(n + 1, 0), last(n, -1);
  std::iota(ancestor.begin(), ancestor.end(), 0);
  // Column j has an entry in this row. Where its path up the tree meets that of the row's previous
  // column, the shared part would count twice, so one is taken off there. A repeated column
  // cancels itself.
  const auto visit = [&](int32_t row, int32_t j) {
    ++count[j];
    int32_t meet = std::exchange(last[row], j);
    if (meet < 0) return;
    while (ancestor[meet] != meet) meet = ancestor[meet] = ancestor[ancestor[meet]];
    --count[meet];
  };
  Fill fill;
  for (const int32_t j : postorder) {
    visit(j, j);
    for (const int32_t u : g.of[vertex[j]])
      if (position[u] > j) visit(position[u], j);
    fill.entries += count[j];
    fill.operations += double(count[j]) * count[j];
    // The parent inherits the rows of j except j itself. On a path of three vertices in natural
    // order the counts become 2, 2 and 1.
    count[parent[j]] += count[j] - 1;
    if (parent[j] < n) ancestor[j] = parent[j];
  }
  return fill;
}

}  // namespace ozr::test
