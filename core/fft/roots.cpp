/*
 * Finds exp(-2 pi i k / n) for many k in a loop without branches, which can run in vectors. Each
 * angle is reduced to the nearest quarter turn, the series give sine and cosine of the rest, and
 * exchanges and signs put the quarter back.
 */
#include "core/fft/roots.h"

#include "common/builds.h"

namespace ozr::fft {

OZR_HOT void find_roots(int64_t count, const double* __restrict k, int64_t n, double* __restrict re,
                        double* __restrict im) {
  constexpr double quarter = 1.5707963267948966192313216916398, quarter_rest = 6.123233995736766e-17;
  constexpr double to_whole = 0x1.8p52;
  const double whole = static_cast<double>(n);
  for (int64_t i = 0; i < count; ++i) {
    // Adding and taking away 1.5 * 2^52 leaves the nearest whole number, which needs the rounding
    // mode that each_root sets. k = n gives 4, which takes the signs of 0.
    const double quarters = (4 * k[i] / whole + to_whole) - to_whole;
    const double turn = (4 * k[i] - quarters * whole) / whole;
    const double x = turn * quarter + turn * quarter_rest, y = x * x;
    // Up to an eighth of the circle so many terms of the series give all digits.
    double s = 1 / 355687428096000.0, c = 1 / 20922789888000.0;
    s = s * y - 1 / 1307674368000.0, c = c * y - 1 / 87178291200.0;
    s = s * y + 1 / 6227020800.0, c = c * y + 1 / 479001600.0;
    s = s * y - 1 / 39916800.0, c = c * y - 1 / 3628800.0;
    s = s * y + 1 / 362880.0, c = c * y + 1 / 40320.0;
    s = s * y - 1 / 5040.0, c = c * y - 1 / 720.0;
    s = s * y + 1 / 120.0, c = c * y + 1 / 24.0;
    s = s * y - 1 / 6.0;
    const double sine = x + x * y * s, cosine = 1 - (0.5 * y - y * y * c);
    const bool odd = (quarters == 1) | (quarters == 3);
    const double a = odd ? sine : cosine, b = odd ? cosine : sine;
    re[i] = (quarters == 1) | (quarters == 2) ? -a : a;
    im[i] = (quarters == 2) | (quarters == 3) ? b : -b;
  }
}

}  // namespace ozr::fft
