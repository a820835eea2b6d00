// Cholesky factorizations of a matrix that holds a NaN. The published ones take such a pivot for a positive one and
// report success.
#include "common/builds.h"
#include "ozr/blas.h"

namespace {

// `diagonal(i)` is the factor's element i on the diagonal. Reports the first that isn't a number, like one that isn't
// positive.
template <class Diagonal>
void report_first_nan(int64_t n, int64_t* info, const Diagonal& diagonal) {
  // A negative info names a wrong argument, so n and the leading dimension can't be relied on to
  // reach the diagonal.
  if (*info < 0) return;
  // A positive info is the 1-based place of the pivot that stopped the factorization, and only the
  // elements before it are finished. With info = 4 the indices 0 to 2 are searched, and a NaN at
  // index 1 lowers info to 2. With info = 0 all n are searched.
  const int64_t finished = *info > 0 ? *info - 1 : n;
  for (int64_t i = 0; i < finished; ++i)
    if (const auto x = std::real(diagonal(i)); x != x) {
      *info = i + 1;
      return;
    }
}

// Setting bit 32 makes a capital letter small. Any letter but U counts as lower, which is enough
// because the diagonal is read only after the routine has accepted its arguments.
bool is_upper(ozr_letter uplo) { return (*uplo | 32) == 'u'; }

}  // namespace

// The factor has overwritten the matrix by the time its diagonal is searched. One step along it is
// a column and a row, lda + 1 elements: with lda = 5, element 2 lies at 12.
#define EXPORT_FULL(name, T)                                                                                    \
  extern "C" void __real_##name##_(ozr_letter, ozr_in, T*, ozr_in, int64_t*, size_t);                           \
  extern "C" void __wrap_##name##_(ozr_letter uplo, ozr_in n, T* a, ozr_in lda, int64_t* info, size_t length) { \
    __real_##name##_(uplo, n, a, lda, info, length);                                                            \
    report_first_nan(*n, info, [&](int64_t i) { return a[i * (*lda + 1)]; });                                   \
  }
// Each storage scheme has its own way to the diagonal. In a band it is row kd of the upper form
// and row 0 of the lower. In a packed upper triangle column i starts at i * (i + 1) / 2 and its
// diagonal is i further, so i = 2 gives 5; in a lower one with n = 4 the columns before it hold 4
// + 3 elements, so i = 2 gives 7. The tridiagonal routine keeps its real pivots in d.
#define EXPORT(p, T)                                                                                              \
  EXPORT_FULL(p##potrf, T)                                                                                        \
  EXPORT_FULL(p##potf2, T)                                                                                        \
  extern "C" void __real_##p##pbtf2_(ozr_letter, ozr_in, ozr_in, T*, ozr_in, int64_t*, size_t);                   \
  extern "C" void __wrap_##p##pbtf2_(ozr_letter uplo, ozr_in n, ozr_in kd, T* ab, ozr_in ldab, int64_t* info,     \
                                     size_t length) {                                                             \
    __real_##p##pbtf2_(uplo, n, kd, ab, ldab, info, length);                                                      \
    report_first_nan(*n, info, [&](int64_t i) { return ab[(is_upper(uplo) ? *kd : 0) + i * *ldab]; });            \
  }                                                                                                               \
  extern "C" void __real_##p##pptrf_(ozr_letter, ozr_in, T*, int64_t*, size_t);                                   \
  extern "C" void __wrap_##p##pptrf_(ozr_letter uplo, ozr_in n, T* ap, int64_t* info, size_t length) {            \
    __real_##p##pptrf_(uplo, n, ap, info, length);                                                                \
    report_first_nan(*n, info,                                                                                    \
                     [&](int64_t i) { return ap[is_upper(uplo) ? i * (i + 3) / 2 : i * *n - i * (i - 1) / 2]; }); \
  }                                                                                                               \
  extern "C" void __real_##p##pttrf_(ozr_in, ozr::real_t<T>*, T*, int64_t*);                                      \
  extern "C" void __wrap_##p##pttrf_(ozr_in n, ozr::real_t<T>* d, T* e, int64_t* info) {                          \
    __real_##p##pttrf_(n, d, e, info);                                                                            \
    report_first_nan(*n, info, [&](int64_t i) { return d[i]; });                                                  \
  }
OZR_FOR_ELEMENTS(EXPORT)
