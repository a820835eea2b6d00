// Builds compressed rows from entries that come in another order, on threads and without locks.
//
// The source is cut into parts. Each part counts what it has for every row; sums over the parts then tell it where its
// entries go. A row gets its entries in the order of the source, whatever the team.
#pragma once

#include "common/builds.h"
#include "common/hot_team.h"
#include "common/vectors.h"
#include "common/work.h"
#include "sparse/row_teams.h"

namespace ozr::sparse {

// Row i ends where its last entry was put: until then, row_end[i] says where the next one goes.
template <class T, class I, class Source>
bool scatter_alone(Matrix<T, I>& c, bool with_values, Source source) {
  I* const next = c.row_end;
  std::fill_n(next, c.rows, I(0));
  source(1, 0, [next](int64_t row, int64_t, auto) { ++next[row]; });
  I first = static_cast<I>(c.base);
  for (int64_t i = 0; i < c.rows; ++i) {
    const I count = std::exchange(next[i], first);
    if (__builtin_add_overflow(first, count, &first)) return false;
  }
  if (!c.take_entries(first - c.base, with_values)) return false;
  source(1, 0, [next, with_values, to = Rows<T, I>(c)](int64_t row, int64_t column, auto write) {
    const int64_t p = next[row]++ - to.base;
    to.col_index[p] = static_cast<I>(column + to.base);
    if (with_values) write(to.block(p));
  });
  return true;
}

// Fills c, a matrix fresh from Matrix::shaped, with about `estimate` entries. One that it filled before, with the same
// pattern, gets new values. False without memory, or if the indices can't count them.
//   source(parts, part, emit) calls emit(row, column, write) for each entry of a part, both from 0;
//   write(T* block) stores its values.
template <class T, class I, class Source>
bool scatter(Matrix<T, I>& c, int64_t estimate, bool with_values, Source source) {
  const int64_t rows = c.rows;
  const bool known = static_cast<bool>(c.own_index);  // the pattern
  // The counters take no more memory than a few times the result.
  const int64_t parts = std::min(threads_for(estimate * c.area()), 2 + 2 * estimate / (rows + 1));
  if (parts <= 1 && !known) return scatter_alone(c, with_values, source);
  const WorkArray<I> counters(parts * rows);
  if (!counters) return false;
  const auto for_parts = [&](auto body) {
    run_hot_team(parts, [&](Team team) {
      for (int64_t part = team.rank; part < parts; part += team.size) body(part, &counters[part * rows]);
    });
  };

  for_parts([&](int64_t part, I* count) {
    std::fill_n(count, rows, I(0));
    if (!known || parts > 1) source(parts, part, [&](int64_t row, int64_t, auto) { ++count[row]; });
  });
  for_parts([&](int64_t part, I*) {
    const Range mine = even_cuts(rows, parts, part);
    for (int64_t i = mine.first; i < mine.end(); ++i) {
      I before = 0;
      for (int64_t k = 0; k < parts; ++k) before += std::exchange(counters[k * rows + i], before);
      if (!known) c.row_end[i] = before;
    }
  });
  for (int64_t i = 0; i < rows && !known; ++i)
    if (__builtin_add_overflow(c.row_start[i], c.row_end[i], &c.row_end[i])) return false;
  if (!known && !c.take_entries(c.nnz(), with_values)) return false;

  for_parts([&, to = Rows<T, I>(c)](int64_t part, I* placed) {
    source(parts, part, [&](int64_t row, int64_t column, auto write) {
      const int64_t p = to.first(row) + placed[row]++;
      if (!known) to.col_index[p] = static_cast<I>(column + to.base);
      if (with_values) write(to.block(p));
    });
  });
  return true;
}

template <class T>
void copy_block(const T* from, T* to, int64_t area) {
  if (area == 1) *to = *from;  // spares a call of the library's copy
  else std::copy_n(from, area, to);
}

template <class T>
[[gnu::noinline]] void transpose_large_block(const T* from, T* to, int64_t size, bool conjugated) {
  for (int64_t r = 0; r < size; ++r)
    for (int64_t c = 0; c < size; ++c)
      to[r * size + c] = conjugated ? conjugate(from[c * size + r]) : from[c * size + r];
}
template <class T>
OZR_INLINE void transpose_block(const T* from, T* to, int64_t size, bool conjugated) {
  if (size == 1) *to = conjugated ? conjugate(*from) : *from;
  else transpose_large_block(from, to, size, conjugated);
}

}  // namespace ozr::sparse
