// One thread's part of a solve along the tree. Each thread sweeps its domains alone; a node above them belongs to the
// group of threads below it, whose leader solves with the diagonal blocks, and who share the rows of large panels on
// the way up, and their columns on the way down.
//
// On the way up, what a domain owes to rows above it goes to sums of its own, and what a node owes to rows above it to
// the sums of its first domain. The leader of a node adds up those of its domains before the first panel. So each sum
// is formed in the same order whichever threads take part: there are no locks, and any team gives the same bits.
//
// Why members may run ahead of their leader: between two meetings of a group only the leader reads or writes x and the
// sums of its domains. A member does nothing for a small panel, and works on a large one only between the two meetings
// that enclose its share, which the leader comes to when all before it is done. A group also meets before the first
// panel of a node on the way up, when the sums of all are complete, and after the last one on the way down, when the
// rows are final that the groups below will read. Which panels are large follows from the structure alone, so all
// members pass the same meetings in the same order. Whoever changes this must keep these three:
//   - outside of share(), only the leader touches x or the sums, once the group is larger than one;
//   - whether a panel is shared depends on nothing that threads could see differently;
//   - each group has a Meeting of its own, so that those below a node can't be taken for those above.
#pragma once

#include "common/team.h"
#include "common/work.h"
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

// For each domain what it owes to the rows above all domains, in at least as many columns as x has.
template <class T>
class SweepSums {
 public:
  SweepSums() = default;
  template <class I>
  SweepSums(const Layout<I>& layout, const TreeTable<I>& table, int64_t columns)
      : columns_(columns), first_row_(first_row_above_domains(layout, table)), rows_(layout.order() - first_row_) {
    memory_ = WorkArray<T>(first_row_ + table.domains * columns_ * rows_);
  }

  explicit operator bool() const { return static_cast<bool>(memory_); }
  // Rows have the numbers that they have in x. The memory that this leaves out is never touched.
  Columns<T> of(int64_t domain) const { return {memory_.data() + domain * columns_ * rows_, columns_, rows_}; }

 private:
  int64_t columns_ = 0, first_row_ = 0, rows_ = 0;
  WorkArray<T> memory_;
};

template <class T>
struct SweepSpace {
  T* work = nullptr;  // with the meetings, a share for each thread
  int64_t work_size = 0;
  Meeting* meetings = nullptr;
  const SweepSums<T>* sums = nullptr;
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
        thread_(thread),
        own_domains_(tree.table.domains / threads) {}

  void run() const {
    clear_sums();
    if (job_.ascends())
      for_nodes(0, [&](const Node& node, Team) {
        for (int64_t k = node.run.first; k < node.run.end(); ++k) up_in_domain(node.domain, node.run, k);
      });
    run_from_above_domains();
  }

  // The steps of run(), for a caller that walks through the thread's domains itself.
  void clear_sums() const {
    if (!steps_.forward) return;
    for (int64_t domain = thread_ * own_domains_; domain < (thread_ + 1) * own_domains_; ++domain)
      for (int64_t level = 1; level < tree_.table.levels(); ++level) {
        const Range node = tree_.table.node(domain, level);
        const int64_t first = factor_.first_column(node.first), end = factor_.first_column(node.end());
        const Columns<T> sums = space_.sums->of(domain);
        for (int64_t c = 0; c < x_.count; ++c)
          std::fill(sums.x + c * sums.ld + first, sums.x + c * sums.ld + end, T(0));
      }
  }

  // `run` are the supernodes of the domain.
  void up_in_domain(int64_t domain, Range run, int64_t k) const {
    const Panel<I, T> panel = factor_.panel(k);
    if (steps_.forward) forward(sweep_, panel, x_, targets(panel.list, run, domain));
    between_sweeps(sweep_, panel, steps_, x_);
  }

  void run_from_above_domains() const {
    const int64_t levels = tree_.table.levels();
    if (job_.ascends())
      for (int64_t level = 1; level < levels; ++level)
        for_nodes(level, [&](const Node& node, Team group) { up(node, group); });
    if (steps_.backward)
      for (int64_t level = levels - 1; level >= 0; --level)
        for_nodes(level, [&](const Node& node, Team group) { down(node.run, group); });
  }

 private:
  struct Node {
    int64_t domain, domains;  // the first of those below it, and their number
    Range run;
  };

