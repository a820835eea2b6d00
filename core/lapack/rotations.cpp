// Serial side of the sweeps of plane rotations: one after the other.
#include "common/builds.h"
#include "common/letters.h"
#include "core/common/row_strides.h"
#include "core/lapack/kernels.h"

namespace {

using namespace ozr;

// Applies k sweeps in order, as rotations do not commute; sweep j reads its cosines from column 2j
// of cs and its sines from column 2j+1.
template <class T>
void lasr3(ozr_letter side, ozr_letter pivot, ozr_letter direct, ozr_in m, ozr_in n, ozr_in k, const T* cs, ozr_in ldcs,
           T* a, ozr_in lda, T*, const void*, const void*) {
  // Only rotations from the left run along rows, so those from the right pass zero rows here.
  const core::SpreadRows<T> own(is(side, 'L') ? *m : 0, *n, a, *lda);
  for (int64_t j = 0; j < *k; ++j)
    kernel::lasr(side, pivot, direct, m, n, cs + 2 * j * *ldcs, cs + (2 * j + 1) * *ldcs, own.data(), own.ld());
}

}  // namespace

#define EXPORT_AS(name, T) OZR_EXPORT(void, ozr_lapack_x##name, lasr3<T>, OZR_LASR3_TYPES(T))
#define EXPORT(p, T) EXPORT_AS(p##lasr3, T) EXPORT_AS(p##lasr3_csd, T)
OZR_FOR_REAL(EXPORT)
