// Many right sides with a factor of the fused drivers: each thread takes its columns all the way, and meets no other.
#include "common/road.h"
#include "common/team.h"
#include "common/work.h"
#include "core/service/service.h"
#include "solver/fused/frame.h"

namespace ozr::solver::fused {
namespace {

template <class I, class T>
int solve_columns(SolverData<I>& data, const FusedArguments<I, T>& a) {
  const int64_t n = data.order, nrhs = data.fused.nrhs;
  if (nrhs < 1) return OZR_SOLVER_SUCCESS;
  if (!has_structure(data) || !data.factor->l_values) return OZR_SOLVER_NOT_READY;
  const int64_t threads = std::min({allowed_threads(), data.fused.most_threads, nrhs});
  const int64_t work_size = solve_work_size<T>(data.tallest, (nrhs + threads - 1) / threads);
  const WorkBlock<I, T> block(data, nrhs, false);
  const WorkArray<T> work(threads * work_size);
  if (!block || !work) return OZR_SOLVER_NO_MEMORY;

  const FusedMember system = fused_member<T>(data.settings.type, a.params, false, true);
  const SolveJob<I, T> job{data.template view<T>(), system.method(), system.op, steps_of(Stage::all), data.tallest, {}};
  const RowMaps<I, T> maps(data, system.kind == Kind::lu && system.op != Op::plain, job.steps);
  run_team(threads, [&](Team team) {
    T* const solution = block.vectors() + team.rank * n;
    // A team that is short takes its columns in several rounds, since the work space is for the whole one.
    for (int64_t share = team.rank; share < threads; share += team.size) {
      const Range own = even_cuts(nrhs, threads, share);
      T* const x = a.x + own.first * n;
      maps.gather(a.b + own.first * n, x, {0, n}, own.count);
      sweep_alone(job, {0, data.supernode_count}, 0, {x, own.count, n, nrhs}, work.data() + team.rank * work_size);
      for (int64_t c = 0; c < own.count; ++c) {
        maps.scatter(x + c * n, solution, {0, n}, 1);
        std::copy_n(solution, n, x + c * n);
      }
    }
  });
  return OZR_SOLVER_SUCCESS;
}

}  // namespace
}  // namespace ozr::solver::fused

namespace ozr::solver::threaded {

template <class I, class T>
void solve_many(const FusedArguments<I, T>& a) {
  OZR_ROAD("solver.fused.columns");
  const bool timed = *a.statistics == 1;
  const double start = timed ? ozr_serv_dsecnd() : 0;
  *a.error = fused::solve_columns(fused::record_of(a), a);
  if (timed && !*a.error)
    ozr_serv_printf_s("\n\nForward and Backward substitution time : %1.7f sec", ozr_serv_dsecnd() - start);
}

#define INSTANTIATE(I, T) template void solve_many(const FusedArguments<I, T>&);
OZR_FOR_FUSED(INSTANTIATE)

}  // namespace ozr::solver::threaded
