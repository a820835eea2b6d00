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

// Sums magnitudes in pieces and scales vectors, both with the absolute value of the increment.
// sum_of_magnitudes cuts a long vector into pieces, sends those with a step of 1 to
// sum_of_neighbours and the others to sum_over_strides, and adds up what they return.
// sum_of_neighbours gathers in vectors, and sum_of_lanes folds the last one into a number: each
// step adds to every lane the one half lanes away, so 8 lanes take halves of 4, 2 and 1, after
// which lane 0 holds the total. The scalings are left to the published routines.
template <int half, class V>
[[gnu::always_inline]] inline auto sum_of_lanes(V v) {
  if constexpr (half == 0) return v[0];
  else return sum_of_lanes<half / 2>(V(v + ozr::simd::shuffle(v, v, [](int l) { return l ^ half; })));
}

template <int bytes, class R>
[[gnu::always_inline]] inline ozr::simd::Vector<R, bytes> magnitudes(ozr::simd::Vector<R, bytes> v) {
  using Bits = ozr::simd::Indices<R, bytes>;
  // The greatest signed integer has every bit set but the sign, so the mask turns -0 into 0 and
  // leaves the other bits of a number alone.
  constexpr auto all_but_sign = std::numeric_limits<std::remove_cvref_t<decltype(Bits{}[0])>>::max();
  return reinterpret_cast<ozr::simd::Vector<R, bytes>>(reinterpret_cast<Bits>(v) & all_but_sign);
}
template <int bytes, class R>
[[gnu::always_inline]] inline ozr::simd::Vector<R, bytes> magnitudes_at(const R* x) {
  const ozr::simd::Vector<R, bytes> v = ozr::vector_at<bytes>(x);
  return magnitudes<bytes, R>(v);
}

// The same bits wherever x begins, which the published sum doesn't give.
template <int bytes, class R>
[[gnu::always_inline]] inline R sum_of_neighbours(const R* x, int64_t n) {
  using Lanes = ozr::simd::Vector<R, bytes>;
  // Eight separate sums keep an addition from waiting for the one before. With 8 lanes a block is
  // 64 elements: n = 100 takes one block, then four single vectors up to 96, then the last 4
  // elements.
  constexpr int lanes = bytes / sizeof(R), chains = 8, block = chains * lanes;
  // Too few elements for one vector are tried with half the width, down to 16 bytes; what doesn't
  // fill even that is added one by one, and an empty x gives 0.
  if constexpr (bytes > 16)
    if (n < lanes) return sum_of_neighbours<bytes / 2>(x, n);
  if (n < lanes) {
    R sum = 0;
    for (int64_t i = 0; i < n; ++i) sum += std::abs(x[i]);
    return sum;
  }
  Lanes sums[chains] = {};
  int64_t i = 0;
  for (; i + block <= n; i += block)
#pragma GCC unroll 8
    for (int k = 0; k < chains; ++k) sums[k] += magnitudes_at<bytes>(x + i + k * lanes);
  // The order of these additions is fixed, as rounding depends on it.
  const Lanes left = (sums[0] + sums[4]) + (sums[2] + sums[6]), right = (sums[1] + sums[5]) + (sums[3] + sums[7]);
  Lanes all = left + right;
  for (; i + lanes <= n; i += lanes) all += magnitudes_at<bytes>(x + i);
  // At least one full vector of elements exists here, so a vector that ends at x + n doesn't begin
  // before x.
  if (i < n) all += magnitudes<bytes, R>(ozr::core::last_lanes<bytes>(x + n, n - i));
  return sum_of_lanes<lanes / 2>(all);
}

template <class T>
ozr::real_t<T> sum_of_magnitudes(int64_t n, const T* x, int64_t step) {
  using R = ozr::real_t<T>;
  // An increment of zero gives 0, not n times the first element.
  if (step == 0) return 0;
  const int64_t piece = ozr::core::piece_of_sum(ozr::is_complex<T>, step > 1);
  const auto sum = [&](int64_t first, int64_t count) {
    if (step != 1)
      return ozr::core::sum_over_strides<R>(count, x + first * step, step,
                                            [](const T& v) { return std::abs(std::real(v)) + std::abs(std::imag(v)); });
    // A complex vector without gaps is summed as twice as many real numbers, since the magnitude
    // taken here is |re| + |im|.
    const R* const parts = reinterpret_cast<const R*>(x + first);
    const int64_t all = count * (sizeof(T) / sizeof(R));
    return ozr::with_vectors([&]<int bytes> { return sum_of_neighbours<bytes>(parts, all); });
  };
  if (n <= piece) return sum(0, n);
  // The pieces are joined in double, so that single precision doesn't lose digits again here.
  // 40000 neighbouring floats make two pieces, 32768 and 7232.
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
