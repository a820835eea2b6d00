// Most rows find their column greedily, the others by shortest augmenting paths and in auctions. The scales are the
// dual variables of both: the cost of an entry, -log2 of its scaled size, is never negative, and small where it is
// matched.
#include "core/solver/prepare/matching.h"

#include <cmath>
#include <functional>
#include <limits>

#include "common/road.h"
#include "core/solver/threaded.h"

namespace ozr::solver {
namespace {

constexpr double infinity = std::numeric_limits<double>::infinity();
constexpr int64_t none = -1;
constexpr double least_fall = 0.1;  // of a scale in an auction; larger ones cost fill

template <class I>
class Matcher {
 public:
  // `preference` is added to the log2 size of entries on the diagonal.
  Matcher(const Magnitudes<I>& a, Matching<I>& result, double preference)
      : a_(a),
        row_of_(result.row_of_column),
        u_(result.log2_row_scale),
        v_(result.log2_column_scale),
        preference_(preference) {}

  bool run(Ledger& ledger) {
    const int64_t n = a_.n;
    if (!row_of_.take(ledger, n) || !column_of_.take(ledger, n) || !u_.take(ledger, n) || !v_.take(ledger, n))
      return false;
    match_greedily();
    // Where hardly a row stays, as in a shuffled matrix, the diagonal means nothing.
    if (preference_ > 0 && rows_in_place() < n / 20) {
      preference_ = 0;
      match_greedily();
    }
    if (free_rows() > 0) {
      if (!take_search_arrays(ledger)) return false;
      match_the_rest();
    }
    if (free_rows() > 0) {
      scale_the_unmatched();
      fill_up();
    }
    return true;
  }

 private:
  struct Candidate {
    double distance;
    I steps, column;  // of equals the one with fewer steps comes first, so that all searches grow alike
    bool operator>(const Candidate& other) const {
      return distance > other.distance || (distance == other.distance && steps > other.steps);
    }
  };

  // visit(column, log2 of the size) for the entries of a row that may be matched.
  template <class Visit>
  void for_each_entry(int64_t i, Visit&& visit) const {
    for (int64_t p = a_.start[i]; p < a_.start[i + 1]; ++p)
      if (a_.log2_size[p] > -infinity && a_.marked(a_.column[p]) == a_.marked(i))
        visit(a_.column[p], a_.log2_size[p] + (a_.column[p] == i ? preference_ : 0));
  }
  double cost(int64_t i, int64_t j, double log2_size) const { return std::max(0.0, -(log2_size + u_[i] + v_[j])); }
  void join(int64_t i, int64_t j) {
    column_of_[i] = j;
    row_of_[j] = i;
  }

  // The largest entry of each row, and then of each column, gets size 1.
  void first_scales() {
    std::fill(u_.begin(), u_.end(), 0);
    std::fill(v_.begin(), v_.end(), infinity);
    for (int64_t i = 0; i < a_.n; ++i) {
      double largest = -infinity;
      for_each_entry(i, [&](int64_t, double size) { largest = std::max(largest, size); });
      if (largest > -infinity) u_[i] = -largest;
      for_each_entry(i, [&](int64_t j, double size) { v_[j] = std::min(v_[j], largest - size); });
    }
    std::replace(v_.begin(), v_.end(), infinity, 0.0);
  }

  void match_greedily() {
    constexpr double rounding = 1e-10;
    first_scales();
    std::fill(row_of_.begin(), row_of_.end(), none);
    std::fill(column_of_.begin(), column_of_.end(), none);
    for (const bool only_diagonal : {true, false})
      for (int64_t i = 0; i < a_.n; ++i) {
        if (column_of_[i] != none) continue;
        for_each_entry(i, [&](int64_t j, double size) {
          if ((j == i || !only_diagonal) && column_of_[i] == none && row_of_[j] == none && cost(i, j, size) <= rounding)
            join(i, j);
        });
      }
  }

  int64_t rows_in_place() const {
    int64_t count = 0;
    for (int64_t i = 0; i < a_.n; ++i) count += column_of_[i] == i;
    return count;
  }

  int64_t free_rows() const { return std::count(column_of_.begin(), column_of_.end(), none); }

