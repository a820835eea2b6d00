// Serial side of the reduction of bands to tridiagonal form.
#include "common/work.h"
#include "core/lapack/kernels.h"
#include "core/lapack/sweep_reflectors.h"

namespace {

using namespace ozr;

template <class T>
void laeh2(ozr_in n, ozr_in m, ozr_in kd, const T* tau, const T* v, ozr_in ldv, T* q, ozr_in ldq, T* work) {
  kernel::SweepReflectors<T>{*m, *kd, tau, v, *ldv}.apply(*n, q, *ldq, work);
}

// Hands the reduction to sbtrd with scratch of its own; the caller's work only receives the answer
// to a size query.
template <class T>
void sbrdb(ozr_letter vect, ozr_letter uplo, ozr_in n, ozr_in kd, T* ab, ozr_in ldab, real_t<T>* d, real_t<T>* e, T* q,
           ozr_in ldq, T* work, ozr_in lwork, int64_t* info) {
  *info = 0;
  // An lwork of -1 asks for the size: n, or 1 for an empty matrix. The matrix arguments are not
  // touched.
  if (*lwork == -1) {
    *work = T(std::max<int64_t>(1, *n));
    return;
  }
  const WorkArray<T> own(std::max<int64_t>(1, *n));
  // sbtrd gets the n elements allocated here, so lwork has no influence on the reduction. If the
  // allocation fails, info is -100 and ab, d, e and q stay as they were.
  if (own) kernel::sbtrd(vect, uplo, n, kd, ab, ldab, d, e, q, ldq, own.data(), info);
  else *info = -100;
}

}  // namespace

#define EXPORT_LAEH2(p, T) \
  OZR_EXPORT(void, ozr_lapack_x##p##laeh2, laeh2<T>, ozr_in, ozr_in, ozr_in, const T*, const T*, ozr_in, T*, ozr_in, T*)
OZR_FOR_ELEMENTS(EXPORT_LAEH2)

#define EXPORT_SBRDB(name, T)                                                                                   \
  OZR_EXPORT(void, ozr_lapack_##name, sbrdb<T>, ozr_letter, ozr_letter, ozr_in, ozr_in, T*, ozr_in, real_t<T>*, \
             real_t<T>*, T*, ozr_in, T*, ozr_in, int64_t*)
EXPORT_SBRDB(ssbrdb, float)
EXPORT_SBRDB(dsbrdb, double)
EXPORT_SBRDB(chbrdb, cfloat)
EXPORT_SBRDB(zhbrdb, cdouble)
