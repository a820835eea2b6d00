// LQ of a matrix, ?gelqf, is QR of its adjoint: two transpositions cost little, and QR runs on all threads. A tall one
// needs that for its square part only, and Q multiplies the other rows. QL and RQ, ?geqlf and ?gerqf, are QR and LQ of
// the matrix with rows and columns in reverse order.
#include <algorithm>

#include "common/builds.h"
#include "common/splits.h"
#include "common/team.h"
#include "common/work.h"
#include "core/lapack/kernels.h"
#include "core/lapack/threads.h"
#include "core/service/call_report.h"
#include "core/service/data_call.h"
#include "core/service/local_threads.h"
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

// A team would leave such a matrix in the caches of all threads.
template <class T>
bool fits_cache(int64_t m, int64_t n) {
  constexpr int64_t cache = 700'000;  // bytes, beside what else QR needs
  return m * n * static_cast<int64_t>(sizeof(T)) <= cache;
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
  const int64_t copying = fits_cache<T>(*m, *n) ? 1 : 0;
  const auto copy = [copying](auto... arguments) {
    const LocalThreads team(copying);
    const core::DataForTeam shared;
    entry::omatcopy('C', 'C', arguments...);
  };
  copy(*m, *n, T(1), a, *lda, adjoint.data(), *n);
  {
    constexpr double fetched_a_microsecond = 10'000;  // bytes that lie in the caches of all threads
    const double fetching = static_cast<double>(*m * *n) * sizeof(T) / fetched_a_microsecond;
    const bool alone = copying && *n < 4 * *m && lapack::threads_for_qr<T>(*n, *m, fetching) <= 1;
    const LocalThreads team(alone);
    entry::geqrf(n, m, adjoint.data(), n, tau, work, lwork, info);
  }
  copy(*n, *m, T(1), adjoint.data(), *n, a, *lda);
  answer(m, n, a, lda, tau, work);
}

template <class T>
void reverse(int64_t m, int64_t n, T* a, int64_t lda) {
  constexpr double bytes_a_microsecond = 10'000;
  const double alone = static_cast<double>(m * n) * sizeof(T) / bytes_a_microsecond;
  run_team(fits_cache<T>(m, n) ? 1 : lapack::threads_for(alone), [&](Team team) {
    const Range mine = block_split(n / 2, team.size, team.rank);
    for (int64_t j = mine.first; j < mine.end(); ++j) {
      T *const x = a + j * lda, *const y = a + (n - 1 - j) * lda;
      for (int64_t i = 0; i < m; ++i) std::swap(x[i], y[m - 1 - i]);
    }
  });
  if (n % 2) std::reverse(a + n / 2 * lda, a + n / 2 * lda + m);
}

template <class T, class Factor, class Published>
void factor_reversed(ozr_in m, ozr_in n, T* a, ozr_in lda, T* tau, T* work, ozr_in lwork, int64_t* info,
                     int64_t least_work, Factor factor, Published published) {
  // The published routines are as fast for a few long columns, as QR and LQ are theirs, too.
  const int64_t elements = *m * *n;
  const bool faster = std::min(*m, *n) > 32 ? elements >= 7000 : elements >= 2500 && *n >= 4 * *m;
  if (*m < 2 || !faster || *lda < *m || *lwork < least_work) return published(m, n, a, lda, tau, work, lwork, info);
  reverse(*m, *n, a, *lda);
  factor(m, n, a, lda, tau, work, lwork, info);
  reverse(*m, *n, a, *lda);
  std::reverse(tau, tau + std::min(*m, *n));
}

template <class T>
void geqlf(ozr_in m, ozr_in n, T* a, ozr_in lda, T* tau, T* work, ozr_in lwork, int64_t* info) {
  factor_reversed(
      m, n, a, lda, tau, work, lwork, info, *n, [](auto... x) { entry::geqrf(x...); },
      [](auto... x) { kernel::geqlf(x...); });
}

template <class T>
void gerqf(ozr_in m, ozr_in n, T* a, ozr_in lda, T* tau, T* work, ozr_in lwork, int64_t* info) {
  factor_reversed(
      m, n, a, lda, tau, work, lwork, info, *m, [](auto... x) { gelqf(x...); }, [](auto... x) { kernel::gerqf(x...); });
}

}  // namespace

#define EXPORT_ROUTINE(name, routine, T)                                                                         \
  extern "C" OZR_API void ozr_lapack_##name(ozr_in m, ozr_in n, T* a, ozr_in lda, T* tau, T* work, ozr_in lwork, \
                                            int64_t* info) {                                                     \
    const core::CallReport report("ozr_lapack_" #name);                                                          \
    routine(m, n, a, lda, tau, work, lwork, info);                                                               \
  }
#define EXPORT(p, T)                 \
  EXPORT_ROUTINE(p##gelqf, gelqf, T) \
  EXPORT_ROUTINE(p##geqlf, geqlf, T) \
  EXPORT_ROUTINE(p##gerqf, gerqf, T)
OZR_FOR_ELEMENTS(EXPORT)
