// The way between the user's A and the engines' B = Dr Q A Dc. Scales are powers of two, so they add no rounding.
//   general types      Q and the scales come from the matching
//   indefinite types   Q = I and Dr = Dc; the matching gives the pairs
//   definite types     B = A
#pragma once

#include "core/solver/prepare/input.h"

namespace ozr::solver {

template <class I, class T>
class Prepared {
 public:
  using R = real_t<T>;
  explicit Prepared(SolverData<I>& data) : data_(data) {}

  // Makes the pattern of B and the pairs in the record, whose marks are set. These two give an ozr_solver_error.
  int analyse(const UserPattern<I>& user, const T* user_values, bool matching);
  // The values of B, and the size of the largest.
  int values_of_b(const T* user_values, T* values, double& largest) const;

  bool keeps_blocks() const { return keeps_blocks_; }  // no row has left its block
  int64_t given_values() const { return map_.place.size(); }
  bool scaled() const { return static_cast<bool>(scales_); }
  int64_t row_in_a(int64_t i) const { return q_ ? q_[i] - 1 : i; }
  R row_scale(int64_t i) const { return scales_ ? scales_[data_.order + row_in_a(i)] : 1; }  // of row i of B
  R column_scale(int64_t j) const { return scales_ ? scales_[j] : 1; }
  // What row i of a right side of op(B) was multiplied by, and what row i of its solution will be.
  R right_scale(Op op, int64_t i) const { return op == Op::plain ? row_scale(i) : column_scale(i); }
  R solution_scale(Op op, int64_t i) const { return op == Op::plain ? column_scale(i) : row_scale(i); }

  // Right sides of op(A) into those of op(B), and solutions back; `from` and `to` are different arrays.
  void right_sides_for_b(Op op, int64_t nrhs, const T* from, T* to) const;
  void solutions_for_a(Op op, int64_t nrhs, T* from, T* to) const;

 private:
  int find_matching(const T* values);

  SolverData<I>& data_;
  InputMap<I> map_;
  // As the drivers of permute.h take them. All null if B = A.
  Array<I> q_, identity_;
  Array<R> scales_;
  bool keeps_blocks_ = true;
};

}  // namespace ozr::solver
