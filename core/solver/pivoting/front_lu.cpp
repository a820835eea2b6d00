// Panels of pivots update all that lies right of them by matrix products. A panel is made of strips: the next columns
// take the panel's updates together, and are then tried one by one. A column without a good pivot goes behind the
// others as it was before the panel, and is tried again after them.
#include "core/solver/pivoting/front_lu.h"

#include <cmath>

#include "core/lapack/serial.h"

namespace ozr::solver::pivoting {
namespace {

// A pivot is at least so large beside its column. With 0.3 some saddle points delay so many columns that they take 15
// times as long, for one digit more before refinement.
constexpr double threshold = 0.1;
// And beside its row, if the rules ask for that.
constexpr double row_threshold = 0.01;

// What one thread takes of a large update.
constexpr int64_t rows_at_once = 512, columns_at_once = 96;

template <class T>
[[gnu::always_inline]] inline real_t<T> magnitude(T x) {
  if constexpr (is_complex<T>) return std::abs(x.real()) + std::abs(x.imag());
  else return std::abs(x);
}

template <class T>
OZR_HOT real_t<T> largest_in(int64_t count, const T* x) {
  real_t<T> largest = 0;
  for (int64_t i = 0; i < count; ++i) largest = std::max(largest, magnitude(x[i]));
  return largest;
}

template <class T>
OZR_HOT void scale(int64_t count, T factor, T* x) {
  for (int64_t i = 0; i < count; ++i) x[i] *= factor;
}

// y -= factor x
template <class T>
OZR_HOT void subtract(int64_t count, T factor, const T* x, T* y) {
  for (int64_t i = 0; i < count; ++i) y[i] -= factor * x[i];
}

// x := L^-1 x for a unit lower triangle
template <class T>
[[gnu::always_inline]] inline void solve_unit_lower(int64_t order, Block<T> l, T* x) {
  for (int64_t j = 0; j + 1 < order; ++j) {
    const T factor = x[j];
    const T* const column = l.column(j);
    for (int64_t i = j + 1; i < order; ++i) x[i] -= column[i] * factor;
  }
}

// The last rows of a column become those of its Schur complement after `order` pivots.
template <class T>
OZR_HOT void update_column(int64_t rows, int64_t order, Block<T> l, T* x) {
  solve_unit_lower(order, l, x);
  subtract_columns(rows - order, order, l.from(order, 0), x, x + order);
}

// How poor a pivot may be. Each pass over the columns goes on with the next only if it found nothing.
enum class Demand { good, best_of_summed, any, nothing };

template <class T>
class Elimination {
 public:
  Elimination(const FrontMatrix<T>& front, const PivotRules& rules, T* saved, Board& board)
      : f_(front), rules_(rules), saved_(saved), board_(board) {}

  FoundPivots run() {
    while (done_ < f_.summed) {
      candidates_end_ = f_.summed;
      const int64_t before = done_;
      while (done_ < candidates_end_) factor_panel();
      if (done_ > before) continue;
      if (!rules_.closed) break;
      demand_ = Demand(int(demand_) + 1);
      if (demand_ == Demand::nothing) replace_the_rest();
    }
    return {done_, replaced_ + kept_, kept_};
  }

 private:
  void factor_panel() {
    panel_ = done_;
    const int64_t most = tries_rows() ? 1 : strip_columns;  // the rows on trial take all pivots before them
    while (done_ < candidates_end_ && done_ - panel_ < panel_columns)
      factor_strip(std::min({most, panel_columns - (done_ - panel_), candidates_end_ - done_}));
    if (done_ == panel_) return;
    constexpr int64_t columns_to_sort = 256;
    board_.share(panel_ / columns_to_sort + 1, [&](int64_t piece, int) {
      const int64_t first = piece * columns_to_sort, end = std::min(first + columns_to_sort, panel_);
      for (int64_t j = first; j < end; ++j) interchange(f_.column(j), panel_, done_);
    });
    update_right_of_panel();
  }

  // The rows that the pivots from `first` to `end` brought to their places.
  void interchange(T* column, int64_t first, int64_t end) const {
    for (int64_t k = first; k < end; ++k)
      if (const int64_t from = pivot_row_[k - panel_]; from != k) std::swap(column[k], column[from]);
  }

  void factor_strip(int64_t width) {
    const int64_t strip = done_, rows = f_.rows - panel_;
    int64_t slot[strip_columns];  // where each column is saved
    for (int64_t j = 0; j < width; ++j) {
      slot[j] = j;
      std::copy_n(f_.column(strip + j) + panel_, rows, saved_ + j * rows);
    }
    update(strip, strip + width, panel_, strip, rows_at_once);
    while (done_ < strip + width) {
      T* const column = f_.column(done_);
      interchange(column, strip, done_);
      update_column(f_.rows - strip, done_ - strip, f_.from(strip, strip), column + strip);
      if (take_pivot(column)) continue;
      // The last column of the strip comes here, and one that is not yet tried may come into the next strip.
      const int64_t last = strip + --width;
      exchange_columns(done_, last);
      std::swap(slot[done_ - strip], slot[width]);
      std::copy_n(saved_ + slot[width] * rows, rows, f_.column(last) + panel_);
      exchange_columns(last, --candidates_end_);
    }
  }

  void exchange_columns(int64_t i, int64_t j) const {
    if (i == j) return;
    std::swap_ranges(f_.column(i), f_.column(i) + f_.rows, f_.column(j));
    std::swap(f_.column_names[i], f_.column_names[j]);
    for (int64_t k = panel_; k < done_ && tries_rows(); ++k) std::swap(row_of_u(k)[i], row_of_u(k)[j]);
  }

