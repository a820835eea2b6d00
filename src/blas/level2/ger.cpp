// Rank-1 updates of a general matrix: each thread updates some columns or rows.
#include "blas/level2/gate.h"
#include "common/builds.h"
#include "common/road.h"
#include "core/blas/kernels.h"

namespace ozr::blas {
namespace {

// update(columns, a, y) applies the kernel to n columns from a on.
template <class T, class Kernel>
void ger(Kernel kernel, ozr_in m, ozr_in n, const T* alpha, const T* x, ozr_in incx, const T* y, ozr_in incy, T* a,
         ozr_in lda) {
  if (*n < 1) return;
  const bool sound = *m > 0 && *incx != 0 && *incy != 0 && *lda >= *m;  // the kernel reports the rest, once
  const int64_t threads = sound ? rank_one_threads<T>(*m, *n) : 1;
  if (threads <= 1) return kernel(m, n, alpha, x, incx, y, incy, a, lda);
  OZR_ROAD("blas.ger.pieces");
  on_rank_one_pieces<T>(threads, *m, *n, a, *lda, [&](Range rows, Range columns) {
    kernel(&rows.count, &columns.count, alpha, slice_base(x, *m, *incx, rows), incx, slice_base(y, *n, *incy, columns),
           incy, a + rows.first + columns.first * *lda, lda);
  });
}

}  // namespace

#define EXPORT(name, op, T)                                                                                        \
  extern "C" OZR_API void ozr_blas_##name(ozr_in m, ozr_in n, const T* alpha, const T* x, ozr_in incx, const T* y, \
                                          ozr_in incy, T* a, ozr_in lda) {                                         \
    ger([](auto... arguments) { kernel::op(arguments...); }, m, n, alpha, x, incx, y, incy, a, lda);               \
  }
EXPORT(sger, ger, float)
EXPORT(dger, ger, double)
EXPORT(cgeru, geru, cfloat)
EXPORT(cgerc, gerc, cfloat)
EXPORT(zgeru, geru, cdouble)
EXPORT(zgerc, gerc, cdouble)

}  // namespace ozr::blas
