// Narrows a thread's descriptors of A, B and C to its own block, as its thread options say, and names the teams with
// which it shares packed operands.
#pragma once

#include "blas/engine/splits.h"
#include "blas/gemm/thread_opts.h"
#include "core/blas/engine/engine.h"

namespace ozr::blas {

// Cuts rows (decomposition `rows`) or columns (`columns`) for thread opts.thread of opts.team_size.
inline void partition_1d(blas_matrix& x, gemm_thread_opts& opts, const gemm_kernel_map& map) {
  const bool rows = opts.decomposition == Decomposition::rows;
  if (!rows && opts.decomposition != Decomposition::columns) return;
  const int64_t n = rows ? x.rows : x.cols, t = opts.team_size, k = opts.thread;
  Range part;
  switch (opts.rounding) {
    case Rounding::balanced: part = near_even_split(n, t, k); break;
    case Rounding::remainder_first:
      part = block_split(n, t, k);
      opts.remainder = static_cast<int32_t>(n % t);
      break;
    case Rounding::register_blocks: part = register_block_split(n, t, k, rows ? map.mr : map.nr); break;
  }
  if (rows) resetMatrix(part.first, part.count, 0, x.cols, x);
  else resetMatrix(0, x.rows, part.first, part.count, x);
}

// One side of the grid over C: how many pieces are used, and which one is the i-th.
struct GridSide {
  int64_t n, pieces;
  int64_t unit;                  // pieces are multiples of it
  int64_t larger_count, larger;  // so many pieces are that large
  int64_t smaller;

  // In whole register blocks. Static teams that have more threads than blocks get single rows instead.
  static GridSide in_blocks(int64_t n, int64_t threads, int64_t unit, bool dynamic) {
    int64_t blocks = ceil_blocks(n, unit);
    if (!dynamic && blocks < threads) {
      blocks = n;
      unit = 1;
    }
    const int64_t pieces = std::max<int64_t>(std::min(threads, blocks), 1), each = blocks / pieces;
    return {n, pieces, unit, blocks % pieces, each + 1, each};
  }
  static GridSide evenly(int64_t n, int64_t threads, bool dynamic, bool rows) {
    const int64_t each = n / threads, last = n - (threads - 1) * each;
    if (last <= each + 1) return {n, threads, 1, 0, each, each};
    if (!dynamic) return {n, threads, 1, n % threads, each + 1, each};
    // Equal chunks, though they may leave threads idle.
    const int64_t chunk = each + (rows && last > threads ? 2 : 1);
    return {n, ceil_blocks(n, chunk), 1, 0, chunk, chunk};
  }

  Range piece(int64_t i) const {
    const int64_t first =
        (std::min(i, larger_count) * larger + std::max<int64_t>(i - larger_count, 0) * smaller) * unit;
    if (first >= n) return {};
    const int64_t count = (i < larger_count ? larger : smaller) * unit;
    return {first, i == pieces - 1 ? n - first : std::min(count, n - first)};
  }

 private:
  static int64_t ceil_blocks(int64_t n, int64_t unit) { return (n + unit - 1) / unit; }
};

inline void partition_2d(blas_matrix& a, blas_matrix& b, blas_matrix& c, gemm_thread_opts& o,
                         const gemm_kernel_map& map) {
  const bool dynamic = o.dynamic != 0, in_blocks = o.rounding == Rounding::register_blocks;
  const GridSide rows = in_blocks ? GridSide::in_blocks(c.rows, o.grid_m, map.mr, dynamic)
                                  : GridSide::evenly(c.rows, o.grid_m, dynamic, true);
  const GridSide columns = in_blocks ? GridSide::in_blocks(c.cols, o.grid_n, map.nr, dynamic)
                                     : GridSide::evenly(c.cols, o.grid_n, dynamic, false);
  const int64_t gm = rows.pieces, gn = columns.pieces, t = o.thread;
  const bool by_rows = o.decomposition == Decomposition::grid_by_rows, inside = t < gm * gn;
  const int64_t i = by_rows ? t / gn : t % gm, j = by_rows ? t % gn : t / gm;
  const Range r = inside ? rows.piece(i) : Range{}, s = inside ? columns.piece(j) : Range{};
  resetMatrix(r.first, r.count, 0, a.cols, a);
  resetMatrix(0, b.rows, s.first, s.count, b);
  resetMatrix(r.first, r.count, s.first, s.count, c);

  o.team_size = static_cast<int32_t>(gm * gn);
  o.first_index = o.second_index = o.second_rank = o.second_size = o.second_size_again = -1;
  o.team_slots = 0;
  if (o.body != Body::parallel_acopy && o.body != Body::parallel_abcopy) return;
  // The threads of a grid row share its rows of A; those of a column, for parallel_abcopy, its columns of B. A thread
  // outside the grid gets a number that keeps it out of the body.
  o.first_index = inside ? static_cast<int32_t>(i) : 0;
  o.first_size = o.team_size = static_cast<int32_t>(gn);
  o.thread = static_cast<int32_t>(inside ? j : gn);
  o.team_slots = static_cast<int32_t>(gm);
  if (o.body == Body::parallel_acopy) return;
  for (int64_t row = o.panel_rows = 0; row < gm; ++row) o.panel_rows = std::max(o.panel_rows, rows.piece(row).count);
  o.second_index = inside ? static_cast<int32_t>(gm + j) : 0;
  o.second_rank = static_cast<int32_t>(inside ? i : gn);
  o.second_size = o.second_size_again = static_cast<int32_t>(gm);
  o.team_slots = static_cast<int32_t>(gm + gn);
}

inline void decompose_matrices(blas_matrix& a, blas_matrix& b, blas_matrix& c, gemm_thread_opts& opts,
                               const gemm_kernel_map& map) {
  switch (opts.decomposition) {
    case Decomposition::rows: partition_1d(a, opts, map); return partition_1d(c, opts, map);
    case Decomposition::columns: partition_1d(b, opts, map); return partition_1d(c, opts, map);
    case Decomposition::grid_by_columns:
    case Decomposition::grid_by_rows: return partition_2d(a, b, c, opts, map);
    case Decomposition::depth_whole_c:
      opts.decomposition = Decomposition::columns;
      partition_1d(a, opts, map);
      opts.decomposition = Decomposition::rows;
      return partition_1d(b, opts, map);
    default: return;
  }
}

}  // namespace ozr::blas
