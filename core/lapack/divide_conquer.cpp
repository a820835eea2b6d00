// Eigenvalues and eigenvectors of a symmetric tridiagonal matrix by divide and conquer, ?stedc, and one
// merge, ?laed1. Both work through entries, which run on all threads. The published ?stedc is left with calls for
// eigenvalues alone and those with little memory: it uses the rows below a complex Z as scratch and takes a coupling
// that is not a number for zero.
#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

#include "common/builds.h"
#include "common/splits.h"
#include "common/team.h"
#include "core/lapack/kernels.h"
#include "core/lapack/threads.h"
#include "core/lapack/tuning.h"
#include "core/service/call_report.h"

namespace {

using namespace ozr;

// Orders up to 100 stay on one thread. Above that the estimated cost grows with the square of the
// order: 0.02 * 1000 * 1000 gives 20000 microseconds for order 1000.
int64_t threads_for(int64_t n) {
  constexpr int64_t serial_order = 100;
  constexpr double an_element = 0.02;  // microseconds
  if (n <= serial_order) return 1;
  return lapack::threads_for(an_element * static_cast<double>(n) * static_cast<double>(n), {.regions = 8});
}

// Merges two solved halves in three steps: laed2 deflates, laed3 solves for the eigenvalues that
// remain, and lamrg builds the permutation that sorts the two sets into one. A nonzero info from
// either entry ends the merge at once.
template <class T>
void laed1(ozr_in n, T* d, T* q, ozr_in ldq, int64_t* indxq, T* rho, ozr_in cutpnt, T* work, int64_t* iwork,
           int64_t* info) {
  const int64_t m = *n, cut = *cutpnt;
  // Arguments that the split below cannot work with go to the kernel too, before anything has been
  // changed.
  if (threads_for(m) <= 1 || *ldq < m || cut < 1 || cut > m / 2)
    return kernel::laed1(n, d, q, ldq, indxq, rho, cutpnt, work, iwork, info);
  // work begins with three vectors of m elements, and q2 takes what follows; iwork is cut into
  // four parts of m. The later steps find their input by these positions.
  T *const z = work, *const dlamda = z + m, *const w = dlamda + m, *const q2 = w + m;
  int64_t *const indx = iwork, *const indxc = indx + m, *const coltyp = indxc + m, *const indxp = coltyp + m;
  // For m = 6 and cut = 3, columns 0 to 2 give their row 2 and columns 3 to 5 their row 3.
  for (int64_t j = 0; j < m; ++j) z[j] = q[(j < cut ? cut - 1 : cut) + j * *ldq];  // the rows that meet at the cut
  int64_t kept = 0;
  entry::laed2(&kept, n, cutpnt, d, q, ldq, indxq, rho, z, dlamda, w, q2, indx, indxc, indxp, coltyp, info);
  if (*info) return;
  // Everything was deflated, so there is nothing to solve. The permutation is the identity,
  // counted from 1.
  if (kept == 0) return std::iota(indxq, indxq + m, int64_t{1});
  // q2 holds the packed upper parts, cut rows each, then the lower parts, m - cut rows each; a
  // column of the middle type has both. With counts 2, 1, 2 and cut = 3 of m = 6, s starts 3 * 3 +
  // 3 * 3 = 18 elements into q2.
  T* const s = q2 + (coltyp[0] + coltyp[1]) * cut + (coltyp[1] + coltyp[2]) * (m - cut);
  entry::laed3(&kept, n, cutpnt, d, q, ldq, rho, dlamda, q2, indxc, coltyp, w, s, info);
  if (*info) return;
  const int64_t deflated = m - kept, up = 1, down = -1;
  // The kept eigenvalues ascend and the deflated ones behind them descend, so the second list is
  // read backwards.
  kernel::lamrg(&kept, &deflated, d, &up, &down, indxq);
}

// Shares the columns out in contiguous blocks, one for each thread. Calls of body run at the same
// time, so it may write only what belongs to its own column.
template <class Body>
void on_columns(int64_t n, Body&& body) {
  run_team(threads_for(n), [&](Team team) {
    const Range mine = block_split(n, team.size, team.rank);
    for (int64_t j = mine.first; j < mine.end(); ++j) body(j);
  });
}

// The eigenvectors of the tridiagonal matrix itself, in ascending order. The work sizes are 4*n + n*n and 3 +
// 5*n.
template <class R>
class Tridiagonal {
 public:
  Tridiagonal(int64_t n, R* d, R* e, R* q, int64_t ldq, R* work, int64_t* iwork)
      : n_(n), d_(d), e_(e), q_(q), ldq_(ldq), work_(work), iwork_(iwork) {}

