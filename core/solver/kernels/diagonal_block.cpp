// All three factorizations go in steps of some columns. Within a step a column gets what the step's earlier columns
// owe it only when its turn has come, or when it is tried as a pivot; one product ends the step.
#include "core/solver/kernels/diagonal_block.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <utility>

namespace ozr::solver {
namespace {

// Within a factor of 1.5 of the modulus, which is enough to choose pivots.
template <class T>
real_t<T> size_of(T x) {
  // Needs no square root: 3 + 4i gives 7 instead of 5, and the ratio is never above the square
  // root of 2.
  if constexpr (is_complex<T>) return std::abs(x.real()) + std::abs(x.imag());
  else return std::abs(x);
}

template <class T>
struct Largest {
  int64_t place;
  real_t<T> size;
};
template <class T>
Largest<T> largest_of(const T* x, int64_t first, int64_t end) {
  // An empty range gives its first index with size 0, the first of equal entries wins, and a NaN
  // is passed over because it compares as not greater.
  Largest<T> best{first, 0};
  for (int64_t i = first; i < end; ++i)
    if (size_of(x[i]) > best.size) best = {i, size_of(x[i])};
  return best;
}

template <class T>
T checked(T pivot, const Pivoting<T>& pivoting, PivotCounts& counts) {
  constexpr real_t<T> smallest = std::numeric_limits<real_t<T>>::min();
  const real_t<T> least = std::max(pivoting.least(), smallest);
  // The cheap size is at least the modulus, so the exact modulus is computed only for pivots that
  // may be too small. A NaN fails the comparison and is returned as it is.
  if (!(size_of(pivot) < 2 * least && std::abs(pivot) < least)) return pivot;
  ++counts.replaced;
  const real_t<T> size = std::max(pivoting.tolerance, smallest);
  // The replacement keeps the sign or the direction in the complex plane: with a tolerance of
  // 1e-8, a pivot of -1e-12 that is too small becomes -1e-8. Zero has no direction and becomes
  // positive. The size is at least the smallest normal number, so its reciprocal stays finite.
  return pivot == T(0) ? T(size) : pivot / std::abs(pivot) * size;
}

// y := y - A x, where x is a row of a block.
template <class T>
OZR_HOT void subtract_step(int64_t rows, int64_t count, Block<T> a, Block<T> row, bool conjugated, T* y) {
  // The row is gathered because its entries lie a stride apart. The count must not exceed
  // `columns_a_step`, which the callers ensure by ending their steps in time.
  T x[columns_a_step];
  for (int64_t k = 0; k < count; ++k) x[k] = conjugate_if(conjugated, row(0, k));
  subtract_columns(rows, count, a, x, y);
}

template <class T>
void subtract_in_place(const Product<T>& product, Block<T> c, bool lower, Scratch scratch) {
  if (product.columns <= 0) return;
  const int64_t count = std::max(product.rows, product.columns);
  int32_t* const places = scratch.take<int32_t>(count);
  // Rows and columns share one list 0, 1, 2 and so on, as long as the longer side. It has no gaps,
  // so full tiles are added directly into the block.
  std::iota(places, places + count, 0);
  subtract_product(product, {c, places, places, lower}, scratch);
}

template <class T>
void swap_rows(Block<T> a, int64_t one, int64_t other, int64_t columns) {
  for (int64_t j = 0; j < columns; ++j) std::swap(a(one, j), a(other, j));
}

template <class T>
[[gnu::always_inline]] inline void scale(int64_t count, T factor, T* x) {
  for (int64_t i = 0; i < count; ++i) x[i] *= factor;
}

// Two columns times the inverse of the 2 x 2 pivot that lies at `d`.
template <class T>
[[gnu::always_inline]] inline void divide_by_pair(bool hermitian, Block<T> d, int64_t rows, Block<T> x) {
  const real_t<T> unit = 1 / size_of(d(0, 1));  // keeps the determinant in range
  const T first = d(0, 0) * unit, second = d(1, 1) * unit;
  const T below = d(0, 1) * unit, above = conjugate_if(hermitian, below);
  // With zeros on the diagonal and 4 beside them, the unit is 1/4 and the factor -1/4, and the row
  // (1, 2) becomes (0.5, 0.25). The element beside the diagonal is read from its upper place,
  // where eliminate puts it, and must not be zero.
  const T factor = T(unit) / (first * second - below * above);
  for (int64_t i = 0; i < rows; ++i) {
    const T one = x(i, 0), other = x(i, 1);
    x(i, 0) = (one * second - other * below) * factor;
    x(i, 1) = (other * first - one * above) * factor;
  }
}

// Bunch-Kaufman pivoting for L D L^T or L D L^H, on the lower triangle. choose brings candidate
// columns up to date in `ld_`, eliminate moves them into the block and divides them by the pivot,
// and run takes L times the kept L D out of the rest.
template <class T>
class Indefinite {
 public:
  using R = real_t<T>;

