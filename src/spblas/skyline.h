// Lower triangles in skyline storage: their rows, each from its first entry to the diagonal. The base of the pointers
// is what the first one says.
#pragma once

#include "spblas/shape.h"

namespace ozr::spblas {

template <class T, class I>
class Skyline : public Shape {
 public:
  static constexpr bool line_is_row = true, dense_by_rows = false;

  Skyline(Code code, int64_t rows, int64_t columns, const T* val, const I* pntr)
      : Shape(code, rows, columns), val_(val), pntr_(pntr) {}

  int64_t lines() const { return order_; }
  int64_t stored() const { return pntr_[order_] - pntr_[0]; }
  int64_t row(int64_t line) const { return line; }
  Range cut(int64_t threads, int64_t rank) const { return even_cuts(order_, threads, rank); }

  template <class F>
  void entries(int64_t line, F f) const {
    const int64_t first = pntr_[line] - pntr_[0], count = pntr_[line + 1] - pntr_[line];
    for (int64_t p = 0; p < count; ++p) f(line + 1 - count + p, val_[first + p]);
  }

 private:
  const T* val_;
  const I* pntr_;
};

}  // namespace ozr::spblas
