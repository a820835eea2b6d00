// LQ of a matrix, ?gelqf, is QR of its adjoint: two transpositions cost little, and QR runs on all threads. A tall one
// needs that for its square part only, and Q multiplies the other rows.
#include "common/builds.h"
#include "common/work.h"
#include "core/lapack/kernels.h"
#include "core/service/call_report.h"
#include "ozr/transpose.h"

namespace {

using namespace ozr;

// The best work size belongs to the results.
template <class T>
void answer(ozr_in m, ozr_in n, T* a, ozr_in lda, T* tau, T* work) {
  const int64_t ask = -1;
  int64_t answered;
  kernel::gelqf(m, n, a, lda, tau, work, &ask, &answered);
}

template <class T>
void gelqf(ozr_in m, ozr_in n, T* a, ozr_in lda, T* tau, T* work, ozr_in lwork, int64_t* info) {
  constexpr int64_t short_row = 32;  // these the published routine does as fast, and single rows
  constexpr int64_t most = 63, small = 5000;
  const bool plain = *m > 1 && *n > 1 && *lda >= *m && *lwork >= *m;  // no question, no wrong argument
  if (plain && *n <= most && *m >= 8 * *n && *m * *n >= small) {
    const int64_t others = *m - *n;
    gelqf(n, n, a, lda, tau, work, lwork, info);
    if (*info == 0)
      entry::ormlq("R", is_complex<T> ? "C" : "T", &others, n, n, a, lda, tau, a + *n, lda, work, lwork, info);
    return answer(m, n, a, lda, tau, work);
  }
  const WorkArray<T> adjoint(plain && *n > short_row ? *m * *n : -1);
  if (!adjoint) return kernel::gelqf(m, n, a, lda, tau, work, lwork, info);
  entry::omatcopy('C', 'C', *m, *n, T(1), a, *lda, adjoint.data(), *n);
  entry::geqrf(n, m, adjoint.data(), n, tau, work, lwork, info);
  entry::omatcopy('C', 'C', *n, *m, T(1), adjoint.data(), *n, a, *lda);
  answer(m, n, a, lda, tau, work);
}

}  // namespace

#define EXPORT(p, T)                                                                                                 \
  extern "C" OZR_API void ozr_lapack_##p##gelqf(ozr_in m, ozr_in n, T* a, ozr_in lda, T* tau, T* work, ozr_in lwork, \
                                                int64_t* info) {                                                     \
    const core::CallReport report("ozr_lapack_" #p "gelqf");                                                         \
    gelqf(m, n, a, lda, tau, work, lwork, info);                                                                     \
  }
OZR_FOR_ELEMENTS(EXPORT)
