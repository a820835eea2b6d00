// What the stages around a Schur complement may have lost together.
#pragma once

#include "core/solver/attempt.h"

namespace ozr::solver {

// For the last stage, which has `solve` done. Corrects x, and calls it poor if it may still lose more than half of the
// digits that a whole solve leaves. `b` has the marked rows of the user's right sides, as far as they are known, else
// it is null.
template <class I, class T>
int try_stages(Attempt<I, T>& attempt, const SolveCall<T>& solve, const T* b);

}  // namespace ozr::solver