  template <class Visit>
  void for_nodes(int64_t level, Visit visit) const {
    const int64_t span = int64_t{1} << level, size = std::max<int64_t>(1, span / own_domains_);
    const int64_t leader = thread_ / size * size;
    const Team group{static_cast<int>(thread_ - leader), static_cast<int>(size), &space_.meetings[leader + size / 2]};
    for (int64_t domain = leader * own_domains_; domain < (leader + 1) * own_domains_; domain += span) {
      if (level > 0 || !tree_.domain_table) {
        visit(Node{domain, span, tree_.table.node(domain, level)}, group);
        continue;
      }
      const I* const pair = tree_.domain_table + 2 * domain * tree_.table.levels();
      visit(Node{domain, span, {pair[0] - 1, pair[1] - pair[0] + 1}}, group);
    }
  }

  // Where a panel of this run takes what it owes: to x within the run, and to the domain's sums above it.
  RowTargets<T> targets(const RowList<I>& list, Range run, int64_t domain) const {
    const I* const end = list.entries + list.count;
    const I* const above = std::upper_bound(list.entries + list.own, end, factor_.first_block(run.end()));
    return {x_, above - list.entries, space_.sums->of(domain)};
  }

  void up(const Node& node, Team group) const {
    group.barrier();
    if (steps_.forward && group.master()) add_sums(node);
    for (int64_t k = node.run.first; k < std::min(node.run.end(), tree_.end); ++k) {
      const Panel<I, T> panel = factor_.panel(k);
      if (steps_.forward) {
        const RowList<I>& list = panel.list;
        const RowTargets<T> to = targets(list, node.run, node.domain);
        if (const Range below = list.below(); is_shared(panel, group, below.count, rows_in_a_share)) {
          if (group.master()) forward_block(sweep_, panel, x_);
          share(group, below.count, rows_in_a_share, [&](Range places) {
            forward_rows(sweep_, panel, {below.first + places.first, places.count}, x_, to);
          });
        } else if (group.master()) {
          forward(sweep_, panel, x_, to);
        }
      }
      if (group.master()) between_sweeps(sweep_, panel, steps_, x_);
    }
  }

  void down(Range run, Team group) const {
    for (int64_t k = std::min(run.end(), tree_.end) - 1; k >= run.first; --k) {
      const Panel<I, T> panel = factor_.panel(k);
      if (is_shared(panel, group, panel.width, columns_in_a_share)) {
        share(group, panel.width, columns_in_a_share,
              [&](Range columns) { backward_columns(sweep_, panel, columns, x_); });
        if (group.master()) backward_block(sweep_, panel, x_);
      } else if (group.master()) {
        backward(sweep_, panel, x_);
      }
    }
    group.barrier();
  }

  // What the domains below a node owe to its rows.
  void add_sums(const Node& node) const {
    const int64_t first = factor_.first_column(node.run.first), end = factor_.first_column(node.run.end());
    for (int64_t c = 0; c < x_.count; ++c)
      for (int64_t domain = node.domain; domain < node.domain + node.domains; ++domain) {
        const Columns<T> sums = space_.sums->of(domain);
        T* const x = x_.x + c * x_.ld;
        const T* const owed = sums.x + c * sums.ld;
        for (int64_t i = first; i < end; ++i) x[i] += owed[i];
      }
  }

  // The panels that the kernels call thin are never shared, as those round in another way by halves.
  static bool is_shared(const Panel<I, T>& panel, Team group, int64_t count, int64_t least) {
    return group.size > 1 && count > least && panel.width * panel.below() >= least_shared_panel;
  }

  // So many rows or columns of a panel, in shares that leave its sums as they are.
  template <class Work>
  static void share(Team group, int64_t count, int64_t least, Work work) {
    group.barrier();
    // Short loops can round in another way, so what is left over goes with the last share.
    const int64_t blocks = count / least;
    const Range own = block_split(blocks, group.size, group.rank);
    const int64_t first = own.first * least, end = own.end() < blocks ? own.end() * least : count;
    if (!own.empty()) work(Range{first, end - first});
    group.barrier();
  }

  // Values below the diagonal block from which a panel is worth the two meetings of its group.
  static constexpr int64_t least_shared_panel = 16384;
  // What the loops of the kernels take at once, at least.
  static constexpr int64_t rows_in_a_share = 64, columns_in_a_share = 8;

  const SolveJob<I, T>& job_;
  const SolveTree<I>& tree_;
  const SweepSpace<T>& space_;
  const FactorView<I, T>& factor_;
  Steps steps_;
  Sweep<T> sweep_;
  Columns<T> x_;
  int64_t thread_, own_domains_;
};

}  // namespace ozr::solver
