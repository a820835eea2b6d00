// Eigenvalues and eigenvectors of a pair of complex matrices, ?ggev: B to triangular form, the pair to
// Hessenberg-triangular form, QZ iteration. These steps are calls of the entries, which run on all threads.
#include <algorithm>
#include <cmath>
#include <limits>

#include "common/builds.h"
#include "common/letters.h"
#include "core/lapack/kernels.h"
#include "core/lapack/published.h"
#include "core/service/call_report.h"

// Declared with (...), so the compiler checks neither number nor types of the arguments; each call
// must match the routine's list by hand.
#define DECLARE(p, T) extern "C" void p##ggbal_(...), p##ggbak_(...), p##tgevc_(...);
OZR_FOR_COMPLEX(DECLARE)
#undef DECLARE

namespace {

using namespace ozr;

// Picks the routine by precision. Both arms of each choice have the same type only because every
// routine is declared with the same (...).
template <class T>
struct PencilSteps {
  static constexpr bool single = std::is_same_v<T, cfloat>;
  static constexpr auto ggbal = single ? &cggbal_ : &zggbal_;
  static constexpr auto ggbak = single ? &cggbak_ : &zggbak_;
  static constexpr auto tgevc = single ? &ctgevc_ : &ztgevc_;
};

// A matrix, scaled while its elements are too large or too small for safe squares.
template <class T>
class Scaled {
 public:
  using R = real_t<T>;
  // About 6.7e-139 in double precision and 9.1e-13 in single; the inverse is the upper bound.
  static R smallest() { return std::sqrt(std::numeric_limits<R>::min()) / std::numeric_limits<R>::epsilon(); }

  // scaled_ is copied from largest_, which therefore has to be declared first. A matrix of zeros,
  // an infinite or a NaN norm leaves both equal, and nothing is scaled.
  Scaled(ozr_in n, T* a, ozr_in lda, R* work) : largest_(entry::lange("M", n, n, a, lda, work)), scaled_(largest_) {
    if (largest_ > 0 && largest_ < smallest()) scaled_ = smallest();
    if (largest_ > 1 / smallest() && std::isfinite(largest_)) scaled_ = 1 / smallest();
    if (differs()) scale(largest_, scaled_, n, n, a, lda);
  }
  // The eigenvalues are one column of n elements and take the inverse factor, from scaled_ back to
  // largest_.
  void restore(ozr_in n, T* eigenvalues) const {
    const int64_t one = 1;
    if (differs()) scale(scaled_, largest_, n, &one, eigenvalues, n);
  }

 private:
  static void scale(R from, R to, ozr_in m, ozr_in n, T* a, ozr_in lda) {
    const int64_t zero = 0;
    int64_t ignored;
    entry::lascl("G", &zero, &zero, &from, &to, m, n, a, lda, &ignored);
  }
  bool differs() const { return scaled_ < largest_ || scaled_ > largest_; }  // not for a NaN
  R largest_, scaled_;
};

// The arguments of one call, held as the caller's pointers. EXPORT fills the fields by position,
// so their order must stay that of its list. A copy works on the same arrays.
template <class T>
struct PencilProblem {
  using R = real_t<T>;
  ozr_letter jobvl, jobvr;
  ozr_in n;
  T* a;
  ozr_in lda;
  T* b;
  ozr_in ldb;
  T *alpha, *beta, *vl;
  ozr_in ldvl;
  T* vr;
  ozr_in ldvr;
  T* work;
  ozr_in lwork;
  R* rwork;
  int64_t* info;

  bool left() const { return is(jobvl, 'v'); }
  bool right() const { return is(jobvr, 'v'); }

