/* Sparse BLAS: products and triangular solves for matrices in the common storage formats.
 *
 * ozr_spblas_ozr_<p><format><operation> takes 64-bit integers, ozr_spblas_lp64_ozr_<p><format><operation> 32-bit
 * ones, for the precisions p = s, d, c, z. Every argument goes by address, and nothing is returned.
 *
 *   const int64_t n = 3, start[] = {0, 2, 3, 5}, column[] = {0, 2, 1, 0, 2};  // rows 1 0 2 / 0 3 0 / 4 0 5
 *   const double value[] = {1, 2, 3, 4, 5}, x[] = {1, 1, 1}, one = 1, zero = 0;
 *   double y[3];
 *   ozr_spblas_ozr_dcsrmv("N", &n, &n, &one, "GLNC", value, column, start, start + 1, x, &zero, y);  // 3 3 9
 *
 *   mv, mm      y := alpha*op(A)*x + beta*y for a vector, or a dense matrix
 *   sv, sm      y := alpha*inverse(op(A))*x, for type T or D only: others give a wrong y, and no message
 *   gemv symv trsv   the simple forms, without factors: general, symmetric and triangular matrices
 *
 *   transa      N the matrix, T its transpose, C its conjugate transpose
 *   matdescra   four letters: type (G general, S symmetric, H Hermitian, A antisymmetric, T triangular, D diagonal),
 *               stored triangle (L, U), diagonal (N stored, U ones), indices (C from 0 and dense matrices by rows,
 *               F from 1 and dense matrices by columns). Only general matrices may be other than square: pass m = k
 *               for the rest, as just one of them is looked at. Other letters, and G for sky, can give a wrong y,
 *               and no message
 *
 * The simple forms take indices from 1; with cspblas_ before <p>, from 0. Diagonal and skyline storage has no base:
 * dense matrices lie by columns there.
 *
 * A matrix is passed as
 *   csr, csc    val, indx, pntrb, pntre: entries, their columns (csc: rows), where each row (column) begins and ends.
 *               Positions count from pntrb[0], whatever the base: val[0] and indx[0] are the first entry of the first
 *               row passed. To pass later rows of a matrix only, advance val and indx to their first entry too.
 *               Simple forms: a, ia, ja, with m+1 pointers ia
 *   bsr         the same for square blocks of order lb; m, k and the indices count blocks. Indices from 0 go with
 *               blocks by rows, from 1 with blocks by columns. Without rows or columns of blocks a product leaves y
 *               as it is
 *   coo         val, rowind, colind, nnz: entries in any order; entries at the same place add up
 *   dia         val, lval, idiag, ndiag: column j of val holds the diagonal at distance idiag(j) from the main one,
 *               the entry of row i in place i
 *   sky         val, pntr: the rows of a lower triangle or the columns of an upper one, each up to the diagonal
 *
 * csradd (C := A + beta*op(B)), csrmultcsr (C := op(A)*B) and csrmultd (the same with a dense C) take and give
 * compressed rows with indices from 1. A is m x n, also where it is transposed, and the k columns of a product are B's:
 *   request     0 all of C; 1 only its pointers ic; 2 its entries, at the places that ic gives
 *   sort        csrmultcsr: 1, 4 sorts the rows of A first; 2, 5 those of B; 3, 6 both; 4 to 7 leave the rows of C as
 *               they come. csradd always gives sorted rows
 *   nzmax       room in c and jc, looked at when request is 0
 *   info        0; i: row i is the first that nzmax has no room for, and c and jc are not set; -1: no memory
 *
 * In C++, ozr::entry::csrmv(...) picks the entry by its element and index type. */
#ifndef OZR_SPBLAS_H
#define OZR_SPBLAS_H

#include "ozr/blas.h"

/* clang-format off */

/* Tables of K(name, overload name for C++, argument types ...): w is the prefix of the index width, p the precision,
 * T the element, I the index, and the rest the types that hold the matrix. `order` is the block order where the format
 * has one, with its comma. */

#define OZR_SPBLAS_FULL(K, w, p, T, I, format, order, ...)                                                 \
  /* transa, m, k, [lb], alpha, matdescra, A, x, beta, y */                                                \
  K(w##ozr_##p##format##mv, format##mv, ozr_letter, const I*, const I* order, const T*, ozr_letter,        \
    __VA_ARGS__, const T*, const T*, T*)                                                                   \
  /* transa, m, n, k, [lb], alpha, matdescra, A, b, ldb, beta, c, ldc */                                   \
  K(w##ozr_##p##format##mm, format##mm, ozr_letter, const I*, const I*, const I* order, const T*,          \
    ozr_letter, __VA_ARGS__, const T*, const I*, const T*, T*, const I*)                                   \
  /* transa, m, [lb], alpha, matdescra, A, x, y */                                                         \
  K(w##ozr_##p##format##sv, format##sv, ozr_letter, const I* order, const T*, ozr_letter, __VA_ARGS__,     \
    const T*, T*)                                                                                          \
  /* transa, m, n, [lb], alpha, matdescra, A, b, ldb, c, ldc */                                            \
  K(w##ozr_##p##format##sm, format##sm, ozr_letter, const I*, const I* order, const T*, ozr_letter,        \
    __VA_ARGS__, const T*, const I*, T*, const I*)

