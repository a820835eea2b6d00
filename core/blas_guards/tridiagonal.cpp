// Eigenvalues of a tridiagonal matrix.
// - With a NaN the published iterations take long, or end with wrong numbers where the matrix has order 2, and ?stedc
//   takes one beside the diagonal for zero. With an infinity beside the diagonal they report NaNs as eigenvalues. Here
//   nothing converges. An infinity on the diagonal is an eigenvalue of its own.
// - ?stebz calls plain numbers the eigenvalues of a matrix that is not finite. Here it finds none.
// - ?sterf divides by squares of cosines, and loses all digits where these are too small to be held in full. It knows
//   what to do where they are zero, so here they are that.
#include <algorithm>
#include <cmath>
#include <limits>

#include "common/builds.h"
#include "common/letters.h"
#include "ozr/blas.h"

namespace {

using ozr::real_t;

// Bit 15 of the SSE control register MXCSR: results too small for a normal number become zero.
// Operands that are already subnormal are still read as they are.
constexpr unsigned flush_to_zero = 1 << 15;
constexpr int64_t some_not_found = 1;  // info of ?stebz

// True means that the call is answered: d is all NaN, and info says that none of the n - 1
// elements beside the diagonal converged. For n = 3 and e = {1, infinity}, info is 2. On false
// nothing has been changed.
template <class R>
bool gives_up(int64_t n, R* d, const R* e, int64_t* info) {
  const auto is_nan = [](R x) { return std::isnan(x); };
  const auto is_finite = [](R x) { return std::isfinite(x); };
  // The test of n comes first, since for n = 0 the range of e would end before it begins.
  if (n < 2 || (std::none_of(d, d + n, is_nan) && std::all_of(e, e + n - 1, is_finite))) return false;
  std::fill_n(d, n, std::numeric_limits<R>::quiet_NaN());
  *info = n - 1;
  return true;
}

// For routines that also take vectors. A wrong letter or a short ldz gives false, so that the
// published routine still sees the call and reports the argument. With 'n' there is no z, and ldz
// doesn't matter.
template <class R>
bool gives_up(ozr_letter compz, int64_t n, R* d, const R* e, int64_t ldz, int64_t* info) {
  const bool sound = ozr::is(compz, 'n') || ((ozr::is(compz, 'v') || ozr::is(compz, 'i')) && ldz >= n);
  return sound && gives_up(n, d, e, info);
}

// A view of the caller's d and e, which it doesn't own. The methods are const but write through
// these pointers: eigenvalues replace d, and e is used up.
template <class R>
struct Tridiagonal {
  void (*published)(ozr_in, R*, R*, int64_t*);
  int64_t n;
  R *d, *e;

  // Below this a rounding error of x is no longer a normal number, so flushing could cost digits.
  // The bound is 2^-970 for double and 2^-103 for float, and zero counts as tiny.
  static bool is_tiny(R x) { return std::abs(x) < std::numeric_limits<R>::min() / std::numeric_limits<R>::epsilon(); }

  int64_t solve() const {
    int64_t info;
    // The whole register is kept and put back, for the mode would otherwise stay on in the
    // caller's thread. Exception flags raised in between are dropped with it.
    const unsigned modes = __builtin_ia32_stmxcsr();
    __builtin_ia32_ldmxcsr(modes | flush_to_zero);
    published(&n, d, e, &info);
    __builtin_ia32_ldmxcsr(modes);
    return info;
  }

  // The eigenvalues of a tiny matrix would be flushed as well.
  int64_t solve_scaled() const {
    // One element that isn't tiny is enough to go without scaling: whatever is flushed is then
    // below the rounding error of that element.
    if (!std::all_of(d, d + n, is_tiny) || !std::all_of(e, e + n - 1, is_tiny)) return solve();
    const auto scale = [this](int exponent) {
      for (int64_t i = 0; i < n; ++i) d[i] = std::ldexp(d[i], exponent);
      for (int64_t i = 0; i < n - 1; ++i) e[i] = std::ldexp(e[i], exponent);
    };
    // 2^159 for double and 2^72 for float. Even the smallest subnormal double, 2^-1074, becomes
    // 2^-915 and is no longer tiny, while the largest elements stay far below 1. A power of two
    // changes no digits on the way up.
    scale(3 * std::numeric_limits<R>::digits);
    const int64_t info = solve();
    // By now solve() has restored the modes, so eigenvalues that are subnormal at their true size
    // survive.
    scale(-3 * std::numeric_limits<R>::digits);
    return info;
  }

