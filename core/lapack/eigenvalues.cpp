// Eigenvalues and eigenvectors of symmetric and Hermitian matrices, ?syevd and ?heevd, ?syev and ?heev: reduction to
// tridiagonal form, divide and conquer, transformation back. Each step is a call of the entry, which runs on all
// threads.
#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>

#include "common/builds.h"
#include "common/work.h"
#include "core/lapack/kernels.h"
#include "core/lapack/tuning.h"
#include "core/service/call_report.h"

namespace {

using namespace ozr;

// The arguments of one call, held as the caller's addresses. Copies share the arrays and info, so
// a copy with other sizes still writes its answers to the same places.
template <class T>
struct SymmetricProblem {
  ozr_letter jobz, uplo;
  ozr_in n;
  // Holds the matrix in one triangle, then the reflectors of the reduction, and in the end the
  // eigenvectors if they are wanted.
  T* a;
  ozr_in lda;
  // Receives the diagonal of the tridiagonal matrix first, which the solver then replaces by the
  // eigenvalues.
  real_t<T>* w;
  T* work;
  // The sizes are addresses as well, so run can exchange them for a question without touching the
  // caller's variables.
  ozr_in lwork;
  real_t<T>* rwork;  // complex matrices only
  ozr_in lrwork;
  int64_t* iwork;
  ozr_in liwork;
  int64_t* info;

  bool vectors() const { return (*jobz | 32) == 'v'; }

  // The published driver answers questions, reports wrong arguments and does the small matrices.
  void published() const {
    if constexpr (is_complex<T>)
      kernel::heevd(jobz, uplo, n, a, lda, w, work, lwork, rwork, lrwork, iwork, liwork, info);
    else kernel::syevd(jobz, uplo, n, a, lda, w, work, lwork, iwork, liwork, info);
  }

  // Checks letters, leading dimension and work sizes, so that solve need not. Size questions,
  // asked with -1, fail here and end in the published driver.
  bool is_sound() const {
    const int64_t m = *n;
    const bool letters = (vectors() || (*jobz | 32) == 'n') && ((*uplo | 32) == 'u' || (*uplo | 32) == 'l');
    // For m = 100 with vectors this is 1 + 600 + 20000 = 20601. Complex matrices keep e in rwork
    // and tau in work, and need 20501 reals beside 10200 complex elements.
    const int64_t most = vectors() ? 1 + 6 * m + 2 * m * m : 2 * m + 1;  // of the real arrays
    // lrwork is null for real matrices; the condition on the type keeps it from being read.
    const bool room =
        is_complex<T> ? *lwork >= (vectors() ? 2 * m + m * m : m + 1) && *lrwork >= most - m : *lwork >= most;
    return letters && *lda >= m && room && *liwork >= (vectors() ? 3 + 5 * m : 1);
  }
  bool suits() const { return *n > core::undivided && is_sound(); }

  // The factor that takes very large and very small elements to where their squares are safe.
  std::optional<real_t<T>> scale() const {
    using R = real_t<T>;
    // About 1e-146 in double precision, so elements between that and 1e146 are left alone. A
    // largest element of 1e-200 gives a factor of about 1e54.
    const R smallest = std::sqrt(std::numeric_limits<R>::min() / std::numeric_limits<R>::epsilon());
    R largest = 0;
    if constexpr (is_complex<T>) largest = entry::lanhe("M", uplo, n, a, lda, rwork);
    else largest = entry::lansy("M", uplo, n, a, lda, work);
    // Zero matrices, and those with infinite or undefined elements, get no factor: none could
    // bring them into the range.
    if (largest > 0 && largest < smallest) return smallest / largest;
    if (largest > 1 / smallest && std::isfinite(largest)) return 1 / smallest / largest;
    return {};
  }

  // Needs arguments that passed is_sound. Reduces the matrix to w and e, solves that, turns the
  // vectors back with the reflectors in a, and undoes the scaling on the eigenvalues alone.
  void solve() const {
    const int64_t m = *n, zero = 0, one_column = 1;
    const real_t<T> one = 1;
    // Takes the info of steps that can only complain about arguments. The result comes from stedc
    // or sterf.
    int64_t ignored;
    const auto factor = scale();
    // Passing uplo as the type scales just the triangle that is in use.
    if (factor) entry::lascl(uplo, &zero, &zero, &one, &*factor, n, n, a, lda, &ignored);

    real_t<T>* e;
    T* tau;
    if constexpr (is_complex<T>) e = rwork, tau = work;
    else e = work, tau = work + m;
    T* const rest = tau + m;
    // What remains after tau, and for real matrices after e: lwork - 2 * m if real, lwork - m if
    // complex.
    const int64_t left = *lwork - (rest - work);
    entry::sytrd(uplo, n, a, lda, w, e, tau, rest, &left, &ignored);
    if (vectors()) {
      T *const z = rest, *const more = z + m * m;
      // From the least real lwork, 1 + 6 * m + 2 * m * m, this leaves 1 + 4 * m + m * m, just what
      // stedc asks for to run in parallel.
      const int64_t room = left - m * m;
      if constexpr (is_complex<T>) {
        // The least lrwork leaves 1 + 4 * m + 2 * m * m behind e, again exactly the need of stedc.
        const int64_t real_room = *lrwork - m;
        entry::stedc("I", n, w, e, z, n, more, &room, rwork + m, &real_room, iwork, liwork, info);
      } else {
        entry::stedc("I", n, w, e, z, n, more, &room, iwork, liwork, info);
      }
      // The reflectors are still read from a here, so the vectors stay in z until this is done and
      // replace a afterwards.
      entry::ormtr("L", uplo, "N", n, n, a, lda, tau, z, n, more, &room, &ignored);
      entry::lacpy("A", n, n, z, n, a, lda);
    } else {
      entry::sterf(n, w, e, info);
    }
    if (factor) entry::lascl("G", &zero, &zero, &*factor, &one, n, &one_column, w, n, &ignored);
  }

