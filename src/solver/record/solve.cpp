// The solve drivers of the record engines, in place on the working copy. In core, threads share the tree for one right
// side and the columns for many.
#include "core/solver/threaded/solve.h"

#include "common/road.h"
#include "common/work.h"
#include "solver/record/export.h"
#include "solver/record/stages.h"

namespace ozr::solver::record {
namespace {

int error_unless(bool had_memory) { return had_memory ? OZR_SOLVER_SUCCESS : OZR_SOLVER_NO_MEMORY; }

template <class I, class T>
int solve_from_file(SolverData<I>& data, const Stages& stages, int64_t threads) {
  // Windows that stay in the cache between their reading and their use.
  constexpr int64_t two_windows = (8 << 20) / sizeof(T);
  PanelBuffers<I, T> buffers;
  if (!buffers.take(data, std::min(two_windows, 2 * data.l_size()))) return OZR_SOLVER_NO_MEMORY;
  const PanelStore<I, T> store(*data.record.factor, data.method(), data.layout());
  return sweep_from_file(solve_job_of<T>(data, stages.steps), stages.reach(data.supernode_count),
                         {store, buffers.room(), buffers.size, data.record.carries_right_side}, threads);
}

// Marked rows are one dense block, which the calling thread takes. A sweep through the rest goes by the tree.
template <class I, class T>
bool sweep_one(const SolverData<I>& data, const Stages& stages) {
  const int64_t count = data.supernode_count;
  const int64_t threads = data.order < threaded::least_order_for_solve_threads ? 1 : data.nthreads;
  const auto by_tree = [&](Steps steps, int64_t end) {
    return sweep_by_tree(solve_job_of<T>(data, steps), SolveTree<I>{.table = data.tree(), .end = end}, threads);
  };
  if (stages.supernodes.first == 0) return by_tree(stages.steps, stages.supernodes.end());

  Steps on_marked = stages.steps;
  const bool all_up = stages.partial == OZR_SOLVER_MARKED_X && std::exchange(on_marked.forward, false);
  const bool all_down = stages.partial == OZR_SOLVER_MARKED_B && std::exchange(on_marked.backward, false);
  return (!all_up || by_tree({.forward = true}, count)) &&
         sweep_by_columns(solve_job_of<T>(data, on_marked), stages.supernodes, 0, 1) &&
         (!all_down || by_tree({.backward = true}, count));
}

template <class I, class T>
int solve_one(SolverData<I>& data) {
  OZR_ROAD("solver.record.solve");
  const Stages stages = stages_of(data);
  return data.settings.out_of_core ? solve_from_file<I, T>(data, stages, data.nthreads)
                                   : error_unless(sweep_one<I, T>(data, stages));
}

template <class I, class T>
int solve_many(SolverData<I>& data) {
  OZR_ROAD("solver.record.solve_nrhs");
  if (data.record.nrhs < 1) return OZR_SOLVER_SUCCESS;
  const Stages stages = stages_of(data);
  if (data.settings.out_of_core) return solve_from_file<I, T>(data, stages, data.nthreads);
  int64_t threads;
  ozr_qbx_qbx_get_omp_num_threads(&threads);
  return error_unless(sweep_by_columns(solve_job_of<T>(data, stages.steps), stages.supernodes, stages.partial,
                                       std::min(threads, data.record.nrhs)));
}

}  // namespace

#define EXPORT(b, I, R)                                               \
  OZR_EXPORT_RECORD(ozr_qbx_##b##qbx_slv_omp_driver, solve_one, I, R) \
  OZR_EXPORT_RECORD(ozr_qbx_##b##qbx_slv_omp_driver_nrhs, solve_many, I, R)
OZR_FOR_SOLVER(EXPORT)

}  // namespace ozr::solver::record
