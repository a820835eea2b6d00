// Chooses the scheme of a multiply on kernel interface 1, by processor, shape, precision and team. The limits are tuned
// for the processors that they stand with.
#pragma once

#include "blas/interface1/schemes.h"

namespace ozr::blas {

// Turns the shape, precision, processor kind and team size of one multiply into a plan: the scheme
// function, the grid, the kernel mode, the block sizes and the number of shared packed blocks.
// gemm_omp_get_prototype fills the descriptor first, lets one of the two public choosers write
// into the plan by reference, and sizes the buffers last. The methods for each processor go from
// special shapes to a grid or to rows_or_columns. Since each thread plans for itself, a choice may
// rest only on values that the whole team sees alike.
template <class T>
class SchemeChooser {
 public:
  SchemeChooser(const GemmArguments<T>& g, gemm_v1_prototype<T>& plan)
      : m(g.m), n(g.n), k(g.k), t(plan.nthreads), plan_(plan) {}

  void choose_with_descriptor() {
    switch (plan_.view.cpu_kind) {
      case CpuKind::class_2: return on_class_2();
      case CpuKind::class_2_vkt:
      case CpuKind::class_2_vkt_small_cache: return on_class_2_vkt();
      case CpuKind::class_3:
      case CpuKind::class_4: return on_class_3_or_4();
      case CpuKind::class_5: return on_class_5();
      default: return rows_or_columns();
    }
  }

  void choose_without_descriptor() {
    const bool threads_in_grid =
        (plan_.view.cpu_kind == CpuKind::barcelona && p == 'd') ||
        (plan_.view.cpu_kind == CpuKind::bulldozer && (p == 'd' || (p != 'c' && !plan_.view.reproducible)));
    if (!threads_in_grid) return rows_or_columns();
    // Squarish means that neither side is more than twice the other. With 12 threads a 1000 by 800
    // C gets 4 rows by 3 columns, with 6 threads 2 by 3. An odd team or a longer shape is cut one
    // way, t by 1 when m > n and otherwise 1 by t.
    const bool squarish = t % 2 == 0 && 2 * n >= m && n <= 2 * m;
    grid(gemm_2D_bsrc<T>, squarish ? (t % 4 == 0 ? 4 : 2) : m > n ? t : 1, in_place);
  }

  // Sets the scheme alone and leaves grid, mode and packed counts as they are. share_by_plan also
  // falls back on it when packing memory is missing.
  void rows_or_columns() { plan_.scheme = m > n ? gemm_1D_row<T> : gemm_1D_col<T>; }

 private:
  static constexpr char p = letter<T>;
  struct Least {
    int64_t m, n, k;
  };
  bool reaches(const Least& least) const { return m >= least.m && n >= least.n && k >= least.k; }

  // Changes t and the plan together, so that later choices and the plan agree. A team of 7 becomes
  // 6, and the seventh thread just passes the barriers. One thread would give 0, so a team of one
  // must not get here.
  void make_team_even() { t = plan_.nthreads = t / 2 * 2; }
  // The division drops a remainder, so callers pass a row count that divides t; otherwise some
  // threads would have no cell.
  void grid(Scheme<T> scheme, int64_t rows, int32_t mode) {
    plan_.scheme = scheme;
    plan_.grid_rows = rows;
    plan_.grid_cols = t / rows;
    plan_.kernel_mode = mode;
  }
  void grid_with_packed_b(int64_t rows) {
    grid(gemm_2D_bcopy<T>, rows, packed_b);
    plan_.packed_b_count = plan_.grid_cols;
  }

  void on_class_2() {
    make_team_even();
    if constexpr (is_complex<T>) return grid_with_packed_b(2);
    if (p == 's') return grid(gemm_2D_bsrc<T>, 2, in_place_pairs);
    if (m >= 8000 && k <= 512 && n >= 3000 && m > n) {
      plan_.scheme = gemm_1D_with_copy_0<T>;
      plan_.desc.row_block = 512;
      plan_.kernel_mode = packed_b;
      plan_.packed_b_count = 1;
      return;
    }
    const bool tall = (4 * n < m && m > 800) || (m > 4 * n && (m > 200 || m == 128) && k > 50);
    grid(gemm_2D_bsrc<T>, t * m < n ? 1 : tall ? t : 2, in_place_pairs);
  }