  // Whether e[i] matters beside its two neighbours on the diagonal. The roots are taken one by one
  // because the product could leave the range: for two elements of 1e-200 it would be zero. Beside
  // an infinity the limit is infinite, or NaN if the other neighbour is zero, and the comparison
  // fails either way, so an infinity becomes a block of its own.
  bool coupled(int64_t i) const {
    return std::abs(e[i]) >
           std::numeric_limits<R>::epsilon() / 2 * std::sqrt(std::abs(d[i])) * std::sqrt(std::abs(d[i + 1]));
  }

  // Solves each run of coupled rows in its own scale, so that a tiny block next to a large one
  // isn't flushed. With n = 4 and only e[1] negligible, the blocks are rows 0 to 1 and 2 to 3. A
  // single row is its own eigenvalue already.
  int64_t solve_blocks() const {
    int64_t info = 0;
    for (int64_t first = 0, end; first < n; first = end) {
      for (end = first + 1; end < n && coupled(end - 1); ++end) {
      }
      if (end - first > 1) info += Tridiagonal{published, end - first, d + first, e + first}.solve_scaled();
    }
    // The blocks leave their eigenvalues in order of place, but callers of ?sterf expect all of
    // them ascending.
    std::sort(d, d + n);
    return info;
  }
};

// Picks the way: trivial or wrong sizes go straight to the published routine, and matrices with a
// NaN or an infinite e are given up. The slower way by blocks is kept for those with a tiny
// element.
template <class R>
void sterf(void (*published)(ozr_in, R*, R*, int64_t*), ozr_in n, R* d, R* e, int64_t* info) {
  if (*n < 2) return published(n, d, e, info);
  if (gives_up(*n, d, e, info)) return;
  // A zero has nothing to lose, so it doesn't call for blocks. In double, d = {1, 1e-300} does.
  const auto may_vanish = [](R x) { return x != 0 && Tridiagonal<R>::is_tiny(x); };
  const Tridiagonal<R> matrix{published, *n, d, e};
  *info = std::any_of(d, d + *n, may_vanish) || std::any_of(e, e + *n - 1, may_vanish) ? matrix.solve_blocks()
                                                                                       : matrix.solve();
}

// Stricter than gives_up: an infinity on the diagonal counts here too.
template <class R>
bool all_finite(int64_t n, const R* d, const R* e) {
  const auto is_finite = [](R x) { return std::isfinite(x); };
  return n < 1 || (std::all_of(d, d + n, is_finite) && std::all_of(e, e + n - 1, is_finite));
}

}  // namespace

// ?stebz runs the published routine first, which checks the arguments and sets m. The m numbers it
// found are overwritten before m becomes 0, as afterwards their count is gone. In ?stedc the
// question for a workspace comes before gives_up, which would overwrite d.
#define EXPORT_REAL(p, T)                                                                                              \
  extern "C" void __real_##p##sterf_(ozr_in, T*, T*, int64_t*);                                                        \
  extern "C" void __wrap_##p##sterf_(ozr_in n, T* d, T* e, int64_t* info) {                                            \
    sterf<T>(&__real_##p##sterf_, n, d, e, info);                                                                      \
  }                                                                                                                    \
  extern "C" void __real_##p##stebz_(ozr_letter, ozr_letter, ozr_in, const T*, const T*, ozr_in, ozr_in, const T*,     \
                                     const T*, const T*, int64_t*, int64_t*, T*, int64_t*, int64_t*, T*, int64_t*,     \
                                     int64_t*, size_t, size_t);                                                        \
  extern "C" void __wrap_##p##stebz_(ozr_letter range, ozr_letter order, ozr_in n, const T* vl, const T* vu,           \
                                     ozr_in il, ozr_in iu, const T* abstol, const T* d, const T* e, int64_t* m,        \
                                     int64_t* nsplit, T* w, int64_t* iblock, int64_t* isplit, T* work, int64_t* iwork, \
                                     int64_t* info, size_t, size_t) {                                                  \
    __real_##p##stebz_(range, order, n, vl, vu, il, iu, abstol, d, e, m, nsplit, w, iblock, isplit, work, iwork, info, \
                       1, 1);                                                                                          \
    if (*info < 0 || all_finite(*n, d, e)) return;                                                                     \
    std::fill_n(w, *m, std::numeric_limits<T>::quiet_NaN());                                                           \
    *m = 0;                                                                                                            \
    *info = some_not_found;                                                                                            \
  }                                                                                                                    \
  extern "C" void __real_##p##stedc_(ozr_letter, ozr_in, T*, T*, T*, ozr_in, T*, ozr_in, int64_t*, ozr_in, int64_t*,   \
                                     size_t);                                                                          \
  extern "C" void __wrap_##p##stedc_(ozr_letter compz, ozr_in n, T* d, T* e, T* z, ozr_in ldz, T* work, ozr_in lwork,  \
                                     int64_t* iwork, ozr_in liwork, int64_t* info, size_t length) {                    \
    if (*lwork == -1 || !gives_up(compz, *n, d, e, *ldz, info))                                                        \
      __real_##p##stedc_(compz, n, d, e, z, ldz, work, lwork, iwork, liwork, info, length);                            \
  }
