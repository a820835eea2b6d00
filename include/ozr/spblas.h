/* Sparse BLAS: products and triangular solves for matrices in the common storage formats.
 *
 * ozr_spblas_ozr_<p><operation> takes 64-bit integers, ozr_spblas_lp64_ozr_<p><operation> 32-bit ones, for the
 * precisions p = s, d, c, z. Every argument goes by address, and nothing is returned.
 *
 *   transa      N the matrix, T its transpose, C its conjugate transpose
 *   matdescra   four letters: type (G general, S symmetric, H Hermitian, A antisymmetric, T triangular, D diagonal),
 *               stored triangle (L, U), diagonal (N stored, U ones), indices (C from 0 and dense matrices by rows,
 *               F from 1 and dense matrices by columns)
 *
 * The simple forms take indices from 1; with cspblas_ before <p>, from 0.
 * In C++, ozr::entry::csrmv(...) picks the entry by its element and index type. */
#ifndef OZR_SPBLAS_H
#define OZR_SPBLAS_H

#include "ozr/args.h"
#include "ozr/types.h"

typedef const char* ozr_letter;

/* clang-format off */

/* A table a format, of K(name, overload name for C++, argument types ...): w is the prefix of the index width, p the
 * precision, T the element and I the index. */

/* A takes four places: val, indx, pntrb, pntre. In the simple forms it takes three: a, ia, ja. */
#define OZR_SPBLAS_COMPRESSED(K, w, p, T, I, format)                                                       \
  /* transa, m, k, alpha, matdescra, A, x, beta, y */                                                      \
  K(w##ozr_##p##format##mv, format##mv, ozr_letter, const I*, const I*, const T*, ozr_letter, const T*,    \
    const I*, const I*, const I*, const T*, const T*, T*)                                                  \
  /* transa, m, n, k, alpha, matdescra, A, b, ldb, beta, c, ldc */                                         \
  K(w##ozr_##p##format##mm, format##mm, ozr_letter, const I*, const I*, const I*, const T*, ozr_letter,    \
    const T*, const I*, const I*, const I*, const T*, const I*, const T*, T*, const I*)                    \
  /* transa, m, alpha, matdescra, A, x, y */                                                               \
  K(w##ozr_##p##format##sv, format##sv, ozr_letter, const I*, const T*, ozr_letter, const T*, const I*,    \
    const I*, const I*, const T*, T*)                                                                      \
  /* transa, m, n, alpha, matdescra, A, b, ldb, c, ldc */                                                  \
  K(w##ozr_##p##format##sm, format##sm, ozr_letter, const I*, const I*, const T*, ozr_letter, const T*,    \
    const I*, const I*, const I*, const T*, const I*, T*, const I*)

/* transa, m, A, x, y;  uplo, m, A, x, y;  uplo, transa, diag, m, A, x, y */
#define OZR_SPBLAS_CSR_SIMPLE(K, w, p, T, I, form)                                                         \
  K(w##ozr_##form##p##csrgemv, form##csrgemv, ozr_letter, const I*, const T*, const I*, const I*,          \
    const T*, T*)                                                                                          \
  K(w##ozr_##form##p##csrsymv, form##csrsymv, ozr_letter, const I*, const T*, const I*, const I*,          \
    const T*, T*)                                                                                          \
  K(w##ozr_##form##p##csrtrsv, form##csrtrsv, ozr_letter, ozr_letter, ozr_letter, const I*, const T*,      \
    const I*, const I*, const T*, T*)

#define OZR_SPBLAS_CSR(K, w, p, T, I)                                                                      \
  OZR_SPBLAS_COMPRESSED(K, w, p, T, I, csr)                                                                \
  OZR_SPBLAS_CSR_SIMPLE(K, w, p, T, I, )                                                                   \
  OZR_SPBLAS_CSR_SIMPLE(K, w, p, T, I, cspblas_)
#define OZR_SPBLAS_CSC(K, w, p, T, I) OZR_SPBLAS_COMPRESSED(K, w, p, T, I, csc)

#define OZR_SPBLAS_FOR_BUILDS(FORMAT, K)                                                                   \
  FORMAT(K, , s, float, int64_t)                                                                           \
  FORMAT(K, , d, double, int64_t)                                                                          \
  FORMAT(K, , c, ozr_complex8, int64_t)                                                                    \
  FORMAT(K, , z, ozr_complex16, int64_t)                                                                   \
  FORMAT(K, lp64_, s, float, int32_t)                                                                      \
  FORMAT(K, lp64_, d, double, int32_t)                                                                     \
  FORMAT(K, lp64_, c, ozr_complex8, int32_t)                                                               \
  FORMAT(K, lp64_, z, ozr_complex16, int32_t)

/* A format a line. */
#define OZR_SPBLAS_ENTRIES(K)                                                                              \
  OZR_SPBLAS_FOR_BUILDS(OZR_SPBLAS_CSR, K)                                                                 \
  OZR_SPBLAS_FOR_BUILDS(OZR_SPBLAS_CSC, K)
/* clang-format on */

#define OZR_DECLARE_ENTRY(name, op, ...) OZR_EXTERN_C OZR_API void ozr_spblas_##name(__VA_ARGS__);
OZR_SPBLAS_ENTRIES(OZR_DECLARE_ENTRY)
#undef OZR_DECLARE_ENTRY

#ifdef __cplusplus
namespace ozr::entry {
#define OZR_OVERLOAD(name, op, ...) \
  inline void op(OZR_PARAMS(__VA_ARGS__)) { ozr_spblas_##name(OZR_NAMES(__VA_ARGS__)); }
OZR_SPBLAS_ENTRIES(OZR_OVERLOAD)
#undef OZR_OVERLOAD
}  // namespace ozr::entry
#endif
#endif
