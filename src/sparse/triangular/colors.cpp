// Supernodes, the graph between them, and their colours.
#include "sparse/triangular/colors.h"

#include <numeric>

#include "common/team.h"
#include "common/work.h"

namespace ozr::sparse {
namespace {

constexpr int most_graph_threads = 24;  // each needs a marker for every supernode

// A supernode ends where a row is not needed by one of the next few, so that the rows after it may go on elsewhere.
// Gives the number of supernodes.
template <class I>
I cut_supernodes(const SortedPattern<I>& a, int threads, I* supernode_of) {
  constexpr int near = split_esb::height / 2 + 2;
  const int least_rows = threads <= 16 ? 8 : 0;

  // Until the cut reaches a row, its word says how far away the first row is that needs it; 0: none does.
  run_team(threads, [&](Team team) {
    const Range mine = block_split(a.rows, team.size, team.rank);
    for (int64_t row = mine.first; row < mine.end(); ++row) {
      const Range upper = a.side(Side::upper, row);
      supernode_of[row] = upper.empty() ? 0 : static_cast<I>(a.column(upper.first) - row);
    }
  });

  I count = 0, rows = 0;
  bool needed = false;  // a row of the open supernode is
  for (I row = 0; row < a.rows; ++row) {
    const I distance = std::exchange(supernode_of[row], count);
    const bool may_end = distance == 0 ? needed : distance > near;
    needed = needed || distance > 0;
    ++rows;
    if ((may_end && threads > 1 && rows >= least_rows) || row == a.rows - 1) {
      ++count;
      rows = 0;
      needed = false;
    }
  }
  return count;
}

// Lists from a walk that names every entry: visit(team, put) calls put(node, entry), and no two threads
// name the same node. It runs twice, to count and to fill.
template <class I, class Visit>
bool gather_lists(I nodes, int threads, NodeLists<I>& lists, Visit visit) {
  if (!lists.ptr.take(int64_t{nodes} + 2, 0)) return false;
  I* const ptr = lists.ptr.data();
  run_team(threads, [&](Team team) { visit(team, [&](I node, I) { ++ptr[node + 2]; }); });
  std::partial_sum(ptr, ptr + nodes + 2, ptr);
  if (!lists.list.take(ptr[nodes + 1])) return false;
  run_team(threads, [&](Team team) { visit(team, [&](I node, I entry) { lists.list[ptr[node + 1]++] = entry; }); });
  return true;
}

template <class I>
bool reverse(I nodes, const NodeLists<I>& lists, NodeLists<I>& reversed) {
  return gather_lists(nodes, 1, reversed, [&](Team, auto put) {
    for (I node = 0; node < nodes; ++node)
      for (const I other : lists.of(node)) put(other, node);
  });
}

// For each supernode the others that its rows reach on one side, then those of `also`; each of them once.
template <class I>
bool find_neighbours(const SortedPattern<I>& a, Side side, const ColorStructure<I>& colors, const I* supernode_of,
                     const NodeLists<I>* also, int threads, NodeLists<I>& lists) {
  const I nodes = colors.nsupernodes;
  threads = static_cast<int>(std::clamp<int64_t>(nodes, 1, std::min(threads, most_graph_threads)));
  const WorkArray<I> markers(int64_t{threads} * nodes);
  return markers && gather_lists(nodes, threads, lists, [&](Team team, auto put) {
           I* const seen_by = markers.data() + int64_t{team.rank} * nodes;
           std::fill_n(seen_by, nodes, -1);
           const Range mine = even_cuts(nodes, team.size, team.rank);
           for (I node = static_cast<I>(mine.first); node < mine.end(); ++node) {
             const auto meet = [&](I other) {
               if (seen_by[other] == node) return;
               seen_by[other] = node;
               put(node, other);
             };
             seen_by[node] = node;
             for (I row = colors.supernode_ptr[node]; row < colors.supernode_ptr[node + 1]; ++row) {
               const Range entries = a.side(side, row);
               for (int64_t k = entries.first; k < entries.end(); ++k) meet(supernode_of[a.column(k)]);
             }
             if (also) std::ranges::for_each(also->of(node), meet);
           }
         });
}

template <class I>
bool connect(const SortedPattern<I>& a, bool mirrored, const I* supernode_of, int threads, ColorStructure<I>& colors) {
  NodeLists<I> read, readers;
  if (!mirrored && !(find_neighbours<I>(a, Side::lower, colors, supernode_of, nullptr, threads, read) &&
                     reverse(colors.nsupernodes, read, readers)))
    return false;
  return find_neighbours(a, Side::upper, colors, supernode_of, mirrored ? nullptr : &readers, threads,
                         colors.successors) &&
         reverse(colors.nsupernodes, colors.successors, colors.predecessors);
}

// Supernodes are taken as they become ready. One goes on with the colour of the one before it, unless that has none
// yet or it would then wait for a higher colour.
template <class I>
bool assign_colors(ColorStructure<I>& colors) {
  constexpr I none = -1;
  const I nodes = colors.nsupernodes;
  const WorkArray<I> waiting(nodes), ready(nodes);
  if (!waiting || !ready || !colors.supernode_color.take(nodes) || !colors.color_first.take(nodes)) return false;

  I* const color_of = colors.supernode_color.data();
  I found = 0;
  for (I node = 0; node < nodes; ++node) {
    color_of[node] = none;
    waiting[node] = static_cast<I>(colors.predecessors.of(node).size());
    if (waiting[node] == 0) ready[found++] = node;
  }
  for (I taken = 0; taken < found; ++taken) {
    const I node = ready[taken], before = node > 0 ? color_of[node - 1] : none;
    const auto higher = [&](I other) { return color_of[other] > before; };
    if (before == none || std::ranges::any_of(colors.predecessors.of(node), higher)) {
      colors.color_first[colors.ncolors] = node;
      color_of[node] = colors.ncolors++;
    } else {
      color_of[node] = before;
    }
    for (const I next : colors.successors.of(node))
      if (--waiting[next] == 0) ready[found++] = next;
  }
  return true;
}

}  // namespace

template <class I>
bool construct_color_structure(const SortedPattern<I>& a, bool mirrored, int threads, ColorStructure<I>& colors) {
  const WorkArray<I> supernode_of(a.rows);
  if (!supernode_of) return false;
  colors.nsupernodes = cut_supernodes(a, threads, supernode_of.data());
  if (!colors.supernode_ptr.take(int64_t{colors.nsupernodes} + 1)) return false;
  colors.supernode_ptr[0] = 0;
  for (I row = 0; row < a.rows; ++row) colors.supernode_ptr[supernode_of[row] + 1] = row + 1;
  return connect(a, mirrored, supernode_of.data(), threads, colors) && assign_colors(colors);
}

template bool construct_color_structure(const SortedPattern<int32_t>&, bool, int, ColorStructure<int32_t>&);
template bool construct_color_structure(const SortedPattern<int64_t>&, bool, int, ColorStructure<int64_t>&);

}  // namespace ozr::sparse
