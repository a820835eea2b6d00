// The serial product with a depth of one: C := alpha*x*y^T + beta*C, conjugated as the letters of the multiply say.
#include "core/blas/engine/products.h"
#include "core/blas/kernels.h"

namespace {

bool conjugates(ozr_letter letter) { return *letter == 'C' || *letter == 'c'; }

template <class T>
OZR_HOT void add_column(int64_t m, T alpha, const T* x, int64_t incx, T factor, bool conjugate_x, T beta, T* c) {
  if (beta == T(0)) {
    for (int64_t i = 0; i < m; ++i) c[i] = alpha * (factor * (conjugate_x ? ozr::conjugate(x[i * incx]) : x[i * incx]));
  } else if (incx == 1 && !conjugate_x) {
    for (int64_t i = 0; i < m; ++i) c[i] = alpha * (factor * x[i]) + beta * c[i];
  } else {
    for (int64_t i = 0; i < m; ++i)
      c[i] = alpha * (factor * (conjugate_x ? ozr::conjugate(x[i * incx]) : x[i * incx])) + beta * c[i];
  }
}

template <class T>
void gemmger(ozr_letter transa, ozr_letter transb, ozr_in m, ozr_in n, const T* alpha, const T* x, ozr_in incx,
             const T* y, ozr_in incy, const T* beta, T* c, ozr_in ldc) {
  if (*alpha == T(0)) return ozr::core::scale(*m, *n, *beta, ozr::core::Target<T>{c, *ldc});  // x and y aren't read
  if (*incx < 0) x -= (*m - 1) * *incx;
  if (*incy < 0) y -= (*n - 1) * *incy;
  for (int64_t j = 0; j < *n; ++j) {
    const T value = y[j * *incy];
    add_column(*m, *alpha, x, *incx, conjugates(transb) ? ozr::conjugate(value) : value, conjugates(transa), *beta,
               c + j * *ldc);
  }
}

}  // namespace

#define EXPORT(p, T)                                                                                               \
  OZR_EXPORT(void, ozr_blas_x##p##gemmger, gemmger<T>, ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, const T*, \
             ozr_in, const T*, ozr_in, const T*, T*, ozr_in)
OZR_FOR_ELEMENTS(EXPORT)
