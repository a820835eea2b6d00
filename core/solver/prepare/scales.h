// The scales of one factorization: B = Dr Q A Dc. They are powers of two, so they add no rounding.
#pragma once

#include <algorithm>

#include "common/builds.h"
#include "core/solver/data.h"

namespace ozr::solver {

// Rows are numbered as in B. Without scales all are 1.
template <class I, class T>
class Scales {
 public:
  using R = real_t<T>;

  explicit operator bool() const { return static_cast<bool>(values_); }
  int64_t row_in_a(int64_t i) const { return q_ ? q_[i] : i; }
  R row(int64_t i) const { return values_ ? rows()[row_in_a(i)] : 1; }
  R column(int64_t j) const { return values_ ? columns()[j] : 1; }
  // What row i of a right side of op(B) was multiplied by, and what row i of its solution will be.
  R right(Op op, int64_t i) const { return op == Op::plain ? row(i) : column(i); }
  R solution(Op op, int64_t i) const { return op == Op::plain ? column(i) : row(i); }
  // Makes some entries of row i of B from those of A, and one of A from that of B.
  void apply(int64_t i, const I* columns, int64_t count, T* values) const {
    const R of_row = row(i), *const of_columns = this->columns();
    if (moderate_)
      for (int64_t p = 0; p < count; ++p) values[p] *= of_row * of_columns[columns[p]];
    else
      for (int64_t p = 0; p < count; ++p) values[p] = times(values[p], of_row, of_columns[columns[p]]);
  }
  // Two scales may cancel each other where one alone would take the value out of its range.
  static T times(T value, R one, R other) {
    const auto [less, more] = std::minmax(one, other);
    return std::norm(value) < 1 ? value * more * less : value * less * more;
  }
  void undo(T& value, int64_t i, int64_t j) const { value = times(value, 1 / row(i), 1 / column(j)); }

  // The row of A for each of B, or null if that is the same.
  const I* q() const { return q_; }
  // By row and by column of A. Null without scales.
  const R* rows() const { return values_.data(); }
  const R* columns() const { return values_.data() + first_column_; }

  // How far a solution that is good for B can be from that for A.
  double unevenness() const { return std::max(own_unevenness_, least_unevenness_); }
  // The largest scale over the smallest, of the rows times that of the columns.
  double own_unevenness() const { return own_unevenness_; }

  // From their log2, as `equilibrate` leaves them. False without memory.
  bool set(SolverData<I>& data, const Array<int32_t>& log2, const I* q, double least_unevenness = 1);

 private:
  const I* q_ = nullptr;
  Array<R> values_;
  double own_unevenness_ = 1, least_unevenness_ = 1;
  bool moderate_ = true;      // the product of two scales is in range
  int64_t first_column_ = 0;  // symmetric types have one set for both
};

// Moves the largest entry of each row and column towards size 1, at most so many times. `log2` has the scales of the
// rows of B, then for general types those of the columns. Where a largest entry is within a factor of 2 its scale
// stays, so that a few new values change few scales. `values` are not scaled. False without memory.
template <class I, class T>
bool equilibrate(SolverData<I>& data, const T* values, int sweeps, const Array<int32_t>& log2);

// As `own_unevenness`, from the log2 of the scales.
double unevenness(int64_t order, const Array<int32_t>& log2);

// How many bits the entries that are not zero lie away from 1 with these scales, on average.
template <class I, class T>
double spread(const SolverData<I>& data, const T* values, const Array<int32_t>& log2);

}  // namespace ozr::solver