  Indefinite(Method method, const Pivoting<T>& pivoting, const DiagonalBlock<T>& block, T* work, PivotCounts& counts)
      : method_(method),
        pivoting_(pivoting),
        n_(block.order),
        a_(block.a),
        pivots_(block.pivots),
        ld_{work, block.order},
        counts_(counts) {}

  void run(Scratch scratch) {
    while (k_ < n_) {
      // One column is held back, because choose may fetch a second candidate and a pair fills two.
      // If a step had 32 columns, the last choice would be made with at most 30 done, and would
      // use columns 30 and 31 of `ld_`.
      for (first_ = k_; k_ < n_ && done() < columns_a_step - 1;) eliminate(choose());
      const int64_t rest = n_ - k_;
      // `ld_` has D in it already, so the product is given no diagonal. It may leave anything
      // above the diagonal of the rest, which is why fetch and interchange read just the lower
      // triangle there.
      subtract_in_place<T>({rest, rest, done(), a_.from(k_, first_), ld_.from(k_, 0), method_.hermitian},
                           a_.from(k_, k_), true, scratch);
    }
  }

 private:
  // The row that becomes the last one of the pivot.
  struct Choice {
    int64_t row;
    bool pair;
  };
  static constexpr R alpha = 0.6403882032022076;  // (1 + sqrt 17) / 8 gives the least growth

  int64_t done() const { return k_ - first_; }
  T mirror(T x) const { return conjugate_if(method_.hermitian, x); }

  // Brings column j of what remains, up to date, to this column of ld_.
  T* fetch(int64_t j, int64_t place) {
    T* const column = ld_.column(place);
    // The part of column j above the diagonal is stored as row j, mirrored. Entries before k_ are
    // not set, and callers must not read them.
    for (int64_t i = k_; i < j; ++i) column[i] = mirror(a_(j, i));
    for (int64_t i = j; i < n_; ++i) column[i] = a_(i, j);
    if (done() > 0) subtract_step(n_ - k_, done(), a_.from(k_, first_), ld_.from(j, 0), method_.hermitian, column + k_);
    // The diagonal of a Hermitian matrix is real; this drops an imaginary part.
    if (method_.hermitian) column[j] = std::real(column[j]);
    return column;
  }

  int64_t largest_on_diagonal() {
    // Only the diagonal is brought up to date, not the whole rest. The column after the current
    // candidate serves as work space.
    T* const diagonal = ld_.column(done() + 1);
    for (int64_t i = k_; i < n_; ++i) diagonal[i] = a_(i, i);
    for (int64_t j = 0; j < done(); ++j)
      for (int64_t i = k_; i < n_; ++i) diagonal[i] -= a_(i, first_ + j) * mirror(ld_(i, j));
    return largest_of(diagonal, k_, n_).place;
  }

  // Leaves the pivot's columns in ld_.
  Choice choose() {
    T* const column = fetch(k_, done());
    const R diagonal = size_of(column[k_]);
    const auto [r, beside] = largest_of(column, k_ + 1, n_);
    // Put as a negation, so that a column of zeros or a NaN ends here with a single pivot, which
    // eliminate then passes to checked.
    if (!(diagonal < alpha * beside)) return {k_, false};
    if (method_.kind == Kind::diagonal) {
      const int64_t best = largest_on_diagonal();
      fetch(best, done());
      return {best, false};
    }
    const T* const other = fetch(r, done() + 1);
    // Column r has the entry of size `beside` in row k_, so including it keeps the divisor below
    // from being zero.
    const R in_other = std::max({beside, largest_of(other, k_, r).size, largest_of(other, r + 1, n_).size});
    // The same as diagonal * in_other >= alpha * beside^2, but without squares that could
    // overflow. Sizes of 1 on the diagonal, 2 beside it and 8 in the other column give 1 >= 0.32,
    // so row k_ stays.
    if (diagonal >= alpha * beside * (beside / in_other)) return {k_, false};
    if (size_of(other[r]) >= alpha * in_other) {
      std::copy(other + k_, other + n_, column + k_);
      return {r, false};
    }
    // A pair with an eigenvalue that is lost is no better than a single pivot that is replaced.
    if (beside * (beside / std::max(beside, size_of(other[r]))) < pivoting_.least()) return {k_, false};
    return {r, true};
  }

