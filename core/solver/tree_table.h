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

template <class I>
struct TreeTable {
  static constexpr int64_t by_thread = 16383;
  const I* words = nullptr;
  int64_t domains = 1;

  int64_t levels() const { return std::countr_zero(static_cast<uint64_t>(domains)) + 1; }
  // Supernodes from 0. Level 0 is the thread's domain; on level l, 2^l neighbouring threads have the same node.
  Range node(int64_t thread, int64_t level) const { return pair_at(by_thread + 2 * (thread * levels() + level)); }
  Range above_domains() const { return domains == 1 ? Range{node(0, 0).end(), 0} : pair_at(2 * domains); }

 private:
  // An empty node has last = first - 1, so that it keeps its place.
  Range pair_at(int64_t word) const { return {words[word] - 1, words[word + 1] - words[word] + 1}; }
};

}  // namespace ozr::solver
