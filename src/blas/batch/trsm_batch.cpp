// Many triangular solves in one call: ozr_blas_?trsm_batch.
#include "blas/batch/groups.h"
#include "common/builds.h"
#include "common/road.h"
#include "core/blas/kernels.h"
#include "ozr/blas_batch.h"

namespace ozr::blas {
namespace {

// Solves many triangular systems in one call, where the matrices of a group share sizes, letters
// and alpha. One lambda builds the arguments for a range of right-hand sides of matrix i in group
// g, and the others bind it to a kernel and to a part or the whole of a matrix. What follows picks
// the unit that threads take: whole matrices, or ranges of right-hand sides.
template <class T>
void trsm_batch(ozr_letter side, ozr_letter uplo, ozr_letter transa, ozr_letter diag, ozr_in m_array, ozr_in n_array,
                const T* alpha, const T* const* a, ozr_in lda_array, T* const* b, ozr_in ldb_array, ozr_in group_count,
                ozr_in group_size, int32_t int32_arrays) {
  const auto integers = [&](ozr_in array) { return Integers(array, int32_arrays != 0); };
  const Integers m = integers(m_array), n = integers(n_array), lda = integers(lda_array), ldb = integers(ldb_array);
  const BatchGroups groups{integers(group_count)[0], integers(group_size)};
  const auto left = [&](int64_t g) { return (side[g] & ~32) == 'L'; };
  const auto vectors = [&](int64_t g) { return left(g) ? n[g] : m[g]; };  // right-hand sides
  const auto call = [&](auto solve, int64_t g, int64_t i, Range part) {
    const int64_t rows = left(g) ? m[g] : part.count, columns = left(g) ? part.count : n[g], lda_g = lda[g],
                  ldb_g = ldb[g];
    // A left solve has its right-hand sides in columns, so part.first = 3 with ldb = 100 skips 300
    // elements; a right solve has them in rows and skips 3.
    solve(side + g, uplo + g, transa + g, diag + g, &rows, &columns, alpha + g, a[i], &lda_g,
          b[i] + part.first * (left(g) ? ldb_g : 1), &ldb_g);
  };
  const auto some = [&](int64_t g, int64_t i, Range part) { call([](auto... x) { kernel::trsm(x...); }, g, i, part); };
  const auto whole = [&](int64_t g, int64_t i, Range) { some(g, i, {0, vectors(g)}); };

  if (groups.count == 1 && groups.sizes[0] == 1)
    return call([](auto... x) { entry::trsm(x...); }, 0, 0, {0, vectors(0)});
  // The leading floating-point factor keeps the product from overflowing integers. A real left
  // solve with m = 100 and n = 50 counts 100 * 50 * 100 = 500000.
  const int64_t threads = batch_threads<T>(
      groups, [&](int64_t g) { return (is_complex<T> ? 4.0 : 1.0) * m[g] * n[g] * (left(g) ? m[g] : n[g]); });
  if (threads == 1 || groups.count == 1) return deal_chunks_of_matrices(threads, groups, whole);
  const LineBlocks blocks(groups, vectors);
  if (blocks.count() < threads) return deal_single_matrices(threads, groups, whole);
  OZR_ROAD("batch.vectors");
  // Right-hand sides don't depend on each other, so several threads may solve parts of one B at
  // once.
  deal_ranges(threads, blocks.count(), blocks, groups, vectors, some);
}

}  // namespace

#define EXPORT(p, T) OZR_EXPORT(void, ozr_blas_##p##trsm_batch, trsm_batch<T>, OZR_TRSM_BATCH_TYPES(T))
OZR_FOR_ELEMENTS(EXPORT)

}  // namespace ozr::blas
