// getrfnpi: LU factorization without pivoting of the leading columns; the others are updated, which leaves the Schur
// complement behind.
#include "core/service/service.h"
#include "lapack/lu/panel_lu.h"

namespace ozr::lapack {
namespace {

template <class T>
void getrfnpi(ozr_in m, ozr_in n, ozr_in nfact, T* a, ozr_in lda, int64_t* info) {
  constexpr int64_t worthwhile = 1000;  // columns to factor
  const int64_t least = std::min(*m, *n);
  const bool valid = *nfact <= least && *lda >= *m;  // the serial kernel reports what is wrong
  if (valid && *nfact >= worthwhile) {
    const int64_t threads = ozr_serv_get_max_threads(),
                  width = tuning<T>(query::block_size, "GETRF", " ", *m, *n, threads);
    const Panels panels{*n, *nfact, width};
    PanelLu<T> work{*m, a, *lda, nullptr, panels};
    const bool worth_a_team = threads > 1 && width > 1 && least > 2 * width && ozr_serv_cpu_detect() >= cpu::avx2;
    const int64_t lead = tuning<T>(query::step_threads, "GETRF", " ", threads);
    if (worth_a_team && factor_on_team(work, std::min(threads, panels.count()), lead, info)) return;
  }
  kernel::getrfnpi(m, n, nfact, a, lda, info);
}

}  // namespace

#define EXPORT(p, T) \
  OZR_EXPORT(void, ozr_lapack_##p##getrfnpi, getrfnpi<T>, ozr_in, ozr_in, ozr_in, T*, ozr_in, int64_t*)
OZR_FOR_ELEMENTS(EXPORT)

}  // namespace ozr::lapack
