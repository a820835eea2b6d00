// Singular values and vectors of a bidiagonal matrix with an element that isn't finite. The published iteration may go
// on for ever, or blames an argument; here nothing converges.
#include <algorithm>
#include <cmath>

#include "common/builds.h"
#include "ozr/blas.h"

#define EXPORT(p, T)                                                                                                   \
  extern "C" void __real_##p##bdsqr_(ozr_letter, ozr_in, ozr_in, ozr_in, ozr_in, ozr::real_t<T>*, ozr::real_t<T>*, T*, \
                                     ozr_in, T*, ozr_in, T*, ozr_in, ozr::real_t<T>*, int64_t*, size_t);               \
  extern "C" void __wrap_##p##bdsqr_(ozr_letter uplo, ozr_in n, ozr_in ncvt, ozr_in nru, ozr_in ncc,                   \
                                     ozr::real_t<T>* d, ozr::real_t<T>* e, T* vt, ozr_in ldvt, T* u, ozr_in ldu, T* c, \
                                     ozr_in ldc, ozr::real_t<T>* work, int64_t* info, size_t length) {                 \
    const auto is_finite = [](ozr::real_t<T> x) { return std::isfinite(x); };                                          \
    if (*n > 1 && !(std::all_of(d, d + *n, is_finite) && std::all_of(e, e + *n - 1, is_finite))) *info = *n - 1;       \
    else __real_##p##bdsqr_(uplo, n, ncvt, nru, ncc, d, e, vt, ldvt, u, ldu, c, ldc, work, info, length);              \
  }
OZR_FOR_ELEMENTS(EXPORT)
