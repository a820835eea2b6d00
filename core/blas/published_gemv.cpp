// The published complex matrix-vector product reads an element beyond x, which can be the end of the program's memory.
// Published LAPACK inside the core calls these instead: the linker takes the first definition.
#include "common/builds.h"
#include "core/blas/kernels.h"

#define REPLACE(p, T)                                                                                                \
  extern "C" void p##gemv_(ozr_letter trans, ozr_in m, ozr_in n, const T* alpha, const T* a, ozr_in lda, const T* x, \
                           ozr_in incx, const T* beta, T* y, ozr_in incy, size_t) {                                  \
    ozr::kernel::gemv(trans, m, n, alpha, a, lda, x, incx, beta, y, incy);                                           \
  }
OZR_FOR_COMPLEX(REPLACE)
