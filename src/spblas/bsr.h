// Matrices in compressed rows of square blocks, seen as the scalar matrix that they stand for: triangles and diagonals
// cut through the blocks on the diagonal.
#pragma once

#include "common/any_index.h"
#include "common/vectors.h"
#include "spblas/block_sums.h"
#include "spblas/cells.h"
#include "spblas/line_shares.h"
#include "spblas/runs.h"
#include "spblas/shape.h"

namespace ozr::spblas {

// Shows a BSR matrix as scalar lines, and also offers products and solves that take blocks as a
// whole. Blocks count by their band, block column minus block row, if it lies from lowest_ to
// highest_; on_side and for_products return copies with narrower bounds over the same values. A
// product sums each block row into its own part of y, then spreads mirrored blocks and the
// triangles of diagonal blocks. A solve goes through the block rows in order of dependence, using
// the same two steps for the blocks beside the diagonal.
template <class T>
class Bsr : public Shape {
 public:
  // What a line gives by itself lands in one row of the result, so BusyRows needn't watch for it.
  static constexpr bool line_is_row = true;

  // The strides within a block depend on its layout: for lb 3 by rows, entry (r, c) is at 3 * r +
  // c, by columns at r + 3 * c. Shape gets the sizes in scalars.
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
    // Without a whole block row there is no last pointer to read, and a block size of 0 would
    // divide by zero.
    if (order_ < std::max<int64_t>(lb_, 1)) return 0;
    // With order 6, lb 2 and 5 blocks between the two pointers this is 20 numbers.
    return std::max<int64_t>(pntre_[order_ / lb_ - 1] - pntrb_[0], 0) * lb_ * lb_;  // the last row may lie first
  }
  int64_t row(int64_t line) const { return line; }
  Range cut(int64_t threads, int64_t rank) const {
    const Range blocks = even_cuts(order_ / std::max<int64_t>(lb_, 1), threads, rank);
    return {blocks.first * lb_, blocks.count * lb_};
  }
  Share share() const { return {100 * lb_, 8}; }
  // Own products land in the lines themselves, mirrored ones at the columns of the stored blocks.
  // With base 1 and lb 2, block indices 3 to 5 give columns 4 to 9.
  Range reach(Range lines, bool own, bool mirrored) const {
    Range columns{0, 0};
    for (int64_t i = lines.first / lb_; i * lb_ < lines.end() && mirrored; ++i)
      columns = hull(columns, range_of(indx_, pntrb_[i] - pntrb_[0], pntre_[i] - pntrb_[i]));
    columns = {columns.empty() ? 0 : (columns.first - base_) * lb_, columns.count * lb_};
    return own ? hull(lines, columns) : columns;
  }

  template <class F>
  OZR_INLINE void entries(int64_t line, F f) const {
    in_blocks(
        line, [&](int64_t, auto entries) __attribute__((always_inline)) { entries(f); });
  }
  // Those in blocks below (or above) the diagonal ones go to `inside`, those in these to `any`.
  template <class F, class G>
  OZR_INLINE void entries_beside(bool below, int64_t line, F inside, G any) const {
    in_blocks(
        line, [&](int64_t band, auto entries) __attribute__((always_inline)) {
          // A negative band is below the diagonal. Blocks on the other side go to neither
          // function.
          if (band == 0) entries(any);
          else if ((band < 0) == below) entries(inside);
        });
  }

  template <class F>
  OZR_INLINE void diagonal_entries(int64_t line, F f) const {
    // The diagonal of a block lies at the same places in both layouts: for lb 3, p 2 and r 1 at
    // 22, which is 18 + 4. Repeated diagonal blocks are given one by one, for the caller to add
    // up.
    const int64_t block_row = line / lb_, r = line % lb_;
    const Range blocks = blocks_of(block_row);
    for (int64_t p = blocks.first; p < blocks.end(); ++p)
      if (indx_[p] - base_ == block_row && lowest_ <= 0 && 0 <= highest_) f(line, val_[(p * lb_ + r) * lb_ + r]);
  }

