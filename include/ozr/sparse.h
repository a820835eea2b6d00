/* Sparse matrices behind handles: wrap your arrays once, say what you will do, then multiply, solve and smooth.
 *
 *   int32_t start[] = {0, 2, 3}, index[] = {0, 1, 1};
 *   double values[] = {4, 1, 5}, x[] = {1, 2}, y[2];
 *   const ozr_sparse_descriptor general = {OZR_SPARSE_GENERAL, OZR_SPARSE_FULL, OZR_SPARSE_NON_UNIT};
 *   ozr_sparse_matrix_i4* a;
 *   ozr_sparse_d_create_csr_i4(&a, 0, 2, 2, start, start + 1, index, values);
 *   ozr_sparse_set_mv_hint_i4(a, OZR_SPARSE_PLAIN, general, 1000);  // these two are optional: they
 *   ozr_sparse_optimize_i4(a);                                      // change the speed, not the result
 *   ozr_sparse_d_mv_i4(OZR_SPARSE_PLAIN, 1.0, a, general, x, 0.0, y);
 *   ozr_sparse_destroy_i4(a);
 *
 * Names end in the width of the indices: _i4 (I is int32_t) or _i8 (int64_t). Those that see values carry their letter:
 * s, d, c, z (T is float, double, ozr_complex8, ozr_complex16). Every function returns an ozr_sparse_status; after bad
 * input nothing is written and no handle is made. With beta = 0 the old result is not read.
 * Several threads may use one handle at the same time in the calls from mv to lu_smoother; others need it to
 * themselves. */
#ifndef OZR_SPARSE_H
#define OZR_SPARSE_H

#include "ozr/types.h"

