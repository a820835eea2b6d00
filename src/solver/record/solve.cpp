// The solve drivers of the record engines, in place on the working copy.
#include "core/solver/threaded/solve.h"

#include "common/caches.h"
#include "common/road.h"
#include "common/work.h"
#include "core/service/regions.h"
#include "solver/record/export.h"
#include "solver/record/stages.h"

namespace ozr::solver::record {
namespace {

template <class I, class T>
int solve_from_file(SolverData<I>& data, const Stages& stages, int64_t threads) {
  // Windows that stay in the cache between their reading and their use.
  constexpr int64_t two_windows = 2 * cached_bytes / int64_t{sizeof(T)};
  PanelBuffers<I, T> buffers;
  if (!buffers.take(data, std::min(two_windows, 2 * data.l_size()))) return OZR_SOLVER_NO_MEMORY;
  const PanelStore<I, T> store(*data.record.factor, data.method(), data.layout());
  return sweep_from_file(solve_job_of<T>(data, stages.steps), stages.reach(data.supernode_count),
                         {store, buffers.room(), buffers.size, data.record.carries_right_side}, threads);
}

// Marked rows are one dense block, of which threads can only share the right sides. A sweep through the rest goes by
// the tree.
template <class I, class T>
bool solve_in_core(const SolverData<I>& data, const Stages& stages, int64_t threads) {
  const int64_t count = data.supernode_count;
  const auto by_tree = [&](Steps steps, int64_t end) {
    return sweep_by_tree(solve_job_of<T>(data, steps), SolveTree<I>{.table = data.tree(), .end = end}, threads);
  };
  if (stages.supernodes.first == 0) return by_tree(stages.steps, stages.supernodes.end());

  Steps on_marked = stages.steps;
  const bool all_up = stages.partial == OZR_SOLVER_MARKED_X && std::exchange(on_marked.forward, false);
  const bool all_down = stages.partial == OZR_SOLVER_MARKED_B && std::exchange(on_marked.backward, false);
  return (!all_up || by_tree({.forward = true}, count)) &&
         sweep_by_columns(solve_job_of<T>(data, on_marked), stages.supernodes, 0, threads) &&
         (!all_down || by_tree({.backward = true}, count));
}

template <class I, class T>
int solve_on(SolverData<I>& data, int64_t threads) {
  const Stages stages = stages_of(data);
  if (data.settings.out_of_core) return solve_from_file<I, T>(data, stages, data.nthreads);
  const int64_t nrhs = std::max<int64_t>(data.record.nrhs, 1), domains = data.tree().domains;
  const auto right_sides = static_cast<double>(nrhs);
  // In microseconds, as measured.
  const double sums = right_sides * static_cast<double>(data.l_size()) / (nrhs == 1 || is_complex<T> ? 1000 : 2500),
               visits = 0.06 * static_cast<double>(data.supernode_count),
               moves = right_sides * static_cast<double>(data.order) / 1400;  // of x, from one cache to another
  // Threads that share the right sides visit all supernodes each.
  const double late = 20 + moves + (domains > 1 ? 0 : visits);
  threads = core::useful_threads(std::min(threads, domains > 1 ? domains : nrhs), sums + visits,
                                 {.late = late, .regions = 3});
  return solve_in_core<I, T>(data, stages, threads) ? OZR_SOLVER_SUCCESS : OZR_SOLVER_NO_MEMORY;
}

template <class I, class T>
int solve_one(SolverData<I>& data) {
  OZR_ROAD("solver.record.solve");
  return solve_on<I, T>(data, data.nthreads);
}

template <class I, class T>
int solve_many(SolverData<I>& data) {
  OZR_ROAD("solver.record.solve_nrhs");
  if (data.record.nrhs < 1) return OZR_SOLVER_SUCCESS;
  int64_t threads;
  ozr_qbx_qbx_get_omp_num_threads(&threads);
  return solve_on<I, T>(data, threads);
}

}  // namespace

#define EXPORT(b, I, R)                                               \
  OZR_EXPORT_RECORD(ozr_qbx_##b##qbx_slv_omp_driver, solve_one, I, R) \
  OZR_EXPORT_RECORD(ozr_qbx_##b##qbx_slv_omp_driver_nrhs, solve_many, I, R)
OZR_FOR_SOLVER(EXPORT)

}  // namespace ozr::solver::record
