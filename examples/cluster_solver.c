/* Poisson's equation on a cube, solved by all ranks of MPI. Each makes its own rows, and gets these of the solution. */
#include <math.h>
#include <mpi.h>
#include <stdio.h>
#include <stdlib.h>

#include "ozr/cluster.h"

/* Gives each rank a block of consecutive rows with a right side made for a solution of ones, then
   lets all ranks analyse, factor and solve together. The same handle and params go into a second
   call, which releases the solver before MPI ends. The exit code of a rank judges its own rows
   only. */
int main(int argc, char** argv) {
  int rank, ranks, granted;
  MPI_Init_thread(&argc, &argv, MPI_THREAD_FUNNELED, &granted);
  MPI_Comm_rank(MPI_COMM_WORLD, &rank);
  MPI_Comm_size(MPI_COMM_WORLD, &ranks);
  /* Multiplying before dividing makes each block end where the next one begins: on 7 ranks, rank 0
     has rows 0 to 3856 and rank 1 starts at 3857. */
  const int32_t side = 30, n = side * side * side, first = rank * n / ranks, rows = (rank + 1) * n / ranks - first;
  const size_t room = (size_t)rows;
  int32_t *ia = malloc((room + 1) * sizeof *ia), *ja = malloc(4 * room * sizeof *ja), count = 0;
  double *a = malloc(4 * room * sizeof *a), *b = malloc(room * sizeof *b), *x = malloc(room * sizeof *x);

  /* The upper triangle, and the right side whose solution is all ones. */
  for (int32_t k = 0, i = first; k < rows; ++k, ++i) {
    ia[k] = count;
    ja[count] = i;
    a[count++] = b[k] = 6;
    for (int32_t step = 1; step < n; step *= side) {
      /* A lower neighbour counts in the row sum but is not stored. Row 0 has none, so its b is 6 -
         3 = 3. */
      if (i / step % side > 0) b[k] -= 1;
      if (i / step % side == side - 1) continue;
      ja[count] = i + step;
      b[k] += a[count++] = -1;
    }
  }
  ia[rows] = count;

  void* handle[OZR_SOLVER_WORDS] = {0};
  int32_t params[OZR_SOLVER_WORDS] = {0}, phase = OZR_SOLVER_ANALYSE_FACTOR_SOLVE, error;
  params[OZR_SOLVER_ZERO_BASED] = 1;
  params[OZR_CLUSTER_FORM] = OZR_CLUSTER_ALL_IN_RANGES;
  /* The range counts from one and includes its end, though ia and ja count from zero. */
  params[OZR_CLUSTER_FIRST_ROW] = first + 1;
  params[OZR_CLUSTER_LAST_ROW] = first + rows;
  const int32_t one = 1, quiet = 0, type = OZR_SOLVER_REAL_DEFINITE, comm = MPI_Comm_c2f(MPI_COMM_WORLD);
  ozr_qbx_lp64_cquorbex(handle, &one, &one, &type, &phase, &n, a, ia, ja, NULL, &one, params, &quiet, b, x, &error,
                        &comm);
  /* After an error the comparison is skipped, and infinity makes the exit code 1. */
  double worst = error ? INFINITY : 0;
  for (int32_t k = 0; k < rows && !error; ++k)
    if (fabs(x[k] - 1) > worst) worst = fabs(x[k] - 1);
  printf("rank %d: %d MiB of the factor, largest error %.1e\n", rank, params[OZR_SOLVER_FACTOR_MIB], worst);

  phase = OZR_SOLVER_RELEASE;
  ozr_qbx_lp64_cquorbex(handle, &one, &one, &type, &phase, &n, a, ia, ja, NULL, &one, params, &quiet, b, x, &error,
                        &comm);
  free(ia), free(ja), free(a), free(b), free(x);
  MPI_Finalize();
  return worst > 1e-10;
}
