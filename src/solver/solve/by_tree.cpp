// One right side on many threads. Each thread sweeps its domains alone; a node above them belongs to the group of
// threads below it, whose leader solves with the diagonal blocks, and who share the columns of large panels.
//
// On the way up, what a thread owes to rows above the domains goes to sums of its own. A leader adds those of its
// group when it reaches the rows, always in the same order: there are no locks, and equal teams give equal results.
#include <new>

#include "common/team.h"
#include "common/work.h"
#include "core/solver/threaded.h"
#include "solver/solve/sweeps.h"

namespace ozr::solver {
namespace {

// Values below the diagonal block from which a panel is worth the two meetings of its group.
constexpr int64_t least_shared_panel = 16384;
constexpr int64_t columns_in_a_share = 8;

// The most threads that divide the domains among them by halving, or 1.
int64_t fitting_team(int64_t domains, int64_t threads) {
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

// What all threads of a solve share.
template <class I, class T>
struct Shared {
  const SolveJob<I, T>& job;
  const SolveTree<I>& tree;
  int64_t top;  // first row above the domains
  int64_t work_size;
  WorkArray<T> work;
  WorkArray<T> sums;
  WorkArray<Meeting> meetings;

  Shared(const SolveJob<I, T>& job, const SolveTree<I>& tree, int64_t threads)
      : job(job),
        tree(tree),
        top(first_row_above_domains(job.factor, tree.table)),
        work_size(solve_work_size<T>(job.tallest, 1)),
        work(threads * work_size),
        sums(top + threads * rows_above()),
        meetings(threads) {
    for (int64_t t = 0; meetings && t < threads; ++t) new (&meetings[t]) Meeting;
  }

  int64_t rows_above() const { return job.x.ld - top; }
  // Indexed like x, but only the rows from `top` on are the thread's.
  T* sums_of(int64_t thread) const { return sums.data() + thread * rows_above(); }
};

template <class I, class T>
class Sweeper {
 public:
  Sweeper(const Shared<I, T>& shared, int64_t thread, int64_t threads)
      : shared_(shared),
        factor_(shared.job.factor),
        steps_(shared.job.steps),
        sweep_{shared.job.method, shared.job.op, shared.work.data() + thread * shared.work_size},
        x_(shared.job.x),
        sums_{shared.sums_of(thread), 1, x_.ld},
        thread_(thread),
        own_domains_(shared.tree.table.domains / threads) {}

  void run() const {
    const int64_t levels = shared_.tree.table.levels();
    if (steps_.forward) std::fill_n(sums_.x + shared_.top, shared_.rows_above(), T(0));
    if (shared_.job.ascends()) {
      for_nodes(0, [&](Range domain, Team) { up_domain(domain); });
      for (int64_t level = 1; level < levels; ++level)
        for_nodes(level, [&](Range node, Team group) { up(node, group); });
    }
    if (steps_.backward)
      for (int64_t level = levels - 1; level >= 0; --level)
        for_nodes(level, [&](Range node, Team group) { down(node, group); });
  }

 private:
  template <class Visit>
  void for_nodes(int64_t level, Visit visit) const {
    const SolveTree<I>& tree = shared_.tree;
    const int64_t span = int64_t{1} << level, size = std::max<int64_t>(1, span / own_domains_);
    const int64_t leader = thread_ / size * size;
    const Team group{static_cast<int>(thread_ - leader), static_cast<int>(size), &shared_.meetings[leader + size / 2]};
    for (int64_t domain = leader * own_domains_; domain < (leader + 1) * own_domains_; domain += span) {
      if (level > 0 || !tree.domain_table) {
        visit(tree.table.node(domain, level), group);
        continue;
      }
      const I* const pair = tree.domain_table + 2 * domain * tree.table.levels();
      visit(Range{pair[0] - 1, pair[1] - pair[0] + 1}, group);
    }
  }

  void up_domain(Range domain) const {
    for (int64_t k = domain.first; k < domain.end(); ++k) {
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
  }

  void up(Range node, Team group) const {
    group.barrier();
    for (int64_t k = node.first; k < node.end(); ++k) {
      const Panel<I, T> panel = factor_.panel(k);
      if (steps_.forward) {
        if (group.master()) {
          add_sums(panel, group.size);
          forward_block(sweep_, panel, x_);
        }
        share_columns(panel, group, [&](Range columns) { forward_columns(sweep_, panel, columns, x_, sums_); });
      }
      if (group.master()) between_sweeps(sweep_, panel, steps_, x_);
    }
  }

  void down(Range node, Team group) const {
    for (int64_t k = node.end() - 1; k >= node.first; --k) {
      const Panel<I, T> panel = factor_.panel(k);
      share_columns(panel, group, [&](Range columns) { backward_columns(sweep_, panel, columns, x_); });
      if (group.master()) backward_block(sweep_, panel, x_);
    }
    group.barrier();
  }

  void add_sums(const Panel<I, T>& panel, int64_t members) const {
    for (int64_t member = thread_; member < thread_ + members; ++member) {
      const T* const sums = shared_.sums_of(member);
      for (int64_t row = panel.first; row < panel.first + panel.width; ++row) x_.x[row] += sums[row];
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

  const Shared<I, T>& shared_;
  const FactorView<I, T>& factor_;
  Steps steps_;
  Sweep<T> sweep_;
  Columns<T> x_, sums_;
  int64_t thread_, own_domains_;
};

}  // namespace

template <class I, class T>
bool sweep_by_tree(const SolveJob<I, T>& job, const SolveTree<I>& tree, int64_t threads) {
  const int64_t domains = tree.table.domains, wanted = fitting_team(domains, threads);
  if (wanted <= 1) return sweep_by_columns(job, {0, job.factor.supernode_count}, 0, 1);
  const Shared<I, T> shared(job, tree, wanted);
  if (!shared.work || !shared.sums || !shared.meetings) return false;
  run_team(wanted, [&](Team team) {
    const int64_t working = fitting_team(domains, team.size);
    if (team.rank < working) Sweeper<I, T>(shared, team.rank, working).run();
  });
  return true;
}

#define INSTANTIATE(I, T) template bool sweep_by_tree(const SolveJob<I, T>&, const SolveTree<I>&, int64_t);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
