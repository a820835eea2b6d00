// The road of a multiply on kernel interface 1: is it worth a team, who scales C, and which scheme shares the work.
#pragma once

#include "blas/interface1/choose.h"
#include "core/blas/engine/products.h"

namespace ozr::blas {

// Carries one multiply from the driver to the kernels. gemm_omp_driver_v1 runs small calls and
// single threads at once, asks worth_a_team about the rest, scales C beforehand where the schemes
// are not to do it, and leaves the product to share_by_plan. There each thread builds its own plan
// inside the region, while the memory for packed blocks lives outside it and is taken by the first
// thread. The processor kind is found once, before the region, and steers both the limits and the
// plan.
template <class T>
CpuKind cpu_kind() {
  if (!ozr_serv_tarvo_cpu()) {
    if (ozr_serv_cpuisitbarcelona()) return CpuKind::barcelona;
    const bool bulldozer = ozr_serv_cpuisbulldozer() || (letter<T> == 'd' && ozr_serv_cpuiszen());
    return bulldozer ? CpuKind::bulldozer : CpuKind::other;
  }
  switch (ozr_serv_cpu_detect()) {
    case cpu::ssse3:
      if (!ozr_serv_cpuhasvkt()) return CpuKind::class_2;
      return ozr_serv_get_cache_size(2) > (3 << 20) ? CpuKind::class_2_vkt : CpuKind::class_2_vkt_small_cache;
    case cpu::sse4_2: return CpuKind::class_3;
    case cpu::avx: return CpuKind::class_4;
    case cpu::avx2: return CpuKind::class_5;
    default: return CpuKind::other;
  }
}

// Operations and memory traffic of a thread's part against the cost of a team, all in integers.
template <class T>
bool worth_a_team(int64_t m, int64_t n, int64_t k, int64_t t, CpuKind kind) {
  if (kind == CpuKind::other || kind == CpuKind::barcelona) return true;
  constexpr char p = letter<T>;
  // Models a grid of two rows by half the team. For m = n = k = 64 and 8 threads, half is 4, mh 32
  // and nh 16, so work is 16 * 64 * 32 = 32768; in double, 32768 / 512 = 64 beats 36 / 4 = 9 and a
  // team pays.
  const int64_t half = std::max<int64_t>(1, t / 2), mh = m / 2, nh = n / half, work = nh * k * mh;
  const int64_t traffic = mh * nh + nh * k + k * mh;
  bool pays = k > 4 && mh > 2;
  if (p == 'd') pays = (work / 512 > 36 / half || traffic / 128 > 48 / half || k > 512 / half) && !(nh < 1 && t <= 8);
  else if (p == 's')
    pays = k > 4 && mh > 4 && (nh >= 2 || (nh == 1 && n >= 6 && k >= 256 && m >= 256)) &&
           (work / 512 > 18 || traffic / 256 > 24 || k > 256);
  else if (p == 'c') pays = pays && (work / 128 > 48 / half || traffic / 128 > 48 / half || k > 256 / half);
  else pays = pays && (work / 128 > 24 / half || traffic / 64 > 24 / half || k > 256 / half);
  if (!pays || t <= 8) return pays;

  const int64_t mq = m / t, nq = n / t;  // large teams need more
  const bool very_tall = n * t <= m && n <= 100;
  if (very_tall && ((mq <= 8 && n <= 3) || (n + mq) * k < 225)) return false;
  if constexpr (is_complex<T>) {
    if (p == 'c')
      return !((mq == 0 && nq == 0 && m * k < 16400) || (mq <= 2 && n < 4 && k * mq < 8000) ||
               (mq <= 2 && n < 6 && n * k < 2800));
    return !((mq == 0 && nq == 0 && m * k < 4000) || (mq <= 2 && n <= 8 && n * mq * k < 1536) ||
             (mq < 8 && n <= 10 && m * n * k < 12800));
  } else {
    // The shape decides which cut is judged: rows alone when very tall, columns alone when very
    // wide, else the two-row grid from above.
    const bool very_wide = m * t <= n;
    const int64_t columns = very_tall ? n : very_wide ? nq : nh, rows = very_tall ? mq : very_wide ? m : mh;
    const bool cut_columns = !very_tall && (very_wide ? t : half) > 1;
    return !((mq < 4 && nq == 0) || (cut_columns && columns <= 1 && m <= 300 && k * rows < 2450));
  }
}

template <class T>
void scale_c(const GemmArguments<T>& g, int64_t threads) {
  OZR_ROAD("interface_1.scale");
  run_team(threads, [&](Team team) {
    const bool small = std::max({g.m, g.n, g.k}) < 100;
    // Small sizes lean further towards columns. With 4 threads and k below 100, 90 by 6 gives 6 *
    // 4 * 4 = 96 >= 90 and goes by columns; 900 by 100 gives 400 and goes by rows.
    const bool by_columns = g.n * (small ? team.size : 1) * team.size >= g.m;
    const Range part = last_takes_rest(by_columns ? g.n : g.m, team.size, team.rank);
    const GemmArguments<T> own = by_columns ? g.tile({0, g.m}, part) : g.tile(part, {0, g.n});
    core::scale(own.m, own.n, g.beta, core::Target<T>{own.c, g.ldc});
  });
}

// For callers that run beside others or want results that depend on nothing: bands of rows, one after the other.
template <class T>
void gemm_xgemm_external_omp(const GemmArguments<T>& g) {
  OZR_ROAD("interface_1.bands");
  for (int64_t i = 0; i < g.m; i += 128) g.tile(chunk(g.m, i, 128), {0, g.n}).run_serially();
}

// Shared memory for the packed blocks of a plan; the first thread of the team takes it.
template <class T>
struct SharedBlocks {
  WorkArray<T> a, b;
  bool missing = false;