  int64_t block_size() const { return lb_; }
  // One vector times these block rows, each block as a whole. If `apart`, y := beta*y + alpha*(what they give), else
  // y += that. The smallest blocks notice a size that isn't a constant.
  template <class Plan>
  [[gnu::noinline]] void multiply_blocks(const Plan& plan, bool apart, Range rows, const T* x, T* y) const {
    with_vectors<16, 32>([=, a = for_products(plan), plan = plan]<int bytes> {
      const auto multiply = [&]<int size>() __attribute__((always_inline)) {
        const auto multiply = [&](bool by_rows) __attribute__((always_inline)) {
          for (int64_t i = rows.first; i < rows.end(); ++i)
            a.template multiply_block_row<size>(plan, apart, by_rows, i, x, y);
        };
        // Size 0 means that lb_ is read at run time. For the fixed sizes the layout becomes a
        // constant as well, so that the inlined loops have both.
        if (size == 0) multiply(a.along_row_ == 1);
        else a.along_row_ == 1 ? multiply(true) : multiply(false);
      };
      switch (bytes > 16 ? a.lb_ : 0) {
        // Only vectors of more than 16 bytes get here; otherwise the switch sees 0 and the general
        // loop runs.
        case 2: return multiply.template operator()<2>();
        case 3: return multiply.template operator()<3>();
        case 4: return multiply.template operator()<4>();
        case 5: return multiply.template operator()<5>();
        case 6: return multiply.template operator()<6>();
        default: multiply.template operator()<0>();
      }
    });
  }
  // y := inverse(op(A)) * y for one vector. `rest` is the product with -op(A), which goes without the blocks on the
  // diagonal.
  template <class Plan>
  [[gnu::noinline]] void solve_blocks(Code code, const Plan& rest, T* y) const {
    with_vectors<16, 32>([=, a = *this, rest = rest]<int bytes> {
      switch (bytes > 16 ? a.lb_ : 0) {
        case 2: return a.template solve_block_rows<2>(code, rest, y);
        case 3: return a.template solve_block_rows<3>(code, rest, y);
        default: a.template solve_block_rows<0>(code, rest, y);
      }
    });
  }

 private:
  // Only the blocks below the diagonal ones (1), above (-1), or none (0).
  Bsr on_side(int side) const {
    Bsr some = *this;
    // Side 0 applies both limits, which leaves 1 to -1 or less, an empty range. From bands -3 to
    // 3, side 1 keeps -3 to -1.
    if (side >= 0) some.highest_ = std::min<int64_t>(highest_, -1);
    if (side <= 0) some.lowest_ = std::max<int64_t>(lowest_, 1);
    return some;
  }
  // The blocks that count as a whole; of those on the diagonal a triangle may.
  template <class Plan>
  Bsr for_products(const Plan& plan) const {
    Bsr some = plan.whole ? *this : on_side(plan.side);
    // This asks the bounds of the whole matrix, since on_side has just taken band 0 out of those
    // in `some`.
    some.cut_ = !plan.whole && lowest_ <= 0 && highest_ >= 0;
    return some;
  }

  // Calls f(distance from the diagonal, entries) for the blocks of a line, and entries(g) calls g(column, value).
  template <class F>
  OZR_INLINE void in_blocks(int64_t line, F f) const {
    // Positions are relative to the first pointer, so any base will do: with pntrb 1, 3 and pntre
    // 3, 6 row 1 has positions 2 to 4.
    const int64_t block_row = line / lb_, r = line % lb_, start = pntrb_[0], end = pntre_[block_row] - start;
    const T* from = val_ + r * down_column_;
    for (int64_t p = pntrb_[block_row] - start; p < end; ++p) {
      const int64_t block_column = indx_[p] - base_, band = block_column - block_row;
      if (band < lowest_ || band > highest_) continue;
      f(
          band, [&](auto g) __attribute__((always_inline)) {
            const T* v = from + p * lb_ * lb_;
            const int64_t j = block_column * lb_;
            // One scalar row of the block: for lb 2 by columns, r = 1 reads offsets 1 and 3.
            for (int64_t c = 0; c < lb_; ++c, v += along_row_) {
              // Or vectors also load what follows the last block, and take long to begin.
              if constexpr (std::is_same_v<T, cfloat>) asm("" : "+r"(v));
              g(j + c, *v);
            }
          });
    }
  }

