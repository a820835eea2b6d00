// Values of a broken line at many sites.
#include <algorithm>
#include <atomic>
#include <bit>
#include <cmath>
#include <limits>
#include <utility>

#include "common/builds.h"
#include "common/splits.h"
#include "common/vectors.h"
#include "core/service/call_report.h"
#include "core/service/data_call.h"
#include "core/service/regions.h"
#include "ozr/data.h"
#include "ozr/threaders.h"

namespace {

constexpr int together = 8;             // sites that are looked for side by side
constexpr int64_t worth_threads = 500;  // sites, among very many points

// The value of a piece between its ends. Half of it, doubled, since the difference of two huge numbers leaves the
// range. That goes for the places too, unless the line is `tame`; and a line to infinity is level.
template <class V>
[[gnu::always_inline]] inline V between(bool tame, V site, V from, V to, V start, V stop) {
  if (!tame) [[unlikely]] {
    constexpr double most = std::numeric_limits<double>::max();
    from = 0.5 * (from < -most ? V{} - most : from);
    to = 0.5 * (to > most ? V{} + most : to);
    site = 0.5 * site;
  }
  const V half = 0.5 * start + (site - from) / (to - from) * (0.5 * stop - 0.5 * start);
  return half + half;
}

// Piece p of the line lies between the points p and p + 1; the first and the last one also serve what lies beyond them.
struct Interpolation {
  int64_t n;
  const double *x, *y;
  int64_t count;
  const double* sites;
  double* values;
  int64_t* outside;
  int64_t pieces;
  std::atomic<int64_t> found{0};
  bool tame = x[0] > -0x1p1022 && x[n - 1] < 0x1p1022;

  int64_t last_piece() const { return n - 2; }

  // By halves without a branch, as every second one would be foreseen wrongly. Each step waits for the one before, so
  // several sites take theirs together. Unless such loops are unrolled, the compiler may put the branches back.
  void search(const double* site, int64_t first, int64_t last, int64_t* piece) const {
    const double* from[together];
    std::fill_n(from, together, x + first);
    int64_t points = last - first;  // those between two pieces
    for (int64_t half; (half = points / 2) > 0; points -= half)
#pragma GCC unroll together
      for (int k = 0; k < together; ++k) from[k] = from[k][half] <= site[k] ? from[k] + half : from[k];
#pragma GCC unroll together
    for (int k = 0; k < together; ++k) piece[k] = from[k] - x + ((points > 0) & (from[k][1] <= site[k]));
  }
  // The values there, again without a branch.
  void at(const double* site, const int64_t* piece, double* value) const {
    using Two = ozr::simd::Vector<double, 16>;  // which every processor has, so that values are the same as alone
    const auto ends = [piece](const double* of, int k, Two& first, Two& second) {
      const Two a = ozr::vector_at<16>(of + piece[k]), b = ozr::vector_at<16>(of + piece[k + 1]);
      first = __builtin_shufflevector(a, b, 0, 2);
      second = __builtin_shufflevector(a, b, 1, 3);
    };
    for (int k = 0; k < together; k += 2) {
      Two from, to, start, stop;
      ends(x, k, from, to);
      ends(y, k, start, stop);
      const Two place = ozr::vector_at<16>(site + k);
      const auto before = place <= from, after = place >= to;
      ozr::vector_at<16>(value + k) = after ? stop : before ? start : between(tame, place, from, to, start, stop);
    }
  }
  // The values at some sites, which often lie near the last ones. Gives the piece of the last one.
  int64_t block(const double* site, double* value, int64_t near) const {
    int64_t first = 0, end = last_piece();
    for (const int64_t reach : {0, 16}) {
      const int64_t from = std::max<int64_t>(near - reach, 0), to = std::min(near + reach, last_piece());
      bool inside = true;  // what is no number may be anywhere
#pragma GCC unroll together
      for (int k = 0; k < together; ++k)
        inside &= !(site[k] < x[from] && from > 0) & !(site[k] >= x[to + 1] && to < last_piece());
      if (!inside) continue;
      first = from, end = to;
      break;
    }
    int64_t piece[together];
    search(site, first, end, piece);
    at(site, piece, value);
    return piece[together - 1];
  }
};

OZR_HOT int64_t count_outside(const double* site, int64_t count, double least, double most) {
  int64_t inside = 0;
  for (int64_t i = 0; i < count; ++i) inside += (site[i] >= least) & (site[i] <= most);
  return count - inside;  // also what is no number
}

void list_outside(void* context, void* first, void* last, void*) {
  Interpolation& job = *static_cast<Interpolation*>(context);
  const double least = job.x[0], most = job.x[job.n - 1];
  int64_t* to = job.outside + job.found;
  for (auto* site = static_cast<const double*>(first); site != last; ++site)
    if (!(*site >= least && *site <= most)) *to++ = site - job.sites;
  job.found = to - job.outside;
}

void one_piece(int64_t p, int64_t, int64_t, void* context) {
  Interpolation& job = *static_cast<Interpolation*>(context);
  const ozr::Range mine = ozr::block_split(job.count, job.pieces, p);
  double* const sites = const_cast<double*>(job.sites);
  // Threads that list sites wait for those before them: only after all their values, unless these replace the sites.
  const auto note = [&] {
    const int64_t outside = count_outside(sites + mine.first, mine.count, job.x[0], job.x[job.n - 1]);
    if (!job.outside) job.found += outside;
    else if (outside) ozr_df_serv_threader_ordered(&job, sites + mine.first, sites + mine.end(), nullptr, list_outside);
  };
  const bool in_place = job.values == job.sites;
  if (in_place) note();
  int64_t i = mine.first, piece = 0;
  for (; i + together <= mine.end(); i += together) piece = job.block(job.sites + i, job.values + i, piece);
  if (const int64_t rest = mine.end() - i; rest > 0) {
    double last[together], found[together];
    for (int64_t k = 0; k < together; ++k) last[k] = job.sites[i + std::min(k, rest - 1)];
    job.block(last, found, piece);
    std::copy_n(found, rest, job.values + i);
  }
  if (!in_place) note();
}

}  // namespace

extern "C" int64_t ozr_df_dinterpolate(int64_t n, const double* x, const double* y, int64_t count, const double* sites,
                                       double* values, int64_t* outside) {
  const ozr::core::CallReport report("ozr_df_dinterpolate");
  if (n < 1 || count < 1) return 0;
  const double twice_x[] = {x[0], x[0]}, twice_y[] = {y[0], y[0]};
  if (n == 1) n = 2, x = twice_x, y = twice_y;
  double alone = 5e-4 * static_cast<double>((3 + std::bit_width(static_cast<uint64_t>(n))) * count);  // microseconds
  if (alone > 3 && std::is_sorted(sites, sites + std::min<int64_t>(count, 16)))
    alone = std::min(alone, 1.2e-3 * static_cast<double>(count) + 2.7e-3 * static_cast<double>(n));
  // All threads or one: the loop would end the others, and whoever needs them next had to start them again.
  const int64_t threads = count >= worth_threads ? ozr_df_serv_threader_get_num_threads_limit() : 1;
  const ozr::core::DataCall call(ozr::core::worth_a_team(alone, threads, {.late = 7}) ? threads : 1,
                                 {ozr::core::Elements::vector(count, sites, 1)}, alone);
  Interpolation job{n, x, y, count, sites, values, outside, call.threads()};
  const auto loop = outside ? ozr_df_serv_threader_for_ordered : ozr_df_serv_threader_for;
  loop(job.pieces, job.pieces, &job, one_piece);
  return job.found;
}
