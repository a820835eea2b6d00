// Cuts the supernodes into the longest runs that leave room for a window, and makes each run a branch of one node.
// Nodes that followed the separators would have to hold a whole separator; these work down to two panels.
#include "core/solver/store/branches.h"

#include <bit>

#include "core/solver/store/panel_store.h"
#include "core/solver/threaded.h"

namespace ozr::solver {
namespace {

// From the earliest supernode that updates the run to the last one before it.
template <class I>
Range sources_of(const UpdateLists<I>& updates, Range run) {
  int64_t first = run.first;
  for (int64_t k = run.first; k < run.end(); ++k)
    if (const Range entries = updates.entries(k); !entries.empty())
      first = std::min(first, updates.source(entries.first));
  return {first, run.first - first};
}

// The order of the analysis, run by run.
template <class I>
bool order_runs(SolverData<I>& data, int64_t runs, BranchTables<I>& tables) {
  Array<I> run_of, next;
  if (!run_of.take(data, data.supernode_count) || !next.take(data, runs) ||
      !tables.order.take(data, data.supernode_count))
    return false;
  for (int64_t run = 0; run < runs; ++run) {
    next[run] = tables.node_ranges[4 * run] - 1;
    std::fill(&run_of[next[run]], run_of.data() + tables.node_ranges[4 * run + 1], run);
  }
  for (int64_t place = 0; place < data.supernode_count; ++place) {
    const I k = std::abs(data.supernode_order[place]);
    tables.order[next[run_of[k - 1]]++] = k;
  }
  return true;
}

}  // namespace

template <class I>
bool plan_branches(SolverData<I>& data, int64_t buffer_size, BranchTables<I>& t) {
  const Layout<I> layout = data.layout();
  const int64_t window = std::max(largest_panel(layout), buffer_size / 4);
  const auto run_from = [&](int64_t k) {
    return run_that_fits(layout, k, k == 0 ? buffer_size : buffer_size - window);
  };
  uint64_t runs = 0;
  for (int64_t k = 0; k < data.supernode_count; k = run_from(k).end()) ++runs;

  // Each run is followed by a node for its sources. The tree is filled up with empty runs.
  const int64_t leaves = std::bit_ceil(runs), nodes = 2 * leaves;
  t.depth = std::countr_zero<uint64_t>(leaves) + 1;
  t.levels = 1;
  if (!t.level_first_depth.take(data, 2, 1) || !t.branch_path.take(data, leaves * t.depth, 0) ||
      !t.branch_factor_flag.take(data, leaves * t.depth, 1) || !t.node_first_leaf.take(data, nodes, 0) ||
      !t.node_subtree_depth.take(data, nodes, 1) || !t.node_ranges.take(data, 2 * nodes))
    return false;
  t.level_first_depth[1] = 2;
  I* word = t.node_ranges.data();
  for (int64_t leaf = 0, k = 0; leaf < leaves; ++leaf) {
    const Range run = run_from(k), sources = sources_of(data.updates(), run);
    for (const Range range : {run, sources}) {
      *word++ = range.first + 1;
      *word++ = range.end();
    }
    t.branch_path[leaf * t.depth] = 2 * leaf + 1;
    t.node_first_leaf[2 * leaf] = sources.empty() ? 0 : 2 * leaf + 2;
    k = run.end();
  }
  return order_runs(data, runs, t);
}

#define INSTANTIATE(b, I) template bool plan_branches(SolverData<I>&, int64_t, BranchTables<I>&);
OZR_FOR_SOLVER_INDICES(INSTANTIATE)

}  // namespace ozr::solver
