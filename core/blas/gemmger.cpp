// The serial product with a depth of one: C := alpha*x*y^T + beta*C, conjugated as the letters of the multiply say.
#include "core/blas/engine/products.h"
#include "core/blas/kernels.h"
#include "core/blas/short_columns.h"

namespace {

bool conjugates(ozr_letter letter) { return *letter == 'C' || *letter == 'c'; }

// Each column of C reads these rows of x again.
template <class T>
constexpr int64_t rows_in_cache = (16 << 10) / sizeof(T);
constexpr int64_t most_copied = 256;

// C := alpha x y^T + beta C. Alpha meets the products only, so that x may be huge or tiny.
template <class T>
OZR_HOT void add_columns(int64_t m, int64_t n, T alpha, const T* __restrict x, const T* y, int64_t incy,
                         bool conjugate_y, T beta, T* c, int64_t ldc) {
  for (int64_t j = 0; j < n; ++j, c += ldc) {
    const T factor = conjugate_y ? ozr::conjugate(y[j * incy]) : y[j * incy];
    if (alpha != T(1))
      for (int64_t i = 0; i < m; ++i) c[i] = alpha * (factor * x[i]) + (beta == T(0) ? T(0) : beta * c[i]);
    else if (beta == T(0))
      for (int64_t i = 0; i < m; ++i) c[i] = factor * x[i];
    else if (beta == T(1))
      for (int64_t i = 0; i < m; ++i) c[i] += factor * x[i];
    else
      for (int64_t i = 0; i < m; ++i) c[i] = factor * x[i] + beta * c[i];
  }
}

template <class T>
void gemmger(ozr_letter transa, ozr_letter transb, ozr_in m, ozr_in n, const T* alpha, const T* x, ozr_in incx,
             const T* y, ozr_in incy, const T* beta, T* c, ozr_in ldc) {
  if (*alpha == T(0)) return ozr::core::scale(*m, *n, *beta, ozr::core::Target<T>{c, *ldc});  // x and y aren't read
  if (*incx < 0) x -= (*m - 1) * *incx;
  if (*incy < 0) y -= (*n - 1) * *incy;
  const bool as_it_is = *incx == 1 && !(ozr::is_complex<T> && conjugates(transa));
  const int64_t most = as_it_is ? rows_in_cache<T> : most_copied;
  T copy[most_copied];
  for (int64_t first = 0; first < *m; first += most) {
    const int64_t rows = std::min(most, *m - first);
    const T* column = x + first;
    if (!as_it_is) {
      column = copy;
      for (int64_t i = 0; i < rows; ++i) {
        const T value = x[(first + i) * *incx];
        copy[i] = conjugates(transa) ? ozr::conjugate(value) : value;
      }
    }
    const auto update =
        *beta == T(0) ? ozr::core::update_short_columns<false, T> : ozr::core::update_short_columns<true, T>;
    const bool plain = *alpha == T(1) && (*beta == T(0) || *beta == T(1));
    if (plain && update(rows, *n, *alpha, column, y, *incy, conjugates(transb), c + first, *ldc)) continue;
    add_columns(rows, *n, *alpha, column, y, *incy, conjugates(transb), *beta, c + first, *ldc);
  }
}

}  // namespace

#define EXPORT(p, T)                                                                                               \
  OZR_EXPORT(void, ozr_blas_x##p##gemmger, gemmger<T>, ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, const T*, \
             ozr_in, const T*, ozr_in, const T*, T*, ozr_in)
OZR_FOR_ELEMENTS(EXPORT)