  bool take_search_arrays(Ledger& ledger) {
    return distance_.take(ledger, a_.n, infinity) && reached_from_.take(ledger, a_.n) && root_.take(ledger, a_.n) &&
           reached_.take(ledger, a_.n) && heap_.take(ledger, a_.start[a_.n]);
  }

  // Searches change the scales least, and an auction is faster where many rows compete. But there rows take long to
  // reach columns far away, until a search through the whole matrix has shown the way.
  void match_the_rest() {
    int64_t left = free_rows(), found;
    do {
      found = augment_from_all(0);
      left -= found;
    } while (left > 0 && is_worthwhile(found, left));
    while (left > 0 && found > 0) {
      hold_auction();
      left = free_rows();
      if (left > 0) left -= found = augment_from_all(least_fall);
    }
  }
  static bool is_worthwhile(int64_t found, int64_t left) { return found > left / 16; }

  // Free rows bid in turn. One round looks at as many entries as the matrix has.
  void hold_auction() {
    const int64_t n = a_.n;
    const Array<I>& queue = reached_;
    int64_t first = 0, waiting = 0, before;
    for (int64_t i = 0; i < n; ++i)
      if (column_of_[i] == none) queue[waiting++] = i;
    do {
      before = waiting;
      for (int64_t seen = 0; seen < a_.start[n] && waiting > 0;) {
        const int64_t i = queue[first], loser = bid(i);
        seen += a_.start[i + 1] - a_.start[i];
        first = (first + 1) % n;
        --waiting;
        if (loser != none) queue[(first + waiting++) % n] = loser;
      }
    } while (is_worthwhile(before - waiting, waiting));
  }

  // The row takes the column that suits it best. If another row had that, the column's scale falls until the next best
  // suits as well, and a little more, so that no two rows fight for ever. Gives the other row.
  int64_t bid(int64_t i) {
    constexpr double most_fall = 10;
    double best = -infinity, next = -infinity;
    int64_t column = none;
    for_each_entry(i, [&](int64_t j, double size) {
      const double scaled = size + v_[j];
      next = std::max(next, std::min(best, scaled));
      if (scaled > best) {
        best = scaled;
        column = j;
      }
    });
    if (column == none) return none;
    const int64_t loser = row_of_[column];
    const double fall = loser == none ? 0 : std::min(best - next, most_fall) + least_fall;
    v_[column] -= fall;
    u_[i] = -std::max(next, best - fall);
    join(i, column);
    if (loser != none) column_of_[loser] = none;
    return loser;
  }

  // Searches from all free rows at once, and turns over one path from each that is the nearest to a free column. The
  // search goes on for as long again as it took to the first. With a slope it sees all rows, and leaves scales that
  // fall by so much with each step towards a free column: bidders then go there. Gives the number of paths.
  int64_t augment_from_all(double slope) {
    OZR_ROAD("solver.match.search");
    slope_ = slope;
    reached_count_ = waiting_ = rows_seen_ = 0;
    nearest_ = infinity;
    for (int64_t i = 0; i < a_.n; ++i)
      if (column_of_[i] == none) relax(i, 0, 0);
    for (int64_t most_rows = std::numeric_limits<int64_t>::max(); waiting_ > 0 && rows_seen_ < most_rows;) {
      if (slope == 0 && heap_[0].distance >= nearest_) most_rows = std::min(most_rows, 2 * rows_seen_);
      settle_next();
    }
    const double settled = waiting_ > 0 ? heap_[0].distance : infinity;
    double reach = 0;  // no further than to the last free column, so that the scales change little
    for (int64_t k = 0; k < reached_count_; ++k) {
      const int64_t j = reached_[k];
      if (row_of_[j] == none && distance_[j] <= settled) reach = std::max(reach, distance_[j]);
    }
    move_scales(reach);
    for (int64_t i = 0; i < a_.n; ++i)
      if (column_of_[i] == none) u_[i] += reach;
    int64_t found = 0;
    for (int64_t k = 0; k < reached_count_; ++k) {
      const int64_t j = reached_[k];
      if (distance_[j] > reach || row_of_[j] != none || column_of_[root_[j]] != none) continue;
      turn_over(j);
      ++found;
    }
    for (int64_t k = 0; k < reached_count_; ++k) distance_[reached_[k]] = infinity;
    if (slope > 0) fit_rows();
    return found;
  }

