#include "core/blas_guards/products.h"

#include <type_traits>

#include "common/builds.h"
#include "core/blas/kernels.h"
#include "ozr/blas.h"

constinit thread_local bool ozr::core::ThreadedProducts::wanted = false;

namespace {

// The published product of small matrices in single precision counts the elements of up to 16 columns of C in 32 bits.
template <class T>
bool too_far_apart(int64_t ldc) {
  return std::is_same_v<T, float> && ldc > INT32_MAX / 15;
}

}  // namespace

// Without the lengths of the letters, which Fortran adds and the published product doesn't read. Newer versions have
// ?laed3 in C: it passes none, and to pass them on would write over its data.
#define EXPORT(p, T)                                                                                                  \
  extern "C" void __real_##p##gemm_(ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, const T*, const T*, ozr_in,       \
                                    const T*, ozr_in, const T*, T*, ozr_in);                                          \
  extern "C" void __wrap_##p##gemm_(ozr_letter transa, ozr_letter transb, ozr_in m, ozr_in n, ozr_in k,               \
                                    const T* alpha, const T* a, ozr_in lda, const T* b, ozr_in ldb, const T* beta,    \
                                    T* c, ozr_in ldc) {                                                               \
    if (ozr::core::ThreadedProducts::wanted)                                                                          \
      ozr::entry::gemm(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);                                 \
    else if (too_far_apart<T>(*ldc)) ozr::kernel::gemm(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc); \
    else __real_##p##gemm_(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);                             \
  }
OZR_FOR_REAL(EXPORT)
