// ozr_blas_sgemm_pack, ozr_blas_sgemm_compute and the same in double precision.
#include "blas/packed/compute.h"
#include "ozr/gemm.h"

namespace ozr::blas::packed {
namespace {

// The F of Packing, pack_plain and pack_blocked for real elements; its grid rules go to
// choose_grid.
template <class T>
struct Real : SameElements<T> {
  static constexpr GridRules grid_rules{256, false};
};

// Few rows or columns, and depths that can't feed all threads, are no worse off without strips.
template <class T>
bool nocopy_checker_avx2(const Packing<Real<T>>& x, int64_t threads) {
  // 8192 bytes: 2048 floats or 1024 doubles.
  constexpr int64_t short_side = 8192 / sizeof(T);
  // Fewer than 8 lines on one side count as narrow, but 2 and 4 don't if the other operand is the
  // packed one. The other side or k must also be short.
  const auto narrow = [&](int64_t few, int64_t other, bool packs_few) {
    return few < 8 && (packs_few || (few != 2 && few != 4)) && (other <= short_side || x.k <= short_side);
  };
  constexpr int64_t soon_packed = 48;  // lines, beside the other operand's, which each product would have to pack
  if (x.m == 1 || x.n == 1) return true;
  // Packing A with m = 40, n = 300, k = 4000 on 4 threads ends here with true, though the depth
  // test below, 4000 >= 1512, would say false.
  if (x.lines() <= soon_packed && x.lines() < (x.is_a ? x.n : x.m)) return true;
  if (threads == 1 && (narrow(x.m, x.n, x.is_a) || narrow(x.n, x.m, !x.is_a))) return true;
  if (x.m <= 378 && x.n <= 378 && x.k >= 378 * threads) return false;
  if (x.m >= 96 * threads && x.k >= 96 * threads) return false;
  return (x.m <= 128 && x.n <= 128) || x.n <= threads || x.k <= threads;
}

template <class T>
void gemm_pack(ozr_letter which, ozr_letter trans, ozr_in m, ozr_in n, ozr_in k, const T* alpha, const T* matrix,
               ozr_in ld, T* packed) {
  // Any other letter returns with the buffer untouched.
  if (!is(which, 'A') && !is(which, 'B')) return;
  const auto x = Packing<Real<T>>::from(which, trans, *m, *n, *k, *alpha, matrix, *ld, packed);
  const gemm_thread_opts opts = thread_options();
  const bool empty = x.m < 1 || x.n < 1 || x.k < 1, asks = opts.cpu_class == cpu::avx2 || opts.cpu_class == cpu::avx512;
  // Empty sizes are tested first, which keeps them from pack_blocked; the checker is asked on AVX2
  // and AVX-512 processors alone.
  if (empty || ozr_blas_get_kernel_api_version() != 2 || (asks && nocopy_checker_avx2(x, opts.domain_threads)))
    return pack_plain(x);
  pack_blocked(x, opts);
}

template <class T>
void gemm_compute(ozr_letter transa, ozr_letter transb, ozr_in m, ozr_in n, ozr_in k, const T* a, ozr_in lda,
                  const T* b, ozr_in ldb, const T* beta, T* c, ozr_in ldc) {
  // Alpha was given to gemm_pack and there is none here, so the product is formed with 1.
  const T one = 1;
  Scaled<T> result{*beta};
  // The callback runs an ordinary gemm on the operands that compute hands it, with the caller's
  // beta and C.
  compute<Real<T>>({transa, a, *lda}, {transb, b, *ldb}, *k, one, result, {c, *m, *n, *ldc},
                   [&](const Operand& x, const Operand& y) {
                     entry::gemm(x.letter, y.letter, m, n, k, &one, static_cast<const T*>(x.data), &x.ld,
                                 static_cast<const T*>(y.data), &y.ld, beta, c, ldc);
                   });
}

}  // namespace
}  // namespace ozr::blas::packed

#define EXPORT(p, T)                                                                                                 \
  OZR_EXPORT(void, ozr_blas_##p##gemm_pack, ozr::blas::packed::gemm_pack<T>, ozr_letter, ozr_letter, ozr_in, ozr_in, \
             ozr_in, const T*, const T*, ozr_in, T*)                                                                 \
  OZR_EXPORT(void, ozr_blas_##p##gemm_compute, ozr::blas::packed::gemm_compute<T>, ozr_letter, ozr_letter, ozr_in,   \
             ozr_in, ozr_in, const T*, ozr_in, const T*, ozr_in, const T*, T*, ozr_in)
OZR_FOR_REAL(EXPORT)
