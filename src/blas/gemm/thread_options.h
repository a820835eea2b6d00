// How a team shares one multiply: the decomposition, the body that runs it and their grids, by processor class.
// Every thread of a team runs this on its own record and comes to the same answer.
#pragma once

#include "blas/gemm/limits.h"
#include "blas/gemm/nocopy_grid.h"

namespace ozr::blas {

// Turns the sizes of a product, the team size and the processor class into a decomposition, a body
// and a grid. set_thread_opts picks the class, whose function tries its rules from the special to
// the general and stops at the first that fits, so their order matters. The rules write their
// answer into the options record through choose or choose_look_ahead. Some also lower the team
// size, and whatever is derived from it has to be computed afterwards. None of the rules here
// reads the thread's own number, which would let the threads of a team disagree.
struct Sizes {
  int64_t m, n, k, ldc;
};

// Without a third argument this puts the body back to no_parallel_copy, whatever was set before.
// Grid and team size stay as they are, so callers set those themselves.
inline void choose(gemm_thread_opts& o, Decomposition decomposition, Body body = Body::no_parallel_copy) {
  o.decomposition = decomposition;
  o.body = body;
}

// The team size must already be final and a multiple of `group`, since the body makes team_size /
// group_size groups. `divisor` shrinks the kernel's column block: 2 halves it. Both flags are
// cleared here, so a caller that wants them sets them afterwards.
inline void choose_look_ahead(gemm_thread_opts& o, int32_t group, int32_t divisor, int64_t panel_rows) {
  choose(o, Decomposition::look_ahead, Body::parallel_acopy_lookahead);
  o.group_size = group;
  o.block_divisor = divisor;
  o.panel_rows = panel_rows;
  o.kernel_block_flag = o.square_groups = 0;
  o.first_size = o.team_size;
}

// A grid over rows, columns and depth that has exactly the team's threads. A long depth gets most of them.
template <class T>
void choose_depth_split(const Sizes& s, gemm_thread_opts& o, bool many_rows_first = false) {
  constexpr OptionLimits limits = option_limits<T>();
  const int64_t t = o.team_size;
  const int64_t column_blocks = std::max<int64_t>(static_cast<int64_t>(s.n / limits.depth_columns), 1);
  // From 8 threads up, an even team keeps a factor of two for the rows if m is at least 2048. The
  // next line does the same for the columns with what remains.
  const int64_t a = s.m / 1024 > 1 && t >= 8 && t % 2 == 0 ? 2 : 1, u = t / a;
  const int64_t b = column_blocks > 1 && u >= 8 && u % 2 == 0 ? 2 : 1;
  const int64_t workspace_bound = 209715200 / s.m * s.n * static_cast<int64_t>(sizeof(T));
  const int64_t wanted = std::min({ceil_div(s.k, 384), u / b, workspace_bound});
  // gk divides the team and gn divides the rest, so the grid's product is exactly the team size,
  // as gblock_by_k_omp needs. With 16 threads, m = 3000, k = 3840 and one column block, the depth
  // could use 10 slices but gets 8, and the grid is 2 x 1 x 8.
  const int64_t gk = lower_to_divisor(std::max<int64_t>(wanted, 1), t), rest = t / gk;
  int64_t gn = lower_to_divisor(column_blocks, rest);
  // Here the rows take their share first, about one part for 1024 rows, and the columns get all
  // that is left. With 4 threads left and m = 2048 that makes 2 x 2.
  if (many_rows_first && s.m <= s.n) gn = rest / lower_to_divisor(std::max<int64_t>(s.m / 1024, 1), rest);
  o.grid_m = rest / gn;
  o.grid_n = gn;
  o.grid_k = gk;
  choose(o, Decomposition::depth);
}

// Gives the whole team to the depth, for a small C under a long sum. False means that the options
// are unchanged and the caller goes on to its next rule.
template <class T>
bool choose_small_depth_split(const Sizes& s, gemm_thread_opts& o) {
  if (o.strict || s.m < 24 || s.m > 378 || s.n < 8 || s.n > 378 || s.k < 336) return false;
  if (!splits_small_depth<T>(s.m, s.n, s.k, o.team_size)) return false;
  o.grid_m = o.grid_n = 1;
  o.grid_k = o.team_size;
  choose(o, Decomposition::depth);
  return true;
}

// Short sums are mostly traffic with C. From whole columns the processor runs ahead into the next thread's, which then
// has to fetch them back. That counts unless there are many; and pieces of columns must not drive each other out of the
// cache, as they do about 4 KB apart.
template <class T>
bool goes_by_rows(const Sizes& s, int64_t threads) {
  constexpr int64_t line = 64, page = 4096, cache = 512 << 10, size = sizeof(T);
  const int64_t piece = s.m * size / threads;
  // The second test catches columns of C whose distance is within a line of a multiple of 4096
  // bytes. With ldc = 1032 in double precision that is 8256 bytes, 64 too many, so rows are
  // refused if n is above 128.
  if (piece < 5 * line || (s.n > 128 && (s.ldc * size + line) % page <= 2 * line)) return false;
  // Either C is tall, or a thread's whole part of it fits the cache. With 8 threads, m = 800 and n
  // = 600 in double precision a part has 600 * 800 = 480000 bytes, below 524288, so rows it is.
  return 4 * s.n < s.m || (s.n < 256 * threads && s.n * piece <= cache);
}

// Rows, columns or a grid of both, each thread on its own.
template <class T>
void choose_plain_split(const Sizes& s, gemm_thread_opts& o, const GridLimits& grid, int64_t rows_a_thread,
                        int64_t row_rule_n) {
  const int64_t t = o.team_size, q = s.n / t;
  constexpr int64_t shallow = 64;
  // A shallow product that suits neither test falls through to the general rules.
  if (s.k <= shallow) {
    if (goes_by_rows<T>(s, t)) return choose(o, Decomposition::rows);
    if (q >= 16) return choose(o, Decomposition::columns);
  }
  // A narrow_n of 0 turns this rule off.
  const bool narrow = grid.narrow_n && s.n <= grid.narrow_n && s.m / t >= grid.narrow_rows;
  if (narrow || s.m < grid.least_m || (q <= grid.most_columns && q > grid.least_columns)) {
    // Rows need a C taller than wide, and then either enough rows for each thread or too few
    // columns to go round.
    const bool rows = s.m > s.n && (s.m / t >= rows_a_thread || row_rule_n * t > s.n);
    return choose(o, rows ? Decomposition::rows : Decomposition::columns);
  }
  int64_t gm = 1, gn = t;
  // Moves factors of two from the columns to the rows, so the product stays t: 12 threads go from
  // 1 x 12 over 2 x 6 to 4 x 3 at most. It stops early once the column parts are wide enough or
  // the bands too low. An odd team keeps one band.
  while (gn % 2 == 0) {
    if ((q <= grid.loop_most && s.n / gn > grid.loop_least) || s.m / gm < grid.loop_rows || gm >= 4) break;
    gm *= 2;
    gn /= 2;
  }
  o.grid_m = gm;
  o.grid_n = gn;
  o.grid_k = 1;
  choose(o, Decomposition::grid_by_columns);
}

// The look-ahead body comes first, then the depth splits, then shared packing of A, and the plain
// splits take what is left.
template <class T>
void set_thread_opts_avx2(const Sizes& s, bool no_copy, gemm_thread_opts& o) {
  constexpr OptionLimits limits = option_limits<T>();
  const int64_t t = o.team_size, ahead_n = limits.avx2_ahead_n;
  if (no_copy) {
    // Only the body changes; the decomposition stays as it came in. The grid may have more tasks
    // than the team has threads, which omp_simple_3d allows.
    choose(o, o.decomposition, Body::simple_3d);
    return avx2_nocopy_grid<T>(s.m, s.n, s.k, o);
  }
  if (s.m > 2000 && s.k > 1536) {
    // With 16 threads, pairs need n above 16 * ahead_n. Below that groups of four take over, with
    // whole blocks from 12 * ahead_n and halved ones under it.
    if (s.n > ahead_n * t && t % 2 == 0) return choose_look_ahead(o, 2, 1, limits.avx2_panel);
    if ((4 * s.n > ahead_n * t || s.n >= 4000) && t % 4 == 0)
      return choose_look_ahead(o, 4, 2 * s.n >= ahead_n * (t + 8) ? 1 : 2, limits.avx2_panel);
  }
  // Each further slice of the depth costs a panel as large as C, hence the bound on m * n.
  if (o.interface_level == 2 && !o.strict && s.m >= 1304 && s.n >= 16 && s.k >= 1304 && t % 2 == 0 &&
      s.m * s.n < limits.depth_mn && s.k >= std::max(s.m, s.n) && 8 * std::min(s.m, s.n) <= s.k)
    return choose_depth_split<T>(s, o);
  if (choose_small_depth_split<T>(s, o)) return;
  if (s.m >= 1000 && s.n >= 4000) {
    o.first_size = o.team_size;
    return choose(o, Decomposition::columns, Body::parallel_acopy);
  }
  choose_plain_split<T>(s, o, limits.grid, limits.avx2_rows, limits.row_rule_n);
}

// Differs from the AVX2 rules mainly in its look-ahead groups, of one or four threads, and in a
// depth split that also accepts smaller products.
template <class T>
void set_thread_opts_avx512(const Sizes& s, bool no_copy, bool transposed_a, gemm_thread_opts& o) {
  constexpr OptionLimits limits = option_limits<T>();
  const int64_t t = o.team_size, group_n = limits.avx512_group_n * t;
  if (no_copy) {
    choose(o, o.decomposition, Body::simple_3d);
    return calc_nthr_nocopy_avx512<T>(s.m, s.n, s.k, o, transposed_a);
  }
  if (s.k > 1536) {
    if (s.m > limits.avx512_ahead_m && s.n > limits.avx512_ahead_n * (letter<T> == 'd' ? t + 4 : t))
      return choose_look_ahead(o, 1, 2, limits.avx512_panel);
    // Groups that share fewer rows spend more on meetings than they save on packing.
    if (s.m > 2000 && 4 * s.m > group_n && 4 * s.n > group_n && t % 4 == 0)
      return choose_look_ahead(o, 4, 2, limits.avx512_panel);
  }
  // The second way in is for few columns: with 32 threads and k = 2000, n has to be below 500.
  if (o.interface_level == 2 && !o.strict &&
      ((s.m >= 1304 && s.n >= 16 && s.k >= 1304) || (s.k >= 1000 && t * s.n < 8 * s.k)) && t % 2 == 0 &&
      s.m * s.n < limits.depth_mn && 8 * std::min(s.m, s.n) <= s.k)
    return choose_depth_split<T>(s, o, true);
  if (choose_small_depth_split<T>(s, o)) return;
  if (s.m >= 1000 && s.n >= 4000) {
    o.first_size = o.team_size;
    return choose(o, Decomposition::columns, Body::parallel_acopy);
  }
  choose_plain_split<T>(s, o, limits.grid, limits.avx512_rows, limits.row_rule_n);
}

// A grid for the many-core class, fitted to the machine's cores and the kernel's blocks.
template <class T>
Grid many_core_grid(const Sizes& s, int64_t t, int64_t cores, const gemm_kernel_map& map, int64_t kernel_columns) {
  const int64_t quarter = (cores + 3) / 4;
  Grid g{0, 0, 1};
  // Looks for an exact grid with at most a quarter of the cores along n, whose column parts are
  // whole kernel blocks. With 64 cores and threads it tries 5 rows of threads, which doesn't
  // divide, then 4 x 16.
  for (int64_t i = (t + quarter) / quarter; i >= 1 && !g.m; --i)
    if (const int64_t j = t / i; t % i == 0 && j <= quarter && s.n % (j * kernel_columns) == 0) g = {i, j, 1};
  if (!g.m) {
    // This grid may leave threads over: 50 threads with a quarter of 16 make 4 x 12.
    g.m = std::min<int64_t>((t + quarter - 1) / quarter, 4);
    g.n = t / g.m;
  }
  // A C whose longer side is less than 1.5 times the shorter keeps its grid.
  if (letter<T> != 'z' && std::abs(s.m - s.n) < 0.2 * (s.m + s.n)) return g;
  if (s.n / g.n < 2 * map.nr) {
    g.n = std::clamp<int64_t>(s.n / ((s.m >= 4000 ? 8 : 2) * map.nr), 1, t);
    g.m = t / g.n;
  }
  // Bands lower than a register block are merged: with mr = 24 and m = 100, 8 bands become 5.
  if (s.m / g.m < map.mr) {
    g.m = std::max<int64_t>(ceil_div(s.m, map.mr), 1);
    if (g.m * g.n > t) g.m = std::max<int64_t>(s.m / map.mr, 1);
  }
  return g;
}

// The grid found here can use fewer threads than the team has, and the team size is lowered to
// match. Look-ahead is tried last, on top of a grid that already stands as the answer if it
// doesn't fit.
template <class T>
void set_thread_opts_avx512_kxn(const gemm_call_ctxt<T>& ctxt, const blas_matrix& a, const blas_matrix& b,
                                const Sizes& s, bool no_copy, gemm_thread_opts& o) {
  constexpr OptionLimits limits = option_limits<T>();
  if (letter<T> == 's' || letter<T> == 'c') o.many_core_model = ozr_serv_cpuisqjx() != 0;
  const int64_t t = o.team_size;
  const int64_t need = limits.fast_column * std::min(s.n, limits.fast_columns * t) +
                       limits.fast_row * std::min(s.m, limits.fast_rows * t);
  o.kernel_block_flag = ozr_serv_check_fast_memory_size() > need;
  o.group_size = s.k > 336 && o.kernel_block_flag && o.many_core_model != 1 ? 2 : 4;
  o.panel_rows = limits.many_panel;
  if (no_copy) {
    choose(o, o.decomposition, Body::simple_3d);
    return many_core_nocopy_grid<T>(s.m, s.n, s.k, o);
  }
  const auto one_of = [](int64_t x) { return x == 4096 || x == 9216; };
  const bool favoured = letter<T> == 's' && s.n == 256 && one_of(s.m) && one_of(s.k) && t >= 64 && t <= 72;
  const int64_t tiles = ceil_div(s.n, limits.many_tile_n) * ceil_div(s.m, limits.many_tile_m);
  if (!o.strict && (favoured || (s.k / std::max(s.m, s.n) >= 5 && t / 2 > tiles))) {
    // Must come before the call, which reads the team size from the record and not from t.
    if (favoured) o.team_size = 64;
    return choose_depth_split<T>(s, o);
  }
  gemm_kernel_map map;
  gemm_buffer_info buffers;
  EngineSetup<T>::map_thread_to_kernel(&o, &map);
  EngineSetup<T>::initialize_buffers(&a, &b, &map, &buffers);
  const int64_t cores = int64_t{ozr_serv_get_ncorespercpu()} * ozr_serv_get_ncpus();
  const Grid g = many_core_grid<T>(s, t, cores, map, buffers.nb);
  o.rounding = Rounding::register_blocks;
  if (g.m >= 2 && g.n >= 2) {
    choose(o, Decomposition::grid_by_rows, Body::parallel_abcopy);
  } else if (g.n == 1) {
    choose(o, Decomposition::rows);
  } else {
    choose(o, Decomposition::columns, Body::parallel_acopy);
    o.rounding = Rounding::balanced;
  }
  o.grid_m = g.m;
  o.grid_n = g.n;
  o.grid_k = 1;
  const int64_t used = g.m * g.n, group = o.group_size, unit = limits.many_ahead_n;
  o.team_size = o.first_size = used;
  const bool deep = s.m >= 512 && 2 * s.n / unit > t && s.k / 336 >= 2;
  const bool large = s.m >= limits.many_square && s.n >= limits.many_square && cores - 2 <= used;
  if (!large && (used < group || !(deep || (s.m >= 1008 && s.k >= 1008)))) return;
  // Each group needs a unit of columns, and two more must be to spare. With 64 threads in groups
  // of 4 that is n >= 18 units, or 9 with halved blocks; below that the grid stays.
  const bool whole_blocks = group * (s.n - 2 * unit) >= unit * used;
  if (used < group || (!whole_blocks && group * (2 * s.n - 2 * unit) < unit * used)) return;
  // Drops the threads that fill no group: 66 become 64 with groups of 4.
  o.team_size = used / group * group;
  // Saved because choose_look_ahead clears the flag.
  const int32_t kernel_blocks = o.kernel_block_flag;
  choose_look_ahead(o, group, whole_blocks ? 1 : 2, limits.many_panel);
  o.kernel_block_flag = kernel_blocks;
  o.square_groups = group == 2;
}

// The defaults are written before nocopy_checker gets the record. Its answer goes to the class
// function, where it overrides the choice of a packing body.
template <class T>
void set_thread_opts(const gemm_call_ctxt<T>& ctxt, const blas_matrix& a, const blas_matrix& b, const blas_matrix& c,
                     gemm_thread_opts& o) {
  const Sizes s{c.rows, c.cols, a.cols, c.ld};
  o.body = Body::no_parallel_copy;
  o.rounding = Rounding::balanced;
  const bool no_copy = nocopy_checker(ctxt, a, b, c, o);
  if (o.cpu_class == cpu::many_core) set_thread_opts_avx512_kxn(ctxt, a, b, s, no_copy, o);
  else if (o.cpu_class == cpu::avx512) set_thread_opts_avx512<T>(s, no_copy, ctxt.transa_code == 1, o);
  else set_thread_opts_avx2<T>(s, no_copy, o);
}

}  // namespace ozr::blas
