/* The direct sparse solver: A x = b for a square sparse A, by Cholesky, LDL or LU factors. A solution is good, or the
 * call says that it is poor; no parameter changes that.
 *
 *   void* handle[OZR_SOLVER_WORDS] = {0};
 *   int32_t params[OZR_SOLVER_WORDS] = {0};               // zero always means the solver's choice
 *   int32_t ia[] = {1, 3, 5, 6}, ja[] = {1, 2, 2, 3, 3};  // rows of the upper triangle, counted from 1
 *   double a[] = {2, -1, 2, -1, 2}, b[] = {1, 0, 1}, x[3];
 *   int32_t n = 3, one = 1, quiet = 0, type = OZR_SOLVER_REAL_DEFINITE, phase = OZR_SOLVER_ANALYSE_FACTOR_SOLVE, error;
 *   ozr_qbx_lp64_quorbex(handle, &one, &one, &type, &phase, &n, a, ia, ja, NULL, &one, params, &quiet, b, x, &error);
 *   phase = OZR_SOLVER_RELEASE;
 *   ozr_qbx_lp64_quorbex(handle, &one, &one, &type, &phase, &n, a, ia, ja, NULL, &one, params, &quiet, b, x, &error);
 *
 * Analyse a pattern once, factor for each set of values, solve for each right side. Different handles may work side
 * by side; one handle serves one call at a time. Threads are those of OZR_DOMAIN_QUORBEX (ozr/serv.h) and may change
 * between calls; any number of them gives the same bits. After any error the handle can still be used or released. */
#ifndef OZR_SOLVER_H
#define OZR_SOLVER_H

#include "ozr/types.h"

