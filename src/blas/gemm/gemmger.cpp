// Products with a depth of one: the columns of C are cut into pieces of at least 32.
#include "common/builds.h"
#include "common/road.h"
#include "common/splits.h"
#include "common/team.h"
#include "core/blas/kernels.h"
#include "core/service/service.h"
#include "ozr/serv.h"

namespace ozr::blas {
namespace {

// Some reproducibility modes want one thread.
bool mode_allows_threads() {
  const int32_t mode = ozr_serv_cbwr_get(1), branch = ozr_serv_cbwr_get_auto_branch();
  return !(mode >= 3 && mode <= 7) && !(mode == 2 && branch >= 4 && branch <= 7);
}

int64_t pieces_of(int64_t n) {
  if (n < 128 || ozr_serv_tarvo_cpu() == 0 || ozr_serv_cpu_detect() < 2 || !mode_allows_threads()) return 1;
  const int64_t threads = ozr_serv_domain_get_max_threads(OZR_DOMAIN_BLAS);
  return n > 32 * threads ? threads : n / 32;
}

template <class T>
void gemmger(ozr_letter transa, ozr_letter transb, ozr_in m, ozr_in n, const T* alpha, const T* x, ozr_in incx,
             const T* y, ozr_in incy, const T* beta, T* c, ozr_in ldc) {
  if (*n <= 0) return;
  const int64_t pieces = pieces_of(*n);
  if (pieces <= 1) return kernel::gemmger(transa, transb, m, n, alpha, x, incx, y, incy, beta, c, ldc);
  OZR_ROAD("gemmger.columns");
  run_team(pieces, [&](Team team) {
    const Range r = ceil_chunks(*n, team.size, team.rank);
    if (r.empty()) return;
    kernel::gemmger(transa, transb, m, &r.count, alpha, x, incx, slice_base(y, *n, *incy, r), incy, beta,
                    c + r.first * *ldc, ldc);
  });
}

}  // namespace
}  // namespace ozr::blas

#define EXPORT(p, T)                                                                                             \
  OZR_EXPORT(void, ozr_blas_##p##gemmger, ozr::blas::gemmger<T>, ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, \
             const T*, ozr_in, const T*, ozr_in, const T*, T*, ozr_in)
OZR_FOR_ELEMENTS(EXPORT)
