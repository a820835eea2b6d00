// Other block sizes: small blocks grouped into large ones, and large ones split. An element is a block of size 1.
#pragma once

#include <limits>

#include "common/work.h"
#include "sparse/row_teams.h"

namespace ozr::sparse {

// Copies a square of `size` lines between blocks whose lines have other lengths.
template <class T>
void copy_square(const T* from, int64_t from_ld, T* to, int64_t to_ld, int64_t size) {
  for (int64_t line = 0; line < size; ++line)
    for (int64_t k = 0; k < size; ++k) to[line * to_ld + k] = from[line * from_ld + k];
}

// Every block as (old size / size)^2 new ones, in their order. Null without memory, or if indices can't count them.
template <class T, class I>
Owned<Matrix<T, I>> split_blocks(const Rows<T, I>& a, int64_t size) {
  const int64_t q = a.block_size / size, count = a.nnz(), most = std::numeric_limits<I>::max() - 1;
  if (std::max(a.rows, a.cols) > most / q || count > most / q / q) return nullptr;
  auto c = Matrix<T, I>::shaped({a.rows * q, a.cols * q, size, a.base, size > 1 ? a.block_layout : 0});
  if (!c || !c->take_entries(count * q * q, a.values)) return nullptr;
  for (int64_t i = 0; i < a.rows; ++i)
    for (int64_t row = i * q; row < (i + 1) * q; ++row)
      c->row_end[row] = c->row_start[row] + (a.end(i) - a.first(i)) * q;
  for_rows(a, [a, q, size, to = Rows<T, I>(*c)](int64_t i) {
    for (int64_t r = 0, d = to.first(i * q); r < q; ++r)
      for (int64_t p = a.first(i); p < a.end(i); ++p)
        for (int64_t k = 0; k < q; ++k, ++d) {
          to.col_index[d] = static_cast<I>(a.column(p) * q + k + a.base);
          if (a.values) copy_square(a.block(p) + a.in_block(r * size, k * size), a.block_size, to.block(d), size, size);
        }
  });
  return c;
}

// Groups of r by r places of a matrix; the last row of groups may be short. Each thread marks the groups of its row.
template <class T, class I>
class Groups {
 public:
  Groups(const Rows<T, I>& a, I r)
      : a_(a),
        r_(r),
        rows_((a.rows + r - 1) / r),
        width_(width()),
        threads_(threads_for(a)),
        marks_(threads_ * width_) {}
  explicit operator bool() const { return static_cast<bool>(marks_); }

  // Sets start[1 ..] from start[0].
  void count(I* start) const {
    for_group_rows([&](int64_t g, I* seen) {  // the last row that had this column, from 1
      I found = 0;
      for_entries(g, [&](int64_t, int64_t, I j, I) { found += std::exchange(seen[j], I(g + 1)) != g + 1; });
      start[g + 1] = found;
    });
    for (int64_t g = 0; g < rows_; ++g) start[g + 1] += start[g];
  }

  // Writes the columns of each row, ascending. Calls clear(position) for each group, and then
  // put(position, row in it, column in it, position in the source) for each entry.
  template <class Clear, class Put>
  void fill(const I* start, I* index, Clear clear, Put put) const {
    for_group_rows([&](int64_t g, I* place) {  // of this column's group, from 1; those of older rows lie before
      const I first = start[g] - a_.base;
      I end = first;
      for_entries(g, [&](int64_t, int64_t, I j, I) {
        if (place[j] > first) return;
        index[end] = j + a_.base;
        place[j] = ++end;
      });
      std::sort(index + first, index + end);
      for (I d = first; d < end; ++d) {
        place[index[d] - a_.base] = d + 1;
        clear(d);
      }
      for_entries(g, [&](int64_t row, int64_t p, I j, I column) { put(place[j] - 1, row, column, p); });
    });
  }

 private:
  int64_t width() const {
    I last = a_.base;
    for (int64_t i = 0; i < a_.rows; ++i)
      for (int64_t p = a_.first(i); p < a_.end(i); ++p) last = std::max(last, a_.col_index[p]);
    return (last - a_.base) / r_ + 1;
  }
  template <class F>
  void for_group_rows(F f) const {
    run_team(threads_, [&](Team team) {
      const Range mine = block_split(rows_, team.size, team.rank);
      I* const marks = &marks_[team.rank * width_];
      std::fill_n(marks, width_, I(0));
      for (int64_t g = mine.first; g < mine.end(); ++g) f(g, marks);
    });
  }
  // f(row in the group, position, column of the group, column in it)
  template <class F>
  void for_entries(int64_t g, F f) const {
    for (int64_t i = g * r_; i < std::min(a_.rows, (g + 1) * r_); ++i)
      for (int64_t p = a_.first(i), end = a_.end(i); p < end; ++p) {
        const I j = a_.col_index[p] - a_.base;
        f(i - g * r_, p, j / r_, j % r_);
      }
  }

  const Rows<T, I> a_;
  const I r_;
  const int64_t rows_, width_, threads_;
  WorkArray<I> marks_;
};

}  // namespace ozr::sparse