  // Either the published driver does the whole call, or solve does and the driver is asked only
  // for the work sizes.
  void run() const {
    if (!suits()) return published();
    solve();
    const int64_t ask = -1, result = *info;  // the work sizes belong to the results
    SymmetricProblem question = *this;
    question.lwork = question.lrwork = question.liwork = &ask;
    question.published();
    *info = result;
  }
};

// ?syev and ?heev: their callers' memory is too small for divide and conquer, which takes a fraction of the time. The
// published drivers report wrong arguments, do what is as quick with them, and all without memory.
template <class T>
void solve_in_own_memory(SymmetricProblem<T> p) {
  // Keeps the caller's work array and size, for the published driver and for the final question,
  // while p is turned to memory of its own.
  const SymmetricProblem<T> users = p;
  const auto published = [&users](ozr_in lwork) {
    if constexpr (is_complex<T>)
      kernel::heev(users.jobz, users.uplo, users.n, users.a, users.lda, users.w, users.work, lwork, users.rwork,
                   users.info);
    else kernel::syev(users.jobz, users.uplo, users.n, users.a, users.lda, users.w, users.work, lwork, users.info);
  };
  const int64_t m = *p.n, square = p.vectors() ? m * m : 0, ask = -1;
  // At least what is_sound demands: for a real matrix of order 100 with vectors, 7001 + 20000 =
  // 27001 elements against 20601, and 503 integers, exactly the need.
  const int64_t elements = 70 * m + 1 + (is_complex<T> ? 1 : 2) * square, reals = 5 * m + 1 + 2 * square,
                integers = 5 * m + 3;
  // Has to come before is_sound, which reads these sizes; the exported functions pass null for
  // them. The addresses are of local variables, so p must not outlive this call.
  p.lwork = &elements;
  p.lrwork = &reals;
  p.liwork = &integers;
  // is_sound sees only the sizes set above, so the caller's own lwork is compared here with the
  // minimum of ?syev or ?heev. One that is too small, or a question, goes to the published driver.
  if (m <= core::undivided || *users.lwork < (is_complex<T> ? 2 : 3) * m - 1 || !p.is_sound())
    return published(users.lwork);
  const WorkArray<T> work(elements);
  const WorkArray<real_t<T>> rwork(is_complex<T> ? reals : 0);
  const WorkArray<int64_t> iwork(integers);
  // Nothing has been changed yet, so the published driver can still start from the caller's
  // matrix.
  if (!work || !rwork || !iwork) return published(users.lwork);
  // Only the work arrays are exchanged; a, w and info remain the caller's, so the results need no
  // copying.
  p.work = work.data();
  p.rwork = rwork.data();
  p.iwork = iwork.data();
  p.run();
  const int64_t result = *p.info;  // the work size belongs to the results
  // run left its sizes in the memory of this function. This question puts the size for ?syev or
  // ?heev into the caller's work.
  published(&ask);
  *p.info = result;
}

}  // namespace

// The null pointers stand for arrays that only complex matrices have, or that solve_in_own_memory
// sets itself.
#define EXPORT_REAL(p, T)                                                                                              \
  extern "C" OZR_API void ozr_lapack_##p##syevd(ozr_letter jobz, ozr_letter uplo, ozr_in n, T* a, ozr_in lda, T* w,    \
                                                T* work, ozr_in lwork, int64_t* iwork, ozr_in liwork, int64_t* info) { \
    const core::CallReport report("ozr_lapack_" #p "syevd");                                                           \
    SymmetricProblem<T>{jobz, uplo, n, a, lda, w, work, lwork, nullptr, nullptr, iwork, liwork, info}.run();           \
  }                                                                                                                    \
  extern "C" OZR_API void ozr_lapack_##p##syev(ozr_letter jobz, ozr_letter uplo, ozr_in n, T* a, ozr_in lda, T* w,     \
                                               T* work, ozr_in lwork, int64_t* info) {                                 \
    const core::CallReport report("ozr_lapack_" #p "syev");                                                            \
    solve_in_own_memory<T>({jobz, uplo, n, a, lda, w, work, lwork, nullptr, nullptr, nullptr, nullptr, info});         \
  }
OZR_FOR_REAL(EXPORT_REAL)

#define EXPORT_COMPLEX(p, T)                                                                                           \
  extern "C" OZR_API void ozr_lapack_##p##heevd(ozr_letter jobz, ozr_letter uplo, ozr_in n, T* a, ozr_in lda,          \
                                                real_t<T>* w, T* work, ozr_in lwork, real_t<T>* rwork, ozr_in lrwork,  \
                                                int64_t* iwork, ozr_in liwork, int64_t* info) {                        \
    const core::CallReport report("ozr_lapack_" #p "heevd");                                                           \
    SymmetricProblem<T>{jobz, uplo, n, a, lda, w, work, lwork, rwork, lrwork, iwork, liwork, info}.run();              \
  }                                                                                                                    \
  extern "C" OZR_API void ozr_lapack_##p##heev(ozr_letter jobz, ozr_letter uplo, ozr_in n, T* a, ozr_in lda,           \
                                               real_t<T>* w, T* work, ozr_in lwork, real_t<T>* rwork, int64_t* info) { \
    const core::CallReport report("ozr_lapack_" #p "heev");                                                            \
    solve_in_own_memory<T>({jobz, uplo, n, a, lda, w, work, lwork, rwork, nullptr, nullptr, nullptr, info});           \
  }
OZR_FOR_COMPLEX(EXPORT_COMPLEX)
