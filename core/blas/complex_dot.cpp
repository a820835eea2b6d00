// Complex dot products. The published routine reads one element too many when a stride isn't 1 (it crashes where the
// vector ends at the end of its memory), so that only contiguous vectors go there.
#include "common/builds.h"
#include "common/splits.h"
#include "core/blas/kernels.h"

namespace {

template <bool conjugated, class T>
T strided_dot(int64_t n, const T* x, int64_t incx, const T* y, int64_t incy) {
  x = ozr::slice_base(x, n, incx, {0, 1});
  y = ozr::slice_base(y, n, incy, {0, 1});
  const auto product = [=](int64_t i) { return (conjugated ? std::conj(x[i * incx]) : x[i * incx]) * y[i * incy]; };
  T first = 0, second = 0;  // each addition would wait for the one before
  int64_t i = 0;
  for (; i + 2 <= n; i += 2) {
    first += product(i);
    second += product(i + 1);
  }
  return first + second + (i < n ? product(i) : T(0));
}

}  // namespace

#define EXPORT_AS(exported, name, conjugated, T)                                                                   \
  extern "C" OZR_API void exported(T* result, ozr_in n, const T* x, ozr_in incx, const T* y, ozr_in incy) {        \
    *result =                                                                                                      \
        *incx == 1 && *incy == 1 ? name##_(n, x, incx, y, incy) : strided_dot<conjugated>(*n, x, *incx, y, *incy); \
  }
#define EXPORT(name, conjugated, T)                                 \
  extern "C" T name##_(ozr_in, const T*, ozr_in, const T*, ozr_in); \
  EXPORT_AS(ozr_blas_x##name, name, conjugated, T)                  \
  EXPORT_AS(ozr_blas_##name, name, conjugated, T)
EXPORT(cdotc, true, ozr::cfloat)
EXPORT(cdotu, false, ozr::cfloat)
EXPORT(zdotc, true, ozr::cdouble)
EXPORT(zdotu, false, ozr::cdouble)
