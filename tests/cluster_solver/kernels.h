// The one table of the cluster's kernels, and a solver on all ranks.
#pragma once

#include "core/solver/engines/table.h"
#include "support/ranks.h"
#include "support/run.h"
#include "support/solver.h"

namespace ozr::test {

struct KernelCase {
  int engine;
  unsigned offers;                 // of solver::offer
  std::vector<const char*> roads;  // taken on every rank by an analysis, a factorization and a solve
};

// clang-format off
inline const KernelCase kernel_cases[] = {
    {OZR_CLUSTER_ENGINE_BLOCK, solver::offer::bsr | solver::offer::vbsr, {"cluster.factor.block", "cluster.solve.block"}},
    {OZR_CLUSTER_ENGINE_RECORD, solver::offer::vbsr | solver::offer::partial | solver::offer::schur | solver::offer::out_of_core,
     {"cluster.ordering.graph", "cluster.ordering.dissect",
      "cluster.record.tree", "cluster.record.counts", "cluster.record.lists", "cluster.record.update_counts",
      "cluster.record.update_lists", "cluster.record.pattern", "cluster.record.map", "cluster.record.values",
      "cluster.factor.record", "cluster.record.gather", "cluster.solve.record", "cluster.solve.record_nrhs",
      "cluster.record.scatter"}},
};
// clang-format on

// With refinement off, unless `more` says otherwise: it would hide a wrong factor.
template <class I, class T>
struct ClusterSolver : DirectSolver<I, T> {
  ClusterSolver(const SparseSystem<T>& a, const KernelCase& kernel, SolverParams more = {})
      : DirectSolver<I, T>(
            a, (more.insert(more.begin(), {{OZR_SOLVER_ENGINE, kernel.engine}, {OZR_SOLVER_REFINEMENT, -1}}), more)) {
    this->comm = world_handle();
  }
  // In units of the precision; x is on rank 0.
  double error_of(const SparseSystem<T>& a) const {
    return world().root() ? a.backward_error(this->b, this->x, this->params[OZR_SOLVER_OPERATOR]) : 0;
  }
};

// body(kernel, type) for the kernels that offer all of `wanted`.
template <class T, class Body>
void for_kernels_and_types(Body body, unsigned wanted = 0) {
  for (const KernelCase& kernel : kernel_cases)
    for (const int type : solver_types<T>()) {
      SCOPED_TRACE(::testing::Message() << "rank " << world().rank() << ", engine " << kernel.engine << ", type "
                                        << type);
      if ((kernel.offers & wanted) == wanted) body(kernel, type);
    }
}

inline constexpr double rounding = 100;

}  // namespace ozr::test