  // Looks at the columns of a row that is so far from its root.
  void relax(int64_t i, double so_far, int64_t steps) {
    const int64_t root = column_of_[i] == none ? i : root_[column_of_[i]];
    ++rows_seen_;
    if (slope_ > 0 && column_of_[i] != none) so_far += slope_ - std::min(slope_, cost_of_match(i));
    for_each_entry(i, [&](int64_t j, double size) {
      const double distance = so_far + cost(i, j, size);
      if (distance >= distance_[j]) return;
      if (distance_[j] == infinity) reached_[reached_count_++] = j;
      distance_[j] = distance;
      reached_from_[j] = i;
      root_[j] = root;
      if (row_of_[j] != none) {
        heap_[waiting_++] = {distance, static_cast<I>(steps), static_cast<I>(j)};
        std::push_heap(heap_.data(), heap_.data() + waiting_, std::greater());
      } else {
        nearest_ = std::min(nearest_, distance);
      }
    });
  }
  double cost_of_match(int64_t i) const {
    double found = 0;
    for_each_entry(i, [&](int64_t j, double size) {
      if (j == column_of_[i]) found = cost(i, j, size);
    });
    return found;
  }
  void settle_next() {
    const Candidate next = heap_[0];
    std::pop_heap(heap_.data(), heap_.data() + waiting_--, std::greater());
    if (next.distance == distance_[next.column]) relax(row_of_[next.column], next.distance, next.steps + 1);
  }

  // So that the paths up to this distance cost nothing.
  void move_scales(double distance) {
    for (int64_t k = 0; k < reached_count_; ++k) {
      const int64_t j = reached_[k];
      const double nearer = distance - distance_[j];
      if (nearer <= 0) continue;
      v_[j] -= nearer;
      if (row_of_[j] != none) u_[row_of_[j]] += nearer;
    }
  }
  // The largest entry of each row gets size 1.
  void fit_rows() {
    for (int64_t i = 0; i < a_.n; ++i) {
      double largest = -infinity;
      for_each_entry(i, [&](int64_t j, double size) { largest = std::max(largest, size + v_[j]); });
      if (largest > -infinity) u_[i] = -largest;
    }
  }
  void turn_over(int64_t free_column) {
    for (int64_t j = free_column; j != none;) {
      const int64_t i = reached_from_[j], left = column_of_[i];
      join(i, j);
      j = left;
    }
  }

  // Rows and columns left over get the largest scale that keeps their entries within 1.
  void scale_the_unmatched() {
    for (int64_t i = 0; i < a_.n; ++i) {
      if (column_of_[i] == none) u_[i] = infinity;
      if (row_of_[i] == none) v_[i] = infinity;
    }
    for (int64_t i = 0; i < a_.n; ++i)
      for (int64_t p = a_.start[i]; p < a_.start[i + 1]; ++p) {
        const int64_t j = a_.column[p];
        const bool free_row = column_of_[i] == none, free_column = row_of_[j] == none;
        const double size = a_.log2_size[p];
        if (free_row) u_[i] = std::min(u_[i], free_column ? -size / 2 : -size - v_[j]);
        if (free_column) v_[j] = std::min(v_[j], free_row ? -size / 2 : -size - u_[i]);
      }
    std::replace(u_.begin(), u_.end(), infinity, 0.0);
    std::replace(v_.begin(), v_.end(), infinity, 0.0);
  }

  void fill_up() {
    for (int64_t i = 0; i < a_.n; ++i)
      if (column_of_[i] == none && row_of_[i] == none) join(i, i);
    for (const bool marked : {false, true})
      for (int64_t i = 0, j = 0; i < a_.n; ++i) {
        if (column_of_[i] != none || a_.marked(i) != marked) continue;
        while (row_of_[j] != none || a_.marked(j) != marked) ++j;
        join(i, j);
      }
  }

