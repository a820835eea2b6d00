// The factorization in two levels.
#include "solver/factor/by_tree.h"

#include "core/solver/threaded.h"

namespace ozr::solver {
namespace {

// Two halves of a team first factor the supernodes of their own domains, then the whole team those
// above. For each range one thread writes the order and sets the group's counter, and after a
// barrier the group draws places from it until the range ends. The tree's work arrays and the two
// counters are shared, so the barriers keep one round from overwriting what another still reads.
void take_position(int32_t group, int64_t& position, int64_t* counters) {
  ozr_qbx_lp64_get_jpanel(group + 1, &position, counters);
}

// One range for a run of pairs of a tree table.
template <class I>
Range merged(const I* pairs, int64_t first, int64_t end) {
  // Pairs count from 1 and include their end; one whose first exceeds its last is empty. So (1,3),
  // (5,4), (4,7) give first 0 and count 7.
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
void order_from_leaves(Range range, const TreeSchedule<I>& tree) {
  int64_t* const children = tree.children;
  const auto parent_inside = [&](int64_t k) { return tree.super_parent[k] <= range.end() ? tree.super_parent[k] : 0; };
  std::fill_n(children + range.first, range.count, 0);
  int64_t filled = range.first;
  // Children have lower numbers than their parent, so children[k] is final once the loop gets to
  // k.
  for (int64_t k = range.first; k < range.end(); ++k) {
    if (const I parent = parent_inside(k)) ++children[parent - 1];
    if (children[k] == 0) tree.order[filled++] = -(k + 1);
  }
  // The loop reads the places it is still filling. With 1 and 2 below 3, the order starts as -1,
  // -2, and the turn of -2 brings children[2] to 0 and appends 3.
  for (int64_t place = range.first; place < range.end(); ++place)
    if (const I parent = parent_inside(std::abs(tree.order[place]) - 1); parent && --children[parent - 1] == 0)
      tree.order[filled++] = parent;
}

}  // namespace

template <class I, class T>
void factor_by_tree(Factorization<I, T>& job, const TreeSchedule<I>& tree, int64_t threads) {
  OZR_ROAD("solver.factor.tree");
  const bool halved = tree.domains > 1 && threads > 1;
  int64_t counters[2];
  run_team(halved ? threads / 2 * 2 : threads, [&](Team team) {
    typename Factorization<I, T>::Worker worker(job, team.rank);
    const auto work_on = [&](Range range, int group, bool leads) {
      if (leads) {
        order_from_leaves(range, tree);
        counters[group] = range.first;
      }
      team.barrier();
      for (int64_t place; take_position(group, place, counters), place < range.end();)
        worker.run(std::abs(tree.order[place]) - 1);
    };
    // A team of one can't be split: second would be 0, and the first half would have no thread.
    if (!halved || team.size == 1) return work_on({0, job.factor.supernode_count}, 0, team.master());

    const int second = team.size / 2, group = team.rank >= second;
    const Range half =
        group ? merged(tree.pairs, tree.domains / 2, tree.domains) : merged(tree.pairs, 0, tree.domains / 2);
    work_on(half, group, team.rank == group * second);
    // The next round sets counters[0] again, from which the first group may still be drawing.
    team.barrier();
    work_on(merged(tree.pairs, tree.domains, tree.domains + 1), 0, team.master());
  });
}

#define INSTANTIATE(I, T) template void factor_by_tree(Factorization<I, T>&, const TreeSchedule<I>&, int64_t);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
