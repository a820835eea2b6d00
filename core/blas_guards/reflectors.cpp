// Reflectors for an empty matrix, of which the published routine reads elements all the same, and those that hold
// nothing but a one.
#include <utility>

#include "common/builds.h"
#include "common/letters.h"
#include "ozr/blas.h"

#define EXPORT(p, T)                                                                                                  \
  extern "C" void __real_##p##larf_(ozr_letter, ozr_in, ozr_in, const T*, ozr_in, const T*, T*, ozr_in, T*, size_t);  \
  extern "C" void __wrap_##p##larf_(ozr_letter side, ozr_in m, ozr_in n, const T* v, ozr_in incv, const T* tau, T* c, \
                                    ozr_in ldc, T* work, size_t length) {                                             \
    if (*m > 0 && *n > 0) __real_##p##larf_(side, m, n, v, incv, tau, c, ldc, work, length);                          \
  }
OZR_FOR_ELEMENTS(EXPORT)

// Newer published routines take this one for a reflector that ends with a one, which isn't stored. Theirs for doubles
// changes the first column of C in place of the last where all before the one are zeros. So the one is stored
// meanwhile, as the older routines do.
extern "C" void __wrap_dlarf1l_(ozr_letter side, ozr_in m, ozr_in n, double* v, ozr_in incv, const double* tau,
                                double* c, ozr_in ldc, double* work, size_t length) {
  if (*m < 1 || *n < 1) return;
  double& last = v[((ozr::is(side, 'l') ? *m : *n) - 1) * *incv];
  const double stored = std::exchange(last, 1);
  __real_dlarf_(side, m, n, v, incv, tau, c, ldc, work, length);
  last = stored;
}
