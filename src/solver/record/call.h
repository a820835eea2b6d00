// What the record says of the current call, in the words of the kernels.
#pragma once

#include "core/solver/data.h"
#include "core/solver/kernels/solve.h"

namespace ozr::solver::record {

// Out of core it has no values.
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
  return op_of_code(data.parameters[OZR_SOLVER_OPERATOR]);
}

template <class T, class I>
Columns<T> working_copy(const SolverData<I>& data) {
  return {data.record.solution_copy.template as<T>(), data.record.nrhs, data.order};
}

}  // namespace ozr::solver::record
