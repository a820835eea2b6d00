/* Matrix multiplies with packed operands.
 *
 * A program that multiplies with the same matrix many times packs it once, into memory of its own, and passes that
 * memory with the letter "P" in place of the transposition:
 *
 *   double* packed = ozr_blas_dgemm_alloc("A", &m, &n, &k);
 *   ozr_blas_dgemm_pack("A", "N", &m, &n, &k, &alpha, a, &lda, packed);
 *   ozr_blas_dgemm_compute("P", "N", &m, &n, &k, packed, &lda, b, &ldb, &beta, c, &ldc);   as often as needed
 *   ozr_blas_dgemm_free(packed);
 *
 * C := op(A)*op(B) + beta*C; alpha went into the packed matrix. The sizes must be those it was packed for. */
#ifndef OZR_GEMM_H
#define OZR_GEMM_H

#include "ozr/blas.h"

/* clang-format off */
#define OZR_GEMM_PACKED_(K, p, T)                                                                          \
  /* which ("A" or "B"), trans, m, n, k, alpha, the matrix, its ld, packed */                              \
  K(p##gemm_pack, gemm_pack, void, ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, const T*, const T*,     \
    ozr_in, T*)                                                                                            \
  /* transa, transb, m, n, k, a, lda, b, ldb, beta, c, ldc */                                              \
  K(p##gemm_compute, gemm_compute, void, ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, const T*, ozr_in, \
    const T*, ozr_in, const T*, T*, ozr_in)
#define OZR_GEMM_PACKED(K) OZR_GEMM_PACKED_(K, s, float) OZR_GEMM_PACKED_(K, d, double)
/* clang-format on */

/* The bytes that a packed matrix needs, and memory for one: null when there is none. */
#define OZR_DECLARE_PACKED_MEMORY(p, T)                                                                   \
  OZR_EXTERN_C OZR_API size_t ozr_blas_##p##gemm_pack_get_size(ozr_letter which, ozr_in m, ozr_in n, ozr_in k); \
  OZR_EXTERN_C OZR_API T* ozr_blas_##p##gemm_alloc(ozr_letter which, ozr_in m, ozr_in n, ozr_in k);       \
  OZR_EXTERN_C OZR_API void ozr_blas_##p##gemm_free(T* packed);
OZR_DECLARE_PACKED_MEMORY(s, float)
OZR_DECLARE_PACKED_MEMORY(d, double)
#undef OZR_DECLARE_PACKED_MEMORY

#define OZR_DECLARE_ENTRY(name, op, ret, ...) OZR_EXTERN_C OZR_API ret ozr_blas_##name(__VA_ARGS__);
OZR_GEMM_PACKED(OZR_DECLARE_ENTRY)
#undef OZR_DECLARE_ENTRY

#ifdef __cplusplus
namespace ozr::entry {
#define OZR_OVERLOAD(name, op, ret, ...) \
  inline ret op(OZR_PARAMS(__VA_ARGS__)) { return ozr_blas_##name(OZR_NAMES(__VA_ARGS__)); }
OZR_GEMM_PACKED(OZR_OVERLOAD)
#undef OZR_OVERLOAD
}  // namespace ozr::entry
#endif
#endif
