// The two halves of the engines OZR_SOLVER_ENGINE_LIST and OZR_SOLVER_ENGINE_TREE; `settings.engine` says which.
#pragma once

#include "core/solver/engines/engine.h"

namespace ozr::solver {

template <class I, class T>
int factor_in_core(SolverData<I>& data, const Exports<I, T>& exports);

template <class I, class T>
int solve_in_core(SolverData<I>& data, const SolveCall<T>& call);

}  // namespace ozr::solver
