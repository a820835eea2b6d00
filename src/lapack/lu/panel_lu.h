// LU factorization with partial pivoting of one tall panel by all members of a crew.
#pragma once

#include "core/lapack/kernels.h"
#include "lapack/teams/crew.h"

namespace ozr::lapack {

// The pivots count from 1 at the panel's first row. Gives the first column whose pivot is exactly zero, or 0.
template <class T>
int64_t panel_lu(const Crew& crew, int64_t m, int64_t n, T* a, int64_t lda, int64_t* pivots) {
  int64_t zero = 0;
  if (crew.leads()) kernel::getrf(&m, &n, a, &lda, pivots, &zero);
  crew.barrier();
  return zero;
}

}  // namespace ozr::lapack
