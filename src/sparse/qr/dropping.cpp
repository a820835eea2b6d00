// Which columns to drop.
//
// The factorization drops a column itself once no more is left of it than rounding errors of its own size. Then it is
// seen whether others should go in its place, or as well:
// - Columns that nearly depend on each other magnify the errors in what is left of a dependent one, and it passes its
//   threshold. Its pivot is false if a change of all columns by a few epsilon would make it zero.
// - The dropped column may be a combination of the others with large factors, which magnify errors in every solution.
#include <cmath>
#include <limits>
#include <numeric>

#include "sparse/qr/state.h"

namespace ozr::sparse::qr {
namespace {

template <class T>
constexpr double epsilon = std::numeric_limits<T>::epsilon();

// What may be left of a dependent column, beside its norm.
template <class T, class I>
double rounding_errors(const Analysis<I>& s) {
  return 10 * std::sqrt(double(s.m)) * epsilon<T>;
}

template <class T, class I>
class Choice {
 public:
  Choice(const Analysis<I>& s, const Factors<T, I>& factors, Dropping<T>& dropping)
      : s_(s), factors_(factors), norms_(dropping.norms), thresholds_(dropping.thresholds) {}

  // False without memory.
  bool run() {
    double smallest = std::numeric_limits<double>::infinity();
    bool any_dropped = false;
    visit([&](const Pivot& pivot) {
      if (pivot.dropped()) any_dropped = true;
      else smallest = std::min(smallest, pivot.size);
    });
    const double small = std::sqrt(epsilon<T>), suspicious = std::max(small, errors_ / smallest);
    if (smallest > small && !any_dropped) return true;

    const int64_t fronts = s_.n_fronts;
    if (!pivots_.take(s_.positions) || !subtrees_.take(fronts) || !waits_.take(fronts, false) ||
        !reached_.take(fronts) || !passes_on_.take(fronts, false) || !b_.take(s_.m, 0) || !x_.take(s_.positions, 0) ||
        !work_.take(s_.max_front_cols))
      return false;
    double shortest = std::numeric_limits<double>::infinity(), longest = 0;
    for (const double norm : std::span(norms_.data(), s_.positions)) {
      if (norm > 0) shortest = std::min(shortest, norm);
      longest = std::max(longest, norm);
    }
    unit_ = std::exp2(std::round((std::log2(shortest) + std::log2(longest)) / 4));
    std::iota(subtrees_.data(), subtrees_.data() + fronts, I(0));
    for (int64_t f = 0; f < fronts; ++f)
      if (const I parent = s_.fronts[f].parent; parent >= 0)
        subtrees_[parent] = std::min(subtrees_[parent], subtrees_[f]);

    const auto is_small = [&](const Pivot& pivot) { return !pivot.dropped() && pivot.size <= suspicious; };
    const auto was_dropped = [](const Pivot& pivot) { return pivot.dropped(); };
    return (smallest > small || drop_for(find_bad(collect(is_small)))) && drop_for(find_bad(collect(was_dropped)));
  }
  bool changed() const { return changed_; }

 private:
  struct Pivot {
    int64_t front, position;
    int64_t row;  // -1 if the column was dropped
    double size;  // beside the norm of its column
    bool dropped() const { return row < 0; }
  };
  struct Range {
    int64_t first, end;  // positions
    int64_t first_front;
    int64_t size() const { return end - first; }
  };

  // Without zero columns and those that are dropped for good.
  template <class Body>
  void visit(Body body) const {
    for (int64_t f = 0; f < s_.n_fronts; ++f) {
      const Front<I>& front = s_.fronts[f];
      const FrontFactor<T, I>& factor = factors_.fronts[f];
      for (int64_t j = 0, i = 0; j < front.n_piv; ++j) {
        Pivot pivot{f, front.first + j, -1, 0};
        if (i < factor.n_r_rows && factor.lead[i] == j) {
          pivot.row = factor.row_keys[i];
          pivot.size = std::abs(double(factor.r_block[factor.r_start(i, front.n_cols)])) / norms_[pivot.position];
          ++i;
        }
        if (const T threshold = thresholds_[pivot.position]; threshold > 0 && !std::isinf(threshold)) body(pivot);
      }
    }
  }
  template <class Wanted>
  std::span<Pivot> collect(Wanted wanted) {
    size_t count = 0;
    visit([&](const Pivot& pivot) {
      if (wanted(pivot)) pivots_[count++] = pivot;
    });
    return {pivots_.data(), count};
  }

