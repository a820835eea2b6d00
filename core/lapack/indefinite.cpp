// Symmetric and Hermitian indefinite factorizations, ?sytrf, ?hetrf, ?sptrf and ?hptrf: panel after panel,
// each by a call of the entry, which runs on all threads. Also the serial panels.
#include <algorithm>

#include "common/letters.h"
#include "common/work.h"
#include "core/blas/pivot.h"
#include "core/blas/symmetric_columns.h"
#include "core/common/row_strides.h"
#include "core/lapack/indefinite_panel.h"
#include "core/lapack/kernels.h"
#include "core/lapack/published.h"
#include "core/lapack/tuning.h"
#include "core/lapack/work_size.h"
#include "core/service/call_report.h"
#include "core/service/local_threads.h"

namespace {

using namespace ozr;

// The serial form of the panel: always one thread, whatever the settings are.
template <class T, bool hermitian>
void full_panel(ozr_letter uplo, ozr_in n, ozr_in nb, int64_t* kb, T* a, ozr_in lda, int64_t* ipiv, T* w, ozr_in ldw,
                int64_t* info) {
  lapack::factor_full_panel<T, hermitian>(1, uplo, *n, *nb, kb, a, *lda, ipiv, w, *ldw, info);
}
template <class T, bool hermitian>
void packed_panel(ozr_letter uplo, ozr_in n, ozr_in nb, int64_t* kb, T* ap, int64_t* ipiv, T* w, ozr_in ldw,
                  int64_t* info) {
  // Option "T" asks for the number of threads and touches no matrix. factor_packed() sizes its
  // work array by the answer, which is 1 here.
  if (is(uplo, 't')) *info = 1;
  else lapack::factor_packed_panel<T, hermitian>(1, uplo, *n, *nb, kb, ap, ipiv, w, *ldw, info);
}

// Calls panel(first column, order of the rest, kb, its pivots, info) until no column is left. Gives the first
// column of zeros.
template <class Panel>
int64_t all_panels(bool upper, int64_t n, int64_t* ipiv, Panel panel) {
  // Lower triangles lose columns at the front, so first moves on with done. Upper ones lose them
  // at the end: first stays 0 and only the order shrinks. Each panel must finish at least one
  // column, or the loop would not end.
  int64_t zero_column = 0;
  for (int64_t done = 0, kb = 0; done < n; done += kb) {
    const int64_t first = upper ? 0 : done;
    int64_t info = 0;
    panel(first, n - done, &kb, ipiv + first, &info);
    // Only the first report is kept. Upper triangles are worked from the last column back, so
    // there it is the one found first, not the one with the lowest number.
    if (info > 0 && zero_column == 0) zero_column = first + info;
    // A lower panel counts rows from its own corner. The sign marks a block of two and has to
    // survive: with first = 64, 3 becomes 67 and -3 becomes -67.
    for (int64_t k = first; k < (upper ? 0 : first + kb); ++k) ipiv[k] += ipiv[k] > 0 ? first : -first;
  }
  return zero_column;
}

// Whether a pivot may be so small that its reciprocal overflows: the published code multiplies by it. Then a row has
// tiny elements only, the diagonal one among them.
template <class T>
bool may_have_tiny_pivots(bool upper, int64_t n, const T* a, int64_t lda) {
  using R = real_t<T>;
  // The bound is about 1e-292 in double precision.
  const auto tiny = [](const T& x) {
    return core::size_of(x) < std::numeric_limits<R>::min() / std::numeric_limits<R>::epsilon();
  };
  for (int64_t k = 0; k < n; ++k) {
    if (!tiny(a[k * (lda + 1)])) continue;
    // Element i of row k, read from the stored triangle: from column k on one side of the
    // diagonal, from row k on the other.
    const auto beside = [&](int64_t i) { return upper == (i < k) ? a[i + k * lda] : a[k + i * lda]; };
    // A row of nothing but zeros does not count, as it has no pivot to invert.
    bool zero = a[k * (lda + 1)] == T(0);
    int64_t i = 0;
    // Stops at the first element that is not tiny, so for ordinary matrices the search is short.
    for (; i < n && (i == k || tiny(beside(i))); ++i) zero &= i == k || beside(i) == T(0);
    if (i == n && !zero) return true;
  }
  return false;
}

template <class T, bool hermitian>
void factor_unblocked(void (*published)(...), ozr_letter uplo, ozr_in n, T* a, ozr_in lda, int64_t* ipiv,
                      int64_t* info) {
  const bool upper = is(uplo, 'u'), sound = (upper || is(uplo, 'l')) && *n > 0 && *lda >= *n;
  const int64_t nb = std::max<int64_t>(2, *n);
  // A size of -1 leaves w empty. Wrong arguments, matrices without tiny rows and a failed
  // allocation thus all end in the published routine.
  const WorkArray<T> w(sound && may_have_tiny_pivots(upper, *n, a, *lda) ? nb * *n : -1);
  if (!w) return core::call_lapack(published, uplo, n, a, lda, ipiv, info);
  if constexpr (hermitian) kernel::make_diagonal_real(*n, kernel::FullColumns<T>{a, *lda});
  int64_t done;
  // nb is at least n, so this one panel finishes every column and done needs no look.
  lapack::factor_full_panel<T, hermitian>(1, uplo, *n, nb, &done, a, *lda, ipiv, w.data(), *n, info);
}

int64_t block_size(const char* routine, ozr_letter uplo, int64_t n) {
  const int64_t query = query::block_size, none = -1;
  // A panel needs room for a pivot block of two columns. With a width of 1 it would finish none,
  // and all_panels() would go round for ever.
  return std::max<int64_t>(2, ozr_lapack_ilaenv(&query, routine, uplo, &n, &none, &none, &none, 6, 1));
}

template <class T, bool hermitian>
void factor(void (*published)(...), ozr_letter uplo, ozr_in n, T* a, ozr_in lda, int64_t* ipiv, T* work, ozr_in lwork,
            int64_t* info) {
  const bool question = *lwork == -1;
  const bool sound = (is(uplo, 'u') || is(uplo, 'l')) && *n >= 0 && *lda >= std::max<int64_t>(1, *n);
  // A work size below 1 is an error unless it is the question -1; the published routine reports
  // it.
  if (!sound || (*lwork < 1 && !question))
    return core::call_lapack(published, uplo, n, a, lda, ipiv, work, lwork, info);
  const int64_t nb = block_size(hermitian ? "?HETRF" : "?SYTRF", uplo, *n);
  // One panel of nb columns with n rows each: n = 100 and nb = 64 need 6400 elements.
  const int64_t needed = std::max<int64_t>(1, *n * nb);
  *info = 0;
  work[0] = lapack::work_size<T>(needed);
  if (question) return;

  constexpr int64_t worth_panels = 24;
  WorkArray<T> own;
  // A caller's array that is too small is replaced by one of our own, but only from the order on
  // where panels are used.
  if (*lwork < needed && *n >= worth_panels) own = WorkArray<T>(needed);
  T* const w = *lwork < needed ? own.data() : work;
  // Without room for a panel the unblocked kernel still gives a factorization, as it needs no work
  // array.
  if (*n < worth_panels || !w) {
    if constexpr (hermitian) return kernel::hetf2(uplo, n, a, lda, ipiv, info);
    else return kernel::sytf2(uplo, n, a, lda, ipiv, info);
  }
  // From here on a and lda mean the spread columns, so spread has to outlive the panels.
  const core::SpreadColumns<T> spread(*n, *n, a, *lda, uplo);
  a = spread.data(), lda = spread.ld();
  if constexpr (hermitian) kernel::make_diagonal_real(*n, kernel::FullColumns<T>{a, *lda});
  *info = all_panels(is(uplo, 'u'), *n, ipiv,
                     [&](int64_t first, int64_t order, int64_t* kb, int64_t* pivots, int64_t* zero_column) {
                       // For upper triangles first is 0 and this is a itself; the smaller order
                       // alone leaves out the finished columns.
                       T* const rest = a + first * (*lda + 1);
                       if constexpr (hermitian)
                         entry::lahef(uplo, &order, &nb, kb, rest, lda, pivots, w, n, zero_column);
                       else entry::lasyf(uplo, &order, &nb, kb, rest, lda, pivots, w, n, zero_column);
                     });
  // Written again, because the panels may have used work as their scratch.
  work[0] = lapack::work_size<T>(needed);
}

template <class T, bool hermitian>
void factor_packed(ozr_letter uplo, ozr_in n, T* ap, int64_t* ipiv, int64_t* info) {
  int64_t nb = block_size(hermitian ? "?HPTRF" : "?SPTRF", uplo, *n);
  // Serves both for the question "T" and for the panels. nb is captured by reference, so a later,
  // narrower width takes effect here too.
  const auto panel = [&](ozr_letter option, int64_t order, int64_t* kb, T* rest, int64_t* pivots, T* w,
                         int64_t* answer) {
    if constexpr (hermitian) entry::lahpf(option, &order, &nb, kb, rest, pivots, w, n, answer);
    else entry::laspf(option, &order, &nb, kb, rest, pivots, w, n, answer);
  };
  const bool upper = is(uplo, 'u'), sound = (upper || is(uplo, 'l')) && *n > 0;
  int64_t threads = 0, kb = 0;
  // The answer comes back in the place of info; no work array is needed for it.
  if (sound) panel("T", *n, &kb, ap, ipiv, nullptr, &threads);
  const LocalThreads same(threads);  // for all panels: other callers may change the settings, and w would be too small
  // nb columns for the panel times D, nb for the panel in full storage and nb for each thread's
  // tiles. With n = 100, nb = 32 and 4 threads that is 100 * 32 * 6 = 19200 elements.
  WorkArray<T> w(sound ? *n * nb * (threads + 2) : -1);
  if (sound && !w) {  // narrow panels need little, and the published code writes outside ap where it finds a NaN
    // Two is the narrowest panel that still has room for a block of two.
    nb = 2;
    w = WorkArray<T>(*n * nb * (threads + 2));
  }
  if (!w) {  // also wrong arguments
    if constexpr (hermitian) return kernel::hptrf(uplo, n, ap, ipiv, info);
    else return kernel::sptrf(uplo, n, ap, ipiv, info);
  }
  if constexpr (hermitian) kernel::make_diagonal_real(*n, kernel::PackedColumns<T>{ap, *n, upper});
  *info = all_panels(upper, *n, ipiv,
                     [&](int64_t first, int64_t order, int64_t* done, int64_t* pivots, int64_t* zero_column) {
                       // Skips the packed columns already finished, which get shorter by one each:
                       // with n = 5 and first = 2 it is 5 + 4 = 9. For upper triangles it is 0, as
                       // their remaining columns lie at the front.
                       T* const rest = ap + first * (2 * *n - first + 1) / 2;
                       panel(uplo, order, done, rest, pivots, w.data(), zero_column);
                     });
}

}  // namespace