#ifdef __cplusplus
extern "C" {
#endif

typedef struct ozr_sparse_matrix_i4 ozr_sparse_matrix_i4;
typedef struct ozr_sparse_matrix_i8 ozr_sparse_matrix_i8;

enum ozr_sparse_status {
  OZR_SPARSE_SUCCESS = 0,
  OZR_SPARSE_NULL_ADDRESS = 1,
  OZR_SPARSE_NO_MEMORY = 2,
  OZR_SPARSE_INVALID_VALUE = 3, /* a code, size or index; shapes that don't fit; a zero on the diagonal */
  OZR_SPARSE_INTERNAL_ERROR = 5,
  OZR_SPARSE_NOT_SUPPORTED = 6 /* also: another precision or width than the handle's, unlike operands, no values */
};

/* op(A) */
enum ozr_sparse_operation { OZR_SPARSE_PLAIN = 10, OZR_SPARSE_TRANSPOSE = 11, OZR_SPARSE_CONJUGATE_TRANSPOSE = 12 };

enum ozr_sparse_format { OZR_SPARSE_COO = 0, OZR_SPARSE_CSR = 1, OZR_SPARSE_CSC = 2, OZR_SPARSE_BSR = 3 };

/* Of dense matrices, and of the blocks of BSR. */
enum ozr_sparse_layout { OZR_SPARSE_BY_ROWS = 101, OZR_SPARSE_BY_COLUMNS = 102 };

/* Which matrix the stored entries stand for. It means the same in every format. */
typedef struct ozr_sparse_descriptor {
  int32_t type, fill, diagonal;
} ozr_sparse_descriptor;

enum ozr_sparse_type {
  OZR_SPARSE_GENERAL = 20,          /* all entries; fill and diagonal are not read */
  OZR_SPARSE_SYMMETRIC = 21,        /* the triangle `fill` and its mirror image; solves take the triangle alone */
  OZR_SPARSE_HERMITIAN = 22,        /* the same with a conjugated image; the diagonal must be real */
  OZR_SPARSE_TRIANGULAR = 23,       /* cut by elements, also in BSR */
  OZR_SPARSE_DIAGONAL = 24,         /* fill is not read */
  OZR_SPARSE_BLOCK_TRIANGULAR = 25, /* the last two cut by the blocks of BSR; in other formats no different */
  OZR_SPARSE_BLOCK_DIAGONAL = 26
};
/* FULL counts as UPPER, except for symgs, which then takes both triangles as they are stored. */
enum ozr_sparse_fill { OZR_SPARSE_LOWER = 40, OZR_SPARSE_UPPER = 41, OZR_SPARSE_FULL = 42 };
/* UNIT: ones (identity blocks for the block types), whatever is stored. */
enum ozr_sparse_diagonal { OZR_SPARSE_NON_UNIT = 50, OZR_SPARSE_UNIT = 51 };

/* The calls that a request announces. */
enum ozr_sparse_kind {
  OZR_SPARSE_TRSV = 0,
  OZR_SPARSE_TRSM = 1,
  OZR_SPARSE_MV = 2,
  OZR_SPARSE_DOTMV = 3,
  OZR_SPARSE_MM = 4,
  OZR_SPARSE_SYMGS = 5, /* and symgs_mv */
  OZR_SPARSE_LU_SMOOTHER = 6
};
/* Two numbers of calls choose the layout of a general CSR product: slices of rows, or of diagonals. */
enum { OZR_SPARSE_CALLS_FORCE_ESB = 199, OZR_SPARSE_CALLS_FORCE_DIA = 299 };

enum ozr_sparse_memory_hint { OZR_SPARSE_SAVE_MEMORY = 80, OZR_SPARSE_ALLOW_COPIES = 81 /* the default */ };

/* How much of a sparse result a call makes. */
enum ozr_sparse_stage {
  OZR_SPARSE_STAGE_ALL = 90,
  OZR_SPARSE_STAGE_COUNT = 91,              /* row pointers only */
  OZR_SPARSE_STAGE_FINISH = 92,             /* completes the *c of 91, 93 or 94 */
  OZR_SPARSE_STAGE_PATTERN = 93,            /* no values */
  OZR_SPARSE_STAGE_PATTERN_AFTER_COUNT = 94 /* adds the pattern to the *c of 91 */
};

/* clang-format off */

/* ---- Making a handle ----
 * The arrays are used in place and never reordered. Keep them alive. Every call reads the values that they have at the
 * time, so you may write new ones in place. Only optimize keeps copies: call it again after new values, as until then a
 * call may take the old ones. After optimize or qr_reorder all but the values must stay as it is.
 * Row i has the entries start[i] - base .. end[i] - base - 1, so end may be
 * start + 1; base (0 or 1) is also the number of the first column. Rows may be empty or unsorted and have gaps between
 * them. Repeated entries add up. With null values, unless there are no entries, a handle can only be viewed, ordered
 * and, in CSR or CSC and of type GENERAL, multiplied by a vector (mv): each entry then counts as 1.
 * CSC: start and end of columns. BSR: sizes and indices count blocks of block_size * block_size values, each of
 * which lies as block_layout, an ozr_sparse_layout, says. */
#define OZR_SPARSE_CREATORS(p, T, w, I, H)                                                                            \
  OZR_API int32_t ozr_sparse_##p##_create_csr_##w(H** a, int32_t base, I rows, I cols, I* start, I* end, I* index,    \
                                                  T* values);                                                         \
  OZR_API int32_t ozr_sparse_##p##_create_csc_##w(H** a, int32_t base, I rows, I cols, I* start, I* end, I* index,    \
                                                  T* values);                                                         \
  OZR_API int32_t ozr_sparse_##p##_create_bsr_##w(H** a, int32_t base, int32_t block_layout, I rows, I cols,          \
                                                  I block_size, I* start, I* end, I* index, T* values);               \
  OZR_API int32_t ozr_sparse_##p##_create_coo_##w(H** a, int32_t base, I rows, I cols, I count, I* row, I* col,       \
                                                  T* values);

/* ---- Looking after it ---- */
#define OZR_SPARSE_HANDLING(w, I, H)                                                                                  \
  /* A null handle is no error. */                                                                                    \
  OZR_API int32_t ozr_sparse_destroy_##w(H* a);                                                                       \
  /* The arrays that the handle was made of; those of a result are good until the next stage, and its end is start + 1.\
   * Not for COO. */                                                                                                  \
  typedef struct ozr_sparse_arrays_##w {                                                                              \
    int32_t format, base, block_layout;                                                                               \
    I rows, cols, bs;                                                                                                 \
    const I *start, *end, *index;                                                                                     \
    const void* values;                                                                                               \
  } ozr_sparse_arrays_##w;                                                                                            \
  OZR_API int32_t ozr_sparse_view_##w(H* a, ozr_sparse_arrays_##w* out);                                              \
  /* Sorts every row in place: the one call that reorders a caller's arrays. */                                       \
  OZR_API int32_t ozr_sparse_order_##w(H* a);                                                                         \
  /* New handles with a copy of op(A), in A's base. to_bsr takes CSR, or BSR whose block size is a multiple or a      \
   * divisor of the new one; its blocks lie by rows for base 0 and by columns for base 1, from BSR as they did. */    \
  OZR_API int32_t ozr_sparse_convert_csr_##w(H* a, int32_t op, H** c);                                                \
  OZR_API int32_t ozr_sparse_to_bsr_##w(H* a, int32_t op, I block_size, H** c);

