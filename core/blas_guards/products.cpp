#include "core/blas_guards/products.h"

#include <utility>

#include "common/builds.h"
#include "ozr/blas.h"

constinit thread_local bool ozr::core::ThreadedProducts::wanted = false;

// The entry may end in the published product itself.
#define EXPORT(p, T)                                                                                               \
  extern "C" void __real_##p##gemm_(ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, const T*, const T*, ozr_in,    \
                                    const T*, ozr_in, const T*, T*, ozr_in, size_t, size_t);                       \
  extern "C" void __wrap_##p##gemm_(ozr_letter transa, ozr_letter transb, ozr_in m, ozr_in n, ozr_in k,            \
                                    const T* alpha, const T* a, ozr_in lda, const T* b, ozr_in ldb, const T* beta, \
                                    T* c, ozr_in ldc, size_t, size_t) {                                            \
    bool& wanted = ozr::core::ThreadedProducts::wanted;                                                            \
    if (!std::exchange(wanted, false))                                                                             \
      return __real_##p##gemm_(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc, 1, 1);                \
    ozr::entry::gemm(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);                                \
    wanted = true;                                                                                                 \
  }
OZR_FOR_REAL(EXPORT)
