// Reflectors for an empty matrix. The published routine reads elements of it all the same.
#include "common/builds.h"
#include "ozr/blas.h"

#define EXPORT(p, T)                                                                                                  \
  extern "C" void __real_##p##larf_(ozr_letter, ozr_in, ozr_in, const T*, ozr_in, const T*, T*, ozr_in, T*, size_t);  \
  extern "C" void __wrap_##p##larf_(ozr_letter side, ozr_in m, ozr_in n, const T* v, ozr_in incv, const T* tau, T* c, \
                                    ozr_in ldc, T* work, size_t length) {                                             \
    if (*m > 0 && *n > 0) __real_##p##larf_(side, m, n, v, incv, tau, c, ldc, work, length);                          \
  }
OZR_FOR_ELEMENTS(EXPORT)
