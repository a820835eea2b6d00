// Writes a packed matrix (core/blas/packed/layout.h) with all threads.
#pragma once

#include "blas/engine/region_cost.h"
#include "blas/gemm/thread_opts.h"
#include "blas/packed/blocks.h"
#include "common/letters.h"
#include "common/road.h"
#include "common/splits.h"
#include "common/team.h"
#include "core/blas/packed/family.h"
#include "core/service/service.h"
#include "core/transpose/kernels.h"
#include "ozr/blas.h"
#include "ozr/serv.h"

namespace ozr::blas::packed {

// Packing op(A) or op(B) of a product.
template <class F>
struct Packing {
  using Element = typename F::A;
  bool is_a;
  int64_t m, n, k;
  typename F::Panel alpha;
  blas_matrix source;  // op(A) or op(B)
  char* packed;

  // The side of the operand that isn't the depth k: rows of op(A), columns of op(B). Strips,
  // pieces and sums are counted in it.
  int64_t lines() const { return is_a ? m : n; }
  // Size in bytes over 30000 bytes a microsecond gives a time, from which threads_to_read picks a
  // count. 1000 lines with k = 1000 in 8-byte elements are 8000000 bytes, about 267 microseconds.
  int64_t threads() const {
    constexpr double bytes_a_microsecond = 30'000;
    return threads_to_read(static_cast<double>(lines() * k) * sizeof(typename F::Panel) / bytes_a_microsecond);
  }

  // op(A) is m x k and op(B) is k x n. Letters other than 'A' count as B here, so the caller has
  // to reject wrong ones first.
  static Packing from(ozr_letter which, ozr_letter trans, int64_t m, int64_t n, int64_t k, typename F::Panel alpha,
                      const void* matrix, int64_t ld, void* packed) {
    const bool is_a = is(which, 'A');
    return {is_a,
            m,
            n,
            k,
            alpha,
            blas_initialize_matrix(nullptr, nullptr, trans, is_a ? m : k, is_a ? k : n,
                                   static_cast<const Element*>(matrix), ld),
            static_cast<char*>(packed)};
  }
};

// In small squares, so that lines of the cache serve both sides.
template <class T, class Factor>
void copy_tile(const blas_matrix& from, Factor alpha, T* to, int64_t ld) {
  constexpr int64_t side = 32;
  const T* source = reinterpret_cast<const T*>(from.data);
  // The kernel takes the shape as stored, so a transposed source swaps its sides: a 3 x 5 op(A)
  // lies in memory as 5 x 3 and is copied with 'T', 5, 3. Other element types go on to the loops
  // below.
  if constexpr (std::is_floating_point_v<T>) {
    const bool t = from.is_transposed();
    return kernel::omatcopy2_seq('C', t ? 'T' : 'N', t ? from.cols : from.rows, t ? from.rows : from.cols, alpha,
                                 source, from.ld, 1, to, ld, 1);
  }
  // Element (i, j) is at i * row + j * column, which covers both storage orders with one loop.
  const int64_t row = from.is_transposed() ? from.ld : 1, column = from.is_transposed() ? 1 : from.ld;
  for (int64_t j0 = 0; j0 < from.cols; j0 += side)
    for (int64_t i0 = 0; i0 < from.rows; i0 += side)
      for (int64_t j = j0, end_j = std::min(from.cols, j0 + side); j < end_j; ++j)
        for (int64_t i = i0, end_i = std::min(from.rows, i0 + side); i < end_i; ++i) {
          const T x = source[i * row + j * column];
          // Alpha is applied only if it has the element type; otherwise elements are copied
          // unscaled and alpha is ignored.
          if constexpr (std::is_same_v<T, Factor>) to[i + j * ld] = alpha * x;
          else to[i + j * ld] = x;
        }
}

template <class F>
void pack_plain(const Packing<F>& x) {
  using T = typename F::A;
  constexpr int64_t unit = 64 / sizeof(T);
  int64_t* const header = header_of(x.packed);
  // Counted in elements, not bytes, since it is added to a T* below.
  header[data_offset] = plain_offset(x.packed, sizeof(T));
  header[layout] = plain_layout(x.source.rows, sizeof(T));
  // The header is already complete here, so an empty matrix still gets a valid layout and only the
  // copy is left out.
  if (x.source.rows < 1 || x.source.cols < 1) return;
  T* const data = reinterpret_cast<T*>(x.packed) + header[data_offset];
  const int64_t ld = plain_ld(header[layout], x.source.rows, sizeof(T));
  const Sides grid = partition_2d_minblk(x.source.rows, x.source.cols, {512, 128}, {64, 64}, x.threads());
  // Rounded up to 64 bytes' worth of elements: 1000 rows of doubles in 3 parts give 334, then 336,
  // so the last part has 328.
  const int64_t rows = round_up(ceil_div(x.source.rows, grid.m), unit);
  const int64_t columns = round_up(ceil_div(x.source.cols, grid.n), unit);
  OZR_ROAD("pack.plain");
  run_team(grid.m * grid.n, [&](Team team) {
    // Threads take every team.size-th tile, so the whole grid is covered even if the team is
    // smaller than asked for.
    for (int64_t t = team.rank; t < grid.m * grid.n; t += team.size) {
      const int64_t i = t % grid.m * rows, j = t / grid.m * columns;
      // Rounding can push the last tiles past the edge: 9 rows of doubles in 3 parts become steps
      // of 8, and the part at row 16 has nothing to do.
      if (i >= x.source.rows || j >= x.source.cols) continue;
      const int64_t h = std::min(rows, x.source.rows - i), w = std::min(columns, x.source.cols - j);
      copy_tile<T>(getSubmatrix(i, h, j, w, x.source), x.alpha, data + i + j * ld, ld);
    }
  });
}

// The strips of a blocked matrix, and the sums that precede them.
template <class F>
struct Attached {
  Strips strips;
  // Holds sums only if F::stores_sums; otherwise it is just the address where the strips begin.
  int32_t* sums;

