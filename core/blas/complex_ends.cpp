// Complex triangular solves and Hermitian products. The published ones read beyond the end of their vectors, and crash
// where memory ends there, so they work on copies with room behind.
#include "common/builds.h"
#include "common/work.h"
#include "core/blas/kernels.h"
#include "core/common/published.h"

namespace {

using ozr::core::call_published;

// A contiguous copy of a vector with room for 64 more bytes behind it: 8 elements of 8 bytes, or 4
// of 16. The length and the stride are members because the routines take them by address. Test
// `data` before `take`, which writes n elements to it.
template <class T>
struct Copy {
  int64_t n, one = 1;
  ozr::WorkArray<T> data;

  explicit Copy(int64_t n) : n(n), data(n + 64 / sizeof(T)) {}
  void take(const T* x, ozr_in incx) const { ozr::kernel::copy(&n, x, incx, data.data(), &one); }
  void give(T* x, ozr_in incx) const { ozr::kernel::copy(&n, data.data(), &one, x, incx); }
};

template <class T>
void trsv(void (*published)(...), ozr_letter uplo, ozr_letter trans, ozr_letter diag, ozr_in n, const T* a, ozr_in lda,
          T* x, ozr_in incx) {
  const Copy<T> copy(*n);
  // Wrong arguments are reported, and without memory the risk is small.
  if (*n < 1 || *lda < *n || *incx == 0 || !copy.data)
    return call_published(published, uplo, trans, diag, n, a, lda, x, incx);
  // The copy is contiguous whatever incx is, so the published routine gets a stride of 1. `give`
  // must use the same incx as `take` to return each element to its place.
  copy.take(x, incx);
  call_published(published, uplo, trans, diag, n, a, lda, copy.data.data(), &copy.one);
  copy.give(x, incx);
}

// Only y is given back, as x is just read; y is taken first because the product is added to beta *
// y. If either allocation fails, the published routine works on the caller's own vectors.
template <class T>
void hemv(void (*published)(...), ozr_letter uplo, ozr_in n, const T* alpha, const T* a, ozr_in lda, const T* x,
          ozr_in incx, const T* beta, T* y, ozr_in incy) {
  const Copy<T> in(*n), out(*n);
  if (*n < 1 || *lda < *n || *incx == 0 || *incy == 0 || !in.data || !out.data)
    return call_published(published, uplo, n, alpha, a, lda, x, incx, beta, y, incy);
  in.take(x, incx);
  out.take(y, incy);
  call_published(published, uplo, n, alpha, a, lda, in.data.data(), &in.one, beta, out.data.data(), &out.one);
  out.give(y, incy);
}

}  // namespace

// Declared with (...) so that the routines for different element types share one pointer type; the
// templates above find T from their other arguments.
#define EXPORT(p, T)                                                                                                 \
  extern "C" void p##trsv_(...), p##hemv_(...);                                                                      \
  extern "C" OZR_API void ozr_blas_x##p##trsv(ozr_letter uplo, ozr_letter trans, ozr_letter diag, ozr_in n,          \
                                              const T* a, ozr_in lda, T* x, ozr_in incx) {                           \
    trsv(p##trsv_, uplo, trans, diag, n, a, lda, x, incx);                                                           \
  }                                                                                                                  \
  extern "C" OZR_API void ozr_blas_x##p##hemv(ozr_letter uplo, ozr_in n, const T* alpha, const T* a, ozr_in lda,     \
                                              const T* x, ozr_in incx, const T* beta, T* y, ozr_in incy) {           \
    hemv(p##hemv_, uplo, n, alpha, a, lda, x, incx, beta, y, incy);                                                  \
  }
OZR_FOR_COMPLEX(EXPORT)
