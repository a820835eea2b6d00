// The record drivers around a solve: the two permutations, and refinement.
#include "common/road.h"
#include "core/solver/record/services.h"
#include "solver/record/export.h"
#include "solver/record/permute.h"
#include "solver/record/refinement.h"

namespace ozr::solver::record {
namespace {

// Exports the two permutations around a solve and the refinement, which hands refine_by two
// callbacks: a product with the matrix and a solve on the same record.
template <class I, class T>
int refine(SolverData<I>& data) {
  OZR_ROAD("solver.record.refine");
  // The whole matrix as one block, rows 0 up to order.
  const RowBlock<I, T> all{{0, data.order}, data.ia.data(), data.ja.data(), data.factor->values.template as<T>()};
  // The result is 0 whatever the product does.
  const auto multiply = [&](const Columns<T>& x, T* y) {
    multiply_rows(data, all, x, y);
    return 0;
  };
  return refine_by<T>(data, multiply, [&] { return solving<I, T>(data); });
}

}  // namespace

#define EXPORT(b, I, R)                                           \
  OZR_EXPORT_RECORD(ozr_qbx_##b##qbx_fwd_perm_sol, gather, I, R)  \
  OZR_EXPORT_RECORD(ozr_qbx_##b##qbx_bwd_perm_sol, scatter, I, R) \
  OZR_EXPORT_RECORD(ozr_qbx_##b##qbx_refinement, refine, I, R)
OZR_FOR_SOLVER(EXPORT)

}  // namespace ozr::solver::record
