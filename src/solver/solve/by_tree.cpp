// All threads on the same right sides: each value of the factor is read once for many of them.
#include <memory>

#include "common/work.h"
#include "core/solver/threaded.h"
#include "solver/solve/sweeper.h"

namespace ozr::solver {

// Takes the right sides through the factor in batches, with a team that works along the domains of
// the tree. The work memory, meetings and sums are allocated once, before x is touched, and serve
// each batch.
template <class I, class T>
bool sweep_by_tree(const SolveJob<I, T>& job, const SolveTree<I>& tree, int64_t threads) {
  const int64_t domains = tree.table.domains, wanted = fitting_team(domains, threads);
  // One domain leaves nothing to divide among threads, so they share the right sides instead.
  if (domains == 1) return sweep_by_columns(job, {0, std::min(job.factor.supernode_count, tree.end)}, 0, threads);
  const int64_t most = std::min(job.x.count, columns_at_once), work_size = solve_work_size<T>(job.tallest, most);
  const WorkArray<T> work(wanted * work_size);
  const WorkArray<Meeting> meetings(wanted);
  const SweepSums<T> sums(job.factor, tree.table, most);
  if (!work || !sums || !meetings) return false;
  // Ten right sides at four a batch go as 4, 4 and 2.
  for (int64_t first = 0; first < job.x.count; first += most) {
    SolveJob<I, T> batch = job;
    batch.x = {job.x.x + first * job.x.ld, std::min(most, job.x.count - first), job.x.ld};
    // Done before the team starts, since its threads share these objects.
    std::uninitialized_default_construct_n(meetings.data(), wanted);
    const SweepSpace<T> space{work.data(), work_size, meetings.data(), &sums};
    run_team(wanted, [&](Team team) {
      // The team can be smaller than wanted, so the number is fitted again and surplus threads
      // skip the batch.
      const int64_t working = fitting_team(domains, team.size);
      if (team.rank < working) Sweeper<I, T>(batch, tree, space, team.rank, working).run();
    });
  }
  return true;
}

#define INSTANTIATE(I, T) template bool sweep_by_tree(const SolveJob<I, T>&, const SolveTree<I>&, int64_t);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
