// Exchanges two vectors. The published routine takes twice as long as this loop where elements lie side by side.
#include <utility>

#include "common/builds.h"
#include "core/blas/kernels.h"

namespace {

template <class R>
OZR_HOT void swap_neighbours(int64_t n, R* x, R* y) {
  for (int64_t i = 0; i < n; ++i) std::swap(x[i], y[i]);
}

}  // namespace

#define EXPORT(p, T)                                                                                    \
  extern "C" void p##swap_(ozr_in, T*, ozr_in, T*, ozr_in);                                             \
  extern "C" OZR_API void ozr_blas_x##p##swap(ozr_in n, T* x, ozr_in incx, T* y, ozr_in incy) {         \
    using R = ozr::real_t<T>;                                                                           \
    if (*incx != 1 || *incy != 1) return p##swap_(n, x, incx, y, incy);                                 \
    swap_neighbours<R>(*n * (sizeof(T) / sizeof(R)), reinterpret_cast<R*>(x), reinterpret_cast<R*>(y)); \
  }
OZR_FOR_ELEMENTS(EXPORT)