#ifdef __cplusplus
extern "C" {
#endif

enum { OZR_SOLVER_WORDS = 64 }; /* of the handle and of params */

/* All but the general types give their upper triangle; an entry below the diagonal is an error. (The lower triangle
 * of a real matrix, by columns, lies in the same arrays as the upper one by rows.) */
enum ozr_solver_type {
  OZR_SOLVER_REAL_DEFINITE = 2, /* symmetric positive definite */
  OZR_SOLVER_REAL_SYMMETRIC = -2,
  OZR_SOLVER_REAL_GENERAL = 11,    /* 1 means the same */
  OZR_SOLVER_COMPLEX_DEFINITE = 4, /* Hermitian positive definite */
  OZR_SOLVER_COMPLEX_HERMITIAN = -4,
  OZR_SOLVER_COMPLEX_SYMMETRIC = 6,
  OZR_SOLVER_COMPLEX_GENERAL = 13 /* 3 means the same */
};

enum ozr_solver_phase {
  OZR_SOLVER_ANALYSE = 11, /* reads the values too; starts the handle anew */
  OZR_SOLVER_FACTOR = 22,  /* new values in the same places; keeps the order and the matching of the analysis */
  OZR_SOLVER_SOLVE = 33,   /* doesn't read the matrix */
  OZR_SOLVER_ANALYSE_FACTOR = 12,
  OZR_SOLVER_ANALYSE_FACTOR_SOLVE = 13,
  OZR_SOLVER_FACTOR_SOLVE = 23,
  /* The stages of a solve: each fed with the result of the last, they give what OZR_SOLVER_SOLVE does. For definite
   * types they are those with the factors L and L^T (or L^H), unrefined. All other factors may be exchanged for better
   * ones at any time, so there one stage solves the whole system, and the others copy: for general types the last, for
   * symmetric and Hermitian ones the second. OZR_SOLVER_SCHUR has stages of its own. */
  OZR_SOLVER_FORWARD = 331,
  OZR_SOLVER_DIAGONAL = 332, /* a copy where the factors have no diagonal matrix */
  OZR_SOLVER_BACKWARD = 333,
  OZR_SOLVER_RELEASE = -1 /* frees all, zeroes the handle and reads nothing else */
};

/* Entries of params, counted from 0 (in Fortran add 1): read by the analysis (A) or by each solve (S), or written
 * (out). All others are ignored. Where a given order, 1 x 1 pivots, no matching or values unlike the analysed ones
 * leave a matrix without good pivots, its factor comes from a new analysis with the solver's own choices. Later
 * factorizations begin with that one. Some Schur complements, and solutions of a few systems near to singular ones,
 * come from LU, which counts no eigenvalues. Where signs are unknown, as those of eigenvalues that are as small as
 * rounding errors, the call says 0 of each. Rarely, but more often in single precision, such a one is counted with the
 * wrong sign. */
enum ozr_solver_param {
  OZR_SOLVER_IN_PLACE = 5,    /* S: nonzero: the solution replaces b, and x is not used */
  OZR_SOLVER_STEPS_TAKEN = 6, /* out: steps of refinement or of OZR_SOLVER_ITERATE */
  /* S: 0 refines until the backward error is near that of rounding, else the solution is poor. k > 0 allows at most k
   * steps, and negative none, but up to three are taken before the matrix is factored again for better pivots, which
   * takes far longer, unless hundreds of solves repay it. With such a limit a solution counts as poor only if half of
   * its digits are wrong: if the backward error is above 1.5e-8, or in single precision 3.5e-4. General types in memory
   * rarely come near that, as they are refined or factored again before. */
  OZR_SOLVER_REFINEMENT = 7,
  OZR_SOLVER_OPERATOR = 11,        /* S: an ozr_solver_operator */
  OZR_SOLVER_MATCHING = 12,        /* A: negative: no large entries move to the diagonal, and only a second
                                      factorization, for want of good pivots, scales the matrix */
  OZR_SOLVER_REPLACED_PIVOTS = 13, /* out: pivots that may have been nothing but rounding errors */
  OZR_SOLVER_PIVOTING = 20,        /* A: 2: only 1 x 1 pivots */
  OZR_SOLVER_POSITIVE = 21,        /* out: positive eigenvalues, for the real symmetric and the Hermitian types;
                                      with OZR_SOLVER_SCHUR_ONLY those of the rows without marks */
  OZR_SOLVER_NEGATIVE = 22,        /* out: negative ones */
  OZR_SOLVER_SINGLE = 27,          /* A: 1: values, b and x are in single precision. A system that this doesn't solve
                                      is factored in double precision, which takes twice the memory. */
  OZR_SOLVER_PARTIAL = 30,         /* A: an ozr_solver_partial; perm[i] = 1 marks row i, and at least one is marked */
  OZR_SOLVER_ZERO_BASED = 34,      /* A: nonzero: ia, ja and an order in perm count from 0, else from 1 */
  /* A: an ozr_solver_schur; perm[i] = 1 marks row i. Factoring writes the Schur complement S of the marked rows, in
   * ascending order, to x by rows, so it can't be combined with a solve in one call. OZR_SOLVER_FORWARD leaves the
   * right side for S in the marked rows, and OZR_SOLVER_BACKWARD expects their solution there: with
   * OZR_SOLVER_SCHUR_ONLY the stage between them is yours, and OZR_SOLVER_DIAGONAL isn't offered. Where the other rows
   * alone are singular, or nearly so, or a large S loses more than half of its digits as its terms cancel, factoring
   * gives OZR_SOLVER_POOR_SOLUTION, or a stage does if S keeps its digits but x would lose half of them. If entries of
   * S differ by many powers of ten, solve with it by LU that scales and refines, as LAPACK's ?gesvx does: plain LU can
   * lose x, though S is right. OZR_SOLVER_BACKWARD judges and corrects x by the right sides of the last
   * OZR_SOLVER_FORWARD, so take the same ones through all stages before you begin others. */
  OZR_SOLVER_SCHUR = 35,
  /* A: k > 1: the matrix has n rows of k x k blocks, each stored by rows with base 0 and by columns with base 1.
   * Of a symmetric diagonal block the upper triangle is read; perm has an entry for each block row.
   * -p: the matrix is given as usual, and neighbouring rows that are p % alike are treated as blocks. */
  OZR_SOLVER_BLOCKS = 36,
  OZR_SOLVER_REFACTOR_CHANGES = 38, /* A: 1: factor again only what changed values reach; double precision */
  OZR_SOLVER_INVERTED_BLOCKS = 42,  /* A: 1: keep inverses of diagonal blocks, in memory; ignored for complex types */
  OZR_SOLVER_ENGINE = 44,           /* A: an ozr_solver_engine */
  OZR_SOLVER_MEMORY_MIB = 45,       /* A: out of core, MiB of factor values in memory (0: 1024), raised if too few */
  OZR_SOLVER_FACTOR_MIB = 46,       /* out, after the analysis: MiB of one factor, rounded up */
  OZR_SOLVER_ORDER = 47,            /* A: an ozr_solver_order; perm[k] is the row eliminated k-th. Not with marks. */
  /* S: d > 0: read new values, and solve to d digits by conjugate gradients squared on the old factor. A poor solution
   * then says, as a rule, that this factor no longer serves: factor the new values. */
  OZR_SOLVER_ITERATE = 48,
  OZR_SOLVER_EXPORT = 49, /* A: an ozr_solver_export */
  /* A: nonzero: factors lie in a file without a name, in the folder OZR_QUORBEX_FOLDER, else TMPDIR, else /tmp.
   * For factors that don't fit in memory (see OZR_SOLVER_FACTOR_MIB). Each solve, and each step of refinement, reads
   * the file twice: give many right sides at once. A folder that can't be written or a full disk is a file error.
   * The few systems that need better pivots are factored in memory, and are poor solutions if that takes more than
   * OZR_SOLVER_MEMORY_MIB: 1.5 times OZR_SOLVER_FACTOR_MIB for general types, 3 times for others. */
  OZR_SOLVER_OUT_OF_CORE = 59
};

enum ozr_solver_operator { OZR_SOLVER_PLAIN = 0, OZR_SOLVER_CONJUGATE_TRANSPOSED = 1, OZR_SOLVER_TRANSPOSED = 2 };

enum ozr_solver_partial {
  OZR_SOLVER_MARKED_B_AND_X = 1,
  OZR_SOLVER_MARKED_B = 2, /* b counts as zero outside the marks */
  OZR_SOLVER_MARKED_X = 3  /* only the marked rows of x are computed */
};

enum ozr_solver_schur {
  OZR_SOLVER_SCHUR_ONLY = 1,
  OZR_SOLVER_SCHUR_FACTORED = 2 /* S is factored too: OZR_SOLVER_DIAGONAL solves with it, OZR_SOLVER_SOLVE works */
};

enum ozr_solver_order { OZR_SOLVER_ORDER_GIVEN = 1, OZR_SOLVER_ORDER_RETURNED = 2 };

/* Addresses in the handle after each factorization. The arrays are the solver's, and live until the next one. */
enum ozr_solver_export {
  /* handle[8]: the diagonal of A; handle[9]: the pivots, by column of A. Indefinite types take 2 x 2 pivots as well,
   * of which these are the diagonals. The product of all is the determinant for definite types, for general ones up to
   * its sign, and for others not at all. */
  OZR_SOLVER_EXPORT_DIAGONALS = 1,
  OZR_SOLVER_EXPORT_SPARSE_SCHUR = 2 /* in place of x. handle[8], [9], [10]: row starts and columns from 0, values;
                                        the lower triangle, unless the type is general */
};
enum { OZR_SOLVER_FIRST_EXPORT = 8 };

/* All engines compute the same factors; they differ in how threads share the work, and in what they offer.
 * 0 takes the first that offers all that is asked. Blocks are only a wish: without them scalar storage is used. */
enum ozr_solver_engine {
  /* Threads take supernodes from one list. The fastest as a rule, for small systems too. Partial solves, Schur
   * complement, diagonals. */
  OZR_SOLVER_ENGINE_LIST = 1,
  /* Each thread has a subtree of its own, and groups of threads share what lies above. Partial solves. */
  OZR_SOLVER_ENGINE_TREE = 2,
  /* Factors and solves in one parallel region. For OZR_SOLVER_REFACTOR_CHANGES, which pays where few neighbouring rows
   * change between factorizations; the solver finds them. Double precision only. */
  OZR_SOLVER_ENGINE_FUSED = 3,
  /* The same on the calling thread alone: for programs that give a system to each of their own threads. */
  OZR_SOLVER_ENGINE_FUSED_SERIAL = 4,
  /* Schedules as the first does. For all that is out of core, the sparse Schur complement, and inverted blocks. With
   * OZR_SOLVER_REFINEMENT = k it takes exactly k steps if elimination hardly made entries grow, else as the others. */
  OZR_SOLVER_ENGINE_RECORD = 5
};

enum ozr_solver_error {
  OZR_SOLVER_SUCCESS = 0,
  /* An argument, index, order or entry of params; a value that is not finite; n or type unlike the analysis. Mostly
   * indices from 0 without OZR_SOLVER_ZERO_BASED, or a lower triangle: of a symmetric matrix give the upper one. With
   * msglvl 1 the solver prints what is wrong. */
  OZR_SOLVER_BAD_INPUT = -1,
  OZR_SOLVER_NO_MEMORY = -2, /* or a matrix with too many entries or rows */
  OZR_SOLVER_NOT_DEFINITE = -4,
  OZR_SOLVER_FILE_ERROR = -11,
  OZR_SOLVER_STOPPED = -13,     /* by ozr_serv_progress (ozr/serv.h) */
  OZR_SOLVER_NOT_READY = -21,   /* no analysis, or no valid factor */
  OZR_SOLVER_NOT_OFFERED = -22, /* no engine offers this combination */
  /* x is written, but it doesn't solve the system: as a rule the matrix is singular, or nearly so. */
  OZR_SOLVER_POOR_SOLUTION = -23
};

/* handle   OZR_SOLVER_WORDS pointers, zero before the first call, else most calls give OZR_SOLVER_BAD_INPUT
 * maxfct   factors that one analysis holds at a time; mnum, from 1, picks the one to compute or to solve with
 * values, ia, ja   the matrix in compressed rows, counted from where OZR_SOLVER_ZERO_BASED says: ia[0] must be that.
 *          Rows may be unsorted, repeated entries add up, diagonal entries may be missing. Never written. With 32-bit
 *          integers, fewer than 2^30 entries and rows; with 64-bit ones, fewer than 2^31 - 1 rows, unless perm has
 *          their order.
 * perm     marks or an order, where params ask for them
 * msglvl   0 prints nothing, 1 progress and statistics
 * b, x     nrhs columns, one after the other
 * An array that a call doesn't need may be null. n = 0 and nrhs = 0 succeed. */
OZR_API void ozr_qbx_lp64_quorbex(void* handle, const int32_t* maxfct, const int32_t* mnum, const int32_t* type,
                                  const int32_t* phase, const int32_t* n, const void* values, const int32_t* ia,
                                  const int32_t* ja, int32_t* perm, const int32_t* nrhs, int32_t* params,
                                  const int32_t* msglvl, void* b, void* x, int32_t* error);
/* The same with 64-bit integers. A handle keeps to one of the two. */
OZR_API void ozr_qbx_quorbex(void* handle, const int64_t* maxfct, const int64_t* mnum, const int64_t* type,
                             const int64_t* phase, const int64_t* n, const void* values, const int64_t* ia,
                             const int64_t* ja, int64_t* perm, const int64_t* nrhs, int64_t* params,
                             const int64_t* msglvl, void* b, void* x, int64_t* error);

#ifdef __cplusplus
}
#endif
#endif
