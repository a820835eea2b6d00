// Matrices in compressed rows of square blocks, seen as the scalar matrix that they stand for: triangles and diagonals
// cut through the blocks on the diagonal.
#pragma once

#include <type_traits>

#include "common/any_index.h"
#include "spblas/cells.h"
#include "spblas/complex_blocks.h"
#include "spblas/line_shares.h"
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
  Range reach(Range lines, bool own, bool mirrored) const {
    Range columns{0, 0};
    for (int64_t i = lines.first / lb_; i * lb_ < lines.end() && mirrored; ++i)
      columns = hull(columns, range_of(indx_, pntrb_[i] - pntrb_[0], pntre_[i] - pntrb_[i]));
    columns = {columns.empty() ? 0 : (columns.first - base_) * lb_, columns.count * lb_};
    return own ? hull(lines, columns) : columns;
  }

  template <class F>
  OZR_INLINE void entries(int64_t line, F f) const {
    const int64_t block_row = line / lb_, r = line % lb_, start = pntrb_[0], end = pntre_[block_row] - start;
    const T* from = val_ + r * down_column_;
    for (int64_t p = pntrb_[block_row] - start; p < end; ++p) {
      const int64_t block_column = indx_[p] - base_, band = block_column - block_row;
      if (band < lowest_ || band > highest_) continue;
      const T* v = from + p * lb_ * lb_;
      const int64_t j = block_column * lb_;
      for (int64_t c = 0; c < lb_; ++c, v += along_row_) {
        // Or vectors also load what follows the last block, and take long to begin.
        if constexpr (std::is_same_v<T, cfloat>) asm("" : "+r"(v));
        f(j + c, *v);
      }
    }
  }

  int64_t block_size() const { return lb_; }
  // One vector times these block rows, each block as a whole. If `apart`, y := beta*y + alpha*(what they give), else
  // y += that.
  template <bool apart, class Plan, class Y>
  void multiply_blocks(const Plan& plan, Range rows, const T* x, const Y& y) const {
    if constexpr (apart)
      if (plan.whole)
        return with_block_size([&]<int size> { multiply_block_rows<size, true>(plan, true, rows, x, y); });
    with_block_size([&]<int size> { multiply_block_rows<size, false>(plan, apart, rows, x, y); });
  }
  // y := inverse(op(A)) * y for one vector. `rest` is the product with -op(A), which goes without the blocks on the
  // diagonal.
  template <bool spread, class Plan, class Y>
  void solve_blocks(Code code, const Plan& rest, const Y& y) const {
    Bsr beside = *this;
    if (code.triangle == 'l') beside.highest_ = std::min<int64_t>(highest_, -1);
    else beside.lowest_ = std::max<int64_t>(lowest_, 1);
    with_block_size([&]<int size> { solve_block_rows<size, spread>(code, beside, rest, y); });
  }

 private:
  // Calls f<the size>() for frequent ones, f<0>() for others.
  template <class F>
  void with_block_size(F f) const {
    switch (lb_) {
      case 2: return f.template operator()<2>();
      case 3: return f.template operator()<3>();
      case 4: return f.template operator()<4>();
      case 6: return f.template operator()<6>();
      default: return f.template operator()<0>();
    }
  }

  // to += B*from for a part of a block, which lies by rows or by columns. Four lines go together, so that few sums
  // don't wait for themselves.
  template <int size, class Sum>
  static OZR_INLINE void add_part(bool by_rows, const T* part, int64_t ld, int64_t height, int64_t width, const T* from,
                                  Sum* to) {
    constexpr int64_t together = size ? 1 : 4;
    const auto add_lines = [&](int64_t line, auto count) __attribute__((always_inline)) {
      const T* const v = part + line * ld;
      if (by_rows) {
        T sums[count] = {};
        for (int64_t c = 0; c < width; ++c)
          for (int q = 0; q < count; ++q) sums[q] += v[q * ld + c] * from[c];
        for (int q = 0; q < count; ++q) to[line + q] += sums[q];
      } else {
        for (int64_t r = 0; r < height; ++r) {
          T sum = v[r] * from[line];
          for (int q = 1; q < count; ++q) sum += v[q * ld + r] * from[line + q];
          to[r] += sum;
        }
      }
    };
    const int64_t lines = by_rows ? height : width;
    int64_t line = 0;
    for (; line + together <= lines; line += together) add_lines(line, std::integral_constant<int, together>());
    for (; line < lines; ++line) add_lines(line, std::integral_constant<int, 1>());
  }

  // If `whole`, all entries count, and only for their own rows.
  template <int size, bool whole, class Plan, class Y>
  [[gnu::noinline]] void multiply_block_rows(const Plan plan, bool apart, Range rows, const T* x, const Y y) const {
    const Bsr a = *this;
    const auto multiply = [&](auto by_rows) __attribute__((always_inline)) {
      for (int64_t i = rows.first; i < rows.end(); ++i)
        a.template multiply_block_row<size, whole>(plan, apart, by_rows, i, x, y);
    };
    if constexpr (whole && is_complex<T> && size > 0)
      with_vectors<16, 32>([&]<int> { a.template multiply_complex_rows<size>(plan, rows, x, y); });
    else if constexpr (!whole) multiply(along_row_ == 1);
    else if (along_row_ == 1) multiply(std::true_type());
    else multiply(std::false_type());
  }

  template <int size, class Plan, class Y>
  OZR_INLINE void multiply_complex_rows(const Plan plan, Range rows, const T* x, const Y y) const {
    const typename RowSum<T>::Factor factor(plan.own_factor, plan.conjugate_own);
    const int64_t start = pntrb_[0];
    for (int64_t i = rows.first; i < rows.end(); ++i) {
      const int64_t first = pntrb_[i] - start, count = pntre_[i] - start - first;
      T sums[size];
      const auto column = [&](int64_t p) __attribute__((always_inline)) {
        const int64_t j = indx_[p] - base_;
        return j - i < lowest_ || j - i > highest_ ? -1 : j;
      };
      multiply_complex_blocks<size>({first, count}, along_row_ == 1, val_, x, column, factor, plan.conjugate_own, sums);
      for (int r = 0; r < size; ++r) {
        T& to = y(i * size + r, 0);
        to = plan.beta == T(0) ? sums[r] : sums[r] + plan.beta * to;
      }
    }
  }

  // Some rows of the blocks at a time, whose sums stay near. Sums over many blocks in single precision need more
  // digits.
  template <int size, bool whole, class Plan, class Y>
  OZR_INLINE void multiply_block_row(const Plan& plan, bool apart, auto by_rows, int64_t i, const T* x,
                                     const Y& y) const {
    const bool own = whole || plan.own, mirrored = !whole && plan.mirrored;
    constexpr int64_t most = size ? size : 32;
    using Sum = std::conditional_t<is_complex<T>, cdouble, double>;
    const int64_t lb = size ? size : lb_, area = lb * lb, start = pntrb_[0], end = pntre_[i] - start;
    const int64_t along_row = by_rows ? 1 : lb, down_column = by_rows ? lb : 1;
    const int64_t last = own && mirrored ? order_ / lb : INT64_MAX;
    for (int64_t top = 0; top < lb; top += most) {
      const int64_t height = size ? size : std::min(most, lb - top), row = i * lb + top;
      Sum sums[most];
      std::fill_n(sums, height, Sum(0));
      T spread[most];
      for (int64_t r = 0; mirrored && r < height; ++r)
        spread[r] = plan.conjugate_mirrored(plan.mirrored_factor * x[row + r]);
      for (int64_t p = pntrb_[i] - start; p < end; ++p) {
        const int64_t j = indx_[p] - base_, band = j - i;
        if (band < lowest_ || band > highest_ || j >= last) continue;
        const T* const block = val_ + p * area + top * down_column;
        if (!whole && !plan.whole && band * plan.side >= 0) {
          if (band != 0) continue;
          for (int64_t r = 0; r < height; ++r) {
            const int64_t on = top + r, low = plan.side > 0 ? 0 : on, high = plan.side > 0 ? on : lb - 1;
            for (int64_t c = low; c <= high; ++c) {
              if (c == on && !plan.stored_diagonal) continue;
              const T v = block[r * down_column + c * along_row];
              if (own) sums[r] += plan.conjugate_own(v) * x[i * lb + c];
              if (mirrored && (!own || c != on)) y(i * lb + c, 0) += plan.conjugate_mirrored(v * spread[r]);
            }
          }
          continue;
        }
        for (int64_t left = 0; left < lb; left += most) {
          const int64_t width = size ? size : std::min(most, lb - left), column = j * lb + left;
          const T* const part = block + left * along_row;
          if constexpr (std::is_same_v<T, double>) {
            if (own) add_part<size>(by_rows, part, lb, height, width, x + column, sums);
          } else if (own) {
            T from[most], sum[most];
            std::fill_n(sum, height, T(0));
            for (int64_t c = 0; c < width; ++c) from[c] = plan.conjugate_own(x[column + c]);
            add_part<size>(by_rows, part, lb, height, width, from, sum);
            for (int64_t r = 0; r < height; ++r) sums[r] += plan.conjugate_own(sum[r]);
          }
          if (mirrored) {
            T sum[most];
            std::fill_n(sum, width, T(0));
            add_part<size>(!by_rows, part, lb, width, height, spread, sum);
            for (int64_t c = 0; c < width; ++c) y(column + c, 0) += plan.conjugate_mirrored(sum[c]);
          }
        }
      }
      if (!own && !plan.ones) continue;
      for (int64_t r = 0; r < height; ++r) {
        if (!whole && plan.ones) sums[r] += x[row + r];
        T& to = y(row + r, 0);
        const T value = plan.own_factor * static_cast<T>(sums[r]);
        if (!apart) to += value;
        else to = plan.beta == T(0) ? value : value + plan.beta * to;
      }
    }
  }

  // y -= what this row of small blocks gives for y. The next row may wait for it, so as few steps as can be follow the
  // last entry.
  template <int size>
  OZR_INLINE void subtract_block_row(const Conjugation<T>& conjugate, bool by_rows, int64_t i, T* y) const {
    using Sum = std::conditional_t<is_complex<T>, cdouble, double>;
    const int64_t start = pntrb_[0], end = pntre_[i] - start;
    Sum sums[size];
    for (int64_t r = 0; r < size; ++r) sums[r] = conjugate(y[i * size + r]);
    for (int64_t p = pntrb_[i] - start; p < end; ++p) {
      const int64_t j = indx_[p] - base_;
      if (j - i < lowest_ || j - i > highest_) continue;
      const T *const block = val_ + p * size * size, *from = y + j * size;
      for (int64_t c = 0; c < size; ++c, ++from) {
        asm("" : "+r"(from));  // or a vector loads what was stored one by one, and waits
        const T x = conjugate(*from);
        for (int64_t r = 0; r < size; ++r) sums[r] -= block[by_rows ? r * size + c : c * size + r] * x;
      }
    }
    for (int64_t r = 0; r < size; ++r) y[i * size + r] = conjugate(static_cast<T>(sums[r]));
  }

  template <int size, bool spread, class Plan, class Y>
  [[gnu::noinline]] void solve_block_rows(Code code, const Bsr beside, const Plan rest, const Y y) const {
    const int64_t lb = size ? size : lb_, n = order_ / lb, start = n > 0 ? pntrb_[0] : 0;
    const bool lower = code.triangle == 'l', forward = lower != spread, by_rows = along_row_ == 1;
    const Conjugation<T> conjugate(code.op == 's' || code.op == 'c');
    for (int64_t step = 0; step < n; ++step) {
      const int64_t i = forward ? step : n - 1 - step, begin = pntrb_[i] - start, end = pntre_[i] - start;
      int64_t first = begin, last = end;  // where blocks on the diagonal are
      while (first < end && indx_[first] - base_ != i) ++first;
      while (last > first && indx_[last - 1] - base_ != i) --last;
      bool has_others = last - first < end - begin;
      for (int64_t p = first + 1; p < last - 1; ++p) has_others |= indx_[p] - base_ != i;
      if constexpr (!spread && size > 0) {
        if (has_others) beside.template subtract_block_row<size>(conjugate, by_rows, i, y.data);
      } else if constexpr (!spread) {
        if (has_others) beside.template multiply_block_rows<size, false>(rest, false, {i, 1}, y.data, y);
      }
      const auto on_diagonal = [&](int64_t r, int64_t c) {
        const T* const v = val_ + r * down_column_ + c * along_row_;
        T sum = first < last ? v[first * lb * lb] : T(0);
        for (int64_t p = first + 1; p < last; ++p)
          if (indx_[p] - base_ == i) sum += v[p * lb * lb];
        return conjugate(sum);
      };
      T* const to = y.data + i * lb;
      for (int64_t k = 0; k < lb; ++k) {
        const int64_t r = forward ? k : lb - 1 - k;
        T value = to[r];
        for (int64_t c = forward ? 0 : r + 1; c < (forward ? r : lb) && first < last; ++c)
          value -= (spread ? on_diagonal(c, r) : on_diagonal(r, c)) * to[c];
        to[r] = code.diagonal == 'u' ? value : value / on_diagonal(r, r);
      }
      if constexpr (spread)
        if (has_others) beside.template multiply_block_rows<size, false>(rest, false, {i, 1}, y.data, y);
    }
  }

  int64_t lb_, along_row_, down_column_, base_, lowest_, highest_;
  const T* val_;
  AnyIndex indx_, pntrb_, pntre_;
};

}  // namespace ozr::spblas