  // Row and column j have been fetched, so they only have to move to the place of p.
  void interchange(int64_t j, int64_t p) {
    // Needs j < p. Nothing is moved from p to j, since eliminate fills the pivot's columns from
    // `ld_` afterwards. What lies between j and p in column j turns into a part of row p and is
    // mirrored.
    a_(p, p) = a_(j, j);
    for (int64_t i = j + 1; i < p; ++i) a_(p, i) = mirror(a_(i, j));
    for (int64_t i = p + 1; i < n_; ++i) a_(i, p) = a_(i, j);
    swap_rows(a_, j, p, k_);
    // The columns of this step and those of the pivot itself, so that `ld_` keeps the row order of
    // the block. This has to come before eliminate copies them.
    swap_rows(ld_, j, p, j - first_ + 1);
  }

  void eliminate(Choice choice) {
    const int64_t last = k_ + choice.pair, below = n_ - last - 1;
    if (choice.row != last) interchange(last, choice.row);
    for (int64_t j = k_; j <= last; ++j) std::copy(&ld_(j, j - first_), &ld_(n_, j - first_), &a_(j, j));
    const bool has_inertia = !is_complex<T> || method_.hermitian;
    if (choice.pair) {
      // The element of D moves above the diagonal and leaves a zero, so that below the diagonal
      // the block holds L alone.
      a_(k_, last) = std::exchange(a_(last, k_), T(0));
      divide_by_pair(method_.hermitian, a_.from(k_, k_), below, a_.from(last + 1, k_));
      // Rows count from 1, so that row 0 can carry a sign too. A negative entry, given twice,
      // marks a pair.
      pivots_[k_] = pivots_[last] = -(choice.row + 1);
      // The tests in choose leave a pair whose diagonal product is below alpha^2, about 0.41,
      // times the square of the element beside it. In the real or Hermitian case its determinant
      // is therefore negative, with one eigenvalue of each sign.
      counts_.positive += has_inertia;
      counts_.negative += has_inertia;
    } else {
      const T pivot = a_(k_, k_) = checked(a_(k_, k_), pivoting_, counts_);
      scale(below, T(1) / pivot, &a_(k_ + 1, k_));
      pivots_[k_] = choice.row + 1;
      (std::real(pivot) < 0 ? counts_.negative : counts_.positive) += has_inertia;
    }
    k_ = last + 1;
  }

  const Method method_;
  const Pivoting<T> pivoting_;
  const int64_t n_;
  const Block<T> a_;
  int32_t* const pivots_;
  const Block<T> ld_;  // this step's columns of L D
  PivotCounts& counts_;
  int64_t first_ = 0, k_ = 0;  // of the step, and the next column
};

// The largest entry of a column is its pivot, unless that is small within its row; then the largest of all is. A
// complete search needs the whole block up to date, and so ends the step.
template <class T>
class General {
 public:
  General(const Pivoting<T>& pivoting, const DiagonalBlock<T>& block, T* work, PivotCounts& counts)
      : pivoting_(pivoting), block_(block), n_(block.order), a_(block.a), u_{work, block.order}, counts_(counts) {}

  void run(Scratch scratch) {
    for (; k_ < n_; ++k_) {
      // The work space has room for `columns_a_step` rows of U, so a full step must end before the
      // next row is fetched.
      if (done() == columns_a_step) end_step(k_, scratch);
      subtract_columns_of_step();
      auto [row, size] = largest_of(a_.column(k_), k_, n_);
      int64_t column = k_;
      const real_t<T> in_row = largest_of(fetch_row(row), k_ + 1, n_).size;
      // With 0.5 as the largest in its column and 100 in its row, 0.5 < 0.01 * 100 starts the
      // complete search.
      if (!pivoting_.rows_only && size < std::max(least_share * in_row, pivoting_.tolerance)) {
        // Column k_ is up to date already, so the product starts one column later; taking it along
        // would subtract the step twice.
        end_step(k_ + 1, scratch);
        for (int64_t j = k_ + 1; j < n_; ++j)
          if (const auto best = largest_of(a_.column(j), k_, n_); best.size > size)
            row = best.place, size = best.size, column = j;
        // Whole columns are swapped, with the finished rows of U in them. `u_` needs no swap,
        // because the step has just ended and its rows are not used again.
        if (column != k_) std::swap_ranges(a_.column(k_), a_.column(k_) + n_, a_.column(column));
        fetch_row(row);
      }
      eliminate(row, column);
    }
  }

 private:
  static constexpr real_t<T> least_share = 0.01;

  int64_t done() const { return k_ - first_; }

  void subtract_columns_of_step() {
    if (done() > 0) subtract_step(n_ - k_, done(), a_.from(k_, first_), u_.from(k_, 0), false, &a_(k_, k_));
  }

  T* fetch_row(int64_t i) {
    T* const row = u_.column(done());
    for (int64_t j = k_ + 1; j < n_; ++j) row[j] = a_(i, j);
    // This row of U lacks what the step's earlier rows owe it. It is read at row i, before
    // eliminate swaps the rows.
    if (done() > 0) subtract_step(n_ - k_ - 1, done(), u_.from(k_ + 1, 0), a_.from(i, first_), false, row + k_ + 1);
    return row;
  }

