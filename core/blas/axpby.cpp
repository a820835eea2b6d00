// y = alpha * x + beta * y. The published routine takes up to seven times as long.
#include "common/builds.h"
#include "common/splits.h"
#include "core/blas/kernels.h"

namespace {

// Complex factors come by address: the parts of a value would be stored one by one, and loaded together too soon.
template <class T>
OZR_HOT void weighted_sum(int64_t n, const T* factor_x, const T* x, int64_t incx, const T* factor_y, T* y,
                          int64_t incy) {
  const T alpha = *factor_x, beta = *factor_y;
  for (int64_t i = 0; i < n; ++i) y[i * incy] = alpha * x[i * incx] + beta * y[i * incy];
}

}  // namespace

// With a factor 0 a vector isn't read, and may hold anything. The published routine reads parts of x after it has
// stored those of y, so x may not be y itself there.
#define EXPORT(p, T)                                                                                                   \
  extern "C" void p##axpby_(ozr_in, const T*, const T*, ozr_in, const T*, T*, ozr_in);                                 \
  extern "C" void p##scal_(ozr_in, const T*, T*, ozr_in);                                                              \
  extern "C" OZR_API void ozr_blas_x##p##axpby(ozr_in n, const T* alpha, const T* x, ozr_in incx, const T* beta, T* y, \
                                               ozr_in incy) {                                                          \
    const int64_t step = std::abs(*incy);                                                                              \
    if (x == y && *incx == *incy && *alpha != T(0) && *beta == T(0)) return p##scal_(n, alpha, y, &step);              \
    if (*alpha == T(0) || *beta == T(0)) return p##axpby_(n, alpha, x, incx, beta, y, incy);                           \
    weighted_sum(*n, alpha, ozr::slice_base(x, *n, *incx, {0, 1}), *incx, beta, ozr::slice_base(y, *n, *incy, {0, 1}), \
                 *incy);                                                                                               \
  }
OZR_FOR_ELEMENTS(EXPORT)
