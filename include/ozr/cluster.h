/* The direct sparse solver with its factors spread over the ranks of an MPI communicator.
 *
 *   const int32_t comm = MPI_Comm_c2f(MPI_COMM_WORLD);
 *   ozr_qbx_lp64_cquorbex(handle, &one, &one, &type, &phase, &n, a, ia, ja, NULL, &one, params, &quiet, b, x, &error,
 *                         &comm);
 *
 * The first sixteen arguments, with types, phases, params and errors, are those of ozr/solver.h, but for this:
 * - Every call is collective, also OZR_SOLVER_RELEASE. Any number of ranks works. Each has its own handle and params,
 *   and all pass the same maxfct, mnum, type, phase, n, nrhs and input params, but for their ranges of rows.
 * - All ranks get the same error, whichever met it, and the same steps, replaced pivots and inertia. Only a rank that
 *   doesn't find libozr_mpi.so is alone with its OZR_CLUSTER_NO_MPI, while the others wait for it: call MPI_Abort then.
 * - perm, and a Schur complement in x, lie whole on rank 0. Only rank 0 prints and asks ozr_serv_progress.
 * - Each rank factors and solves on its calling thread: start one rank a core.
 * - OZR_SOLVER_MEMORY_MIB and OZR_SOLVER_FACTOR_MIB speak of this rank's share of a factor.
 * - It is made for several machines: on one, threads of the ordinary solver are twice as fast as ranks.
 * - Where only better pivots would do, rank 0 factors alone, if that takes no more than a quarter of its machine's
 *   memory. Larger systems of that kind, such as some flows with strong wind or long chains of equations, end in
 *   OZR_SOLVER_POOR_SOLUTION.
 * - To keep them few, the matrix is scaled at once, also if OZR_SOLVER_MATCHING is negative.
 * - The engines of one machine are not offered, nor OZR_SOLVER_REFACTOR_CHANGES, _ITERATE and _EXPORT, nor for real
 *   types _INVERTED_BLOCKS.
 * The library never starts or ends MPI. It reaches it through libozr_mpi.so, which is built where MPI is installed. */
#ifndef OZR_CLUSTER_H
#define OZR_CLUSTER_H

#include "ozr/solver.h"

#ifdef __cplusplus
extern "C" {
#endif

/* More entries of params, read by the analysis. */
enum ozr_cluster_param {
  OZR_CLUSTER_FORM = 39, /* an ozr_cluster_form */
  /* This rank's rows (block rows), counted from 1 in either base; none if last < first. Its ia has an entry for each
   * and one more, and begins at the base; ja holds global columns; its pieces of b and x have just these rows.
   * Ranges may come in any order and overlap: entries of A and b add up there, and each holder gets the row of x.
   * Every row must be in some range. Arrays that a rank doesn't hold may be null. */
  OZR_CLUSTER_FIRST_ROW = 40,
  OZR_CLUSTER_LAST_ROW = 41
};

/* Where the matrix, b and x lie. OZR_SOLVER_IN_PLACE needs the first or the third form. */
enum ozr_cluster_form {
  OZR_CLUSTER_ALL_ON_FIRST = 0, /* whole, on rank 0 */
  OZR_CLUSTER_X_ON_FIRST = 1,   /* matrix and b in ranges, x whole on rank 0 */
  OZR_CLUSTER_ALL_IN_RANGES = 2,
  OZR_CLUSTER_X_EVERYWHERE = 3 /* matrix and b in ranges, x whole on every rank */
};

/* For params[OZR_SOLVER_ENGINE]; 0 takes the first that offers all that is asked. */
enum ozr_cluster_engine {
  OZR_CLUSTER_ENGINE_BLOCK = 6, /* rank 0 analyses and deals the work out; blocks of both kinds */
  OZR_CLUSTER_ENGINE_RECORD = 7 /* the ranks analyse together; partial solves, Schur complement, out of core */
};

enum { OZR_CLUSTER_NO_MPI = -24 }; /* an error: comm is given, but libozr_mpi.so is missing or MPI isn't running */

/* comm: the address of a Fortran handle (MPI_Comm_c2f), the same from the analysis to the release; null for this
 * process alone, without MPI. */
OZR_API void ozr_qbx_lp64_cquorbex(void* handle, const int32_t* maxfct, const int32_t* mnum, const int32_t* type,
                                   const int32_t* phase, const int32_t* n, const void* values, const int32_t* ia,
                                   const int32_t* ja, int32_t* perm, const int32_t* nrhs, int32_t* params,
                                   const int32_t* msglvl, void* b, void* x, int32_t* error, const int32_t* comm);
/* The same with 64-bit integers. */
OZR_API void ozr_qbx_cquorbex(void* handle, const int64_t* maxfct, const int64_t* mnum, const int64_t* type,
                              const int64_t* phase, const int64_t* n, const void* values, const int64_t* ia,
                              const int64_t* ja, int64_t* perm, const int64_t* nrhs, int64_t* params,
                              const int64_t* msglvl, void* b, void* x, int64_t* error, const int32_t* comm);

#ifdef __cplusplus
}
#endif
#endif
