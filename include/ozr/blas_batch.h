/* BLAS for small problems: batches in one call, batches in compact storage, and entries that don't thread. Also the
 * multiply with a packed triangle.
 *
 *   const int64_t n = 2, apart = 4, count = 1000;
 *   const double one = 1, zero = 0;
 *   static double a[4000], b[4000], c[4000];  // each a thousand matrices of order 2
 *   ozr_blas_dgemm_batch_strided("N", "N", &n, &n, &n, &one, a, &n, &apart, b, &n, &apart, &zero, c, &n, &apart,
 *                                &count);
 *
 * In C++, ozr::entry::gemm_batch(...) picks the entry of the right precision. */
#ifndef OZR_BLAS_BATCH_H
#define OZR_BLAS_BATCH_H

#include "ozr/blas.h"

/* A small product whose sizes and factors are given once. create writes the kernel, or null, and returns 0, 1 without
 * memory, 2 for a wrong argument; an operand "O" is taken as it is, as with "N". get_ptr gives the function that runs
 * the kernel: multiply(kernel, a, b, c). destroy accepts null. */
typedef struct ozr_jit_kernel ozr_jit_kernel;
#define OZR_JIT_MULTIPLY(p, T) \
  typedef void (*ozr_jit_##p##gemm)(const ozr_jit_kernel* kernel, const T* a, const T* b, T* c);
OZR_JIT_MULTIPLY(s, float)
OZR_JIT_MULTIPLY(d, double)
OZR_JIT_MULTIPLY(c, ozr_complex8)
OZR_JIT_MULTIPLY(z, ozr_complex16)
#undef OZR_JIT_MULTIPLY

/* clang-format off */
/* Groups share everything but the matrices: each argument is an array, with an entry for every group, or the address of
 * every matrix, group after group. Then follow the count and the sizes of the groups. The last argument goes by value:
 * nonzero when all integers are 32 bits wide. */
#define OZR_GEMM_BATCH_TYPES(T)                                                                            \
  ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, const T*, const T* const*, ozr_in, const T* const*,      \
    ozr_in, const T*, T* const*, ozr_in, ozr_in, ozr_in, int32_t
#define OZR_TRSM_BATCH_TYPES(T)                                                                            \
  ozr_letter, ozr_letter, ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, const T* const*, ozr_in,       \
    T* const*, ozr_in, ozr_in, ozr_in, int32_t
/* Matrices at equal distances, in elements, which follow each leading dimension; last the number of products. */
#define OZR_GEMM_STRIDED_TYPES(T)                                                                          \
  ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, const T*, const T*, ozr_in, ozr_in, const T*, ozr_in,    \
    ozr_in, const T*, T*, ozr_in, ozr_in, ozr_in

/* Compact storage: format 181, 182 or 183 for registers of 128, 256 or 512 bits. A pack holds the first element of as
 * many matrices as fill one, then the second ..., of complex elements first the real parts. Options are the codes of the
 * C interface to the BLAS: by rows 101, by columns 102; not transposed 111, transposed 112, conjugated too 113; upper
 * 121, lower 122; stored diagonal 131, ones 132; left 141, right 142. R: real type, F: type of a factor.
 * layout, transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc, format, matrices */
#define OZR_GEMM_COMPACT_TYPES(R, F)                                                                       \
  int32_t, int32_t, int32_t, int64_t, int64_t, int64_t, F, const R*, int64_t, const R*, int64_t, F, R*,    \
    int64_t, int32_t, int64_t
/* layout, side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb, format, matrices */
#define OZR_TRSM_COMPACT_TYPES(R, F)                                                                       \
  int32_t, int32_t, int32_t, int32_t, int32_t, int64_t, int64_t, F, const R*, int64_t, R*, int64_t,        \
    int32_t, int64_t
/* layout, rows, columns, addresses of the matrices, their leading dimension, compact array, its leading dimension,
 * format, matrices */
#define OZR_GEPACK_COMPACT_TYPES(T, R)                                                                     \
  int32_t, int64_t, int64_t, const T* const*, int64_t, R*, int64_t, int32_t, int64_t
#define OZR_GEUNPACK_COMPACT_TYPES(T, R)                                                                   \
  int32_t, int64_t, int64_t, T* const*, int64_t, const R*, int64_t, int32_t, int64_t

#define OZR_BLAS_BATCHES_(K, p, T, R, F)                                                                   \
  K(p##gemm_batch, gemm_batch, void, OZR_GEMM_BATCH_TYPES(T))                                              \
  K(p##gemm_batch_strided, gemm_batch_strided, void, OZR_GEMM_STRIDED_TYPES(T))                            \
  K(p##trsm_batch, trsm_batch, void, OZR_TRSM_BATCH_TYPES(T))                                              \
  K(p##gemm_compact, p##gemm_compact, void, OZR_GEMM_COMPACT_TYPES(R, F))                                  \
  K(p##trsm_compact, p##trsm_compact, void, OZR_TRSM_COMPACT_TYPES(R, F))                                  \
  K(p##gepack_compact, p##gepack_compact, void, OZR_GEPACK_COMPACT_TYPES(T, R))                            \
  K(p##geunpack_compact, p##geunpack_compact, void, OZR_GEUNPACK_COMPACT_TYPES(T, R))                      \
  /* Never threaded. */                                                                                    \
  K(p##gemm_direct, gemm_direct, void, OZR_GEMM_TYPES(T))                                                  \
  K(p##syrk_direct, syrk_direct, void, ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, const T*, ozr_in, \
    const T*, T*, ozr_in)                                                                                  \
  K(p##trsm_direct, trsm_direct, void, ozr_letter, ozr_letter, ozr_letter, ozr_letter, ozr_in, ozr_in,     \
    const T*, const T*, ozr_in, T*, ozr_in)                                                                \
  /* A kernel for small products, or the threaded multiply for others. */                                  \
  K(ozr_##p##gemm_direct_jit, gemm_direct_jit, void, OZR_GEMM_TYPES(T))                                    \
  /* kernel, transa, transb, m, n, k, alpha, lda, ldb, beta, ldc */                                        \
  K(ozr_jit_create_##p##gemm, jit_create_gemm, int32_t, ozr_jit_kernel**, ozr_letter, ozr_letter, ozr_in,  \
    ozr_in, ozr_in, const T*, ozr_in, ozr_in, const T*, ozr_in)                                            \
  K(ozr_jit_get_##p##gemm_ptr, jit_get_##p##gemm_ptr, ozr_jit_##p##gemm, const ozr_jit_kernel*)
#define OZR_BLAS_BATCHES_3M_(K, p, T)                                                                      \
  K(p##gemm3m_batch, gemm3m_batch, void, OZR_GEMM_BATCH_TYPES(T))                                          \
  K(p##gemm3m_direct, gemm3m_direct, void, OZR_GEMM_TYPES(T))
/* side, uplo, transa, diag, m, n, alpha, ap, b, ldb: the columns of the triangle lie one after the other */
#define OZR_PTRMM_TYPES(T)                                                                                 \
  ozr_letter, ozr_letter, ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, const T*, T*, ozr_in
#define OZR_BLAS_SMALL(K)                                                                                  \
  OZR_BLAS_BATCHES_(K, s, float, float, float)                                                             \
  OZR_BLAS_BATCHES_(K, d, double, double, double)                                                          \
  OZR_BLAS_BATCHES_(K, c, ozr_complex8, float, const ozr_complex8*)                                        \
  OZR_BLAS_BATCHES_(K, z, ozr_complex16, double, const ozr_complex16*)                                     \
  OZR_BLAS_BATCHES_3M_(K, c, ozr_complex8) OZR_BLAS_BATCHES_3M_(K, z, ozr_complex16)                       \
  K(sptrmm, ptrmm, void, OZR_PTRMM_TYPES(float)) K(dptrmm, ptrmm, void, OZR_PTRMM_TYPES(double))
/* clang-format on */

#define OZR_DECLARE_ENTRY(name, op, ret, ...) OZR_EXTERN_C OZR_API ret ozr_blas_##name(__VA_ARGS__);
OZR_BLAS_SMALL(OZR_DECLARE_ENTRY)
#undef OZR_DECLARE_ENTRY

OZR_EXTERN_C OZR_API int32_t ozr_blas_ozr_jit_destroy(ozr_jit_kernel* kernel);

/* The format for this processor. */
OZR_EXTERN_C OZR_API int32_t ozr_blas_get_format_compact(void);

#ifdef __cplusplus
namespace ozr {
namespace entry {
#define OZR_OVERLOAD(name, op, ret, ...) \
  inline ret op(OZR_PARAMS(__VA_ARGS__)) { return ozr_blas_##name(OZR_NAMES(__VA_ARGS__)); }
OZR_BLAS_SMALL(OZR_OVERLOAD)
#undef OZR_OVERLOAD
}  // namespace entry
}  // namespace ozr
#endif
#endif
