// The published QZ iteration for pairs of complex matrices. A pair that is not finite never converges, and would take
// all the sweeps that it may: it ends at once. That goes for all of it, as eigenvalues and elements of vectors lie
// outside the rows to iterate on, too.
#include <algorithm>
#include <cmath>
#include <limits>

#include "common/builds.h"
#include "core/lapack/kernels.h"
#include "core/lapack/published.h"

extern "C" void chgeqz_(...), zhgeqz_(...);

namespace {

using namespace ozr;

template <class T>
void hgeqz(ozr_letter job, ozr_letter compq, ozr_letter compz, ozr_in n, ozr_in ilo, ozr_in ihi, T* h, ozr_in ldh, T* t,
           ozr_in ldt, T* alpha, T* beta, T* q, ozr_in ldq, T* z, ozr_in ldz, T* work, ozr_in lwork, real_t<T>* rwork,
           int64_t* info) {
  using R = real_t<T>;
  const auto published = [&](ozr_in room) {
    core::call_lapack(std::is_same_v<T, cfloat> ? &chgeqz_ : &zhgeqz_, job, compq, compz, n, ilo, ihi, h, ldh, t, ldt,
                      alpha, beta, q, ldq, z, ldz, work, room, rwork, info);
  };
  const int64_t question = -1;
  const bool sound = *ilo > 0 && *ihi >= *ilo && *ihi <= *n && *ldh >= *n && *ldt >= *n && *lwork >= *n;
  const auto finite = [&](const T* m, ozr_in ld) { return std::isfinite(kernel::lanhs("F", n, m, ld, rwork)); };
  if (!sound || (finite(h, ldh) && finite(t, ldt))) return published(lwork);

  published(&question);  // reports what else is wrong
  if (*info != 0) return;
  const T unknown = std::numeric_limits<R>::quiet_NaN();
  std::fill_n(alpha, *n, unknown);
  std::fill_n(beta, *n, unknown);
  *info = *n;
}

}  // namespace

#define EXPORT(p, T)                                                                                                 \
  OZR_EXPORT(void, ozr_lapack_x##p##hgeqz, hgeqz<T>, ozr_letter, ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, T*, \
             ozr_in, T*, ozr_in, T*, T*, T*, ozr_in, T*, ozr_in, T*, ozr_in, real_t<T>*, int64_t*)
OZR_FOR_COMPLEX(EXPORT)
