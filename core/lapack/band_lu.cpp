// LU factorization of band matrices, gbtf2, and gbtrf for narrow bands: column by column, without a call for each step.
// The published gbtrf multiplies by the reciprocals of the pivots, which overflow where a pivot is subnormal; wide
// bands that may have such pivots are factored here, too.
#include <algorithm>

#include "core/blas/pivot.h"
#include "core/lapack/kernels.h"
#include "core/lapack/published.h"

namespace {

using namespace ozr;

template <class T>
struct Band {
  int64_t m, n, kl, ku;
  T* ab;
  int64_t ldab;

  T* at(int64_t i, int64_t j) const { return ab + kl + ku + i - j + j * ldab; }

  OZR_HOT bool may_have_tiny_pivots() const {
    using R = real_t<T>;
    constexpr R ordinary = std::numeric_limits<R>::min() / std::numeric_limits<R>::epsilon();
    for (int64_t j = 0; j < n; ++j) {
      const int64_t first = std::max<int64_t>(0, j - ku), count = std::min(m, j + kl + 1) - first;
      const T* const column = at(first, j);
      int64_t tiny = 0;
      for (int64_t i = 0; i < count; ++i) tiny += core::size_of(column[i]) < ordinary && column[i] != T(0);
      if (tiny) return true;
    }
    return false;
  }

  // The first one, or the first that is no number.
  static int64_t largest(int64_t count, const T* x) {
    constexpr int64_t few = is_complex<T> ? 4 : 8, one = 1;
    if (count > few) return std::clamp<int64_t>(kernel::iamax(&count, x, &one), 1, count) - 1;
    int64_t found = 0;
    auto most = core::size_of(x[0]);
    for (int64_t i = 1; i < count && most == most; ++i)
      if (const auto size = core::size_of(x[i]); !(size <= most)) most = size, found = i;
    return found;
  }

  // Gives the first column with a zero pivot, from 1, or 0.
  int64_t factor(int64_t* pivots) const {
    constexpr int64_t worth_wide_vectors = sizeof(T) == 16 ? 3 : 8;
    return kl < worth_wide_vectors ? steps(pivots) : hot_steps(pivots);
  }
  OZR_HOT int64_t hot_steps(int64_t* pivots) const { return steps(pivots); }
  [[gnu::always_inline]] int64_t steps(int64_t* pivots) const {
    int64_t zero = 0, reach = 0;  // the last column that a pivot row has an element in
    for (int64_t j = 0; j < n; ++j) std::fill_n(ab + j * ldab, kl, T(0));  // what the pivoting may fill
    for (int64_t j = 0; j < std::min(m, n); ++j) {
      const int64_t below = std::min(kl, m - 1 - j);
      T* const pivot = at(j, j);
      const int64_t down = largest(below + 1, pivot);
      pivots[j] = j + down + 1;
      if (pivot[down] == T(0)) {
        if (zero == 0) zero = j + 1;
        continue;
      }
      reach = std::max(reach, std::min(j + ku + down, n - 1));
      for (int64_t c = j; c <= reach && down > 0; ++c) std::swap(*at(j, c), *at(j + down, c));
      if (below > 4 || core::is_subnormal(*pivot)) {
        core::divide_by_pivot(below, *pivot, pivot + 1);
      } else {  // a call would take longer
        const T reciprocal = T(1) / *pivot;
        for (int64_t i = 1; i <= below; ++i) pivot[i] *= reciprocal;
      }
      for (int64_t c = j + 1; c <= reach; ++c) {
        const T factor = *at(j, c);
        T* const column = at(j + 1, c);
        for (int64_t i = 0; i < below; ++i) column[i] -= factor * pivot[1 + i];
      }
    }
    return zero;
  }
};

template <class T>
void factor(void (*published)(...), int64_t widest, ozr_in m, ozr_in n, ozr_in kl, ozr_in ku, T* ab, ozr_in ldab,
            int64_t* pivots, int64_t* info) {
  const Band<T> band{*m, *n, *kl, *ku, ab, *ldab};
  const bool sound = *m > 0 && *n > 0 && *kl >= 0 && *ku >= 0 && *ldab > 2 * *kl + *ku;
  if (sound && (*kl <= widest || band.may_have_tiny_pivots())) *info = band.factor(pivots);
  else core::call_lapack(published, m, n, kl, ku, ab, ldab, pivots, info);
}

}  // namespace

#define EXPORT_ONE(name, published, widest, T)                                                              \
  extern "C" void published(...);                                                                           \
  extern "C" OZR_API void name(ozr_in m, ozr_in n, ozr_in kl, ozr_in ku, T* ab, ozr_in ldab, int64_t* ipiv, \
                               int64_t* info) {                                                             \
    factor(published, widest, m, n, kl, ku, ab, ldab, ipiv, info);                                          \
  }
#define EXPORT(p, T)                                                        \
  EXPORT_ONE(ozr_lapack_x##p##gbtrf, p##gbtrf_, is_complex<T> ? 40 : 64, T) \
  EXPORT_ONE(ozr_lapack_x##p##gbtf2, p##gbtf2_, INT64_MAX, T)
OZR_FOR_ELEMENTS(EXPORT)
