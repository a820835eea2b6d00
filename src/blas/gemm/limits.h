// The sizes at which the thread options change their mind, for each precision.
#pragma once

#include <cstdint>

#include "common/builds.h"

namespace ozr::blas {

// Conditions for a two-dimensional grid, and for halving its columns in favour of rows.
struct GridLimits {
  int64_t narrow_n, narrow_rows;  // n at most this with so many rows a thread: rows alone (0: no such rule)
  int64_t most_columns, least_columns, least_m;
  int64_t loop_most, loop_least, loop_rows;
};

struct OptionLimits {
  int64_t depth_mn;      // the depth is split only for m*n below this
  double depth_columns;  // and into blocks of about so many columns
  int64_t row_rule_n;    // rows for m > n when row_rule_n*T > n, or every thread gets enough of them:
  int64_t avx2_rows, avx512_rows;

  GridLimits grid;

  int64_t avx2_ahead_n, avx2_panel;
  int64_t avx512_ahead_m, avx512_ahead_n, avx512_group_n, avx512_panel;

  // Fast memory: bytes a column and a row want, and for how many of them a thread.
  int64_t fast_column, fast_row, fast_rows, fast_columns;
  int64_t many_panel, many_tile_m, many_tile_n, many_ahead_n, many_square;
};

template <class T>
constexpr OptionLimits option_limits() {
  const auto sdcz = []<class V>(V s, V d, V c, V z) {
    return letter<T> == 's' ? s : letter<T> == 'd' ? d : letter<T> == 'c' ? c : z;
  };
  return {
      .depth_mn = sdcz(26214400, 13107200, 13107200, 6553600),
      .depth_columns = sdcz(960.0, 480.0, 480.0, 240.0),
      .row_rule_n = sdcz(1, 2, 1, 2),
      .avx2_rows = sdcz(8, 4, 8, 4),
      .avx512_rows = sdcz(16, 8, 16, 8),
      .grid = sdcz(GridLimits{384, 384, 384, 192, 768, 384, 192, 768}, GridLimits{192, 192, 192, 96, 384, 192, 96, 384},
                   GridLimits{192, 96, 192, 96, 192, 192, 96, 192}, GridLimits{96, 96, 96, 48, 192, 96, 48, 192}),
      .avx2_ahead_n = sdcz(384, 192, 192, 96),
      .avx2_panel = sdcz(16000, 8000, 8000, 4000),
      .avx512_ahead_m = sdcz(6144, 3072, 3072, 1536),
      .avx512_ahead_n = sdcz(384, 96, 192, 48),
      .avx512_group_n = sdcz(384, 192, 192, 48),
      .avx512_panel = sdcz(6144, 3072, 3072, 1536),
      .fast_column = sdcz(1344, 2688, 2688, 5376),
      .fast_row = sdcz(2688, 5376, 5376, 10752),
      .fast_rows = sdcz(2000, 2000, 2000, 1000),
      .fast_columns = sdcz(112, 56, 56, 28),
      .many_panel = sdcz(20000, 10000, 10000, 5000),
      .many_tile_m = sdcz(256, 128, 128, 64),
      .many_tile_n = sdcz(112, 112, 112, 60),
      .many_ahead_n = sdcz(224, 112, 112, 56),
      .many_square = sdcz(6400, 6400, 6400, 3200)};
}

// Whether a small C with a long depth is best computed by splitting the depth alone: regression trees over the
// sizes, for teams of up to 18 threads and for larger ones.
template <class T>
bool splits_small_depth(double m, double n, double k, int64_t threads) {
  const auto tree = [&]() -> double {
    const bool large = threads > 18;
    switch (letter<T>) {
      case 's':
        if (large) {
          if (64 >= n)
            return -538 >= -31.6 * m - 0.8 * n ? 0.00008 * m - 0.0158 * n + 0.00004 * k + 1.16536
                                               : -0.0216 * m + 0.00636 * n + 0.00342 * k - 0.00135;
          if (397 >= 1.6 * n - 0.1 * m)
            return 256 >= m ? -0.00144 * m + 0.00166 * n + 0.00026 * k - 0.34264
                            : 0.00266 * m + 0.00384 * n + 0.0001 * k - 1.4051;
          return -0.00036 * m - 0.00088 * n + 0.00015 * k + 0.15784;
        }
        if (-193 >= 0.8 * m + 2.4 * n - 0.8 * k)
          return -1354 >= -3.8 * m - 2.1 * n - 1.8 * k ? 1 : 0.00132 * m - 0.01133 * n + 0.00029 * k + 0.96361;
        if (321 >= m + 6.2 * n)
          return -173.33333 >= -15.1 * m - 0.06667 * n + 0.5 * k ? 0.04244 * m - 0.01209 * n - 0.00044 * k - 0.11327
                                                                 : 1;
        return 0;
      case 'd':
        if (large) {
          if (199 >= 2.2 * n - 0.2 * m)
            return -747.5 >= -11.1 * m - 13.4 * n ? -0.00095 * m - 0.01598 * n + 0.00009 * k + 1.04196
                                                  : 0.01897 * n + 0.00881 * m + 0.00107 * k - 0.44729;
          if (-2301 >= 2.9 * n + 0.1 * m - 0.8 * k)
            return 153.5 >= 1.1 * m - 0.6 * n ? 0.00218 * n - 0.00074 * m + 0.0001 * k - 0.18162
                                              : 0.00025 * m - 0.00101 * n + 0.00008 * k - 0.22174;
          return 0;
        }
        if (32 >= n)
          return 166 >= m - 1.8 * n ? -0.00053 * m - 0.0422 * n + 0.0002 * k + 1.27696
                                    : -0.00167 * m - 0.02621 * n + 0.00008 * k + 1.41229;
        if (-283 >= 3.5 * n + 3.7 * m - 0.8 * k)
          return 48 >= n ? -0.00087 * m - 0.03915 * n + 0.00009 * k + 2.29689 : 1;
        return 0.00053 * m - 0.0006 * n + 0.0003 * k - 0.0289;
      case 'c':
        if (large) {
          if (36 < n) return -0.00076 * m + 0.00009 * n + 0.0001 * k - 0.05141;
          if (-558.33333 >= 3.4 * m + 1.1 * n - 0.8 * k) return 1;
          if (-197 >= -1.7 * m - 4.8 * n) return -0.00851 * m - 0.00176 * n + 0.00121 * k - 0.05779;
          return -382 >= -2.6 * m + 15.6 * n - 0.8 * k ? -0.02146 * m - 0.03195 * n + 0.00055 * k + 1.36949
                                                       : -0.0279 * m - 0.00022 * n - 0.00041 * k + 1.61746;
        }
        if (58 >= 0.2 * m + n) {
          if (-173 >= -0.2 * m - 4.6 * n) return -0.00499 * m - 0.0476 * n + 0.00067 * k + 2.00876;
          return -451 >= -8.5 * m - 6.4 * n - 0.2 * k ? -0.00116 * m - 0.03168 * n + 0.00013 * k + 1.20578
                                                      : -0.04459 * m - 0.04045 * n + 0.0003 * k + 1.89028;
        }
        return -795.4 >= 0.01667 * m + 3.36095 * n - 0.8 * k;
      default:
        if (large) {
          if (n > 40) return 0;
          if (-0.8 * n - 1.6 * k > -417) return -0.07247 * m - 0.02543 * n + 0.00047 * k + 2.43131;
          if (1.2 * m + n <= 51) return -0.0082 * m - 0.05263 * n + 0.00021 * k + 1.14401;
          return 1.6 * m - 4.4 * n - 0.8 * k <= -2148 ? 1 : 0.00322 * n - 0.00381 * m + 0.00063 * k - 0.20253;
        }
        if (n <= 32)
          return -6.86667 * m - 19.4 * n - 0.6 * k <= -748.33333 ? 0.00087 * m - 0.0248 * n + 0.00005 * k + 0.93857
                                                                 : -0.04956 * m - 0.03524 * n + 0.00083 * k + 1.76104;
        if (2.9 * n + 4.9 * m - 0.8 * k > -225) return 0;
        return 2.75 * n + 0.05 * m <= 139.91667 ? 0.00064 * m - 0.03792 * n + 0.00002 * k + 2.20608
                                                : -0.00336 * m - 0.00109 * n + 0.00015 * k + 1.01343;
    }
  };
  return tree() >= 0.5;
}

}  // namespace ozr::blas