#define FULL_PANEL(T) ozr_letter, ozr_in, ozr_in, int64_t*, T*, ozr_in, int64_t*, T*, ozr_in, int64_t*
#define PACKED_PANEL(T) ozr_letter, ozr_in, ozr_in, int64_t*, T*, int64_t*, T*, ozr_in, int64_t*
#define PANELS(p, T, full, packed, hermitian)                                              \
  OZR_EXPORT(void, ozr_lapack_x##p##full, (full_panel<T, hermitian>), FULL_PANEL(T))       \
  OZR_EXPORT(void, ozr_lapack_x##p##packed, (packed_panel<T, hermitian>), PACKED_PANEL(T)) \
  OZR_REPORTED_ENTRY(ozr_lapack_##p##packed, ozr_lapack_x##p##packed, void, PACKED_PANEL(T))
// The full driver hands the published routine on as its fallback for wrong arguments; the packed
// one falls back on the kernel.
#define DRIVERS(p, T, full, packed, hermitian)                                                                      \
  extern "C" void p##full##_(...);                                                                                  \
  extern "C" OZR_API void ozr_lapack_##p##full(ozr_letter uplo, ozr_in n, T* a, ozr_in lda, int64_t* ipiv, T* work, \
                                               ozr_in lwork, int64_t* info) {                                       \
    const core::CallReport report("ozr_lapack_" #p #full);                                                          \
    factor<T, hermitian>(p##full##_, uplo, n, a, lda, ipiv, work, lwork, info);                                     \
  }                                                                                                                 \
  extern "C" OZR_API void ozr_lapack_##p##packed(ozr_letter uplo, ozr_in n, T* ap, int64_t* ipiv, int64_t* info) {  \
    const core::CallReport report("ozr_lapack_" #p #packed);                                                        \
    factor_packed<T, hermitian>(uplo, n, ap, ipiv, info);                                                           \
  }
#define UNBLOCKED(p, T, full, hermitian)                                                                    \
  extern "C" void p##full##_(...);                                                                          \
  extern "C" OZR_API void ozr_lapack_x##p##full(ozr_letter uplo, ozr_in n, T* a, ozr_in lda, int64_t* ipiv, \
                                                int64_t* info) {                                            \
    factor_unblocked<T, hermitian>(p##full##_, uplo, n, a, lda, ipiv, info);                                \
  }
#define SYMMETRIC(p, T) \
  PANELS(p, T, lasyf, laspf, false) UNBLOCKED(p, T, sytf2, false) DRIVERS(p, T, sytrf, sptrf, false)
#define HERMITIAN(p, T) PANELS(p, T, lahef, lahpf, true) UNBLOCKED(p, T, hetf2, true) DRIVERS(p, T, hetrf, hptrf, true)
// Complex types get both sets, since a complex symmetric matrix is not Hermitian and its mirrored
// elements are not conjugated.
OZR_FOR_ELEMENTS(SYMMETRIC)
OZR_FOR_COMPLEX(HERMITIAN)
