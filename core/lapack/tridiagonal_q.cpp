// ?ormtr and ?unmtr: the Q of a reduction to tridiagonal form times a matrix. Q leaves one row alone; on the others it
// is the Q of a QR or QL factorization, whose entries run on all threads.
#include <algorithm>

#include "common/builds.h"
#include "common/letters.h"
#include "core/lapack/kernels.h"
#include "core/service/call_report.h"

namespace {

using namespace ozr;

template <class T>
void ormtr(ozr_letter side, ozr_letter uplo, ozr_letter trans, ozr_in m, ozr_in n, const T* a, ozr_in lda, const T* tau,
           T* c, ozr_in ldc, T* work, ozr_in lwork, int64_t* info) {
  const bool left = is(side, 'l'), upper = is(uplo, 'u');
  const int64_t order = left ? *m : *n, others = left ? *n : *m, k = order - 1;
  const bool sound = (left || is(side, 'r')) && (upper || is(uplo, 'l')) &&
                     (is(trans, 'n') || is(trans, is_complex<T> ? 'c' : 't')) && *lda >= order && *ldc >= *m &&
                     *lwork >= others;
  // The published driver answers questions and reports wrong arguments.
  if (!sound || k < 1 || others < 1)
    return kernel::ormtr(side, uplo, trans, m, n, a, lda, tau, c, ldc, work, lwork, info);

  const int64_t rows = left ? k : *m, columns = left ? *n : k;
  if (upper) entry::ormql(side, trans, &rows, &columns, &k, a + *lda, lda, tau, c, ldc, work, lwork, info);
  else entry::ormqr(side, trans, &rows, &columns, &k, a + 1, lda, tau, c + (left ? 1 : *ldc), ldc, work, lwork, info);
}

}  // namespace

#define EXPORT(name, T)                                                                                             \
  extern "C" OZR_API void ozr_lapack_##name(ozr_letter side, ozr_letter uplo, ozr_letter trans, ozr_in m, ozr_in n, \
                                            const T* a, ozr_in lda, const T* tau, T* c, ozr_in ldc, T* work,        \
                                            ozr_in lwork, int64_t* info) {                                          \
    const core::CallReport report("ozr_lapack_" #name);                                                             \
    ormtr(side, uplo, trans, m, n, a, lda, tau, c, ldc, work, lwork, info);                                         \
  }
#define EXPORT_REAL(p, T) EXPORT(p##ormtr, T)
#define EXPORT_COMPLEX(p, T) EXPORT(p##unmtr, T)
OZR_FOR_REAL(EXPORT_REAL)
OZR_FOR_COMPLEX(EXPORT_COMPLEX)
