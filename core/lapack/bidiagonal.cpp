// Reduction of a general matrix to bidiagonal form, ?gebrd: panels and the updates that follow them run on
// all threads through their entries.
#include <algorithm>

#include "common/builds.h"
#include "common/work.h"
#include "core/common/row_strides.h"
#include "core/lapack/kernels.h"
#include "core/lapack/threads.h"
#include "core/lapack/tuning.h"
#include "core/service/call_report.h"
#include "core/service/local_threads.h"
#include "ozr/transpose.h"

namespace {

using namespace ozr;

template <class T>
int64_t tuning(int64_t query, int64_t m, int64_t n) {
  const int64_t none = -1;
  const char name[] = {static_cast<char>(letter<T> - 32), 'G', 'E', 'B', 'R', 'D'};
  return ozr_lapack_ilaenv(&query, name, " ", &m, &n, &none, &none, sizeof name, 1);
}

template <class T>
void gebrd(ozr_in m, ozr_in n, T* matrix, ozr_in ld, real_t<T>* d, real_t<T>* e, T* tauq, T* taup, T* work,
           ozr_in lwork, int64_t* info) {
  constexpr int64_t small = 2000;  // elements
  const int64_t order = std::min(*m, *n), longer = std::max(*m, *n), nb = tuning<T>(query::block_size, *m, *n);
  const int64_t crossover = std::max(nb, tuning<T>(query::crossover, *m, *n));
  const bool sound = order > 0 && *ld >= *m && *lwork >= longer;
  if (sound && order > 1 && *n >= 4 * *m && *m * *n >= small) {  // its adjoint has long columns, which are read faster
    if (const WorkArray<T> adjoint(*m * *n); adjoint) {
      entry::omatcopy('C', 'C', *m, *n, T(1), matrix, *ld, adjoint.data(), *n);
      gebrd(n, m, adjoint.data(), n, d, e, taup, tauq, work, lwork, info);
      return entry::omatcopy('C', 'C', *n, *m, T(1), adjoint.data(), *n, matrix, *ld);
    }
  }
  const WorkArray<T> xy(sound && order > crossover ? (*m + *n) * nb : 0);
  // The published routine reports wrong arguments, answers questions and does small matrices.
  if (!sound || order <= crossover || !xy) return kernel::gebrd(m, n, matrix, ld, d, e, tauq, taup, work, lwork, info);

  // Each panel takes three regions, and in one of them the threads meet for every column.
  constexpr double operations_a_microsecond = 27'000 / (is_complex<T> ? 4 : 1), a_column = 1.5;
  const double operations = 4.0 * order * order * (longer - order / 3.0);
  const int64_t threads = ozr_serv_get_max_threads();
  const int64_t useful = lapack::threads_for(operations / operations_a_microsecond,
                                             {.regions = 3.0 * order / nb, .a_thread = a_column * order});
  const LocalThreads team(useful < threads ? useful : 0);

  const core::SpreadRows<T> own(*m, *n, matrix, *ld);
  T* const a = own.data();
  const ozr_in lda = own.ld();
  T *const x = xy.data(), *const y = x + *m * nb;
  const T one = 1, minus = -1;
  int64_t i = 0;
  for (; order - i > crossover; i += nb) {
    const int64_t rows = *m - i, columns = *n - i, rows_left = rows - nb, columns_left = columns - nb;
    T *const corner = a + i * (*lda + 1), *const rest = corner + nb * (*lda + 1);
    const auto panel = [&](auto labrd) {
      labrd(&rows, &columns, &nb, corner, lda, d + i, e + i, tauq + i, taup + i, x, m, y, n);
    };
    // A team meets twice a column, which takes longer than reading a small matrix.
    if (rows * columns >= 320 * 320) panel([](auto... arguments) { entry::labrd(arguments...); });
    else panel([](auto... arguments) { kernel::labrd(arguments...); });
    entry::gemm("N", "C", &rows_left, &columns_left, &nb, &minus, corner + nb, lda, y + nb, n, &one, rest, lda);
    entry::gemm("N", "N", &rows_left, &columns_left, &nb, &minus, x + nb, m, corner + nb * *lda, lda, &one, rest, lda);
    for (int64_t j = i; j < i + nb; ++j) {
      a[j + j * *lda] = d[j];
      a[*m >= *n ? j + (j + 1) * *lda : j + 1 + j * *lda] = e[j];
    }
  }
  const int64_t rows = *m - i, columns = *n - i;
  kernel::gebd2(&rows, &columns, a + i * (*lda + 1), lda, d + i, e + i, tauq + i, taup + i, work, info);
  const int64_t ask = -1;  // the best work size belongs to the results
  kernel::gebrd(m, n, a, lda, d, e, tauq, taup, work, &ask, info);
}

}  // namespace

#define EXPORT(p, T)                                                                                              \
  extern "C" OZR_API void ozr_lapack_##p##gebrd(ozr_in m, ozr_in n, T* a, ozr_in lda, real_t<T>* d, real_t<T>* e, \
                                                T* tauq, T* taup, T* work, ozr_in lwork, int64_t* info) {         \
    const core::CallReport report("ozr_lapack_" #p "gebrd");                                                      \
    gebrd(m, n, a, lda, d, e, tauq, taup, work, lwork, info);                                                     \
  }
OZR_FOR_ELEMENTS(EXPORT)