  // All that lies below these pivots in the tree.
  Range range_of(std::span<const Pivot> pivots) const {
    I low = subtrees_[pivots[0].front];
    for (const Pivot& pivot : pivots) low = std::min(low, subtrees_[pivot.front]);
    const Front<I>& last = s_.fronts[pivots.back().front];
    return {s_.fronts[low].first, last.first + last.n_piv, low};
  }

  // Adds up the columns of inverse(R) for these pivots, and gives take(position, part) what isn't zero, for columns of
  // norm 1. In place of one, a dropped column has the combination of columns that it makes zero.
  template <class Take>
  void combine(std::span<const Pivot> pivots, Take take) {
    for (const Pivot& pivot : pivots) {
      const double weight = pivots.size() == 1 ? 1 : 1 + std::fmod(0.618 * pivot.position, 1);  // nothing may cancel
      if (pivot.dropped()) x_[pivot.position] = weight * unit_ / norms_[pivot.position];
      else b_[pivot.row] = weight * unit_;
    }
    // A front has no columns but its own pivots and some of its parent's: below zeros all is zero.
    const int64_t low = range_of(pivots).first_front;
    int64_t reached = 0;
    size_t left = pivots.size();
    for (int64_t f = pivots.back().front; f >= low;) {
      const Front<I>& front = s_.fronts[f];
      bool begins = false;
      for (; left > 0 && pivots[left - 1].front == f; --left) begins = true;
      if (!begins && (front.parent < 0 || !passes_on_[front.parent])) {
        f = std::max<int64_t>(subtrees_[f] - 1, left > 0 ? pivots[left - 1].front : -1);
        continue;
      }
      solve_front(s_, factors_, f, b_.data(), x_.data(), work_.data());
      passes_on_[f] = std::any_of(&work_[0], &work_[0] + front.n_cols, [](T x) { return x != 0; });
      reached_[reached++] = f--;
    }
    for (const I f : std::span(reached_.data(), reached)) {
      passes_on_[f] = false;
      for (int64_t p = s_.fronts[f].first; p < s_.fronts[f].first + s_.fronts[f].n_piv; ++p)
        if (const double x = std::exchange(x_[p], T(0)); x != 0) take(p, x * norms_[p] / unit_);
    }
    for (const Pivot& pivot : pivots)
      if (!pivot.dropped()) b_[pivot.row] = 0;
  }

  // Of pivots that are all dropped columns or none. Most are good, and tested together as long as that shows it.
  //
  // Dropped columns that others replace with small factors go for good. They would come back once some of the others
  // are dropped, and yet others would have to go for them, many times over. Only large factors are bad.
  std::span<Pivot> find_bad(std::span<Pivot> pivots) {
    if (pivots.empty()) return {};
    double largest = 0, sum = 0;
    combine(pivots, [&](int64_t, double part) {
      largest = std::max(largest, std::abs(part));
      sum += std::abs(part);
    });
    if (!pivots[0].dropped()) {
      if (!(sum * change >= 1)) return {};
    } else if (largest * change <= errors_) {
      for (const Pivot& pivot : pivots) thresholds_[pivot.position] = std::numeric_limits<T>::infinity();
      return {};
    }
    const size_t half = pivots.size() / 2;
    if (half == 0) return pivots.first(!pivots[0].dropped() || largest * epsilon<T> > errors_);
    const std::span<Pivot> bad = find_bad(pivots.first(half)), more = find_bad(pivots.subspan(half));
    std::copy(more.begin(), more.end(), pivots.begin() + bad.size());
    return pivots.first(bad.size() + more.size());
  }

  // Takes as many together as the memory of the fronts allows; of several fronts, where most columns have nothing to do
  // with each other, fewer.
  bool drop_for(std::span<Pivot> pivots) {
    const auto waits = [&](const Pivot& pivot) { return waits_[pivot.front]; };
    pivots = pivots.first(std::remove_if(pivots.begin(), pivots.end(), waits) - pivots.begin());
    if (pivots.empty()) return true;
    const Range range = range_of(pivots);
    constexpr int64_t handy = int64_t{1} << 18;
    const int64_t room =
        pivots.front().front == pivots.back().front ? s_.front_elements : std::max(s_.max_front_size, handy);
    const size_t half = pivots.size() / 2;
    if (half == 0 || int64_t(pivots.size()) * range.size() <= room) return drop(pivots, range);
    return drop_for(pivots.first(half)) && drop_for(pivots.subspan(half));
  }

