// Values of a broken line at many sites.
#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>

#include "common/builds.h"
#include "common/splits.h"
#include "common/vectors.h"
#include "core/service/call_report.h"
#include "core/service/regions.h"
#include "core/service/waking.h"
#include "ozr/data.h"
#include "ozr/threaders.h"

namespace {

constexpr int64_t fewest = 4096;  // sites of a thread
constexpr int64_t together = 16;  // sites looked for at once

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
  int64_t *outside, found, pieces;
  bool tame = x[0] > -0x1p1022 && x[n - 1] < 0x1p1022;

  int64_t last_piece() const { return n - 2; }

  // Steps from the piece of one site to that of the next, which lies near.
  int64_t step(double site, int64_t piece) const {
    for (const int64_t last = last_piece(); piece < last && x[piece + 1] <= site;) ++piece;
    while (piece > 0 && site < x[piece]) --piece;
    return piece;
  }
  bool is_near(double site, int64_t piece, int64_t steps) const {
    return (piece - steps <= 0 || x[piece - steps] <= site) &&
           (piece + steps >= last_piece() || site < x[piece + steps + 1]);
  }
  // By halves without a branch: for sites in no order, every second one would be foreseen wrongly. Each step waits for
  // the one before, so several sites take theirs together.
  void search(const double* site, int64_t* piece) const {
    constexpr int in_registers = 8;
    for (int group = 0; group < together; group += in_registers, site += in_registers, piece += in_registers) {
      const double* from[in_registers];
      std::fill_n(from, in_registers, x);
      int64_t points = last_piece();  // those between two pieces
      for (int64_t half; (half = points / 2) > 0; points -= half)
        for (int k = 0; k < in_registers; ++k) from[k] = from[k][half] <= site[k] ? from[k] + half : from[k];
      for (int k = 0; k < in_registers; ++k) piece[k] = from[k] - x + (points > 0 && from[k][1] <= site[k]);
    }
  }
  // The values there, again without a branch.
  void at(const double* site, const int64_t* piece, double* value) const {
    const auto ends = [piece](const double* of, int k, Two& first, Two& second) {
      const Two a = ozr::vector_at<16>(of + piece[k]), b = ozr::vector_at<16>(of + piece[k + 1]);
      first = __builtin_shufflevector(a, b, 0, 2);
      second = __builtin_shufflevector(a, b, 1, 3);
    };
    for (int k = 0; k < together; k += 2) {
      Two from, to, start, stop;
      ends(x, k, from, to);
      ends(y, k, start, stop);
      put(site + k, from, to, start, stop, value + k);
    }
  }
  void at(const double* site, int64_t piece, double* value) const {
    const Two all{}, from = all + x[piece], to = all + x[piece + 1], start = all + y[piece], stop = all + y[piece + 1];
    for (int k = 0; k < together; k += 2) put(site + k, from, to, start, stop, value + k);
  }
  // The values at `together` sites. Gives the piece of the last one, near which the next ones are sought.
  int64_t block(const double* site, double* value, int64_t near) const {
    constexpr int last = together - 1;
    int64_t piece[together];
    if (is_near(site[0], near, together) && is_near(site[last], near, 4 * together) && ascend_or_descend(site)) {
      piece[0] = near = step(site[0], near);
      const int64_t end = piece[last] = step(site[last], near);
      if (near == end) return at(site, near, value), end;
      const auto follow = [&](auto go) {
        for (int k = 1; k < last; ++k) go(site[k]), piece[k] = near;
      };
      if (near < end)
        follow([&, from = x](double at) {
          for (; near < end && from[near + 1] <= at;) ++near;
        });
      else
        follow([&, from = x](double at) {
          for (; near > end && at < from[near];) --near;
        });
    } else {
      search(site, piece);
    }
    at(site, piece, value);
    return piece[last];
  }
  int64_t alone(double site, double* value, int64_t piece) const {
    if (!(x[piece] <= site && site < x[piece + 1]))
      piece = is_near(site, piece, 8) ? step(site, piece) : std::upper_bound(x + 1, x + n - 1, site) - (x + 1);
    const double from = x[piece], to = x[piece + 1], start = y[piece], stop = y[piece + 1];
    *value = site >= to ? stop : site <= from ? start : between(tame, site, from, to, start, stop);
    return piece;
  }

