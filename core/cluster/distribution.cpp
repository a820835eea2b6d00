// Deals the nodes of the tree to ranks, and the panels of each node to its members.
#include "core/cluster/distribution.h"

#include "core/solver/threaded.h"
#include "core/solver/tree_table.h"

namespace ozr::cluster {
namespace {

// Runs with about as many values each: that is the memory of a member, and near enough its work.
template <class I, class Give>
void cut_node(const solver::Layout<I>& layout, Range node, Range members, Give give) {
  int64_t first = node.first;
  // If the panels run out first, the members left over get no call.
  for (int64_t r = members.first; r < members.end() && first < node.end(); ++r) {
    // Shared anew from what is left. Five panels of 4 values for 2 members: the share is 10, the
    // third panel has its middle at 10 and stays out, so the runs are 2 and 3 panels.
    const int64_t start = layout.l_start(first), share = (layout.l_start(node.end()) - start) / (members.end() - r);
    int64_t end = first + 1;
    while (end < node.end() && (layout.l_start(end) + layout.l_start(end + 1)) / 2 - start < share) ++end;
    give(r, Range{first, end - first});
    first = end;
  }
}

}  // namespace

// True if all supernodes were dealt. A node without members deals none, so panels in it make the
// result false.
template <class I>
bool new_pdist_calc(const solver::Layout<I>& layout, const I* tree_ranges, int64_t leaves, int64_t ranks, I* panel_dist,
                    I* tree_node_ranks) {
  const Distribution<I> tables{panel_dist, tree_node_ranks, ranks, leaves};
  // Each pair starts as 2, 1: an empty run, counted from 1 with both ends included.
  for (int64_t word = 0; word < tables.panel_dist_size(); ++word) panel_dist[word] = 2 - word % 2;
  std::fill_n(tree_node_ranks, tables.tree_node_ranks_size(), 0);
  int64_t dealt = 0;
  const auto deal = [&](auto& deal, int level, int64_t place, Range members) -> void {
    // The top node comes first, then level by level: with 4 leaves, level 1 has pairs 1 and 2 and
    // the leaves 3 to 6.
    I* const pair = tree_node_ranks + 2 * ((leaves >> level) - 1 + place);
    pair[0] = members.first;
    pair[1] = members.end() - 1;
    const Range node = leaves == 1 ? Range{0, layout.supernode_count}
                                   : solver::TreeTable<I>{tree_ranges, leaves}.node_in_head(place << level, level);
    cut_node(layout, node, members, [&](int64_t rank, Range run) {
      panel_dist[2 * (rank * tables.levels() + level)] = run.first + 1;
      panel_dist[2 * (rank * tables.levels() + level) + 1] = run.end();
      dealt += run.count;
    });
    // Each child gets about half of the members, down to the leaves at level 0.
    for (int child = 0; level > 0 && child < 2; ++child) {
      const Range half = block_split(members.count, 2, child);
      deal(deal, level - 1, 2 * place + child, {members.first + half.first, half.count});
    }
  };
  deal(deal, tables.levels() - 1, 0, {0, ranks});
  return dealt == layout.supernode_count;
}

#define INSTANTIATE(b, I) template bool new_pdist_calc(const solver::Layout<I>&, const I*, int64_t, int64_t, I*, I*);
OZR_FOR_SOLVER_INDICES(INSTANTIATE)

}  // namespace ozr::cluster
