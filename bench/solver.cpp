// The direct solver through its user's entry: seconds of analysis, factorization and solve (the best of some runs
// each), the factor's MiB, the process's peak, and the backward error.
//   bench_solver                                    all problems at their usual size
//   bench_solver PROBLEM SIZE [ENTRY=VALUE ...]     one, with entries of params: 44=2 takes engine 2, 36=-80 blocks
// With 38=1, "factor" is the time after a change in four neighbouring rows; the whole one is that of 44=3.
// Threads are set as for any program. The peak is that of all problems so far.
#include "solver_runs.h"

struct OneMachine {
  static constexpr auto solve = ozr_qbx_lp64_quorbex;
  static double largest(double figure) { return figure; }
  static bool speaks() { return true; }
};

int main(int count, char** words) { return ozr::bench::measure_as_told<OneMachine>(count, words); }
