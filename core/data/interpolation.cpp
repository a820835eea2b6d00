// Values of a broken line at many sites.
#include <algorithm>

#include "core/service/call_report.h"
#include "ozr/data.h"
#include "ozr/threaders.h"

namespace {

constexpr int64_t block = 4096;  // sites

struct Job {
  int64_t n;
  const double *x, *y;
  int64_t count;
  const double* sites;
  double* values;
  int64_t *outside, found;

  bool beyond(double site) const { return site < x[0] || site > x[n - 1]; }
  double at(double site) const {
    const int64_t right = std::upper_bound(x, x + n, site) - x;
    if (right == 0) return y[0];
    if (right == n) return y[n - 1];
    const double share = (site - x[right - 1]) / (x[right] - x[right - 1]);
    return y[right - 1] + share * (y[right] - y[right - 1]);
  }
};

void note_outside(void* context, void* first, void* last, void*) {
  Job& job = *static_cast<Job*>(context);
  for (const auto* site = static_cast<const double*>(first); site != last; ++site) {
    if (!job.beyond(*site)) continue;
    if (job.outside) job.outside[job.found] = site - job.sites;
    ++job.found;
  }
}

void one_block(int64_t b, int64_t, int64_t, void* context) {
  Job& job = *static_cast<Job*>(context);
  const int64_t first = b * block, last = std::min(first + block, job.count);
  for (int64_t i = first; i < last; ++i) job.values[i] = job.at(job.sites[i]);
  ozr_df_serv_threader_ordered(&job, const_cast<double*>(job.sites + first), const_cast<double*>(job.sites + last),
                               nullptr, note_outside);
}

}  // namespace

extern "C" int64_t ozr_df_dinterpolate(int64_t n, const double* x, const double* y, int64_t count, const double* sites,
                                       double* values, int64_t* outside) {
  const ozr::core::CallReport report("ozr_df_dinterpolate");
  if (n < 1 || count < 1) return 0;
  Job job{n, x, y, count, sites, values, outside, 0};
  const int64_t blocks = (count + block - 1) / block;
  ozr_df_serv_threader_for_ordered(blocks, blocks, &job, one_block);
  return job.found;
}
