// The serial partial factorizations of a packed front.
#include "core/lapack/front.h"

#include "common/work.h"
#include "core/lapack/kernels.h"

namespace {

using namespace ozr;
using lapack::Front, lapack::FrontForm;

template <class T>
void eliminate(const Front<T>& front, T* scratch) {
  const lapack::Panels& panels = front.panels();
  const int64_t factored = panels.factored_count();
  for (int64_t p = 0; p < panels.count(); ++p) {
    const Range rows{0, front.rows_below(p)};
    front.open(p, scratch);
    for (int64_t s = 0; s < std::min(p, factored); ++s) {
      front.apply(s, p, scratch);
      front.apply_rows(s, p, rows, scratch);
    }
    if (p < factored) {
      front.factor(p, scratch);
      front.finish_rows(p, rows, scratch);
    } else {
      front.close(p, scratch);
    }
  }
  for (int64_t p = 0; p < factored; ++p) front.close(p, scratch);
}

template <class T, FrontForm form>
int64_t factor(T* ap, ozr_in n, ozr_in k, T*, T*) {
  constexpr int64_t width = 64, narrow = 16;
  if (*n <= 0 || *k <= 0) return 0;
  if (const WorkArray<T> scratch(Front<T>::scratch_size(width)); scratch) {
    eliminate(Front<T>(ap, {*n, *k, width}, form), scratch.data());
  } else {
    T local[2 * narrow * narrow];
    eliminate(Front<T>(ap, {*n, *k, narrow}, form), local);
  }
  return 0;
}

}  // namespace

#define EXPORT(p, T)                                                                                             \
  OZR_EXPORT(int64_t, ozr_lapack_x##p##spffrt2, (factor<T, FrontForm::reciprocals>), T*, ozr_in, ozr_in, T*, T*) \
  OZR_EXPORT(int64_t, ozr_lapack_x##p##spffrtx, (factor<T, FrontForm::factors>), T*, ozr_in, ozr_in, T*, T*)
OZR_FOR_ELEMENTS(EXPORT)
