// As bench_solver, on the ranks of MPI. The MiB are those of the largest rank.
//   scripts/ranks 4 bench_cluster_solver cube 60 [44=7]
#define OMPI_SKIP_MPICXX
#include <mpi.h>

#include "ozr/cluster.h"
#include "solver_runs.h"

struct AllRanks {
  static void solve(auto... arguments) {
    const int32_t comm = MPI_Comm_c2f(MPI_COMM_WORLD);
    ozr_qbx_lp64_cquorbex(arguments..., &comm);
  }
  static double largest(double figure) {
    MPI_Allreduce(MPI_IN_PLACE, &figure, 1, MPI_DOUBLE, MPI_MAX, MPI_COMM_WORLD);
    return figure;
  }
  static bool speaks() {
    int rank;
    MPI_Comm_rank(MPI_COMM_WORLD, &rank);
    return rank == 0;
  }
};

int main(int count, char** words) {
  int granted;
  MPI_Init_thread(&count, &words, MPI_THREAD_FUNNELED, &granted);
  const int status = ozr::bench::measure_as_told<AllRanks>(count, words);
  MPI_Finalize();
  return status;
}
