// The serial Cholesky factorization by halves: nearly all its work is triangular solves and rank-k updates.
#include "common/builds.h"
#include "core/lapack/kernels.h"
#include "core/lapack/published.h"

#define DECLARE(p, T) extern "C" void p##potrf_(...);
OZR_FOR_ELEMENTS(DECLARE)

namespace {

using namespace ozr;

template <class T> struct Published;
#define PUBLISHED(p, T) template <> struct Published<T> { static constexpr auto potrf = p##potrf_; };
OZR_FOR_ELEMENTS(PUBLISHED)

template <class T>
void rank_k(ozr_letter uplo, ozr_letter trans, ozr_in n, ozr_in k, const T* a, ozr_in lda, T* c) {
  const real_t<T> minus = -1, plus = 1;
  if constexpr (is_complex<T>) kernel::herk(uplo, trans, n, k, &minus, a, lda, &plus, c, lda);
  else kernel::syrk(uplo, trans, n, k, &minus, a, lda, &plus, c, lda);
}

constexpr int64_t small = 96;

// Gives the order of the first leading minor that is not positive, or 0.
template <class T>
int64_t factor(ozr_letter uplo, int64_t n, T* a, int64_t lda) {
  int64_t info = 0;
  if (n <= small) {
    core::call_published(Published<T>::potrf, uplo, &n, a, &lda, &info);
    return info;
  }
  const int64_t h = n / 2, rest = n - h;
  const T one = 1;
  T* const corner = a + h * (lda + 1);
  if (const int64_t bad = factor(uplo, h, a, lda)) return bad;
  if (*uplo == 'U' || *uplo == 'u') {
    kernel::trsm("L", "U", "C", "N", &h, &rest, &one, a, &lda, a + h * lda, &lda);
    rank_k("U", "C", &rest, &h, a + h * lda, &lda, corner);
  } else {
    kernel::trsm("R", "L", "C", "N", &rest, &h, &one, a, &lda, a + h, &lda);
    rank_k("L", "N", &rest, &h, a + h, &lda, corner);
  }
  const int64_t bad = factor(uplo, rest, corner, lda);
  return bad ? h + bad : 0;
}

template <class T>
void potrf(ozr_letter uplo, ozr_in n, T* a, ozr_in lda, int64_t* info) {
  const char letter = *uplo & ~32;
  if (*n <= small || *lda < *n || (letter != 'U' && letter != 'L'))
    return core::call_lapack(Published<T>::potrf, uplo, n, a, lda, info);
  *info = factor(uplo, *n, a, *lda);
}

}  // namespace

#define EXPORT(p, T) OZR_EXPORT(void, ozr_lapack_x##p##potrf, potrf<T>, ozr_letter, ozr_in, T*, ozr_in, int64_t*)
OZR_FOR_ELEMENTS(EXPORT)
