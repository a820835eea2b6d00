// getri, potri and pptri: the inverse from the factors of getrf, potrf and pptrf, by halves or blocks of threaded
// steps.
#include "core/common/row_strides.h"
#include "core/lapack/threads.h"
#include "core/lapack/triangle_by_adjoint.h"
#include "core/service/local_threads.h"
#include "lapack/support.h"
#include "ozr/blas.h"
#include "ozr/gemm.h"
#include "ozr/lapack.h"

namespace ozr::lapack {
namespace {

bool sound(ozr_letter uplo, int64_t n, int64_t lda) { return (is(uplo, 'U') || is(uplo, 'L')) && n > 0 && lda >= n; }

template <class T>
struct ThreadedSteps {
  static constexpr int64_t small = 128;
  static void whole(ozr_letter uplo, int64_t n, T* a, int64_t lda) {
    int64_t info;
    kernel::lauum(uplo, &n, a, &lda, &info);
  }
  static void rank_k(auto... arguments) {
    if constexpr (is_complex<T>) entry::herk(arguments...);
    else entry::syrk(arguments...);
  }
  static void trmm(auto... arguments) { entry::trmm(arguments...); }
};

template <class T>
bool worth_halves(int64_t n) {
  const double order = static_cast<double>(n);
  return threads_for(microseconds_for<T>(order * order * order, 200'000), {.late = 110, .regions = 5}) > 1;
}

template <class T>
void lauum(ozr_letter uplo, ozr_in n, T* a, ozr_in lda, int64_t* info) {
  const core::SpreadColumns<T> own(sound(uplo, *n, *lda) ? *n : 0, *n, a, *lda, uplo);
  a = own.data(), lda = own.ld();
  if (!sound(uplo, *n, *lda) || !worth_halves<T>(*n)) return kernel::lauum(uplo, n, a, lda, info);
  OZR_ROAD("lapack.lauum.halves");
  *info = 0;
  core::multiply_by_adjoint<ThreadedSteps<T>>(is(uplo, 'U'), *n, a, *lda);
}

template <class T>
void potri(ozr_letter uplo, ozr_in n, T* a, ozr_in lda, int64_t* info) {
  if (!sound(uplo, *n, *lda)) return kernel::potri(uplo, n, a, lda, info);
  // One thread alone would have to fetch what the others wrote.
  const LocalThreads alone(worth_halves<T>(*n) ? 0 : 1);
  const core::SpreadColumns<T> own(*n, *n, a, *lda, uplo);
  a = own.data(), lda = own.ld();
  entry::trtri(uplo, "N", n, a, lda, info);
  if (*info == 0) entry::lauum(uplo, n, a, lda, info);
}

template <class T>
void pptri(ozr_letter uplo, ozr_in n, T* ap, int64_t* info) {
  constexpr int64_t small = 8, first = 1;
  const WorkArray<T> full(sound(uplo, *n, *n) && *n > small ? *n * *n : -1);
  if (!full) return kernel::pptri(uplo, n, ap, info);
  const LocalThreads alone(worth_halves<T>(*n) ? 0 : 1);
  entry::tpunpack(uplo, "N", n, ap, &first, &first, n, n, full.data(), n, info);
  entry::potri(uplo, n, full.data(), n, info);
  if (*info == 0) entry::tppack(uplo, "N", n, ap, &first, &first, n, n, full.data(), n, info);
}

// Solves X*L = U^-1, which lies in A, from the last columns to the first. `block` columns of L at a time move to `l`.
template <class T>
void solve_with_lower(int64_t n, T* a, int64_t lda, T* l, int64_t block) {
  const T one = 1, minus = -1;
  for (int64_t first = (n - 1) / block * block; first >= 0; first -= block) {
    const int64_t width = std::min(block, n - first), end = first + width, rest = n - end;
    for (int64_t j = first; j < end; ++j) {
      T* const column = a + j * lda;
      std::copy(column + j + 1, column + n, l + (j - first) * n + j + 1);
      std::fill(column + j + 1, column + n, T(0));
    }
    T* const target = a + first * lda;
    if (rest > 0)
      entry::gemm("N", "N", &n, &width, &rest, &minus, a + end * lda, &lda, l + end, &n, &one, target, &lda);
    entry::trsm("R", "L", "N", "U", &n, &width, &one, l + first, &n, target, &lda);
  }
}

template <class T>
void getri(ozr_in n, T* a, ozr_in lda, ozr_in ipiv, T* work, ozr_in lwork, int64_t* info) {
  // From this order on blocks are up to four times as fast, also on a single thread.
  constexpr int64_t smallest = 8, block = 192;
  constexpr double swaps_a_microsecond = 3300;
  const bool sound = *lda >= *n && *lwork >= *n;
  if (sound && !Pivots::general(*n, ipiv, *n).are_sound()) return void(rejected<T>("GETRI", *info = -4));
  const WorkArray<T> lower(sound && *n >= smallest ? *n * block : -1);
  // The kernel also answers wrong arguments and questions for the workspace.
  if (!lower) return kernel::getri(n, a, lda, ipiv, work, lwork, info);
  OZR_ROAD("lapack.getri.blocks");
  work[0] = work_size<T>(*n);
  // Each step reads what other threads wrote in the one before.
  const double order = static_cast<double>(*n);
  const LocalThreads alone(
      threads_for(microseconds_for<T>(order * order * order, 61'000), {.late = 330, .regions = 6}) <= 1 ? 1 : 0);
  entry::trtri("U", "N", n, a, lda, info);
  if (*info != 0) return;
  solve_with_lower(*n, a, *lda, lower.data(), block);
  run_team(threads_for(order * order / swaps_a_microsecond), [&](Team team) {
    const Range rows = block_split(*n, team.size, team.rank);
    for (int64_t j = *n - 2; j >= 0; --j) {
      T *const column = a + rows.first + j * *lda, *const other = a + rows.first + (ipiv[j] - 1) * *lda;
      if (column != other) std::swap_ranges(column, column + rows.count, other);
    }
  });
}

}  // namespace

#define EXPORT(p, T)                                                                          \
  OZR_EXPORT(void, ozr_lapack_##p##lauum, lauum<T>, ozr_letter, ozr_in, T*, ozr_in, int64_t*) \
  OZR_EXPORT(void, ozr_lapack_##p##potri, potri<T>, ozr_letter, ozr_in, T*, ozr_in, int64_t*) \
  OZR_EXPORT(void, ozr_lapack_##p##pptri, pptri<T>, ozr_letter, ozr_in, T*, int64_t*)         \
  OZR_EXPORT(void, ozr_lapack_##p##getri, getri<T>, ozr_in, T*, ozr_in, ozr_in, T*, ozr_in, int64_t*)
OZR_FOR_ELEMENTS(EXPORT)

}  // namespace ozr::lapack
