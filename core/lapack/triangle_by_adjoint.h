// A triangle times its adjoint, as ?lauum does it, but by halves: most of it is products. `Steps` says who does them,
// the serial kernels or the threaded entries.
#pragma once

#include "common/builds.h"

namespace ozr::core {

// A := U*U^H or L^H*L, within the triangle.
template <class Steps, class T>
void multiply_by_adjoint(bool upper, int64_t n, T* a, int64_t lda) {
  const char* const uplo = upper ? "U" : "L";
  if (n <= Steps::small) return Steps::whole(uplo, n, a, lda);
  const int64_t half = n / 2, rest = n - half;
  T* const corner = a + half * (lda + 1);
  T* const beside = a + half * (upper ? lda : 1);
  const real_t<T> one = 1;
  const T factor = 1;
  multiply_by_adjoint<Steps>(upper, half, a, lda);
  Steps::rank_k(uplo, upper ? "N" : "C", &half, &rest, &one, beside, &lda, &one, a, &lda);
  Steps::trmm(upper ? "R" : "L", uplo, "C", "N", upper ? &half : &rest, upper ? &rest : &half, &factor, corner, &lda,
              beside, &lda);
  multiply_by_adjoint<Steps>(upper, rest, corner, lda);
}

}  // namespace ozr::core
