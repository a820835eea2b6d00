// Builds compressed rows from entries that come in another order, on threads and without locks.
//
// The source is cut into parts. Each part counts what it has for every row; sums over the parts then tell it where its
// entries go. A row gets its entries in the order of the source, whatever the team.
#pragma once

#include <limits>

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
  int64_t first = c.base;
  for (int64_t i = 0; i < c.rows; ++i) first += std::exchange(next[i], static_cast<I>(first));
  if (first > std::numeric_limits<I>::max()) return false;
  if (!c.take_entries(first - c.base, with_values)) return false;
  source(1, 0, [next, with_values, to = Rows<T, I>(c)](int64_t row, int64_t column, auto write) {
    const int64_t p = next[row]++ - to.base;
    to.col_index[p] = static_cast<I>(column + to.base);
    if (with_values) write(to.block(p));
  });
  return true;
}

// Where rows are short, most entries go through the cache of another thread. Blocks fill cache lines of their own, but
// each thread counts them for every row.
template <class T, class I>
int64_t threads_to_scatter(const Rows<T, I>& c, int64_t estimate, bool in_order) {
  const auto entries = static_cast<double>(estimate), rows = static_cast<double>(c.rows),
             elements = entries * static_cast<double>(c.area());
  const bool blocks = c.area() > 1;
  const double alone =
      3.5e-4 * rows + 1.8e-3 * entries + 1.6e-3 * std::min(entries, rows) + (blocks ? 1e-3 * elements : 0);
  const double exchanged =
      (in_order ? 0.25 : 1) * std::min(entries, 64 * rows) * (2 * sizeof(I) + (blocks ? 0 : sizeof(T)));
  return threads_for(estimate * c.area() + c.rows, alone,
                     {.late = 12 + 7.5e-5 * exchanged + (blocks ? 20 + 6e-3 * rows : 0)});
}

// Short rows that all threads write to would go from cache to cache with each entry. So each thread first gets the
// entries of its own rows. False, with nothing done, without memory for them.
template <class T, class I, class Source>
bool scatter_to_owners(Matrix<T, I>& c, int64_t threads, bool with_values, Source source) {
  struct Entry {
    I row, column;
    T value;
  };
  constexpr int64_t groups = 256;  // of rows, which are dealt by their entries
  int shift = 0;
  while ((c.rows - 1) >> shift >= groups) ++shift;
  threads = std::min(threads, groups);
  const WorkArray<int64_t> counters(threads * groups);
  if (!counters) return false;
  WorkArray<Entry> entries;
  bool there = false;
  run_team(threads, [&](Team team) {
    int64_t* const count = &counters[team.rank * groups];
    std::fill_n(count, groups, int64_t{0});
    source(team.size, team.rank, [count, shift](int64_t row, int64_t, auto) { ++count[row >> shift]; });
    team.barrier();

    int64_t sums[groups] = {}, all = 0, next[groups + 1] = {}, mine = 0, my_end = 0, row = 0, end_row = 0;
    for (int64_t k = 0; k < team.size; ++k)
      for (int64_t g = 0; g < groups; ++g) sums[g] += counters[k * groups + g];
    for (int64_t g = 0; g < groups; ++g) all += sums[g];
    int16_t owner[groups];
    for (int64_t g = 0, before = 0; g < groups; ++g) {
      const int64_t weight = all + c.rows, middle = before + sums[g] / 2 + std::min(g << shift, c.rows);
      const int o = owner[g] = static_cast<int16_t>(std::min<int64_t>(middle * team.size / weight, team.size - 1));
      before += sums[g];
      if (o < team.rank) mine = before, row = (g + 1) << shift;
      if (o <= team.rank) my_end = before, end_row = (g + 1) << shift;
      next[o + 1] = before;
    }
    row = std::min(row, c.rows);
    end_row = std::min(end_row, c.rows);
    for (int o = 0; o < team.size; ++o) next[o + 1] = std::max(next[o + 1], next[o]);  // some have no group
    for (int64_t g = 0; g < groups; ++g)
      for (int64_t k = 0; k < team.rank; ++k) next[owner[g]] += counters[k * groups + g];
    if (team.master()) {
      entries = WorkArray<Entry>(all);
      there = entries && all <= std::numeric_limits<I>::max() - c.base && c.take_entries(all, with_values);
    }
    team.barrier();
    if (!there) return;

    Entry* const moved = entries.data();
    source(team.size, team.rank, [&](int64_t i, int64_t column, auto write) {
      Entry& to = moved[next[owner[i >> shift]]++];
      to.row = static_cast<I>(i);
      to.column = static_cast<I>(column);
      if (with_values) write(&to.value);
    });
    team.barrier();

    I* const place = c.row_end;
    std::fill(place + row, place + end_row, I(0));
    for (int64_t e = mine; e < my_end; ++e) ++place[moved[e].row];
    I first = static_cast<I>(mine + c.base);
    for (int64_t i = row; i < end_row; ++i) first += std::exchange(place[i], first);
    I* const index = c.col_index;
    T* const values = c.values;
    const int base = c.base;
    for (int64_t e = mine; e < my_end; ++e) {
      const int64_t p = place[moved[e].row]++ - base;
      index[p] = moved[e].column + base;
      if (with_values) values[p] = moved[e].value;
    }
  });
  return there;
}

// Fills c, a matrix fresh from Matrix::shaped, with about `estimate` entries. One that it filled before, with the same
// pattern, gets new values. False without memory, or if the indices can't count them.
//   source(parts, part, emit) calls emit(row, column, write) for each entry of a part, both from 0;
//   write(T* block) stores its values.
// Where they mostly come `in_order` of the rows, threads seldom write to the same ones.
template <class T, class I, class Source>
bool scatter(Matrix<T, I>& c, int64_t estimate, bool with_values, Source source, bool in_order = false) {
  const int64_t rows = c.rows;
  const bool known = static_cast<bool>(c.own_index);  // the pattern
  const int64_t threads = threads_to_scatter(c, estimate, in_order);
  if (threads <= 1 && !known) return scatter_alone(c, with_values, source);
  if (estimate < 16 * rows && c.area() == 1 && !known && !in_order)
    return scatter_to_owners(c, threads, with_values, source) || scatter_alone(c, with_values, source);
  // The counters take no more memory than a few times the result.
  const int64_t parts = std::min(threads, 2 + 2 * estimate / (rows + 1));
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