  Range blocks_of(int64_t row) const { return {pntrb_[row] - pntrb_[0], pntre_[row] - pntrb_[row]}; }

  template <int size, class Plan>
  OZR_INLINE void solve_block_rows(Code code, const Plan& rest, T* y) const {
    // cut_ stays false in this copy, so neither the sum nor the spread touches the diagonal
    // blocks, which are solved here.
    const Bsr beside = on_side(code.triangle == 'l' ? 1 : -1);
    const int64_t n = lb_ > 0 ? order_ / lb_ : 0;
    // Transposing turns the triangle round: a lower one is solved forward as it is, but backward
    // when transposed. A transposed solve spreads each finished block row, since the stored row is
    // a column of op(A).
    const bool spread = code.op == 't' || code.op == 'c', forward = (code.triangle == 'l') != spread;
    const Conjugation<T> conjugate(code.op == 's' || code.op == 'c');
    for (int64_t step = 0; step < n; ++step) {
      const int64_t i = forward ? step : n - 1 - step;
      const Range blocks = blocks_of(i);
      int64_t first = blocks.first, last = blocks.end();  // where blocks on the diagonal are
      while (first < last && indx_[first] - base_ != i) ++first;
      while (last > first && indx_[last - 1] - base_ != i) --last;
      // Repeated diagonal blocks count as their sum. Other blocks may lie between them in an
      // unsorted row, hence the test of each. Without such a block the result is 0.
      const auto on_diagonal = [&](int64_t r, int64_t c) {
        const T* const v = val_ + r * down_column_ + c * along_row_;
        T sum = first < last ? v[first * lb_ * lb_] : T(0);
        for (int64_t p = first + 1; p < last; ++p)
          if (indx_[p] - base_ == i) sum += v[p * lb_ * lb_];
        return conjugate(sum);
      };
      // False only if the row's single block is the one on the diagonal, the one case where the
      // calls can be spared.
      const bool has_others = blocks.count > 1 || first == last;
      // Must come before the diagonal block is solved: it adds the product with -op(A) of the rows
      // already solved to this part of y.
      if (!spread && has_others) beside.template sum_block_row<size>(rest, false, along_row_ == 1, i, blocks, y, y);
      T* const to = y + i * lb_;
      for (int64_t k = 0; k < lb_; ++k) {
        const int64_t r = forward ? k : lb_ - 1 - k;
        T value = to[r];
        // Takes away the unknowns of this block that are already known: for lb 3 backward, r = 1
        // uses c = 2 only.
        for (int64_t c = forward ? 0 : r + 1; c < (forward ? r : lb_) && first < last; ++c)
          value -= (spread ? on_diagonal(c, r) : on_diagonal(r, c)) * to[c];
        to[r] = code.diagonal == 'u' ? value : value / on_diagonal(r, r);
      }
      // Must come after it: the finished part of y is now taken from the rows still to be solved.
      if (spread && has_others) beside.template spread_block_row<size>(rest, along_row_ == 1, i, blocks, y, y);
    }
  }

  // The column of a block in row i, or -1 if not all of it counts.
  template <class Plan>
  OZR_INLINE int64_t whole_block(const Plan& plan, int64_t size, int64_t i, int64_t p) const {
    const int64_t j = indx_[p] - base_, band = j - i;
    // When a block counts both ways, columns past the order have no mirrored place: with order 6
    // and size 2, block column 3 is out.
    const bool inside = !plan.own || !plan.mirrored || j * size < order_;
    return inside && lowest_ <= band && band <= highest_ ? j : -1;
  }

  template <int size, class Plan>
  OZR_INLINE void multiply_block_row(const Plan& plan, bool apart, bool by_rows, int64_t i, const T* x, T* y) const {
    const Range blocks = blocks_of(i);
    // The sum goes first, since with `apart` it overwrites or scales this part of y and would
    // spoil what the spread adds there.
    if (plan.own) sum_block_row<size>(plan, apart, by_rows, i, blocks, x, y);
    if (plan.mirrored || !plan.whole) spread_block_row<size>(plan, by_rows, i, blocks, x, y);
  }

