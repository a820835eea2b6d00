// Runs a multiply of small elements on a team: the options of the general multiply's driver, chosen for these kernels.
#pragma once

#include "blas/gemm/driver.h"
#include "core/blas/low_precision/call.h"

namespace ozr::blas {

// Panels are shared only where kernels can write straight into C.
template <class F>
void set_low_precision_opts(const LowCall<F>& g, const blas_matrix& a, const blas_matrix& b, bool direct,
                            gemm_thread_opts& o) {
  const int64_t t = o.team_size, m = g.m, n = g.n;
  const Sizes sizes{m, n, g.k, g.ldc};
  const bool wide_processor = o.cpu_class == cpu::avx512, offsets = g.ao != 0 || g.bo != 0;
  o.rounding = Rounding::balanced;
  if (o.cpu_class == cpu::many_core) {
    if (direct && !offsets && ozr_serv_cpuisqjx()) return set_thread_opts_avx512_kxn<float>({}, a, b, sizes, false, o);
    return choose(o, Decomposition::rows);
  }
  const int64_t side = wide_processor ? t : 20;
  // A grid is for shapes that aren't too long on either side: with side 20 and n = 1000, m must
  // lie from 79 to 12799. On avx512 the side is the team size, so larger teams accept a narrower
  // band.
  bool grid = 256 * m > side * n && side * m < 256 * n;
  if (wide_processor && m % t == 0 && m / t % 16 == 0 && n > 8 && n < 256) grid = false;
  const bool large = m >= 1000 && (wide_processor ? 68 * t <= n : n >= 500);
  if (large || offsets) {
    if (direct) {
      o.first_size = o.team_size;
      return choose(o, Decomposition::columns, Body::parallel_acopy);
    }
    grid = false;
  }
  if (grid) return choose_plain_split<float>(sizes, o, {0, 0, -1, 0, 0, 384, 192, 768}, 0, 0);
  // Rows are cut if C is taller than wide and each thread gets enough of them, or there are more
  // threads than columns: m = 2000 and n = 100 on 8 threads without avx512 leave 250 each, so
  // rows.
  choose(o, m > n && (m / t >= (wide_processor ? 16 : 8) || t > n) ? Decomposition::rows : Decomposition::columns);
}

template <class F>
void low_precision_driver(const LowCall<F>& g, const gemm_thread_opts& opts) {
  using Panel = typename F::Panel;
  const blas_matrix a = g.matrix_a(), b = g.matrix_b();
  const blas_matrix c = blas_initialize_matrix(nullptr, nullptr, nullptr, g.m, g.n, g.c, g.ldc);
  bool direct = true, offsets = false;  // bfloat16 kernels take any alpha and beta
  if constexpr (g.is_integer) {
    direct = g.result().direct();
    offsets = g.result().has_offsets();
  }
  // Marks the splits where offsets must not be put into C beforehand, because own_block computes
  // from g, which brings its own offsets.
  const auto alone = [](const gemm_thread_opts& o) {
    return o.body == Body::no_parallel_copy && o.decomposition != Decomposition::depth;
  };
  const auto choose = [&](gemm_thread_opts& o, Team team) {
    set_low_precision_opts(g, a, b, direct, o);
    if (!offsets || alone(o)) return;
    if constexpr (g.is_integer) {  // the bodies know no offsets: C starts with them
      const Range columns = block_split(g.n, team.size, team.rank);
      g.result().begin({0, g.m}, columns, g.c + columns.first * g.ldc, g.ldc);
    }
    // No thread may add products to C before all columns have been begun, or begin would work on
    // partly summed values.
    team.barrier();
  };
  const auto call = [&](const gemm_thread_opts& o) {
    // beta becomes 1 once begin has prepared C with the offsets, or C would be scaled a second
    // time.
    const Panel alpha = static_cast<Panel>(direct ? g.alpha : 1), beta = offsets ? 1 : static_cast<Panel>(g.beta);
    return ThreadCall<Panel>{call_ctxt(Operation::gemm, nullptr, nullptr, nullptr, g.transa, g.transb, alpha, beta),
                             a,
                             b,
                             c,
                             o,
                             LowPrecision<F>::kernels(o)};
  };
  const auto own_block = [&](const ThreadCall<Panel>& x) {
    // The block's place is recovered from its address: with ldc = 100, a distance of 305 is row 5
    // of column 3. This holds because a row index stays below ldc.
    const int64_t distance = reinterpret_cast<const typename F::C*>(x.c.data) - g.c;
    kernel::gemm(g.block({distance % g.ldc, x.c.rows}, {distance / g.ldc, x.c.cols}));
  };
  multiply_on_team<Panel>(opts, choose, call, own_block);
}

}  // namespace ozr::blas