  // The published driver answers questions, reports wrong arguments and does the small pairs, but those that are not
  // finite: its QZ iteration would go through all its sweeps.
  void published() const {
    kernel::ggev(jobvl, jobvr, n, a, lda, b, ldb, alpha, beta, vl, ldvl, vr, ldvr, work, lwork, rwork, info);
  }
  // Whether run() takes the pair itself. A work size question has *lwork = -1 and fails the test,
  // as wrong arguments do, so both reach the published driver. The elements are read only once the
  // sizes are known to be sound.
  bool suits() const {
    constexpr int64_t smallest = 16;  // as gghrd and hgeqz
    const auto fits = [&](ozr_letter job, ozr_in ld) { return is(job, 'v') ? *ld >= *n : is(job, 'n') && *ld >= 1; };
    // Twice n, because reduce() keeps up to n factors of the reflectors in work and needs at least
    // n more behind them.
    const bool sound = *n > 0 && *lda >= *n && *ldb >= *n && fits(jobvl, ldvl) && fits(jobvr, ldvr) && *lwork >= 2 * *n;
    return sound && (*n >= smallest || !finite(a, lda) || !finite(b, ldb));
  }
  bool finite(const T* matrix, ozr_in ld) const { return std::isfinite(kernel::lange("M", n, n, matrix, ld, rwork)); }

  void run() const {
    if (!suits()) return published();
    // A and B get factors of their own: alpha follows that of A and beta that of B, so each is
    // restored separately, also after a failure.
    const Scaled<T> scaled_a(n, a, lda, rwork), scaled_b(n, b, ldb, rwork);
    *info = solve();
    scaled_a.restore(n, alpha);
    scaled_b.restore(n, beta);
    // The question goes through a copy that shares info and work with this call. It overwrites
    // *info, hence the saved result, and leaves the best size in work[0].
    const int64_t ask = -1, result = *info;  // the best work size belongs to the results
    PencilProblem question = *this;
    question.lwork = &ask;
    question.published();
    *info = result;
  }

  // Gives the value for info: 0, up to n for a QZ iteration that failed, n + 1 for its other
  // failures, n + 2 if the eigenvectors failed, or what reduce() was stopped with.
  int64_t solve() const {
    // The first 2n elements of rwork hold the permutations until finish() undoes them; only what
    // follows may serve as scratch.
    R *const left_scale = rwork, *const right_scale = rwork + *n, *const rest = rwork + 2 * *n;
    int64_t ilo, ihi, failed;
    // "P" permutes without scaling. Outside rows and columns ilo to ihi, counted from 1, the pair
    // is triangular afterwards.
    core::call_lapack(PencilSteps<T>::ggbal, "P", n, a, lda, b, ldb, &ilo, &ihi, left_scale, right_scale, rest,
                      &failed);
    if (const int64_t stopped = reduce(ilo, ihi)) return stopped;
    const bool vectors = left() || right();
    // The eigenvectors are computed from the whole triangular pair, "S"; for eigenvalues alone "E"
    // does less work.
    entry::hgeqz(vectors ? "S" : "E", jobvl, jobvr, n, &ilo, &ihi, a, lda, b, ldb, alpha, beta, vl, ldvl, vr, ldvr,
                 work, lwork, rest, &failed);
    // With n = 20, 7 stays 7, 27 becomes 7 and 45 becomes 21.
    if (failed != 0) return failed <= *n ? failed : failed <= 2 * *n ? failed - *n : *n + 1;
    if (!vectors) return 0;

    int64_t found;
    const int64_t unused = 0;
    // "B" multiplies by what vl and vr already hold, the transformations gathered by reduce() and
    // hgeqz. It takes all the vectors, so the selection array is not read.
    core::call_lapack(PencilSteps<T>::tgevc, left() ? right() ? "B" : "L" : "R", "B", &unused, n, a, lda, b, ldb, vl,
                      ldvl, vr, ldvr, n, &found, work, rest, &failed);
    if (failed != 0) return *n + 2;
    // The vectors belong to the permuted pair until ggbak puts their rows back.
    const auto finish = [&](const char* side, T* v, ozr_in ldv) {
      core::call_lapack(PencilSteps<T>::ggbak, "P", side, n, &ilo, &ihi, left_scale, right_scale, n, v, ldv, &failed);
      for (int64_t j = 0; j < *n; ++j) normalise(v + j * *ldv);
    };
    if (left()) finish("L", vl, ldvl);
    if (right()) finish("R", vr, ldvr);
    return 0;
  }

