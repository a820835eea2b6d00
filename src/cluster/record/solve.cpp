// The record kernel's solves, in place on the working copy, and the permutations around them.
#include "common/road.h"
#include "core/cluster/levels.h"
#include "core/cluster/threaded/record.h"
#include "ozr/cluster.h"
#include "solver/record/export.h"
#include "solver/record/permute.h"
#include "solver/record/stages.h"

namespace ozr::cluster::record {
namespace {

using solver::SolverData;
using solver::record::working_copy;

// Comes before the solves, which overwrite the working copy that this fills; scatter then reads
// the result from it. In every form but the first the right side is taken from the rank's `work`,
// by swapping the record's pointer for the length of the call. The broadcast gives each rank all
// columns, as the solve starts from a full copy everywhere.
template <class I, class T>
int gather(SolverData<I>& data) {
  OZR_ROAD("cluster.record.gather");
  void* const given = data.record.rhs;
  if (data.parameters[OZR_CLUSTER_FORM] > OZR_CLUSTER_ALL_ON_FIRST) data.record.rhs = data.on_rank->work;
  solver::record::gather<I, T>(data);
  data.record.rhs = given;
  data.on_rank->comm.broadcast(working_copy<T>(data).x, data.order * data.record.nrhs);
  return OZR_SOLVER_SUCCESS;
}

template <class I, class T>
int scatter(SolverData<I>& data) {
  OZR_ROAD("cluster.record.scatter");
  const I form = data.parameters[OZR_CLUSTER_FORM];
  // A reference to the record's own pointer, so that assigning to it redirects where the inner
  // scatter writes.
  void*& result = data.parameters[OZR_SOLVER_IN_PLACE] ? data.record.rhs : data.record.solution;
  void* const given = result;
  // Only this form wants x in pieces, so the whole x goes to `work` and the caller's array is not
  // written here. With OZR_CLUSTER_X_EVERYWHERE b came in ranges, yet x is whole and goes straight
  // to the caller.
  if (form == OZR_CLUSTER_ALL_IN_RANGES) result = data.on_rank->work;
  solver::record::scatter<I, T>(data);
  result = given;
  if (form == OZR_CLUSTER_X_EVERYWHERE)
    data.on_rank->comm.broadcast(static_cast<T*>(result), data.order * data.record.nrhs);
  return OZR_SOLVER_SUCCESS;
}

// Collective: all ranks must call it with the same count. The stages chosen in the parameters
// decide which of the forward, diagonal and backward passes run. The file object is made in any
// case, but the solve gets it only when the factor is out of core.
template <class I, class T>
int solve_columns(const SolverData<I>& data, int64_t count) {
  const Share<I, T> share = share_of<T>(data);
  const ShareFile<I, T> file(share, data.record.factor->file, data.settings.memory_bytes);
  const solver::Reach reach = solver::record::stages_of(data).reach(data.supernode_count);
  return LevelSolve<I, T>(share, data.method(), solver::record::operator_of(data),
                          {working_copy<T>(data).x, count, data.order}, data.settings.out_of_core ? &file : nullptr)
      .solve(data.on_rank->comm, {reach.forward, reach.diagonal, reach.backward});
}

template <class I, class T>
int solve_one(SolverData<I>& data) {
  OZR_ROAD("cluster.solve.record");
  return solve_columns<I, T>(data, 1);
}

// Without columns it succeeds and leaves the working copy alone; solve_one takes one column
// whatever `nrhs` says.
template <class I, class T>
int solve_many(SolverData<I>& data) {
  OZR_ROAD("cluster.solve.record_nrhs");
  return data.record.nrhs < 1 ? OZR_SOLVER_SUCCESS : solve_columns<I, T>(data, data.record.nrhs);
}

}  // namespace

#define EXPORT(b, I, R)                                                  \
  OZR_EXPORT_RECORD(ozr_cqbx_##b##fwd_perm_sol, gather, I, R)            \
  OZR_EXPORT_RECORD(ozr_cqbx_##b##slv_omp_driver, solve_one, I, R)       \
  OZR_EXPORT_RECORD(ozr_cqbx_##b##slv_omp_driver_nrhs, solve_many, I, R) \
  OZR_EXPORT_RECORD(ozr_cqbx_##b##bwd_perm_sol, scatter, I, R)
OZR_FOR_SOLVER(EXPORT)

}  // namespace ozr::cluster::record