  // Splits the matrix wherever a coupling is negligible and solves the blocks one by one, each in
  // its own diagonal block of q. The identity set first supplies the zeros between blocks and the
  // vectors of blocks of order 1. Returns 0 or the code of the first block that failed; the blocks
  // after it are then left unsolved.
  int64_t solve() const {
    const R zero = 0, one = 1;
    entry::laset("A", &n_, &n_, &zero, &one, q_, &ldq_);
    for (int64_t first = 0, end; first < n_; first = end) {
      // With n = 5 and only e[1] negligible, the blocks are 0 to 1 and 2 to 4. The bound is tested
      // first, so e is not read past its n - 1 elements.
      for (end = first + 1; end < n_ && coupled(end - 1); ++end) {
      }
      if (const int64_t info = solve_block(first, end - first)) return info;
    }
    if (!std::is_sorted(d_, d_ + n_)) sort();  // equal ones can be out of order by their rounding, too
    return 0;
  }

 private:
  // The coupling is compared with its diagonal neighbours: for 4 and 9 the limit is 6 * epsilon /
  // 2. Separate roots keep the product of the two from overflowing or underflowing. The negated
  // comparison makes a value that is not a number count as coupled, so that solve_block gets to
  // see it.
  bool coupled(int64_t i) const {
    const R negligible =
        std::numeric_limits<R>::epsilon() / 2 * std::sqrt(std::abs(d_[i])) * std::sqrt(std::abs(d_[i + 1]));
    return !(std::abs(e_[i]) <= negligible);
  }

  int64_t solve_block(int64_t first, int64_t size) const {
    if (size == 1) return 0;
    // A step of ldq + 1 moves one place down the diagonal.
    R *const d = d_ + first, *const e = e_ + first, *const q = q_ + first * (ldq_ + 1);
    const int64_t own_vectors = 2, zero = 0, column = 1, rest = size - 1;
    const R one = 1, norm = kernel::lanst("M", &size, d, e);
    // Tells the first and last row of the block, counted from 1, as first * (n + 1) + last. For n
    // = 5, a block of 3 from index 2 gives 3 * 6 + 5 = 23, and 23 divided by 6 is 3 with remainder
    // 5.
    const int64_t failure = (first + 1) * (n_ + 1) + first + size;
    int64_t info = 0;
    // Infinite or undefined elements would spoil the scaling, so the block's results are marked as
    // not a number and the failure is reported instead.
    if (!std::isfinite(norm)) {
      const R unknown = std::numeric_limits<R>::quiet_NaN();
      std::fill_n(d, size, unknown);
      for (int64_t j = 0; j < size; ++j) std::fill_n(q + j * ldq_, size, unknown);
      return failure;
    }
    if (size <= core::undivided) {
      kernel::steqr("I", &size, d, e, q, &ldq_, work_, &info);
      return info ? failure : 0;
    }
    // Scales the largest element to 1. The norm cannot be zero here: a block of two or more has a
    // coupling that is not negligible, hence not zero.
    kernel::lascl("G", &zero, &zero, &norm, &one, &size, &column, d, &size, &info);
    kernel::lascl("G", &zero, &zero, &norm, &one, &rest, &column, e, &rest, &info);
    // With own_vectors the array for stored vectors is not referenced, which is why work_ can be
    // passed twice.
    if (threads_for(size) > 1)
      entry::laed0(&own_vectors, &size, &size, d, e, q, &ldq_, work_, &size, work_, iwork_, &info);
    else kernel::laed0(&own_vectors, &size, &size, d, e, q, &ldq_, work_, &size, work_, iwork_, &info);
    // Takes the two row numbers apart, shifts both by first and packs them again for order n. For
    // n = 10, first = 4, size = 5 and info = 16, rows 2 and 4 become 6 and 8: 6 * 11 + 8 = 74.
    if (info)  // counts within the block
      return (info / (size + 1) + first) * (n_ + 1) + info % (size + 1) + first;
    // Only the eigenvalues are scaled back; eigenvectors do not depend on the scale.
    kernel::lascl("G", &zero, &zero, &one, &norm, &size, &column, d, &size, &info);
    return 0;
  }

