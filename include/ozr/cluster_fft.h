/* One long complex transform in place, its data spread over the ranks of an MPI communicator.
 *
 * Of P ranks, rank r passes elements r n / P to (r + 1) n / P - 1, rounded down, and gets the same of the result. The
 * call is collective, and all ranks get the same status. The work is shared if P * P divides n; else rank 0 does it.
 * All ranks must call the same function with the same n, direction and communicator. Nothing checks that: if they
 * differ, the call waits forever or gives a wrong result.
 * Set the threads of each rank by OMP_NUM_THREADS: most of the shared work doesn't follow the library's own settings.
 *
 * direction 1: x[k] = sum of x[j] exp(-2 pi i j k / n); -1: exp(+...). No scaling.
 * comm is the address of a Fortran handle (MPI_Comm_c2f), or null for this process alone, without MPI. The last few
 * lengths up to 2^18 then need no new preparation. */
#ifndef OZR_CLUSTER_FFT_H
#define OZR_CLUSTER_FFT_H

#include "ozr/types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* x is as it was after a failure. */
enum ozr_cfft_status {
  OZR_CFFT_SUCCESS = 0,
  OZR_CFFT_NO_MEMORY = 1, /* or a rank's share is too large: 2^30 and more */
  OZR_CFFT_NO_MPI = 2     /* libozr_mpi.so is missing, or MPI isn't running */
};

OZR_API int32_t ozr_cfft_ztransform(int64_t n, ozr_complex16* x, int32_t direction, const int32_t* comm);
OZR_API int32_t ozr_cfft_ctransform(int64_t n, ozr_complex8* x, int32_t direction, const int32_t* comm);

#ifdef __cplusplus
}
#endif
#endif
