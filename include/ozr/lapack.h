/* LAPACK entries ozr_lapack_<p><operation>, for p = s, d, c, z, with the arguments of the published routines.
 *
 *   const int64_t n = 2, one = 1;
 *   int64_t pivots[2], info;
 *   double a[] = {2, 1, 1, 3}, b[] = {3, 4};
 *   ozr_lapack_dgesv(&n, &one, a, &n, pivots, b, &n, &info);  // b is now 1 1
 *
 * Matrices lie by columns, every argument goes by address, integers are 64 bits wide. With lwork = -1 a routine only
 * writes the best length of work to work[0] (and with liwork that of iwork to iwork[0]). info is 0 after success, and
 * -i if argument i is wrong, with a report on standard error. Above 0 it says, as a rule, that the matrix is singular
 * or not definite, or that an iteration didn't converge. The tables give each routine once: name, overload name for
 * C++, result, argument types. They also declare and define the serial kernels ozr_lapack_x<p><operation>. In C++,
 * ozr::entry::getrf(...) picks the entry of the right precision; complex routines whose names begin with un or he
 * answer to the real name too where the arguments agree: orgqr, ormqr, sytrd ... */
#ifndef OZR_LAPACK_H
#define OZR_LAPACK_H

#include "ozr/blas.h"

/* Tells gees whether an eigenvalue is to come first. May be null where nothing is sorted. */
typedef int64_t ozr_lapack_sselect(const float* real, const float* imaginary);
typedef int64_t ozr_lapack_dselect(const double* real, const double* imaginary);

/* clang-format off */

/* Argument lists that the threaded and the serial routine share. */
#define OZR_GBBRDM_TYPES(T)                                                                                 \
  ozr_letter, ozr_in, ozr_in, ozr_in, ozr_in, ozr_in, ozr_in, T*, ozr_in, T*, ozr_in, T*, ozr_in, T*,       \
    ozr_in, T*, ozr_in, int64_t*
#define OZR_LASR3_TYPES(T)                                                                                  \
  ozr_letter, ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, const T*, ozr_in, T*, ozr_in, T*,             \
    const void*, const void*
#define OZR_LASINC_TYPES(T)                                                                                 \
  ozr_letter, ozr_in, ozr_in, ozr_in, ozr_in, ozr_in, const T*, ozr_in, const T*, ozr_in, T*, ozr_in,       \
    ozr_in, T*, ozr_in, T*, ozr_in