  void end_step(int64_t first_column, Scratch scratch) {
    subtract_in_place<T>({n_ - k_, n_ - first_column, done(), a_.from(k_, first_), u_.from(first_column, 0)},
                         a_.from(k_, first_column), false, scratch);
    first_ = k_;
  }

  void eliminate(int64_t row, int64_t column) {
    block_.pivots[k_] = row + 1;
    block_.column_pivots[k_] = column + 1;
    if (row != k_) swap_rows(a_, k_, row, n_);
    // Has to follow the swap, which would otherwise carry the finished row of U away to another
    // place.
    for (int64_t j = k_ + 1; j < n_; ++j) a_(k_, j) = u_(j, done());
    a_(k_, k_) = checked(a_(k_, k_), pivoting_, counts_);
    scale(n_ - k_ - 1, T(1) / a_(k_, k_), &a_(k_ + 1, k_));
  }

  const Pivoting<T> pivoting_;
  const DiagonalBlock<T> block_;
  const int64_t n_;
  const Block<T> a_;
  const Block<T> u_;  // this step's rows of U, as columns
  PivotCounts& counts_;
  int64_t first_ = 0, k_ = 0;  // of the step, and the next column
};

template <class T>
OZR_HOT double divide_columns(bool hermitian, const DiagonalBlock<T>& block, int64_t rows, Block<T> x) {
  SizeBits<T> largest = 0;
  for (int64_t j = 0, size; j < block.order; j += size) {
    // A negative entry marks the first column of a pair, and the loop then passes over both.
    size = block.pivots[j] < 0 ? 2 : 1;
    SizeBits<T> found;
    if (size == 2) {
      divide_by_pair(hermitian, block.a.from(j, j), rows, x.from(0, j));
      found = largest_part(rows, size, x.from(0, j));
    } else {
      found = scale_and_measure(rows, T(1) / block.a(j, j), x.column(j));
    }
    largest = std::max(largest, found);
  }
  return size_of_bits<T>(largest);
}

}  // namespace

template <class T>
int64_t factor_definite(const DiagonalBlock<T>& block, Scratch scratch) {
  const int64_t n = block.order;
  const Block<T> a = block.a;
  for (int64_t first = 0; first < n; first += columns_a_step) {
    const int64_t end = std::min(n, first + columns_a_step);
    for (int64_t k = first; k < end; ++k) {
      if (k > first) subtract_step(n - k, k - first, a.from(k, first), a.from(k, first), true, &a(k, k));
      const real_t<T> square = std::real(a(k, k));
      // Also true for a NaN. The result is the number of the failing column, counted from 1, and
      // the columns from there on are left unfinished.
      if (!(square > 0)) return k + 1;
      const real_t<T> pivot = std::sqrt(square);
      a(k, k) = pivot;
      scale(n - k - 1, T(1 / pivot), &a(k + 1, k));
    }
    const Block<T> l = a.from(end, first);
    subtract_in_place<T>({n - end, n - end, end - first, l, l, true}, a.from(end, end), true, scratch);
  }
  return 0;
}

template <class T>
void factor_indefinite(Method method, const Pivoting<T>& pivoting, const DiagonalBlock<T>& block, Scratch scratch,
                       PivotCounts& counts) {
  // One column of the block's height for each column of a step. The scratch that is passed on
  // begins after it, so the products do not overwrite it.
  T* const work = scratch.take<T>(block.order * columns_a_step);
  Indefinite<T>(method, pivoting, block, work, counts).run(scratch);
}

template <class T>
void factor_general(const Pivoting<T>& pivoting, const DiagonalBlock<T>& block, Scratch scratch, PivotCounts& counts) {
  T* const work = scratch.take<T>(block.order * columns_a_step);
  General<T>(pivoting, block, work, counts).run(scratch);
}

// Expects the pivots and D as factor_indefinite leaves them, with the element of a pair above the
// diagonal, and gives the largest part of the divided X.
template <class T>
double divide_by_pivots(bool hermitian, const DiagonalBlock<T>& block, int64_t rows, Block<T> x) {
  return divide_columns(hermitian, block, rows, x);
}

#define INSTANTIATE(p, T)                                                                                      \
  template int64_t factor_definite(const DiagonalBlock<T>&, Scratch);                                          \
  template void factor_indefinite(Method, const Pivoting<T>&, const DiagonalBlock<T>&, Scratch, PivotCounts&); \
  template void factor_general(const Pivoting<T>&, const DiagonalBlock<T>&, Scratch, PivotCounts&);            \
  template double divide_by_pivots(bool, const DiagonalBlock<T>&, int64_t, Block<T>);
OZR_FOR_ELEMENTS(INSTANTIATE)

}  // namespace ozr::solver
