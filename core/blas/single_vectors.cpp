// Sums and scalings of one vector. The published ones do nothing when the increment is negative; the elements are those
// of the positive increment, and their order does not matter here.
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <type_traits>

#include "common/builds.h"
#include "common/vectors.h"
#include "core/blas/kernels.h"
#include "core/blas/pieces.h"

namespace {

template <int half, class V>
[[gnu::always_inline]] inline auto sum_of_lanes(V v) {
  if constexpr (half == 0) return v[0];
  else return sum_of_lanes<half / 2>(V(v + ozr::simd::shuffle(v, v, [](int l) { return l ^ half; })));
}

// The same bits wherever x begins, which the published sum doesn't give. Most vectors lie across cache lines: where
// they come from `far`, reading ahead makes up for that.
template <int bytes, bool far, class R>
R sum_of_neighbours(const R* x, int64_t n) {
  using Lanes = ozr::simd::Vector<R, bytes>;
  using Bits = ozr::simd::Indices<R, bytes>;
  constexpr int lanes = bytes / sizeof(R), chains = 8;
  constexpr auto all_but_sign = std::numeric_limits<std::remove_cvref_t<decltype(Bits{}[0])>>::max();
  const auto add = [&](Lanes& sum, int64_t at) {
    const Lanes v = ozr::vector_at<bytes>(x + at);
    sum += reinterpret_cast<Lanes>(reinterpret_cast<Bits>(v) & all_but_sign);
  };
  R sum = 0;
  int64_t i = 0;
  if (n >= lanes) {
    Lanes sums[chains] = {};
    for (; i + chains * lanes <= n; i += chains * lanes)
#pragma GCC unroll 8
      for (int k = 0; k < chains; ++k) {
        if (far && bytes * k % 64 == 0) __builtin_prefetch(x + i + lanes * k + 4096 / sizeof(R));
        add(sums[k], i + lanes * k);
      }
    const Lanes left = (sums[0] + sums[4]) + (sums[2] + sums[6]), right = (sums[1] + sums[5]) + (sums[3] + sums[7]);
    Lanes all = left + right;
    for (; i + lanes <= n; i += lanes) add(all, i);
    sum = sum_of_lanes<lanes / 2>(all);
  }
  for (; i < n; ++i) sum += std::abs(x[i]);
  return sum;
}

template <class R, class T>
R sum_of_magnitudes(R (*published)(ozr_in, const T*, ozr_in), int64_t n, const T* x, int64_t step) {
  const int64_t piece = ozr::core::piece_of_sum(ozr::is_complex<T>, step > 1);
  const bool far = n * sizeof(T) > 2 << 20;
  const auto sum = [&](int64_t first, int64_t count) {
    if (step != 1) return published(&count, x + first * step, &step);
    const R* const parts = reinterpret_cast<const R*>(x + first);
    const int64_t all = count * (sizeof(T) / sizeof(R));
    if (far) return ozr::with_vectors([&]<int bytes> { return sum_of_neighbours<bytes, true>(parts, all); });
    return ozr::with_vectors([&]<int bytes> { return sum_of_neighbours<bytes, false>(parts, all); });
  };
  if (n <= piece) return sum(0, n);
  double total = 0;
  for (int64_t first = 0; first < n; first += piece) total += sum(first, std::min(piece, n - first));
  return static_cast<R>(total);
}

}  // namespace

#define EXPORT_ASUM(name, T)                                                              \
  extern "C" ozr::real_t<T> name##_(ozr_in, const T*, ozr_in);                            \
  extern "C" OZR_API ozr::real_t<T> ozr_blas_x##name(ozr_in n, const T* x, ozr_in incx) { \
    return sum_of_magnitudes(&name##_, *n, x, std::abs(*incx));                           \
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
