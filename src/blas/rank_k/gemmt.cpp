// ozr_blas_?gemmt: one triangle of C := alpha*op(A)*op(B) + beta*C.
#include "blas/rank_k/driver.h"
#include "core/blas/kernels.h"

namespace ozr::blas {
namespace {

template <class T>
void gemmt(ozr_letter uplo, ozr_letter transa, ozr_letter transb, ozr_in n, ozr_in k, const T* alpha, const T* a,
           ozr_in lda, const T* b, ozr_in ldb, const T* beta, T* c, ozr_in ldc) {
  // The values describe the update for the threaded bodies, while the callback keeps the caller's
  // own pointers. The serial kernel thus gets the call unchanged, also when the arguments are
  // unsound and it has to report them.
  update_triangle_of_c<T>({Operation::gemmt, uplo, transa, transb, *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc},
                          [&] { kernel::gemmt(uplo, transa, transb, n, k, alpha, a, lda, b, ldb, beta, c, ldc); });
}

}  // namespace
}  // namespace ozr::blas

#define EXPORT(p, T) OZR_EXPORT(void, ozr_blas_##p##gemmt, ozr::blas::gemmt<T>, OZR_GEMMT_TYPES(T))
OZR_FOR_ELEMENTS(EXPORT)
