// The frame of a factorization out of core, and its serial road.
#include "solver/out_of_core/by_branches.h"

namespace ozr::solver::out_of_core {
namespace {

// Holds one panel and the tail of one source.
template <class I, class T>
void factor_serially(Factorization<I, T>& shared) {
  const FactorJob<I, T>& job = shared.job;
  // The first panel_limit entries of the buffer hold the supernode being factored. Sources are
  // read behind them, so that reading one leaves that panel intact.
  const Room<T> for_sources = job.buffer + job.control->panel_limit;
  Steps<I, T> steps(shared, 0);
  // The ascending order matters: a source must be factored and in the file before a later
  // supernode reads its tail.
  for (int64_t k = 0; k < job.factor.supernode_count && !shared.error(); ++k) {
    steps.visit(k, shared.panel(k, job.buffer));
    steps.take_updates(job.updates.entries(k), [&](int64_t source, int64_t tail) {
      const Panel<I, T> cut = shared.store().cut_to_tail(shared.panel(source, for_sources), tail);
      steps.read_tail(source, cut);
      return cut;
    });
    // The panel must be written before the next round reuses the buffer, and a failed step writes
    // nothing.
    if (steps.factor()) steps.write({k, 1}, job.buffer);
  }
}

}  // namespace

template <class I, class T>
int64_t factor(const FactorJob<I, T>& job, PivotCounts& counts) {
  const int64_t mode = job.control->mode;
  // An unknown mode returns 0 and leaves counts and job.state untouched.
  if (mode != threaded::serial && mode != threaded::by_branches && mode != threaded::by_branches_too) return 0;
  if (job.x) OZR_ROAD("solver.out_of_core.fused_forward");
  Factorization<I, T> shared(job);
  std::fill_n(job.state, job.factor.supernode_count, untouched);
  // If this first report asks to stop, the chosen road is still entered, but it finds the error
  // set and factors no supernode.
  if (shared.progress.report()) shared.fail(threaded::stopped_at_either_end);
  if (mode == threaded::serial) {
    OZR_ROAD("solver.out_of_core.serial");
    factor_serially(shared);
  } else {
    OZR_ROAD("solver.out_of_core.branches");
    ByBranches<I, T>(shared).run();
    shared.progress.add(1);
    if (!shared.error() && shared.progress.report()) shared.fail(threaded::stopped_at_either_end);
  }
  shared.progress.finish(!shared.error());
  counts = shared.counts;
  return shared.error();
}

#define INSTANTIATE(I, T) template int64_t factor(const FactorJob<I, T>&, PivotCounts&);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver::out_of_core