  // Whether blocks beat a grid, and whether they should be packed.
  struct Blocking {
    bool blocks, packs;
  };
  Blocking blocking() const {
    if constexpr (is_complex<T>) {
      constexpr Least least[] = {p == 'c' ? Least{800, 800, 150} : Least{400, 400, 200},
                                 {7000, 3000, 0},
                                 p == 'c' ? Least{1000, 1000, 128} : Least{600, 600, 128}};
      return {(16 * t <= n && 2 * n < m) || reaches(least[0]) || reaches(least[1]) || reaches(least[2]), true};
    } else if (plan_.view.cpu_kind == CpuKind::class_2_vkt_small_cache && t == 24) {
      // This branch has t = 24, so n <= 24 * m below is the same test as t * m >= n in the last
      // branch. It is also the one branch that can answer blocks without packs.
      const bool round_sizes = m % 5000 == 0 && n % 5000 == 0;
      if (p == 'd')
        return {n <= 24 * m && ((reaches({500, 500, 150}) && !(m >= 14000 && n <= 512) && (m > 600 || n < 2000)) ||
                                reaches({7000, 3000, 0}) || reaches({1200, 1200, 128})),
                k <= 256 || (m >= 10000 && k <= 512) || round_sizes || (m > 4700 && n >= 1000 && n <= 4000)};
      return {n <= 24 * m && ((reaches({700, 700, 512}) && (m > 800 || n < 3000)) || reaches({7000, 3000, 120})),
              (m >= 7000 && n >= 3000 && k <= 512) || round_sizes || (m >= 4800 && m <= 5400 && n >= 4000)};
    } else {
      const bool large = p == 'd' ? reaches({1000, 1000, 150}) || reaches({7000, 3000, 0}) || reaches({1200, 1200, 128})
                                  : reaches({2048, 2048, 512}) || reaches({7000, 3000, 120});
      return {t * m >= n && large, true};
    }
  }
  int64_t packed_rows() const {
    const bool small_cache = plan_.view.cpu_kind == CpuKind::class_2_vkt_small_cache;
    switch (p) {
      case 's': return 1024;
      case 'd': return small_cache ? 448 : m > 7000 && (k == 256 || k >= 512) ? 704 : 1024;
      case 'c': return small_cache ? 448 : 1024;
      default: return small_cache ? 256 : 512;
    }
  }
  void on_class_2_vkt() {
    if (p == 'd' && t % 2 == 1 && t < 8) return rows_or_columns();
    make_team_even();
    const Blocking way = blocking();
    if (way.blocks && way.packs) {
      plan_.scheme = gemm_2D_abcopy_abx_m_km_par_p<T>;
      plan_.desc.row_block = packed_rows();
      plan_.desc.column_block = 8;
      plan_.kernel_mode = packed_both;
    } else if (way.blocks) {
      grid(gemm_2D_xgemm_p<T>, 2, in_place);
      plan_.desc.row_block = 200;
      plan_.desc.column_block = 800;
      plan_.desc.depth_block = 128;
    } else if constexpr (is_complex<T>) {
      grid_with_packed_b(2);
    } else {
      grid(gemm_2D_bsrc<T>, t * n < m ? t : t * m < n ? 1 : 2, in_place_pairs);
    }
  }

