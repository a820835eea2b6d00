// Rows of a shared result that very many lines add to, as where a column of a transposed matrix is full. In single
// precision one sum over them all would lose what is small beside it, so it is put aside every few thousand lines.
#pragma once

#include <algorithm>
#include <cstdint>
#include <utility>

#include "common/builds.h"
#include "common/splits.h"
#include "common/work.h"

namespace ozr::spblas {

template <class T>
class BusyRows {
 public:
  static constexpr int64_t piece = 4096;  // lines

  // Looks at some lines, which cost little beside the product. Their distance is no power of two, as that of
  // neighbours in a grid often is.
  template <class Plan, class Matrix>
  BusyRows(const Plan& plan, const Matrix& a, Range lines, int64_t columns) : columns_(columns) {
    constexpr int64_t spacing = 2039, slots = 1024;
    if (sizeof(real_t<T>) != 4 || lines.count < 32 * spacing) return;
    const int64_t rows = plan.whole ? INT64_MAX : a.order();  // others have no place in the result
    // Of the rows that share a slot the most frequent one stays.
    struct Seen {
      int64_t row, times;
    } seen[slots] = {};
    const auto see = [&](int64_t row) {
      if (row >= rows) return;
      Seen& slot = seen[static_cast<uint64_t>(row) * 0x9E3779B97F4A7C15 >> 54];
      if (slot.row == row) ++slot.times;
      else if (--slot.times < 0) slot = {row, 1};
    };
    for (int64_t line = lines.first + spacing / 2; line < lines.end(); line += spacing) {
      if (plan.mirrored) a.entries(line, [&](int64_t j, T) { see(j); });
      if (plan.own && !Matrix::line_is_row) see(a.row(line));
    }
    for (const Seen& slot : seen)
      if (slot.times > 3 && count_ < most) rows_[count_++] = slot.row;
    if (count_ == 0) return;
    sums_ = WorkArray<T>(count_ * columns);
    if (!sums_) count_ = 0;
    std::fill_n(sums_.data(), count_ * columns, T(0));
  }

  bool any() const { return count_ > 0; }
  // Only rows before `end`: others may still wait for beta.
  template <class Y>
  void put_aside(const Y& y, int64_t end = INT64_MAX) const {
    for_each(end, [&](T& sum, int64_t row, int64_t c) { sum += std::exchange(y(row, c), T(0)); });
  }
  template <class Y>
  void give_back(const Y& y) const {
    for_each(INT64_MAX, [&](T& sum, int64_t row, int64_t c) { y(row, c) += sum; });
  }

 private:
  static constexpr int most = 64;

  template <class F>
  void for_each(int64_t end, F f) const {
    for (int r = 0; r < count_; ++r)
      for (int64_t c = 0; c < columns_ && rows_[r] < end; ++c) f(sums_[r * columns_ + c], rows_[r], c);
  }

  int64_t columns_, rows_[most];
  int count_ = 0;
  WorkArray<T> sums_;
};

}  // namespace ozr::spblas
