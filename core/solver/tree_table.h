// How the tree of supernodes is cut for threads: P domains, P a power of two, which don't depend on each other, and
// above them a binary tree of inner nodes. Each is a run of supernodes, and may be empty. The domains are numbered
// first, then the inner nodes in postorder.
//
// The table holds pairs (first, last) counted from 1: the domains, then one pair for all that lies above them, then
// the inner nodes, the root last. From word `by_thread` on it has, thread after thread, the node above that thread's
// domain on each level. With one domain the first two pairs are (1, count - 1) and (count, count).
#pragma once

#include <bit>
#include <cstdint>

#include "common/splits.h"

namespace ozr::solver {

inline constexpr int64_t most_domains = 2048;  // the head of a table has room for no more

// The number of the node on `level` above this domain.
inline int64_t node_number(int64_t domains, int64_t domain, int level) {
  if (level == 0) return domain;
  const uint64_t end = ((domain >> level) + 1) << level;
  const int64_t inner_nodes_to_end = end - std::popcount(end);
  return domains + inner_nodes_to_end - 1 - (std::countr_zero(end) - level);
}

template <class I>
struct TreeTable {
  static constexpr int64_t by_thread = 16383;
  const I* words = nullptr;
  int64_t domains = 1;

  int64_t levels() const { return std::countr_zero(static_cast<uint64_t>(domains)) + 1; }
  // Supernodes from 0. Level 0 is the thread's domain; on level l, 2^l neighbouring threads have the same node.
  Range node(int64_t thread, int64_t level) const { return pair_at(by_thread + 2 * (thread * levels() + level)); }
  // The same from the head alone, for two domains or more.
  Range node_in_head(int64_t domain, int level) const {
    return pair_at(2 * (node_number(domains, domain, level) + (level > 0)));
  }
  Range above_domains() const { return domains == 1 ? Range{node(0, 0).end(), 0} : pair_at(2 * domains); }

 private:
  // An empty node has last = first - 1, so that it keeps its place.
  Range pair_at(int64_t word) const { return {words[word] - 1, words[word + 1] - words[word] + 1}; }
};

}  // namespace ozr::solver
