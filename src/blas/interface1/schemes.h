// The ways to share one multiply on kernel interface 1. Each runs on every thread of the team.
#pragma once

#include <algorithm>

#include "blas/interface1/plan.h"
#include "common/splits.h"
#include "common/work.h"

namespace ozr::blas {

// Even shares; with dynamic teams whole chunks of one size, so that the last threads may stay free.
inline Range even_share(int64_t n, int64_t threads, int64_t t, bool dynamic) {
  // Callers pass the plan's thread count, which may be below the team's size; ranks past it get an
  // empty range.
  if (t >= threads) return {};
  if (n % threads <= 1) return last_takes_rest(n, threads, t);
  return dynamic ? ceil_chunks(n, threads, t) : block_split(n, threads, t);
}
// Whole granules each, the last one takes the rest.
inline Range granular_share(int64_t n, int64_t parts, int64_t i, int64_t granule) {
  // Rounded down to whole granules, so that each part begins at one: 100 rows in 3 parts with
  // granules of 8 give 33, then 32, and the parts are 32, 32 and 36. A share below one granule
  // becomes 0, and the last part takes everything. An i of parts or more isn't caught here, so
  // callers must keep such threads from using the result.
  const int64_t each = n / parts / granule * granule;
  return {i * each, i == parts - 1 ? n - i * each : each};
}
// A block that starts past n gets count 0, so loops may run further than this range: with n 10 and
// size 4, first 8 gives 2 and first 12 gives none.
inline Range chunk(int64_t n, int64_t first, int64_t size) { return {first, std::clamp<int64_t>(n - first, 0, size)}; }

template <class T>
void gemm_1D_row(const GemmArguments<T>& g, const gemm_v1_prototype<T>& plan, Team team) {
  if (team.master()) OZR_ROAD("interface_1.rows");
  if (const Range rows = even_share(g.m, plan.nthreads, team.rank, plan.view.dynamic); !rows.empty())
    plan.multiply(g.tile(rows, {0, g.n}));
}

template <class T>
void gemm_1D_col(const GemmArguments<T>& g, const gemm_v1_prototype<T>& plan, Team team) {
  if (team.master()) OZR_ROAD("interface_1.columns");
  if (const Range columns = even_share(g.n, plan.nthreads, team.rank, plan.view.dynamic); !columns.empty())
    plan.multiply(g.tile({0, g.m}, columns));
}

// A grid of equal cells in whole granules.
template <class T>
void gemm_2D_bsrc(const GemmArguments<T>& g, const gemm_v1_prototype<T>& plan, Team team) {
  if (team.master()) OZR_ROAD("interface_1.grid");
  const auto part = [](int64_t n, int64_t parts, int64_t i, int64_t granule) {
    // Rounded up, first to a whole share and then to granules, so the last cells may be short or
    // empty: 10 columns in 4 parts by 4 give 4, 4, 2 and 0.
    const int64_t each = ((n + parts - 1) / parts + granule - 1) / granule * granule;
    return chunk(n, i * each, each);
  };
  const int64_t p = plan.grid_rows, q = plan.grid_cols;
  if (team.rank >= p * q) return;
  const Range rows = part(g.m, p, team.rank % p, plan.desc.row_granule), columns = part(g.n, q, team.rank / p, 4);
  if (!rows.empty() && !columns.empty()) plan.multiply(g.tile(rows, columns));
}

// A grid of cells that differ by a row or a column at most.
template <class T>
void gemm_2D_improved_bsrc(const GemmArguments<T>& g, const gemm_v1_prototype<T>& plan, Team team) {
  if (team.master()) OZR_ROAD("interface_1.balanced_grid");
  const int64_t p = plan.grid_rows, q = plan.grid_cols, i = team.rank % p;
  if (team.rank >= p * q) return;
  Range rows = even_share(g.m, p, i, plan.view.dynamic);
  if (g.m % p > 1 && plan.view.dynamic) {
    // Chunks are one or two rows above the rounded-down share, so p of them cover all rows. For 11
    // rows and p 4, 2 + 3 exceeds 4 and the chunks are 4, 4, 3 and 0; for 6 rows, 1 + 2 doesn't,
    // and they are 2, 2, 2 and 0.
    const int64_t each = g.m / p + (g.m / p + g.m % p > p ? 2 : 1);
    rows = chunk(g.m, i * each, each);
  }
  const Range columns = even_share(g.n, q, team.rank / p, plan.view.dynamic);
  if (!rows.empty() && !columns.empty()) plan.multiply(g.tile(rows, columns));
}

// A grid whose threads walk their cells in blocks that stay in the cache.
template <class T>
void gemm_2D_xgemm_p(const GemmArguments<T>& g, const gemm_v1_prototype<T>& plan, Team team) {
  if (team.master()) OZR_ROAD("interface_1.cache_blocks");
  const int64_t p = plan.grid_rows, q = plan.grid_cols;
  if (team.rank >= p * q) return;
  const GemmArguments<T> own =
      g.tile(granular_share(g.m, p, team.rank % p, plan.desc.row_granule), last_takes_rest(g.n, q, team.rank / p));
  const auto& blocks = plan.desc;
  for (int64_t j = 0; j < own.n; j += blocks.column_block)
    for (int64_t i = 0; i < own.m; i += blocks.row_block)
      for (int64_t l = 0; l < g.k; l += blocks.depth_block)
        plan.multiply(own.tile(chunk(own.m, i, blocks.row_block), chunk(own.n, j, blocks.column_block))
                          .at_depth(chunk(g.k, l, blocks.depth_block)));
}

// What the packing schemes do with a block of A or B.
template <class T>
void copy_a(const gemm_v1_prototype<T>& plan, const GemmArguments<T>& g, T* to, int64_t panel_depth) {
  const auto copy = is(g.transa, 'N') ? plan.desc.copy_a : plan.desc.copy_a_transposed;
  // The panel depth is separate from g.k because gemm_2D_acopy_n lets threads pack pieces of the
  // depth: g.k is then the piece, while panels keep the size of the whole depth.
  copy(g.transa, g.m, g.k, g.a, g.lda, to, plan.desc.row_granule * panel_depth);
}
template <class T>
void copy_b(const gemm_v1_prototype<T>& plan, const GemmArguments<T>& g, T* to) {
  const auto copy = is(g.transb, 'N') ? plan.desc.copy_b : plan.desc.copy_b_transposed;
  // The panel size comes from g.k here, so packers may split B by columns but not by depth.
  copy(g.transb, g.n, g.k, g.b, g.ldb, to, plan.desc.column_granule * g.k);
}
// g is a copy, so the caller keeps its own pointers. A null a or b leaves that matrix where it
// lies.
template <class T>
void multiply_packed(const gemm_v1_prototype<T>& plan, GemmArguments<T> g, const T* a, const T* b) {
  if (a) g.a = a;
  if (b) g.b = b;
  plan.multiply(g);
}

// Each thread has rows of C; all pack each panel of B together. For a tall C and a short depth.
template <class T>
void gemm_1D_with_copy_0(const GemmArguments<T>& g, const gemm_v1_prototype<T>& plan, Team team) {
  if (team.master()) OZR_ROAD("interface_1.shared_b");
  // Spare threads still walk the loops, because the barriers wait for the whole team.
  const bool works = team.rank < plan.nthreads;
  const auto& blocks = plan.desc;
  const Range rows = granular_share(g.m, plan.nthreads, team.rank, blocks.row_granule);
  for (int64_t l = 0; l < g.k; l += blocks.depth_block)
    for (int64_t j = 0; j < g.n; j += blocks.column_block) {
      const Range depth = chunk(g.k, l, blocks.depth_block), columns = chunk(g.n, j, blocks.column_block);
      const GemmArguments<T> panel = g.tile({0, g.m}, columns).at_depth(depth);
      if (works) {
        const Range slice = granular_share(columns.count, plan.nthreads, team.rank, blocks.column_granule);
        // Slices begin at whole column granules, so earlier columns fill exactly slice.first *
        // depth.count elements: column 8 at depth 256 starts 2048 elements in.
        copy_b(plan, panel.tile({0, g.m}, slice), plan.packed_b_area + slice.first * depth.count);
      }
      // Each thread with rows reads the whole packed panel, so every slice must be finished first.
      team.barrier();
      for (int64_t i = 0; works && i < rows.count; i += blocks.row_block) {
        const Range part = chunk(rows.count, i, blocks.row_block);
        multiply_packed<T>(plan, panel.tile({rows.first + i, part.count}, {0, columns.count}), nullptr,
                           plan.packed_b_area);
      }
      // The next panel overwrites the same buffer, so nobody may still be reading it.
      team.barrier();
    }
}

// A grid whose columns of threads share a packed panel of B.
template <class T>
void gemm_2D_bcopy(const GemmArguments<T>& g, const gemm_v1_prototype<T>& plan, Team team) {
  if (team.master()) OZR_ROAD("interface_1.group_b");
  const int64_t p = plan.grid_rows, q = plan.grid_cols, group = team.rank / p, member = team.rank % p;
  const bool works = team.rank < p * q;
  const auto& blocks = plan.desc;
  const Range rows = granular_share(g.m, p, member, blocks.row_granule);
  const Range columns = granular_share(g.n, q, group, blocks.column_granule);
  // The last group takes the rest, so no group is wider. All threads loop to this width and meet
  // the same number of barriers; narrower groups get empty parts at the end.
  const int64_t widest = granular_share(g.n, q, q - 1, blocks.column_granule).count;
  T* const packed = plan.packed_b_area + group * blocks.b.bytes / int64_t{sizeof(T)};
  for (int64_t j = 0; j < widest; j += blocks.column_block)
    for (int64_t l = 0; l < g.k; l += blocks.depth_block) {
      const Range part = chunk(columns.count, j, blocks.column_block);
      const GemmArguments<T> own =
          g.tile(rows, {columns.first + j, part.count}).at_depth(chunk(g.k, l, blocks.depth_block));
      if (works && member == 0 && !part.empty()) copy_b(plan, own, packed);
      team.barrier();
      if (works && !part.empty()) multiply_packed<T>(plan, own, nullptr, packed);
      team.barrier();
    }
}

// Each thread has rows of C and packs for itself. They begin at different columns of B, so that they don't all read the
// same ones.
template <class T>
void gemm_2D_abcopy_abx_m_km_par_p(const GemmArguments<T>& g, const gemm_v1_prototype<T>& shared, Team team) {
  if (team.master()) OZR_ROAD("interface_1.own_copies");
  // Counts the column blocks in full rounds of one block a thread: 1000 columns, 4 threads and
  // width 100 give 8, which leaves blocks 8 and 9 over.
  const int64_t threads = shared.nthreads, width = shared.desc.column_block, tail = g.n / (threads * width) * threads;
  if (team.rank >= threads) return;
  gemm_v1_prototype<T> plan = shared;
  const auto& blocks = plan.desc;
  const WorkArray<T> a(blocks.a.bytes / sizeof(T)), b(a ? blocks.b.bytes / sizeof(T) : -1);
  const bool packs = !a.missing(gemm_name<T>) && !b.missing(gemm_name<T>);
  // A thread that lacks memory for either copy multiplies A and B where they lie. Only its own
  // copy of the plan changes, since the others read the shared one.
  if (!packs) plan.kernel_mode = in_place;

  const Range rows = granular_share(g.m, threads, team.rank, blocks.row_granule);
  for (int64_t l = 0; l < g.k; l += blocks.depth_block)
    for (int64_t i = 0; i < rows.count; i += blocks.row_block) {
      const Range part{rows.first + i, chunk(rows.count, i, blocks.row_block).count};
      const GemmArguments<T> band = g.tile(part, {0, g.n}).at_depth(chunk(g.k, l, blocks.depth_block));
      if (packs) copy_a(plan, band, a.data(), band.k);
      for (int64_t s = 0; s * width < g.n; ++s) {
        // In a full round each thread is shifted by its rank: of 4 threads, rank 1 takes blocks 1,
        // 2, 3, 0, then 5, 6, 7, 4. Leftover blocks keep their order, because a shift could point
        // past the last column.
        const int64_t turned = s < tail ? s / threads * threads + (s + team.rank) % threads : s;
        const GemmArguments<T> block = band.tile({0, band.m}, chunk(g.n, turned * width, width));
        if (packs) copy_b(plan, block, b.data());
        multiply_packed<T>(plan, block, packs ? a.data() : nullptr, packs ? b.data() : nullptr);
      }
    }
}

// A grid whose rows of threads share a packed block of A, which they pack together: by rows, or by pieces of the depth.
template <class T>
void gemm_2D_acopy_n(const GemmArguments<T>& g, const gemm_v1_prototype<T>& plan, Team team) {
  if (team.master()) OZR_ROAD("interface_1.group_a");
  // Numbered the other way round from gemm_2D_bcopy: q successive ranks form a group. With q 3,
  // rank 4 is member 1 of group 1.
  const int64_t p = plan.grid_rows, q = plan.grid_cols, group = team.rank / q, member = team.rank % q;
  const bool works = team.rank < p * q, by_rows = g.k / q <= 64 || plan.view.cpu_kind == CpuKind::class_4;
  const auto& blocks = plan.desc;
  const Range rows = granular_share(g.m, p, group, blocks.row_granule);
  const Range columns = granular_share(g.n, q, member, blocks.column_granule);
  const int64_t tallest = granular_share(g.m, p, p - 1, blocks.row_granule).count;
  T* const packed = plan.packed_a_area + group * blocks.a.bytes / int64_t{sizeof(T)};
  for (int64_t l = 0; l < g.k; l += blocks.depth_block)
    for (int64_t i = 0; i < tallest; i += blocks.row_block) {
      const Range part = chunk(rows.count, i, blocks.row_block), depth = chunk(g.k, l, blocks.depth_block);
      GemmArguments<T> own = g.tile({rows.first + i, part.count}, columns).at_depth(depth);
      // Beta may scale C just once, with the first depth block; later blocks add to the result.
      if (l > 0) own.beta = T(1);
      if (works && by_rows) {
        const Range slice = granular_share(part.count, q, member, blocks.row_granule);
        copy_a(plan, own.tile(slice, {0, 0}), packed + slice.first * depth.count, depth.count);
      } else if (works) {
        const Range slice = granular_share(depth.count, q, member, 4);
        // One step of depth fills row_granule elements of a panel. With granule 8, depth 256 and 4
        // members, member 1 starts at step 64, which is 512 elements in, and its piece of the next
        // panel lies 2048 further on.
        copy_a(plan, own.at_depth(slice), packed + slice.first * blocks.row_granule, depth.count);
      }
      team.barrier();
      if (works && !part.empty()) multiply_packed<T>(plan, own, packed, nullptr);
      team.barrier();
    }
}

}  // namespace ozr::blas
