// Multiples of a vector in single precision. The published routine takes a factor that is not a number for zero, and
// the published LAPACK then finds plain vectors for a matrix that has none.
#include "common/builds.h"
#include "ozr/blas.h"

extern "C" void __real_sscal_(ozr_in, const float*, float*, ozr_in);
extern "C" void __wrap_sscal_(ozr_in n, const float* alpha, float* x, ozr_in incx) {
  if (*alpha == *alpha || *incx <= 0) return __real_sscal_(n, alpha, x, incx);
  for (int64_t i = 0; i < *n; ++i) x[i * *incx] = *alpha;
}
