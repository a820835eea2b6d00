// Products of a packed symmetric or Hermitian matrix with a vector: each group of columns is read once, for itself and
// for the rows it stands for. The published ones do the rest, and report wrong arguments.
#include "common/letters.h"
#include "common/splits.h"
#include "core/blas/kernels.h"
#include "core/blas/symmetric_columns.h"
#include "core/common/published.h"

extern "C" void sspmv_(...), dspmv_(...), chpmv_(...), zhpmv_(...);

namespace {

using namespace ozr;

template <class T>
void multiply_packed(void (*published)(...), ozr_letter uplo, ozr_in size, const T* alpha, const T* ap, const T* x,
                     ozr_in incx, const T* beta, T* y, ozr_in incy) {
  constexpr int64_t most = 1024;  // the copies lie on the stack
  const int64_t n = *size;
  const bool upper = is(uplo, 'U');
  if (n < 1 || n > most || !(upper || is(uplo, 'L')) || *incx == 0 || *incy == 0)
    return core::call_published(published, uplo, size, alpha, ap, x, incx, beta, y, incy);
  real_t<T> memory[2 * most * sizeof(T) / sizeof(real_t<T>)];
  T *const factors = reinterpret_cast<T*>(memory), *const sums = factors + n;
  x = slice_base(x, n, *incx, {0, 1});
  y = slice_base(y, n, *incy, {0, 1});
  for (int64_t i = 0; i < n; ++i) sums[i] = *beta == T(0) ? T(0) : *beta * y[i * *incy];
  if (*alpha != T(0)) {
    for (int64_t i = 0; i < n; ++i) factors[i] = *alpha * x[i * *incx];
    const kernel::PackedColumns<const T> columns{ap, n, upper};
    kernel::symv_columns(upper, 0, n, 0, n, columns, factors, sums);
  }
  for (int64_t i = 0; i < n; ++i) y[i * *incy] = sums[i];
}

}  // namespace

#define EXPORT(name, T)                                                                                        \
  extern "C" OZR_API void ozr_blas_x##name(ozr_letter uplo, ozr_in n, const T* alpha, const T* ap, const T* x, \
                                           ozr_in incx, const T* beta, T* y, ozr_in incy) {                    \
    multiply_packed(name##_, uplo, n, alpha, ap, x, incx, beta, y, incy);                                      \
  }
EXPORT(sspmv, float)
EXPORT(dspmv, double)
EXPORT(chpmv, ozr::cfloat)
EXPORT(zhpmv, ozr::cdouble)
