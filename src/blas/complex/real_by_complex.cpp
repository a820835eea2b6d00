// ozr_blas_dzgemm and ozr_blas_scgemm: C := alpha*op(A)*op(B) + beta*C with a real A and complex B and C.
#include "blas/engine/region_cost.h"
#include "blas/gemm/stripes.h"
#include "ozr/blas.h"

namespace ozr::blas {
namespace {

// Multiplies a real A by a complex B into a complex C, cutting C among threads when the work is
// worth it. Each thread runs the serial multiply on its own tile, so no two write the same
// element.
template <class R>
void gemm(ozr_letter transa, ozr_letter transb, ozr_in m, ozr_in n, ozr_in k, const std::complex<R>* alpha, const R* a,
          ozr_in lda, const std::complex<R>* b, ozr_in ldb, const std::complex<R>* beta, std::complex<R>* c,
          ozr_in ldc) {
  if (*m < 1 || *n < 1) return;
  const GemmArguments<std::complex<R>, R> g{transa, transb, *m, *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc};
  // A real times a complex number, added to a complex one, takes two multiplications and two
  // additions, hence the 4.
  const int64_t threads = threads_for_operations<R>(4.0 * g.m * g.n * g.k);
  if (threads <= 1 || !gemm_arguments_are_sound(transa, transb, *m, *n, *k, *lda, *ldb, *ldc))
    return g.run_serially();  // the kernel reports wrong arguments
  OZR_ROAD("real_by_complex.team");
  run_team(threads, [&](Team team) {
    // The longer side of C is cut, columns if both are equal; threads beyond its length get
    // nothing.
    const Range part = block_split(std::max(g.m, g.n), team.size, team.rank);
    if (!part.empty()) (g.m > g.n ? g.tile(part, {0, g.n}) : g.tile({0, g.m}, part)).run_serially();
  });
}

}  // namespace
}  // namespace ozr::blas

#define EXPORT(name, R) OZR_EXPORT(void, name, ozr::blas::gemm<R>, OZR_REAL_BY_COMPLEX_TYPES(R, std::complex<R>))
EXPORT(ozr_blas_dzgemm, double)
EXPORT(ozr_blas_scgemm, float)
