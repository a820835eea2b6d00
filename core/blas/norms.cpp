// Euclidean norms at the speed of memory. Vectors whose squares leave the range of double precision go to the published
// routine, which scales.
#include <algorithm>
#include <cmath>

#include "common/builds.h"
#include "common/vectors.h"
#include "core/blas/kernels.h"
#include "core/blas/strides.h"

namespace {

template <int bytes, class R>
[[gnu::always_inline]] inline double sum_of_squares(const R* x, int64_t n) {
  using Lanes = ozr::simd::Vector<double, bytes>;
  constexpr int lanes = bytes / sizeof(double), chains = 4;  // no addition waits for the one before
  Lanes sums[chains] = {};
  int64_t i = 0;
  for (; i + chains * lanes <= n; i += chains * lanes)
#pragma GCC unroll 4
    for (int k = 0; k < chains; ++k) {
      const Lanes v = __builtin_convertvector(ozr::vector_at<lanes * sizeof(R)>(x + i + lanes * k), Lanes);
      sums[k] += v * v;
    }
  for (int k = 1; k < chains; ++k) sums[0] += sums[k];
  double sum = 0;
  for (int l = 0; l < lanes; ++l) sum += sums[0][l];
  for (; i < n; ++i) sum += static_cast<double>(x[i]) * x[i];
  return sum;
}

template <class T, class Published>
ozr::real_t<T> nrm2(ozr_in n, const T* x, ozr_in incx, Published published) {
  using R = ozr::real_t<T>;
  constexpr double smallest = 1e-280;  // below, lost squares could count
  if (*n < 1) return 0;
  const int64_t step = std::abs(*incx);  // the same elements; the published routine gives 0 for a negative one
  if (step == 0) return 0;
  const double sum = step == 1 ? ozr::with_vectors([&]<int bytes> {
    return sum_of_squares<bytes>(reinterpret_cast<const R*>(x), *n * (sizeof(T) / sizeof(R)));
  })
                               : ozr::core::sum_over_strides<double>(*n, x, step, [](const T& v) {
                                   const double re = std::real(v), im = std::imag(v);
                                   return re * re + im * im;
                                 });
  if (sum > smallest && sum < HUGE_VAL) return static_cast<R>(std::sqrt(sum));
  return published(n, x, &step);
}

}  // namespace

#define EXPORT(name, T)                                                                   \
  extern "C" ozr::real_t<T> name##_(ozr_in, const T*, ozr_in);                            \
  extern "C" OZR_API ozr::real_t<T> ozr_blas_x##name(ozr_in n, const T* x, ozr_in incx) { \
    return nrm2(n, x, incx, name##_);                                                     \
  }
EXPORT(snrm2, float)
EXPORT(dnrm2, double)
EXPORT(scnrm2, ozr::cfloat)
EXPORT(dznrm2, ozr::cdouble)
