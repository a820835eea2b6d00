// LU factorization without pivoting of the leading columns, serial.
#include <algorithm>

#include "common/builds.h"
#include "core/lapack/kernels.h"
#include "core/service/service.h"

namespace {

// Factors n columns of m rows, half by half. A zero pivot divides nothing; the first one is reported, counted from 1.
template <class T>
int64_t factor(int64_t m, int64_t n, T* a, int64_t lda) {
  const T minus = -1, plus = 1;
  const int64_t one = 1;
  if (n == 1) {
    // The column stays unscaled, and the callers go on with the columns after it.
    if (a[0] == T(0)) return 1;
    const T reciprocal = T(1) / a[0];
    const int64_t below = m - 1;
    ozr::kernel::scal(&below, &reciprocal, a + 1, &one);
    return 0;
  }
  // From n = 2 on both halves have a column, 2 and 3 for n = 5. With n = 0 the recursion would not
  // end, so callers must not pass it.
  const int64_t left = n / 2, right = n - left, below = m - left;
  const int64_t first = factor(m, left, a, lda);
  T* const top = a + left * lda;
  // The upper right part becomes U by a solve with the unit triangle of the left half; the product
  // after it takes the left half's share from the rows below.
  ozr::kernel::trsm("L", "L", "N", "U", &left, &right, &plus, a, &lda, top, &lda);
  ozr::kernel::gemm("N", "N", &below, &right, &left, &minus, a + left, &lda, top, &lda, &plus, top + left, &lda);
  const int64_t second = factor(below, right, top + left, lda);
  // The right half counts from its own first column: its 2 becomes 4 when the left half has 2
  // columns.
  return first ? first : second ? left + second : 0;
}

template <class T>
void getrfnpi(ozr_in m, ozr_in n, ozr_in nfact, T* a, ozr_in lda, int64_t* info) {
  *info = *m < 0 ? -1 : *n < 0 ? -2 : *nfact < 0 || *nfact > std::min(*m, *n) ? -3
          : *lda < std::max<int64_t>(1, *m) ? -5 : 0;
  if (*info < 0) {
    // The question mark becomes the capital letter of the element type, and the length passed on
    // leaves out the closing zero.
    char name[] = "?GETRFNPI";
    name[0] = ozr::letter<T> - 'a' + 'A';
    const int64_t position = -*info;
    return ozr_serv_xerbla(name, &position, sizeof name - 1);
  }
  // Keeps zero columns away from factor().
  if (*nfact == 0) return;
  *info = factor(*m, *nfact, a, *lda);
  // The columns that are not factored still become U above and the updated remainder below. With m
  // = 8, n = 10 and nfact = 5 that remainder has 3 rows and 5 columns. This happens after a zero
  // pivot too.
  const int64_t rest = *n - *nfact, below = *m - *nfact;
  const T minus = -1, plus = 1;
  T* const top = a + *nfact * *lda;
  ozr::kernel::trsm("L", "L", "N", "U", nfact, &rest, &plus, a, lda, top, lda);
  ozr::kernel::gemm("N", "N", &below, &rest, nfact, &minus, a + *nfact, lda, top, lda, &plus, top + *nfact, lda);
}

}  // namespace

#define EXPORT(p, T) \
  OZR_EXPORT(void, ozr_lapack_x##p##getrfnpi, getrfnpi<T>, ozr_in, ozr_in, ozr_in, T*, ozr_in, int64_t*)
OZR_FOR_ELEMENTS(EXPORT)
