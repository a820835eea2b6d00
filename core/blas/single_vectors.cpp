// Sums and scalings of one vector. The published ones do nothing when the increment is negative; the elements are those
// of the positive increment, and their order does not matter here.
#include <algorithm>
#include <cstdlib>

#include "common/builds.h"
#include "core/blas/kernels.h"
#include "core/blas/pieces.h"

namespace {

template <class R, class T>
R sum_of_magnitudes(R (*published)(ozr_in, const T*, ozr_in), int64_t n, const T* x, int64_t step) {
  const int64_t piece = ozr::core::piece_of_sum(ozr::is_complex<T>, step > 1);
  if (n <= piece) return published(&n, x, &step);
  double total = 0;
  for (int64_t first = 0; first < n; first += piece) {
    const int64_t count = std::min(piece, n - first);
    total += published(&count, x + first * step, &step);
  }
  return static_cast<R>(total);
}

}  // namespace

#define EXPORT_ASUM(name, T)                                                              \
  extern "C" ozr::real_t<T> name##_(ozr_in, const T*, ozr_in);                            \
  extern "C" OZR_API ozr::real_t<T> ozr_blas_x##name(ozr_in n, const T* x, ozr_in incx) { \
    return sum_of_magnitudes(&name##_, *n, x, std::abs(*incx));                           \
  }
EXPORT_ASUM(sasum, float)
EXPORT_ASUM(dasum, double)
EXPORT_ASUM(scasum, ozr::cfloat)
EXPORT_ASUM(dzasum, ozr::cdouble)

#define EXPORT_SCAL(name, Factor, T)                                                           \
  extern "C" void name##_(ozr_in, const Factor*, T*, ozr_in);                                  \
  extern "C" OZR_API void ozr_blas_x##name(ozr_in n, const Factor* alpha, T* x, ozr_in incx) { \
    const int64_t step = std::abs(*incx);                                                      \
    name##_(n, alpha, x, &step);                                                               \
  }
EXPORT_SCAL(sscal, float, float)
EXPORT_SCAL(dscal, double, double)
EXPORT_SCAL(cscal, ozr::cfloat, ozr::cfloat)
EXPORT_SCAL(zscal, ozr::cdouble, ozr::cdouble)
EXPORT_SCAL(csscal, float, ozr::cfloat)
EXPORT_SCAL(zdscal, double, ozr::cdouble)
