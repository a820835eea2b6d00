// Which columns to drop.
//
// The factorization drops a column itself once no more is left of it than rounding errors of its own size. Then it is
// seen whether others should go in its place, or as well:
// - Columns that nearly depend on each other magnify the errors in what is left of a dependent one, and it passes its
//   threshold. R is then as good as singular, though no element of its diagonal may be small.
// - The dropped column may be a combination of the others with large factors, which magnify errors in every solution.
#include <array>
#include <atomic>
#include <cmath>
#include <complex>
#include <limits>
#include <numeric>

#include "common/builds.h"
#include "sparse/qr/state.h"
#include "sparse/row_teams.h"

namespace ozr::sparse::qr {
namespace {

template <class T>
constexpr double epsilon = std::numeric_limits<T>::epsilon();
template <class T>
constexpr T for_good = std::numeric_limits<T>::infinity();

// What may be left of a dependent column, beside its norm.
template <class T, class I>
double rounding_errors(const Analysis<I>& s) {
  return 10 * std::sqrt(double(s.m)) * epsilon<T>;
}

// All is computed as if the columns had norm 1. The parts of a column are those of its column of inverse(R), or if it
// was dropped, those of the combination of columns that it makes zero. Good columns have small ones.
template <class T, class I>
class Choice {
 public:
  Choice(const Analysis<I>& s, const Factors<T, I>& factors, Dropping<T>& dropping)
      : s_(s), factors_(factors), scales_(dropping.scales), thresholds_(dropping.thresholds.data()) {}

  // False without memory.
  bool run() {
    const int64_t fronts = s_.n_fronts;
    const Front<I>& last = s_.fronts[fronts - 1];
    if (!sums_.take(last.cols + last.n_cols - s_.front_col_list.data())) return false;
    std::atomic<bool> all_good{true};
    const auto test = [&](int64_t f, const Board&) {
      add_up(f);
      visit(f, [&](const Column& column, Sum sum) {
        if (!seems_good(column, sum)) all_good = false;
      });
    };
    if (!walk_up(s_.tree, threads_for(s_.front_elements / 8), test)) return false;
    if (all_good) return true;

    if (!columns_.take(s_.positions) || !subtrees_.take(fronts) || !waits_.take(fronts, false) ||
        !reaches_.take(fronts, false) || !parts_.take(s_.positions, {}))
      return false;
    std::iota(subtrees_.data(), subtrees_.data() + fronts, I(0));
    for (int64_t f = 0; f < fronts; ++f)
      if (const I parent = s_.fronts[f].parent; parent >= 0)
        subtrees_[parent] = std::min(subtrees_[parent], subtrees_[f]);

    // Where parts grow without end, the first large ones tell enough.
    constexpr double huge = 1e100;
    size_t count = 0;
    for (int64_t f = 0; f < fronts; ++f)
      visit(f, [&](const Column& column, Sum sum) {
        if (seems_good(column, sum)) keep_choice(column);
        else if (std::norm(sum) < huge) columns_[count++] = column;
      });
    return drop_for({columns_.data(), count});
  }
  bool changed() const { return changed_; }

 private:
  using Sum = std::complex<double>;
  struct Column {
    int64_t front, position;
    bool dropped;
  };
  static constexpr int few = 16;  // columns that are solved for together, as each solve reads all of R
  using Parts = std::array<double, few>;
  struct Range {
    int64_t first_front, end_front;
    int64_t first, end;  // positions
    int64_t size() const { return end - first; }
  };

  // Without zero columns and those that are dropped for good.
  template <class Body>
  void visit(int64_t f, Body body) const {
    const Front<I>& front = s_.fronts[f];
    const FrontFactor<T, I>& factor = factors_.fronts[f];
    for (int64_t j = 0, i = 0; j < front.n_piv; ++j) {
      const bool dropped = i == factor.n_r_rows || factor.lead[i] != j;
      i += !dropped;
      if (const T threshold = thresholds_[front.first + j]; threshold > 0 && threshold < for_good<T>)
        body(Column{f, front.first + j, dropped}, sums_of(front)[j]);
    }
  }

  // A row of R from its diagonal on, for columns of norm 1.
  struct Row {
    const I* positions;
    const T* values;
    const double* scales;
    int64_t size;
    double operator[](int64_t j) const { return values[j] * scales[positions[j]]; }
  };
  Row row_of(int64_t f, int64_t i) const {
    const Front<I>& front = s_.fronts[f];
    const FrontFactor<T, I>& factor = factors_.fronts[f];
    const int64_t lead = factor.lead[i];
    return {front.cols + lead, factor.r_block + factor.r_start(i, front.n_cols), scales_.data(), front.n_cols - lead};
  }

  Sum* sums_of(const Front<I>& front) const { return &sums_[front.cols - s_.front_col_list.data()]; }

