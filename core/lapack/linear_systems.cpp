// Systems of linear equations in one call, ?gesv, ?posv and ?trtrs: factorization and solve are calls of the entries,
// which run on all threads. Small systems take less time than those need to begin.
#include <algorithm>

#include "common/builds.h"
#include "common/letters.h"
#include "core/blas/symmetric_columns.h"
#include "core/common/rejected.h"
#include "core/lapack/kernels.h"
#include "core/lapack/small_factors.h"
#include "core/service/call_report.h"

namespace {

using namespace ozr;

// The published ?gesv and ?posv report what is wrong.
template <class T>
void gesv(ozr_in n, ozr_in nrhs, T* a, ozr_in lda, int64_t* ipiv, T* b, ozr_in ldb, int64_t* info) {
  // From here on the sizes and leading dimensions can be trusted to fit. The bound is 1 even for n
  // = 0, so an empty system with lda = 0 still ends here.
  if (*n < 0 || *nrhs < 0 || std::min(*lda, *ldb) < std::max<int64_t>(1, *n))
    return kernel::gesv(n, nrhs, a, lda, ipiv, b, ldb, info);
  // The right-hand sides go through the elimination together with the matrix, so no separate solve
  // follows, unlike in posv. Empty systems stay out: with nrhs = 0 the entry below still has to
  // factor A.
  if (std::min(*n, *nrhs) > 0 && *n <= core::most_small && *nrhs <= core::most_small_sides) {
    *info = core::factor_small<T>(*n, *n, a, *lda, ipiv, {*nrhs, b, *ldb});
    return;
  }
  entry::getrf(n, n, a, lda, ipiv, info);
  // A positive info names a zero pivot, by which the solve would divide. Then b keeps its
  // contents, while a and ipiv hold the factorization.
  if (*info == 0) entry::getrs("N", n, nrhs, a, lda, ipiv, b, ldb, info);
}

template <class T>
void posv(ozr_letter uplo, ozr_in n, ozr_in nrhs, T* a, ozr_in lda, T* b, ozr_in ldb, int64_t* info) {
  const bool triangle = is(uplo, 'U') || is(uplo, 'L');
  // A wrong letter must end here, as the small path below asks only for 'U' and would take
  // anything else for 'L'.
  if (!triangle || *n < 0 || *nrhs < 0 || std::min(*lda, *ldb) < std::max<int64_t>(1, *n))
    return kernel::posv(uplo, n, nrhs, a, lda, b, ldb, info);
  constexpr int64_t reported = 17;  // factorizations of such orders report their progress
  // Orders up to 16 stay here, and 17 goes to the entries.
  if (std::min(*n, *nrhs) > 0 && *n < reported && *nrhs <= core::most_small_sides) {
    const kernel::FullColumns<T> columns{a, *lda};
    *info = core::factor_small_definite<T>(is(uplo, 'U'), *n, columns);
    // The solve reads the factor that the line before left in the same columns, so it has to wait
    // for it and needs it complete.
    if (*info == 0) core::solve_small_definite<T>(is(uplo, 'U'), *n, columns, {*nrhs, b, *ldb});
    return;
  }
  entry::potrf(uplo, n, a, lda, info);
  // If the matrix isn't positive definite, info is positive and b stays as it was.
  if (*info == 0) entry::potrs(uplo, n, nrhs, a, lda, b, ldb, info);
}

// Solves with a triangle that is given, so there is nothing to factor. The checks are made here,
// and the first wrong argument decides info: its negated position, where a and b, the 6th and 8th,
// have no check.
template <class T>
void trtrs(ozr_letter uplo, ozr_letter trans, ozr_letter diag, ozr_in n, ozr_in nrhs, const T* a, ozr_in lda, T* b,
           ozr_in ldb, int64_t* info) {
  const bool divides = is(diag, 'N');
  const int64_t least = std::max<int64_t>(1, *n);
  *info = !is(uplo, 'U') && !is(uplo, 'L')                        ? -1
          : !is(trans, 'N') && !is(trans, 'T') && !is(trans, 'C') ? -2
          : !divides && !is(diag, 'U')                            ? -3
          : *n < 0                                                ? -4
          : *nrhs < 0                                             ? -5
          : *lda < least                                          ? -7
          : *ldb < least                                          ? -9
                                                                  : 0;
  if (rejected<T>("TRTRS", *info)) return;
  // Diagonal element k lies at k * (lda + 1): with lda = 5, the third is a[12]. The search ends
  // before b is touched, and info counts from 1. Only exact zeros count, and a unit diagonal is
  // never read.
  for (int64_t k = 0; k < *n && divides; ++k)
    if (a[k * (*lda + 1)] == T(0)) return void(*info = k + 1);
  const T one = 1;
  // The solution overwrites b, and info is still 0 from the checks.
  entry::trsm("L", uplo, trans, diag, n, nrhs, &one, a, lda, b, ldb);
}

}  // namespace

// The report is a named object so that it lives until the routine has returned.
#define EXPORT(p, T)                                                                                           \
  extern "C" OZR_API void ozr_lapack_##p##gesv(ozr_in n, ozr_in nrhs, T* a, ozr_in lda, int64_t* ipiv, T* b,   \
                                               ozr_in ldb, int64_t* info) {                                    \
    const core::CallReport report("ozr_lapack_" #p "gesv");                                                    \
    gesv(n, nrhs, a, lda, ipiv, b, ldb, info);                                                                 \
  }                                                                                                            \
  extern "C" OZR_API void ozr_lapack_##p##posv(ozr_letter uplo, ozr_in n, ozr_in nrhs, T* a, ozr_in lda, T* b, \
                                               ozr_in ldb, int64_t* info) {                                    \
    const core::CallReport report("ozr_lapack_" #p "posv");                                                    \
    posv(uplo, n, nrhs, a, lda, b, ldb, info);                                                                 \
  }                                                                                                            \
  extern "C" OZR_API void ozr_lapack_##p##trtrs(ozr_letter uplo, ozr_letter trans, ozr_letter diag, ozr_in n,  \
                                                ozr_in nrhs, const T* a, ozr_in lda, T* b, ozr_in ldb,         \
                                                int64_t* info) {                                               \
    const core::CallReport report("ozr_lapack_" #p "trtrs");                                                   \
    trtrs(uplo, trans, diag, n, nrhs, a, lda, b, ldb, info);                                                   \
  }
OZR_FOR_ELEMENTS(EXPORT)
