// Bands in full storage to upper bidiagonal form, ?gbbrdm, and the product of Q and P^T with the reflectors,
// ?lasinc. The steps are in core/lapack/band_bidiagonal.h; here sweeps run one behind the other on all
// threads.
#include "core/common/row_strides.h"
#include "core/lapack/band_bidiagonal.h"
#include "lapack/support.h"
#include "lapack/sweep_pipeline.h"

namespace ozr::lapack {
namespace {

// Goes out through info. The argument checks of gbbrdm end at -16, so a caller can tell the two
// apart.
constexpr int64_t no_memory = -100;

// Builds one product object from the arguments, which the whole team shares; each thread calls run
// on it with its own Team.
template <class T>
void lasinc(ozr_letter storev, ozr_in job, ozr_in nv, ozr_in nb, ozr_in k1, ozr_in kc, const T* v, ozr_in ldv,
            const T* tau, ozr_in nt, T* t, ozr_in ldt, ozr_in ldw, T* w1, ozr_in ldw1, T* w2, ozr_in ldw2) {
  // There is no info argument, so a count below 1 ends the call silently with nothing touched.
  if (std::min({*nv, *nb, *k1, *kc, *nt, *ldw}) < 1) return;
  const auto product = kernel::sweep_block_product(storev, *job, *nv, *nb, *k1, *kc, v, *ldv, tau, *nt, t, *ldt, *ldw,
                                                   w1, *ldw1, w2, *ldw2);
  OZR_ROAD("lapack.lasinc");
  run_team(ozr_serv_get_max_threads(), [&](Team team) { product.run(team); });
}

// Checks the arguments, answers a size query, and hands over to the serial kernel for one thread
// or a short workspace. Otherwise the sweeps run through the pipeline, and for real types the
// reflectors are then applied to Q and P^T.
template <class T>
void gbbrdm(ozr_letter vect, ozr_in job, ozr_in m, ozr_in n, ozr_in ncc, ozr_in kl, ozr_in ku, T* ab, ozr_in ldab, T* q,
            ozr_in ldq, T* pt, ozr_in ldpt, T* c, ozr_in ldc, T* work, ozr_in lwork, int64_t* info) {
  const bool both = is(vect, 'B'), wants_q = both || is(vect, 'Q'), wants_pt = both || is(vect, 'P');
  const bool query = *lwork == -1;
  const int64_t threads = std::max(1, ozr_serv_get_max_threads()), width = *kl + *ku, longer = std::max(*m, *n);
  const int64_t scratch = 2 * width + (is_complex<T> ? longer : 0);  // of a thread
  // Four threads on a real 1000 by 800 matrix with kl = ku = 10 have width 20 and scratch 40, so
  // full is 160 + 1 + 2000 = 2161. The check above already accepts 2 * (1000 + 20) = 2040.
  const int64_t full = scratch * threads + 1 + 2 * longer;
  *info = !wants_q && !wants_pt && !is(vect, 'N')             ? -1
          : *m < 0                                            ? -2
          : *n < 0                                            ? -3
          : *ncc < 0                                          ? -4
          : *kl < 0                                           ? -5
          : *ku < 0                                           ? -6
          : *ldab < *m                                        ? -8
          : *ldq < (wants_q ? std::max<int64_t>(1, *m) : 1)   ? -10
          : *ldpt < (wants_pt ? std::max<int64_t>(1, *n) : 1) ? -12
          : *ldc < 1                                          ? -14
          : !query && *lwork < 2 * (longer + width)           ? -16
                                                              : 0;
  if (rejected<T>("GBBRDM", *info) || *m == 0 || *n == 0) return;
  if (query) {
    *work = work_size<T>(full);
    return;
  }
  // A workspace between the accepted minimum and full is no error, it only costs the threads.
  if (threads == 1 || *lwork < full)
    return kernel::gbbrdm(vect, job, m, n, ncc, kl, ku, ab, ldab, q, ldq, pt, ldpt, c, ldc, work, lwork, info);

  // The scratch areas of all threads come first; taup ends exactly at full.
  T *const tauq = work + scratch * threads + 1, *const taup = tauq + longer;
  const core::SpreadRows<T> own(*m, *n, ab, *ldab);
  const kernel::BandBidiagonal<T> band{*m, *n, *kl, *ku, own.data(), *own.ld(), wants_q, wants_pt, tauq, taup};
  SweepPipeline pipeline(band.sweeps());
  const auto reduce = [&] {
    OZR_ROAD("lapack.gbbrdm");
    // Sweeps keep three steps apart, so a short band has no room for many.
    const int64_t useful = std::min({threads, band.sweeps(), longer / (3 * width + 1) + 1});
    // With longer = 100 and width = 20 at most 100 / 61 + 1 = 2 threads take part. As useful never
    // exceeds threads, every rank's scratch stays in front of tauq.
    run_team(useful, [&](Team team) {
      pipeline.run(
          band.sweeps(), 1, [&](int64_t sweep) { return band.steps(sweep); },
          [&](int64_t sweep, int64_t number) { band.step(sweep, number, work + team.rank * scratch); });
    });
  };
  if constexpr (is_complex<T>) {  // the reflectors stay with the caller
    if (!pipeline) {
      *info = no_memory;
      return;
    }
    reduce();
  } else {
    const int64_t block = tuning<T>(query::least_block_size, "GBBRDM", " ", *m, threads);
    const kernel::BandTransforms<T> transforms(band, *job, *ncc, block, wants_q || wants_pt ? threads : 0);
    // Both allocations are checked before the first sweep, so a failure is reported while no step
    // has run.
    if (!pipeline || !transforms) {
      *info = no_memory;
      return;
    }
    reduce();
    const auto threaded = [](auto... arguments) { entry::lasinc(arguments...); };
    // Only after reduce() has returned are all reflectors there to be applied.
    if (wants_q) transforms.left(q, *ldq, threaded);
    if (wants_pt) transforms.right(pt, *ldpt, threaded);
  }
  // The team is done with its scratch by now, so the start of work can be used again.
  band.copy_result(work);
}

}  // namespace

#define EXPORT_LASINC(p, T) OZR_EXPORT(void, ozr_lapack_##p##lasinc, lasinc<T>, OZR_LASINC_TYPES(T))
OZR_FOR_REAL(EXPORT_LASINC)

#define EXPORT_GBBRDM(p, T) OZR_EXPORT(void, ozr_lapack_##p##gbbrdm, gbbrdm<T>, OZR_GBBRDM_TYPES(T))
OZR_FOR_ELEMENTS(EXPORT_GBBRDM)

}  // namespace ozr::lapack
