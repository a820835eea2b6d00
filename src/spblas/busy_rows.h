// Rows of a shared result that very many lines add to, as where a column of a transposed matrix is full. In single
// precision one sum over them all would lose what is small beside it, so it is put aside every thousand lines.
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
  // So many lines are multiplied at a time.
  static constexpr int64_t piece = sizeof(real_t<T>) == 4 ? 1024 : INT64_MAX / 2;

  template <class Plan, class Matrix>
  BusyRows(const Plan& plan, const Matrix& a, int64_t columns)
      : mirrored_(plan.mirrored),
        own_(plan.own && !Matrix::line_is_row),
        rows_(plan.whole ? INT64_MAX : a.order()),  // others have no place in the result
        columns_(columns) {}

  // Call it after each piece. One of its last lines, which are still near, tells which rows are busy: not always the
  // same one, or every second row of a regular matrix would never be seen. Only rows before `end` are put aside: others
  // may still wait for beta.
  template <class Matrix, class Y>
  void look(const Matrix& a, Range lines, const Y& y, int64_t end = INT64_MAX) {
    if (lines.count < piece || !ready()) return;
    const int64_t line = lines.end() - 1 - ++looks_ % 61;
    if (mirrored_) a.entries(line, [&](int64_t j, T) { see(j); });
    if (own_) see(a.row(line));
    for_each(end, [&](T& sum, int64_t row, int64_t c) { sum += std::exchange(y(row, c), T(0)); });
  }
  template <class Y>
  void give_back(const Y& y) const {
    for_each(INT64_MAX, [&](T& sum, int64_t row, int64_t c) { y(row, c) += sum; });
  }

 private:
  static constexpr int slots = 1024, enough = 8, most = 64;
  struct Seen {
    int64_t row, times;
  };

  bool ready() {
    if (seen_) return static_cast<bool>(sums_);
    seen_ = WorkArray<Seen>(slots);
    sums_ = WorkArray<T>(most * columns_);
    if (!seen_ || !sums_) return false;
    std::fill_n(seen_.data(), slots, Seen{});
    std::fill_n(sums_.data(), most * columns_, T(0));
    return true;
  }
  // Of the rows that share a slot the most frequent one stays.
  void see(int64_t row) {
    if (row >= rows_) return;
    Seen& slot = seen_[static_cast<uint64_t>(row) * 0x9E3779B97F4A7C15 >> 54];
    if (slot.row != row && --slot.times < 0) slot = {row, 0};
    if (slot.row != row || ++slot.times != enough || count_ == most) return;
    busy_[count_++] = row;
    slot.times = INT64_MAX / 2;  // it stays found
  }
  template <class F>
  void for_each(int64_t end, F f) const {
    for (int r = 0; r < count_; ++r)
      for (int64_t c = 0; c < columns_ && busy_[r] < end; ++c) f(sums_[r * columns_ + c], busy_[r], c);
  }

  bool mirrored_, own_;
  int64_t rows_, columns_, looks_ = 0, busy_[most];
  int count_ = 0;
  WorkArray<Seen> seen_;
  WorkArray<T> sums_;
};

}  // namespace ozr::spblas