/* ---- Saying what is to come ----
 * Requests wait until optimize analyses them. A later call profits if its operation and descriptor (for mm and trsm also
 * its layout) are those of a request; of several for the same calls the newest counts. A request that nothing can be done
 * for is dropped silently. One that fails, as some do for a zero on the diagonal, is dropped too: the others go on, and
 * the first such status is returned.
 * Call optimize again after new values or another number of threads. `calls` is how many you expect until the values
 * change: where so few don't make up for new copies of the matrix, later values are taken from your arrays alone. */
#define OZR_SPARSE_REQUESTS(w, I, H)                                                                                  \
  OZR_API int32_t ozr_sparse_request_##w(H* a, int32_t kind, int32_t op, ozr_sparse_descriptor d, int32_t layout,     \
                                         I calls);                                                                    \
  OZR_API int32_t ozr_sparse_set_mv_hint_##w(H* a, int32_t op, ozr_sparse_descriptor d, I calls);                     \
  OZR_API int32_t ozr_sparse_set_mm_hint_##w(H* a, int32_t op, ozr_sparse_descriptor d, int32_t layout, I columns,    \
                                             I calls);                                                                \
  OZR_API int32_t ozr_sparse_set_memory_hint_##w(H* a, int32_t hint);                                                 \
  OZR_API int32_t ozr_sparse_optimize_##w(H* a);

/* ---- With dense vectors and matrices ----
 * Base 0 goes with rows and base 1 with columns. Not supported are: BSR whose block layout doesn't go with its base, in
 * all but mv; mm and trsm of COO, CSC and BSR with a dense layout that doesn't (but for mm of a BSR matrix that is
 * general, or symmetric with a stored diagonal, and trsm of its block diagonal); trsm of a BSR triangle by the conjugate
 * transpose. The status tells of a few more. */
#define OZR_SPARSE_WITH_DENSE(p, T, w, I, H)                                                                          \
  /* y := alpha op(A) x + beta y */                                                                                   \
  OZR_API int32_t ozr_sparse_##p##_mv_##w(int32_t op, T alpha, H* a, ozr_sparse_descriptor d, const T* x, T beta,     \
                                          T* y);                                                                      \
  /* The same, then dot := x^H y over the length of y, which x must have too. */                                      \
  OZR_API int32_t ozr_sparse_##p##_dotmv_##w(int32_t op, T alpha, H* a, ozr_sparse_descriptor d, const T* x, T beta,  \
                                             T* y, T* dot);                                                           \
  OZR_API int32_t ozr_sparse_##p##_dot_##w(I n, const T* x, const T* y, T* dot);                                      \
  /* C := alpha op(A) B + beta C */                                                                                   \
  OZR_API int32_t ozr_sparse_##p##_mm_##w(int32_t op, T alpha, H* a, ozr_sparse_descriptor d, int32_t layout,         \
                                          const T* b, I columns, I ldb, T beta, T* c, I ldc);                         \
  /* y := alpha inverse(op(A)) x, for a square matrix of any type but general. A zero or missing diagonal element gives\
   * infinities or NaN, and no status. */                                                                             \
  OZR_API int32_t ozr_sparse_##p##_trsv_##w(int32_t op, T alpha, H* a, ozr_sparse_descriptor d, const T* x, T* y);    \
  OZR_API int32_t ozr_sparse_##p##_trsm_##w(int32_t op, T alpha, H* a, ozr_sparse_descriptor d, int32_t layout,       \
                                            const T* x, I columns, I ldx, T* y, I ldy);                               \
  /* A symmetric Gauss-Seidel step (square CSR, op PLAIN) for A = L + D + U: (D + L) x1 = b - U (alpha x), then       \
   * (D + U) x = b - L x1. A zero or missing diagonal is an invalid value and leaves x alone. */                      \
  OZR_API int32_t ozr_sparse_##p##_symgs_##w(int32_t op, H* a, ozr_sparse_descriptor d, T alpha, const T* b, T* x);   \
  /* The same, then y := A x. */                                                                                      \
  OZR_API int32_t ozr_sparse_##p##_symgs_mv_##w(int32_t op, H* a, ozr_sparse_descriptor d, T alpha, const T* b, T* x, \
                                                T* y);                                                                \
  /* x += inverse(E + U) E inverse(E + L) (b - A x), for real general BSR of base 0 with blocks by rows. L and U are  \
   * the strict block triangles; diag holds A's diagonal blocks, diag_inv those of inverse(E), both by rows. */       \
  OZR_API int32_t ozr_sparse_##p##_lu_smoother_##w(int32_t op, H* a, ozr_sparse_descriptor d, const T* diag,          \
                                                   const T* diag_inv, T* x, const T* b);