  template <int size, class Plan>
  OZR_INLINE void sum_block_row(const Plan& plan, bool apart, bool by_rows, int64_t i, Range blocks, const T* x,
                                T* y) const {
    const int64_t lb = size ? size : lb_;
    const auto column = [&](int64_t p) __attribute__((always_inline)) { return whole_block(plan, lb, i, p); };
    const auto give = [&](int64_t r, T sum) __attribute__((always_inline)) {
      T& to = y[i * lb + r];
      // With beta 0 the old y isn't read, so a NaN in it doesn't survive. This is called for each
      // line even if no block counts, so empty rows are scaled too.
      to = !apart ? to + sum : plan.beta == T(0) ? sum : sum + plan.beta * to;
    };
    add_blocks(blocks, lb, by_rows, val_, x, column, plan.own_factor, plan.conjugate_own, give);
  }

  // What counts mirrored, and the triangles within the blocks on the diagonal.
  template <int size, class Plan>
  OZR_INLINE void spread_block_row(const Plan& plan, bool by_rows, int64_t i, Range blocks, const T* x, T* y) const {
    const int64_t lb = size ? size : lb_;
    for (int64_t p = blocks.first; p < blocks.end(); ++p) {
      const int64_t j = whole_block(plan, lb, i, p);
      // The mirrored block is a row of one block in the opposite layout, which transposes it; it
      // reads x at block row i and adds to y at block column j.
      if (j >= 0 && plan.mirrored)
        add_blocks(
            {p, 1}, lb, !by_rows, val_, x, [i](int64_t) { return i; }, plan.mirrored_factor,
            plan.conjugate_mirrored, [&](int64_t c, T sum) __attribute__((always_inline)) { y[j * lb + c] += sum; });
      else if (j < 0 && cut_ && indx_[p] - base_ == i)
        add_diagonal_block(plan, lb, by_rows, val_ + p * lb * lb, x + i * lb, y + i * lb);
    }
    // Ones that aren't stored are added once per block row, whether or not it has a diagonal
    // block.
    for (int64_t r = 0; plan.ones && r < lb; ++r) y[i * lb + r] += plan.own_factor * x[i * lb + r];
  }

  template <class Plan>
  OZR_INLINE static void add_diagonal_block(const Plan& plan, int64_t lb, bool by_rows, const T* block, const T* x,
                                            T* y) {
    const auto add = [&](bool by_rows, bool below, bool diagonal, T factor, Conjugation<T> conjugate)
        __attribute__((always_inline)) {
      for (int64_t r = 0; r < lb; ++r) {
        T sum = 0;
        // For lb 3 and r 1, below takes c = 0, and 1 with the diagonal; above takes c = 2, and 1
        // with the diagonal.
        for (int64_t c = below ? 0 : r + !diagonal, end = below ? r + diagonal : lb; c < end; ++c)
          sum += conjugate(block[by_rows ? r * lb + c : c * lb + r]) * x[c];
        y[r] += factor * sum;
      }
    };
    const bool below = plan.side > 0, diagonal = plan.stored_diagonal;
    if (plan.own) add(by_rows, below, diagonal, plan.own_factor, plan.conjugate_own);
    // Flipping both the layout and the side gives the transposed triangle. The diagonal is left
    // out if the own part has added it, or it would count twice.
    if (plan.mirrored) add(!by_rows, !below, diagonal && !plan.own, plan.mirrored_factor, plan.conjugate_mirrored);
  }

  // lb_ must stay before the two strides, which are initialised from it. Both band limits are
  // inclusive.
  int64_t lb_, along_row_, down_column_, base_, lowest_, highest_;
  bool cut_ = false;  // the diagonal goes through blocks of which a triangle counts
  const T* val_;
  AnyIndex indx_, pntrb_, pntre_;
};

}  // namespace ozr::spblas
