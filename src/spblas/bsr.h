// Matrices in compressed rows of square blocks, seen as the scalar matrix that they stand for: triangles and diagonals
// cut through the blocks on the diagonal.
#pragma once

#include "common/any_index.h"
#include "spblas/runs.h"
#include "spblas/shape.h"

namespace ozr::spblas {

template <class T>
class Bsr : public Shape {
 public:
  static constexpr bool line_is_row = true;

  Bsr(Code code, int64_t block_rows, int64_t block_columns, Blocks blocks, int base, const T* val, AnyIndex indx,
      AnyIndex pntrb, AnyIndex pntre)
      : Shape(code, block_rows * blocks.lb, block_columns * blocks.lb),
        lb_(blocks.lb),
        along_row_(blocks.by_rows ? 1 : lb_),
        down_column_(blocks.by_rows ? lb_ : 1),
        base_(base),
        lowest_(blocks.lowest),
        highest_(blocks.highest),
        val_(val),
        indx_(indx),
        pntrb_(pntrb),
        pntre_(pntre) {}

  int64_t lines() const { return order_; }
  int64_t stored() const {
    return order_ < std::max<int64_t>(lb_, 1) ? 0 : (pntre_[order_ / lb_ - 1] - pntrb_[0]) * lb_ * lb_;
  }
  int64_t row(int64_t line) const { return line; }
  Range cut(int64_t threads, int64_t rank) const {
    const Range blocks = even_cuts(order_ / std::max<int64_t>(lb_, 1), threads, rank);
    return {blocks.first * lb_, blocks.count * lb_};
  }
  Share share() const { return {100 * lb_, 8}; }

  template <class F>
  void entries(int64_t line, F f) const {
    some_entries<true>(line, 0, f, [](T) {});
  }
  // For solves, which would else test every entry.
  template <class F, class G>
  void entries_beside(int64_t line, int side, F f, G on_diagonal) const {
    some_entries<false>(line, side, f, on_diagonal);
  }

 private:
  template <bool all, class F, class G>
  [[gnu::always_inline]] void some_entries(int64_t line, int side, F f, G on_diagonal) const {
    const int64_t block_row = line / lb_, r = line % lb_, start = pntrb_[0], end = pntre_[block_row] - start;
    const T* from = val_ + r * down_column_;
    for (int64_t p = pntrb_[block_row] - start; p < end; ++p) {
      const int64_t block_column = indx_[p] - base_, band = block_column - block_row;
      if (band < lowest_ || band > highest_) continue;
      int64_t c = 0, stop = lb_;
      if (!all && band == 0) {
        on_diagonal(from[p * lb_ * lb_ + r * along_row_]);
        side > 0 ? stop = r : c = r + 1;
      }
      if (!all && (side == 0 || band * side > 0)) continue;
      const T* v = from + p * lb_ * lb_ + c * along_row_;
      const int64_t j = block_column * lb_;
      for (; c < stop; ++c, v += along_row_) {
        // Or vectors also load what follows the last block, and take long to begin.
        if constexpr (!all || std::is_same_v<T, cfloat>) asm("" : "+r"(v));
        f(j + c, *v);
      }
    }
  }

  int64_t lb_, along_row_, down_column_, base_, lowest_, highest_;
  const T* val_;
  AnyIndex indx_, pntrb_, pntre_;
};

}  // namespace ozr::spblas