  // Adds up the parts of each column, times random weights. One solve with the transpose of R does that for all; this
  // is the step of a front, after those below it.
  void add_up(int64_t f) const {
    const Front<I>& front = s_.fronts[f];
    Sum* const sums = sums_of(front);
    std::fill_n(sums, front.n_cols, 0);
    for (int64_t j = 0; j < front.n_piv; ++j) sums[j] = weight(front.first + j);
    for (I c = front.first_child; c >= 0; c = s_.fronts[c].sibling) {
      const Front<I>& child = s_.fronts[c];
      I* place = front.cols;
      for (int64_t j = child.n_piv; j < child.n_cols; ++j) {
        place = std::lower_bound(place, front.cols + front.n_cols, child.cols[j]);
        sums[place - front.cols] += sums_of(child)[j];
      }
    }
    for (int64_t i = 0; i < factors_.fronts[f].n_r_rows; ++i) {
      const Row row = row_of(f, i);
      Sum* const of_row = sums + (front.n_cols - row.size);
      of_row[0] /= row[0];
      for (int64_t j = 1; j < row.size; ++j) of_row[j] -= of_row[0] * row[j];
    }
  }
  // Two random numbers of size 1 to 2: it is most unlikely that both sums cancel.
  static Sum weight(uint64_t position) {
    const auto any = [](uint64_t k) {
      uint64_t bits = (k + 1) * 0x9e3779b97f4a7c15;
      bits = (bits ^ bits >> 32) * 0x9e3779b97f4a7c15;
      const double size = 1 + 0x1p-52 * (bits >> 12);
      return bits >> 11 & 1 ? size : -size;
    };
    return {any(2 * position), any(2 * position + 1)};
  }
  // A sum says no more than about how long the parts are: some columns that don't seem good are.
  bool seems_good(const Column& column, Sum sum) const {
    const double half_the_limit = (column.dropped ? errors_ / epsilon<T> : 1 / change) / 2;
    return std::norm(sum) < half_the_limit * half_the_limit;
  }

  // Dropped columns that others replace with small factors go for good. They would come back once some of the others
  // are dropped, and yet others would have to go for them, many times over. Only large factors are bad.
  void keep_choice(const Column& column) const {
    if (column.dropped) thresholds_[column.position] = for_good<T>;
  }

  // Puts the parts of a few columns into parts_. The range holds all of them.
  void solve(std::span<const Column> columns, Range range) const {
    for (size_t k = 0; k < columns.size(); ++k) {
      parts_[columns[k].position][k] = 1;
      reaches_[columns[k].front] = true;
    }
    // A front has no columns but its own pivots and some of its parent's: below zeros all is zero.
    for (int64_t f = range.end_front; --f >= range.first_front;) {
      const Front<I>& front = s_.fronts[f];
      if (!reaches_[f] && (front.parent < 0 || !reaches_[front.parent])) continue;
      substitute(f);
      reaches_[f] = std::any_of(front.cols, front.cols + front.n_cols, [&](I p) { return parts_[p] != Parts{}; });
    }
    std::fill(&reaches_[range.first_front], &reaches_[range.end_front], false);
  }
  OZR_HOT void substitute(int64_t f) const {
    for (int64_t i = factors_.fronts[f].n_r_rows - 1; i >= 0; --i) {
      const Row row = row_of(f, i);
      Parts sums{};
      for (int64_t j = 1; j < row.size; ++j) {
        const double r = row[j];
        const Parts& parts = parts_[row.positions[j]];
        for (int k = 0; k < few; ++k) sums[k] += r * parts[k];
      }
      Parts& parts = parts_[row.positions[0]];
      const double diagonal = row[0];
      for (int k = 0; k < few; ++k) parts[k] = (parts[k] - sums[k]) / diagonal;
    }
  }

  // All that lies below these columns in the tree.
  Range range_of(std::span<const Column> columns) const {
    I low = subtrees_[columns[0].front];
    for (const Column& column : columns) low = std::min(low, subtrees_[column.front]);
    const Front<I>& last = s_.fronts[columns.back().front];
    return {low, columns.back().front + 1, s_.fronts[low].first, last.first + last.n_piv};
  }

  // Takes as many together as the memory of the fronts allows; of several fronts, where most columns have nothing to do
  // with each other, fewer.
  bool drop_for(std::span<Column> columns) {
    const auto waits = [&](const Column& column) { return waits_[column.front]; };
    columns = columns.first(std::remove_if(columns.begin(), columns.end(), waits) - columns.begin());
    if (columns.empty()) return true;
    const Range range = range_of(columns);
    constexpr int64_t handy = int64_t{1} << 18;
    const int64_t room =
        columns.front().front == columns.back().front ? s_.front_elements : std::max(s_.max_front_size, handy);
    const size_t half = columns.size() / 2;
    if (half == 0 || int64_t(columns.size()) * range.size() <= room) return drop_together(columns, range);
    return drop_for(columns.first(half)) && drop_for(columns.subspan(half));
  }