  enum class Share { cells, lines, packed_rows };
  Share share_on_class_3_or_4() const {
    if (p == 'd') {
      // With 5 threads, m = 150 and n = 100 give 30 rows a thread, so cells are chosen; m = 200
      // gives 40, and all 5 threads work on lines.
      if (t < 8) return t % 2 == 1 && !(m >= n && m / t < 32) ? Share::lines : Share::cells;
      const bool cells = m < 200 || (m < 1000 && t > 8) || (m <= 1000 && (k < 200 || k > 2 * m)) || n < 128 ||
                         k >= 5 * n || (t > 8 && t % 4 != 0) || (t > 32 && t % 8 != 0);
      return cells ? Share::cells : Share::packed_rows;
    }
    if (t >= 12 || t % 2 == 0) return Share::cells;
    if (m / t > 160 && n / t > 160 && k / t > 160) return Share::lines;
    if (t * n <= m || t * m <= n) return Share::lines;
    return (80 * t >= m && 80 * t >= n) || 1600 * t > k ? Share::cells : Share::lines;
  }
  void on_class_3_or_4() {
    const Share share = share_on_class_3_or_4();
    if (share == Share::lines) return rows_or_columns();
    // The share is judged on the full team, and lines keep an odd thread by returning before this.
    make_team_even();
    const bool class_3 = plan_.view.cpu_kind == CpuKind::class_3;
    if (share == Share::packed_rows) return grid_with_packed_a(class_3);
    const int64_t rows = t % 4 == 0 && t > 12 ? 4 : 2;
    if constexpr (is_complex<T>) {
      if (std::min({m, n, k}) < 400 && (2 * n < m || n > 2 * m)) return rows_or_columns();
      if (class_3) return grid_with_packed_b(rows);
      grid(gemm_2D_bsrc<T>, rows, in_place_cells);
    } else {
      const int32_t mode = class_3 ? in_place_pairs : p == 'd' ? in_place_balanced : in_place_cells;
      grid(gemm_2D_bsrc<T>, 4 * n < m ? t : t * m < n ? 1 : rows, mode);
    }
  }
  void grid_with_packed_a(bool class_3) {
    // packed_rows comes only with t a multiple of 4, and of 8 above 32, so both divisions are
    // exact. With 48 threads there are 6 groups: class_3 gets 6 rows by 8 columns, class_4 gets 8
    // by 6.
    const int64_t groups = t <= 32 ? 4 : t / 8;
    grid(gemm_2D_acopy_n<T>, class_3 ? groups : t / groups, class_3 ? packed_a : packed_a_wide);
    plan_.packed_a_count = plan_.grid_rows;
    const int64_t cached = ozr_serv_get_cache_size(0) > (4 << 20) ? 1000 : 384;
    plan_.desc.row_block = std::min<int64_t>(m, class_3 ? cached : 5000);
    plan_.desc.column_block = std::min<int64_t>(n, class_3 ? 10000 : 256);
  }

  // The grid whose cells are nearest to squares.
  void on_class_5() {
    constexpr int64_t least_depth = p == 'd' || p == 'z' ? 200 : 50;
    if (!(m > n && k > least_depth && m <= t * n && n <= t * m)) return rows_or_columns();
    int64_t best = t * m * n + 1, rows = 1;
    const auto consider = [&](int64_t p, int64_t q) {
      // A cell is m / p by n / q, and multiplying both by p * q compares them without fractions.
      // For 12 threads, m = 3000 and n = 1000, a grid of 6 by 2 gives 6000 against 6000, ratio 1,
      // while 4 by 3 gives 9000 against 4000, ratio 2. The test above rules out n = 0, so nothing
      // is divided by 0.
      const int64_t height = q * m, width = p * n, imbalance = std::max(height, width) / std::min(height, width);
      if (imbalance >= best) return;
      best = imbalance;
      rows = p;
    };
    // Finds each pair of divisors from its smaller member and tries both orders. A prime team
    // finds just 1 and t, and so ends with a single cut.
    for (int64_t i = 1; i * i <= t; ++i) {
      if (t % i != 0) continue;
      consider(i, t / i);
      consider(t / i, i);
    }
    if (rows == 1 || rows == t) return rows_or_columns();
    grid(gemm_2D_improved_bsrc<T>, rows, in_place_balanced);
  }

  int64_t m, n, k, t;
  gemm_v1_prototype<T>& plan_;
};

template <class T>
gemm_v1_prototype<T> gemm_omp_get_prototype(const GemmArguments<T>& g, int64_t threads, const TeamView& view) {
  gemm_v1_prototype<T> plan{.nthreads = threads, .view = view};
  plan.has_descriptor = Interface1<T>::api_support() == 1;
  Interface1<T>::get_optimal_kernel(&plan.desc);
  SchemeChooser<T> chooser(g, plan);
  if (plan.has_descriptor) {
    plan.desc.choose_blocks(g.m, g.n, g.k, &plan.desc);
    chooser.choose_with_descriptor();
    // Must follow the chooser, which may have changed the block sizes. SharedBlocks::take reads
    // its byte counts from this descriptor.
    plan.desc.get_bufs_size(&plan.desc);
  } else {
    chooser.choose_without_descriptor();
  }
  return plan;
}

}  // namespace ozr::blas