  bool take_pivot(T* column) {
    const int64_t k = done_;
    const real_t<T> best = largest_in(f_.summed - k, column + k);
    const real_t<T> most = std::max(best, largest_in(f_.rows - f_.summed, column + f_.summed));
    const bool good = demand_ == Demand::any
                          ? best >= std::numeric_limits<real_t<T>>::min()  // its inverse is finite
                          : best > rules_.doubtful && (demand_ == Demand::best_of_summed || best >= threshold * most);
    if (!good) return false;
    int64_t row = k;
    while (row + 1 < f_.summed && !(magnitude(column[row]) >= best)) ++row;
    if (tries_rows() && best < row_threshold * largest_in_row(row)) return false;
    pivot_row_[k - panel_] = row;
    if (row != k) {
      for (int64_t j = panel_; j <= k; ++j) std::swap(f_.column(j)[k], f_.column(j)[row]);
      std::swap(f_.row_names[k], f_.row_names[row]);
    }
    scale(f_.rows - k - 1, T(1) / column[k], column + k + 1);
    kept_ += best <= rules_.doubtful;
    ++done_;
    return true;
  }

  bool tries_rows() const { return rules_.by_rows && demand_ == Demand::good; }
  T* row_of_u(int64_t pivot) const { return saved_ + strip_columns * f_.rows + (pivot - panel_) * f_.columns; }

  // Right of the next pivot. There the columns are as they were before the panel, so the row is brought up to date
  // beside them. It stays for those after it.
  real_t<T> largest_in_row(int64_t i) const {
    int64_t from = i;
    for (int64_t k = done_ - 1; k >= panel_; --k)
      if (const int64_t other = pivot_row_[k - panel_]; from == k || from == other) from = from == k ? other : k;
    T* const row = row_of_u(done_);
    const int64_t first = done_ + 1, count = f_.columns - first;
    for (int64_t j = first; j < f_.columns; ++j) row[j] = f_.column(j)[from];
    for (int64_t k = panel_; k < done_; ++k) subtract(count, f_.column(k)[i], row_of_u(k) + first, row + first);
    return largest_in(count, row + first);
  }

  // Columns [first, end) take the pivots [from, to), whose rows were not yet interchanged in them. Idle threads help if
  // the rows are cut.
  void update(int64_t first, int64_t end, int64_t from, int64_t to, int64_t rows_at_once = INT64_MAX) const {
    const int64_t depth = to - from, columns = end - first, rows = f_.rows - to;
    if (depth == 0 || columns == 0) return;
    if (constexpr int64_t small = 4096; depth * columns * rows < small) {
      for (int64_t j = first; j < end; ++j) {
        interchange(f_.column(j), from, to);
        update_column(f_.rows - from, depth, f_.from(from, from), f_.column(j) + from);
      }
      return;
    }
    for (int64_t j = first; j < end; ++j) interchange(f_.column(j), from, to);
    const T one(1);
    const Block<T> l = f_.from(from, from), u = f_.from(from, first);
    kernel::trsm("L", "L", "N", "U", &depth, &columns, &one, l.data, &l.ld, u.data, &u.ld);
    board_.share((rows - 1) / rows_at_once + 1, [&](int64_t piece, int) {
      const int64_t top = piece * rows_at_once, count = std::min(rows_at_once, rows - top);
      serial::gemm<T>('N', 'N', count, columns, depth, T(-1), &f_.column(from)[to + top], f_.rows, u.data, u.ld, one,
                      &f_.column(first)[to + top], f_.rows);
    });
  }

  void update_right_of_panel() const {
    constexpr int64_t worth_sharing = 2'000'000;
    const int64_t left = f_.columns - done_, depth = done_ - panel_;
    if (depth * left * (f_.rows - done_) < worth_sharing) return update(done_, f_.columns, panel_, done_);
    board_.share((left + columns_at_once - 1) / columns_at_once, [&](int64_t piece, int) {
      const int64_t first = done_ + piece * columns_at_once;
      update(first, std::min(first + columns_at_once, f_.columns), panel_, done_);
    });
  }

  // All that remains in the summed rows and columns is as good as zero.
  void replace_the_rest() {
    for (int64_t k = done_; k < f_.summed; ++k) {
      std::fill_n(f_.column(k) + done_, f_.rows - done_, T(0));
      f_.column(k)[k] = T(rules_.instead);
    }
    replaced_ += f_.summed - done_;
    done_ = f_.summed;
  }

  const FrontMatrix<T>& f_;
  const PivotRules& rules_;
  T* const saved_;
  Board& board_;
  Demand demand_ = Demand::good;
  int64_t done_ = 0, panel_ = 0, candidates_end_ = 0, replaced_ = 0, kept_ = 0;
  int64_t pivot_row_[panel_columns];
};

}  // namespace

template <class T>
FoundPivots eliminate(const FrontMatrix<T>& front, const PivotRules& rules, T* work, Board& board) {
  return Elimination<T>(front, rules, work, board).run();
}

template <class T>
real_t<T> largest_of(int64_t count, const T* x) {
  return largest_in(count, x);
}

#define INSTANTIATE(p, T)                           \
  template real_t<T> largest_of(int64_t, const T*); \
  template FoundPivots eliminate(const FrontMatrix<T>&, const PivotRules&, T*, Board&);
OZR_FOR_ELEMENTS(INSTANTIATE)

}  // namespace ozr::solver::pivoting