  // Makes the columns of inverse(R) for these, which tell what to drop.
  bool drop_together(std::span<const Column> columns, Range range) {
    Array<T> inverse;
    if (!inverse.take(range.size() * columns.size(), 0)) return false;
    int64_t bad = 0;
    for (size_t first = 0; first < columns.size(); first += few) {
      const std::span<const Column> some = columns.subspan(first, std::min<size_t>(few, columns.size() - first));
      const Range reach = range_of(some);
      const std::span<Parts> parts(&parts_[reach.first], reach.size());
      solve(some, reach);
      for (size_t k = 0; k < some.size(); ++k) {
        double largest = 0, squares = 0;
        for (const Parts& all : parts) {
          largest = std::max(largest, std::abs(all[k]));
          squares += all[k] * all[k];
        }
        const double known = largest * epsilon<T>;  // no sum of columns is known better
        const bool good = some[k].dropped ? known <= errors_ : std::sqrt(squares) * change < 1;
        if (good) {
          keep_choice(some[k]);
          continue;
        }
        const double unit = some[k].dropped ? known : std::max(known, 1.);
        T* column = &inverse[bad++ * range.size() + reach.first - range.first];
        for (const Parts& all : parts) *column++ = all[k] / unit;
      }
      std::ranges::fill(parts, Parts{});
    }
    return bad == 0 || drop_nearest(range, bad, inverse.data());
  }

  // Row i of inverse(R) is as long as column i is near to a combination of all others. The nearest one goes, and with
  // it what is parallel to its row in the rows of the others.
  OZR_HOT bool drop_nearest(Range range, int64_t cols, T* inverse) {
    const int64_t rows = range.size();
    Array<T> squares, x, b;
    if (!squares.take(rows) || !x.take(rows, 0) || !b.take(cols, 0)) return false;
    for (int64_t left = cols; left > 0; --left) {
      std::fill_n(squares.data(), rows, 0);
      for (int64_t j = 0; j < cols; ++j) {
        T* const column = inverse + j * rows;
        for (int64_t i = 0; i < rows; ++i) {
          column[i] -= b[j] * x[i];
          squares[i] += column[i] * column[i];
        }
      }
      const int64_t nearest = std::max_element(&squares[0], &squares[0] + rows) - &squares[0];
      std::fill_n(x.data(), rows, 0);
      for (int64_t j = 0; j < cols; ++j) {
        const T* const column = inverse + j * rows;
        b[j] = column[nearest] / std::sqrt(squares[nearest]);
        for (int64_t i = 0; i < rows; ++i) x[i] += b[j] * column[i];
      }
      const double length = std::sqrt(std::inner_product(&x[0], &x[0] + rows, &x[0], 0.));
      if (!(length * change >= 1)) return true;
      drop(range.first + nearest);
    }
    return true;
  }

  // What lies above waits for another factorization.
  void drop(int64_t position) {
    thresholds_[position] = for_good<T>;
    changed_ = true;
    const std::span fronts(s_.fronts.data(), s_.n_fronts);
    int64_t f = std::ranges::upper_bound(fronts, position, {}, &Front<I>::first) - fronts.begin() - 1;
    for (; f >= 0 && !waits_[f]; f = fronts[f].parent) waits_[f] = true;
  }

  static constexpr double change = 4 * epsilon<T>;  // of any column, by rounding errors
  const Analysis<I>& s_;
  const Factors<T, I>& factors_;
  const Array<double>& scales_;
  T* const thresholds_;
  const double errors_ = rounding_errors<T>(s_);
  Array<Sum> sums_;  // of each front's columns
  Array<Column> columns_;
  Array<I> subtrees_;    // the first front of each
  Array<char> waits_;    // each front above a column that was just dropped
  Array<char> reaches_;  // each front that has parts
  Array<Parts> parts_;   // at each position; zero between solves
  bool changed_ = false;
};

}  // namespace

template <class T, class I>
bool begin_dropping(const Rows<T, I>& a, const Analysis<I>& s, Dropping<T>& dropping) {
  Array<long double> squares;  // whose range holds the square of any double
  Array<T> row;                // adds up repeated entries
  if (!squares.take(s.n, 0) || !row.take(s.n, 0) || !dropping.scales.take(s.positions) ||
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
    T norm = std::sqrt(squares[s.col_perm[p]]);
    if (!std::isfinite(norm)) norm = 0;  // infinite elements are to be seen in x
    dropping.scales[p] = norm > 0 ? 1 / std::max<double>(norm, std::numeric_limits<double>::min()) : 0;
    dropping.thresholds[p] = rounding_errors<T>(s) * norm;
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