#define OZR_SPBLAS_SIMPLE(K, w, p, T, I, form, format, order, ...)                                         \
  /* transa, m, [lb], A, x, y */                                                                           \
  K(w##ozr_##form##p##format##gemv, form##format##gemv, ozr_letter, const I* order, __VA_ARGS__, const T*, \
    T*)                                                                                                    \
  /* uplo, m, [lb], A, x, y */                                                                             \
  K(w##ozr_##form##p##format##symv, form##format##symv, ozr_letter, const I* order, __VA_ARGS__, const T*, \
    T*)                                                                                                    \
  /* uplo, transa, diag, m, [lb], A, x, y */                                                               \
  K(w##ozr_##form##p##format##trsv, form##format##trsv, ozr_letter, ozr_letter, ozr_letter,                \
    const I* order, __VA_ARGS__, const T*, T*)

#define OZR_SPBLAS_ARRAYS(T, I) const T*, const I*, const I*, const I*
#define OZR_SPBLAS_LB(I) , const I*

#define OZR_SPBLAS_CSR(K, w, p, T, I)                                                                      \
  OZR_SPBLAS_FULL(K, w, p, T, I, csr, , OZR_SPBLAS_ARRAYS(T, I))                                           \
  OZR_SPBLAS_SIMPLE(K, w, p, T, I, , csr, , const T*, const I*, const I*)                                  \
  OZR_SPBLAS_SIMPLE(K, w, p, T, I, cspblas_, csr, , const T*, const I*, const I*)
#define OZR_SPBLAS_CSC(K, w, p, T, I) OZR_SPBLAS_FULL(K, w, p, T, I, csc, , OZR_SPBLAS_ARRAYS(T, I))
#define OZR_SPBLAS_COO(K, w, p, T, I)                                                                      \
  OZR_SPBLAS_FULL(K, w, p, T, I, coo, , OZR_SPBLAS_ARRAYS(T, I))                                           \
  OZR_SPBLAS_SIMPLE(K, w, p, T, I, , coo, , OZR_SPBLAS_ARRAYS(T, I))                                       \
  OZR_SPBLAS_SIMPLE(K, w, p, T, I, cspblas_, coo, , OZR_SPBLAS_ARRAYS(T, I))
#define OZR_SPBLAS_DIA(K, w, p, T, I)                                                                      \
  OZR_SPBLAS_FULL(K, w, p, T, I, dia, , OZR_SPBLAS_ARRAYS(T, I))                                           \
  OZR_SPBLAS_SIMPLE(K, w, p, T, I, , dia, , OZR_SPBLAS_ARRAYS(T, I))
#define OZR_SPBLAS_BSR(K, w, p, T, I)                                                                      \
  OZR_SPBLAS_FULL(K, w, p, T, I, bsr, OZR_SPBLAS_LB(I), OZR_SPBLAS_ARRAYS(T, I))                           \
  OZR_SPBLAS_SIMPLE(K, w, p, T, I, , bsr, OZR_SPBLAS_LB(I), const T*, const I*, const I*)                  \
  OZR_SPBLAS_SIMPLE(K, w, p, T, I, cspblas_, bsr, OZR_SPBLAS_LB(I), const T*, const I*, const I*)
#define OZR_SPBLAS_SKY(K, w, p, T, I) OZR_SPBLAS_FULL(K, w, p, T, I, sky, , const T*, const I*)

#define OZR_SPBLAS_CSR_WITH_CSR(K, w, p, T, I)                                                             \
  /* transa, request, sort, m, n, a, ja, ia, beta, b, jb, ib, c, jc, ic, nzmax, info */                    \
  K(w##ozr_##p##csradd, csradd, ozr_letter, const I*, const I*, const I*, const I*, const T*, const I*,    \
    const I*, const T*, const T*, const I*, const I*, T*, I*, I*, const I*, I*)                            \
  /* transa, request, sort, m, n, k, a, ja, ia, b, jb, ib, c, jc, ic, nzmax, info */                       \
  K(w##ozr_##p##csrmultcsr, csrmultcsr, ozr_letter, const I*, const I*, const I*, const I*, const I*, T*,  \
    I*, const I*, T*, I*, const I*, T*, I*, I*, const I*, I*)                                              \
  /* transa, m, n, k, a, ja, ia, b, jb, ib, c, ldc */                                                      \
  K(w##ozr_##p##csrmultd, csrmultd, ozr_letter, const I*, const I*, const I*, const T*, const I*,          \
    const I*, const T*, const I*, const I*, T*, const I*)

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
  OZR_SPBLAS_FOR_BUILDS(OZR_SPBLAS_CSC, K)                                                                 \
  OZR_SPBLAS_FOR_BUILDS(OZR_SPBLAS_COO, K)                                                                 \
  OZR_SPBLAS_FOR_BUILDS(OZR_SPBLAS_DIA, K)                                                                 \
  OZR_SPBLAS_FOR_BUILDS(OZR_SPBLAS_BSR, K)                                                                 \
  OZR_SPBLAS_FOR_BUILDS(OZR_SPBLAS_SKY, K)                                                                 \
  OZR_SPBLAS_FOR_BUILDS(OZR_SPBLAS_CSR_WITH_CSR, K)
/* clang-format on */

#define OZR_DECLARE_ENTRY(name, op, ...) OZR_EXTERN_C OZR_API void ozr_spblas_##name(__VA_ARGS__);
OZR_SPBLAS_ENTRIES(OZR_DECLARE_ENTRY)
#undef OZR_DECLARE_ENTRY

#ifdef __cplusplus
namespace ozr {
namespace entry {
#define OZR_OVERLOAD(name, op, ...) \
  inline void op(OZR_PARAMS(__VA_ARGS__)) { ozr_spblas_##name(OZR_NAMES(__VA_ARGS__)); }
OZR_SPBLAS_ENTRIES(OZR_OVERLOAD)
#undef OZR_OVERLOAD
}  // namespace entry
}  // namespace ozr
#endif
#endif
