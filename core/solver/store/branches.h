// Which panels a team holds in memory at which time, while it factors out of core.
//
// A node is a run of supernodes. Nodes lie on the paths of a binary tree, with depth 1 at the leaves, and the depths
// are cut into levels. A branch is the part of a path inside one level; its nodes are in memory together. The
// supernodes below it pass through the rest of the buffer, window by window, and update them; then its nodes are
// factored, but a node that several branches share only in the last of these.
#pragma once

#include "core/solver/data.h"

namespace ozr::solver {

// All numbers in the arrays count from 1.
template <class I>
struct BranchTables {
  Array<I> level_first_depth;   // and one more
  Array<I> branch_path;         // for each leaf, the node at each depth
  Array<I> branch_factor_flag;  // beside it: 1 if the node is factored there
  // Below a node of subtree depth h lie the 2^(h-1) nodes from its first leaf on, and the 2^(h-1) - 2 just before it.
  Array<I> node_first_leaf;  // 0: nothing lies below
  Array<I> node_subtree_depth;
  Array<I> node_ranges;  // first and last supernode of each node
  Array<I> order;        // in the places of each node's supernodes, these as threads take them: descendants first
  int64_t depth = 1, levels = 1;
};

// Values of L in the largest panel. Buffers of twice as many always work.
template <class I>
int64_t largest_panel(const Layout<I>& layout) {
  int64_t largest = 0;
  for (int64_t k = 0; k < layout.supernode_count; ++k) largest = std::max(largest, layout.width(k) * layout.height(k));
  return largest;
}

// Tables for a buffer of so many values of L. False without memory.
template <class I>
OZR_API bool plan_branches(SolverData<I>& data, int64_t buffer_size, BranchTables<I>& tables);

}  // namespace ozr::solver
