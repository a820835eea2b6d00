// What the core does for the record drivers.
#pragma once

#include "core/solver/data.h"

namespace ozr::solver {

// Solves for `record.rhs` into `record.solution`, by the drivers. Gives an ozr_solver_error.
template <class I, class T>
OZR_API int solving(SolverData<I>& data);

// Writes the inverses of the triangles of a factored diagonal block, each in the place of its triangle, to a square of
// the panel's width. Real types only.
template <class I, class T>
OZR_API void invert_block(Method method, const Panel<I, T>& panel, T* inverse);

}  // namespace ozr::solver
