// Values of a broken line at many sites.
#include <algorithm>
#include <cmath>

#include "common/splits.h"
#include "core/service/call_report.h"
#include "ozr/data.h"
#include "ozr/threaders.h"

namespace {

constexpr int64_t fewest = 4096;  // sites of a thread
constexpr int64_t together = 16;  // sites looked for at once

struct Interpolation {
  int64_t n;
  const double *x, *y;
  int64_t count;
  const double* sites;
  double* values;
  int64_t *outside, found, pieces;

  bool beyond(double site) const { return !(site >= x[0] && site <= x[n - 1]); }  // also one that is no number
  bool is_before(double site, int64_t right) const {
    return (right == 0 || x[right - 1] <= site) && (right == n || site < x[right]);
  }
  // Those that follow look for the first point to the right of a site. Many sites lie near the one before, whose point
  // was `right`; -1 if it lies further off.
  int64_t walk(double site, int64_t right) const {
    constexpr int64_t near = 8;
    if (n < 2 * near) return -1;  // so few points are searched sooner
    const int64_t first = std::max(right - near, int64_t{0}), end = std::min(right + near, n);
    if ((first > 0 && !(x[first] <= site)) || (end < n && !(site < x[end - 1]))) return -1;
    while (right < end && x[right] <= site) ++right;
    while (right > first && site < x[right - 1]) --right;
    return right;
  }
  // By halves without a branch: for sites in no order, every second one would be foreseen wrongly. Each step waits for
  // the one before, so several sites take theirs together.
  void search(const double* site, int64_t* right) const {
    const double* part[together];
    std::fill_n(part, together, x);
    int64_t points = n;
    for (int64_t half; (half = points / 2) > 0; points -= half)
      for (int k = 0; k < together; ++k) part[k] += (part[k][half - 1] <= site[k]) * half;
    for (int k = 0; k < together; ++k) right[k] = part[k] - x + (*part[k] <= site[k]);
  }
  double at(double site, int64_t right) const {
    if (std::isnan(site)) return site;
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
  for (int64_t i = mine.first, last = 0; i < mine.end();) {
    const double* const site = job.sites + i;
    if (job.is_before(*site, last)) {  // by far the usual case, and no step waits for the one before
      job.values[i++] = job.at(*site, last);
      continue;
    }
    if (const int64_t near = job.walk(*site, last); near >= 0) {
      job.values[i++] = job.at(*site, last = near);
      continue;
    }
    if (mine.count < together) {  // calls in a row often ask for neighbours, which branches foresee
      last = std::upper_bound(job.x, job.x + job.n, *site) - job.x;
      job.values[i++] = job.at(*site, last);
      continue;
    }
    int64_t right[together];
    const int64_t first = std::min(i, mine.end() - together);  // the last ones with some before them
    job.search(job.sites + first, right);
    for (; i < first + together; ++i) job.values[i] = job.at(job.sites[i], last = right[i - first]);
  }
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