/* All four precisions: p letter, T element, R its real part. */
#define OZR_LAPACK_COMMON(K, p, T, R)                                                                       \
  /* ---- LU: general, band, tridiagonal ---- */                                                            \
  /* m, n, a, lda, ipiv, info */                                                                            \
  K(p##getrf, getrf, void, ozr_in, ozr_in, T*, ozr_in, int64_t*, int64_t*)                                  \
  /* m, n, a, lda, ipiv, info */                                                                            \
  K(p##getrf2, getrf2, void, ozr_in, ozr_in, T*, ozr_in, int64_t*, int64_t*)                                \
  /* m, n, a, lda, ipiv, info */                                                                            \
  K(p##getf2, getf2, void, ozr_in, ozr_in, T*, ozr_in, int64_t*, int64_t*)                                  \
  /* trans, n, nrhs, a, lda, ipiv, b, ldb, info */                                                          \
  K(p##getrs, getrs, void, ozr_letter, ozr_in, ozr_in, const T*, ozr_in, ozr_in, T*, ozr_in, int64_t*)      \
  /* n, a, lda, ipiv, work, lwork, info */                                                                  \
  K(p##getri, getri, void, ozr_in, T*, ozr_in, ozr_in, T*, ozr_in, int64_t*)                                \
  /* n, nrhs, a, lda, ipiv, b, ldb, info */                                                                 \
  K(p##gesv, gesv, void, ozr_in, ozr_in, T*, ozr_in, int64_t*, T*, ozr_in, int64_t*)                        \
  /* m, n, kl, ku, ab, ldab, ipiv, info */                                                                  \
  K(p##gbtrf, gbtrf, void, ozr_in, ozr_in, ozr_in, ozr_in, T*, ozr_in, int64_t*, int64_t*)                  \
  /* m, n, kl, ku, ab, ldab, ipiv, info */                                                                  \
  K(p##gbtf2, gbtf2, void, ozr_in, ozr_in, ozr_in, ozr_in, T*, ozr_in, int64_t*, int64_t*)                  \
  /* trans, n, kl, ku, nrhs, ab, ldab, ipiv, b, ldb, info */                                                \
  K(p##gbtrs, gbtrs, void, ozr_letter, ozr_in, ozr_in, ozr_in, ozr_in, const T*, ozr_in, ozr_in, T*,        \
    ozr_in, int64_t*)                                                                                       \
  /* n, dl, d, du, du2, ipiv, info */                                                                       \
  K(p##gttrf, gttrf, void, ozr_in, T*, T*, T*, T*, int64_t*, int64_t*)                                      \
  /* trans, n, nrhs, dl, d, du, du2, ipiv, b, ldb, info */                                                  \
  K(p##gttrs, gttrs, void, ozr_letter, ozr_in, ozr_in, const T*, const T*, const T*, const T*, ozr_in,      \
    T*, ozr_in, int64_t*)                                                                                   \
  /* n, a, lda, k1, k2, ipiv, incx */                                                                       \
  K(p##laswp, laswp, void, ozr_in, T*, ozr_in, ozr_in, ozr_in, ozr_in, ozr_in)                              \
  /* ---- Cholesky: full, packed, band ---- */                                                              \
  /* uplo, n, a, lda, info */                                                                               \
  K(p##potrf, potrf, void, ozr_letter, ozr_in, T*, ozr_in, int64_t*)                                        \
  /* uplo, n, a, lda, info */                                                                               \
  K(p##potrf2, potrf2, void, ozr_letter, ozr_in, T*, ozr_in, int64_t*)                                      \
  /* uplo, n, a, lda, info */                                                                               \
  K(p##potf2, potf2, void, ozr_letter, ozr_in, T*, ozr_in, int64_t*)                                        \
  /* uplo, n, nrhs, a, lda, b, ldb, info */                                                                 \
  K(p##potrs, potrs, void, ozr_letter, ozr_in, ozr_in, const T*, ozr_in, T*, ozr_in, int64_t*)              \
  /* uplo, n, a, lda, info */                                                                               \
  K(p##potri, potri, void, ozr_letter, ozr_in, T*, ozr_in, int64_t*)                                        \
  /* uplo, n, nrhs, a, lda, b, ldb, info */                                                                 \
  K(p##posv, posv, void, ozr_letter, ozr_in, ozr_in, T*, ozr_in, T*, ozr_in, int64_t*)                      \
  /* uplo, n, ap, info */                                                                                   \
  K(p##pptrf, pptrf, void, ozr_letter, ozr_in, T*, int64_t*)                                                \
  /* uplo, n, nrhs, ap, b, ldb, info */                                                                     \
  K(p##pptrs, pptrs, void, ozr_letter, ozr_in, ozr_in, const T*, T*, ozr_in, int64_t*)                      \
  /* uplo, n, ap, info */                                                                                   \
  K(p##pptri, pptri, void, ozr_letter, ozr_in, T*, int64_t*)                                                \
  /* uplo, n, kd, ab, ldab, info */                                                                         \
  K(p##pbtrf, pbtrf, void, ozr_letter, ozr_in, ozr_in, T*, ozr_in, int64_t*)                                \
  /* uplo, n, kd, ab, ldab, info */                                                                         \
  K(p##pbtf2, pbtf2, void, ozr_letter, ozr_in, ozr_in, T*, ozr_in, int64_t*)                                \
  /* uplo, n, kd, nrhs, ab, ldab, b, ldb, info */                                                           \
  K(p##pbtrs, pbtrs, void, ozr_letter, ozr_in, ozr_in, ozr_in, const T*, ozr_in, T*, ozr_in, int64_t*)      \
  /* n, d, e, info */                                                                                       \
  K(p##pttrf, pttrf, void, ozr_in, R*, T*, int64_t*)                                                        \
  /* ---- Triangular ---- */                                                                                \
  /* uplo, diag, n, a, lda, info */                                                                         \
  K(p##trtri, trtri, void, ozr_letter, ozr_letter, ozr_in, T*, ozr_in, int64_t*)                            \
  /* uplo, diag, n, a, lda, info */                                                                         \
  K(p##trti2, trti2, void, ozr_letter, ozr_letter, ozr_in, T*, ozr_in, int64_t*)                            \
  /* uplo, trans, diag, n, nrhs, a, lda, b, ldb, info */                                                    \
  K(p##trtrs, trtrs, void, ozr_letter, ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, ozr_in, T*,        \
    ozr_in, int64_t*)                                                                                       \
  /* uplo, diag, n, ap, info */                                                                             \
  K(p##tptri, tptri, void, ozr_letter, ozr_letter, ozr_in, T*, int64_t*)                                    \
  /* uplo, trans, diag, n, nrhs, ap, b, ldb, info */                                                        \
  K(p##tptrs, tptrs, void, ozr_letter, ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, T*, ozr_in,        \
    int64_t*)                                                                                               \
  /* uplo, trans, diag, n, kd, nrhs, ab, ldab, b, ldb, info */                                              \
  K(p##tbtrs, tbtrs, void, ozr_letter, ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, const T*, ozr_in,    \
    T*, ozr_in, int64_t*)                                                                                   \
  /* uplo, n, a, lda, info */                                                                               \
  K(p##lauum, lauum, void, ozr_letter, ozr_in, T*, ozr_in, int64_t*)                                        \
  /* uplo, n, a, lda, info */                                                                               \
  K(p##lauu2, lauu2, void, ozr_letter, ozr_in, T*, ozr_in, int64_t*)                                        \
  /* ---- Symmetric indefinite ---- */                                                                      \
  /* uplo, n, a, lda, ipiv, work, lwork, info */                                                            \
  K(p##sytrf, sytrf, void, ozr_letter, ozr_in, T*, ozr_in, int64_t*, T*, ozr_in, int64_t*)                  \
  /* uplo, n, a, lda, ipiv, info */                                                                         \
  K(p##sytf2, sytf2, void, ozr_letter, ozr_in, T*, ozr_in, int64_t*, int64_t*)                              \
  /* uplo, n, nb, kb, a, lda, ipiv, w, ldw, info */                                                         \
  K(p##lasyf, lasyf, void, ozr_letter, ozr_in, ozr_in, int64_t*, T*, ozr_in, int64_t*, T*, ozr_in,          \
    int64_t*)                                                                                               \
  /* uplo, n, nrhs, a, lda, ipiv, b, ldb, info */                                                           \
  K(p##sytrs, sytrs, void, ozr_letter, ozr_in, ozr_in, const T*, ozr_in, ozr_in, T*, ozr_in, int64_t*)      \
  /* uplo, n, a, lda, ipiv, work, info */                                                                   \
  K(p##sytri, sytri, void, ozr_letter, ozr_in, T*, ozr_in, ozr_in, T*, int64_t*)                            \
  /* uplo, n, ap, ipiv, info */                                                                             \
  K(p##sptrf, sptrf, void, ozr_letter, ozr_in, T*, int64_t*, int64_t*)                                      \
  /* uplo, n, nrhs, ap, ipiv, b, ldb, info */                                                               \
  K(p##sptrs, sptrs, void, ozr_letter, ozr_in, ozr_in, const T*, ozr_in, T*, ozr_in, int64_t*)              \
  /* ---- Orthogonal factorizations and reflectors ---- */                                                  \
  /* m, n, a, lda, tau, work, lwork, info */                                                                \
  K(p##geqrf, geqrf, void, ozr_in, ozr_in, T*, ozr_in, T*, T*, ozr_in, int64_t*)                            \
  /* m, n, a, lda, tau, work, lwork, info */                                                                \
  K(p##gelqf, gelqf, void, ozr_in, ozr_in, T*, ozr_in, T*, T*, ozr_in, int64_t*)                            \
  /* m, n, a, lda, tau, work, lwork, info */                                                                \
  K(p##geqlf, geqlf, void, ozr_in, ozr_in, T*, ozr_in, T*, T*, ozr_in, int64_t*)                            \
  /* m, n, a, lda, tau, work, lwork, info */                                                                \
  K(p##gerqf, gerqf, void, ozr_in, ozr_in, T*, ozr_in, T*, T*, ozr_in, int64_t*)                            \
  /* m, n, a, lda, tau, work, info */                                                                       \
  K(p##geqr2, geqr2, void, ozr_in, ozr_in, T*, ozr_in, T*, T*, int64_t*)                                    \
  /* m, n, a, lda, tau, work, info */                                                                       \
  K(p##gelq2, gelq2, void, ozr_in, ozr_in, T*, ozr_in, T*, T*, int64_t*)                                    \
  /* m, n, a, lda, tau, work, info */                                                                       \
  K(p##geql2, geql2, void, ozr_in, ozr_in, T*, ozr_in, T*, T*, int64_t*)                                    \
  /* m, n, a, lda, tau, work, info */                                                                       \
  K(p##gerq2, gerq2, void, ozr_in, ozr_in, T*, ozr_in, T*, T*, int64_t*)                                    \
  /* m, n, nb, a, lda, t, ldt, work, info */                                                                \
  K(p##geqrt, geqrt, void, ozr_in, ozr_in, ozr_in, T*, ozr_in, T*, ozr_in, T*, int64_t*)                    \
  /* n, alpha, x, incx, tau */                                                                              \
  K(p##larfg, larfg, void, ozr_in, T*, T*, ozr_in, T*)                                                      \
  /* side, m, n, v, incv, tau, c, ldc, work */                                                              \
  K(p##larf, larf, void, ozr_letter, ozr_in, ozr_in, const T*, ozr_in, const T*, T*, ozr_in, T*)            \
  /* direct, storev, n, k, v, ldv, tau, t, ldt */                                                           \
  K(p##larft, larft, void, ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, ozr_in, const T*, T*,          \
    ozr_in)                                                                                                 \
  /* side, trans, direct, storev, m, n, k, v, ldv, t, ldt, c, ldc, work, ldwork */                          \
  K(p##larfb, larfb, void, ozr_letter, ozr_letter, ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in,          \
    const T*, ozr_in, const T*, ozr_in, T*, ozr_in, T*, ozr_in)                                             \
  /* ---- Reductions ---- */                                                                                \
  /* m, n, a, lda, d, e, tauq, taup, work, lwork, info */                                                   \
  K(p##gebrd, gebrd, void, ozr_in, ozr_in, T*, ozr_in, R*, R*, T*, T*, T*, ozr_in, int64_t*)                \
  /* m, n, a, lda, d, e, tauq, taup, work, info */                                                          \
  K(p##gebd2, gebd2, void, ozr_in, ozr_in, T*, ozr_in, R*, R*, T*, T*, T*, int64_t*)                        \
  /* m, n, nb, a, lda, d, e, tauq, taup, x, ldx, y, ldy */                                                  \
  K(p##labrd, labrd, void, ozr_in, ozr_in, ozr_in, T*, ozr_in, R*, R*, T*, T*, T*, ozr_in, T*, ozr_in)      \
  /* uplo, n, nb, a, lda, e, tau, w, ldw */                                                                 \
  K(p##latrd, latrd, void, ozr_letter, ozr_in, ozr_in, T*, ozr_in, R*, T*, T*, ozr_in)                      \
  /* n, ilo, ihi, a, lda, tau, work, lwork, info */                                                         \
  K(p##gehrd, gehrd, void, ozr_in, ozr_in, ozr_in, T*, ozr_in, T*, T*, ozr_in, int64_t*)                    \
  /* compq, compz, n, ilo, ihi, a, lda, b, ldb, q, ldq, z, ldz, info */                                     \
  K(p##gghrd, gghrd, void, ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, T*, ozr_in, T*, ozr_in, T*,      \
    ozr_in, T*, ozr_in, int64_t*)                                                                           \
  /* norm, n, a, lda, work */                                                                               \
  K(p##lanhs, lanhs, R, ozr_letter, ozr_in, const T*, ozr_in, R*)                                           \
  /* ---- Eigenvalue and singular value kernels ---- */                                                     \
  /* compz, n, d, e, z, ldz, work, info */                                                                  \
  K(p##steqr, steqr, void, ozr_letter, ozr_in, R*, R*, T*, ozr_in, R*, int64_t*)                            \
  /* uplo, n, ncvt, nru, ncc, d, e, vt, ldvt, u, ldu, c, ldc, work, info */                                 \
  K(p##bdsqr, bdsqr, void, ozr_letter, ozr_in, ozr_in, ozr_in, ozr_in, R*, R*, T*, ozr_in, T*, ozr_in,      \
    T*, ozr_in, R*, int64_t*)                                                                               \
  /* n, d, e, m, w, iblock, isplit, z, ldz, work, iwork, ifail, info */                                     \
  K(p##stein, stein, void, ozr_in, const R*, const R*, ozr_in, const R*, ozr_in, ozr_in, T*, ozr_in, R*,    \
    int64_t*, int64_t*, int64_t*)                                                                           \
  /* side, pivot, direct, m, n, c, s, a, lda */                                                             \
  K(p##lasr, lasr, void, ozr_letter, ozr_letter, ozr_letter, ozr_in, ozr_in, const R*, const R*, T*,        \
    ozr_in)                                                                                                 \
  /* ---- Copies, norms, scaling ---- */                                                                    \
  /* uplo, m, n, a, lda, b, ldb */                                                                          \
  K(p##lacpy, lacpy, void, ozr_letter, ozr_in, ozr_in, const T*, ozr_in, T*, ozr_in)                        \
  /* uplo, m, n, alpha, beta, a, lda */                                                                     \
  K(p##laset, laset, void, ozr_letter, ozr_in, ozr_in, const T*, const T*, T*, ozr_in)                      \
  /* type, kl, ku, cfrom, cto, m, n, a, lda, info */                                                        \
  K(p##lascl, lascl, void, ozr_letter, ozr_in, ozr_in, const R*, const R*, ozr_in, ozr_in, T*, ozr_in,      \
    int64_t*)                                                                                               \
  /* norm, m, n, a, lda, work */                                                                            \
  K(p##lange, lange, R, ozr_letter, ozr_in, ozr_in, const T*, ozr_in, R*)                                   \
  /* norm, uplo, n, a, lda, work */                                                                         \
  K(p##lansy, lansy, R, ozr_letter, ozr_letter, ozr_in, const T*, ozr_in, R*)                               \
  /* norm, uplo, n, ap, work */                                                                             \
  K(p##lansp, lansp, R, ozr_letter, ozr_letter, ozr_in, const T*, R*)                                       \
  /* norm, uplo, diag, m, n, a, lda, work */                                                                \
  K(p##lantr, lantr, R, ozr_letter, ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, ozr_in, R*)           \
  /* n, x, incx, scale, sumsq */                                                                            \
  K(p##lassq, lassq, void, ozr_in, const T*, ozr_in, R*, R*)

#define OZR_LAPACK_REAL(K, p, T, R)                                                                         \
  /* m, n, k, a, lda, tau, work, lwork, info */                                                             \
  K(p##orgqr, orgqr, void, ozr_in, ozr_in, ozr_in, T*, ozr_in, const T*, T*, ozr_in, int64_t*)              \
  /* m, n, k, a, lda, tau, work, lwork, info */                                                             \
  K(p##orglq, orglq, void, ozr_in, ozr_in, ozr_in, T*, ozr_in, const T*, T*, ozr_in, int64_t*)              \
  /* m, n, k, a, lda, tau, work, lwork, info */                                                             \
  K(p##orgql, orgql, void, ozr_in, ozr_in, ozr_in, T*, ozr_in, const T*, T*, ozr_in, int64_t*)              \
  /* m, n, k, a, lda, tau, work, lwork, info */                                                             \
  K(p##orgrq, orgrq, void, ozr_in, ozr_in, ozr_in, T*, ozr_in, const T*, T*, ozr_in, int64_t*)              \
  /* m, n, k, a, lda, tau, work, info */                                                                    \
  K(p##org2r, org2r, void, ozr_in, ozr_in, ozr_in, T*, ozr_in, const T*, T*, int64_t*)                      \
  /* m, n, k, a, lda, tau, work, info */                                                                    \
  K(p##orgl2, orgl2, void, ozr_in, ozr_in, ozr_in, T*, ozr_in, const T*, T*, int64_t*)                      \
  /* m, n, k, a, lda, tau, work, info */                                                                    \
  K(p##org2l, org2l, void, ozr_in, ozr_in, ozr_in, T*, ozr_in, const T*, T*, int64_t*)                      \
  /* m, n, k, a, lda, tau, work, info */                                                                    \
  K(p##orgr2, orgr2, void, ozr_in, ozr_in, ozr_in, T*, ozr_in, const T*, T*, int64_t*)                      \
  /* side, trans, m, n, k, a, lda, tau, c, ldc, work, lwork, info */                                        \
  K(p##ormqr, ormqr, void, ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, const T*, ozr_in, const T*,      \
    T*, ozr_in, T*, ozr_in, int64_t*)                                                                       \
  /* side, trans, m, n, k, a, lda, tau, c, ldc, work, lwork, info */                                        \
  K(p##ormlq, ormlq, void, ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, const T*, ozr_in, const T*,      \
    T*, ozr_in, T*, ozr_in, int64_t*)                                                                       \
  /* side, trans, m, n, k, a, lda, tau, c, ldc, work, lwork, info */                                        \
  K(p##ormql, ormql, void, ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, const T*, ozr_in, const T*,      \
    T*, ozr_in, T*, ozr_in, int64_t*)                                                                       \
  /* side, trans, m, n, k, a, lda, tau, c, ldc, work, lwork, info */                                        \
  K(p##ormrq, ormrq, void, ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, const T*, ozr_in, const T*,      \
    T*, ozr_in, T*, ozr_in, int64_t*)                                                                       \
  /* side, trans, m, n, k, a, lda, tau, c, ldc, work, info */                                               \
  K(p##orm2r, orm2r, void, ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, const T*, ozr_in, const T*,      \
    T*, ozr_in, T*, int64_t*)                                                                               \
  /* side, trans, m, n, k, a, lda, tau, c, ldc, work, info */                                               \
  K(p##orml2, orml2, void, ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, const T*, ozr_in, const T*,      \
    T*, ozr_in, T*, int64_t*)                                                                               \
  /* side, trans, m, n, k, a, lda, tau, c, ldc, work, info */                                               \
  K(p##orm2l, orm2l, void, ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, const T*, ozr_in, const T*,      \
    T*, ozr_in, T*, int64_t*)                                                                               \
  /* side, trans, m, n, k, a, lda, tau, c, ldc, work, info */                                               \
  K(p##ormr2, ormr2, void, ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, const T*, ozr_in, const T*,      \
    T*, ozr_in, T*, int64_t*)                                                                               \
  /* uplo, n, a, lda, tau, work, lwork, info */                                                             \
  K(p##orgtr, orgtr, void, ozr_letter, ozr_in, T*, ozr_in, const T*, T*, ozr_in, int64_t*)                  \
  /* side, uplo, trans, m, n, a, lda, tau, c, ldc, work, lwork, info */                                     \
  K(p##ormtr, ormtr, void, ozr_letter, ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, ozr_in,            \
    const T*, T*, ozr_in, T*, ozr_in, int64_t*)                                                             \
  /* uplo, n, ap, tau, q, ldq, work, info */                                                                \
  K(p##opgtr, opgtr, void, ozr_letter, ozr_in, const T*, const T*, T*, ozr_in, T*, int64_t*)                \
  /* side, uplo, trans, m, n, ap, tau, c, ldc, work, info */                                                \
  K(p##opmtr, opmtr, void, ozr_letter, ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, const T*, T*,      \
    ozr_in, T*, int64_t*)                                                                                   \
  /* vect, m, n, k, a, lda, tau, work, lwork, info */                                                       \
  K(p##orgbr, orgbr, void, ozr_letter, ozr_in, ozr_in, ozr_in, T*, ozr_in, const T*, T*, ozr_in,            \
    int64_t*)                                                                                               \
  /* vect, side, trans, m, n, k, a, lda, tau, c, ldc, work, lwork, info */                                  \
  K(p##ormbr, ormbr, void, ozr_letter, ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, const T*, ozr_in,    \
    const T*, T*, ozr_in, T*, ozr_in, int64_t*)                                                             \
  /* uplo, n, a, lda, d, e, tau, work, lwork, info */                                                       \
  K(p##sytrd, sytrd, void, ozr_letter, ozr_in, T*, ozr_in, R*, R*, T*, T*, ozr_in, int64_t*)                \
  /* uplo, n, a, lda, d, e, tau, info */                                                                    \
  K(p##sytd2, sytd2, void, ozr_letter, ozr_in, T*, ozr_in, R*, R*, T*, int64_t*)                            \
  /* uplo, n, ap, d, e, tau, info */                                                                        \
  K(p##sptrd, sptrd, void, ozr_letter, ozr_in, T*, R*, R*, T*, int64_t*)                                    \
  /* vect, uplo, n, kd, ab, ldab, d, e, q, ldq, work, info */                                               \
  K(p##sbtrd, sbtrd, void, ozr_letter, ozr_letter, ozr_in, ozr_in, T*, ozr_in, R*, R*, T*, ozr_in, T*,      \
    int64_t*)                                                                                               \
  /* itype, uplo, n, a, lda, b, ldb, info */                                                                \
  K(p##sygst, sygst, void, ozr_in, ozr_letter, ozr_in, T*, ozr_in, const T*, ozr_in, int64_t*)              \
  /* n, nrhs, d, e, b, ldb, info */                                                                         \
  K(p##pttrs, pttrs, void, ozr_in, ozr_in, const T*, const T*, T*, ozr_in, int64_t*)                        \
  /* n, d, e, info */                                                                                       \
  K(p##sterf, sterf, void, ozr_in, T*, T*, int64_t*)                                                        \
  /* range, order, n, vl, vu, il, iu, abstol, d, e, m, nsplit, w, iblock, isplit, work, iwork, info */      \
  K(p##stebz, stebz, void, ozr_letter, ozr_letter, ozr_in, const T*, const T*, ozr_in, ozr_in, const T*,    \
    const T*, const T*, int64_t*, int64_t*, T*, int64_t*, int64_t*, T*, int64_t*, int64_t*)                 \
  /* compz, n, d, e, z, ldz, work, lwork, iwork, liwork, info */                                            \
  K(p##stedc, stedc, void, ozr_letter, ozr_in, T*, T*, T*, ozr_in, T*, ozr_in, int64_t*, ozr_in,            \
    int64_t*)                                                                                               \
  /* jobz, uplo, n, a, lda, w, work, lwork, info */                                                         \
  K(p##syev, syev, void, ozr_letter, ozr_letter, ozr_in, T*, ozr_in, T*, T*, ozr_in, int64_t*)              \
  /* jobz, uplo, n, a, lda, w, work, lwork, iwork, liwork, info */                                          \
  K(p##syevd, syevd, void, ozr_letter, ozr_letter, ozr_in, T*, ozr_in, T*, T*, ozr_in, int64_t*, ozr_in,    \
    int64_t*)                                                                                               \
  /* jobu, jobvt, m, n, a, lda, s, u, ldu, vt, ldvt, work, lwork, info. Vectors of large matrices take      \
   * memory besides work, three to six matrices of the order of the shorter side */                         \
  K(p##gesvd, gesvd, void, ozr_letter, ozr_letter, ozr_in, ozr_in, T*, ozr_in, T*, T*, ozr_in, T*,          \
    ozr_in, T*, ozr_in, int64_t*)                                                                           \
  /* vect, m, n, ncc, kl, ku, ab, ldab, d, e, q, ldq, pt, ldpt, c, ldc, work, info */                       \
  K(p##gbbrd, gbbrd, void, ozr_letter, ozr_in, ozr_in, ozr_in, ozr_in, ozr_in, T*, ozr_in, T*, T*, T*,      \
    ozr_in, T*, ozr_in, T*, ozr_in, T*, int64_t*)                                                           \
  /* job, compq, compz, n, ilo, ihi, h, ldh, t, ldt, alphar, alphai, beta, q, ldq, z, ldz, work, lwork, info */ \
  K(p##hgeqz, hgeqz, void, ozr_letter, ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, T*, ozr_in, T*,      \
    ozr_in, T*, T*, T*, T*, ozr_in, T*, ozr_in, T*, ozr_in, int64_t*)                                       \
  /* jobvl, jobvr, n, a, lda, b, ldb, alphar, alphai, beta, vl, ldvl, vr, ldvr, work, lwork, info */        \
  K(p##ggev, ggev, void, ozr_letter, ozr_letter, ozr_in, T*, ozr_in, T*, ozr_in, T*, T*, T*, T*, ozr_in,    \
    T*, ozr_in, T*, ozr_in, int64_t*)                                                                       \
  /* jobvs, sort, select, n, a, lda, sdim, wr, wi, vs, ldvs, work, lwork, bwork, info */                    \
  K(p##gees, gees, void, ozr_letter, ozr_letter, ozr_lapack_##p##select*, ozr_in, T*, ozr_in, int64_t*, T*, \
    T*, T*, ozr_in, T*, ozr_in, int64_t*, int64_t*)                                                         \
  /* job, compq, select, n, t, ldt, q, ldq, wr, wi, m, s, sep, work, lwork, iwork, liwork, info */          \
  K(p##trsen, trsen, void, ozr_letter, ozr_letter, ozr_in, ozr_in, T*, ozr_in, T*, ozr_in, T*, T*,          \
    int64_t*, T*, T*, T*, ozr_in, int64_t*, ozr_in, int64_t*)                                               \
  /* side, howmny, select, n, t, ldt, vl, ldvl, vr, ldvr, mm, m, work, info */                              \
  K(p##trevc, trevc, void, ozr_letter, ozr_letter, int64_t*, ozr_in, const T*, ozr_in, T*, ozr_in, T*,      \
    ozr_in, ozr_in, int64_t*, T*, int64_t*)                                                                 \
  /* x, y */                                                                                                \
  K(p##lapy2, lapy2, T, const T*, const T*)                                                                 \
  /* f, g, cs, sn, r */                                                                                     \
  K(p##lartg, lartg, void, const T*, const T*, T*, T*, T*)                                                  \
  /* n1, n2, a, dtrd1, dtrd2, index */                                                                      \
  K(p##lamrg, lamrg, void, ozr_in, ozr_in, const T*, ozr_in, ozr_in, int64_t*)                              \
  /* n, i, d, z, delta, rho, dlam, info */                                                                  \
  K(p##laed4, laed4, void, ozr_in, ozr_in, const T*, const T*, T*, const T*, T*, int64_t*)                  \
  /* n, tlvls, curlvl, curpbm, prmptr, perm, givptr, givcol, givnum, q, qptr, z, ztemp, info */             \
  K(p##laeda, laeda, void, ozr_in, ozr_in, ozr_in, ozr_in, ozr_in, ozr_in, ozr_in, ozr_in, const T*,        \
    const T*, ozr_in, T*, T*, int64_t*)                                                                     \
  /* icompq, qsiz, n, d, e, q, ldq, qstore, ldqs, work, iwork, info */                                      \
  K(p##laed0, laed0, void, ozr_in, ozr_in, ozr_in, T*, T*, T*, ozr_in, T*, ozr_in, T*, int64_t*, int64_t*)  \
  /* n, d, q, ldq, indxq, rho, cutpnt, work, iwork, info */                                                 \
  K(p##laed1, laed1, void, ozr_in, T*, T*, ozr_in, int64_t*, T*, ozr_in, T*, int64_t*, int64_t*)            \
  /* k, n, n1, d, q, ldq, indxq, rho, z, dlamda, w, q2, indx, indxc, indxp, coltyp, info */                 \
  K(p##laed2, laed2, void, int64_t*, ozr_in, ozr_in, T*, T*, ozr_in, int64_t*, T*, T*, T*, T*, T*,          \
    int64_t*, int64_t*, int64_t*, int64_t*, int64_t*)                                                       \
  /* k, n, n1, d, q, ldq, rho, dlamda, q2, indx, ctot, w, s, info */                                        \
  K(p##laed3, laed3, void, ozr_in, ozr_in, ozr_in, T*, T*, ozr_in, const T*, T*, const T*, ozr_in, ozr_in,  \
    T*, T*, int64_t*)                                                                                       \
  /* icompq, n, qsiz, tlvls, curlvl, curpbm, d, q, ldq, indxq, rho, cutpnt, qstore, qptr, prmptr, perm,     \
   * givptr, givcol, givnum, work, iwork, info */                                                           \
  K(p##laed7, laed7, void, ozr_in, ozr_in, ozr_in, ozr_in, ozr_in, ozr_in, T*, T*, ozr_in, int64_t*, T*,    \
    ozr_in, T*, int64_t*, int64_t*, int64_t*, int64_t*, int64_t*, T*, T*, int64_t*, int64_t*)               \
  /* k, kstart, kstop, n, d, q, ldq, rho, dlamda, w, s, lds, info */                                        \
  K(p##laed9, laed9, void, ozr_in, ozr_in, ozr_in, ozr_in, T*, T*, ozr_in, const T*, T*, T*, T*, ozr_in,    \
    int64_t*)                                                                                               \
  /* n, a, lambda, b, c, tol, d, in, info */                                                                \
  K(p##lagtf, lagtf, void, ozr_in, T*, const T*, T*, T*, const T*, T*, int64_t*, int64_t*)                  \
  /* job, n, a, b, c, d, in, y, tol, info */                                                                \
  K(p##lagts, lagts, void, ozr_in, ozr_in, const T*, const T*, const T*, const T*, ozr_in, T*, T*, int64_t*)\
  /* idist, iseed, n, x */                                                                                  \
  K(p##larnv, larnv, void, ozr_in, int64_t*, ozr_in, T*)                                                    \
  /* norm, n, d, e */                                                                                       \
  K(p##lanst, lanst, T, ozr_letter, ozr_in, const T*, const T*)                                             \
  /* a, b */                                                                                                \
  K(p##lamc3, lamc3, T, const T*, const T*)

#define OZR_LAPACK_COMPLEX(K, p, T, R)                                                                      \
  /* m, n, k, a, lda, tau, work, lwork, info */                                                             \
  K(p##ungqr, orgqr, void, ozr_in, ozr_in, ozr_in, T*, ozr_in, const T*, T*, ozr_in, int64_t*)              \
  /* m, n, k, a, lda, tau, work, lwork, info */                                                             \
  K(p##unglq, orglq, void, ozr_in, ozr_in, ozr_in, T*, ozr_in, const T*, T*, ozr_in, int64_t*)              \
  /* m, n, k, a, lda, tau, work, lwork, info */                                                             \
  K(p##ungql, orgql, void, ozr_in, ozr_in, ozr_in, T*, ozr_in, const T*, T*, ozr_in, int64_t*)              \
  /* m, n, k, a, lda, tau, work, lwork, info */                                                             \
  K(p##ungrq, orgrq, void, ozr_in, ozr_in, ozr_in, T*, ozr_in, const T*, T*, ozr_in, int64_t*)              \
  /* m, n, k, a, lda, tau, work, info */                                                                    \
  K(p##ung2r, org2r, void, ozr_in, ozr_in, ozr_in, T*, ozr_in, const T*, T*, int64_t*)                      \
  /* m, n, k, a, lda, tau, work, info */                                                                    \
  K(p##ungl2, orgl2, void, ozr_in, ozr_in, ozr_in, T*, ozr_in, const T*, T*, int64_t*)                      \
  /* m, n, k, a, lda, tau, work, info */                                                                    \
  K(p##ung2l, org2l, void, ozr_in, ozr_in, ozr_in, T*, ozr_in, const T*, T*, int64_t*)                      \
  /* m, n, k, a, lda, tau, work, info */                                                                    \
  K(p##ungr2, orgr2, void, ozr_in, ozr_in, ozr_in, T*, ozr_in, const T*, T*, int64_t*)                      \
  /* side, trans, m, n, k, a, lda, tau, c, ldc, work, lwork, info */                                        \
  K(p##unmqr, ormqr, void, ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, const T*, ozr_in, const T*,      \
    T*, ozr_in, T*, ozr_in, int64_t*)                                                                       \
  /* side, trans, m, n, k, a, lda, tau, c, ldc, work, lwork, info */                                        \
  K(p##unmlq, ormlq, void, ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, const T*, ozr_in, const T*,      \
    T*, ozr_in, T*, ozr_in, int64_t*)                                                                       \
  /* side, trans, m, n, k, a, lda, tau, c, ldc, work, lwork, info */                                        \
  K(p##unmql, ormql, void, ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, const T*, ozr_in, const T*,      \
    T*, ozr_in, T*, ozr_in, int64_t*)                                                                       \
  /* side, trans, m, n, k, a, lda, tau, c, ldc, work, lwork, info */                                        \
  K(p##unmrq, ormrq, void, ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, const T*, ozr_in, const T*,      \
    T*, ozr_in, T*, ozr_in, int64_t*)                                                                       \
  /* side, trans, m, n, k, a, lda, tau, c, ldc, work, info */                                               \
  K(p##unm2r, orm2r, void, ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, const T*, ozr_in, const T*,      \
    T*, ozr_in, T*, int64_t*)                                                                               \
  /* side, trans, m, n, k, a, lda, tau, c, ldc, work, info */                                               \
  K(p##unml2, orml2, void, ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, const T*, ozr_in, const T*,      \
    T*, ozr_in, T*, int64_t*)                                                                               \
  /* side, trans, m, n, k, a, lda, tau, c, ldc, work, info */                                               \
  K(p##unm2l, orm2l, void, ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, const T*, ozr_in, const T*,      \
    T*, ozr_in, T*, int64_t*)                                                                               \
  /* side, trans, m, n, k, a, lda, tau, c, ldc, work, info */                                               \
  K(p##unmr2, ormr2, void, ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, const T*, ozr_in, const T*,      \
    T*, ozr_in, T*, int64_t*)                                                                               \
  /* uplo, n, a, lda, tau, work, lwork, info */                                                             \
  K(p##ungtr, orgtr, void, ozr_letter, ozr_in, T*, ozr_in, const T*, T*, ozr_in, int64_t*)                  \
  /* side, uplo, trans, m, n, a, lda, tau, c, ldc, work, lwork, info */                                     \
  K(p##unmtr, ormtr, void, ozr_letter, ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, ozr_in,            \
    const T*, T*, ozr_in, T*, ozr_in, int64_t*)                                                             \
  /* uplo, n, ap, tau, q, ldq, work, info */                                                                \
  K(p##upgtr, opgtr, void, ozr_letter, ozr_in, const T*, const T*, T*, ozr_in, T*, int64_t*)                \
  /* side, uplo, trans, m, n, ap, tau, c, ldc, work, info */                                                \
  K(p##upmtr, opmtr, void, ozr_letter, ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, const T*, T*,      \
    ozr_in, T*, int64_t*)                                                                                   \
  /* vect, m, n, k, a, lda, tau, work, lwork, info */                                                       \
  K(p##ungbr, orgbr, void, ozr_letter, ozr_in, ozr_in, ozr_in, T*, ozr_in, const T*, T*, ozr_in,            \
    int64_t*)                                                                                               \
  /* vect, side, trans, m, n, k, a, lda, tau, c, ldc, work, lwork, info */                                  \
  K(p##unmbr, ormbr, void, ozr_letter, ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, const T*, ozr_in,    \
    const T*, T*, ozr_in, T*, ozr_in, int64_t*)                                                             \
  /* uplo, n, a, lda, d, e, tau, work, lwork, info */                                                       \
  K(p##hetrd, sytrd, void, ozr_letter, ozr_in, T*, ozr_in, R*, R*, T*, T*, ozr_in, int64_t*)                \
  /* uplo, n, a, lda, d, e, tau, info */                                                                    \
  K(p##hetd2, sytd2, void, ozr_letter, ozr_in, T*, ozr_in, R*, R*, T*, int64_t*)                            \
  /* uplo, n, ap, d, e, tau, info */                                                                        \
  K(p##hptrd, sptrd, void, ozr_letter, ozr_in, T*, R*, R*, T*, int64_t*)                                    \
  /* vect, uplo, n, kd, ab, ldab, d, e, q, ldq, work, info */                                               \
  K(p##hbtrd, sbtrd, void, ozr_letter, ozr_letter, ozr_in, ozr_in, T*, ozr_in, R*, R*, T*, ozr_in, T*,      \
    int64_t*)                                                                                               \
  /* itype, uplo, n, a, lda, b, ldb, info */                                                                \
  K(p##hegst, sygst, void, ozr_in, ozr_letter, ozr_in, T*, ozr_in, const T*, ozr_in, int64_t*)              \
  /* uplo, n, a, lda, ipiv, work, lwork, info */                                                            \
  K(p##hetrf, hetrf, void, ozr_letter, ozr_in, T*, ozr_in, int64_t*, T*, ozr_in, int64_t*)                  \
  /* uplo, n, a, lda, ipiv, info */                                                                         \
  K(p##hetf2, hetf2, void, ozr_letter, ozr_in, T*, ozr_in, int64_t*, int64_t*)                              \
  /* uplo, n, nb, kb, a, lda, ipiv, w, ldw, info */                                                         \
  K(p##lahef, lahef, void, ozr_letter, ozr_in, ozr_in, int64_t*, T*, ozr_in, int64_t*, T*, ozr_in,          \
    int64_t*)                                                                                               \
  /* uplo, n, nrhs, a, lda, ipiv, b, ldb, info */                                                           \
  K(p##hetrs, hetrs, void, ozr_letter, ozr_in, ozr_in, const T*, ozr_in, ozr_in, T*, ozr_in, int64_t*)      \
  /* uplo, n, ap, ipiv, info */                                                                             \
  K(p##hptrf, hptrf, void, ozr_letter, ozr_in, T*, int64_t*, int64_t*)                                      \
  /* uplo, n, nrhs, ap, ipiv, b, ldb, info */                                                               \
  K(p##hptrs, hptrs, void, ozr_letter, ozr_in, ozr_in, const T*, ozr_in, T*, ozr_in, int64_t*)              \
  /* uplo, n, nrhs, d, e, b, ldb, info */                                                                   \
  K(p##pttrs, pttrs, void, ozr_letter, ozr_in, ozr_in, const R*, const T*, T*, ozr_in, int64_t*)            \
  /* compz, n, d, e, z, ldz, work, lwork, rwork, lrwork, iwork, liwork, info */                             \
  K(p##stedc, stedc, void, ozr_letter, ozr_in, R*, R*, T*, ozr_in, T*, ozr_in, R*, ozr_in, int64_t*,        \
    ozr_in, int64_t*)                                                                                       \
  /* jobz, uplo, n, a, lda, w, work, lwork, rwork, info */                                                  \
  K(p##heev, heev, void, ozr_letter, ozr_letter, ozr_in, T*, ozr_in, R*, T*, ozr_in, R*, int64_t*)          \
  /* jobz, uplo, n, a, lda, w, work, lwork, rwork, lrwork, iwork, liwork, info */                           \
  K(p##heevd, heevd, void, ozr_letter, ozr_letter, ozr_in, T*, ozr_in, R*, T*, ozr_in, R*, ozr_in,          \
    int64_t*, ozr_in, int64_t*)                                                                             \
  /* jobu, jobvt, m, n, a, lda, s, u, ldu, vt, ldvt, work, lwork, rwork, info */                            \
  K(p##gesvd, gesvd, void, ozr_letter, ozr_letter, ozr_in, ozr_in, T*, ozr_in, R*, T*, ozr_in, T*,          \
    ozr_in, T*, ozr_in, R*, int64_t*)                                                                       \
  /* vect, m, n, ncc, kl, ku, ab, ldab, d, e, q, ldq, pt, ldpt, c, ldc, work, rwork, info */                \
  K(p##gbbrd, gbbrd, void, ozr_letter, ozr_in, ozr_in, ozr_in, ozr_in, ozr_in, T*, ozr_in, R*, R*, T*,      \
    ozr_in, T*, ozr_in, T*, ozr_in, T*, R*, int64_t*)                                                       \
  /* job, compq, compz, n, ilo, ihi, h, ldh, t, ldt, alpha, beta, q, ldq, z, ldz, work, lwork, rwork, info */ \
  K(p##hgeqz, hgeqz, void, ozr_letter, ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, T*, ozr_in, T*,      \
    ozr_in, T*, T*, T*, ozr_in, T*, ozr_in, T*, ozr_in, R*, int64_t*)                                       \
  /* jobvl, jobvr, n, a, lda, b, ldb, alpha, beta, vl, ldvl, vr, ldvr, work, lwork, rwork, info */          \
  K(p##ggev, ggev, void, ozr_letter, ozr_letter, ozr_in, T*, ozr_in, T*, ozr_in, T*, T*, T*, ozr_in, T*,    \
    ozr_in, T*, ozr_in, R*, int64_t*)                                                                       \
  /* norm, uplo, n, a, lda, work */                                                                         \
  K(p##lanhe, lanhe, R, ozr_letter, ozr_letter, ozr_in, const T*, ozr_in, R*)                               \
  /* norm, uplo, n, ap, work */                                                                             \
  K(p##lanhp, lanhp, R, ozr_letter, ozr_letter, ozr_in, const T*, R*)                                       \
  /* n, x, incx */                                                                                          \
  K(p##lacgv, lacgv, void, ozr_in, T*, ozr_in)                                                              \
  /* qsiz, n, d, e, q, ldq, qstore, ldqs, rwork, iwork, info */                                             \
  K(p##laed0, laed0, void, ozr_in, ozr_in, R*, R*, T*, ozr_in, T*, ozr_in, R*, int64_t*, int64_t*)          \
  /* n, cutpnt, qsiz, tlvls, curlvl, curpbm, d, q, ldq, rho, indxq, qstore, qptr, prmptr, perm, givptr,     \
   * givcol, givnum, work, rwork, iwork, info */                                                            \
  K(p##laed7, laed7, void, ozr_in, ozr_in, ozr_in, ozr_in, ozr_in, ozr_in, R*, T*, ozr_in, R*, int64_t*,    \
    R*, int64_t*, int64_t*, int64_t*, int64_t*, int64_t*, R*, T*, R*, int64_t*, int64_t*)                   \
  /* k, n, qsiz, q, ldq, d, rho, cutpnt, z, dlamda, q2, ldq2, w, indxp, indx, indxq, perm, givptr, givcol,  \
   * givnum, info */                                                                                        \
  K(p##laed8, laed8, void, int64_t*, ozr_in, ozr_in, T*, ozr_in, R*, R*, ozr_in, R*, R*, T*, ozr_in, R*,    \
    int64_t*, int64_t*, int64_t*, int64_t*, int64_t*, int64_t*, R*, int64_t*)                               \
  /* m, n, a, lda, b, ldb, c, ldc, rwork: a complex matrix times a real one */                              \
  K(p##lacrm, lacrm, void, ozr_in, ozr_in, const T*, ozr_in, const R*, ozr_in, T*, ozr_in, R*)              \
  /* f, g, cs, sn, r */                                                                                     \
  K(p##lartg, lartg, void, const T*, const T*, R*, T*, T*)

#define OZR_LAPACK_ENTRIES(K)                                                              \
  OZR_LAPACK_COMMON(K, s, float, float)                                                    \
  OZR_LAPACK_COMMON(K, d, double, double)                                                  \
  OZR_LAPACK_COMMON(K, c, ozr_complex8, float)                                             \
  OZR_LAPACK_COMMON(K, z, ozr_complex16, double)                                           \
  OZR_LAPACK_REAL(K, s, float, float)                                                      \
  OZR_LAPACK_REAL(K, d, double, double)                                                    \
  OZR_LAPACK_COMPLEX(K, c, ozr_complex8, float)                                            \
  OZR_LAPACK_COMPLEX(K, z, ozr_complex16, double)

/* Routines without a published counterpart. */
#define OZR_LAPACK_OWN_COMMON(K, p, T, R)                                                                   \
  /* n, m, kd, tau, v, ldv, q, ldq, work[n]: n rows of Q times the reflectors of kd chasing sweeps */       \
  K(p##laeh2, laeh2, void, ozr_in, ozr_in, ozr_in, const T*, const T*, ozr_in, T*, ozr_in, T*)              \
  /* vect, job, m, n, ncc, kl, ku, ab, ldab, q, ldq, pt, ldpt, c, ldc, work, lwork, info: a band in full    \
   * storage is Q*B*P^T: the diagonal of B comes in work, the superdiagonal from work[n] on. For real types and\
   * vect "B", job 0 gives q := Q^T*q and pt := pt*P, and 1 turns identities there into Q and P^T */        \
  K(p##gbbrdm, gbbrdm, void, OZR_GBBRDM_TYPES(T))                                                           \
  /* m, n, nfact, a, lda, info: LU without pivoting of the leading nfact columns, the rest updated */        \
  K(p##getrfnpi, getrfnpi, void, ozr_in, ozr_in, ozr_in, T*, ozr_in, int64_t*)                              \
  /* ap, n, k, work, work2 (both unused): L*D*L^T without pivoting of the leading k columns of a packed     \
   * lower triangle, the rest updated. The pivots' reciprocals on the diagonal, L*D below it ... */         \
  K(p##spffrt2, spffrt2, int64_t, T*, ozr_in, ozr_in, T*, T*)                                               \
  /* ... or D on the diagonal and L below it */                                                             \
  K(p##spffrtx, spffrtx, int64_t, T*, ozr_in, ozr_in, T*, T*)                                               \
  /* Panels with the T of their block reflector. m, n, a, lda, tau, t, ldt, work, rho (both unused), info: QR */\
  K(p##geqrf_pf, geqrf_pf, void, ozr_in, ozr_in, T*, ozr_in, T*, T*, ozr_in, T*, const R*, int64_t*)        \
  /* m, n, a, lda, tau, t, ldt, work, lwork, info: LQ ... */                                                \
  K(p##gelqf_pf, gelqf_pf, void, ozr_in, ozr_in, T*, ozr_in, T*, T*, ozr_in, T*, ozr_in, int64_t*)          \
  /* ... and QL */                                                                                          \
  K(p##geqlf_pf, geqlf_pf, void, ozr_in, ozr_in, T*, ozr_in, T*, T*, ozr_in, T*, ozr_in, int64_t*)          \
  /* m, n, a, lda, tau, work, lwork: QR without T. work[n], or n for each thread that is to help */         \
  K(p##geqrf_pfnr, geqrf_pfnr, void, ozr_in, ozr_in, T*, ozr_in, T*, T*, ozr_in)                            \
  /* m, n, a, lda, t, tsize, work, lwork, info: QR of a tall matrix, by blocks of rows ... */               \
  K(p##getsqr, getsqr, void, ozr_in, ozr_in, T*, ozr_in, T*, ozr_in, T*, ozr_in, int64_t*)                  \
  /* side, trans, m, n, k, a, lda, t, tsize, c, ldc, work, lwork, info: ... and its Q times C */            \
  K(p##gemtsqr, gemtsqr, void, ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, const T*, ozr_in, const T*,  \
    ozr_in, T*, ozr_in, T*, ozr_in, int64_t*)                                                               \
  /* uplo, n, nb, kb, ap, ipiv, w, ldw, info: lasyf for a packed triangle. W has (threads + 2) * nb columns; \
   * uplo "T" only asks for the threads, which come in info */                                              \
  K(p##laspf, laspf, void, ozr_letter, ozr_in, ozr_in, int64_t*, T*, int64_t*, T*, ozr_in, int64_t*)        \
  /* n, dl, d, du, info: LU of a tridiagonal matrix without pivoting */                                     \
  K(p##dttrfb, dttrfb, void, ozr_in, T*, T*, T*, int64_t*)                                                  \
  /* trans, n, nrhs, dl, d, du, b, ldb, info: solves with the factor of dttrfb */                           \
  K(p##dttrsb, dttrsb, void, ozr_letter, ozr_in, ozr_in, const T*, const T*, const T*, T*, ozr_in,          \
    int64_t*)                                                                                               \
  /* uplo, trans, n, ap, i, j, rows, cols, a, lda, info: a block at (i, j) into the packed triangle ... */  \
  K(p##tppack, tppack, void, ozr_letter, ozr_letter, ozr_in, T*, ozr_in, ozr_in, ozr_in, ozr_in, const T*,  \
    ozr_in, int64_t*)                                                                                       \
  /* ... and back */                                                                                        \
  K(p##tpunpack, tpunpack, void, ozr_letter, ozr_letter, ozr_in, const T*, ozr_in, ozr_in, ozr_in, ozr_in,  \
    T*, ozr_in, int64_t*)                                                                                   \
  /* Batches of nm small matrices in compact format; scalars by value, arrays of the real type.             \
   * layout, m, n, ap, ldap, info, format, nm: LU without pivoting */                                       \
  K(p##getrfnp_compact, p##getrfnp_compact, void, int32_t, int64_t, int64_t, R*, int64_t, int64_t*, int32_t,\
    int64_t)                                                                                                \
  /* layout, n, ap, ldap, work, lwork, info, format, nm: inverses from that LU */                           \
  K(p##getrinp_compact, p##getrinp_compact, void, int32_t, int64_t, R*, int64_t, R*, int64_t, int64_t*,     \
    int32_t, int64_t)                                                                                       \
  /* layout, uplo, n, ap, ldap, info, format, nm: Cholesky */                                               \
  K(p##potrf_compact, p##potrf_compact, void, int32_t, int32_t, int64_t, R*, int64_t, int64_t*, int32_t,    \
    int64_t)                                                                                                \
  /* layout, m, n, ap, ldap, taup, work, lwork, info, format, nm: QR */                                     \
  K(p##geqrf_compact, p##geqrf_compact, void, int32_t, int64_t, int64_t, R*, int64_t, R*, R*, int64_t,      \
    int64_t*, int32_t, int64_t)

#define OZR_LAPACK_OWN_REAL(K, p, T)                                                                        \
  /* side, pivot, direct, m, n, k, cs, ldcs, a, lda, work, aux1, aux2 (the last three unused): k sweeps of  \
   * plane rotations; columns 2j-1 and 2j of cs hold cosines and sines of sweep j */                        \
  K(p##lasr3, lasr3, void, OZR_LASR3_TYPES(T))                                                              \
  K(p##lasr3_csd, lasr3_csd, void, OZR_LASR3_TYPES(T))                                                      \
  /* storev, job, nv, nb, k1, kc, v, ldv, tau, nt, t, ldt, ldw, w1, ldw1, w2, ldw2: T times the reflectors  \
   * that nb sweeps of gbbrdm left in v */                                                                  \
  K(p##lasinc, lasinc, void, OZR_LASINC_TYPES(T))

/* Bands to tridiagonal form; b is ssb, dsb, chb or zhb. ab has 2*kd rows. */
#define OZR_LAPACK_OWN_BAND(K, b, T, R)                                                                     \
  /* vect, uplo, n, kd, ab, ldab, d, e, q, ldq, work, lwork, info: serial ... */                            \
  K(b##rdb, sbrdb, void, ozr_letter, ozr_letter, ozr_in, ozr_in, T*, ozr_in, R*, R*, T*, ozr_in, T*,        \
    ozr_in, int64_t*)                                                                                       \
  /* ... and threaded; an upper band lies as for sbtrd */                                                   \
  K(b##rdbm, sbrdbm, void, ozr_letter, ozr_letter, ozr_in, ozr_in, T*, ozr_in, R*, R*, T*, ozr_in, T*,      \
    ozr_in, int64_t*)                                                                                       \
  /* uplo, n, kd, ab, ldab, d, e, work, lwork, info: without Q; an upper band has its diagonal in row 2*kd. */\
  /* Ask for the work size with as many threads as the call will have */                                    \
  K(b##rdbn, sbrdbn, void, ozr_letter, ozr_in, ozr_in, T*, ozr_in, R*, R*, T*, ozr_in, int64_t*)

#define OZR_LAPACK_OWN_COMPLEX(K, p, T, R)                                                                  \
  /* uplo, n, nb, kb, ap, ipiv, w, ldw, info: laspf for a Hermitian matrix */                               \
  K(p##lahpf, lahpf, void, ozr_letter, ozr_in, ozr_in, int64_t*, T*, int64_t*, T*, ozr_in, int64_t*)        \
  /* trans, n, nrhs, a, lda, x, ldx, scale, cnorm, w, smin, tscal: systems (A - w(k)*I) x = scale(k)*b with the\
   * first n-nrhs+k rows of column k and an upper triangle A; for trans "C" the last n+1-k rows and A^H */  \
  K(p##latrsm_uxny, latrsm_uxny, void, ozr_letter, ozr_in, ozr_in, const T*, ozr_in, T*, ozr_in, R*,        \
    const R*, const T*, const R*, const R*)                                                                 \
  /* nseq, n, ilq, q, ldq, ilz, z, ldz, ibeg, iend, cq, cz, sq, sz, zscale: rows of Q and Z times what gghrd ... */\
  K(p##gghrd_applycr, gghrd_applycr, void, int64_t*, ozr_in, ozr_in, T*, ozr_in, ozr_in, T*, ozr_in,        \
    ozr_in, ozr_in, const R*, const R*, const T*, const T*, T*)                                             \
  /* ... or hgeqz has put off of rotations; none are left */                                                \
  K(p##hgeqz_applycr, hgeqz_applycr, void, int64_t*, ozr_in, ozr_in, T*, ozr_in, ozr_in, T*, ozr_in,        \
    ozr_in, ozr_in, const R*, const R*, const T*, const T*, T*)

#define OZR_LAPACK_OWN(K)                                                                                   \
  OZR_LAPACK_OWN_COMMON(K, s, float, float)                                                                 \
  OZR_LAPACK_OWN_COMMON(K, d, double, double)                                                               \
  OZR_LAPACK_OWN_COMMON(K, c, ozr_complex8, float)                                                          \
  OZR_LAPACK_OWN_COMMON(K, z, ozr_complex16, double)                                                        \
  OZR_LAPACK_OWN_REAL(K, s, float)                                                                          \
  OZR_LAPACK_OWN_REAL(K, d, double)                                                                         \
  OZR_LAPACK_OWN_BAND(K, ssb, float, float)                                                 \
  OZR_LAPACK_OWN_BAND(K, dsb, double, double)                                               \
  OZR_LAPACK_OWN_BAND(K, chb, ozr_complex8, float)                                          \
  OZR_LAPACK_OWN_BAND(K, zhb, ozr_complex16, double)                                        \
  OZR_LAPACK_OWN_COMPLEX(K, c, ozr_complex8, float)                                                         \
  OZR_LAPACK_OWN_COMPLEX(K, z, ozr_complex16, double)
/* clang-format on */

#define OZR_DECLARE_ENTRY(name, op, ret, ...) OZR_EXTERN_C OZR_API ret ozr_lapack_##name(__VA_ARGS__);
OZR_LAPACK_ENTRIES(OZR_DECLARE_ENTRY)
OZR_LAPACK_OWN(OZR_DECLARE_ENTRY)
#undef OZR_DECLARE_ENTRY

#ifdef __cplusplus
namespace ozr {
namespace entry {
#define OZR_OVERLOAD(name, op, ret, ...) \
  inline ret op(OZR_PARAMS(__VA_ARGS__)) { return ozr_lapack_##name(OZR_NAMES(__VA_ARGS__)); }
OZR_LAPACK_ENTRIES(OZR_OVERLOAD)
OZR_LAPACK_OWN(OZR_OVERLOAD)
#undef OZR_OVERLOAD
}  // namespace entry
}  // namespace ozr
#endif
#endif
