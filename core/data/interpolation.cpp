// Values of a broken line at many sites.
#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>

#include "common/splits.h"
#include "common/vectors.h"
#include "core/service/call_report.h"
#include "core/service/regions.h"
#include "ozr/data.h"
#include "ozr/threaders.h"

namespace {

constexpr int64_t fewest = 4096;  // sites of a thread
constexpr int64_t together = 16;  // sites looked for at once

// The value of a piece between its ends. Of halves, since the difference of two huge numbers leaves the range, and from
// finite places, since a line to infinity is level.
template <class V>
[[gnu::always_inline]] inline V between(V site, V from, V to, V start, V stop) {
  constexpr double most = std::numeric_limits<double>::max();
  from = from < -most ? V{} - most : from;
  to = to > most ? V{} + most : to;
  const V share = (0.5 * site - 0.5 * from) / (0.5 * to - 0.5 * from);
  return 2 * (0.5 * start + share * (0.5 * stop - 0.5 * start));
}

// Piece p of the line lies between the points p and p + 1; the first and the last one also serve what lies beyond them.
struct Interpolation {
  int64_t n;
  const double *x, *y;
  int64_t count;
  const double* sites;
  double* values;
  int64_t *outside, found, pieces;

  int64_t last_piece() const { return n - 2; }

  // Takes the sites from i to `end` that lie on a piece, and gives the first that doesn't. By far the most usual case,
  // and no step waits for the one before. Those before `known` were found there, even if x doesn't ascend.
  int64_t follow(int64_t i, int64_t end, int64_t piece, int64_t known) const {
    const double from = x[piece], to = x[piece + 1], start = y[piece], stop = y[piece + 1];
    const bool first = piece == 0, last = piece == last_piece();
    for (; i < end && (((first || from <= sites[i]) && (last || sites[i] < to)) || i < known); ++i) {
      const double site = sites[i];
      values[i] = site >= to ? stop : site <= from ? start : between(site, from, to, start, stop);
    }
    return i;
  }
  // Many sites lie near the one before, which lay on `piece`. -1 if this one lies further off.
  int64_t walk(double site, int64_t piece) const {
    constexpr int64_t near = 8;
    if (n < 2 * near) return -1;  // so few points are searched sooner
    const int64_t first = std::max(piece - near, int64_t{0}), last = std::min(piece + near, last_piece());
    if ((first > 0 && !(x[first] <= site)) || (last < last_piece() && !(site < x[last + 1]))) return -1;
    while (piece < last && x[piece + 1] <= site) ++piece;
    while (piece > first && site < x[piece]) --piece;
    return piece;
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
      ozr::vector_at<16>(value + k) = after ? stop : before ? start : between(place, from, to, start, stop);
    }
  }
};

void note_outside(void* context, void* first, void* last, void*) {
  Interpolation& job = *static_cast<Interpolation*>(context);
  const auto* site = static_cast<const double*>(first);
  const int64_t count = static_cast<const double*>(last) - site;
  const double least = job.x[0], most = job.x[job.n - 1];
  const auto beyond = [=](auto at) { return !((at >= least) & (at <= most)); };  // also one that is no number
  using Two = ozr::simd::Vector<double, 16>;
  ozr::simd::Indices<double, 16> seen{};  // true is -1
  int64_t i = 0;
  for (; i + 2 <= count; i += 2) seen += beyond(Two(ozr::vector_at<16>(site + i)));
  int64_t left = -seen[0] - seen[1];
  if (i < count) left += beyond(site[i]);
  job.found += left;
  if (!job.outside) return;
  for (int64_t* to = job.outside + job.found - left; left > 0; ++site)
    if (beyond(*site)) *to++ = site - job.sites, --left;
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
  for (int64_t i = mine.first, piece = 0, known = 0; (i = job.follow(i, mine.end(), piece, known)) < mine.end();) {
    const double* const site = job.sites + i;
    known = i + 1;
    if (const int64_t near = job.walk(*site, piece); near >= 0) {
      piece = near;
    } else if (mine.count < together) {  // calls in a row often ask for neighbours, which branches foresee
      piece = std::upper_bound(job.x + 1, job.x + job.n - 1, *site) - (job.x + 1);
    } else {
      int64_t pieces[together];
      double values[together];
      const int64_t first = std::min(i, mine.end() - together);  // the last ones with some before them
      job.search(job.sites + first, pieces);
      job.at(job.sites + first, pieces, values);
      std::copy(values + (i - first), values + together, job.values + i);  // which may lie where the sites do
      piece = pieces[together - 1];
      i = first + together;
    }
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
  // Ascending sites mostly lie in the piece of the one before.
  const bool near = n <= count / 8 && std::is_sorted(sites, sites + std::min<int64_t>(count, 16));
  const double a_site = near ? 2e-3 : 7e-4 * (3 + std::bit_width(static_cast<uint64_t>(n)));  // microseconds
  const int64_t threads = ozr_df_serv_threader_get_num_threads_limit();
  const int64_t busy = std::clamp<int64_t>(count / fewest, 1, std::max<int64_t>(threads, 1));
  // These or one: the loop ends all others, and whoever needs them next has to start them again.
  const int64_t pieces = ozr::core::worth_a_team(a_site * static_cast<double>(count), busy) ? busy : 1;
  Interpolation job{n, x, y, count, sites, values, outside, 0, pieces};
  ozr_df_serv_threader_for_ordered(pieces, pieces, &job, one_piece);
  return job.found;
}
