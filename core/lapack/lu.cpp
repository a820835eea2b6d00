// Serial LU factorizations by halves of the columns, with and without pivoting: nearly all the work is products.
#include <algorithm>
#include <cmath>
#include <limits>

#include "common/builds.h"
#include "core/blas/pivot.h"
#include "core/common/rejected.h"
#include "core/lapack/kernels.h"
#include "core/lapack/published.h"
#include "core/lapack/small_factors.h"

#define DECLARE(p, T) extern "C" void p##getrf_(...), p##getf2_(...);
OZR_FOR_ELEMENTS(DECLARE)
#undef DECLARE

namespace {

using namespace ozr;

template <class T>
struct PublishedLu;
#define DEFINE(p, T)                         \
  template <>                                \
  struct PublishedLu<T> {                    \
    static constexpr auto getrf = p##getrf_; \
    static constexpr auto getf2 = p##getf2_; \
  };
OZR_FOR_ELEMENTS(DEFINE)

constexpr int64_t small = 64;
// Which the search for pivots takes most of the time of, or a single row: the published code is fastest.
bool is_narrow(int64_t m, int64_t n) { return m > core::most_small_rows || m > 4 * n || m == 1; }

// Whether the pivots of n columns may be so small that their reciprocals overflow: the published code multiplies by
// them. Each pivot takes one row, so n + 1 ordinary elements in a column are enough to say no.
template <class T>
OZR_HOT bool may_have_tiny_pivots(int64_t m, int64_t n, const T* a, int64_t lda) {
  using R = real_t<T>;
  constexpr R ordinary = std::numeric_limits<R>::min() / std::numeric_limits<R>::epsilon();
  if (m == 1) return false;  // a single row has nothing to divide
  const int64_t rows = std::min(m, n + 1);
  for (int64_t j = 0; j < n; ++j, a += lda) {
    int64_t others = 0, tiny = 0;
    for (int64_t i = 0; i < rows; ++i) others += core::size_of(a[i]) < ordinary;
    if (others == 0) continue;
    for (int64_t i = 0; i < m; ++i) tiny += core::size_of(a[i]) < ordinary && a[i] != T(0);
    if (tiny) return true;
  }
  return false;
}

template <class T>
struct Lu {
  int64_t lda;
  bool pivoting;

  // Factors the leading n <= m columns; pivots count from 1 at the first row. Gives the first column with a zero
  // pivot, which divides nothing, or 0.
  int64_t factor(int64_t m, int64_t n, T* a, int64_t* pivots) const {
    const bool narrow = is_narrow(m, n);
    if (pivoting && !narrow && n <= core::most_small) return core::factor_small(m, n, a, lda, pivots);
    if (pivoting && narrow && n <= small && !may_have_tiny_pivots(m, n, a, lda)) {
      int64_t zero = 0;
      core::call_published(PublishedLu<T>::getrf, &m, &n, a, &lda, pivots, &zero);
      return zero;
    }
    if (n == 1) return divide_column(m, a, pivots);
    const int64_t before_small = m - core::most_small_rows;  // where the rest begins that isn't narrow
    const int64_t left = before_small > 0 ? std::min(n / 2, before_small) : n / 2, right = n - left;
    const int64_t first = factor(m, left, a, pivots);
    update(m, right, left, a, pivots);
    const int64_t second = factor(m - left, right, a + left * (lda + 1), pivots + left);
    if (pivoting) {
      for (int64_t j = left; j < n; ++j) pivots[j] += left;
      interchange(left, a, left, n, pivots);
    }
    return first ? first : second ? left + second : 0;
  }

  // Applies the n factored columns at a to the `columns` behind them.
  void update(int64_t m, int64_t columns, int64_t n, const T* a, const int64_t* pivots) const {
    if (columns == 0) return;
    const T minus = -1, plus = 1;
    const int64_t below = m - n;
    T* const top = const_cast<T*>(a) + n * lda;
    if (pivoting) interchange(columns, top, 0, n, pivots);
    kernel::trsm("L", "L", "N", "U", &n, &columns, &plus, a, &lda, top, &lda);
    if (below > 0) kernel::gemm("N", "N", &below, &columns, &n, &minus, a + n, &lda, top, &lda, &plus, top + n, &lda);
  }

 private:
  int64_t divide_column(int64_t m, T* a, int64_t* pivots) const {
    if (pivoting) {
      const int64_t one = 1;
      *pivots = std::clamp<int64_t>(kernel::iamax(&m, a, &one), 1, m);  // also in a column of NaN
      std::swap(a[0], a[*pivots - 1]);
    }
    if (a[0] == T(0)) return 1;
    core::divide_by_pivot(m - 1, a[0], a + 1);
    return 0;
  }
  void interchange(int64_t columns, T* a, int64_t first, int64_t end, const int64_t* pivots) const {
    const int64_t from = first + 1, one = 1;
    kernel::laswp(&columns, a, &lda, &from, &end, pivots, &one);
  }
};

template <class T>
void getrf(ozr_in m, ozr_in n, T* a, ozr_in lda, int64_t* pivots, int64_t* info) {
  const int64_t k = std::min(*m, *n);
  if (k <= 0 || *lda < *m || (is_narrow(*m, k) && k <= small && !may_have_tiny_pivots(*m, k, a, *lda)))
    return core::call_lapack(PublishedLu<T>::getrf, m, n, a, lda, pivots, info);
  const Lu<T> lu{*lda, true};
  const int64_t together = *n <= core::most_small ? *n : k;  // small matrices may be wide
  *info = lu.factor(*m, together, a, pivots);
  lu.update(*m, *n - together, k, a, pivots);
}

template <class T>
void getf2(ozr_in m, ozr_in n, T* a, ozr_in lda, int64_t* pivots, int64_t* info) {
  if (std::min(*m, *n) > 0 && *lda >= *m) getrf(m, n, a, lda, pivots, info);
  else core::call_lapack(PublishedLu<T>::getf2, m, n, a, lda, pivots, info);  // names the routine in its report
}

template <class T>
void getrfnpi(ozr_in m, ozr_in n, ozr_in nfact, T* a, ozr_in lda, int64_t* info) {
  *info = *m < 0                                    ? -1
          : *n < 0                                  ? -2
          : *nfact < 0 || *nfact > std::min(*m, *n) ? -3
          : *lda < std::max<int64_t>(1, *m)         ? -5
                                                    : 0;
  if (rejected<T>("GETRFNPI", *info) || *nfact == 0) return;
  const Lu<T> lu{*lda, false};
  *info = lu.factor(*m, *nfact, a, nullptr);
  lu.update(*m, *n - *nfact, *nfact, a, nullptr);
}

}  // namespace

#define EXPORT(p, T)                                                                                 \
  OZR_EXPORT(void, ozr_lapack_x##p##getrf, getrf<T>, ozr_in, ozr_in, T*, ozr_in, int64_t*, int64_t*) \
  OZR_EXPORT(void, ozr_lapack_x##p##getf2, getf2<T>, ozr_in, ozr_in, T*, ozr_in, int64_t*, int64_t*) \
  OZR_EXPORT(void, ozr_lapack_x##p##getrfnpi, getrfnpi<T>, ozr_in, ozr_in, ozr_in, T*, ozr_in, int64_t*)
OZR_FOR_ELEMENTS(EXPORT)
