// ozr_blas_?syr2k: C := alpha*(A*B^T + B*A^T) + beta*C, or with A and B transposed, on one triangle of C.
// ozr_blas_?her2k: the same with conjugate transposes, conj(alpha) for the second product and a real beta.
#include "blas/rank_k/driver.h"
#include "core/blas/kernels.h"

namespace ozr::blas {
namespace {

// S is the type of beta.
template <Operation operation, class T, class S>
void rank_2k(ozr_letter uplo, ozr_letter trans, ozr_in n, ozr_in k, const T* alpha, const T* a, ozr_in lda, const T* b,
             ozr_in ldb, const S* beta, T* c, ozr_in ldc) {
  constexpr bool hermitian = operation == Operation::her2k_pass;
  const Factors letters = factors_with_itself<T, hermitian>(trans);
  const TriangleUpdate<T> update{operation, uplo, letters.a, letters.b, *n,       *k, *alpha,
                                 a,         *lda, b,         *ldb,      T(*beta), c,  *ldc};
  update_triangle_of_c(update, [&] {
    if constexpr (hermitian) kernel::her2k(uplo, trans, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
    else kernel::syr2k(uplo, trans, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
  });
}

}  // namespace
}  // namespace ozr::blas

#define EXPORT_AS(name, operation, T, S)                                                                              \
  extern "C" OZR_API void name(OZR_PARAMS(ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, const T*, ozr_in,         \
                                          const T*, ozr_in, const S*, T*, ozr_in)) {                                  \
    ozr::blas::rank_2k<ozr::blas::Operation::operation, T, S>(OZR_NAMES(                                              \
        ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, const T*, ozr_in, const T*, ozr_in, const S*, T*, ozr_in)); \
  }
#define EXPORT_SYR2K(p, T) EXPORT_AS(ozr_blas_##p##syr2k, syr2k_pass, T, T)
#define EXPORT_HER2K(p, T) EXPORT_AS(ozr_blas_##p##her2k, her2k_pass, T, ozr::real_t<T>)
OZR_FOR_ELEMENTS(EXPORT_SYR2K)
OZR_FOR_COMPLEX(EXPORT_HER2K)