  const Magnitudes<I>& a_;
  Array<I>& row_of_;
  Array<double>&u_, &v_;
  double preference_;
  Array<I> column_of_, reached_from_, root_, reached_;
  int64_t reached_count_ = 0, waiting_ = 0, rows_seen_ = 0;
  double slope_ = 0;
  double nearest_ = infinity;  // distance of the nearest free column
  Array<double> distance_;
  Array<Candidate> heap_;
};

}  // namespace

template <class I>
bool match(Ledger& ledger, const Magnitudes<I>& a, Matching<I>& matching) {
  return Matcher<I>(a, matching, 0).run(ledger);
}

template <class I>
bool find_singular_pattern(Ledger& ledger, const Magnitudes<I>& a, bool& singular) {
  Matching<I> matching;
  if (!match(ledger, a, matching)) return false;
  int64_t found = 0;
  for (int64_t i = 0; i < a.n; ++i)
    for (int64_t p = a.start[i]; p < a.start[i + 1]; ++p)
      found += matching.row_of_column[a.column[p]] == i && a.log2_size[p] > -infinity;
  singular = found < a.n;
  return true;
}

template <class I>
bool match_near_diagonal(Ledger& ledger, const Magnitudes<I>& a, Matching<I>& matching) {
  return Matcher<I>(a, matching, 5).run(ledger);
}

template <class I>
bool make_symmetric(Ledger& ledger, const Magnitudes<I>& a, Matching<I>& matching, Array<I>& partner) {
  const Array<double>& scale = matching.log2_row_scale;
  for (int64_t i = 0; i < a.n; ++i)
    scale[i] = matching.log2_column_scale[i] = (scale[i] + matching.log2_column_scale[i]) / 2;
  const auto scaled = [&](int64_t i, int64_t j) {
    const I* const end = a.column + a.start[i + 1];
    const I* const found = std::lower_bound(a.column + a.start[i], end, j);
    return found != end && *found == j ? a.log2_size[found - a.column] + scale[i] + scale[j] : -infinity;
  };

  const Array<I>& next = matching.row_of_column;
  Array<char> seen;
  Array<double> diagonal;
  if (!seen.take(ledger, a.n, false) || !diagonal.take(ledger, a.n)) return false;
  for (int64_t i = 0; i < a.n; ++i) diagonal[i] = scaled(i, i);
  // Side by side, a short row and a long one are both long. Apart they cost little wherever they come, as the equations
  // and unknowns of a least squares problem do. But where good pivots touch each other, as velocities in a flow, their
  // elimination could leave the partner without one.
  const double weak = std::log2(0.1), useless = std::log2(0.01);
  const auto length_of = [&](int64_t i) { return a.start[i + 1] - a.start[i]; };
  const auto serves_alone = [&](int64_t i, int64_t partner) {
    return diagonal[i] >= scaled(i, partner) + useless && length_of(i) < length_of(partner) && !a.marked(i) &&
           std::all_of(a.column + a.start[i], a.column + a.start[i + 1],
                       [&](I j) { return j == i || diagonal[j] < weak; });
  };
  for (int64_t first = 0; first < a.n; ++first) {
    if (seen[first] || next[first] == first) continue;
    // Of an odd cycle the row with the largest diagonal entry stays alone.
    int64_t length = 0, strongest = first;
    for (int64_t i = first; !seen[i]; i = next[i], ++length) {
      seen[i] = true;
      if (diagonal[i] > diagonal[strongest]) strongest = i;
    }
    for (int64_t i = next[strongest]; length >= 2; i = next[next[i]], length -= 2) {
      int64_t strong = i, poor = next[i];
      if (diagonal[strong] < diagonal[poor]) std::swap(strong, poor);
      if (!(diagonal[poor] < scaled(i, next[i]) + weak)) continue;
      if (!partner && !partner.take(ledger, a.n, none)) return false;
      partner[poor] = strong;
      if (!serves_alone(strong, poor)) partner[strong] = poor;
    }
  }
  return true;
}

#define INSTANTIATE(b, I)                                                         \
  template bool match(Ledger&, const Magnitudes<I>&, Matching<I>&);               \
  template bool find_singular_pattern(Ledger&, const Magnitudes<I>&, bool&);      \
  template bool match_near_diagonal(Ledger&, const Magnitudes<I>&, Matching<I>&); \
  template bool make_symmetric(Ledger&, const Magnitudes<I>&, Matching<I>&, Array<I>&);
OZR_FOR_SOLVER_INDICES(INSTANTIATE)

}  // namespace ozr::solver
