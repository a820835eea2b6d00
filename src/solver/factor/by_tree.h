// The factorization in two levels: two groups of threads take a half of the domains each, then all threads take what
// lies above. Within its range a group works from the leaves up.
#pragma once

#include "solver/factor/factorization.h"

namespace ozr::solver {

inline void take_position(int32_t group, int64_t& position, int64_t* counters) {
  ozr_qbx_lp64_get_jpanel(group + 1, &position, counters);
}

// One range for a run of pairs of a tree table.
template <class I>
Range merged(const I* pairs, int64_t first, int64_t end) {
  Range all;
  for (int64_t p = first; p < end; ++p) {
    if (pairs[2 * p] > pairs[2 * p + 1]) continue;
    if (all.empty()) all.first = pairs[2 * p] - 1;
    all.count = pairs[2 * p + 1] - all.first;
  }
  return all;
}

// Writes the range's places of `order`: its leaves, negative, then each parent when its last child has had its turn.
template <class I>
void order_from_leaves(Range range, const I* super_parent, int64_t* children, I* order) {
  const auto parent_inside = [&](int64_t k) { return super_parent[k] <= range.end() ? super_parent[k] : 0; };
  std::fill_n(children + range.first, range.count, 0);
  int64_t filled = range.first;
  for (int64_t k = range.first; k < range.end(); ++k) {
    if (const I parent = parent_inside(k)) ++children[parent - 1];
    if (children[k] == 0) order[filled++] = -(k + 1);
  }
  for (int64_t place = range.first; place < range.end(); ++place)
    if (const I parent = parent_inside(std::abs(order[place]) - 1); parent && --children[parent - 1] == 0)
      order[filled++] = parent;
}

template <template <class, class> class Arguments, class I, class T>
I factor_by_tree(const Arguments<I, T>& a) {
  OZR_ROAD("solver.factor.tree");
  Factorization<I, T> job(a);
  const int64_t domains = *a.subtree_count, threads = *a.thread_count;
  const bool halved = domains > 1 && threads > 1;
  int64_t counters[2];
  run_team(halved ? threads / 2 * 2 : threads, [&](Team team) {
    typename Factorization<I, T>::Worker worker(job, team.rank);
    const auto work_on = [&](Range range, int group, bool leads) {
      if (leads) {
        order_from_leaves(range, a.super_parent, a.thread_update_rows + int64_t{team.rank} * *a.n, a.node_order);
        counters[group] = range.first;
      }
      team.barrier();
      for (int64_t place; take_position(group, place, counters), place < range.end();)
        worker.run(std::abs(a.node_order[place]) - 1);
    };
    if (!halved || team.size == 1) return work_on({0, job.factor.supernode_count}, 0, team.master());

    const int second = team.size / 2, group = team.rank >= second;
    const Range half =
        group ? merged(a.subtree_ranges, domains / 2, domains) : merged(a.subtree_ranges, 0, domains / 2);
    work_on(half, group, team.rank == group * second);
    team.barrier();
    work_on(merged(a.subtree_ranges, domains, domains + 1), 0, team.master());
  });
  return job.finish(a);
}

}  // namespace ozr::solver
