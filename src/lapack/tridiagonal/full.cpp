// Reduction of a symmetric or Hermitian matrix in full storage to tridiagonal form: panels, each followed by
// the rank-2k update of the rest, then the unblocked reduction of what remains.
#include "core/lapack/threads.h"
#include "core/service/local_threads.h"
#include "lapack/tridiagonal/panel.h"
#include "lapack/tridiagonal/unblocked.h"
#include "lapack/tridiagonal/update.h"

namespace ozr::lapack {
namespace {

// Reduces a full symmetric or Hermitian matrix to tridiagonal form, panel after panel. sytrd
// leaves small orders to the serial kernel; otherwise latrd reduces nb columns and fills W in
// `work`, PanelUpdate applies both to the remaining matrix, and d and e are written back. An upper
// triangle is consumed from its last columns, a lower one from its first, and sytd3 finishes the
// corner that is left. latrd is also exported by itself.
template <class T>
constexpr const char* sytrd_name = is_complex<T> ? "HETRD" : "SYTRD";

template <class T>
void latrd(ozr_letter uplo, ozr_in n, ozr_in nb, T* a, ozr_in lda, real_t<T>* e, T* tau, T* w, ozr_in ldw) {
  if (*n <= 0) return;
  const bool upper = is(uplo, 'U');
  const int threads = ozr_serv_get_max_threads();
  // The crossover is an upper limit here: larger orders go to the kernel, as do calls for which
  // the reduction finds no memory.
  if (threads >= 2 && tuning<T>(query::crossover, "LATRD", uplo, *n) >= *n) {
    // An upper panel is the last nb columns: n = 100 and nb = 32 start it at column 68.
    const Panel<T> panel{upper, *n, *nb, a + (upper ? *n - *nb : 0) * *lda, *lda, e, tau, w, *ldw};
    if (PanelReduction reduction(panel, kernel::FullColumns<T>{a, *lda}, threads); reduction) {
      OZR_ROAD("lapack.latrd");
      return reduction.run();
    }
  }
  kernel::latrd(uplo, n, nb, a, lda, e, tau, w, ldw);
}

struct Blocks {
  int64_t width, crossover;  // columns before the last `crossover` ones go in panels
};

// The answer {1, n} means no panels at all. A short workspace narrows them to what fits: n = 1000,
// width 64 and lwork 20000 give 20 columns, or no panels if tuning calls that too narrow.
template <class T>
Blocks choose_blocks(ozr_letter uplo, int64_t n, int64_t threads, int64_t width, int64_t lwork) {
  if (width <= 1 || width >= n) return {1, n};
  // A crossover of at least the width leaves one column or more after the last panel, which the
  // write-back of e relies on.
  const int64_t crossover = std::max(width, tuning<T>(query::crossover, sytrd_name<T>, uplo, n, threads));
  if (crossover >= n) return {1, n};
  if (lwork >= n * width) return {width, crossover};
  const int64_t narrow = std::max<int64_t>(lwork / n, 1);
  return {narrow, narrow < tuning<T>(query::least_block_size, sytrd_name<T>, uplo, n) ? n : crossover};
}

template <class T>
void sytrd(ozr_letter uplo, ozr_in n, T* a, ozr_in lda, real_t<T>* d, real_t<T>* e, T* tau, T* work, ozr_in lwork,
           int64_t* info) {
  // The threads meet for each column, which takes longer the more they have read, and each panel takes two regions.
  constexpr double rate = 26'000, columns_a_region = 20;
  const double order = static_cast<double>(*n), operations = 4.0 / 3 * order * order * order;
  const double an_element = is(uplo, 'U') ? 2e-3 : 1.5e-3;
  // For double and n = 2000 this weighs 410 ms of work on one thread against 100 regions and, in
  // an upper triangle, 8 ms for each thread.
  const int64_t threads = threads_for(microseconds_for<T>(operations, rate),
                                      {.regions = order / columns_a_region, .a_thread = an_element * order * order});
  if (threads <= 1 || tuning<T>(query::crossover, sytrd_name<T>, uplo) > *n)
    return kernel::sytrd(uplo, n, a, lda, d, e, tau, work, lwork, info);

  const bool upper = is(uplo, 'U'), query = *lwork == -1;
  *info = !upper && !is(uplo, 'L')          ? -1
          : *n < 0                          ? -2
          : *lda < std::max<int64_t>(1, *n) ? -4
          : *lwork < 1 && !query            ? -9
                                            : 0;
  if (rejected<T>(sytrd_name<T>, *info)) return;
  const int64_t width = tuning<T>(query::block_size, sytrd_name<T>, uplo, *n, threads);
  const T best_work = work_size<T>(std::max<int64_t>(1, width * *n));
  // Answers a query, and is written again at the end because the panels use `work` for W.
  work[0] = best_work;
  if (query || *n == 0) return;

  OZR_ROAD("lapack.sytrd");
  // latrd and the update ask for the number of threads themselves, so a smaller team has to be set
  // here.
  const LocalThreads team(threads < ozr_serv_get_max_threads() ? threads : 0);
  if constexpr (is_complex<T>) kernel::make_diagonal_real(*n, kernel::FullColumns<T>{a, *lda});
  const Blocks blocks = choose_blocks<T>(uplo, *n, threads, width, *lwork);
  // Rounded up, so the rest may be smaller than the crossover: n = 1000, crossover 100 and nb = 32
  // give 29 panels and a rest of 72.
  const int64_t nb = blocks.width, panels = (*n - blocks.crossover + nb - 1) / nb, rest = *n - panels * nb;
  for (int64_t p = 0; p < panels; ++p) {
    // With n = 1000 and nb = 32, the second panel of an upper triangle starts at column 936 and
    // has order 968; that of a lower one starts at 32, also with order 968, and its update at 64.
    const int64_t first = upper ? *n - (p + 1) * nb : p * nb;                           // column of the panel
    const int64_t corner = upper ? 0 : first, order = upper ? first + nb : *n - first;  // the rest with it
    const int64_t after = upper ? 0 : first + nb, left = order - nb;                    // and without
    T* const columns = a + first * *lda;
    {
      const bool ask = upper && (ozr_serv_get_dynamic() & 1);
      // Lives as long as this block, so the limit holds for one panel and its update.
      const LocalThreads step(
          ask ? std::min<int64_t>(tuning<T>(query::step_threads, sytrd_name<T>, uplo, *n, first + 1, threads), threads)
              : 0);
      latrd(uplo, &order, &nb, a + corner * (*lda + 1), lda, e + corner, tau + corner, work, n);
      // Rows of W count from `corner`, those of the matrix from 0, hence the different offsets.
      const PanelUpdate<T> update{upper, left, nb, columns + after, *lda, work + after - corner, *n};
      // Hides the count `rest` within this block.
      T* const rest = a + after * (*lda + 1);
      update.on_blocks(ozr_serv_get_max_threads(), [&](int, Range block) {
        update.apply(block, rest + update.rows(block).first + block.first * *lda, *lda);
      });
    }
    // Only after the update, which needs the leading 1 of each reflector in the places where e
    // goes.
    for (int64_t j = first; j < first + nb; ++j) {
      if (upper) a[j - 1 + j * *lda] = e[j - 1];
      else a[j + 1 + j * *lda] = e[j];
      d[j] = std::real(a[j * (*lda + 1)]);
    }
  }
  const int64_t corner = upper ? 0 : *n - rest;
  int64_t ignored;
  // The order is at least 1 here, and the arguments have been checked, so its info tells nothing
  // new.
  sytd3(uplo, &rest, a + corner * (*lda + 1), lda, d + corner, e + corner, tau + corner, &ignored);
  work[0] = best_work;
}

}  // namespace

#define EXPORT_LATRD(p, T) \
  OZR_EXPORT(void, ozr_lapack_##p##latrd, latrd<T>, ozr_letter, ozr_in, ozr_in, T*, ozr_in, real_t<T>*, T*, T*, ozr_in)
OZR_FOR_ELEMENTS(EXPORT_LATRD)

#define EXPORT_SYTRD(name, T)                                                                                   \
  OZR_EXPORT(void, ozr_lapack_##name, sytrd<T>, ozr_letter, ozr_in, T*, ozr_in, real_t<T>*, real_t<T>*, T*, T*, \
             ozr_in, int64_t*)
EXPORT_SYTRD(ssytrd, float)
EXPORT_SYTRD(dsytrd, double)
EXPORT_SYTRD(chetrd, cfloat)
EXPORT_SYTRD(zhetrd, cdouble)

}  // namespace ozr::lapack