OZR_FOR_REAL(EXPORT_REAL)

#define EXPORT_COMPLEX(p, T)                                                                                         \
  extern "C" void __real_##p##stedc_(ozr_letter, ozr_in, real_t<T>*, real_t<T>*, T*, ozr_in, T*, ozr_in, real_t<T>*, \
                                     ozr_in, int64_t*, ozr_in, int64_t*, size_t);                                    \
  extern "C" void __wrap_##p##stedc_(ozr_letter compz, ozr_in n, real_t<T>* d, real_t<T>* e, T* z, ozr_in ldz,       \
                                     T* work, ozr_in lwork, real_t<T>* rwork, ozr_in lrwork, int64_t* iwork,         \
                                     ozr_in liwork, int64_t* info, size_t length) {                                  \
    if (*lwork == -1 || !gives_up(compz, *n, d, e, *ldz, info))                                                      \
      __real_##p##stedc_(compz, n, d, e, z, ldz, work, lwork, rwork, lrwork, iwork, liwork, info, length);           \
  }
OZR_FOR_COMPLEX(EXPORT_COMPLEX)

// A strongly graded matrix may keep couplings that its largest element makes negligible.
template <class R>
bool drops_couplings(int64_t n, const R* d, R* e) {
  R largest = 0;
  for (int64_t i = 0; i < n; ++i) largest = std::max(largest, std::abs(d[i]));
  for (int64_t i = 0; i < n - 1; ++i) largest = std::max(largest, std::abs(e[i]));
  bool dropped = false;
  // Only a nonzero element counts as dropped, so false means that another run would start from the
  // same matrix. With a largest element of 1 in double, 1e-17 is dropped and 1e-15 stays.
  for (int64_t i = 0; i < n - 1; ++i)
    if (e[i] != 0 && std::abs(e[i]) <= std::numeric_limits<R>::epsilon() / 2 * largest) e[i] = 0, dropped = true;
  return dropped;
}

// After a failure d and e hold a matrix similar to the given one, and z the rotations so far. The
// second and last attempt goes on from there, so 'I' has to become "V": it would reset z to the
// identity and lose them. Setting bit 32 makes a capital letter small.
#define EXPORT(p, T)                                                                                               \
  extern "C" void __real_##p##steqr_(ozr_letter, ozr_in, real_t<T>*, real_t<T>*, T*, ozr_in, real_t<T>*, int64_t*, \
                                     size_t);                                                                      \
  extern "C" void __wrap_##p##steqr_(ozr_letter compz, ozr_in n, real_t<T>* d, real_t<T>* e, T* z, ozr_in ldz,     \
                                     real_t<T>* work, int64_t* info, size_t length) {                              \
    if (gives_up(compz, *n, d, e, *ldz, info)) return;                                                             \
    __real_##p##steqr_(compz, n, d, e, z, ldz, work, info, length);                                                \
    if (*info > 0 && drops_couplings(*n, d, e))                                                                    \
      __real_##p##steqr_((*compz | 32) == 'n' ? "N" : "V", n, d, e, z, ldz, work, info, length);                   \
  }
OZR_FOR_ELEMENTS(EXPORT)
