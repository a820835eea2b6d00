// One step of nested dissection, and the recursion on one thread or in nested regions of two.
#include "solver/ordering/dissection.h"

#include <bit>

#include "common/road.h"
#include "common/team.h"
#include "core/service/service.h"

namespace ozr::solver::ordering {
namespace {

// Numbers the vertices of a graph by nested dissection: the separator takes the highest numbers,
// and the two halves get those below it. dissect() has halve() split the graph, then order_half()
// either ends a small half with minimum degree or goes back into dissect(). A Place travels down
// with each half and says where its numbers end and which rows of the range table are its own. The
// halves run in turn or, as long as the thread budget allows, side by side. A failure anywhere
// comes back as false up to the exported driver.
bool separate(metis_ctrl& control, metis_graph& graph, float imbalance) {
  if (control.operation == Operation::vertex_separator) return node_bisection(control, graph, imbalance);
  if (control.operation != Operation::edge_cut_and_cover) return true;  // the record brings its separator
  if (!edge_bisection(control, graph, imbalance)) return false;
  const bool timed = control.debug & ordering_flag::timings;
  const double start = timed ? ozr_serv_dsecnd() : 0;
  const bool covered = min_cover_separator(control, graph);
  if (timed) control.separator_seconds += ozr_serv_dsecnd() - start;
  return covered;
}

template <class I>
bool order_side_by_side(const Dissection<I>& job, metis_ctrl& control, Halves<I>& halves, I branches, I budget) {
  OZR_ROAD("ordering.nested");
  // Both halves use a control at the same time, so part0 works on a copy. It is taken before the
  // team starts, so that a failure leaves no half begun.
  OwnedControl copy;
  if (!copy.take(control, halves.graph[part0])) return false;
  bool done[2];
  run_team(2, [&](Team team) {
    if (team.master()) done[part1] = order_half(job, control, halves, part1, branches, budget);
    // With two threads rank 1 takes this half. If the team has only one, 1 % 1 is 0 and the master
    // does both in turn, so both results are always set.
    if (team.rank == 1 % team.size) done[part0] = order_half(job, copy, halves, part0, branches, budget);
  });
  return done[part0] && done[part1];
}

}  // namespace

template <class I>
bool halve(const Dissection<I>& job, metis_ctrl& control, metis_graph& graph, Place<I> place, Halves<I>& halves) {
  const auto [upper, leaf_row, countdown, row] = place;
  // With a countdown of 1 the whole graph is one leaf of the range table. It is recorded before it
  // is split, and the halves get a countdown of 0 and record nothing.
  if (countdown == 1 && graph.n > 0) job.record(leaf_row, upper - graph.n, upper - 1);
  if (!separate(control, graph, job.imbalance)) return false;
  number_separator(graph, job.ordering, upper);
  const I below = upper - graph.separator_size;
  const bool split = split_graph(control, graph, halves.graph[part0], halves.graph[part1]);
  // Released before `split` is tested, so the graph is given back on both ways and not held during
  // the recursion.
  graph.release();
  if (!split) return false;

  const I each = countdown / 2;
  if (row > 0 && each > 0) job.record(row + 1, below, upper - 1);
  const bool inner = each >= 2;
  // `upper` is one past the last number. With upper 100, a separator of 4 and 50 vertices in
  // part1, the separator gets 96 to 99, part1 gets 46 to 95 and part0 ends below 46. With
  // countdown 4 and row 5, the separator is recorded in row 6, that of part0 in row 7 and that of
  // part1 in row 8. A row of -1 turns this recording off.
  halves.place[part1] = {below, leaf_row + each, each, inner ? row + each : -1};
  halves.place[part0] = {below - halves.graph[part1].n, leaf_row, each, inner ? row + 1 : -1};
  // A half that is too small to be dissected records its whole range in one row: the one its
  // separator would have had, or its leaf row.
  for (const Side side : {part0, part1})
    halves.whole_row[side] = inner ? halves.place[side].separator_row + 1 : halves.place[side].leaf_row;
  return true;
}

template <class I>
bool order_half(const Dissection<I>& job, metis_ctrl& control, Halves<I>& halves, Side side, I branches, I budget) {
  metis_graph& graph = halves.graph[side];
  const Place<I> place = halves.place[side];
  if (graph.n > leaf_vertices) return dissect(job, control, graph, place, branches, budget);
  minimum_degree_order(graph, job.ordering, place.upper);
  graph.release();
  if (place.countdown > 0 && graph.n > 0) job.record(halves.whole_row[side], place.upper - graph.n, place.upper - 1);
  return true;
}

template <class I>
bool dissect(const Dissection<I>& job, metis_ctrl& control, metis_graph& graph, Place<I> place, I branches, I budget) {
  Halves<I> halves;
  if (!halve(job, control, graph, place, halves)) return false;
  // A budget of 6 counts as 4 threads, and 0 or less as 0. From one branch, 4 threads open regions
  // at one and two branches, and the four resulting parts go on serially.
  const I threads = std::bit_floor<uint64_t>(std::max<I>(budget, 0));
  if (threads <= branches)
    return order_half(job, control, halves, part1, branches, threads) &&
           order_half(job, control, halves, part0, branches, threads);

  // Only the outermost level switches nesting on, and only if it was off; deeper levels have at
  // least two branches. The same level switches it off again after both halves are done.
  const bool allow_nesting = branches == 1 && !platform::nested_regions_allowed();
  if (allow_nesting) platform::allow_nested_regions(true);
  const bool done = order_side_by_side<I>(job, control, halves, 2 * branches, threads);
  if (allow_nesting) platform::allow_nested_regions(false);
  return done;
}

// The exported driver writes *status only on failure, so its caller has to set it beforehand.
#define BUILD(b, I)                                                                                               \
  template bool halve(const Dissection<I>&, metis_ctrl&, metis_graph&, Place<I>, Halves<I>&);                     \
  template bool order_half(const Dissection<I>&, metis_ctrl&, Halves<I>&, Side, I, I);                            \
  template bool dissect(const Dissection<I>&, metis_ctrl&, metis_graph&, Place<I>, I, I);                         \
  extern "C" OZR_API void ozr_qbx_##b##metis_mlevelnesteddissection_quorbex(                                      \
      metis_ctrl* control, metis_graph* graph, I* ordering, float imbalance, I upper, I* range_table, I leaf_row, \
      I countdown, I branches, I budget, I separator_row, I* status) {                                            \
    const Place<I> place{upper, leaf_row, countdown, separator_row};                                              \
    if (!dissect<I>({ordering, range_table, imbalance}, *control, *graph, place, branches, budget))               \
      *status = no_memory;                                                                                        \
  }
OZR_FOR_SOLVER_INDICES(BUILD)

}  // namespace ozr::solver::ordering
