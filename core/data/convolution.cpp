// Convolution of two arrays: each thread computes a run of the results.
#include <algorithm>

#include "common/splits.h"
#include "core/service/call_report.h"
#include "ozr/data.h"
#include "ozr/threaders.h"

namespace {

struct Job {
  int64_t nx;
  const double* x;
  int64_t ny;
  const double* y;
  double* z;
};

void results_of_thread(int32_t thread, int32_t team, void* context) {
  const Job& job = *static_cast<const Job*>(context);
  const ozr::Range mine = ozr::block_split(job.nx + job.ny - 1, team, thread);
  for (int64_t k = mine.first; k < mine.end(); ++k) {
    double sum = 0;
    for (int64_t i = std::max<int64_t>(0, k - job.ny + 1); i <= std::min(k, job.nx - 1); ++i)
      sum += job.x[i] * job.y[k - i];
    job.z[k] = sum;
  }
}

}  // namespace

extern "C" void ozr_conv_dconvolve(int64_t nx, const double* x, int64_t ny, const double* y, double* z) {
  const ozr::core::CallReport report("ozr_conv_dconvolve");
  constexpr int64_t products_worth_threads = 100000;
  if (nx < 1 || ny < 1) return;
  Job job{nx, x, ny, y, z};
  if (ny > products_worth_threads / nx) ozr_conv_do_parallel(results_of_thread, &job);
  else results_of_thread(0, 1, &job);
}
