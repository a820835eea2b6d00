// ozr_blas_?gemm3m: a complex multiply out of three real ones instead of four.
#include "blas/interface1/gemm.h"
#include "core/blas/interface1/three_products.h"

namespace ozr::blas {
namespace {

// Multiplies complex matrices by the three-product method, or by another way where that one
// doesn't pay. The entry sorts out empty, wrong, thin and small calls first, and leaves some
// processors with many threads to the ordinary multiply. What remains goes to a team that shares
// the packed B, and if that can't be set up, to threads that each run the serial kernel on their
// own slice of C.
template <class T>
void run_serial_3m(const GemmArguments<T>& g) {
  kernel::gemm3m(g.transa, g.transb, &g.m, &g.n, &g.k, &g.alpha, g.a, &g.lda, g.b, &g.ldb, &g.beta, g.c, &g.ldc);
}

// False, with C untouched, when there is no kernel, no memory or no team for it.
template <class T>
bool multiply_in_parts(const GemmArguments<T>& g, int64_t threads) {
  if (threads > g.n) return false;
  constexpr int64_t most = 1000;
  // Column blocks are a thread's share rounded up, but at most 1000: n = 2500 on 4 threads gives
  // 625.
  const ThreeProducts<T> way(std::min(g.m, most), std::min((g.n + threads - 1) / threads, most), g.k, g.n);
  if (!way.possible()) return false;
  std::atomic<bool> possible{true};
  run_team(threads, [&](Team team) {
    const auto packed_b = way.new_packed_b();
    if (team.size == 1 || packed_b.memory.missing(way.name)) possible = false;
    // All must have reported before anybody reads the verdict. So the whole team leaves or the
    // whole team goes on, and C is not yet written when it leaves.
    team.barrier();
    if (!possible) return;
    if (team.master()) OZR_ROAD("gemm3m.parts");
    way.multiply(g, packed_b, even_cuts(g.n, team.size, team.rank), team);
  });
  return possible;
}

template <class T>
void split_plainly(const GemmArguments<T>& g, int64_t threads) {
  OZR_ROAD("gemm3m.plain_split");
  run_team(threads, [&](Team team) {
    // Tall results are cut by rows, and so are wide ones with many rows: m = 30000 on 4 threads
    // makes 120000, which is over the limit.
    const bool by_rows = g.m > g.n || g.m * team.size > 100000;
    const Range part = last_takes_rest(by_rows ? g.m : g.n, team.size, team.rank);
    if (!part.empty()) run_serial_3m(by_rows ? g.tile(part, {0, g.n}) : g.tile({0, g.m}, part));
  });
}

template <class T>
void gemm3m(ozr_letter transa, ozr_letter transb, ozr_in m, ozr_in n, ozr_in k, const T* alpha, const T* a, ozr_in lda,
            const T* b, ozr_in ldb, const T* beta, T* c, ozr_in ldc) {
  // k = 0 isn't caught here, because C must still be multiplied by beta.
  if (*m < 1 || *n < 1) return;
  const GemmArguments<T> g{transa, transb, *m, *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc};
  if (!gemm_arguments_are_sound(transa, transb, *m, *n, *k, *lda, *ldb, *ldc))
    return run_serial_3m(g);  // the kernel reports them
  if (std::min({g.m, g.n, g.k}) <= 8) return g.run_serially();
  const int64_t threads = ozr_serv_domain_get_max_threads(OZR_DOMAIN_BLAS);
  const int32_t cpu_class = ozr_serv_cpu_detect();
  if ((threads > 16 && cpu_class == cpu::avx2) ||
      (threads > 2 && cpu_class > cpu::avx2))  // the plain multiply is faster there
    return entry::gemm(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
  constexpr double worth_a_team = 100 * 100 * 100;
  if (threads <= 1 || static_cast<double>(g.m) * g.n * g.k < worth_a_team) return run_serial_3m(g);
  if (g.alpha == T(0)) return scale_c(g, threads);
  // The fallback can start afresh with the same beta, since a failed attempt leaves C as it was.
  if (!multiply_in_parts(g, threads)) split_plainly(g, threads);
}

}  // namespace
}  // namespace ozr::blas

#define EXPORT(p, T) OZR_EXPORT(void, ozr_blas_##p##gemm3m, ozr::blas::gemm3m<T>, OZR_GEMM_TYPES(T))
OZR_FOR_COMPLEX(EXPORT)
