// One triangle of a general matrix product, which the published BLAS lacks.
#include "core/blas/engine/engine.h"
#include "core/blas/engine/products.h"
#include "core/blas/kernels.h"
#include "core/service/service.h"

namespace ozr::core {
namespace {

template <class T>
bool reports_wrong_argument(const char* uplo, const char* transa, const char* transb, int64_t n, int64_t k, int64_t lda,
                            int64_t ldb, int64_t ldc) {
  // The places are those of an n x n multiply, but uplo comes first and there is no m.
  int64_t wrong = blas::wrong_gemm_argument(transa, transb, n, n, k, lda, ldb, ldc);
  if (wrong > 0 && wrong < 4) ++wrong;
  if (blas::option_code(uplo, "UL", -1) < 0) wrong = 1;
  const char name[] = {static_cast<char>(letter<T> - 'a' + 'A'), 'G', 'E', 'M', 'M', 'T'};
  if (wrong) ozr_serv_xerbla(name, &wrong, sizeof name);
  return wrong != 0;
}

template <class T>
void gemmt(ozr_letter uplo, ozr_letter transa, ozr_letter transb, ozr_in n, ozr_in k, const T* alpha, const T* a,
           ozr_in lda, const T* b, ozr_in ldb, const T* beta, T* c, ozr_in ldc) {
  if (reports_wrong_argument<T>(uplo, transa, transb, *n, *k, *lda, *ldb, *ldc)) return;
  const auto rows = blas::blas_initialize_matrix(nullptr, nullptr, transa, *n, *k, a, *lda);
  const auto columns = blas::blas_initialize_matrix(nullptr, nullptr, transb, *k, *n, b, *ldb);
  const Triangle part{blas::option_code(uplo, "UL", -1) == blas::uplo_lower, 0, false};
  multiply(*n, *n, *k, *alpha, General<T>{Lines<T>::of_a(rows), true}, General<T>{Lines<T>::of_b(columns), false},
           *beta, Target<T>{c, *ldc, &part});
}

}  // namespace
}  // namespace ozr::core

#define EXPORT_AS(name, T) OZR_EXPORT(void, name, ozr::core::gemmt<T>, OZR_GEMMT_TYPES(T))
#define EXPORT(p, T) EXPORT_AS(ozr_blas_x##p##gemmt, T) EXPORT_AS(ozr_blas_##p##gemmt, T)
OZR_FOR_ELEMENTS(EXPORT)
