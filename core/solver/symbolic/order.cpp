// The order of elimination, and the tree of columns that follows from it.
#include "core/solver/ordering/threaded.h"
#include "core/solver/symbolic/steps.h"
#include "core/solver/threaded/analysis.h"

namespace ozr::solver {
namespace {

// Counts from 0 throughout. The ordering also gives the inverse, which is dropped here.
template <class I>
bool dissect(Ledger& ledger, Graph<I> graph, I threads, I* order) {
  Array<I> inverse;
  // A graph that counts from 0 is not written.
  return inverse.take(ledger, graph.count) &&
         fill_reducing_order<I>(graph.count, const_cast<I*>(graph.starts), const_cast<I*>(graph.entries), 0, order,
                                inverse.data(), threads);
}

}  // namespace

// A vertex that comes before its partner is held back in the partner's slot and written along with
// it. If 4 comes before 7 and has it as partner, the result is 4 7 for mates and 7 4 otherwise.
template <class I>
bool put_after_partners(Ledger& ledger, const Vertices<I>& vertices, std::span<const I> sequence, I* order) {
  constexpr I nobody = -1, passed = -2;
  Array<I> waiting;  // for each vertex
  if (!waiting.take(ledger, vertices.count, nobody)) return false;
  for (const I v : sequence) {
    // The vertex counts as passed even if it is held back next. Otherwise the second of two mates
    // would wait for the first, and neither would be written.
    const I partner = vertices.partner ? vertices.partner[v] : -1, follower = std::exchange(waiting[v], passed);
    if (partner >= 0 && waiting[partner] != passed) {
      waiting[partner] = v;
      continue;
    }
    const bool mates = follower >= 0 && follower == partner;
    if (mates) *order++ = follower;
    *order++ = v;
    if (follower >= 0 && !mates) *order++ = follower;
  }
  return true;
}

template <class I>
bool order_vertices(Ledger& ledger, Graph<I> graph, const Vertices<I>& vertices, I threads, I* order) {
  // Without pairs or marks each vertex would be a group of its own, so the graph is ordered as it
  // is.
  if (!vertices.partner && !vertices.marked) return dissect(ledger, graph, threads, order);

  // A group is a pair or a single vertex, and known by its lower member.
  Array<I> group_of, leader, group_order, sequence;
  if (!group_of.take(ledger, graph.count, -1) || !leader.take(ledger, graph.count)) return false;
  const auto members = [&](I group, auto&& visit) {
    visit(leader[group]);
    if (const I mate = vertices.mate(leader[group]); mate >= 0) visit(mate);
  };
  I groups = 0;
  for (I v = 0; v < graph.count; ++v) {
    if (group_of[v] >= 0 || vertices.is_marked(v)) continue;
    // The search ascends, so the leader is the lower member. If 1 and 3 are mates among the
    // vertices 0 to 3, the groups are {0}, {1, 3} and {2}.
    leader[groups] = v;
    members(groups, [&](I member) { group_of[member] = groups; });
    ++groups;
  }
  OwnedGraph<I> of_groups;
  // A pair is a single vertex in the graph of the groups, so the dissection can't part it.
  if (!quotient(ledger, graph, group_of.data(), groups, members, Loops::dropped, of_groups) ||
      !group_order.take(ledger, groups) || !dissect(ledger, of_groups.view(), threads, group_order.data()) ||
      !sequence.take(ledger, graph.count - vertices.marked))
    return false;
  I* next = sequence.data();
  for (const I group : group_order) members(group, [&](I member) { *next++ = member; });
  if (!put_after_partners<I>(ledger, vertices, {sequence.data(), next}, order)) return false;
  order += sequence.size();
  for (I v = 0; v < graph.count; ++v) {
    if (group_of[v] >= 0) continue;
    // This slot is used again for each marked vertex, so that `members` finds its mate. It exists
    // because a vertex without a group means fewer groups than vertices.
    leader[groups] = v;
    // Setting the group keeps a mate that is written here from being written again later.
    members(groups, [&](I member) { group_of[member] = groups, *order++ = member; });
  }
  return true;
}

// Large parts go to the whole team, one after the other, and the rest to single threads.
template <class I>
bool order_parts(Graph<I> graph, const I* part_first, int64_t parts, I threads, I* order) {
  constexpr int64_t tiny = 16, large = 20000;
  const auto order_part = [&](int64_t part, I threads) {
    const I first = part_first[part], count = part_first[part + 1] - first;
    // Ascending numbers are the final order of a tiny part. For the others, the dissection
    // overwrites them.
    std::iota(order + first, order + first + count, first);
    if (count <= tiny) return true;
    // Each part has its own ledger, so threads at work on different parts don't share one.
    Ledger own;
    OwnedGraph<I> inside;
    const I start = graph.starts[first], edges = graph.starts[first + count] - start;
    if (!inside.starts.take(own, count + 1) || !inside.entries.take(own, edges)) return false;
    inside.count = count;
    for (I v = 0; v <= count; ++v) inside.starts[v] = graph.starts[first + v] - start;
    // No edge leaves the part and its vertices are a run, so taking off `first` gives a graph that
    // counts from 0.
    for (I p = 0; p < edges; ++p) inside.entries[p] = graph.entries[start + p] - first;
    if (!dissect(own, inside.view(), threads, order + first)) return false;
    // Back to the numbers of the whole graph: with `first` at 100, vertex 3 becomes 103.
    for (I v = 0; v < count; ++v) order[first + v] += first;
    return true;
  };
  const auto is_large = [&](int64_t part) { return part_first[part + 1] - part_first[part] > large; };
  // These run before the team starts, since each call may use all the threads itself.
  for (int64_t part = 0; part < parts; ++part)
    if (is_large(part) && !order_part(part, threads)) return false;
  // Several threads may set this. The rest carry on with their parts, and it is read when the team
  // is done.
  std::atomic<bool> failed{false};
  Chunks left(parts, 16);
  run_team(threads_for(graph.count, threads), [&](Team) {
    left.share([&](int64_t part) {
      if (!is_large(part) && !order_part(part, 1)) failed = true;
    });
  });
  return !failed;
}

template <class I>
bool make_column_tree(PatternData<I>& p, int64_t marked, ColumnCounter<I>* counter, ColumnTree<I>& tree) {
  const I n = p.n;
  if (!p.etree_iperm.take(p, n) || !p.etree_parent.take(p, n) || !p.column_counts.take(p, n)) return false;
  for_blocks(threads_for(n, p.nthreads), n, [&](I j) { p.etree_iperm[p.etree_perm[j]] = j; });
  const Graph<I> graph{n, p.graph_xadj.data(), p.graph_adjncy.data()};
  // `column_counts` lends its room to the ancestors here, and gets the counts further down.
  link_columns(graph, p.etree_perm.data(), p.etree_iperm.data(), {0, n}, p.etree_parent.data(), p.column_counts.data());
  // Marked columns become a chain. With 10 columns and 3 marked, 7 and 8 get the parents 8 and 9.
  for (I j = n - marked; j < n - 1; ++j) p.etree_parent[j] = j + 1;
  if (counter ? !counter->count_columns(p) : threaded::count_columns(p) != 0) return false;
  // Replaces what was counted, so it must come after the counting. In the same example the counts
  // become 3, 2 and 1, a dense triangle.
  for (I j = n - marked; j < n; ++j) p.column_counts[j] = n - j;
  // The tree borrows these arrays, so it is good only as long as the pattern keeps them.
  tree = {p.etree_perm.data(), p.etree_parent.data(), p.column_counts.data()};
  return true;
}

#define INSTANTIATE(b, I)                                                                \
  template bool order_vertices(Ledger&, Graph<I>, const Vertices<I>&, I, I*);            \
  template bool put_after_partners(Ledger&, const Vertices<I>&, std::span<const I>, I*); \
  template bool order_parts(Graph<I>, const I*, int64_t, I, I*);                         \
  template bool make_column_tree(PatternData<I>&, int64_t, ColumnCounter<I>*, ColumnTree<I>&);
OZR_FOR_SOLVER_INDICES(INSTANTIATE)

}  // namespace ozr::solver
