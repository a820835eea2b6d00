// Singular values and vectors of a bidiagonal matrix with an element that isn't finite. The published iteration may go
// on for ever, or blames an argument; here nothing converges, if all arguments are right.
#include <algorithm>
#include <cmath>

#include "common/builds.h"
#include "common/letters.h"
#include "ozr/blas.h"

namespace {

// The scalar arguments of one call, read out of their pointers so that they can be judged together
// before d or e is touched.
struct BidiagonalArguments {
  ozr_letter uplo;
  int64_t n, ncvt, nru, ncc, ldvt, ldu, ldc;

  // The matrices vt and c have n rows, so their leading dimension must reach n, but with no
  // columns anything above zero will do: ncvt = 0 with ldvt = 1 passes even for n = 100. The
  // matrix u has nru rows, hence its own test. Nothing here looks at n itself; the caller asks for
  // n > 1 first.
  bool right() const {
    const auto fits = [&](int64_t columns, int64_t ld) { return columns == 0 ? ld > 0 : columns > 0 && ld >= n; };
    return (ozr::is(uplo, 'u') || ozr::is(uplo, 'l')) && fits(ncvt, ldvt) && fits(ncc, ldc) && nru >= 0 &&
           ldu >= std::max<int64_t>(nru, 1);
  }
};

}  // namespace

// The arguments are judged before d and e are read, and wrong ones go on to the real routine. e
// has one element fewer than d. For n = 5 a NaN gives info = 4, with all arrays left as they were.
#define EXPORT(p, T)                                                                                                   \
  extern "C" void __real_##p##bdsqr_(ozr_letter, ozr_in, ozr_in, ozr_in, ozr_in, ozr::real_t<T>*, ozr::real_t<T>*, T*, \
                                     ozr_in, T*, ozr_in, T*, ozr_in, ozr::real_t<T>*, int64_t*, size_t);               \
  extern "C" void __wrap_##p##bdsqr_(ozr_letter uplo, ozr_in n, ozr_in ncvt, ozr_in nru, ozr_in ncc,                   \
                                     ozr::real_t<T>* d, ozr::real_t<T>* e, T* vt, ozr_in ldvt, T* u, ozr_in ldu, T* c, \
                                     ozr_in ldc, ozr::real_t<T>* work, int64_t* info, size_t length) {                 \
    const auto is_finite = [](ozr::real_t<T> x) { return std::isfinite(x); };                                          \
    const BidiagonalArguments arguments{uplo, *n, *ncvt, *nru, *ncc, *ldvt, *ldu, *ldc};                               \
    if (*n > 1 && arguments.right() && !(std::all_of(d, d + *n, is_finite) && std::all_of(e, e + *n - 1, is_finite)))  \
      *info = *n - 1;                                                                                                  \
    else __real_##p##bdsqr_(uplo, n, ncvt, nru, ncc, d, e, vt, ldvt, u, ldu, c, ldc, work, info, length);              \
  }
OZR_FOR_ELEMENTS(EXPORT)
