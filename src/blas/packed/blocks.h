// How packing and products with packed operands are cut up: the depth of a panel, and the grid of tasks over C and the
// depth.
#pragma once

#include "common/processor.h"
#include "core/blas/packed/layout.h"

namespace ozr::blas::packed {

struct Sides {
  int64_t m, n;
};

namespace detail {
enum class Side { m, n, neither };

// Gives the prime factors of t one by one to the side that can bear them best.
inline Sides deal_factors(int64_t m, int64_t n, Sides preferred, Sides least, int64_t t) {
  int64_t tiles = std::max<int64_t>(1, m / preferred.m) * std::max<int64_t>(1, n / preferred.n);
  if (m / preferred.m <= 1 && n / preferred.n >= t) return {1, t};
  if (n / preferred.n <= 1 && m / preferred.m >= t) return {t, 1};
  const auto by_least = [&](int64_t x, int64_t y) {
    if ((x >= least.m) != (y >= least.n)) return x >= least.m ? Side::m : Side::n;
    if (x < least.m) return Side::neither;
    return y / least.n > x / least.m ? Side::m : Side::n;
  };
  const auto by_tiles = [&](int64_t x, int64_t y) {
    const float tiles_m = float(x) / float(preferred.m), tiles_n = float(y) / float(preferred.n);
    if ((tiles_m >= 1) != (tiles_n >= 1)) return tiles_m >= 1 ? Side::m : Side::n;
    if (tiles_m < 1) return by_least(x, y);
    return tiles_m > tiles_n ? Side::m : Side::n;
  };
  Sides parts{1, 1};
  int64_t rest = t;
  for (const int64_t prime : {2, 3, 5, 7, 11, 13, 17, 19, 23})
    while (rest % prime == 0) {
      rest /= prime;
      Side side = Side::neither;
      if (tiles < t) {
        tiles *= prime;
        side = by_least(m / prime, n / prime);
      }
      if (side == Side::neither) side = by_tiles(m / prime, n / prime);
      if (side == Side::neither) return parts;
      (side == Side::m ? parts.m : parts.n) *= prime;
      (side == Side::m ? m : n) /= prime;
    }
  return parts;
}
}  // namespace detail

// A grid of at most `threads` parts over m x n, none below `least` and most of them near `preferred`.
inline Sides partition_2d_minblk(int64_t m, int64_t n, Sides preferred, Sides least, int64_t threads) {
  const int64_t most_m = std::max<int64_t>(1, m / least.m), most_n = std::max<int64_t>(1, n / least.n);
  if (most_m == 1) return {1, std::min(threads, std::max<int64_t>(1, ceil_div(n, least.n)))};
  if (most_n == 1) return {std::min(threads, std::max<int64_t>(1, ceil_div(m, least.m))), 1};
  const auto idle = [&](Sides s) { return s.m * s.n < 0.95 * threads; };
  Sides parts = detail::deal_factors(m, n, preferred, least, threads);
  // Counts with large prime factors can't be dealt: then some threads stay idle.
  for (int64_t t = threads; idle(parts) && most_m * most_n > parts.m * parts.n && t > threads / 2;)
    parts = detail::deal_factors(m, n, preferred, least, --t);
  return parts;
}

// A task computes `rows` x `columns` of C over a layer of the depth; only the last ones of each side are smaller.
struct Grid {
  int64_t rows, columns, depth;
  int64_t m_tasks, n_tasks, layers;
  int64_t block_rows = 0, block_columns = 0;  // a task has a whole number of these
};

struct GridRules {
  int64_t deep;  // layers are at least that deep
  bool regrow;   // one more row or column of tasks where rounding has left threads idle
};

// The depth of a panel depends on k alone, so that matrices packed by different teams go together.
inline int64_t even_panels(int64_t k, int64_t most, const gemm_kernel_map& map) {
  return round_up(ceil_div(k, ceil_div(k, most)), std::max<int64_t>(4, map.ku));
}

inline Grid choose_grid(int64_t m, int64_t n, int64_t k, const gemm_kernel_map& map, const gemm_buffer_info& most,
                        int64_t kb, int64_t threads, int32_t cpu_class, GridRules rules) {
  int64_t layers = 1;
  if (n / 64 + m / 64 < threads && k > rules.deep)
    for (int64_t count = 2; layers < 4; ++count) {
      if (threads % count == 0) layers = count;
      if (k / count <= rules.deep) break;
    }
  const Sides first =
      partition_2d_minblk(m, n, {64, 64}, {cpu_class == cpu::avx512 ? 32 : map.mr, 32}, threads / layers);
  Grid g{0, 0, ceil_div(ceil_div(k, layers), kb) * kb, first.m, first.n, 0};
  g.layers = ceil_div(k, g.depth);
  // Whole blocks of equal size, as few as the kernels' own blocks allow.
  const auto fit = [](int64_t extent, int64_t block, int64_t unit, int64_t& each, int64_t& tasks) {
    const int64_t share = ceil_div(extent, tasks), blocks = ceil_div(share, block);
    each = round_up(ceil_div(share, blocks), unit) * blocks;
    tasks = std::min(tasks, ceil_div(extent, each));
    return each / blocks;
  };
  const auto fit_rows = [&] { g.block_rows = fit(m, most.mb, map.mb_unit, g.rows, g.m_tasks); };
  const auto fit_columns = [&] { g.block_columns = fit(n, most.nb, map.nr, g.columns, g.n_tasks); };
  fit_rows();
  fit_columns();
  const auto idle = [&](int64_t more_m, int64_t more_n) {
    return rules.regrow && (g.m_tasks + more_m) * (g.n_tasks + more_n) * g.layers <= threads;
  };
  if (g.n_tasks != first.n && idle(1, 0)) {
    ++g.m_tasks;
    fit_rows();
  }
  if (g.m_tasks != first.m && idle(0, 1)) {
    ++g.n_tasks;
    fit_columns();
  }
  return g;
}

}  // namespace ozr::blas::packed
