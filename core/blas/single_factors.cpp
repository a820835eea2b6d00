// Products of a band or symmetric matrix with a vector. The published ones in single precision, and the complex ones on
// processors without AVX2, take a beta that is not a number for zero; they still do the rest, and report wrong
// arguments.
#include <cmath>
#include <cstdlib>

#include "common/letters.h"
#include "common/work.h"
#include "core/blas/kernels.h"
#include "core/common/published.h"

// Stands between the callers and the published routines. Each entry in the band macro, and the
// single precision symmetric one, first decides whether its arguments are sound, then hands
// multiply a call that takes beta as a parameter. multiply either makes that call or, for a beta
// that is not a number, writes the results itself. The symmetric products also pass through
// multiply_neighbours, which can put copies of x and y in place of the originals.
extern "C" void ssymv_(...), dsymv_(...);

namespace {

using ozr::is;
using ozr::core::call_published;

bool is_triangle(ozr_letter uplo) { return is(uplo, 'U') || is(uplo, 'L'); }

// `call` runs the routine with the beta it gets. All results of a sound call are spoilt.
template <class T, class Call>
void multiply(bool sound, int64_t results, const T* beta, T* y, ozr_in incy, Call call) {
  // Only a number that is not a number differs from itself; a complex one does so if either part
  // is. Unsound arguments go on to the published routine, which reports them.
  if (!sound || *beta == *beta || *incy == 0) return call(beta);
  // The product with the matrix can be left out, since nothing added to such a result would change
  // it. A negative increment covers the same elements as its absolute value, so the order is of no
  // matter.
  for (int64_t i = 0; i < results; ++i) y[i * std::abs(*incy)] *= *beta;
}

// The published symmetric product takes five times as long where the elements of a vector lie apart.
template <class R>
void multiply_neighbours(void (*published)(...), ozr_letter uplo, ozr_in n, const R* alpha, const R* a, ozr_in lda,
                         const R* x, ozr_in incx, const R* beta, R* y, ozr_in incy) {
  constexpr int64_t worth_copies = 16, one = 1;
  // Zero increments are left out here, so that the published routine sees them and reports them.
  const bool apart = *n >= worth_copies && *incx != 0 && *incy != 0 && (*incx != 1 || *incy != 1);
  // One array holds both vectors: with n = 16 it has 32 elements, x in the first 16 and y in the
  // rest. Where copies aren't worthwhile, or there is no memory for them, the routine works on the
  // vectors as they lie.
  const ozr::WorkArray<R> copies(apart ? 2 * *n : -1);
  if (!copies) return call_published(published, uplo, n, alpha, a, lda, x, incx, beta, y, incy);
  R *const near_x = copies.data(), *const near_y = near_x + *n;
  ozr::kernel::copy(n, x, incx, near_x, &one);
  // y is needed too, since beta times its old elements is part of the result. Copying in and out
  // with the same increment puts each element back in its place, also when the increment is
  // negative.
  ozr::kernel::copy(n, y, incy, near_y, &one);
  call_published(published, uplo, n, alpha, a, lda, near_x, &one, beta, near_y, &one);
  ozr::kernel::copy(n, near_y, &one, y, incy);
}

}  // namespace

extern "C" {

// A band with kl = 1 and ku = 2 takes 4 rows of storage, so lda must exceed kl + ku; a symmetric
// one stores k + 1 rows. The general product has m results, or n when the matrix is transposed.
#define EXPORT_BANDS(gbmv, sbmv, T)                                                                                   \
  void gbmv##_(...), sbmv##_(...);                                                                                    \
  OZR_API void ozr_blas_x##gbmv(ozr_letter trans, ozr_in m, ozr_in n, ozr_in kl, ozr_in ku, const T* alpha,           \
                                const T* a, ozr_in lda, const T* x, ozr_in incx, const T* beta, T* y, ozr_in incy) {  \
    const bool plain = is(trans, 'N');                                                                                \
    const bool sound = (plain || is(trans, 'T') || is(trans, 'C')) && *m > 0 && *n > 0 && *kl >= 0 && *ku >= 0 &&     \
                       *lda > *kl + *ku && *incx != 0;                                                                \
    multiply(sound, plain ? *m : *n, beta, y, incy, [&](const T* factor) {                                            \
      call_published(gbmv##_, trans, m, n, kl, ku, alpha, a, lda, x, incx, factor, y, incy);                          \
    });                                                                                                               \
  }                                                                                                                   \
  OZR_API void ozr_blas_x##sbmv(ozr_letter uplo, ozr_in n, ozr_in k, const T* alpha, const T* a, ozr_in lda,          \
                                const T* x, ozr_in incx, const T* beta, T* y, ozr_in incy) {                          \
    const bool sound = is_triangle(uplo) && *n > 0 && *k >= 0 && *lda > *k && *incx != 0;                             \
    multiply(sound, *n, beta, y, incy,                                                                                \
             [&](const T* factor) { call_published(sbmv##_, uplo, n, k, alpha, a, lda, x, incx, factor, y, incy); }); \
  }
EXPORT_BANDS(sgbmv, ssbmv, float)
EXPORT_BANDS(cgbmv, chbmv, ozr::cfloat)
EXPORT_BANDS(zgbmv, zhbmv, ozr::cdouble)

OZR_API void ozr_blas_xssymv(ozr_letter uplo, ozr_in n, const float* alpha, const float* a, ozr_in lda, const float* x,
                             ozr_in incx, const float* beta, float* y, ozr_in incy) {
  const bool sound = is_triangle(uplo) && *n > 0 && *lda >= *n && *incx != 0;
  multiply(sound, *n, beta, y, incy,
           [&](const float* factor) { multiply_neighbours(ssymv_, uplo, n, alpha, a, lda, x, incx, factor, y, incy); });
}

// Here beta goes on as it is, whatever its value; only the copying of vectors that lie apart is
// added.
OZR_API void ozr_blas_xdsymv(ozr_letter uplo, ozr_in n, const double* alpha, const double* a, ozr_in lda,
                             const double* x, ozr_in incx, const double* beta, double* y, ozr_in incy) {
  multiply_neighbours(dsymv_, uplo, n, alpha, a, lda, x, incx, beta, y, incy);
}

}  // extern "C"