/* ---- Sparse by sparse ----
 * X is A for op PLAIN, else A^H. Sparse results come from CSR or BSR operands of one format, precision and block size;
 * they own their arrays, and no row of them holds a column twice. Products are not sorted. After a later stage has failed,
 * its *c is only good for destroy. */
#define OZR_SPARSE_PRODUCTS(w, I, H)                                                                                  \
  /* A B */                                                                                                           \
  OZR_API int32_t ozr_sparse_multiply_##w(int32_t stage, H* a, H* b, H** c);                                          \
  /* The upper (block) triangle of X X^H; stages ALL, COUNT and FINISH. */                                            \
  OZR_API int32_t ozr_sparse_syrk_##w(int32_t stage, int32_t op, H* a, H** c);                                        \
  /* All of X B X^H, where B is Hermitian and given by the triangle that db names. */                                 \
  OZR_API int32_t ozr_sparse_sypr_##w(int32_t stage, int32_t op, H* a, ozr_sparse_descriptor db, H* b, H** c);

#define OZR_SPARSE_SUMS_AND_DENSE_RESULTS(p, T, w, I, H)                                                              \
  /* alpha op(A) + B */                                                                                               \
  OZR_API int32_t ozr_sparse_##p##_add_##w(int32_t op, H* a, T alpha, H* b, H** c);                                   \
  /* C := alpha op(A) op(B) + beta C; also for CSC. Descriptors: GENERAL and NON_UNIT. */                             \
  OZR_API int32_t ozr_sparse_##p##_sp2md_##w(int32_t op_a, ozr_sparse_descriptor da, H* a, int32_t op_b,              \
                                             ozr_sparse_descriptor db, H* b, T alpha, T beta, T* c, int32_t layout,   \
                                             I ldc);                                                                  \
  /* The upper triangle of C := alpha X X^H + beta C; CSR only. */                                                    \
  OZR_API int32_t ozr_sparse_##p##_syrkd_##w(int32_t op, H* a, T alpha, T beta, T* c, int32_t layout, I ldc);         \
  /* All of C := alpha X B X^H + beta C with a dense B in C's layout; CSR only. */                                    \
  OZR_API int32_t ozr_sparse_##p##_syprd_##w(int32_t op, H* a, const T* b, int32_t layout_b, I ldb, T alpha, T beta,  \
                                             T* c, int32_t layout_c, I ldc);

/* ---- Least squares and square systems: A P = Q R ----
 * For a real CSR matrix with m rows and n <= m columns; x (n entries) makes |A x - b| (m entries) least. In one call:
 *
 *   ozr_sparse_d_qr_i4(OZR_SPARSE_PLAIN, a, general, OZR_SPARSE_BY_COLUMNS, 1, x, n, b, m);
 *
 * Or reorder once for a pattern, factorize for each set of values, and solve for each b:
 *
 *   ozr_sparse_qr_reorder_i4(a, general);
 *   ozr_sparse_d_qr_factorize_i4(a, NULL);
 *   ozr_sparse_d_qr_solve_i4(OZR_SPARSE_PLAIN, a, NULL, OZR_SPARSE_BY_COLUMNS, 1, x, n, b, m);
 *
 * The handle keeps the factors until the next reorder or factorize, or until it is destroyed. A call treats one
 * contiguous vector: layout, columns, ldx and ldb are only checked. Repeated entries add up. Entries of x for columns
 * without entries are not written. A row with many entries makes R dense in all their columns.
 *   NULL_ADDRESS    also: factorize without a good reorder, or a solve without a good factorize since
 *   INVALID_VALUE   m < n, or no entry; columns < 1, ldx or ldb < 0; solve or rsolve with a zero on the diagonal of R
 *   INTERNAL_ERROR  reorder of a complex handle, or of one without values
 *   NOT_SUPPORTED   not CSR, PLAIN and GENERAL; BY_ROWS with ldx > 1; BY_COLUMNS with columns > 1 */
