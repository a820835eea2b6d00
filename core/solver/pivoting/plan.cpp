/*
 * Turns the supernodes of the analysis into the plan that the pivoting factorization works from.
 * Panels are first joined into fronts and sorted by properties of B alone, then renumbered and
 * given their row ranges, costs and family links. After that the entries of B below each front are
 * sorted by column, and the tree is cut into tasks by the estimated work. The steps depend on this
 * order: the entries need the front of each row, and the cut needs the parents and the work.
 */
#include "core/solver/pivoting/plan.h"

#include <limits>
#include <tuple>

#include "core/solver/symbolic/steps.h"

namespace ozr::solver::pivoting {
namespace {

// A panel with one child that has all its rows was cut from one supernode with it, or might have been: they go together
// again. How the analysis numbers panels and columns depends on the threads, but here all follows from the rows of B.
template <class I>
bool find_fronts(SolverData<I>& d, Supernodes<I>& nodes) {
  struct Node {
    I parent = -1, columns = 0, below = 0;
    I depth = 0, first_row = std::numeric_limits<I>::max();
    bool marked = false;
    // At equal depth unmarked nodes go first, and then the smallest row of B decides. No two nodes
    // share a row, so there are no ties and the sorted order is unique.
    auto key() const { return std::tuple(-depth, marked, first_row); }  // children before their parents
  };
  const Layout<I> layout = d.layout();
  const int64_t panels = d.supernode_count, first_marked = d.first_marked_supernode();
  Array<Node> found;
  Array<I> children, node_of, sorted, number;
  if (!found.take(panels, {}) || !children.take(panels, 0) || !node_of.take(panels) || !d.take_permutation())
    return false;
  for (int64_t k = 0; k < panels; ++k)
    if (d.super_parent[k]) ++children[d.super_parent[k] - 1];
  // Backwards, so that a parent has its node before its children ask for it.
  for (int64_t k = panels - 1; k >= 0; --k) {
    const int64_t parent = d.super_parent[k] - 1, width = layout.width(k), height = layout.height(k);
    // An only child whose rows below are as many as all rows of its parent adds nothing but its
    // own columns: width 2 and height 7 above a parent of height 5 join, as 7 = 2 + 5. Marked and
    // unmarked panels never join, which keeps the Schur complement apart.
    const bool joins = parent >= 0 && children[parent] == 1 && height == width + layout.height(parent) &&
                       (k >= first_marked) == (parent >= first_marked);
    node_of[k] = joins ? node_of[parent] : nodes.count++;
    Node& node = found[node_of[k]];
    if (!joins) {
      // The first panel met of a node is its topmost one, so the rows below it are those below the
      // whole node.
      node.below = height - width;
      node.marked = k >= first_marked;
      if (parent >= 0) node.parent = node_of[parent], node.depth = found[node.parent].depth + 1;
    }
    node.columns += width;
    const I* const rows = &d.record.perm[layout.first_column(k)];
    node.first_row = std::min(node.first_row, *std::min_element(rows, rows + width));
  }

  const int64_t count = nodes.count;
  if (!sorted.take(count) || !number.take(count) || !nodes.parent.take(d, count) || !nodes.columns.take(d, count) ||
      !nodes.below.take(d, count) || !nodes.of_column.take(d, d.order))
    return false;
  std::iota(sorted.data(), sorted.data() + count, 0);
  std::sort(sorted.data(), sorted.data() + count, [&](I a, I b) { return found[a].key() < found[b].key(); });
  for (I s = 0; s < count; ++s) number[sorted[s]] = s;
  for (I s = 0; s < count; ++s) {
    const Node& node = found[sorted[s]];
    nodes.parent[s] = node.parent < 0 ? -1 : number[node.parent];
    nodes.columns[s] = node.columns;
    nodes.below[s] = node.below;
  }
  for (int64_t k = 0; k < panels; ++k)
    for (int64_t j = layout.first_column(k); j < layout.first_column(k + 1); ++j)
      nodes.of_column[d.record.perm[j]] = number[node_of[k]];
  return true;
}

template <class I>
bool number_fronts(SolverData<I>& d, Plan<I>& plan, Array<double>& work) {
  Supernodes<I> nodes;
  Array<I> natural, one_part;
  I bounds[2];
  if (!find_fronts(d, nodes) || !natural.take(d.order) || !one_part.take(nodes.count, 0) || !plan.rows.take(d.order) ||
      !plan.front_of.take(d.order) || !plan.fronts.take(nodes.count) || !work.take(nodes.count))
    return false;
  std::iota(natural.data(), natural.data() + d.order, 0);
  if (!renumber(d, natural.data(), one_part.data(), 1, nodes, bounds, plan.rows.data())) return false;
  constexpr double work_of_any_front = 2000, work_of_an_element = 30;
  plan.order = d.order;
  plan.front_count = nodes.count;
  for (I f = 0, first = 0; f < nodes.count; first += nodes.columns[f++]) {
    const double width = nodes.columns[f], height = width + nodes.below[f];
    // For 10 pivots and 20 rows below, the height is 30 and the work 2000 + 27000 + 18000 = 47000.
    // The factor values are 10 * (60 - 10) = 500: 300 in the pivot columns and 200 right of the
    // corner.
    work[f] = work_of_any_front + height * height * work_of_an_element + 2 * width * height * height;
    plan.work += work[f];
    plan.factor_values += width * (2 * height - width);
    plan.fronts[f] = {first, nodes.columns[f], nodes.parent[f]};
    for (const I row : plan.own_rows(plan.fronts[f])) plan.front_of[row] = f;
  }
  // Links are made only now, since the assignment above resets first_child. Going backwards and
  // putting each front at the head of its parent's list leaves the children in ascending order.
  for (I f = nodes.count - 1; f >= 0; --f)
    if (Front<I>& front = plan.fronts[f]; front.parent >= 0)
      front.sibling = std::exchange(plan.fronts[front.parent].first_child, f);
  return true;
}

// A counting sort in two passes over the same entries.
template <class I>
bool place_entries(const SolverData<I>& d, Plan<I>& plan) {
  if (!plan.below_start.take(plan.order + 1, 0)) return false;
  const auto for_each = [&](auto visit) {
    for (I i = 0; i < plan.order; ++i)
      for (I p = d.ia[i]; p < d.ia[i + 1]; ++p)
        if (plan.front_of[i] > plan.front_of[d.ja[p]]) visit(i, d.ja[p], p);
  };
  I* const start = plan.below_start.data();
  for_each([&](I, I j, I) { ++start[j]; });
  // Now start[j] is the end of column j, and filling moves it down to the beginning. Counts 2, 0,
  // 1 give 2, 2, 3, 3 and finally 0, 2, 2, 3. The last number is the total and stays.
  std::partial_sum(start, start + plan.order + 1, start);
  const int64_t count = start[plan.order];
  if (!plan.below_row.take(count) || !plan.below_place.take(count)) return false;
  for_each([&](I i, I j, I p) {
    plan.below_row[--start[j]] = i;
    plan.below_place[start[j]] = p;
  });
  return true;
}

template <class I>
bool cut_into_tasks(Plan<I>& plan, const double* work) {
  constexpr double least_tasks = 500;
  fronts::Tree& tree = plan.tree;
  if (!fronts::cut_tree(
          plan.front_count, [&](int64_t f) -> int64_t { return plan.fronts[f].parent; }, work, least_tasks, tree) ||
      !plan.task_of.take(plan.front_count) || !plan.first_child_task.take(tree.count, -1) ||
      !plan.sibling_task.take(tree.count))
    return false;
  for (I t = tree.count - 1; t >= 0; --t) {
    const fronts::Task& task = tree.tasks[t];
    // The end is formed from the last front of the task, as task.end may be one past the array.
    std::fill(&plan.task_of[task.first], &plan.task_of[task.end - 1] + 1, t);
    if (task.parent >= 0) plan.sibling_task[t] = std::exchange(plan.first_child_task[task.parent], t);
  }
  return true;
}

}  // namespace

template <class I>
bool make_plan(SolverData<I>& data, Plan<I>& plan) {
  Array<double> work;
  if (!number_fronts(data, plan, work)) return false;
  if (data.settings.schur) {
    if (!plan.schur_place.take(plan.order)) return false;
    plan.schur_rows = data.marked;
    // Rows of the Schur complement come last in the order of the analysis, so they get places from
    // 0 on; the others get negative ones. With order 10 and 3 such rows, position 8 becomes place
    // 1.
    for (int64_t i = 0; i < plan.order; ++i)
      plan.schur_place[i] = data.record.inverse_perm[i] - (plan.order - plan.schur_rows);
  }
  for (int64_t f = 0; f < plan.front_count; ++f) {
    const I parent = plan.fronts[f].parent;
    // Children of the Schur front are closed like roots: a pivot delayed into it would change
    // which rows the complement has.
    plan.fronts[f].closed = parent < 0 || (plan.schur_rows && parent == plan.front_count - 1);
  }
  return place_entries(data, plan) && cut_into_tasks(plan, work.data());
}

template bool make_plan(SolverData<int32_t>&, Plan<int32_t>&);
template bool make_plan(SolverData<int64_t>&, Plan<int64_t>&);

}  // namespace ozr::solver::pivoting
