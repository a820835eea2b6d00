// Convolution of two arrays: each thread computes a run of the results.
#include <algorithm>

#include "common/builds.h"
#include "common/splits.h"
#include "core/service/call_report.h"
#include "ozr/data.h"
#include "ozr/threaders.h"

namespace {

struct Convolution {
  int64_t nx;  // the shorter one
  const double* x;
  int64_t ny;
  const double* y;
  double* z;
};

// Some results at a time: each x adds a run of y to them, which goes in whole vectors.
OZR_HOT void results(const Convolution& job, int64_t first, int64_t end) {
  constexpr int64_t most = 512;
  for (; first < end; first += most) {
    const int64_t count = std::min(most, end - first);
    double sums[most];
    std::fill_n(sums, count, 0.0);
    for (int64_t i = std::max<int64_t>(0, first - job.ny + 1); i < std::min(first + count, job.nx); ++i) {
      const int64_t stop = std::min(count, i + job.ny - first);
      for (int64_t k = std::max<int64_t>(0, i - first); k < stop; ++k) sums[k] += job.x[i] * job.y[first - i + k];
    }
    std::copy_n(sums, count, job.z + first);
  }
}

void results_of_thread(int32_t thread, int32_t team, void* context) {
  const Convolution& job = *static_cast<const Convolution*>(context);
  const ozr::Range mine = ozr::block_split(job.nx + job.ny - 1, team, thread);
  results(job, mine.first, mine.end());
}

}  // namespace

extern "C" void ozr_conv_dconvolve(int64_t nx, const double* x, int64_t ny, const double* y, double* z) {
  const ozr::core::CallReport report("ozr_conv_dconvolve");
  constexpr int64_t products_worth_threads = 100000;
  if (nx < 1 || ny < 1) return;
  Convolution job{nx, x, ny, y, z};
  if (nx > ny) job = {ny, y, nx, x, z};
  if (ny > products_worth_threads / nx) ozr_conv_do_parallel(results_of_thread, &job);
  else results_of_thread(0, 1, &job);
}