 private:
  using Two = ozr::simd::Vector<double, 16>;  // which every processor has, so that values are the same as alone
  [[gnu::always_inline]] void put(const double* site, Two from, Two to, Two start, Two stop, double* value) const {
    const Two place = ozr::vector_at<16>(site);
    const auto before = place <= from, after = place >= to;
    ozr::vector_at<16>(value) = after ? stop : before ? start : between(tame, place, from, to, start, stop);
  }
  static bool ascend_or_descend(const double* site) {
    auto up = ozr::simd::Indices<double, 16>{} - 1, down = up;
    for (int k = 0; k < together - 1; k += 2) {
      const int at = std::min<int>(k, together - 3);
      const Two these = ozr::vector_at<16>(site + at), next = ozr::vector_at<16>(site + at + 1);
      up &= these <= next, down &= these >= next;
    }
    return (up[0] & up[1]) | (down[0] & down[1]);
  }
};

OZR_HOT int64_t count_outside(const double* site, int64_t count, double least, double most) {
  int64_t inside = 0;
  for (int64_t i = 0; i < count; ++i) inside += (site[i] >= least) & (site[i] <= most);
  return count - inside;  // also what is no number
}

void note_outside(void* context, void* first, void* last, void*) {
  Interpolation& job = *static_cast<Interpolation*>(context);
  const auto* site = static_cast<const double*>(first);
  const double least = job.x[0], most = job.x[job.n - 1];
  int64_t left = count_outside(site, static_cast<const double*>(last) - site, least, most);
  job.found += left;
  if (!job.outside) return;
  for (int64_t* to = job.outside + job.found - left; left > 0; ++site)
    if (!(*site >= least && *site <= most)) *to++ = site - job.sites, --left;
}

// One for each thread: only after all its values does it wait for the threads before, unless they replace the sites.
void one_piece(int64_t p, int64_t, int64_t, void* context) {
  Interpolation& job = *static_cast<Interpolation*>(context);
  const ozr::Range mine = ozr::block_split(job.count, job.pieces, p);
  const auto note = [&] {
    double* const sites = const_cast<double*>(job.sites);
    ozr_df_serv_threader_ordered(&job, sites + mine.first, sites + mine.end(), nullptr, note_outside);
  };
  const bool in_place = job.values == job.sites;
  if (in_place) note();
  int64_t i = mine.first, piece = 0;
  for (; i + together <= mine.end(); i += together) piece = job.block(job.sites + i, job.values + i, piece);
  for (; i < mine.end(); ++i) piece = job.alone(job.sites[i], job.values + i, piece);
  if (!in_place) note();
}

}  // namespace

extern "C" int64_t ozr_df_dinterpolate(int64_t n, const double* x, const double* y, int64_t count, const double* sites,
                                       double* values, int64_t* outside) {
  const ozr::core::CallReport report("ozr_df_dinterpolate");
  if (n < 1 || count < 1) return 0;
  const double twice_x[] = {x[0], x[0]}, twice_y[] = {y[0], y[0]};
  if (n == 1) n = 2, x = twice_x, y = twice_y;
  // Ascending sites mostly lie in the piece of the one before.
  const bool near = n <= count / 8 && std::is_sorted(sites, sites + std::min<int64_t>(count, 16));
  const double a_site = near ? 1.2e-3 : 5e-4 * (3 + std::bit_width(static_cast<uint64_t>(n)));  // microseconds
  const int64_t threads = ozr_df_serv_threader_get_num_threads_limit();
  const int64_t busy = std::clamp<int64_t>(count / fewest, 1, std::max<int64_t>(threads, 1));
  // These or one: the loop ends all others, and whoever needs them next has to start them again.
  const double alone = a_site * static_cast<double>(count);
  const int64_t pieces = ozr::core::worth_a_team(alone, busy) ? ozr::core::awake_threads(busy, alone) : 1;
  Interpolation job{n, x, y, count, sites, values, outside, 0, pieces};
  ozr_df_serv_threader_for_ordered(pieces, pieces, &job, one_piece);
  return job.found;
}