  // Orders indices first, then gathers values and vectors in work and copies them back. Gathering
  // out of place lets the columns move in parallel without overwriting one another.
  void sort() const {
    std::iota(iwork_, iwork_ + n_, int64_t{0});
    // Values that are not numbers go last. A plain comparison would give std::sort no valid order
    // with them.
    std::sort(iwork_, iwork_ + n_,
              [this](int64_t a, int64_t b) { return d_[a] < d_[b] || (std::isnan(d_[b]) && !std::isnan(d_[a])); });
    // The first n elements of work take the values and the columns follow: with n = 3, column 2
    // starts at element 9.
    on_columns(n_, [this](int64_t j) {
      work_[j] = d_[iwork_[j]];
      std::copy_n(q_ + iwork_[j] * ldq_, n_, work_ + (j + 1) * n_);
    });
    std::copy_n(work_, n_, d_);
    entry::lacpy("A", &n_, &n_, work_ + n_, &n_, q_, &ldq_);
  }

  const int64_t n_;
  R *const d_, *const e_, *const q_;
  const int64_t ldq_;
  R* const work_;
  int64_t* const iwork_;
};

enum class Vectors { none, own, full };
// Setting bit 32 accepts either case. Unknown letters count as none, so they reach the kernel,
// which reports them.
Vectors wanted(ozr_letter compz) {
  return (*compz | 32) == 'i' ? Vectors::own : (*compz | 32) == 'v' ? Vectors::full : Vectors::none;
}

template <class R>
void stedc(ozr_letter compz, ozr_in n, R* d, R* e, R* z, ozr_in ldz, R* work, ozr_in lwork, int64_t* iwork,
           ozr_in liwork, int64_t* info) {
  const int64_t m = *n;
  const Vectors vectors = wanted(compz);
  // For full, q takes m * m elements and the solver 4 * m + m * m behind it: 240 for m = 10, where
  // 431 are asked for.
  const int64_t room = vectors == Vectors::full ? 1 + 3 * m + 4 * m * m : 1 + 4 * m + m * m;
  // Size questions, asked with -1, fail these comparisons as well and are answered by the kernel.
  if (vectors == Vectors::none || m < 1 || *ldz < m || *lwork < room || *liwork < 3 + 5 * m)
    return kernel::stedc(compz, n, d, e, z, ldz, work, lwork, iwork, liwork, info);
  if (vectors == Vectors::own) {
    *info = Tridiagonal<R>(m, d, e, z, *ldz, work, iwork).solve();
  } else {
    // product is the solver's work space first and receives the matrix product only after the
    // solver has returned.
    R *const q = work, *const product = q + m * m;
    const R zero = 0, one = 1;
    *info = Tridiagonal<R>(m, d, e, q, m, product, iwork).solve();
    if (*info == 0) {
      // The product cannot be formed in z, which is one of its factors. After a failure z keeps
      // the caller's matrix.
      entry::gemm("N", "N", n, n, n, &one, z, ldz, q, n, &zero, product, n);
      entry::lacpy("A", n, n, product, n, z, ldz);
    }
  }
  // The question overwrites info, so the result is put back after it.
  const int64_t ask = -1, result = *info;  // the work sizes belong to the results
  kernel::stedc(compz, n, d, e, z, ldz, work, &ask, iwork, &ask, info);
  *info = result;
}

template <class T>
void stedc(ozr_letter compz, ozr_in n, real_t<T>* d, real_t<T>* e, T* z, ozr_in ldz, T* work, ozr_in lwork,
           real_t<T>* rwork, ozr_in lrwork, int64_t* iwork, ozr_in liwork, int64_t* info) {
  using R = real_t<T>;
  const int64_t m = *n;
  const Vectors vectors = wanted(compz);
  // Here the real eigenvectors need m * m elements of rwork in both cases, as z is complex. The
  // solver's 4 * m + m * m follow them.
  const int64_t room = vectors == Vectors::full ? 1 + 3 * m + 4 * m * m : 1 + 4 * m + 2 * m * m;
  // m * m complex elements hold the 2 * m by m real product.
  const int64_t complex_room = vectors == Vectors::full ? m * m : 1;
  if (vectors == Vectors::none || m < 1 || *ldz < m || *lwork < complex_room || *lrwork < room || *liwork < 3 + 5 * m)
    return kernel::stedc(compz, n, d, e, z, ldz, work, lwork, rwork, lrwork, iwork, liwork, info);
  R *const q = rwork, *const rest = q + m * m;
  *info = Tridiagonal<R>(m, d, e, q, m, rest, iwork).solve();
  if (*info == 0 && vectors == Vectors::own) {
    // The vectors are real, so the assignment sets the imaginary parts to zero.
    on_columns(m, [&](int64_t j) { std::copy_n(q + j * m, m, z + j * *ldz); });
  } else if (*info == 0) {
    // Real and imaginary parts, one above the other, times the real eigenvectors.
    const int64_t both = 2 * m;
    const R zero = 0, one = 1;
    // A std::complex can be accessed as two adjacent reals, so work can serve as a real array.
    // parts takes over the solver's space, which is free by now.
    R *const parts = rest, *const product = reinterpret_cast<R*>(work);
    on_columns(m, [&](int64_t j) {
      for (int64_t i = 0; i < m; ++i) {
        parts[i + j * both] = z[i + j * *ldz].real();
        parts[i + m + j * both] = z[i + j * *ldz].imag();
      }
    });
    // One real product of 2 * m rows takes half the multiplications of a complex one. For m = 2 a
    // column holds two real parts, then the two imaginary parts.
    entry::gemm("N", "N", &both, n, n, &one, parts, &both, q, n, &zero, product, &both);
    on_columns(m, [&](int64_t j) {
      for (int64_t i = 0; i < m; ++i) z[i + j * *ldz] = {product[i + j * both], product[i + m + j * both]};
    });
  }
  const int64_t ask = -1, result = *info;
  kernel::stedc(compz, n, d, e, z, ldz, work, &ask, rwork, &ask, iwork, &ask, info);
  *info = result;
}

}  // namespace

