// Multiples of a vector. The published routines take a factor that is not a number for zero, the complex ones on
// processors without AVX2, and the published LAPACK then finds plain vectors for a matrix that has none.
#include "common/builds.h"
#include "ozr/blas.h"

#define EXPORT(name, Factor, T)                                                        \
  extern "C" void __real_##name##_(ozr_in, const Factor*, T*, ozr_in);                 \
  extern "C" void __wrap_##name##_(ozr_in n, const Factor* alpha, T* x, ozr_in incx) { \
    const Factor factor = *alpha;                                                      \
    if (factor == factor || *incx <= 0) return __real_##name##_(n, alpha, x, incx);    \
    for (int64_t i = 0; i < *n; ++i) x[i * *incx] *= factor;                           \
  }
EXPORT(sscal, float, float)
EXPORT(cscal, ozr::cfloat, ozr::cfloat)
EXPORT(zscal, ozr::cdouble, ozr::cdouble)
EXPORT(csscal, float, ozr::cfloat)
EXPORT(zdscal, double, ozr::cdouble)
