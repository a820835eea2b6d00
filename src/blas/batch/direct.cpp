// Entries for callers who know that threads don't pay: the direct ones never ask for any, the others only beyond the
// sizes for which there is a small kernel.
#include <algorithm>

#include "common/builds.h"
#include "core/blas/kernels.h"
#include "core/blas/small_multiply.h"

namespace ozr::blas {
namespace {

template <class T>
bool is_small(int64_t m, int64_t n, int64_t k) {
  // For doubles these are 4096 elements and 131072 products: 50 by 50 by 50 makes 125000 and is
  // small, 51 cubed makes 132651 and isn't.
  constexpr int64_t most_elements = 32768 / sizeof(T), most_products = 1048576 / sizeof(T);
  // Complex products with a single row or column in C count as small only up to 32 in both n and
  // k.
  if (is_complex<T> && (m == 1 || n == 1) && (n > 32 || k > 32)) return false;
  // max(n, k) * m is the size of the larger of C and op(A); op(B) is limited only through the
  // products.
  return std::max(n, k) * m <= most_elements && m * n * k <= most_products;
}

template <class T>
void gemm_direct_jit(ozr_letter transa, ozr_letter transb, ozr_in m, ozr_in n, ozr_in k, const T* alpha, const T* a,
                     ozr_in lda, const T* b, ozr_in ldb, const T* beta, T* c, ozr_in ldc) {
  if (is_small<T>(*m, *n, *k)) kernel::gemm_jit(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
  else entry::gemm(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
}

}  // namespace

// The plain direct entries lead straight to the kernels; gemm_direct_jit alone looks at the sizes
// first.
#define EXPORT(p, T)                                                                                                \
  OZR_EXPORT(void, ozr_blas_##p##gemm_direct, kernel::gemm, OZR_GEMM_TYPES(T))                                      \
  OZR_EXPORT(void, ozr_blas_##p##syrk_direct, kernel::syrk, ozr_letter, ozr_letter, ozr_in, ozr_in, const T*,       \
             const T*, ozr_in, const T*, T*, ozr_in)                                                                \
  OZR_EXPORT(void, ozr_blas_##p##trsm_direct, kernel::trsm, ozr_letter, ozr_letter, ozr_letter, ozr_letter, ozr_in, \
             ozr_in, const T*, const T*, ozr_in, T*, ozr_in)                                                        \
  OZR_EXPORT(void, ozr_blas_ozr_##p##gemm_direct_jit, gemm_direct_jit<T>, OZR_GEMM_TYPES(T))
// Kept apart since it is exported for the complex types alone.
#define EXPORT_3M(p, T) OZR_EXPORT(void, ozr_blas_##p##gemm3m_direct, kernel::gemm3m, OZR_GEMM_TYPES(T))
OZR_FOR_ELEMENTS(EXPORT)
OZR_FOR_COMPLEX(EXPORT_3M)

}  // namespace ozr::blas
