// laswp: row interchanges, each thread on its own columns.
#include "core/lapack/threads.h"
#include "lapack/support.h"

namespace ozr::lapack {
namespace {

constexpr int64_t serial_columns = 128;
constexpr double swaps_a_microsecond = 1700;

template <class T>
void laswp(ozr_in n, T* a, ozr_in lda, ozr_in k1, ozr_in k2, ozr_in ipiv, ozr_in incx) {
  const int64_t steps = *k2 - *k1 + 1;
  if (*n < 1 || steps < 1 || *incx == 0) return;
  const int64_t rows = *n > 1 ? *lda : std::numeric_limits<int64_t>::max();  // a single column needs no lda
  // All pivots are checked before the first swap, so that a wrong one leaves the matrix as it was.
  for (int64_t i = 0; i < steps; ++i) {
    const int64_t pivot = ipiv[*k1 - 1 + i * std::abs(*incx)];
    if (pivot < 1 || pivot > rows) return void(rejected<T>("LASWP", -6));
  }
  const int64_t threads = *n <= serial_columns ? 1 : threads_for(static_cast<double>(*n * steps) / swaps_a_microsecond);
  if (threads <= 1) return kernel::laswp(n, a, lda, k1, k2, ipiv, incx);
  OZR_ROAD("lapack.laswp.columns");
  run_team(threads, [&](Team team) {
    const Range r = block_split(*n, team.size, team.rank);
    if (!r.empty()) kernel::laswp(&r.count, a + r.first * *lda, lda, k1, k2, ipiv, incx);
  });
}

}  // namespace

#define EXPORT(p, T) \
  OZR_EXPORT(void, ozr_lapack_##p##laswp, laswp<T>, ozr_in, T*, ozr_in, ozr_in, ozr_in, ozr_in, ozr_in)
OZR_FOR_ELEMENTS(EXPORT)

}  // namespace ozr::lapack
