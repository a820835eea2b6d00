// What the record says of the current call, in the words of the kernels.
#pragma once

#include "core/solver/data.h"
#include "core/solver/kernels/solve.h"

namespace ozr::solver::record {

// Out of core its values are not to be read: see chunks.h.
template <class T, class I>
FactorView<I, T> factor_of(const SolverData<I>& data) {
  FactorView<I, T> factor = data.template view<T>();
  const RecordFactor& own = *data.record.factor;
  factor.inverse_blocks = own.inverse_blocks.as<T>();
  factor.inverse_block_start = own.inverse_block_start.data();
  return factor;
}

template <class I>
Op operator_of(const SolverData<I>& data) {
  const I code = data.parameters[OZR_SOLVER_OPERATOR];
  return code == OZR_SOLVER_PLAIN                  ? Op::plain
         : code == OZR_SOLVER_CONJUGATE_TRANSPOSED ? Op::conjugate_transposed
                                                   : Op::transposed;
}

template <class T, class I>
Columns<T> working_copy(const SolverData<I>& data) {
  return {data.record.solution_copy.template as<T>(), data.record.nrhs, data.order};
}

// Where the Schur complement begins; supernode_count without one, or with an empty one.
template <class I>
int64_t first_schur_supernode(const SolverData<I>& data) {
  return data.settings.schur ? data.first_marked_supernode() : data.supernode_count;
}

}  // namespace ozr::solver::record