  void take(const gemm_v1_prototype<T>& plan) {
    const auto block = [&](int64_t count, const packed_format& format, WorkArray<T>& area) {
      if (count == 0) return;
      area = WorkArray<T>(count * format.bytes / int64_t{sizeof(T)}, size_t{1} << format.alignment_exponent);
      // Collects failures with |=, so that one for b is not lost when a succeeds.
      missing |= area.missing(gemm_name<T>);
    };
    block(plan.packed_b_count, plan.desc.b, b);
    block(plan.packed_a_count, plan.desc.a, a);
  }
};

template <class T>
void share_by_plan(const GemmArguments<T>& g, int64_t threads, CpuKind kind) {
  SharedBlocks<T> shared;
  const TeamView view{kind};
  run_team(threads, [&](Team team) {
    // The region may have fewer threads than asked for. A single one must leave here, as rounding
    // 1 down to an even team would give 0.
    if (team.size == 1) return g.run_serially();
    gemm_v1_prototype<T> plan = gemm_omp_get_prototype(g, team.size, view);
    if (plan.packed_a_count + plan.packed_b_count > 0) {
      if (team.master()) shared.take(plan);
      // The areas are read only after this, when the first thread has finished taking them. All
      // threads arrive, since their plans, and so the counts, are alike.
      team.barrier();
      plan.packed_a_area = shared.a.data();
      plan.packed_b_area = shared.b.data();
      if (shared.missing) {
        // Without memory no kernel may look for packed blocks, so the mode goes back to in_place
        // and a single cut replaces the chosen scheme. nthreads keeps its value, rounded or not.
        plan.kernel_mode = in_place;
        SchemeChooser<T>(g, plan).rows_or_columns();
      }
    }
    plan.scheme(g, plan, team);
  });
}

template <class T>
void gemm_omp_driver_v1(const GemmArguments<T>& g) {
  if (std::max({g.m, g.n, g.k}) <= 16 || (g.k <= 4 && std::max(g.m, g.n) <= 100)) return g.run_serially();
  const CpuKind kind = cpu_kind<T>();
  if (kind == CpuKind::class_2 && (g.k <= 4 || g.m / 2 <= 2)) return g.run_serially();
  const int64_t threads = ozr_serv_domain_get_max_threads(OZR_DOMAIN_BLAS);
  if (threads <= 1) {
    const bool in_bands = !is_complex<T> && kind == CpuKind::class_2_vkt_small_cache &&
                          (ozr_serv_omp_in_parallel() || cbwr::mode() != cbwr::off);
    return in_bands ? gemm_xgemm_external_omp(g) : g.run_serially();
  }
  if (!worth_a_team<T>(g.m, g.n, g.k, threads, kind)) return g.run_serially();

  const bool no_product = g.alpha == T(0) || g.k == 0;
  const bool kernels_scale = kind == CpuKind::other || kind == CpuKind::class_4 || kind == CpuKind::barcelona;
  GemmArguments<T> rest = g;
  if (g.beta != T(1) && (no_product || !kernels_scale)) {
    scale_c(g, threads);
    // C already holds its scaled values, and a beta left here would scale it again. With alpha = 0
    // or k = 0 that scaling is the whole result.
    rest.beta = T(1);
  }
  if (!no_product) share_by_plan(rest, threads, kind);
}

}  // namespace ozr::blas
