// y += alpha * x for complex vectors. The published routine takes twice as long as this loop where elements don't lie
// side by side, but begins sooner. It reads parts of x after it has stored those of y, so x may not be y itself there.
#include "common/builds.h"
#include "common/splits.h"
#include "core/blas/kernels.h"

namespace {

constexpr int64_t worth_wide_vectors = 16;

template <class T>
OZR_HOT void strided_axpy(int64_t n, T alpha, const T* x, int64_t incx, T* y, int64_t incy) {
  for (int64_t i = 0; i < n; ++i) y[i * incy] += alpha * x[i * incx];
}

}  // namespace

#define EXPORT(p, T)                                                                                                  \
  extern "C" void p##axpy_(ozr_in, const T*, const T*, ozr_in, T*, ozr_in);                                           \
  extern "C" OZR_API void ozr_blas_x##p##axpy(ozr_in n, const T* alpha, const T* x, ozr_in incx, T* y, ozr_in incy) { \
    if (x != y && (*n < worth_wide_vectors || (*incx == 1 && *incy == 1)))                                            \
      return p##axpy_(n, alpha, x, incx, y, incy);                                                                    \
    if (*alpha == T(0)) return;                                                                                       \
    strided_axpy(*n, *alpha, ozr::slice_base(x, *n, *incx, {0, 1}), *incx, ozr::slice_base(y, *n, *incy, {0, 1}),     \
                 *incy);                                                                                              \
  }
OZR_FOR_COMPLEX(EXPORT)
