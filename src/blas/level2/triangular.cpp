// The triangular matrix-vector product and solve. The product overwrites its input: each thread computes some rows from
// a copy.
#include "blas/level2/gate.h"
#include "common/builds.h"
#include "common/road.h"
#include "common/team.h"
#include "common/work.h"
#include "core/blas/kernels.h"

namespace ozr::blas {
namespace {

template <class T>
constexpr const char* trmv_name = letter<T> == 's'   ? "STRMV"
                                  : letter<T> == 'd' ? "DTRMV"
                                  : letter<T> == 'c' ? "CTRMV"
                                                     : "ZTRMV";

bool one_of(ozr_letter option, const char* letters) {
  for (; *letters; ++letters)
    if ((*option | 32) == *letters) return true;
  return false;
}

// Rows `mine` of x := op(A) * x. Beyond their own square of the triangle they need the old x, which is in `old`.
template <class T>
void rows_of_product(ozr_letter uplo, ozr_letter trans, ozr_letter diag, int64_t n, const T* a, ozr_in lda, T* x,
                     ozr_in incx, const T* old, Range mine) {
  const bool plain = one_of(trans, "n"), later = one_of(uplo, "u") == plain;
  const Range others = later ? Range{mine.end(), n - mine.end()} : Range{0, mine.first};
  const Range &rows = plain ? mine : others, &columns = plain ? others : mine;
  T* to = slice_base(x, n, *incx, mine);
  const T one = 1;
  const int64_t unit = 1;
  kernel::trmv(uplo, trans, diag, &mine.count, a + mine.first * (*lda + 1), lda, to, incx);
  if (others.empty()) return;
  kernel::gemv(trans, &rows.count, &columns.count, &one, a + rows.first + columns.first * *lda, lda, old + others.first,
               &unit, &one, to, incx);
}

template <class T>
void trmv(ozr_letter uplo, ozr_letter trans, ozr_letter diag, ozr_in n, const T* a, ozr_in lda, T* x, ozr_in incx) {
  if (*n < 1) return;
  const auto whole = [&] { kernel::trmv(uplo, trans, diag, n, a, lda, x, incx); };
  const bool sound = one_of(uplo, "ul") && one_of(trans, "ntc") && one_of(diag, "un") && *lda >= *n && *incx != 0;
  const int64_t threads = sound ? triangle_threads<T>(*n, 1) : 1;
  if (threads <= 1) return whole();
  const WorkArray<T> old(*n);
  if (old.missing(trmv_name<T>)) return whole();
  OZR_ROAD("blas.trmv.rows");
  const int64_t one = 1;
  kernel::copy(n, x, incx, old.data(), &one);
  // The first half of the threads takes a third of the rows where the long ones come first, else two thirds.
  const bool long_first = one_of(uplo, "u") == one_of(trans, "n");
  const int64_t share = *n <= 1024 ? *n / 2 : long_first ? *n / 3 : 2 * *n / 3;
  const core::DataCall call(threads, {core::Elements::matrix(*n, *n, a, *lda)});
  run_team(call.threads(), [&](Team team) {
    const Range mine = block_split(threads, team.size, team.rank);
    for (int64_t part = mine.first; part < mine.end(); ++part) {
      const Range rows = two_group_split(*n, share, threads, part);
      if (!rows.empty()) rows_of_product(uplo, trans, diag, *n, a, lda, x, incx, old.data(), rows);
    }
  });
}

// The solve runs on one thread: every row waits for the one before.
template <class T>
void trsv(ozr_letter uplo, ozr_letter trans, ozr_letter diag, ozr_in n, const T* a, ozr_in lda, T* x, ozr_in incx) {
  if (*n > 0) kernel::trsv(uplo, trans, diag, n, a, lda, x, incx);
}

}  // namespace

#define EXPORT(p, T)                                                                                              \
  OZR_EXPORT(void, ozr_blas_##p##trmv, trmv<T>, ozr_letter, ozr_letter, ozr_letter, ozr_in, const T*, ozr_in, T*, \
             ozr_in)                                                                                              \
  OZR_EXPORT(void, ozr_blas_##p##trsv, trsv<T>, ozr_letter, ozr_letter, ozr_letter, ozr_in, const T*, ozr_in, T*, \
             ozr_in)
OZR_FOR_ELEMENTS(EXPORT)

}  // namespace ozr::blas
