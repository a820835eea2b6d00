// ozr_blas_?syrk: C := alpha*A*A^T + beta*C or alpha*A^T*A + beta*C, on one triangle of C.
// ozr_blas_?herk: the same with the conjugate transpose, and real alpha and beta.
#include "blas/rank_k/driver.h"
#include "core/blas/kernels.h"

namespace ozr::blas {
namespace {

// S is the type of alpha and beta.
template <Operation operation, class T, class S>
void rank_k(ozr_letter uplo, ozr_letter trans, ozr_in n, ozr_in k, const S* alpha, const T* a, ozr_in lda,
            const S* beta, T* c, ozr_in ldc) {
  constexpr bool hermitian = operation == Operation::herk;
  const Factors letters = factors_with_itself<T, hermitian>(trans);
  update_triangle_of_c<T>(
      {operation, uplo, letters.a, letters.b, *n, *k, T(*alpha), a, *lda, a, *lda, T(*beta), c, *ldc}, [&] {
        if constexpr (hermitian) kernel::herk(uplo, trans, n, k, alpha, a, lda, beta, c, ldc);
        else kernel::syrk(uplo, trans, n, k, alpha, a, lda, beta, c, ldc);
      });
}

}  // namespace
}  // namespace ozr::blas

#define EXPORT_AS(name, operation, T, S)                                                                      \
  extern "C" OZR_API void name(                                                                               \
      OZR_PARAMS(ozr_letter, ozr_letter, ozr_in, ozr_in, const S*, const T*, ozr_in, const S*, T*, ozr_in)) { \
    ozr::blas::rank_k<ozr::blas::Operation::operation, T, S>(                                                 \
        OZR_NAMES(ozr_letter, ozr_letter, ozr_in, ozr_in, const S*, const T*, ozr_in, const S*, T*, ozr_in)); \
  }
#define EXPORT_SYRK(p, T) EXPORT_AS(ozr_blas_##p##syrk, syrk, T, T)
#define EXPORT_HERK(p, T) EXPORT_AS(ozr_blas_##p##herk, herk, T, ozr::real_t<T>)
OZR_FOR_ELEMENTS(EXPORT_SYRK)
OZR_FOR_COMPLEX(EXPORT_HERK)
