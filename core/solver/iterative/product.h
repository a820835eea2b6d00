// Products with B that have the same bits on any number of threads: each row is summed by itself, also where B is a
// triangle or is transposed. The sparse BLAS would add up what each thread has.
#pragma once

#include "core/solver/data.h"

namespace ozr::solver {

// y := op(B) x with these values.
template <class I, class T>
OZR_API void multiply_by_b(SolverData<I>& data, const T* values, Op op, const T* x, T* y);

}  // namespace ozr::solver
