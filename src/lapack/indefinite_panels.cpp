// Panels of symmetric and Hermitian indefinite factorizations on all threads: ?lasyf and ?lahef, ?laspf and
// ?lahpf for packed matrices. core/lapack/indefinite_panel.cpp does the work.
#include "common/road.h"
#include "core/lapack/indefinite_panel.h"
#include "lapack/support.h"

namespace ozr::lapack {
namespace {

// Sends panel factorizations of indefinite matrices either to a serial kernel or to a threaded
// routine. Both templates take the thread count from the service. With one thread the caller's
// pointers go unchanged to the kernel, otherwise sizes go by value, with the count in front, to
// the routine for the storage at hand. The hermitian flag picks the kernel at compile time, and
// the macros at the end bind it to the exported names.
template <class T, bool hermitian>
void full(ozr_letter uplo, ozr_in n, ozr_in nb, int64_t* kb, T* a, ozr_in lda, int64_t* ipiv, T* w, ozr_in ldw,
          int64_t* info) {
  // A Hermitian call that returns on the next line leaves info as it was; kb is untouched in both
  // cases.
  if (!hermitian) *info = 0;
  if (*n < 1 || *nb < 2) return;
  const int64_t threads = ozr_serv_get_max_threads();
  if (threads <= 1) {
    if constexpr (hermitian) return kernel::lahef(uplo, n, nb, kb, a, lda, ipiv, w, ldw, info);
    else return kernel::lasyf(uplo, n, nb, kb, a, lda, ipiv, w, ldw, info);
  }
  OZR_ROAD("lapack.indefinite.full");
  factor_full_panel<T, hermitian>(threads, uplo, *n, *nb, kb, a, *lda, ipiv, w, *ldw, info);
}

template <class T, bool hermitian>
void packed(ozr_letter uplo, ozr_in n, ozr_in nb, int64_t* kb, T* ap, int64_t* ipiv, T* w, ozr_in ldw, int64_t* info) {
  const int64_t threads = std::max<int64_t>(1, ozr_serv_get_max_threads());
  // Here 'T' names no triangle: the call hands back the thread count in info and touches neither
  // matrix nor pivots.
  if (is(uplo, 'T')) {
    *info = threads;
    return;
  }
  if (threads == 1) {
    if constexpr (hermitian) return kernel::lahpf(uplo, n, nb, kb, ap, ipiv, w, ldw, info);
    else return kernel::laspf(uplo, n, nb, kb, ap, ipiv, w, ldw, info);
  }
  OZR_ROAD("lapack.indefinite.packed");
  factor_packed_panel<T, hermitian>(threads, uplo, *n, *nb, kb, ap, ipiv, w, *ldw, info);
}

}  // namespace

#define EXPORT(p, T, on_full, on_packed, hermitian)                                                                 \
  OZR_EXPORT(void, ozr_lapack_##p##on_full, (full<T, hermitian>), ozr_letter, ozr_in, ozr_in, int64_t*, T*, ozr_in, \
             int64_t*, T*, ozr_in, int64_t*)                                                                        \
  OZR_EXPORT(void, ozr_lapack_##p##on_packed, (packed<T, hermitian>), ozr_letter, ozr_in, ozr_in, int64_t*, T*,     \
             int64_t*, T*, ozr_in, int64_t*)
#define SYMMETRIC(p, T) EXPORT(p, T, lasyf, laspf, false)
#define HERMITIAN(p, T) EXPORT(p, T, lahef, lahpf, true)
OZR_FOR_ELEMENTS(SYMMETRIC)
OZR_FOR_COMPLEX(HERMITIAN)

}  // namespace ozr::lapack
