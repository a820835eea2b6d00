// Values of a broken line at many sites.
#include <algorithm>
#include <cmath>

#include "common/splits.h"
#include "core/service/call_report.h"
#include "ozr/data.h"
#include "ozr/threaders.h"

namespace {

constexpr int64_t fewest = 4096;  // sites of a thread

struct Interpolation {
  int64_t n;
  const double *x, *y;
  int64_t count;
  const double* sites;
  double* values;
  int64_t *outside, found, pieces;

  bool beyond(double site) const { return !(site >= x[0] && site <= x[n - 1]); }  // also one that is no number
  // The first point to the right of the site. Many sites lie near the one before, whose point was `last`.
  int64_t right_of(double site, int64_t last) const {
    constexpr int64_t near = 8;
    const int64_t first = std::max(last - near, int64_t{0}), end = std::min(last + near, n);
    if ((first == 0 || x[first] <= site) && (end == n || site < x[end - 1])) {
      while (last < end && x[last] <= site) ++last;
      while (last > first && site < x[last - 1]) --last;
      return last;
    }
    // By halves without a branch: for sites in no order, every second one would be foreseen wrongly.
    const double* part = x;
    int64_t points = n;
    for (int64_t half; (half = points / 2) > 0; points -= half) {
      __builtin_prefetch(part + half / 2);  // where either half continues, if memory is far
      __builtin_prefetch(part + half + half / 2);
      part += (part[half - 1] <= site) * half;
    }
    return part - x + (*part <= site);
  }
  double at(double site, int64_t& right) const {
    if (std::isnan(site)) return site;
    right = right_of(site, right);
    if (right == 0) return y[0];
    if (right == n) return y[n - 1];
    if (site == x[right - 1]) return y[right - 1];  // whatever the next value is
    const double share = (site - x[right - 1]) / (x[right] - x[right - 1]);
    return y[right - 1] + share * (y[right] - y[right - 1]);
  }
};

void note_outside(void* context, void* first, void* last, void*) {
  Interpolation& job = *static_cast<Interpolation*>(context);
  for (const auto* site = static_cast<const double*>(first); site != last; ++site) {
    if (!job.beyond(*site)) continue;
    if (job.outside) job.outside[job.found] = site - job.sites;
    ++job.found;
  }
}

// One for each thread: only after all its values does it wait for the threads before.
void one_piece(int64_t p, int64_t, int64_t, void* context) {
  Interpolation& job = *static_cast<Interpolation*>(context);
  const ozr::Range mine = ozr::block_split(job.count, job.pieces, p);
  int64_t right = 0;
  for (int64_t i = mine.first; i < mine.end(); ++i) job.values[i] = job.at(job.sites[i], right);
  double* const sites = const_cast<double*>(job.sites);
  ozr_df_serv_threader_ordered(&job, sites + mine.first, sites + mine.end(), nullptr, note_outside);
}

}  // namespace

extern "C" int64_t ozr_df_dinterpolate(int64_t n, const double* x, const double* y, int64_t count, const double* sites,
                                       double* values, int64_t* outside) {
  const ozr::core::CallReport report("ozr_df_dinterpolate");
  if (n < 1 || count < 1) return 0;
  const int64_t threads = ozr_df_serv_threader_get_num_threads_limit();
  const int64_t pieces = std::clamp<int64_t>(count / fewest, 1, std::max<int64_t>(threads, 1));
  Interpolation job{n, x, y, count, sites, values, outside, 0, pieces};
  ozr_df_serv_threader_for_ordered(pieces, pieces, &job, one_piece);
  return job.found;
}