// The report object lives until stedc returns. laed1 is exported for real types alone, since the
// tridiagonal matrix is real for complex problems too.
#define EXPORT_REAL(p, T)                                                                                          \
  extern "C" OZR_API void ozr_lapack_##p##laed1(ozr_in n, T* d, T* q, ozr_in ldq, int64_t* indxq, T* rho,          \
                                                ozr_in cutpnt, T* work, int64_t* iwork, int64_t* info) {           \
    laed1(n, d, q, ldq, indxq, rho, cutpnt, work, iwork, info);                                                    \
  }                                                                                                                \
  extern "C" OZR_API void ozr_lapack_##p##stedc(ozr_letter compz, ozr_in n, T* d, T* e, T* z, ozr_in ldz, T* work, \
                                                ozr_in lwork, int64_t* iwork, ozr_in liwork, int64_t* info) {      \
    const core::CallReport report("ozr_lapack_" #p "stedc");                                                       \
    stedc(compz, n, d, e, z, ldz, work, lwork, iwork, liwork, info);                                               \
  }
OZR_FOR_REAL(EXPORT_REAL)

#define EXPORT_COMPLEX(p, T)                                                                                        \
  extern "C" OZR_API void ozr_lapack_##p##stedc(ozr_letter compz, ozr_in n, real_t<T>* d, real_t<T>* e, T* z,       \
                                                ozr_in ldz, T* work, ozr_in lwork, real_t<T>* rwork, ozr_in lrwork, \
                                                int64_t* iwork, ozr_in liwork, int64_t* info) {                     \
    const core::CallReport report("ozr_lapack_" #p "stedc");                                                        \
    stedc(compz, n, d, e, z, ldz, work, lwork, rwork, lrwork, iwork, liwork, info);                                 \
  }
OZR_FOR_COMPLEX(EXPORT_COMPLEX)
