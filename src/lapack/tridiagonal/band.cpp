// Symmetric and Hermitian bands to tridiagonal form by bulge chasing: ?sbrdbm with Q, ?sbrdbn without.
#include "lapack/tridiagonal/band_q.h"
#include "lapack/tridiagonal/band_sweeps.h"

namespace ozr::lapack {
namespace {

// Reduces a band matrix to a diagonal d and an off-diagonal e on a team, and multiplies Q by the
// reflectors. With Q, ReductionWithQ takes turns: BandSweeps chases kd sweeps and hands over each
// reflector to be stored, then SweepProduct applies the stored set. Without Q, run_sweeps does the
// whole chase at once. Bands with kd of at most 1 go to copy_narrow before a BandSweeps exists;
// otherwise bulges are cleared before the team starts, and finish() follows when it is done. laeh2
// applies one given set of reflectors to Q.
constexpr int64_t no_memory = -100;

template <class T>
constexpr const char* sbrdb_name = is_complex<T> ? "HBRDB" : "SBRDB";

// Sweeps and their reflectors' product with Q take turns: kd sweeps, then all rows of Q.
template <class T>
class ReductionWithQ {
 public:
  // Covers tau (n), v (n * kd) and what SweepProduct asks for, with room to spare. For n = 1000,
  // kd = 10 and 4 threads these take 1000 + 10000 + 45520 = 56520 elements, and the answer is
  // 129000.
  static int64_t work_size(int64_t n, int64_t kd, int64_t threads) {
    return n * threads + 2 * (kd * n + 5 * (n + kd) * kd + 2 * n);
  }

  // No more threads than rows of Q, as SweepProduct requires; it gets what follows tau and v in
  // the same array.
  ReductionWithQ(const Band<T>& band, T* q, int64_t ldq, int64_t threads, T* work)
      : n_(band.n),
        kd_(band.kd),
        threads_(std::min(threads, n_)),
        q_(q),
        ldq_(ldq),
        tau_(work),
        v_(tau_ + n_),
        product_(n_, n_, kd_, threads_, v_ + n_ * kd_) {}

  void run(BandSweeps<T>& sweeps) {
    // Half of a thread's share of the set, within what the band has room for: kd = 64 and 4
    // threads give 8 in a long band.
    const int64_t together = std::clamp<int64_t>(kd_ / (2 * threads_), 1, sweeps.room_for(threads_));
    run_team(threads_, [&](Team team) {
      for (int64_t first = 0; first < sweeps.sweeps(); first += kd_) {
        const int64_t next = first + 1;
        // A thread returns when no sweep of the set is left to take, though others may still be
        // chasing; the first meeting in apply() waits for them.
        sweeps.run(team, std::min(first + kd_, sweeps.sweeps()), together,
                   [&](int64_t sweep, int64_t row, int64_t length, const T* v, T tau) {
                     // The index is (sweep - first) + number * kd, different for each reflector of
                     // the set, so threads store without locks. With kd = 4 and first = 8, step 2
                     // of sweep 9 is at row 18 and uses tau_[9].
                     tau_[row - next] = tau;
                     std::copy_n(v, length, v_ + row - next + (sweep - first) * n_);
                   });
        // The set's reflectors begin at row `next`, so earlier columns of Q stay as they are.
        // Their blocks are built when this returns, and the next set may overwrite tau_ and v_.
        product_.apply(team, {n_ - next, kd_, tau_, v_, n_}, q_ + next * ldq_, ldq_);
      }
    });
  }

