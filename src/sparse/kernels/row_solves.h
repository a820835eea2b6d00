// Substitution in a sorted CSR or BSR matrix, a row of blocks at a time.
#pragma once

#include <cstring>

#include "common/builds.h"
#include "core/sparse/plan.h"
#include "sparse/kernels/block_sums.h"
#include "sparse/kernels/sorted_pattern.h"

namespace ozr::sparse {

// Solves with what the descriptor takes from a matrix whose diagonal data are prepared for it. Only the factors of
// whole blocks, and inverses that are still right, are read from these data. I is AnyIndex for blocks, which are read
// for far longer than their indices.
template <class T, class I>
class RowSolver {
 public:
  using Index = typename SortedPattern<I>::Index;

  // `side` is that of the matrix given; a diagonal has none.
  template <class J>
  RowSolver(const Matrix<T, J>& a, Descriptor d, Side side)
      : values_(a.values),
        size_(a.block_size),
        by_rows_(a.block_layout == 0),
        pattern_(a),
        side_(side),
        triangle_(!is_diagonal(d)),
        whole_blocks_(by_blocks(d) && a.block_size > 1),
        unit_(is_unit(d)),
        diagonal_(a.diagonal.diag_values.data()),
        inverses_(a.diagonal.inv_diag.data()),
        lu_(a.diagonal.lu_blocks.data()),
        pivots_(a.diagonal.lu_pivots.data()) {}

  // The rows order[k], or k without an order, for k in `places`: from the first to the last for the lower side, the
  // other way for the upper one.
  void solve(Range places, Index order, T alpha, const T* x, T* y) const {
    if constexpr (std::is_same_v<I, AnyIndex>)
      with_constant_size(size_, [&](auto size) {
        if constexpr (size != 1) solve_rows<size>(*this, places, order, alpha, x, y);
      });
    else solve_rows<1>(*this, places, order, alpha, x, y);
  }

 private:
  // Halves of rows, and rows of a level, make no stream that the processor would follow by itself.
  OZR_INLINE void prefetch(int64_t row, int64_t size) const {
    constexpr int64_t line = 64 / sizeof(T), most_lines = 64;
    const Range entries = pattern_.side(side_, row);
    const T* const values = values_ + entries.first * size * size;
    const int64_t count = std::min(entries.count * size * size, most_lines * line);
    for (int64_t k = 0; k < count; k += line) __builtin_prefetch(values + k);
    __builtin_prefetch(pattern_.index + entries.first);
  }

  template <int Size>
  static void solve_rows(const RowSolver s, Range places, Index order, T alpha, const T* x, T* y) {
    const int64_t size = Size ? Size : s.size_;
    const bool backward = s.triangle_ && s.side_ == Side::upper, scaled = alpha != T(1);
    constexpr int rows_ahead = Size == 1 ? 16 : 2;
    const auto row_at = [&](int64_t step) -> int64_t {
      const int64_t place = backward ? places.end() - 1 - step : places.first + step;
      return order ? order[place] : place;
    };
    for (int64_t step = 0; step < places.count; ++step) {
      if (s.triangle_ && step + rows_ahead < places.count) s.prefetch(row_at(step + rows_ahead), size);
      const int64_t row = row_at(step);
      const Range entries = s.triangle_ ? s.pattern_.side(s.side_, row) : Range{};
      T* const own = y + row * size;
      for (int64_t r = 0; r < size; ++r) own[r] = scaled ? alpha * x[row * size + r] : x[row * size + r];
      update_block<Size>(own, [&](T* rest) {
        // The entry next to the diagonal comes last: its row may still be on its way.
        for (int64_t j = 0; j < entries.count; ++j) {
          const int64_t k = backward ? entries.end() - 1 - j : entries.first + j;
          subtract_block<Size>(size, s.by_rows_, s.values_ + k * size * size, y + s.pattern_.column(k) * size, rest);
        }
        if (Size == 1 && !s.unit_) *rest *= s.template inverse<1>(row, 0);
      });
      if (Size == 1) continue;
      if (!s.whole_blocks_) s.divide_by_elements(row, size, own);
      else if (!s.unit_) divide_by_factors(size, s.lu_ + row * size * size, s.pivots_ + row * size, own);
    }
  }

  // Of an element of the diagonal block as it is now: the caller may have changed the matrix since its analysis, and
  // old inverses would not go with the new entries. The sums of the rows before take longer.
  template <int Area = 0>
  OZR_INLINE T inverse(int64_t row, int64_t place) const {
    const int64_t k = pattern_.lower_end[row];
    const bool lone = k + 1 == pattern_.upper_start[row];
    if constexpr (is_complex<T> && Area == 1) {  // a complex division takes as long as a short row
      if (lone && std::memcmp(&values_[k], &diagonal_[row], sizeof(T)) == 0) return inverses_[row];
      return new_inverse(values_ + k, pattern_.upper_start[row] - k);
    }
    const int64_t area = Area ? Area : size_ * size_;
    T sum = values_[k * area + place];
    for (int64_t other = k; !lone && ++other < pattern_.upper_start[row];) sum += values_[other * area + place];
    return T(1) / sum;
  }
  // Seldom needed. Within the loop it would take registers from the entries.
  [[gnu::noinline]] static T new_inverse(const T* entries, int64_t count) {
    T sum = *entries;
    for (int64_t k = 1; k < count; ++k) sum += entries[k];
    return T(1) / sum;
  }

  void divide_by_elements(int64_t row, int64_t size, T* y) const {
    const bool lower = side_ == Side::lower;
    for (int64_t step = 0; step < size; ++step) {
      const int64_t r = lower ? step : size - 1 - step;
      for (int64_t k = pattern_.lower_end[row]; triangle_ && k < pattern_.upper_start[row]; ++k)
        for (int64_t c = lower ? 0 : r + 1; c < (lower ? r : size); ++c)
          y[r] -= values_[k * size * size + (by_rows_ ? r * size + c : r + c * size)] * y[c];
      if (!unit_) y[r] *= inverse(row, r * (size + 1));
    }
  }

  const T* values_;
  int64_t size_;
  bool by_rows_;
  SortedPattern<I> pattern_;
  Side side_;
  bool triangle_, whole_blocks_, unit_;
  const T *diagonal_, *inverses_;  // of the analysis
  const T* lu_;
  const int64_t* pivots_;
};

// Calls f(RowSolver).
template <class T, class I, class F>
void with_solver(const Matrix<T, I>& a, Descriptor d, Side side, F f) {
  if (a.block_size == 1) f(RowSolver<T, I>(a, d, side));
  else f(RowSolver<T, AnyIndex>(a, d, side));
}

}  // namespace ozr::sparse
