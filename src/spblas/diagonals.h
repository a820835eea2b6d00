// Matrices in diagonal storage: column d of val holds the diagonal at distance idiag[d] from the main one, the entry of
// row i in place i.
#pragma once

#include "common/any_index.h"
#include "spblas/shape.h"

namespace ozr::spblas {

template <class T>
class Diagonals : public Shape {
 public:
  static constexpr bool line_is_row = true, dense_by_rows = false;

  Diagonals(Code code, int64_t rows, int64_t columns, const T* val, int64_t lval, AnyIndex idiag, int64_t ndiag)
      : Shape(code, rows, columns), val_(val), lval_(lval), count_(code.identity() ? 0 : ndiag), distance_(idiag) {}

  int64_t lines() const { return order_; }
  int64_t stored() const { return order_ * count_; }
  int64_t row(int64_t line) const { return line; }
  int64_t stored_diagonals() const { return count_; }

  template <class F>
  void entries(int64_t line, F f) const {
    for (int64_t d = 0; d < count_; ++d) {
      const int64_t j = line + distance_[d];
      if (0 <= j && j < columns_) f(j, val_[line + d * lval_]);
    }
  }
  // Calls f(distance, values), with the entry of row i at values[i].
  template <class F>
  void diagonals(F f, bool backward = false) const {
    for (int64_t k = 0; k < count_; ++k) {
      const int64_t d = backward ? count_ - 1 - k : k;
      f(distance_[d], val_ + d * lval_);
    }
  }

 private:
  const T* val_;
  int64_t lval_, count_;
  AnyIndex distance_;
};

}  // namespace ozr::spblas
