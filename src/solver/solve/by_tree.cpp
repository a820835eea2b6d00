// One right side on many threads.
#include <memory>

#include "common/work.h"
#include "core/service/regions.h"
#include "core/solver/threaded.h"
#include "solver/solve/sweeper.h"

namespace ozr::solver {

template <class I, class T>
bool sweep_by_tree(const SolveJob<I, T>& job, const SolveTree<I>& tree, int64_t threads) {
  const int64_t domains = tree.table.domains, wanted = fitting_team(domains, threads);
  if (wanted <= 1) return sweep_by_columns(job, {0, std::min(job.factor.supernode_count, tree.end)}, 0, 1);
  const int64_t top = first_row_above_domains(job.factor, tree.table), rows_above = job.x.ld - top;
  const int64_t work_size = solve_work_size<T>(job.tallest, 1);
  const WorkArray<T> work(wanted * work_size), sums(top + wanted * rows_above);
  const WorkArray<Meeting> meetings(wanted);
  if (!work || !sums || !meetings) return false;
  std::uninitialized_default_construct_n(meetings.data(), wanted);
  const SweepSpace<T> space{work.data(), work_size, sums.data(), rows_above, meetings.data()};
  const core::WholeTeams same_sums;
  run_team(wanted, [&](Team team) {
    const int64_t working = fitting_team(domains, team.size);
    if (team.rank < working) Sweeper<I, T>(job, tree, space, team.rank, working).run();
  });
  return true;
}

#define INSTANTIATE(I, T) template bool sweep_by_tree(const SolveJob<I, T>&, const SolveTree<I>&, int64_t);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
