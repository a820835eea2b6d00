// ozr_blas_dzgemm and ozr_blas_scgemm: C := alpha*op(A)*op(B) + beta*C with a real A and complex B and C.
#include "blas/gemm/stripes.h"
#include "ozr/blas.h"

namespace ozr::blas {
namespace {

// The gain of a team in a small product: all operations against those of one thread and the cost of the region.
template <class R>
bool worth_a_team(int64_t m, int64_t n, int64_t k, int64_t threads) {
  if (std::max({m, n, k}) > 100 || threads <= 2) return true;
  const auto cost = [&](int64_t rows, int64_t columns) {
    return letter<R> == 'd' ? (rows + 2 * rows * columns + columns) * 2 * k : (rows + 4 * rows * columns + columns) * k;
  };
  const bool by_rows = m > n * threads;
  const int64_t part = 1000 * threads + cost(by_rows ? m / threads : m, by_rows ? n : n / threads);
  return static_cast<double>(cost(m, n)) / part > 1.4;
}

template <class R>
void gemm(ozr_letter transa, ozr_letter transb, ozr_in m, ozr_in n, ozr_in k, const std::complex<R>* alpha, const R* a,
          ozr_in lda, const std::complex<R>* b, ozr_in ldb, const std::complex<R>* beta, std::complex<R>* c, ozr_in ldc) {
  if (*m < 1 || *n < 1) return;
  const GemmArguments<std::complex<R>, R> g{transa, transb, *m, *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc};
  const int64_t threads = ozr_serv_domain_get_max_threads(OZR_DOMAIN_BLAS), longest = std::max({g.m, g.n, g.k});
  if (!gemm_arguments_are_sound(transa, transb, *m, *n, *k, *lda, *ldb, *ldc) || longest <= 16 || threads <= 1 ||
      !worth_a_team<R>(g.m, g.n, g.k, threads))
    return g.run_serially();  // the kernel reports wrong arguments
  OZR_ROAD("real_by_complex.team");
  const bool by_rows = g.m > g.n * (longest <= 100 ? threads : 1);
  run_team(threads, [&](Team team) {
    const Range part = last_takes_rest(by_rows ? g.m : g.n, team.size, team.rank);
    if (!part.empty()) (by_rows ? g.tile(part, {0, g.n}) : g.tile({0, g.m}, part)).run_serially();
  });
}

}  // namespace
}  // namespace ozr::blas

#define EXPORT(name, R)                                                                                              \
  OZR_EXPORT(void, name, ozr::blas::gemm<R>, ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, const std::complex<R>*, \
             const R*, ozr_in, const std::complex<R>*, ozr_in, const std::complex<R>*, std::complex<R>*, ozr_in)
EXPORT(ozr_blas_dzgemm, double)
EXPORT(ozr_blas_scgemm, float)
