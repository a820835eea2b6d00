// The matching of largest product, by shortest augmenting paths. The scales are the dual variables: the cost of an
// entry, -log2 of its scaled size, is never negative, and zero where it is matched.
#include "core/solver/prepare/matching.h"

#include <cmath>
#include <functional>
#include <limits>

#include "core/solver/threaded.h"

namespace ozr::solver {
namespace {

constexpr double infinity = std::numeric_limits<double>::infinity();
constexpr int64_t none = -1;

struct Effort {
  double preference = 0;    // added to the log2 size of entries on the diagonal
  double looks = infinity;  // at each entry, on average. Where more are needed the matching is not finished.
};

template <class I>
class Matcher {
 public:
  Matcher(const Magnitudes<I>& a, Matching<I>& result, Effort effort)
      : a_(a),
        row_of_(result.row_of_column),
        u_(result.log2_row_scale),
        v_(result.log2_column_scale),
        preference_(effort.preference),
        looks_left_(effort.looks * a.start[a.n]) {}

  bool finished() const { return looks_left_ >= 0; }
  bool run(Ledger& ledger) {
    const int64_t n = a_.n;
    if (!row_of_.take(ledger, n, none) || !column_of_.take(ledger, n, none) || !u_.take(ledger, n, 0) ||
        !v_.take(ledger, n, infinity))
      return false;
    first_scales();
    match_greedily();
    for (int64_t i = 0; i < n; ++i) {
      if (column_of_[i] != none) continue;
      if (!distance_ && !take_search_arrays(ledger)) return false;
      augment_from(i);
      if (!finished()) return true;
    }
    scale_the_unmatched();
    fill_up();
    return true;
  }

 private:
  struct Candidate {
    double distance;
    I column;
    bool operator>(const Candidate& other) const { return distance > other.distance; }
  };
  enum State : char { open, settled, hopeless };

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
    for (const bool only_diagonal : {true, false})
      for (int64_t i = 0; i < a_.n; ++i) {
        if (column_of_[i] != none) continue;
        for_each_entry(i, [&](int64_t j, double size) {
          if ((j == i || !only_diagonal) && column_of_[i] == none && row_of_[j] == none && cost(i, j, size) <= rounding)
            join(i, j);
        });
      }
  }

  bool take_search_arrays(Ledger& ledger) {
    return distance_.take(ledger, a_.n, infinity) && reached_from_.take(ledger, a_.n) && reached_.take(ledger, a_.n) &&
           state_.take(ledger, a_.n, open) && heap_.take(ledger, a_.start[a_.n]);
  }

  // Finds the nearest free column, moves the scales so that the path to it costs nothing, and turns the path over.
  void augment_from(int64_t root) {
    int64_t reached = 0, waiting = 0, free_column = none;
    double shortest = infinity;
    const auto relax = [&](int64_t i, double so_far) {
      looks_left_ -= a_.start[i + 1] - a_.start[i];
      for_each_entry(i, [&](int64_t j, double size) {
        const double distance = so_far + cost(i, j, size);
        if (state_[j] != open || distance >= std::min(shortest, distance_[j])) return;
        if (distance_[j] == infinity) reached_[reached++] = j;
        distance_[j] = distance;
        reached_from_[j] = i;
        if (row_of_[j] == none) {
          shortest = distance;
          free_column = j;
        } else {
          heap_[waiting++] = {distance, static_cast<I>(j)};
          std::push_heap(heap_.data(), heap_.data() + waiting, std::greater());
        }
      });
    };
    relax(root, 0);
    while (waiting > 0 && heap_[0].distance < shortest) {
      const Candidate next = heap_[0];
      std::pop_heap(heap_.data(), heap_.data() + waiting--, std::greater());
      if (state_[next.column] != open) continue;
      state_[next.column] = settled;
      relax(row_of_[next.column], next.distance);
    }

    for (int64_t k = 0; k < reached; ++k) {
      const int64_t j = reached_[k];
      if (free_column != none && state_[j] == settled) {
        v_[j] -= shortest - distance_[j];
        u_[row_of_[j]] += shortest - distance_[j];
      }
      state_[j] = free_column == none ? hopeless : open;  // no later path leads through what a vain search has seen
      distance_[j] = infinity;
    }
    if (free_column == none) return;
    u_[root] += shortest;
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
  const double preference_;
  double looks_left_;
  Array<I> column_of_, reached_from_, reached_;
  Array<double> distance_;
  Array<State> state_;
  Array<Candidate> heap_;
};

}  // namespace

template <class I>
bool match(Ledger& ledger, const Magnitudes<I>& a, Matching<I>& matching) {
  return Matcher<I>(a, matching, {}).run(ledger);
}

template <class I>
bool match_near_diagonal(Ledger& ledger, const Magnitudes<I>& a, Matching<I>& matching) {
  Matcher<I> matcher(a, matching, {.preference = 5, .looks = 20});
  return matcher.run(ledger) && (matcher.finished() || match(ledger, a, matching));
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
  if (!seen.take(ledger, a.n, false)) return false;
  for (int64_t first = 0; first < a.n; ++first) {
    if (seen[first] || next[first] == first) continue;
    // Of an odd cycle the row with the largest diagonal entry stays alone.
    int64_t length = 0, strongest = first;
    for (int64_t i = first; !seen[i]; i = next[i], ++length) {
      seen[i] = true;
      if (scaled(i, i) > scaled(strongest, strongest)) strongest = i;
    }
    for (int64_t i = next[strongest]; length >= 2; i = next[next[i]], length -= 2) {
      const int64_t j = next[i];
      constexpr double weak = 0.1;
      if (!(std::min(scaled(i, i), scaled(j, j)) < scaled(i, j) + std::log2(weak))) continue;
      if (!partner && !partner.take(ledger, a.n, none)) return false;
      partner[i] = j;
      partner[j] = i;
    }
  }
  return true;
}

#define INSTANTIATE(b, I)                                                         \
  template bool match(Ledger&, const Magnitudes<I>&, Matching<I>&);               \
  template bool match_near_diagonal(Ledger&, const Magnitudes<I>&, Matching<I>&); \
  template bool make_symmetric(Ledger&, const Magnitudes<I>&, Matching<I>&, Array<I>&);
OZR_FOR_SOLVER_INDICES(INSTANTIATE)

}  // namespace ozr::solver
