// Products with a depth of one: each thread has some columns or rows.
#include "blas/level2/gate.h"
#include "common/builds.h"
#include "common/road.h"
#include "core/blas/kernels.h"

namespace ozr::blas {
namespace {

// Every piece gets the caller's beta and scales its own part of C, so pieces must not overlap: an
// element in two of them would be scaled twice.
template <class T>
void gemmger(ozr_letter transa, ozr_letter transb, ozr_in m, ozr_in n, const T* alpha, const T* x, ozr_in incx,
             const T* y, ozr_in incy, const T* beta, T* c, ozr_in ldc) {
  if (*n <= 0) return;
  const int64_t threads = rank_one_threads<T>(*m, *n);
  if (threads <= 1) return kernel::gemmger(transa, transb, m, n, alpha, x, incx, y, incy, beta, c, ldc);
  OZR_ROAD("gemmger.pieces");
  on_rank_one_pieces<T>(threads, *m, *n, c, *ldc, [&](Range rows, Range columns) {
    // x is cut by rows and y by columns, each keeping its step. C is stored by columns: a piece
    // from row 8 and column 3 with ldc = 100 starts at c + 308.
    kernel::gemmger(transa, transb, &rows.count, &columns.count, alpha, slice_base(x, *m, *incx, rows), incx,
                    slice_base(y, *n, *incy, columns), incy, beta, c + rows.first + columns.first * *ldc, ldc);
  });
}

}  // namespace
}  // namespace ozr::blas

#define EXPORT(p, T)                                                                                               \
  OZR_EXPORT(void, ozr_blas_##p##gemmger, ozr::blas::gemmger<T>, ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, \
             const T*, ozr_in, const T*, ozr_in, const T*, T*, ozr_in)
OZR_FOR_ELEMENTS(EXPORT)
