/* Matrix multiplies with packed operands, and of small integers and bfloat16 numbers.
 *
 * A program that multiplies with the same matrix many times packs it once, into memory of its own, and passes that
 * memory with the letter "P" in place of the transposition:
 *
 *   const int64_t m = 2, n = 1, k = 2;
 *   const double alpha = 1, beta = 0, a[] = {1, 3, 2, 4}, b[] = {1, 1};
 *   double c[2], *packed = ozr_blas_dgemm_alloc("A", &m, &n, &k);
 *   ozr_blas_dgemm_pack("A", "N", &m, &n, &k, &alpha, a, &m, packed);
 *   ozr_blas_dgemm_compute("P", "N", &m, &n, &k, packed, &m, b, &k, &beta, c, &m);  // as often as needed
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

/* C := alpha*(op(A) + ao)*(op(B) + bo) + beta*C + co, with small integers in A and B, 32-bit ones in C. `offsetc` says
 * what co holds: "F" one value, "R" one a column of C, "C" one a row. The bfloat16 product has no offsets.
 * Packed operands know neither alpha nor offsets.
 *
 * No status tells of an overflow. The sum of products over k, with ao and bo, always wraps modulo 2^32. With alpha 1
 * and beta 0 or 1, adding C and co wraps as well. With other factors alpha*sum + beta*C is rounded, halves away from
 * zero, and saturates at the ends of int32_t; co is added after that, and wraps. */
typedef uint16_t ozr_bfloat16; /* the upper half of a float */

#define OZR_DECLARE_INTEGER_GEMM(f, A, B, O)                                                                         \
  OZR_EXTERN_C OZR_API void ozr_blas_gemm_##f(ozr_letter transa, ozr_letter transb, ozr_letter offsetc, ozr_in m,    \
                                              ozr_in n, ozr_in k, const float* alpha, const A* a, ozr_in lda,        \
                                              const O* ao, const B* b, ozr_in ldb, const O* bo, const float* beta,   \
                                              int32_t* c, ozr_in ldc, const int32_t* co);                            \
  OZR_EXTERN_C OZR_API void ozr_blas_gemm_##f##_compute(                                                             \
      ozr_letter transa, ozr_letter transb, ozr_letter offsetc, ozr_in m, ozr_in n, ozr_in k, const float* alpha,    \
      const void* a, ozr_in lda, const O* ao, const void* b, ozr_in ldb, const O* bo, const float* beta, int32_t* c, \
      ozr_in ldc, const int32_t* co);
OZR_DECLARE_INTEGER_GEMM(s8u8s32, int8_t, uint8_t, int8_t)
OZR_DECLARE_INTEGER_GEMM(s16s16s32, int16_t, int16_t, int16_t)
#undef OZR_DECLARE_INTEGER_GEMM

OZR_EXTERN_C OZR_API void ozr_blas_gemm_bf16bf16f32(ozr_letter transa, ozr_letter transb, ozr_in m, ozr_in n, ozr_in k,
                                                    const float* alpha, const ozr_bfloat16* a, ozr_in lda,
                                                    const ozr_bfloat16* b, ozr_in ldb, const float* beta, float* c,
                                                    ozr_in ldc);
OZR_EXTERN_C OZR_API void ozr_blas_gemm_bf16bf16f32_compute(ozr_letter transa, ozr_letter transb, ozr_in m, ozr_in n,
                                                            ozr_in k, const float* alpha, const void* a, ozr_in lda,
                                                            const void* b, ozr_in ldb, const float* beta, float* c,
                                                            ozr_in ldc);

#define OZR_DECLARE_LOW_PRECISION_PACK(f)                                                                              \
  OZR_EXTERN_C OZR_API size_t ozr_blas_gemm_##f##_pack_get_size(ozr_letter which, ozr_in m, ozr_in n, ozr_in k);       \
  OZR_EXTERN_C OZR_API void ozr_blas_gemm_##f##_pack(ozr_letter which, ozr_letter trans, ozr_in m, ozr_in n, ozr_in k, \
                                                     const void* matrix, ozr_in ld, void* packed);
OZR_DECLARE_LOW_PRECISION_PACK(s8u8s32)
OZR_DECLARE_LOW_PRECISION_PACK(s16s16s32)
OZR_DECLARE_LOW_PRECISION_PACK(bf16bf16f32)
#undef OZR_DECLARE_LOW_PRECISION_PACK

/* The bytes that a packed matrix needs, 2 MB and more for the smallest, and memory for one: null when there is none. */
#define OZR_DECLARE_PACKED_MEMORY(p, T)                                                                         \
  OZR_EXTERN_C OZR_API size_t ozr_blas_##p##gemm_pack_get_size(ozr_letter which, ozr_in m, ozr_in n, ozr_in k); \
  OZR_EXTERN_C OZR_API T* ozr_blas_##p##gemm_alloc(ozr_letter which, ozr_in m, ozr_in n, ozr_in k);             \
  OZR_EXTERN_C OZR_API void ozr_blas_##p##gemm_free(T* packed);
OZR_DECLARE_PACKED_MEMORY(s, float)
OZR_DECLARE_PACKED_MEMORY(d, double)
#undef OZR_DECLARE_PACKED_MEMORY

#define OZR_DECLARE_ENTRY(name, op, ret, ...) OZR_EXTERN_C OZR_API ret ozr_blas_##name(__VA_ARGS__);
OZR_GEMM_PACKED(OZR_DECLARE_ENTRY)
#undef OZR_DECLARE_ENTRY

#ifdef __cplusplus
namespace ozr {
namespace entry {
#define OZR_OVERLOAD(name, op, ret, ...) \
  inline ret op(OZR_PARAMS(__VA_ARGS__)) { return ozr_blas_##name(OZR_NAMES(__VA_ARGS__)); }
OZR_GEMM_PACKED(OZR_OVERLOAD)
#undef OZR_OVERLOAD
#define OZR_OVERLOAD_INTEGER(f, A, B, O)                                                                         \
  inline void gemm(ozr_letter transa, ozr_letter transb, ozr_letter offsetc, ozr_in m, ozr_in n, ozr_in k,       \
                   const float* alpha, const A* a, ozr_in lda, const O* ao, const B* b, ozr_in ldb, const O* bo, \
                   const float* beta, int32_t* c, ozr_in ldc, const int32_t* co) {                               \
    ozr_blas_gemm_##f(transa, transb, offsetc, m, n, k, alpha, a, lda, ao, b, ldb, bo, beta, c, ldc, co);        \
  }
OZR_OVERLOAD_INTEGER(s8u8s32, int8_t, uint8_t, int8_t)
OZR_OVERLOAD_INTEGER(s16s16s32, int16_t, int16_t, int16_t)
#undef OZR_OVERLOAD_INTEGER
}  // namespace entry
}  // namespace ozr
#endif
#endif
