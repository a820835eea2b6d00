// getrf: LU factorization with partial pivoting, A = P*L*U.
#include "lapack/lu/panel_lu.h"

namespace ozr::lapack {
namespace {

template <class T>
void getrf(ozr_in m, ozr_in n, T* a, ozr_in lda, int64_t* ipiv, int64_t* info) {
  *info = *m < 0 ? -1 : *n < 0 ? -2 : *lda < std::max<int64_t>(1, *m) ? -4 : 0;
  if (rejected<T>("GETRF", *info) || *m == 0 || *n == 0) return;

  const int64_t least = std::min(*m, *n), width = tuning<T>(query::block_size, "GETRF", " ", least);
  const Panels panels{*n, least, width};
  if (tuning<T>(query::crossover, "GETRF", " ", least) == 0 && width < least) {
    const int64_t threads = std::min<int64_t>(ozr_serv_get_max_threads(), panels.count());
    PanelLu<T> work{*m, a, *lda, ipiv, panels};
    if (threads > 1 && factor_on_team(work, threads, info)) return;
  }
  kernel::getrf(m, n, a, lda, ipiv, info);
}

}  // namespace

#define EXPORT(p, T) OZR_EXPORT(void, ozr_lapack_##p##getrf, getrf<T>, ozr_in, ozr_in, T*, ozr_in, int64_t*, int64_t*)
OZR_FOR_ELEMENTS(EXPORT)

}  // namespace ozr::lapack
