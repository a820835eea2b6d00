// y = alpha * x + beta * y. The published routine takes up to seven times as long.
#include "common/builds.h"
#include "common/splits.h"
#include "common/vectors.h"
#include "core/blas/complex_lanes.h"
#include "core/blas/kernels.h"

namespace {

template <int bytes, class T>
void side_by_side(int64_t n, T alpha, const T* x, T beta, T* y) {
  constexpr int64_t lanes = bytes / sizeof(T);
  int64_t i = 0;
  for (; i + lanes <= n; i += lanes) {
    const auto of_x = ozr::vector_at<bytes>(reinterpret_cast<const ozr::real_t<T>*>(x + i));
    auto& of_y = ozr::vector_at<bytes>(reinterpret_cast<ozr::real_t<T>*>(y + i));
    of_y = ozr::core::times(of_x, alpha) + ozr::core::times(of_y, beta);
  }
  for (; i < n; ++i) y[i] = alpha * x[i] + beta * y[i];
}

template <class T>
OZR_HOT void over_strides(int64_t n, T alpha, const T* x, int64_t incx, T beta, T* y, int64_t incy) {
  for (int64_t i = 0; i < n; ++i) y[i * incy] = alpha * x[i * incx] + beta * y[i * incy];
}

template <class T>
void weighted_sum(int64_t n, T alpha, const T* x, int64_t incx, T beta, T* y, int64_t incy) {
  if (incx == 1 && incy == 1) return ozr::with_vectors([=]<int bytes> { side_by_side<bytes>(n, alpha, x, beta, y); });
  constexpr int64_t is_long = 24;  // worth the beginning of the other loop
  if (ozr::is_complex<T> && n >= is_long) return over_strides(n, alpha, x, incx, beta, y, incy);
#pragma GCC unroll 4
  for (; n > 0; --n, x += incx, y += incy) {
    T sum = alpha * *x + beta * *y;
    if constexpr (!ozr::is_complex<T>) asm("" : "+x"(sum));  // vectors would take longer to gather
    *y = sum;
  }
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
    weighted_sum(*n, *alpha, ozr::slice_base(x, *n, *incx, {0, 1}), *incx, *beta,                                      \
                 ozr::slice_base(y, *n, *incy, {0, 1}), *incy);                                                        \
  }
OZR_FOR_ELEMENTS(EXPORT)
