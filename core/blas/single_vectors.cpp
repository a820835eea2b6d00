// Sums and scalings of one vector. The published scalings do nothing when the increment is negative; the elements are
// those of the positive increment, and their order does not matter here.
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <type_traits>

#include "common/builds.h"
#include "common/vectors.h"
#include "core/blas/folded.h"
#include "core/blas/kernels.h"
#include "core/blas/pieces.h"
#include "core/blas/strides.h"

namespace {

template <int half, class V>
[[gnu::always_inline]] inline auto sum_of_lanes(V v) {
  if constexpr (half == 0) return v[0];
  else return sum_of_lanes<half / 2>(V(v + ozr::simd::shuffle(v, v, [](int l) { return l ^ half; })));
}

template <int bytes, class R>
[[gnu::always_inline]] inline ozr::simd::Vector<R, bytes> magnitudes(ozr::simd::Vector<R, bytes> v) {
  using Bits = ozr::simd::Indices<R, bytes>;
  constexpr auto all_but_sign = std::numeric_limits<std::remove_cvref_t<decltype(Bits{}[0])>>::max();
  return reinterpret_cast<ozr::simd::Vector<R, bytes>>(reinterpret_cast<Bits>(v) & all_but_sign);
}
template <int bytes, class R>
[[gnu::always_inline]] inline ozr::simd::Vector<R, bytes> magnitudes_at(const R* x) {
  const ozr::simd::Vector<R, bytes> v = ozr::vector_at<bytes>(x);
  return magnitudes<bytes, R>(v);
}

// Adds n magnitudes, a multiple of all lanes, to the lanes of the sums. Vectors that lie across cache lines take up to
// twice as long to read, so long sums begin with the first one that doesn't. Elements before it go where they belong in
// the last sum, and in the end the lanes are put in the order that they have elsewhere.
template <int bytes, int chains, class R>
[[gnu::always_inline]] inline void add_blocks(const R* x, int64_t n, ozr::simd::Vector<R, bytes> (&sums)[chains]) {
  constexpr int lanes = bytes / sizeof(R), block = chains * lanes, last = chains - 1;
  constexpr int64_t is_long = 6000 / sizeof(R);
  const int64_t early = n < is_long ? 0 : -reinterpret_cast<uintptr_t>(x) % bytes / sizeof(R);
  R edge[2 * lanes] = {};
  if (early > 0) {
    std::copy_n(x, early, edge + lanes - early);
    sums[last] = magnitudes_at<bytes>(edge);
  }
  int64_t i = early;
  const auto add = [&]<bool hints> {
    for (; i + block <= n; i += block)
#pragma GCC unroll 8
      for (int k = 0; k < chains; ++k) {
        if (hints && k * bytes % 64 == 0) ozr::core::fetch_ahead(x + i + k * lanes);
        sums[k] += magnitudes_at<bytes>(x + i + k * lanes);
      }
  };
  if (ozr::core::lie_far(x, n)) add.template operator()<true>();
  else add.template operator()<false>();
  if (early == 0) return;
#pragma GCC unroll 8
  for (int k = 0; k < last; ++k) sums[k] += magnitudes_at<bytes>(x + i + k * lanes);
  std::copy_n(x + i + last * lanes, lanes - early, edge + lanes);
  sums[last] += magnitudes_at<bytes>(edge + lanes);
  R turned[2 * block];
#pragma GCC unroll 8
  for (int k = 0; k < chains; ++k)
    ozr::vector_at<bytes>(turned + k * lanes) = ozr::vector_at<bytes>(turned + block + k * lanes) = sums[k];
#pragma GCC unroll 8
  for (int k = 0; k < chains; ++k) sums[k] = ozr::vector_at<bytes>(turned + block - early + k * lanes);
}

// The same bits wherever x begins, which the published sum doesn't give.
template <int bytes, class R>
[[gnu::always_inline]] inline R sum_of_neighbours(const R* x, int64_t n) {
  using Lanes = ozr::simd::Vector<R, bytes>;
  constexpr int lanes = bytes / sizeof(R), chains = 8, block = chains * lanes;
  if constexpr (bytes > 16)
    if (n < lanes) return sum_of_neighbours<bytes / 2>(x, n);
  if (n < lanes) {
    R sum = 0;
    for (int64_t i = 0; i < n; ++i) sum += std::abs(x[i]);
    return sum;
  }
  Lanes sums[chains] = {};
  int64_t i = n / block * block;
  add_blocks<bytes>(x, i, sums);
  const Lanes left = (sums[0] + sums[4]) + (sums[2] + sums[6]), right = (sums[1] + sums[5]) + (sums[3] + sums[7]);
  Lanes all = left + right;
  for (; i + lanes <= n; i += lanes) all += magnitudes_at<bytes>(x + i);
  if (i < n) all += magnitudes<bytes, R>(ozr::core::last_lanes<bytes>(x + n, n - i));
  return sum_of_lanes<lanes / 2>(all);
}

template <class T>
ozr::real_t<T> sum_of_magnitudes(int64_t n, const T* x, int64_t step) {
  using R = ozr::real_t<T>;
  if (step == 0) return 0;
  const int64_t piece = ozr::core::piece_of_sum(ozr::is_complex<T>, step > 1);
  const auto sum = [&](int64_t first, int64_t count) {
    if (step != 1)
      return ozr::with_vectors([&]<int bytes> {
        return ozr::core::sum_over_strides<bytes, R>(
            count, x + first * step, step, [](const auto& reals) { return magnitudes<sizeof reals, R>(reals); });
      });
    const R* const parts = reinterpret_cast<const R*>(x + first);
    const int64_t all = count * (sizeof(T) / sizeof(R));
    return ozr::with_vectors([&]<int bytes> { return sum_of_neighbours<bytes>(parts, all); });
  };
  if (n <= piece) return sum(0, n);
  double total = 0;
  for (int64_t first = 0; first < n; first += piece) total += sum(first, std::min(piece, n - first));
  return static_cast<R>(total);
}

}  // namespace

#define EXPORT_ASUM(name, T)                                                              \
  extern "C" OZR_API ozr::real_t<T> ozr_blas_x##name(ozr_in n, const T* x, ozr_in incx) { \
    return sum_of_magnitudes(*n, x, std::abs(*incx));                                     \
  }
EXPORT_ASUM(sasum, float)
EXPORT_ASUM(dasum, double)
EXPORT_ASUM(scasum, ozr::cfloat)
EXPORT_ASUM(dzasum, ozr::cdouble)

#define EXPORT_SCAL(name, Factor, T)                                                           \
  extern "C" void name##_(ozr_in, const Factor*, T*, ozr_in);                                  \
  extern "C" OZR_API void ozr_blas_x##name(ozr_in n, const Factor* alpha, T* x, ozr_in incx) { \
    const int64_t step = std::abs(*incx);                                                      \
    name##_(n, alpha, x, &step);                                                               \
  }
EXPORT_SCAL(sscal, float, float)
EXPORT_SCAL(dscal, double, double)
EXPORT_SCAL(cscal, ozr::cfloat, ozr::cfloat)
EXPORT_SCAL(zscal, ozr::cdouble, ozr::cdouble)
EXPORT_SCAL(csscal, float, ozr::cfloat)
EXPORT_SCAL(zdscal, double, ozr::cdouble)
