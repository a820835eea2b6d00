// The serial complex multiply by three real products.
#include "core/blas/engine/engine.h"
#include "core/blas/interface1/three_products.h"
#include "core/common/rejected.h"

namespace ozr::core {
namespace {

using namespace ozr::blas;

// Checks the arguments, then multiplies slab by slab of C's columns with ThreeProducts, or falls
// back to the ordinary serial multiply. Every fallback is taken before C is written, so beta is
// applied once.
template <class T>
void gemm3m(ozr_letter transa, ozr_letter transb, ozr_in m, ozr_in n, ozr_in k, const T* alpha, const T* a, ozr_in lda,
            const T* b, ozr_in ldb, const T* beta, T* c, ozr_in ldc) {
  if (rejected<T>("GEMM3M", -wrong_gemm_argument(transa, transb, *m, *n, *k, *lda, *ldb, *ldc))) return;
  const GemmArguments<T> g{transa, transb, *m, *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc};
  // The additions pay from about 100 on.
  if (std::min({g.m, g.n, g.k}) < 100 || g.alpha == T(0)) return g.run_serially();
  // These bound the arrays of sums. With n = 1000, the slabs have 768 and 232 columns.
  const int64_t rows = std::min<int64_t>(g.m, 384), columns = std::min<int64_t>(g.n, 768);
  const ThreeProducts<T> way(rows, columns, g.k, columns);
  const auto packed_b = way.new_packed_b();
  if (!way.possible() || packed_b.memory.missing(way.name)) return g.run_serially();
  for (int64_t j = 0; j < g.n; j += columns) {
    const Range slab{j, std::min(columns, g.n - j)};
    // The tile already starts at the slab, so the column range counts from 0. A default Team
    // stands for this thread alone.
    way.multiply(g.tile({0, g.m}, slab), packed_b, {0, slab.count}, Team{});
  }
}

}  // namespace
}  // namespace ozr::core

#define EXPORT(p, T) OZR_EXPORT(void, ozr_blas_x##p##gemm3m, ozr::core::gemm3m<T>, OZR_GEMM_TYPES(T))
OZR_FOR_COMPLEX(EXPORT)