 private:
  const int64_t n_, kd_, threads_;
  T* const q_;
  const int64_t ldq_;
  T *const tau_, *const v_;
  SweepProduct<T> product_;
};

// Without Q all sweeps run in one go. They keep three steps apart and have n/(2*kd) on average, so a
// short band has no room for many.
template <class T>
void run_sweeps(BandSweeps<T>& sweeps, const Band<T>& band, int64_t threads) {
  // For n = 1000 and kd = 20 this allows 1000 / 120 + 1 = 9 threads; the 1 leaves a short band one
  // thread.
  const int64_t useful = std::min(threads, band.n / (6 * band.kd) + 1);
  run_team(useful, [&](Team team) { sweeps.run(team, sweeps.sweeps(), sweeps.room_for(useful), [](auto...) {}); });
}

// What is tridiagonal already. The diagonal matrix that makes a complex one real goes to Q.
template <class T>
void copy_narrow(const Band<T>& band, real_t<T>* d, real_t<T>* e, T* q, int64_t ldq) {
  T turn = 1;  // of the column before
  for (int64_t i = 0; i < band.n; ++i) {
    d[i] = std::real(*band.at(i, i));
    if (i + 1 == band.n) return;
    if (band.kd == 0) {
      e[i] = 0;
      continue;
    }
    // The element below the diagonal, from its mirror image in an upper band, times the factor
    // that column i already has. Each factor depends on the one before, so columns go in order.
    T next = (band.upper ? conjugate(*band.at(i, i + 1)) : *band.at(i + 1, i)) * turn, tau = 0;
    kernel::reflect<T>(1, &next, nullptr, 1, &tau);
    e[i] = std::real(next);
    turn = T(1) - tau;
    for (int64_t r = 0; q && r < band.n; ++r) q[r + (i + 1) * ldq] *= turn;
  }
}

template <class T>
void sbrdbm(ozr_letter vect, ozr_letter uplo, ozr_in n, ozr_in kd, T* ab, ozr_in ldab, real_t<T>* d, real_t<T>* e, T* q,
            ozr_in ldq, T* work, ozr_in lwork, int64_t* info) {
  const bool starts = is(vect, 'V'), wants_q = starts || is(vect, 'U'), upper = is(uplo, 'U'), query = *lwork == -1;
  const int64_t threads = std::max(1, ozr_serv_get_max_threads());
  const int64_t least = wants_q ? *n : std::min(*kd, *n);  // never more than the answer on any number of threads
  *info = !wants_q && !is(vect, 'N')                       ? -1
          : !upper && !is(uplo, 'L')                       ? -2
          : *n < 0                                         ? -3
          : *kd < 0                                        ? -4
          : *ldab < std::max<int64_t>(1, 2 * *kd)          ? -6
          : wants_q && *ldq < std::max<int64_t>(1, *n)     ? -10
          : !query && *lwork < std::max<int64_t>(1, least) ? -12
                                                           : 0;
  if (rejected<T>(sbrdb_name<T>, *info)) return;
  const int64_t full = std::max<int64_t>(1, wants_q ? ReductionWithQ<T>::work_size(*n, *kd, threads) : *n * threads);
  *work = work_size<T>(full);
  if (query || *n == 0) return;

  // Must be called before q or the band changes, because the serial routine starts from the
  // caller's data.
  const auto serially = [&] { entry::sbrdb(vect, uplo, n, kd, ab, ldab, d, e, q, ldq, work, lwork, info); };
  if (upper) return serially();
  WorkArray<T> own;
  // A workspace from n up to `full` is accepted too; the threads then need an array of their own.
  if (wants_q && *lwork < full) {
    own = WorkArray<T>(full);
    if (!own) return serially();
  }

  const T zero = 0, one = 1;
  // With U the caller's Q is kept and multiplied from the right.
  if (starts) entry::laset("F", n, n, &zero, &one, q, ldq);
  const Band<T> band{ab, *n, *kd, *ldab, false};
  // kd = 0 must not get further, since the sweeps divide by kd.
  if (*kd <= 1 || *n == 1) return copy_narrow(band, d, e, wants_q ? q : nullptr, *ldq);

  BandSweeps<T> sweeps(band, d, e, threads);
  // The band is still the caller's here, but with V q already holds the identity.
  if (!sweeps) {
    *info = no_memory;
    return;
  }
  OZR_ROAD("lapack.sbrdbm");
  // The caller need not set the diagonals kd + 1 to 2 * kd - 1, yet the sweeps compute with them.
  band.clear_bulges();
  if (wants_q) ReductionWithQ<T>(band, q, *ldq, threads, own ? own.data() : work).run(sweeps);
  else run_sweeps(sweeps, band, threads);
  // For a real matrix with n = 6, sweeps 0 to 3 have set d and e of their columns; d[4], d[5] and
  // e[4] come from here.
  sweeps.finish();
  *work = work_size<T>(full);
}

template <class T>
void sbrdbn(ozr_letter uplo, ozr_in n, ozr_in kd, T* ab, ozr_in ldab, real_t<T>* d, real_t<T>* e, T* work, ozr_in lwork,
            int64_t* info) {
  const bool upper = is(uplo, 'U'), query = *lwork == -1;
  const int64_t threads = std::max(1, ozr_serv_get_max_threads());
  const int64_t size = std::max<int64_t>(1, *kd * threads);
  *info = !upper && !is(uplo, 'L')                ? -1
          : *n < 0                                ? -2
          : *kd < 0                               ? -3
          : *ldab < std::max<int64_t>(1, 2 * *kd) ? -5
          : !query && *lwork < size               ? -9
                                                  : 0;
  if (*info) return;
  *work = work_size<T>(size);
  if (query || *n == 0) return;

  // The diagonal of an upper band is in row 2 * kd - 1, with the bulges above it. With kd = 3,
  // A(0, 0) is in row 5 and A(0, 1) in row 4 of the next column.
  const Band<T> band{upper ? ab + std::max<int64_t>(2 * *kd - 1, 0) : ab, *n, *kd, *ldab, upper};
  if (*kd <= 1 || *n == 1) return copy_narrow<T>(band, d, e, nullptr, 0);
  BandSweeps<T> sweeps(band, d, e, threads);
  if (!sweeps) {
    *info = no_memory;
    return;
  }
  OZR_ROAD("lapack.sbrdbn");
  band.clear_bulges();
  run_sweeps(sweeps, band, threads);
  sweeps.finish();
}

template <class T>
void laeh2(ozr_in n, ozr_in m, ozr_in kd, const T* tau, const T* v, ozr_in ldv, T* q, ozr_in ldq, T* work) {
  if (*n <= 0) return;
  const int64_t threads = std::min<int64_t>(ozr_serv_get_max_threads(), *n);
  if (threads <= 1) return kernel::laeh2(n, m, kd, tau, v, ldv, q, ldq, work);

  const kernel::SweepReflectors<T> reflectors{*m, *kd, tau, v, *ldv};
  // Block reflectors pay from a certain number of rows on. Without memory for them the loop over
  // rows below does the same work.
  if (tuning<T>(query::crossover, "LAEH2", " ", *m, threads) <= *n)
    if (const WorkArray<T> blocks(SweepProduct<T>::work_size(*n, *m, *kd, threads)); blocks) {
      OZR_ROAD("lapack.laeh2_blocks");
      SweepProduct<T> product(*n, *m, *kd, threads, blocks.data());
      run_team(threads, [&](Team team) { product.apply(team, reflectors, q, *ldq); });
      return;
    }
  OZR_ROAD("lapack.laeh2_rows");
  // Reflectors from the right leave rows independent, so threads need not meet; each uses the part
  // of `work` that matches its rows.
  run_team(threads, [&](Team team) {
    const Range rows = block_split(*n, team.size, team.rank);
    reflectors.apply(rows.count, q + rows.first, *ldq, work + rows.first);
  });
}

}  // namespace

#define EXPORT_BAND(b, T)                                                                                           \
  OZR_EXPORT(void, ozr_lapack_##b##rdbm, sbrdbm<T>, ozr_letter, ozr_letter, ozr_in, ozr_in, T*, ozr_in, real_t<T>*, \
             real_t<T>*, T*, ozr_in, T*, ozr_in, int64_t*)                                                          \
  OZR_EXPORT(void, ozr_lapack_##b##rdbn, sbrdbn<T>, ozr_letter, ozr_in, ozr_in, T*, ozr_in, real_t<T>*, real_t<T>*, \
             T*, ozr_in, int64_t*)
EXPORT_BAND(ssb, float)
EXPORT_BAND(dsb, double)
EXPORT_BAND(chb, cfloat)
EXPORT_BAND(zhb, cdouble)

#define EXPORT_LAEH2(p, T) \
  OZR_EXPORT(void, ozr_lapack_##p##laeh2, laeh2<T>, ozr_in, ozr_in, ozr_in, const T*, const T*, ozr_in, T*, ozr_in, T*)
OZR_FOR_ELEMENTS(EXPORT_LAEH2)

}  // namespace ozr::lapack
