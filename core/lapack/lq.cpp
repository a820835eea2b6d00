// LQ of a matrix, ?gelqf, is QR of its adjoint: two transpositions cost little, and QR runs on all threads.
#include "common/builds.h"
#include "common/work.h"
#include "core/lapack/kernels.h"
#include "core/service/call_report.h"
#include "ozr/transpose.h"

namespace {

using namespace ozr;

template <class T>
void gelqf(ozr_in m, ozr_in n, T* a, ozr_in lda, T* tau, T* work, ozr_in lwork, int64_t* info) {
  constexpr int64_t short_row = 32;  // these the published routine does as fast, and single rows
  const bool plain = *m > 1 && *n > short_row && *lda >= *m && *lwork >= *m;  // no question, no wrong argument
  const WorkArray<T> adjoint(plain ? *m * *n : -1);
  if (!adjoint) return kernel::gelqf(m, n, a, lda, tau, work, lwork, info);
  entry::omatcopy('C', 'C', *m, *n, T(1), a, *lda, adjoint.data(), *n);
  entry::geqrf(n, m, adjoint.data(), n, tau, work, lwork, info);
  entry::omatcopy('C', 'C', *n, *m, T(1), adjoint.data(), *n, a, *lda);
  const int64_t ask = -1;  // the best work size belongs to the results
  int64_t answered;
  kernel::gelqf(m, n, a, lda, tau, work, &ask, &answered);
}

}  // namespace

#define EXPORT(p, T)                                                                                                 \
  extern "C" OZR_API void ozr_lapack_##p##gelqf(ozr_in m, ozr_in n, T* a, ozr_in lda, T* tau, T* work, ozr_in lwork, \
                                                int64_t* info) {                                                     \
    const core::CallReport report("ozr_lapack_" #p "gelqf");                                                         \
    gelqf(m, n, a, lda, tau, work, lwork, info);                                                                     \
  }
OZR_FOR_ELEMENTS(EXPORT)
