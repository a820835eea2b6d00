// The serial product of general matrices. Large ones run on our own engine, which uses the widest vectors there are;
// small and thin ones are quicker in the published BLAS, which also reports wrong arguments.
#include "core/blas/engine/products.h"
#include "core/blas/kernels.h"
#include "core/common/published.h"

#define DECLARE(name, op, ret, ...) extern "C" ret name##_(...);
OZR_BLAS_GEMM(DECLARE)

namespace {

using namespace ozr;

template <class T> struct Published;
#define PUBLISHED(p, T) template <> struct Published<T> { static constexpr auto gemm = p##gemm_; };
OZR_FOR_ELEMENTS(PUBLISHED)

template <class T>
void gemm(ozr_letter transa, ozr_letter transb, ozr_in m, ozr_in n, ozr_in k, const T* alpha, const T* a, ozr_in lda,
          const T* b, ozr_in ldb, const T* beta, T* c, ozr_in ldc) {
  constexpr int64_t thin = 32, small = std::is_same_v<T, float> ? 100 : 64;  // measured
  const blas::blas_matrix left = blas::blas_initialize_matrix<T>(nullptr, nullptr, transa, *m, *k, a, *lda);
  const blas::blas_matrix right = blas::blas_initialize_matrix<T>(nullptr, nullptr, transb, *k, *n, b, *ldb);
  const bool valid = left.flags && right.flags && *lda >= (left.is_transposed() ? *k : *m) &&
                     *ldb >= (right.is_transposed() ? *n : *k) && *ldc >= *m;
  if (!valid || std::min({*m, *n, *k}) < thin || *m * *n * *k < small * small * small || *alpha == T(0))
    return core::call_published(Published<T>::gemm, transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
  core::multiply(*m, *n, *k, core::General<T>{core::Lines<T>::of_a(left), true, *alpha},
                 core::General<T>{core::Lines<T>::of_b(right), false, T(1)}, *beta, core::Target<T>{c, *ldc});
}

}  // namespace

#define EXPORT_AS(name, T)                                                                                      \
  OZR_EXPORT(void, name, gemm<T>, ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, const T*, const T*, ozr_in,   \
             const T*, ozr_in, const T*, T*, ozr_in)
#define EXPORT(p, T) EXPORT_AS(ozr_blas_x##p##gemm, T) EXPORT_AS(ozr_blas_##p##gemm, T)
OZR_FOR_ELEMENTS(EXPORT)
