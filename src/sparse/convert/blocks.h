// Other block sizes: small blocks grouped into large ones, and large ones split. An element is a block of size 1.
#pragma once

#include <limits>

#include "common/work.h"
#include "sparse/by_sparse/teams.h"
#include "sparse/utilities.h"
#include "spblas/sort_row.h"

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

// The rows of a matrix in larger blocks, r by r of its own, as terms of a Result. The last one may be short.
template <class T, class I>
struct Grouped {
  Rows<T, I> a;
  int64_t r;

  std::optional<Grouped> for_thread() const { return *this; }
  auto pattern() const { return Grouped<spblas::NoValue, I>{spblas::pattern_of(a), r}; }
  // Calls f(column, position, row, column within the block), the last two in blocks of the matrix itself.
  template <class F>
  OZR_INLINE void blocks(int64_t row, F f) const {
    for (int64_t i = row * r; i < std::min(a.rows, (row + 1) * r); ++i)
      for (int64_t p = a.first(i), end = a.end(i); p < end; ++p) {
        const int64_t j = a.column(p), group = j / r;
        f(group, p, i - row * r, j - group * r);
      }
  }
  template <bool Values, class F>
  void terms(int64_t row, F f) const {
    static_assert(!Values, "fill_groups takes them");
    blocks(row, [&](int64_t j, int64_t, int64_t, int64_t) { f(j); });
  }
};

// The columns of one counted row, sorted. place[j] is where column j had its block, from 1; those of older rows lie
// before this one.
template <class T, class I>
bool fill_columns(const Grouped<T, I> groups, const Rows<T, I> c, I* place, int64_t row) {
  const int64_t first = c.first(row), end = c.end(row);
  int64_t next = first;
  groups.blocks(row, [&](int64_t j, int64_t, int64_t, int64_t) {
    if (place[j] > first || next++ >= end) return;
    c.col_index[next - 1] = static_cast<I>(j + c.base);
    place[j] = static_cast<I>(next);
  });
  if (next != end) return false;
  spblas::sort_row<T>(c.col_index + first, nullptr, end - first);
  return true;
}

template <class T, class I>
void fill_values(const Grouped<T, I> groups, const Rows<T, I> c, I* place, int64_t row) {
  const int64_t first = c.first(row), end = c.end(row), size = groups.a.block_size, area = c.area();
  for (int64_t p = first; p < end; ++p) place[c.column(p)] = static_cast<I>(p + 1);
  std::fill_n(c.block(first), (end - first) * area, T(0));
  groups.blocks(row, [&](int64_t j, int64_t p, int64_t block_row, int64_t block_column) {
    T* const to = c.values + (place[j] - int64_t{1}) * area + c.in_block(block_row * size, block_column * size);
    if (size == 1) {
      *to += groups.a.values[p];
      return;
    }
    const T* const from = groups.a.block(p);
    for (int64_t line = 0; line < size; ++line)
      for (int64_t k = 0; k < size; ++k) to[line * c.block_size + k] += from[line * size + k];
  });
}

// Fills counted rows, sorted.
template <class T, class I>
int fill_groups(const Grouped<T, I>& groups, const Rows<T, I>& c, int64_t threads) {
  std::atomic<int> status{OZR_SPARSE_SUCCESS};
  spblas::RowDealer rows(c.rows);
  run_team(threads, [&](Team team) {
    const spblas::Marks<I> place(c.cols);
    if (!place.data()) return status.store(OZR_SPARSE_NO_MEMORY);
    rows.deal_runs(team, [&](int64_t first, int64_t last) {
      for (int64_t end; first < last; first = end) {  // some rows at a time, as sorted columns are not there at once
        end = std::min(first + 16, last);
        bool fits = true;
        for (int64_t i = first; i < end; ++i) fits &= fill_columns(groups, c, place.data(), i);
        if (!fits) status = OZR_SPARSE_INVALID_VALUE;
        for (int64_t i = first; fits && c.values && i < end; ++i) fill_values(groups, c, place.data(), i);
      }
    });
  });
  return status;
}

}  // namespace ozr::sparse
