// Grids for omp_simple_3d: threads along m, n and the depth, and the sizes of their blocks.
#pragma once

#include <cmath>

#include "blas/gemm/cost_model.h"

namespace ozr::blas {

constexpr int64_t ceil_div(int64_t x, int64_t y) { return (x + y - 1) / y; }
constexpr int64_t lower_to_divisor(int64_t x, int64_t of) {
  while (x > 1 && of % x != 0) --x;
  return x;
}

struct Grid {
  int64_t m, n, k;
};

// The largest grid of exactly x threads that is near a square, where there is one.
template <class T>
void fit_exactly(Grid& g, int64_t x, int64_t m, int64_t n) {
  const auto root = static_cast<int64_t>(std::sqrt(static_cast<double>(x)));
  if (g.m > g.n) {
    g.n = std::min(root, n);
    for (g.m = x / g.n; g.n > 1 && g.m * g.n != x; g.m = x / g.n) --g.n;
  } else {
    g.m = std::min(ceil_div(m, 64 / sizeof(T)), root);
    for (g.n = x / g.m; g.m > 1 && g.m * g.n != x; g.n = x / g.m) --g.m;
  }
}

// Cuts the sizes into blocks, drops grid lines that would be empty, and stores it all.
template <class T>
void store_nocopy_grid(Grid g, int64_t m, int64_t n, int64_t k, gemm_thread_opts& opts) {
  const int64_t row_unit = 64 / sizeof(T);
  const int64_t mb = ceil_div(ceil_div(m, g.m), row_unit) * row_unit, nb = ceil_div(n, g.n);
  const int64_t kb = ceil_div(ceil_div(k, g.k), 4) * 4;
  opts.grid_m = ceil_div(m, mb);
  opts.grid_n = ceil_div(n, nb);
  opts.grid_k = ceil_div(k, kb);
  opts.blocks.mb = mb;
  opts.blocks.nb = nb;
  opts.blocks.kb = kb;
}

// Steps a grid towards x threads, the longer side first; every `aspect` steps the shorter side takes one.
inline void step_grid(Grid& g, int64_t aspect, int64_t by, const auto& wanted) {
  for (int64_t count = 0; wanted(); ++count) {
    int64_t *longer = &g.m, *shorter = &g.n;
    if (g.m <= g.n) std::swap(longer, shorter);
    if (count >= aspect && *shorter + by > 0) {
      *shorter += by;
      count = -1;
    } else {
      *longer += by;
    }
  }
}

// Turns a grid of tiles into one of x threads, with blocks of about the tiles' shape.
template <class T>
void fit_grid(Grid& g, int64_t x, int64_t m, int64_t n) {
  const int64_t aspect = std::max(g.m, g.n) / std::min(g.m, g.n);
  while (g.m * g.n > 4 * x) {
    g.m /= 2;
    g.n /= 2;
  }
  g.m = std::max<int64_t>(g.m, 1);
  g.n = std::max<int64_t>(g.n, 1);
  step_grid(g, aspect, -1, [&] { return g.m * g.n > x; });
  step_grid(g, aspect, 1, [&] { return 0.95 * x > g.m * g.n; });
  if (g.m * g.n > x) fit_exactly<T>(g, x, m, n);
}

// The many-core class.
template <class T>
void many_core_nocopy_grid(int64_t m, int64_t n, int64_t k, gemm_thread_opts& opts) {
  constexpr int64_t rows = 128 / sizeof(T);
  const int64_t t = opts.team_size;
  Grid g{t / 4, 1, 4};
  if (m < 1000 || n > 256 || k < 4096 || t < 4) {
    g = {ceil_div(m, rows), ceil_div(n, 64), 1};
    if (n <= 128 && 2 * rows * t >= m) g.k = lower_to_divisor(std::max<int64_t>(std::min(k / 192, t / 4), 1), t);
    fit_grid<T>(g, t / g.k, m, n);
  }
  store_nocopy_grid<T>(g, m, n, k, opts);
  opts.team_size = opts.grid_m * opts.grid_n * opts.grid_k;
}

// Class 5 and the rest; leaves the team size alone.
template <class T>
void avx2_nocopy_grid(int64_t m, int64_t n, int64_t k, gemm_thread_opts& opts) {
  const int64_t t = opts.team_size, tiles_m = ceil_div(m, 256 / sizeof(T)), tiles_n = ceil_div(n, 48);
  const int64_t tiles = tiles_m * tiles_n;
  int64_t gk = 1;
  if (tiles < t)
    for (int64_t j = 2; k / j > 384; ++j) {
      if (t / j * j > 0.9 * t) gk = j;
      if (j * tiles >= t) break;
    }
  const int64_t x = t / gk;
  Grid g{tiles_m, tiles_m != 1 ? tiles_n : x, gk};
  if (g.n == 1) g.m = x;
  // The steps below end near a square grid, which would cut a long C into slivers.
  if (tiles > x && std::max(tiles_m, tiles_n) >= 4 * std::min(tiles_m, tiles_n)) fit_grid<T>(g, x, m, n);
  while (g.m * g.n > x) --(g.m > g.n ? g.m : g.n);
  while (g.m * g.n < x) ++(g.m < g.n ? g.m : g.n);
  if (g.m * g.n > x && g.m > 1 && g.n > 1) fit_exactly<T>(g, x, m, n);
  store_nocopy_grid<T>(g, m, n, k, opts);
}

// The AVX-512 class runs the same kernels, and so the same grids, but for a narrow C on two processors.
template <class T>
void calc_nthr_nocopy_avx512(int64_t m, int64_t n, int64_t k, gemm_thread_opts& opts, bool transposed_a) {
  const int64_t t = opts.team_size;
  if (n >= 16 && n <= 64 && int64_t{192 / sizeof(T)} * (t / 2) <= m && k <= 512 && !transposed_a &&
      ozr_serv_get_ncpus() == 2 && ozr_serv_get_ncorespercpu() < t)
    store_nocopy_grid<T>({t / 2, 2, 1}, m, n, k, opts);
  else avx2_nocopy_grid<T>(m, n, k, opts);
  opts.team_size = opts.grid_m * opts.grid_n * opts.grid_k;
}

}  // namespace ozr::blas
