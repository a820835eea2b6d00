// Panels of the reduction of a full matrix to bidiagonal form. core/lapack/bidiagonal.cpp is the driver.
#include "lapack/bidiagonal/panel.h"

namespace ozr::lapack {
namespace {

// Takes the threaded panel only if there are two threads or more and n reaches the tuned
// crossover; otherwise the serial kernel does the same job.
template <class T>
void labrd(ozr_in m, ozr_in n, ozr_in nb, T* a, ozr_in lda, real_t<T>* d, real_t<T>* e, T* tauq, T* taup, T* x,
           ozr_in ldx, T* y, ozr_in ldy) {
  if (*m < 1 || *n < 1) return;
  const int threads = ozr_serv_get_max_threads();
  if (threads >= 2 && tuning<T>(query::crossover, "LABRD", " ", *m, *n, threads) <= *n) {
    const BidiagonalPanel<T> panel{*m, *n, *nb, a, *lda, d, e, tauq, taup, x, *ldx, y, *ldy};
    // The reduction is false when its memory could not be had. Constructing it leaves the matrix
    // unchanged, so the serial kernel below can still start from the original data.
    if (BidiagonalPanelReduction<T> reduction(panel, threads); reduction) {
      OZR_ROAD("lapack.labrd");
      return reduction.run();
    }
  }
  kernel::labrd(m, n, nb, a, lda, d, e, tauq, taup, x, ldx, y, ldy);
}

}  // namespace

#define EXPORT(p, T)                                                                                                \
  OZR_EXPORT(void, ozr_lapack_##p##labrd, labrd<T>, ozr_in, ozr_in, ozr_in, T*, ozr_in, real_t<T>*, real_t<T>*, T*, \
             T*, T*, ozr_in, T*, ozr_in)
OZR_FOR_ELEMENTS(EXPORT)

}  // namespace ozr::lapack
