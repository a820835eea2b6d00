// The solve drivers of the record engine, in place on the working copy. In core, threads share the tree for one right
// side and the columns for many. Out of core they share the columns and the reading, so one right side has one thread.
#include "core/solver/threaded/solve.h"

#include "common/road.h"
#include "common/work.h"
#include "solver/record/chunks.h"
#include "solver/record/export.h"
#include "solver/record/stages.h"

namespace ozr::solver::record {
namespace {

int error_unless(bool had_memory) { return had_memory ? OZR_SOLVER_SUCCESS : OZR_SOLVER_NO_MEMORY; }

bool meet(Range a, Range b) { return std::max(a.first, b.first) < std::min(a.end(), b.end()); }

template <class I, class T>
int sweep_in_chunks(const SolverData<I>& data, const SolveJob<I, T>& job, const Reach& reach, int64_t threads) {
  OZR_ROAD("solver.record.solve.chunks");
  const int64_t each = solve_work_size<T>(job.tallest, job.x.count);
  const WorkArray<T> work(threads * each);
  if (!work) return OZR_SOLVER_NO_MEMORY;
  const Chunks<I, T> chunks(data);
  std::atomic<bool> failed{false};

  run_team(threads, [&](Team team) {
    const Range own = even_cuts(job.x.count, team.size, team.rank);
    const Columns<T> x{job.x.x + own.first * job.x.ld, own.count, job.x.ld};
    const Sweep<T> sweep{job.method, job.op, work.data() + team.rank * each};
    const auto read = [&](Range chunk, bool with_u) {
      team.barrier();
      if (!failed && !chunks.read(team, chunk, with_u)) failed = true;
      team.barrier();
      return !failed;
    };
    const bool transposed = job.op != Op::plain;
    if (job.ascends())
      chunks.ascending({0, job.factor.supernode_count}, [&](Range chunk) {
        // Interchanges alone need no values.
        const bool needs_values = meet(chunk, reach.forward) || (job.method.has_d() && meet(chunk, reach.diagonal));
        if (!needs_values || read(chunk, transposed)) ascend(sweep, chunks.window(chunk), reach, chunk, x);
      });
    chunks.descending(reach.backward, [&](Range chunk) {
      if (read(chunk, !transposed)) descend(sweep, chunks.window(chunk), chunk, x);
    });
  });
  return failed ? OZR_SOLVER_FILE_ERROR : OZR_SOLVER_SUCCESS;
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
  if (!data.settings.out_of_core) return error_unless(sweep_one<I, T>(data, stages));
  return sweep_in_chunks(data, solve_job_of<T>(data, stages.steps), stages.reach(data.supernode_count), 1);
}

template <class I, class T>
int solve_many(SolverData<I>& data) {
  OZR_ROAD("solver.record.solve_nrhs");
  if (data.record.nrhs < 1) return OZR_SOLVER_SUCCESS;
  int64_t threads;
  ozr_qbx_qbx_get_omp_num_threads(&threads);
  threads = std::min(threads, data.record.nrhs);
  const Stages stages = stages_of(data);
  const SolveJob<I, T> job = solve_job_of<T>(data, stages.steps);
  if (data.settings.out_of_core) return sweep_in_chunks(data, job, stages.reach(data.supernode_count), threads);
  return error_unless(sweep_by_columns(job, stages.supernodes, stages.partial, threads));
}

}  // namespace

#define EXPORT(b, I, R)                                               \
  OZR_EXPORT_RECORD(ozr_qbx_##b##qbx_slv_omp_driver, solve_one, I, R) \
  OZR_EXPORT_RECORD(ozr_qbx_##b##qbx_slv_omp_driver_nrhs, solve_many, I, R)
OZR_FOR_SOLVER(EXPORT)

}  // namespace ozr::solver::record
