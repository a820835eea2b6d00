// The serial product with a depth of one: C := alpha*x*y^T + beta*C, conjugated as the letters of the multiply say.
#include "core/blas/engine/products.h"
#include "core/blas/kernels.h"
#include "core/blas/short_columns.h"

namespace ozr::core {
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
    const T factor = conjugate_y ? conjugate(y[j * incy]) : y[j * incy];
    if (alpha == T(1) && beta == T(0))
      for (int64_t i = 0; i < m; ++i) c[i] = factor * x[i];
    else if (alpha == T(1) && beta == T(1))
      for (int64_t i = 0; i < m; ++i) c[i] += factor * x[i];
    else
      for (int64_t i = 0; i < m; ++i) c[i] = alpha * (factor * x[i]) + (beta == T(0) ? T(0) : beta * c[i]);
  }
}

template <int bytes, int vectors, class T>
[[gnu::always_inline]] inline void update_with(int64_t m, int64_t n, const T* x, const T* y, int64_t incy,
                                               bool conjugated, bool adds, T* c, int64_t ldc) {
  using R = real_t<T>;
  using V = simd::Vector<R, bytes>;
  constexpr int64_t lanes = bytes / sizeof(R), parts = sizeof(T) / sizeof(R);
  const int64_t last = m * parts - lanes;
  const auto place = [last](int v) { return std::min(v * lanes, last); };
  V straight[vectors], turned[vectors];  // x and i * x
  for (int v = 0; v < vectors; ++v) {
    straight[v] = vector_at<bytes>(reinterpret_cast<const R*>(x) + place(v));
    if constexpr (is_complex<T>)
      for (int l = 0; l < lanes; ++l) turned[v][l] = l % 2 ? straight[v][l - 1] : -straight[v][l + 1];
  }
  const auto update = [&](auto adds) __attribute__((always_inline)) {
    for (int64_t j = 0; j < n; ++j) {
      const T factor = conjugated ? conjugate(y[j * incy]) : y[j * incy];
      R* const column = reinterpret_cast<R*>(c + j * ldc);
      V result[vectors];
      for (int v = 0; v < vectors; ++v) {
        result[v] = straight[v] * std::real(factor);
        if constexpr (is_complex<T>) result[v] += turned[v] * std::imag(factor);
        if constexpr (adds) result[v] += vector_at<bytes>(column + place(v));
      }
      for (int v = 0; v < vectors; ++v) vector_at<bytes>(column + place(v)) = result[v];
    }
  };
  adds ? update(std::true_type()) : update(std::false_type());
}

// C := x * y^T, or adds that to C, if its m rows are so few. False if they are not, or there is one column or
// one row of reals.
template <class T>
bool update_short_columns(int64_t m, int64_t n, const T* x, const T* y, int64_t incy, bool conjugated, bool adds, T* c,
                          int64_t ldc) {
  if (vector_bytes() == 16 || m * sizeof(T) <= sizeof(real_t<T>) || m * sizeof(T) > 128 || n == 1) return false;
  return with_vectors<32>([=]<int widest> {
    return on_column_vectors<real_t<T>, widest>(m * sizeof(T), [=]<int bytes, int vectors> {
      update_with<bytes, vectors>(m, n, x, y, incy, conjugated, adds, c, ldc);
    });
  });
}

template <class T>
void gemmger(ozr_letter transa, ozr_letter transb, ozr_in m, ozr_in n, const T* alpha, const T* x, ozr_in incx,
             const T* y, ozr_in incy, const T* beta, T* c, ozr_in ldc) {
  if (*alpha == T(0)) return scale(*m, *n, *beta, Target<T>{c, *ldc});  // x and y aren't read
  if (*incx < 0) x -= (*m - 1) * *incx;
  if (*incy < 0) y -= (*n - 1) * *incy;
  const bool as_it_is = *incx == 1 && !(is_complex<T> && conjugates(transa));
  const int64_t most = as_it_is ? rows_in_cache<T> : most_copied;
  real_t<T> room[most_copied * sizeof(T) / sizeof(real_t<T>)];  // complex numbers would be set to 0 first
  T* const copy = reinterpret_cast<T*>(room);
  for (int64_t first = 0; first < *m; first += most) {
    const int64_t rows = std::min(most, *m - first);
    const T* column = x + first;
    if (!as_it_is) {
      column = copy;
      for (int64_t i = 0; i < rows; ++i) {
        const T value = x[(first + i) * *incx];
        copy[i] = conjugates(transa) ? conjugate(value) : value;
      }
    }
    const bool adds = *beta != T(0), plain = *alpha == T(1) && (!adds || *beta == T(1));
    if (plain && update_short_columns(rows, *n, column, y, *incy, conjugates(transb), adds, c + first, *ldc)) continue;
    add_columns(rows, *n, *alpha, column, y, *incy, conjugates(transb), *beta, c + first, *ldc);
  }
}

}  // namespace
}  // namespace ozr::core

#define EXPORT(p, T)                                                                                                \
  OZR_EXPORT(void, ozr_blas_x##p##gemmger, ozr::core::gemmger<T>, ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, \
             const T*, ozr_in, const T*, ozr_in, const T*, T*, ozr_in)
OZR_FOR_ELEMENTS(EXPORT)
