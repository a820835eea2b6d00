// Scaled sums of squares in single precision, on which the published Frobenius norms rest. The published ones add up in
// that precision, too, and lose the digits of a long vector.
#include <algorithm>
#include <cmath>
#include <limits>

#include "common/builds.h"
#include "ozr/blas.h"

namespace {

// scale^2 * sumsq += the squares. The scale becomes 1 or, where sumsq could leave the range, the root of it all.
void add_squares(int64_t n, const float* x, int64_t step, int parts, float* scale, float* sumsq) {
  constexpr int lanes = 8;
  double sums[lanes] = {}, total = static_cast<double>(*scale) * *scale * *sumsq;
  const auto square = [&](int64_t i) {
    const float* const at = x + i * step * parts;
    return static_cast<double>(at[0]) * at[0] + (parts == 2 ? static_cast<double>(at[1]) * at[1] : 0);
  };
  int64_t i = 0;
  for (; i + lanes <= n; i += lanes)
    for (int l = 0; l < lanes; ++l) sums[l] += square(i + l);
  for (; i < n; ++i) total += square(i);
  for (const double sum : sums) total += sum;
  if (n < 1 || total == 0) return;
  *scale = 1;
  if (!(total > 1e-30 && total < 1e30))
    *scale = static_cast<float>(std::min<double>(std::sqrt(total), std::numeric_limits<float>::max()));
  *sumsq = static_cast<float>(total / *scale / *scale);
}

}  // namespace

extern "C" void __wrap_slassq_(ozr_in n, const float* x, ozr_in incx, float* scale, float* sumsq) {
  add_squares(*n, x, std::abs(*incx), 1, scale, sumsq);
}
extern "C" void __wrap_classq_(ozr_in n, const ozr::cfloat* x, ozr_in incx, float* scale, float* sumsq) {
  add_squares(*n, reinterpret_cast<const float*>(x), std::abs(*incx), 2, scale, sumsq);
}
