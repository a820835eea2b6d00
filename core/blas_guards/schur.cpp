// Schur forms of real matrices with an element that isn't finite. The published iteration on one matrix takes hours,
// and that on a pair may report success, after which eigenvectors are written beyond their array. Here nothing
// converges.
#include <algorithm>
#include <cmath>
#include <limits>

#include "common/builds.h"
#include "ozr/blas.h"

namespace {

// Looks at all of an upper Hessenberg matrix: what lies outside the rows to iterate on holds eigenvalues too, and
// elements that go into vectors. Wrong sizes are left to the published routine.
template <class T>
bool is_finite(int64_t n, const T* h, int64_t ldh) {
  // True here means only that the published routine gets the call. It checks the sizes itself, and
  // with a leading dimension below n the loop could read past the end of the caller's array.
  if (ldh < n) return true;
  // Column j holds rows 0 to j + 1 and no more than n. For n = 4 these are two elements of column
  // 0, three of column 1 and four each of columns 2 and 3. What is stored further below doesn't
  // belong to the matrix, so a NaN there must not count.
  for (int64_t j = 0; j < n; ++j)
    if (!std::all_of(h + j * ldh, h + std::min(j + 2, n) + j * ldh, [](T x) { return std::isfinite(x); })) return false;
  // An empty matrix, or a negative n, gets here without a single read and so goes to the published
  // routine.
  return true;
}

// Fills every array it is handed, two for ?hseqr and three for ?hgeqz, and leaves the matrices as
// they are. LAPACK counts the eigenvalues after position info as found, so info = n says that
// there are none. It is positive here, since is_finite never rejects a matrix with n < 1.
template <class T, class... Values>
void give_up(int64_t n, int64_t* info, Values... eigenvalues) {
  (std::fill_n(eigenvalues, n, std::numeric_limits<T>::quiet_NaN()), ...);
  *info = n;
}

}  // namespace

// These take effect where the linker wraps the names: calls then reach __wrap_, and __real_ is the
// published routine. A question for the size of the workspace, lwork = -1, must pass before any
// element is read, as the matrix may not be filled in yet. ?hgeqz passes on every lwork that is
// too small, then asks such a question itself, with the reply going to a local variable so that
// work stays untouched. Only when that leaves info at 0 are the sizes good enough to read both
// matrices.
#define EXPORT(p, T)                                                                                                   \
  extern "C" void __real_##p##hseqr_(ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, T*, ozr_in, T*, T*, T*, ozr_in,   \
                                     T*, ozr_in, int64_t*, size_t, size_t);                                            \
  extern "C" void __wrap_##p##hseqr_(ozr_letter job, ozr_letter compz, ozr_in n, ozr_in ilo, ozr_in ihi, T* h,         \
                                     ozr_in ldh, T* wr, T* wi, T* z, ozr_in ldz, T* work, ozr_in lwork, int64_t* info, \
                                     size_t l1, size_t l2) {                                                           \
    if (*lwork == -1 || is_finite(*n, h, *ldh))                                                                        \
      __real_##p##hseqr_(job, compz, n, ilo, ihi, h, ldh, wr, wi, z, ldz, work, lwork, info, l1, l2);                  \
    else give_up<T>(*n, info, wr, wi);                                                                                 \
  }                                                                                                                    \
  extern "C" void __real_##p##hgeqz_(ozr_letter, ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, T*, ozr_in, T*,       \
                                     ozr_in, T*, T*, T*, T*, ozr_in, T*, ozr_in, T*, ozr_in, int64_t*, size_t, size_t, \
                                     size_t);                                                                          \
  extern "C" void __wrap_##p##hgeqz_(ozr_letter job, ozr_letter compq, ozr_letter compz, ozr_in n, ozr_in ilo,         \
                                     ozr_in ihi, T* h, ozr_in ldh, T* t, ozr_in ldt, T* alphar, T* alphai, T* beta,    \
                                     T* q, ozr_in ldq, T* z, ozr_in ldz, T* work, ozr_in lwork, int64_t* info,         \
                                     size_t l1, size_t l2, size_t l3) {                                                \
    const auto published = [&](T* room, ozr_in size) {                                                                 \
      __real_##p##hgeqz_(job, compq, compz, n, ilo, ihi, h, ldh, t, ldt, alphar, alphai, beta, q, ldq, z, ldz, room,   \
                         size, info, l1, l2, l3);                                                                      \
    };                                                                                                                 \
    if (*lwork < std::max<int64_t>(*n, 1)) return published(work, lwork);                                              \
    const int64_t question = -1;                                                                                       \
    T answer;                                                                                                          \
    published(&answer, &question); /* reports wrong arguments */                                                       \
    if (*info != 0) return;                                                                                            \
    if (is_finite(*n, h, *ldh) && is_finite(*n, t, *ldt)) published(work, lwork);                                      \
    else give_up<T>(*n, info, alphar, alphai, beta);                                                                   \
  }
OZR_FOR_REAL(EXPORT)