  // To Hessenberg-triangular form. Not 0: the program has stopped it.
  int64_t reduce(int64_t ilo, int64_t ihi) const {
    const bool vectors = left() || right();
    // With n = 20, ilo = 3 and ihi = 18 there are 16 rows. For vectors the columns run on to the
    // last one, 18 of them, since the triangular form must hold for the whole pair; eigenvalues
    // alone need the 16 by 16 block.
    const int64_t rows = ihi + 1 - ilo, columns = vectors ? *n + 1 - ilo : rows, room = *lwork - rows, one = 1;
    const int64_t below = rows - 1;
    T *const corner_a = a + (ilo - 1) * (*lda + 1), *const corner_b = b + (ilo - 1) * (*ldb + 1);
    T *const tau = work, *const rest = work + rows;
    const T zero = 0, unit = 1;
    int64_t stopped, ignored;
    entry::geqrf(&rows, &columns, corner_b, ldb, tau, rest, &room, &stopped);
    if (stopped) return stopped;
    // A takes the same Q^H as B, which keeps the eigenvalues. The reflectors still lie below the
    // diagonal of B, so this and the copy for vl come before gghrd, which clears that part.
    entry::ormqr("L", "C", &rows, &columns, &rows, corner_b, ldb, tau, corner_a, lda, rest, &room, &ignored);
    if (left()) {
      T* const corner = vl + (ilo - 1) * (*ldvl + 1);
      // The identity comes first, as it would wipe out the reflectors copied next. orgqr then
      // turns the block into Q, and the rows and columns outside it stay those of the identity.
      entry::laset("F", n, n, &zero, &unit, vl, ldvl);
      if (below > 0) entry::lacpy("L", &below, &below, corner_b + 1, ldb, corner + 1, ldvl);
      entry::orgqr(&rows, &rows, &rows, corner, ldvl, tau, rest, &room, &ignored);
    }
    // The QR step has worked on rows only, so the right transformations start from the identity.
    if (right()) entry::laset("F", n, n, &zero, &unit, vr, ldvr);
    // For vectors the rotations must reach the parts above and beside the block, so gghrd gets the
    // whole matrices; otherwise the block is passed as a matrix of its own.
    if (vectors) entry::gghrd(jobvl, jobvr, n, &ilo, &ihi, a, lda, b, ldb, vl, ldvl, vr, ldvr, &ignored);
    else entry::gghrd("N", "N", &rows, &one, &rows, corner_a, lda, corner_b, ldb, vl, ldvl, vr, ldvr, &ignored);
    return 0;
  }

  // Largest |re| + |im| becomes one.
  void normalise(T* v) const {
    R largest = 0;
    for (int64_t i = 0; i < *n; ++i) largest = std::max(largest, std::abs(v[i].real()) + std::abs(v[i].imag()));
    // A column of zeros or of tiny elements stays as it is, which avoids a division by zero. With
    // 3+4i as its largest element a column is divided by 7.
    if (largest >= Scaled<T>::smallest())
      for (int64_t i = 0; i < *n; ++i) v[i] /= largest;
  }
};

}  // namespace

#define EXPORT(p, T)                                                                                                  \
  extern "C" OZR_API void ozr_lapack_##p##ggev(ozr_letter jobvl, ozr_letter jobvr, ozr_in n, T* a, ozr_in lda, T* b,  \
                                               ozr_in ldb, T* alpha, T* beta, T* vl, ozr_in ldvl, T* vr, ozr_in ldvr, \
                                               T* work, ozr_in lwork, real_t<T>* rwork, int64_t* info) {              \
    const core::CallReport report("ozr_lapack_" #p "ggev");                                                           \
    PencilProblem<T>{jobvl, jobvr, n, a, lda, b, ldb, alpha, beta, vl, ldvl, vr, ldvr, work, lwork, rwork, info}      \
        .run();                                                                                                       \
  }
OZR_FOR_COMPLEX(EXPORT)
