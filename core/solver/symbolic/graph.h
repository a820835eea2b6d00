// Patterns in compressed rows, and loops over their rows, for the analysis in both libraries.
#pragma once

#include <algorithm>
#include <atomic>
#include <numeric>
#include <span>

#include "common/splits.h"
#include "common/team.h"
#include "core/solver/array.h"

namespace ozr::solver {

// Rows count from 0, the numbers in the arrays from `base`.
template <class I>
struct Graph {
  int64_t count = 0;
  const I* starts = nullptr;
  const I* entries = nullptr;
  I base = 0;

  std::span<const I> operator[](int64_t row) const {
    return {entries + (starts[row] - base), entries + (starts[row + 1] - base)};
  }
  int64_t size() const { return starts[count] - base; }
};

template <class I>
struct OwnedGraph {
  int64_t count = 0;
  Array<I> starts, entries;

  Graph<I> view() const { return {count, starts.data(), entries.data()}; }
};

// body(i) for all i below count, in one block a thread.
template <class Body>
void for_blocks(int64_t threads, int64_t count, Body&& body) {
  run_team(threads, [&](Team team) {
    const Range mine = block_split(count, team.size, team.rank);
    for (int64_t i = mine.first; i < mine.end(); ++i) body(i);
  });
}

// Hands out the numbers below `count` in rising chunks.
class Chunks {
 public:
  Chunks(int64_t count, int64_t chunk) : count_(count), chunk_(chunk) {}
  // Every thread of a team calls it.
  template <class Body>
  void share(Body&& body) {
    for (int64_t first; (first = next_.fetch_add(chunk_, std::memory_order_relaxed)) < count_;)
      for (int64_t i = first, end = std::min(count_, first + chunk_); i < end; ++i) body(i);
  }

 private:
  int64_t count_, chunk_;
  std::atomic<int64_t> next_{0};
};

// For a light loop over so many items.
inline int64_t threads_for(int64_t items, int64_t threads) { return items > 10000 ? threads : 1; }

enum class Loops { dropped, kept };

// The graph of groups of vertices, with ascending lists. members(g, visit) visits the vertices of group g; a vertex
// whose group is negative is left out. False without memory.
template <class I, class Members>
bool quotient(Ledger& ledger, Graph<I> graph, const I* group_of, int64_t groups, Members&& members, Loops loops,
              OwnedGraph<I>& result) {
  Array<I> seen;
  if (!seen.take(ledger, groups) || !result.starts.take(ledger, groups + 1, 0)) return false;
  const auto for_each_edge = [&](auto&& visit) {
    std::fill(seen.begin(), seen.end(), -1);
    for (I g = 0; g < groups; ++g) {
      if (loops == Loops::dropped) seen[g] = g;
      members(g, [&](int64_t vertex) {
        for (const I neighbour : graph[vertex])
          if (const I other = group_of[neighbour]; other >= 0 && std::exchange(seen[other], g) != g) visit(g, other);
      });
    }
  };
  for_each_edge([&](I g, I) { ++result.starts[g + 1]; });
  std::partial_sum(result.starts.begin(), result.starts.end(), result.starts.begin());
  if (!result.entries.take(ledger, result.starts[groups])) return false;
  I* next = result.entries.data();
  for_each_edge([&](I, I other) { *next++ = other; });
  for (int64_t g = 0; g < groups; ++g)
    std::sort(result.entries.data() + result.starts[g], result.entries.data() + result.starts[g + 1]);
  result.count = groups;
  return true;
}

}  // namespace ozr::solver