  // The buffers come by value, so the mode set here doesn't reach the caller's copy.
  Attached(gemm_buffer_info buffers, const gemm_kernel_map& map, bool is_a, int64_t lines, char* packed, int64_t kb) {
    buffers.mode = is_a ? gemm_buffer_info::packed_rows : gemm_buffer_info::packed_columns;
    buffers.attach(packed, &buffers);
    strips = {is_a ? buffers.packed_a : buffers.packed_b, kb, round_up(lines, is_a ? map.unroll_m : map.unroll_n)};
    sums = reinterpret_cast<int32_t*>(strips.view.data);
    // Sums of 4 bytes a line come first and the strips move behind them, so sums has to be taken
    // before this step.
    if (F::stores_sums) strips.view.data += round_up(lines * 4, header_bytes);
  }
};

// Needs k of at least 1, because the number of panels is a divisor below; gemm_pack sends empty
// products to pack_plain.
template <class F>
void pack_blocked(const Packing<F>& x, const gemm_thread_opts& opts) {
  const auto info = F::kernels(opts);
  const gemm_buffer_info buffers = F::buffers(info);
  const int64_t kb = even_panels(x.k, buffers.kb, info.map), lines = x.lines();
  int64_t* const header = header_of(x.packed);
  const Attached<F> to(buffers, info.map, x.is_a, lines, x.packed, kb);
  header[data_offset] = (to.strips.view.data - x.packed) / static_cast<int64_t>(sizeof(typename F::A));
  // The grid depends on the whole product, m, n and k, though one operand is packed here; it is
  // stored in the header with the panel depth.
  const Grid grid =
      choose_grid(x.m, x.n, x.k, info.map, buffers, kb, opts.domain_threads, opts.cpu_class, F::grid_rules);
  header[block_rows] = grid.block_rows;
  header[block_columns] = grid.block_columns;
  header[panel_depth] = kb;
  header[task_rows] = grid.rows;
  header[task_columns] = grid.columns;
  header[task_depth] = grid.depth;
  header[operand] = x.is_a ? 0 : 1;
  header[layout] = blocked;

  // Pieces start at multiples of mr for A or nr for B.
  const int64_t granule = x.is_a ? info.map.mr : info.map.nr, threads = x.threads();
  const int64_t panels = ceil_div(x.k, kb);
  // Pieces large enough to be worth a task, and a few for each thread.
  const int64_t piece = round_up(std::max<int64_t>(ceil_div(lines, ceil_div(4 * threads, panels)), 32), granule);
  // With 1000 lines, 4 threads, 2 panels and a granule of 8: 16 tasks over 2 panels ask for 8
  // pieces, 125 lines round up to 128, and 8 pieces result.
  const int64_t pieces = ceil_div(lines, piece);
  OZR_ROAD("pack.blocked");
  run_team(threads, [&](Team team) {
    // Tasks run through the pieces of one panel before the next panel: t / pieces is the panel, t
    // % pieces the piece.
    for (int64_t t = team.rank; t < panels * pieces; t += team.size) {
      const int64_t p = t / pieces * kb, depth = std::min(kb, x.k - p);
      const int64_t first = t % pieces * piece, count = std::min(piece, lines - first);
      const blas_matrix packed = to.strips.part(p, depth, first, count);
      const blas_matrix source =
          x.is_a ? getSubmatrix(first, count, p, depth, x.source) : getSubmatrix(p, depth, first, count, x.source);
      (x.is_a ? info.pack_a : info.pack_b)(&source, &packed, &x.alpha, nullptr);
    }
    // Sums are taken from the source, not from the strips, so no barrier is needed after the
    // packing loop.
    if constexpr (F::stores_sums) {
      constexpr int64_t whole_lines = 32;  // sums grow step by step, so that no two threads may write to one line
      const Range own = block_split(lines, team.size, team.rank, whole_lines);
      F::sum_lines(x.source, x.is_a, own.first, own.count, to.sums + own.first);
    }
  });
}

// Both thread counts are the most that the BLAS domain allows; pack_blocked uses them to choose
// the grid, while x.threads() sets the team that packs.
inline gemm_thread_opts thread_options() {
  gemm_thread_opts opts{};
  opts.cpu_class = ozr_serv_cpu_detect();
  opts.domain_threads = opts.team_size = ozr_serv_domain_get_max_threads(OZR_DOMAIN_BLAS);
  return opts;
}

}  // namespace ozr::blas::packed