  // For columns of norm 1, row i of inverse(R) is as long as column i is near to a combination of all others. The
  // nearest one goes, and with it what is parallel to its row in the rows of the others.
  bool drop(std::span<const Pivot> pivots, Range range) {
    const int64_t rows = range.size(), cols = pivots.size();
    Array<double> inverse, squares, x, b;
    if (!inverse.take(rows * cols, 0) || !squares.take(rows) || !x.take(rows, 0) || !b.take(cols, 0)) return false;
    for (int64_t j = 0; j < cols; ++j) {
      const std::span<double> column(&inverse[j * rows], rows);
      double length = !pivots[j].dropped();
      combine(pivots.subspan(j, 1), [&](int64_t position, double part) {
        column[position - range.first] = part;
        length = std::max(length, epsilon<T> * std::abs(part));  // no sum of columns is known better
      });
      for (double& part : column) part /= length;
    }
    for (;;) {
      std::fill_n(squares.data(), rows, 0);
      for (int64_t j = 0; j < cols; ++j) {
        double* const column = &inverse[j * rows];
        for (int64_t i = 0; i < rows; ++i) {
          column[i] -= b[j] * x[i];
          squares[i] += column[i] * column[i];
        }
      }
      const int64_t nearest = std::max_element(&squares[0], &squares[0] + rows) - &squares[0];
      std::fill_n(x.data(), rows, 0);
      for (int64_t j = 0; j < cols; ++j) {
        const double* const column = &inverse[j * rows];
        b[j] = column[nearest] / std::sqrt(squares[nearest]);
        for (int64_t i = 0; i < rows; ++i) x[i] += b[j] * column[i];
      }
      double parts = 0;
      for (int64_t i = 0; i < rows; ++i) parts += std::abs(x[i]);
      if (!(parts * change >= 1)) return true;
      drop(range.first + nearest);
    }
  }

  // What lies above waits for another factorization.
  void drop(int64_t position) {
    thresholds_[position] = std::numeric_limits<T>::infinity();
    changed_ = true;
    const std::span fronts(s_.fronts.data(), s_.n_fronts);
    int64_t f = std::ranges::upper_bound(fronts, position, {}, &Front<I>::first) - fronts.begin() - 1;
    for (; f >= 0 && !waits_[f]; f = fronts[f].parent) waits_[f] = true;
  }

  static constexpr double change = 8 * epsilon<T>;  // of each column, beside its norm
  const Analysis<I>& s_;
  const Factors<T, I>& factors_;
  const Array<T>& norms_;
  Array<T>& thresholds_;
  const double errors_ = rounding_errors<T>(s_);
  Array<Pivot> pivots_;
  Array<I> subtrees_;      // the first front of each
  Array<char> waits_;      // each front above a column that was just dropped
  Array<I> reached_;       // fronts that a combination has columns in
  Array<char> passes_on_;  // each front that may have some below it
  double unit_ = 1;        // of b and x. Between the norms, so that neither overflows
  Array<T> b_, x_, work_;
  bool changed_ = false;
};

}  // namespace

template <class T, class I>
bool begin_dropping(const Rows<T, I>& a, const Analysis<I>& s, Dropping<T>& dropping) {
  Array<long double> squares;  // whose range holds the square of any double
  Array<T> row;                // adds up repeated entries
  if (!squares.take(s.n, 0) || !row.take(s.n, 0) || !dropping.norms.take(s.positions) ||
      !dropping.thresholds.take(s.positions))
    return false;
  for (int64_t i = 0; i < s.m; ++i) {
    for (int64_t p = a.first(i); p < a.end(i); ++p) row[a.column(p)] += a.values[p];
    for (int64_t p = a.first(i); p < a.end(i); ++p) {
      const long double value = std::exchange(row[a.column(p)], T(0));
      squares[a.column(p)] += value * value;
    }
  }
  for (int64_t p = 0; p < s.positions; ++p) {
    const T norm = std::sqrt(squares[s.col_perm[p]]);
    dropping.norms[p] = std::isfinite(norm) ? norm : 0;  // infinite elements are to be seen in x
    dropping.thresholds[p] = rounding_errors<T>(s) * dropping.norms[p];
  }
  return true;
}

template <class T, class I>
bool choose_dropped(const Analysis<I>& s, const Factors<T, I>& factors, Dropping<T>& dropping, bool& changed) {
  Choice<T, I> choice(s, factors, dropping);
  const bool enough_memory = choice.run();
  changed = choice.changed();
  return enough_memory;
}

#define INSTANTIATE(w, p, T, I)                                                      \
  template bool begin_dropping(const Rows<T, I>&, const Analysis<I>&, Dropping<T>&); \
  template bool choose_dropped(const Analysis<I>&, const Factors<T, I>&, Dropping<T>&, bool&);
OZR_FOR_QR(INSTANTIATE)

}  // namespace ozr::sparse::qr