enum ozr_sparse_qr_hint {
  /* The default. Columns that depend on others within rounding give a huge x, and no status. */
  OZR_SPARSE_QR_KEEP_COLUMNS = 0,
  /* Columns are dropped as long as at most 10 sqrt(m) epsilon of one's norm is independent of those before it in P, or
   * random errors of 4 epsilon of all norms could make them dependent. Those go that the others replace best. Their x
   * is 0; the residual is still the least, but x is not the shortest. */
  OZR_SPARSE_QR_DROP_COLUMNS = 1
};

#define OZR_SPARSE_QR_ANALYSIS(w, I, H)                                                                               \
  /* Holds from the next factorize on, across reorders too. */                                                        \
  OZR_API int32_t ozr_sparse_set_qr_hint_##w(H* a, int32_t hint);                                                     \
  OZR_API int32_t ozr_sparse_qr_reorder_##w(H* a, ozr_sparse_descriptor d);

#define OZR_SPARSE_QR(p, T, w, I, H)                                                                                  \
  /* Null: the handle's values. Others lie as these do. */                                                            \
  OZR_API int32_t ozr_sparse_##p##_qr_factorize_##w(H* a, const T* values);                                           \
  OZR_API int32_t ozr_sparse_##p##_qr_solve_##w(int32_t op, H* a, const T* unused, int32_t layout, I columns, T* x,   \
                                                I ldx, const T* b, I ldb);                                            \
  /* The first half of solve. x has m entries: those of Q^T b at the rows that carry a row of R, and 0 elsewhere. */  \
  OZR_API int32_t ozr_sparse_##p##_qr_qmult_##w(int32_t op, H* a, int32_t layout, I columns, T* x, I ldx, const T* b, \
                                                I ldb);                                                               \
  /* The second half: x := P inverse(R) b, for a b as qmult gives it. */                                              \
  OZR_API int32_t ozr_sparse_##p##_qr_rsolve_##w(int32_t op, H* a, int32_t layout, I columns, T* x, I ldx, const T* b,\
                                                 I ldb);                                                              \
  /* reorder, factorize and solve */                                                                                  \
  OZR_API int32_t ozr_sparse_##p##_qr_##w(int32_t op, H* a, ozr_sparse_descriptor d, int32_t layout, I columns, T* x, \
                                          I ldx, const T* b, I ldb);

/* ---- Eigenvalues and singular values ----
 * The k0 largest (which = "L") or smallest ("S", by sign) of a real CSR or BSR matrix. `general` needs both triangles
 * (INVALID_VALUE tells if they differ); half a matrix has OZR_SPARSE_SYMMETRIC with LOWER or UPPER:
 *
 *   int32_t pm[OZR_EIGEN_WORDS] = {0, 8, 0, 0, 0, 0, 1, 0, 0}, k;  // 8 digits; in single precision ask for 5
 *   double e[20], res[20], *x = malloc(sizeof(double) * n * 20);
 *   ozr_sparse_d_ev_i4("L", pm, a, general, 20, &k, e, x, res);
 *
 * e gets *k <= k0 values, ascending; res[i] and column i of x (N x k0 by columns; may be null) belong to e[i].
 * Krylov-Schur gives min(k0, N) pairs, all copies of multiple eigenvalues among them, also when it has reached its
 * limit: res tells. The contour road counts the eigenvalues in an interval at that end and finds all of them; they can
 * be fewer than k0. It gives INTERNAL_ERROR if it doesn't converge, or if all eigenvalues are equal.
 * gv, and ev on the contour road, factor a triangle: a symmetric type must say LOWER or UPPER, and NON_UNIT.
 * Calls repeat their results, and work with the values that the matrices have at the time. */
