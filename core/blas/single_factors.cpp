// Products of a single-precision band or symmetric matrix with a vector. The published ones take a beta that is
// not a number for zero; they still do the rest, and report wrong arguments.
#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "common/letters.h"
#include "core/blas/kernels.h"
#include "core/common/published.h"

extern "C" void sgbmv_(...), ssbmv_(...), ssymv_(...);

namespace {

using ozr::is;
using ozr::core::call_published;

bool is_triangle(ozr_letter uplo) { return is(uplo, 'U') || is(uplo, 'L'); }

// `call` runs the routine with the beta it gets. All results of a sound call are spoilt.
template <class Call>
void multiply(bool sound, int64_t results, const float* beta, float* y, ozr_in incy, Call call) {
  if (!sound || !std::isnan(*beta) || *incy == 0) return call(beta);
  for (int64_t i = 0; i < results; ++i) y[i * std::abs(*incy)] = *beta;
}

}  // namespace

extern "C" {

OZR_API void ozr_blas_xsgbmv(ozr_letter trans, ozr_in m, ozr_in n, ozr_in kl, ozr_in ku, const float* alpha,
                             const float* a, ozr_in lda, const float* x, ozr_in incx, const float* beta, float* y,
                             ozr_in incy) {
  const bool plain = is(trans, 'N');
  const bool sound = (plain || is(trans, 'T') || is(trans, 'C')) && *m > 0 && *n > 0 && *kl >= 0 && *ku >= 0 &&
                     *lda > *kl + *ku && *incx != 0;
  multiply(sound, plain ? *m : *n, beta, y, incy, [&](const float* factor) {
    call_published(sgbmv_, trans, m, n, kl, ku, alpha, a, lda, x, incx, factor, y, incy);
  });
}

OZR_API void ozr_blas_xssbmv(ozr_letter uplo, ozr_in n, ozr_in k, const float* alpha, const float* a, ozr_in lda,
                             const float* x, ozr_in incx, const float* beta, float* y, ozr_in incy) {
  const bool sound = is_triangle(uplo) && *k >= 0 && *lda > *k && *incx != 0;
  multiply(sound, *n, beta, y, incy,
           [&](const float* factor) { call_published(ssbmv_, uplo, n, k, alpha, a, lda, x, incx, factor, y, incy); });
}

OZR_API void ozr_blas_xssymv(ozr_letter uplo, ozr_in n, const float* alpha, const float* a, ozr_in lda, const float* x,
                             ozr_in incx, const float* beta, float* y, ozr_in incy) {
  const bool sound = is_triangle(uplo) && *lda >= std::max<int64_t>(1, *n) && *incx != 0;
  multiply(sound, *n, beta, y, incy,
           [&](const float* factor) { call_published(ssymv_, uplo, n, alpha, a, lda, x, incx, factor, y, incy); });
}

}  // extern "C"
