// Serial side of the reduction of bands to bidiagonal form.
#include "core/lapack/band_bidiagonal.h"

#include "core/common/row_strides.h"
#include "core/lapack/tuning.h"

namespace {

using namespace ozr;

template <class T>
void lasinc(ozr_letter storev, ozr_in job, ozr_in nv, ozr_in nb, ozr_in k1, ozr_in kc, const T* v, ozr_in ldv,
            const T* tau, ozr_in nt, T* t, ozr_in ldt, ozr_in ldw, T* w1, ozr_in ldw1, T* w2, ozr_in ldw2) {
  // The sizes are also divisors: the blocks are counted by dividing by kc, the slots in w1 by
  // dividing by ldw. Any size below 1 leaves t as it is.
  if (std::min({*nv, *nb, *k1, *kc, *nt, *ldw}) < 1) return;
  // ldw is the height of one slot in w1, so ldw1 / ldw blocks, but at least one, are built before
  // they are applied.
  kernel::sweep_block_product(storev, *job, *nv, *nb, *k1, *kc, v, *ldv, tau, *nt, t, *ldt, *ldw, w1, *ldw1, w2, *ldw2)
      .run(Team{});
}

// The arguments are sound.
template <class T>
void gbbrdm(ozr_letter vect, ozr_in job, ozr_in m, ozr_in n, ozr_in ncc, ozr_in kl, ozr_in ku, T* ab, ozr_in ldab, T* q,
            ozr_in ldq, T* pt, ozr_in ldpt, T*, ozr_in, T* work, ozr_in, int64_t* info) {
  const char letter = static_cast<char>(*vect | 32);
  const bool wants_q = letter == 'q' || letter == 'b', wants_pt = letter == 'p' || letter == 'b';
  // work starts with the 2*(kl+ku) scratch elements of a step; tauq and taup follow with max(m, n)
  // elements each.
  T *const tauq = work + 2 * (*kl + *ku), *const taup = tauq + std::max(*m, *n);
  const core::SpreadRows<T> own(*m, *n, ab, *ldab);
  const kernel::BandBidiagonal<T> band{*m, *n, *kl, *ku, own.data(), *own.ld(), wants_q, wants_pt, tauq, taup};
  const auto reduce = [&] {
    for (int64_t j = 0; j < band.sweeps(); ++j)
      for (int64_t number = 0; number < band.steps(j); ++number) band.step(j, number, work);
  };
  *info = 0;
  if constexpr (is_complex<T>) {
    reduce();
  } else {
    constexpr int64_t block = 32;
    // With kl = 2 and ku = 3 a block has up to 32 + 5 - 1 = 36 rows, so the first work array holds
    // 36 * 36 elements.
    const kernel::BandTransforms<T> transforms(band, *job, *ncc, block, wants_q || wants_pt ? 1 : 0);
    // Tested before reduce(), so that a failed allocation returns while the band is still
    // unreduced.
    if (!transforms) {
      *info = -100;
      return;
    }
    // Must come first: left() and right() read the reflectors that the steps leave in the band and
    // in tauq and taup.
    reduce();
    const auto serial = [](auto... arguments) { kernel::lasinc(arguments...); };
    if (wants_q) transforms.left(q, *ldq, serial);
    if (wants_pt) transforms.right(pt, *ldpt, serial);
  }
  // Writes 2n-1 numbers from the start of work, over the scratch and possibly tauq and taup, so
  // nothing may need these any more.
  band.copy_result(work);
}

}  // namespace

#define EXPORT_LASINC(p, T) OZR_EXPORT(void, ozr_lapack_x##p##lasinc, lasinc<T>, OZR_LASINC_TYPES(T))
OZR_FOR_REAL(EXPORT_LASINC)

#define EXPORT_GBBRDM(p, T) OZR_EXPORT(void, ozr_lapack_x##p##gbbrdm, gbbrdm<T>, OZR_GBBRDM_TYPES(T))
OZR_FOR_ELEMENTS(EXPORT_GBBRDM)