enum { OZR_EIGEN_WORDS = 9 };
enum ozr_eigen_param {
  OZR_EIGEN_DIGITS = 1,     /* t >= 1, no default: a residual's largest element is accepted below 10^(1-t) */
  OZR_EIGEN_METHOD = 2,     /* an ozr_eigen_method */
  OZR_EIGEN_BASIS = 3,      /* vectors of the Krylov basis; 0: by k0, more if it converges slowly */
  OZR_EIGEN_ITERATIONS = 4, /* their limit; 0 is overwritten by 10000, on the contour road by 60 */
  OZR_EIGEN_TERMS = 5,      /* of the polynomial that filters singular values on the contour road; 0: 1024 */
  OZR_EIGEN_VECTORS = 6,    /* Krylov-Schur: 1: vectors, confirmed by true residuals; 0: values only */
  /* 0: residuals relative to the eigenvalue, on the contour road to the interval's larger end; 1: absolute, except for
   * ev and gv on the contour road. One as small as rounding lets it be is accepted too, as for eigenvalues near 0;
   * a relative one is then told as below 10^(1-t), whatever its size. Small eigenvalues beside huge ones, such as
   * those of supports that a penalty holds, take factors of the matrix. Without memory for these, where the huge ones
   * are wanted, too, or beside a nearly dependent B, values may be wrong, and the residuals above 10^(1-t) say so. */
  OZR_EIGEN_ABSOLUTE = 7,
  OZR_EIGEN_TRUE_RESIDUALS = 8 /* Krylov-Schur: 1: in every iteration, beside the estimates */
};
/* AUTOMATIC is Krylov-Schur. The contour road is faster for a thousand and more eigenvalues that lie close together,
 * if the matrix has cheap factors: the lowest ones of a long chain or a large plane grid. Elsewhere it can be far
 * slower. */
enum ozr_eigen_method { OZR_EIGEN_AUTOMATIC = 0, OZR_EIGEN_KRYLOV_SCHUR = 1, OZR_EIGEN_CONTOUR = 2 };

#define OZR_SPARSE_EIGEN(p, T, w, I, H)                                                                               \
  /* A x = e x for a symmetric A; the vectors are orthonormal. */                                                     \
  OZR_API int32_t ozr_sparse_##p##_ev_##w(const char* which, I* pm, H* a, ozr_sparse_descriptor d, I k0, I* k, T* e,  \
                                          T* x, T* res);                                                              \
  /* A x = e B x for a symmetric A and a positive definite B, else NOT_SUPPORTED, which is like A in format, base and  \
   * descriptor. Vectors have any length. */                                                                          \
  OZR_API int32_t ozr_sparse_##p##_gv_##w(const char* which, I* pm, H* a, ozr_sparse_descriptor da, H* b,             \
                                          ozr_sparse_descriptor db, I k0, I* k, T* e, T* x, T* res);                  \
  /* The roots of the eigenvalues of A A^T (side = "L": left vectors in xl, N = rows) or of A^T A ("R": right vectors \
   * in xr, N = columns), with that operator's residuals. On the longer side its zero eigenvalues count. Squares lose \
   * the smallest: those below 2e-7 of the largest one, in single precision 4e-3, are inexact and may be missed. */   \
  OZR_API int32_t ozr_sparse_##p##_svd_##w(const char* which, const char* side, I* pm, H* a, ozr_sparse_descriptor d, \
                                           I k0, I* k, T* e, T* xl, T* xr, T* res);

#define OZR_SPARSE_PRECISION(...)                                                                                     \
  OZR_SPARSE_CREATORS(__VA_ARGS__) OZR_SPARSE_WITH_DENSE(__VA_ARGS__) OZR_SPARSE_SUMS_AND_DENSE_RESULTS(__VA_ARGS__)
#define OZR_SPARSE_WIDTH(...)                                                                                         \
  OZR_SPARSE_HANDLING(__VA_ARGS__) OZR_SPARSE_REQUESTS(__VA_ARGS__) OZR_SPARSE_PRODUCTS(__VA_ARGS__)                  \
  OZR_SPARSE_QR_ANALYSIS(__VA_ARGS__) OZR_SPARSE_QR(s, float, __VA_ARGS__) OZR_SPARSE_QR(d, double, __VA_ARGS__)      \
  OZR_SPARSE_EIGEN(s, float, __VA_ARGS__) OZR_SPARSE_EIGEN(d, double, __VA_ARGS__)                                    \
  OZR_SPARSE_PRECISION(s, float, __VA_ARGS__) OZR_SPARSE_PRECISION(d, double, __VA_ARGS__)                            \
  OZR_SPARSE_PRECISION(c, ozr_complex8, __VA_ARGS__) OZR_SPARSE_PRECISION(z, ozr_complex16, __VA_ARGS__)

OZR_SPARSE_WIDTH(i4, int32_t, ozr_sparse_matrix_i4)
OZR_SPARSE_WIDTH(i8, int64_t, ozr_sparse_matrix_i8)

/* clang-format on */

#ifdef __cplusplus
}
#endif

#endif
