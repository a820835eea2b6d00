// Matrix-vector products in place of the published ones. The complex one reads an element beyond x, which can be the
// end of the program's memory, and the real one adds the elements of a long row one by one: reflectors of a few long
// rows lose a digit for every tenfold length. Published LAPACK inside the core calls these instead: the linker takes
// the first definition.
#include "common/builds.h"
#include "core/blas/kernels.h"

#define REPLACE(p, T)                                                                                                \
  extern "C" void p##gemv_(ozr_letter trans, ozr_in m, ozr_in n, const T* alpha, const T* a, ozr_in lda, const T* x, \
                           ozr_in incx, const T* beta, T* y, ozr_in incy, size_t) {                                  \
    ozr::kernel::gemv(trans, m, n, alpha, a, lda, x, incx, beta, y, incy);                                           \
  }
OZR_FOR_ELEMENTS(REPLACE)
