// One thread's part of a solve along the tree. Each thread sweeps its domains alone; a node above them belongs to the
// group of threads below it, whose leader solves with the diagonal blocks, and who share the columns of large panels.
//
// On the way up, what a thread owes to rows above the domains goes to sums of its own. A leader adds those of its
// group when it reaches the rows, always in the same order: there are no locks, and equal teams give equal results.
//
// Why members may run ahead of their leader: between two meetings of a group only the leader reads or writes x and the
// sums of the others. A member does nothing for a small panel, and works on a large one only between the two meetings
// that enclose its share, which the leader comes to when all before it is done. A group also meets before the first
// panel of a node on the way up, when the sums of all are complete, and after the last one on the way down, when the
// rows are final that the groups below will read. Which panels are large follows from the structure alone, so all
// members pass the same meetings in the same order. Whoever changes this must keep these three:
//   - outside of share_columns(), only the leader touches x or the sums, once the group is larger than one;
//   - whether a panel is shared depends on nothing that threads could see differently;
//   - each group has a Meeting of its own, so that those below a node can't be taken for those above.
#pragma once

#include "common/team.h"
#include "solver/solve/sweeps.h"

namespace ozr::solver {

// The most threads that divide the domains among them by halving, or 1.
inline int64_t fitting_team(int64_t domains, int64_t threads) {
  while (domains > threads && domains % 2 == 0) domains /= 2;
  return domains <= threads ? domains : 1;
}

template <class I>
int64_t first_row_above_domains(const Layout<I>& layout, const TreeTable<I>& table) {
  int64_t first = layout.supernode_count;
  for (int64_t level = 1; level < table.levels(); ++level)
    for (int64_t domain = 0; domain < table.domains; domain += int64_t{1} << level)
      if (const Range node = table.node(domain, level); !node.empty()) first = std::min(first, node.first);
  return layout.first_column(first);
}

// Each array has a share for each thread.
template <class T>
struct SweepSpace {
  T* work = nullptr;
  int64_t work_size = 0;
  T* sums = nullptr;  // indexed like x, but only the rows above the domains are used
  int64_t sums_apart = 0;
  Meeting* meetings = nullptr;

  T* sums_of(int64_t thread) const { return sums + thread * sums_apart; }
};

template <class I, class T>
class Sweeper {
 public:
  // `threads` is a fitting_team().
  Sweeper(const SolveJob<I, T>& job, const SolveTree<I>& tree, const SweepSpace<T>& space, int64_t thread,
          int64_t threads)
      : job_(job),
        tree_(tree),
        space_(space),
        factor_(job.factor),
        steps_(job.steps),
        sweep_{job.method, job.op, space.work + thread * space.work_size},
        x_(job.x),
        sums_{space.sums_of(thread), x_.count, x_.ld},
        thread_(thread),
        own_domains_(tree.table.domains / threads) {}

  void run() const {
    clear_sums();
    if (job_.ascends())
      for_nodes(0, [&](Range domain, Team) {
        for (int64_t k = domain.first; k < domain.end(); ++k) up_in_domain(domain, k);
      });
    run_from_above_domains();
  }

  // The steps of run(), for a caller that walks through the thread's domains itself.
  void clear_sums() const {
    if (!steps_.forward) return;
    const int64_t top = first_row_above_domains(factor_, tree_.table);
    for (int64_t c = 0; c < x_.count; ++c) std::fill_n(sums_.x + c * x_.ld + top, x_.ld - top, T(0));
  }

  void up_in_domain(Range domain, int64_t k) const {
    const Panel<I, T> panel = factor_.panel(k);
    if (steps_.forward) {
      const RowList<I>& list = panel.list;
      const int64_t end_block = factor_.first_block(domain.end());
      int64_t split = list.count;
      while (split > list.own && list.block(split - 1) >= end_block) --split;
      forward_block(sweep_, panel, x_);
      forward_rows(sweep_, panel, {list.own, split - list.own}, x_, x_);
      if (split < list.count) forward_rows(sweep_, panel, {split, list.count - split}, x_, sums_);
    }
    between_sweeps(sweep_, panel, steps_, x_);
  }

  void run_from_above_domains() const {
    const int64_t levels = tree_.table.levels();
    if (job_.ascends())
      for (int64_t level = 1; level < levels; ++level)
        for_nodes(level, [&](Range node, Team group) { up(node, group); });
    if (steps_.backward)
      for (int64_t level = levels - 1; level >= 0; --level)
        for_nodes(level, [&](Range node, Team group) { down(node, group); });
  }

 private:
  template <class Visit>
  void for_nodes(int64_t level, Visit visit) const {
    const int64_t span = int64_t{1} << level, size = std::max<int64_t>(1, span / own_domains_);
    const int64_t leader = thread_ / size * size;
    const Team group{static_cast<int>(thread_ - leader), static_cast<int>(size), &space_.meetings[leader + size / 2]};
    for (int64_t domain = leader * own_domains_; domain < (leader + 1) * own_domains_; domain += span) {
      if (level > 0 || !tree_.domain_table) {
        visit(tree_.table.node(domain, level), group);
        continue;
      }
      const I* const pair = tree_.domain_table + 2 * domain * tree_.table.levels();
      visit(Range{pair[0] - 1, pair[1] - pair[0] + 1}, group);
    }
  }

  void up(Range node, Team group) const {
    group.barrier();
    for (int64_t k = node.first; k < node.end(); ++k) {
      const Panel<I, T> panel = factor_.panel(k);
      if (steps_.forward && group.master()) add_sums(panel, group.size);
      if (k >= tree_.end) continue;
      if (steps_.forward) {
        if (group.master()) forward_block(sweep_, panel, x_);
        share_columns(panel, group, [&](Range columns) { forward_columns(sweep_, panel, columns, x_, sums_); });
      }
      if (group.master()) between_sweeps(sweep_, panel, steps_, x_);
    }
  }

  void down(Range node, Team group) const {
    for (int64_t k = std::min(node.end(), tree_.end) - 1; k >= node.first; --k) {
      const Panel<I, T> panel = factor_.panel(k);
      share_columns(panel, group, [&](Range columns) { backward_columns(sweep_, panel, columns, x_); });
      if (group.master()) backward_block(sweep_, panel, x_);
    }
    group.barrier();
  }

  void add_sums(const Panel<I, T>& panel, int64_t members) const {
    for (int64_t member = thread_; member < thread_ + members; ++member) {
      const T* const sums = space_.sums_of(member);
      for (int64_t c = 0, first = panel.first; c < x_.count; ++c, first += x_.ld)
        for (int64_t i = first; i < first + panel.width; ++i) x_.x[i] += sums[i];
    }
  }

  // Whole columns, not rows: each thread then reads one run of memory.
  template <class Work>
  static void share_columns(const Panel<I, T>& panel, Team group, Work work) {
    if (panel.width <= columns_in_a_share || panel.width * panel.below() < least_shared_panel) {
      if (group.master()) work(Range{0, panel.width});
      return;
    }
    group.barrier();
    work(block_split(panel.width, group.size, group.rank, columns_in_a_share));
    group.barrier();
  }

  // Values below the diagonal block from which a panel is worth the two meetings of its group.
  static constexpr int64_t least_shared_panel = 16384;
  static constexpr int64_t columns_in_a_share = 8;

  const SolveJob<I, T>& job_;
  const SolveTree<I>& tree_;
  const SweepSpace<T>& space_;
  const FactorView<I, T>& factor_;
  Steps steps_;
  Sweep<T> sweep_;
  Columns<T> x_, sums_;
  int64_t thread_, own_domains_;
};

}  // namespace ozr::solver
