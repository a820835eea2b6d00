/* BLAS entries ozr_blas_<p><operation>, for p = s, d, c, z.
 *
 *   const int64_t n = 2;
 *   const double one = 1, zero = 0, a[] = {1, 3, 2, 4}, b[] = {5, 7, 6, 8};  // 1 2 / 3 4 and 5 6 / 7 8
 *   double c[4];
 *   ozr_blas_dgemm("N", "N", &n, &n, &n, &one, a, &n, b, &n, &zero, c, &n);
 *
 * Matrices lie by columns. Every argument goes by address, integers are 64 bits wide, of an option only the first
 * letter is read. A wrong argument is reported on standard error, and the call does nothing. Sizes below 1 do
 * nothing either, mostly without a report.
 * The tables below give each operation once: name, overload name for C++, result, argument types. The same
 * tables declare and define the serial kernels ozr_blas_x<p><operation> of the core library.
 * In C++, ozr::entry::axpy(...) picks the entry of the right precision. */
#ifndef OZR_BLAS_H
#define OZR_BLAS_H

#include "ozr/args.h"
#include "ozr/types.h"

typedef const int64_t* ozr_in;
typedef const char* ozr_letter;

/* clang-format off */

/* All four precisions: p letter, T element, r letter and R type of its real part. */
#define OZR_BLAS_COMMON(K, p, T, r, R)                                                                     \
  /* n, alpha, x, incx, beta, y, incy */                                                                   \
  K(p##axpby, axpby, void, ozr_in, const T*, const T*, ozr_in, const T*, T*, ozr_in)                       \
  K(p##axpy, axpy, void, ozr_in, const T*, const T*, ozr_in, T*, ozr_in)                                   \
  K(p##copy, copy, void, ozr_in, const T*, ozr_in, T*, ozr_in)                                             \
  K(p##swap, swap, void, ozr_in, T*, ozr_in, T*, ozr_in)                                                   \
  K(p##scal, scal, void, ozr_in, const T*, T*, ozr_in)                                                     \
  /* n, x, incx: counted from 1; the first NaN, if there is one */                                         \
  K(i##p##amax, iamax, int64_t, ozr_in, const T*, ozr_in)                                                  \
  K(i##p##amin, iamin, int64_t, ozr_in, const T*, ozr_in)                                                  \
  K(p##rotg, rotg, void, T*, T*, R*, T*)                                                                   \
  /* trans, m, n, kl, ku, alpha, a, lda, x, incx, beta, y, incy */                                         \
  K(p##gbmv, gbmv, void, ozr_letter, ozr_in, ozr_in, ozr_in, ozr_in, const T*, const T*, ozr_in,           \
    const T*, ozr_in, const T*, T*, ozr_in)                                                                \
  /* uplo, trans, diag, n, [k,] a, [lda,] x, incx */                                                       \
  K(p##trsv, trsv, void, ozr_letter, ozr_letter, ozr_letter, ozr_in, const T*, ozr_in, T*, ozr_in)         \
  K(p##tbmv, tbmv, void, ozr_letter, ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, ozr_in, T*, ozr_in) \
  K(p##tbsv, tbsv, void, ozr_letter, ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, ozr_in, T*, ozr_in) \
  K(p##tpmv, tpmv, void, ozr_letter, ozr_letter, ozr_letter, ozr_in, const T*, T*, ozr_in)                 \
  K(p##tpsv, tpsv, void, ozr_letter, ozr_letter, ozr_letter, ozr_in, const T*, T*, ozr_in)                 \
  /* uplo, n, alpha, a, lda, x, incx, beta, y, incy */                                                     \
  K(p##symv, symv, void, ozr_letter, ozr_in, const T*, const T*, ozr_in, const T*, ozr_in, const T*, T*,   \
    ozr_in)                                                                                                \
  K(p##spmv, spmv, void, ozr_letter, ozr_in, const T*, const T*, const T*, ozr_in, const T*, T*, ozr_in)   \
  /* uplo, n, alpha, x, incx, a, [lda] */                                                                  \
  K(p##syr, syr, void, ozr_letter, ozr_in, const T*, const T*, ozr_in, T*, ozr_in)                         \
  K(p##spr, spr, void, ozr_letter, ozr_in, const T*, const T*, ozr_in, T*)                                 \
  /* side, uplo, m, n, alpha, a, lda, b, ldb, beta, c, ldc */                                              \
  K(p##symm, symm, void, ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, const T*, ozr_in, const T*,     \
    ozr_in, const T*, T*, ozr_in)                                                                          \
  /* uplo, trans, n, k, alpha, a, lda, [b, ldb,] beta, c, ldc */                                           \
  K(p##syrk, syrk, void, ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, const T*, ozr_in, const T*, T*, \
    ozr_in)                                                                                                \
  K(p##syr2k, syr2k, void, ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, const T*, ozr_in, const T*,   \
    ozr_in, const T*, T*, ozr_in)                                                                          \
  /* side, uplo, transa, diag, m, n, alpha, a, lda, b, ldb. Alpha 0 clears B for any letters and lda */    \
  K(p##trmm, trmm, void, ozr_letter, ozr_letter, ozr_letter, ozr_letter, ozr_in, ozr_in, const T*,         \
    const T*, ozr_in, T*, ozr_in)                                                                          \
  K(p##trsm, trsm, void, ozr_letter, ozr_letter, ozr_letter, ozr_letter, ozr_in, ozr_in, const T*,         \
    const T*, ozr_in, T*, ozr_in)

#define OZR_BLAS_REAL(K, p, T)                                                                             \
  K(p##dot, dot, T, ozr_in, const T*, ozr_in, const T*, ozr_in)                                            \
  K(p##asum, asum, T, ozr_in, const T*, ozr_in)                                                            \
  /* n, x, incx, y, incy, c, s */                                                                          \
  K(p##rot, rot, void, ozr_in, T*, ozr_in, T*, ozr_in, const T*, const T*)                                 \
  K(p##rotm, rotm, void, ozr_in, T*, ozr_in, T*, ozr_in, const T*)                                         \
  K(p##rotmg, rotmg, void, T*, T*, T*, const T*, T*)                                                       \
  K(p##sbmv, sbmv, void, ozr_letter, ozr_in, ozr_in, const T*, const T*, ozr_in, const T*, ozr_in,         \
    const T*, T*, ozr_in)                                                                                  \
  K(p##syr2, syr2, void, ozr_letter, ozr_in, const T*, const T*, ozr_in, const T*, ozr_in, T*, ozr_in)     \
  K(p##spr2, spr2, void, ozr_letter, ozr_in, const T*, const T*, ozr_in, const T*, ozr_in, T*)

#define OZR_BLAS_COMPLEX(K, p, T, r, R)                                                                    \
  K(r##p##asum, asum, R, ozr_in, const T*, ozr_in)                                                         \
  K(p##r##scal, scal, void, ozr_in, const R*, T*, ozr_in)                                                  \
  /* rot: real c and s; the second form has a complex s */                                                 \
  K(p##r##rot, rot, void, ozr_in, T*, ozr_in, T*, ozr_in, const R*, const R*)                              \
  K(p##rot, rot, void, ozr_in, T*, ozr_in, T*, ozr_in, const R*, const T*)                                 \
  K(p##hemv, hemv, void, ozr_letter, ozr_in, const T*, const T*, ozr_in, const T*, ozr_in, const T*, T*,   \
    ozr_in)                                                                                                \
  K(p##hbmv, hbmv, void, ozr_letter, ozr_in, ozr_in, const T*, const T*, ozr_in, const T*, ozr_in,         \
    const T*, T*, ozr_in)                                                                                  \
  K(p##hpmv, hpmv, void, ozr_letter, ozr_in, const T*, const T*, const T*, ozr_in, const T*, T*, ozr_in)   \
  K(p##her, her, void, ozr_letter, ozr_in, const R*, const T*, ozr_in, T*, ozr_in)                         \
  K(p##hpr, hpr, void, ozr_letter, ozr_in, const R*, const T*, ozr_in, T*)                                 \
  K(p##her2, her2, void, ozr_letter, ozr_in, const T*, const T*, ozr_in, const T*, ozr_in, T*, ozr_in)     \
  K(p##hpr2, hpr2, void, ozr_letter, ozr_in, const T*, const T*, ozr_in, const T*, ozr_in, T*)             \
  K(p##gemm3m, gemm3m, void, ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, const T*, const T*, ozr_in,   \
    const T*, ozr_in, const T*, T*, ozr_in)                                                                \
  K(p##hemm, hemm, void, ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, const T*, ozr_in, const T*,     \
    ozr_in, const T*, T*, ozr_in)                                                                          \
  /* alpha and beta of herk, and beta of her2k, are real */                                                \
  K(p##herk, herk, void, ozr_letter, ozr_letter, ozr_in, ozr_in, const R*, const T*, ozr_in, const R*, T*, \
    ozr_in)                                                                                                \
  K(p##her2k, her2k, void, ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, const T*, ozr_in, const T*,   \
    ozr_in, const R*, T*, ozr_in)

/* Double-precision accumulation of single-precision dot products. */
#define OZR_BLAS_MIXED(K)                                                                                  \
  K(sdsdot, sdsdot, float, ozr_in, const float*, const float*, ozr_in, const float*, ozr_in)               \
  K(dsdot, dsdot, double, ozr_in, const float*, ozr_in, const float*, ozr_in)

#define OZR_BLAS_PUBLISHED(K)                                                                              \
  OZR_BLAS_COMMON(K, s, float, s, float)                                                                   \
  OZR_BLAS_COMMON(K, d, double, d, double)                                                                 \
  OZR_BLAS_COMMON(K, c, ozr_complex8, s, float)                                                            \
  OZR_BLAS_COMMON(K, z, ozr_complex16, d, double)                                                          \
  OZR_BLAS_REAL(K, s, float)                                                                               \
  OZR_BLAS_REAL(K, d, double)                                                                              \
  OZR_BLAS_COMPLEX(K, c, ozr_complex8, s, float)                                                           \
  OZR_BLAS_COMPLEX(K, z, ozr_complex16, d, double)                                                         \
  OZR_BLAS_MIXED(K)

/* transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc */
#define OZR_GEMM_TYPES(T)                                                                                  \
  ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, const T*, const T*, ozr_in, const T*, ozr_in, const T*, T*, ozr_in
#define OZR_BLAS_GEMM_(K, p, T) K(p##gemm, gemm, void, OZR_GEMM_TYPES(T))
#define OZR_BLAS_GEMM(K)                                                                                   \
  OZR_BLAS_GEMM_(K, s, float) OZR_BLAS_GEMM_(K, d, double)                                                 \
  OZR_BLAS_GEMM_(K, c, ozr_complex8) OZR_BLAS_GEMM_(K, z, ozr_complex16)

/* The same with a real A */
#define OZR_REAL_BY_COMPLEX_TYPES(R, T)                                                                    \
  ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, const T*, const R*, ozr_in, const T*, ozr_in, const T*, T*, ozr_in
#define OZR_BLAS_REAL_BY_COMPLEX_(K, name, R, T) K(name, gemm, void, OZR_REAL_BY_COMPLEX_TYPES(R, T))
#define OZR_BLAS_REAL_BY_COMPLEX(K)                                                                        \
  OZR_BLAS_REAL_BY_COMPLEX_(K, scgemm, float, ozr_complex8) OZR_BLAS_REAL_BY_COMPLEX_(K, dzgemm, double, ozr_complex16)

/* One triangle of a general product: uplo, transa, transb, n, k, alpha, a, lda, b, ldb, beta, c, ldc */
#define OZR_GEMMT_TYPES(T)                                                                                 \
  ozr_letter, ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, const T*, ozr_in, const T*, ozr_in, const T*, T*, ozr_in
#define OZR_BLAS_GEMMT_(K, p, T) K(p##gemmt, gemmt, void, OZR_GEMMT_TYPES(T))
#define OZR_BLAS_GEMMT(K)                                                                                  \
  OZR_BLAS_GEMMT_(K, s, float) OZR_BLAS_GEMMT_(K, d, double)                                               \
  OZR_BLAS_GEMMT_(K, c, ozr_complex8) OZR_BLAS_GEMMT_(K, z, ozr_complex16)

/* Products with a vector: trans, m, n, alpha, a, lda, x, incx, beta, y, incy
 * Triangular ones: uplo, trans, diag, n, a, lda, x, incx
 * Rank-1 updates: m, n, alpha, x, incx, y, incy, a, lda */
#define OZR_BLAS_GEMV_(K, p, T)                                                                            \
  K(p##gemv, gemv, void, ozr_letter, ozr_in, ozr_in, const T*, const T*, ozr_in, const T*, ozr_in,         \
    const T*, T*, ozr_in)                                                                                  \
  K(p##trmv, trmv, void, ozr_letter, ozr_letter, ozr_letter, ozr_in, const T*, ozr_in, T*, ozr_in)
#define OZR_BLAS_GER_(K, name, op, T)                                                                      \
  K(name, op, void, ozr_in, ozr_in, const T*, const T*, ozr_in, const T*, ozr_in, T*, ozr_in)
#define OZR_BLAS_MATRIX_VECTOR(K)                                                                          \
  OZR_BLAS_GEMV_(K, s, float) OZR_BLAS_GEMV_(K, d, double)                                                 \
  OZR_BLAS_GEMV_(K, c, ozr_complex8) OZR_BLAS_GEMV_(K, z, ozr_complex16)                                   \
  OZR_BLAS_GER_(K, sger, ger, float) OZR_BLAS_GER_(K, dger, ger, double)                                   \
  OZR_BLAS_GER_(K, cgeru, geru, ozr_complex8) OZR_BLAS_GER_(K, zgeru, geru, ozr_complex16)                 \
  OZR_BLAS_GER_(K, cgerc, gerc, ozr_complex8) OZR_BLAS_GER_(K, zgerc, gerc, ozr_complex16)

/* Euclidean norms: n, x, incx */
#define OZR_BLAS_NORMS(K)                                                                                  \
  K(snrm2, nrm2, float, ozr_in, const float*, ozr_in) K(dnrm2, nrm2, double, ozr_in, const double*, ozr_in) \
  K(scnrm2, nrm2, float, ozr_in, const ozr_complex8*, ozr_in)                                              \
  K(dznrm2, nrm2, double, ozr_in, const ozr_complex16*, ozr_in)

/* Complex dot products store their result: result, n, x, incx, y, incy */
#define OZR_BLAS_DOTS_(K, p, T)                                                                            \
  K(p##dotc, dotc, void, T*, ozr_in, const T*, ozr_in, const T*, ozr_in)                                   \
  K(p##dotu, dotu, void, T*, ozr_in, const T*, ozr_in, const T*, ozr_in)
#define OZR_BLAS_DOTS(K) OZR_BLAS_DOTS_(K, c, ozr_complex8) OZR_BLAS_DOTS_(K, z, ozr_complex16)

/* A product with a depth of one, alpha*op(x)*op(y) + beta*C: transa, transb, m, n, alpha, x, incx, y, incy, beta, c, ldc */
#define OZR_BLAS_GEMMGER_(K, p, T)                                                                         \
  K(p##gemmger, gemmger, void, ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, const T*, ozr_in,         \
    const T*, ozr_in, const T*, T*, ozr_in)
#define OZR_BLAS_GEMMGER(K)                                                                                \
  OZR_BLAS_GEMMGER_(K, s, float) OZR_BLAS_GEMMGER_(K, d, double)                                           \
  OZR_BLAS_GEMMGER_(K, c, ozr_complex8) OZR_BLAS_GEMMGER_(K, z, ozr_complex16)

#define OZR_BLAS_ENTRIES(K) \
  OZR_BLAS_PUBLISHED(K) OZR_BLAS_GEMM(K) OZR_BLAS_REAL_BY_COMPLEX(K) OZR_BLAS_GEMMT(K) OZR_BLAS_DOTS(K) OZR_BLAS_GEMMGER(K) \
  OZR_BLAS_NORMS(K) OZR_BLAS_MATRIX_VECTOR(K)

/* Many axpy in one call. Groups: arrays of n, alpha, x, incx, y, incy, then the count and the sizes of the groups;
 * the problems of a group share n, alpha and the increments. The last argument goes by value: nonzero when all
 * integers are 32 bits wide. Strided: n, alpha, x, incx, stridex, y, incy, stridey, number of problems. */
#define OZR_BLAS_AXPY_BATCHES(K, p, T)                                                                     \
  K(p##axpy_batch, axpy_batch, void, ozr_in, const T*, const T* const*, ozr_in, T* const*, ozr_in, ozr_in, \
    ozr_in, int32_t)                                                                                       \
  K(p##axpy_batch_strided, axpy_batch_strided, void, ozr_in, const T*, const T*, ozr_in, ozr_in, T*,       \
    ozr_in, ozr_in, ozr_in)                                                                                \
  /* never threaded */                                                                                     \
  K(p##axpy_direct, axpy_direct, void, ozr_in, const T*, const T*, ozr_in, T*, ozr_in)
#define OZR_BLAS_DOT_DIRECT(K, p, T) K(p##dot_direct, dot_direct, T, ozr_in, const T*, ozr_in, const T*, ozr_in)
#define OZR_BLAS_VECTOR_BATCHES(K)                                                                         \
  OZR_BLAS_AXPY_BATCHES(K, s, float) OZR_BLAS_AXPY_BATCHES(K, d, double)                                   \
  OZR_BLAS_AXPY_BATCHES(K, c, ozr_complex8) OZR_BLAS_AXPY_BATCHES(K, z, ozr_complex16)                     \
  OZR_BLAS_DOT_DIRECT(K, s, float) OZR_BLAS_DOT_DIRECT(K, d, double)
/* clang-format on */

#define OZR_DECLARE_ENTRY(name, op, ret, ...) OZR_EXTERN_C OZR_API ret ozr_blas_##name(__VA_ARGS__);
OZR_BLAS_ENTRIES(OZR_DECLARE_ENTRY)
OZR_BLAS_VECTOR_BATCHES(OZR_DECLARE_ENTRY)
#undef OZR_DECLARE_ENTRY

#ifdef __cplusplus
namespace ozr {
namespace entry {
#define OZR_OVERLOAD(name, op, ret, ...) \
  inline ret op(OZR_PARAMS(__VA_ARGS__)) { return ozr_blas_##name(OZR_NAMES(__VA_ARGS__)); }
OZR_BLAS_ENTRIES(OZR_OVERLOAD)
OZR_BLAS_VECTOR_BATCHES(OZR_OVERLOAD)
#undef OZR_OVERLOAD
}  // namespace entry
}  // namespace ozr
#endif
#endif
