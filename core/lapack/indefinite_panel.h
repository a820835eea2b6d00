// One panel of the factorization A = L*D*L' or U*D*U' with diagonal pivoting, for symmetric and Hermitian matrices, on
// at most so many threads.
#pragma once

#include "common/builds.h"
#include "ozr/blas.h"

namespace ozr::lapack {

// The arguments of ?lasyf and ?lahef, and of their packed counterparts.
template <class T, bool hermitian>
OZR_API void factor_full_panel(int64_t threads, ozr_letter uplo, int64_t n, int64_t nb, int64_t* kb, T* a, int64_t lda,
                               int64_t* ipiv, T* w, int64_t ldw, int64_t* info);
template <class T, bool hermitian>
OZR_API void factor_packed_panel(int64_t threads, ozr_letter uplo, int64_t n, int64_t nb, int64_t* kb, T* ap,
                                 int64_t* ipiv, T* w, int64_t ldw, int64_t* info);

}  // namespace ozr::lapack
