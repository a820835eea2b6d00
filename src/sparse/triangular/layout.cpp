// Builds the split ESB layout: slices are measured, then filled, each by the thread that will read it.
#include "sparse/triangular/layout.h"

namespace ozr::sparse {
namespace {

using split_esb::height;
using split_esb::Slice;

// The positions of a slice's entries on one side, row by row.
struct SliceRows {
  Range outer[height], rest[height];
  int64_t longest = 0;  // of the outer ones

  // The surplus of the two longest rows goes to the rest: padding takes time and memory.
  template <class I>
  SliceRows(const SortedPattern<I>& a, Side side, Slice slice) {
    int64_t inside[height], lengths[height] = {};
    for (int r = 0; r < slice.rows; ++r) {
      const Range all = a.side(side, slice.first_row + r);
      inside[r] = 0;
      if (side == Side::lower)
        while (inside[r] < all.count && a.column(all.end() - 1 - inside[r]) >= slice.first_row) ++inside[r];
      else
        while (inside[r] < all.count && a.column(all.first + inside[r]) < slice.first_row + slice.rows) ++inside[r];
      lengths[r] = all.count - inside[r];
    }
    constexpr int long_rows = 2;
    std::ranges::sort(lengths, std::greater());
    longest = lengths[long_rows];
    for (int r = 0; r < slice.rows; ++r) {
      const Range all = a.side(side, slice.first_row + r);
      const int64_t count = std::min(longest, all.count - inside[r]);
      outer[r] = {side == Side::lower ? all.first : all.end() - count, count};
      rest[r] = {side == Side::lower ? all.first + count : all.first, all.count - count};
    }
  }
};

template <class T, class I>
void measure(const SortedPattern<I>& a, Slice slice, const SliceRows& rows, SplitHalf<T>& half) {
  half.outer_ptr[slice.number + 1] = static_cast<Index>(rows.longest);
  for (int r = 0; r < slice.rows; ++r) half.block_ptr[slice.first_row + r + 1] = static_cast<Index>(rows.rest[r].count);
}

// What is filled up has the row's own column, and zeros for ever.
template <class T, class I>
void lay_out(const SortedPattern<I>& a, Slice slice, const SliceRows& rows, SplitHalf<T>& half) {
  const int64_t first = int64_t{height} * half.outer_ptr[slice.number];
  std::fill_n(&half.outer_val[first], height * rows.longest, T(0));
  for (int r = 0; r < height; ++r)
    for (int64_t j = 0; j < rows.longest; ++j)
      half.outer_col[first + height * j + r] = static_cast<Index>(
          j < rows.outer[r].count ? a.column(rows.outer[r].first + j) : slice.first_row + r % slice.rows);
  Index* to = &half.block_col[half.block_ptr[slice.first_row]];
  for (const Range entries : rows.rest)
    for (int64_t k = entries.first; k < entries.end(); ++k) *to++ = static_cast<Index>(a.column(k));
}

// Row r of the slice gets value(column) for each of its columns, from left to right.
template <class T, class Value>
void fill_row(Side side, Slice slice, int r, SplitHalf<T>& half, Value value) {
  const int64_t row = slice.first_row + r;
  const auto fill_outer = [&] {
    for (int64_t j = half.outer_ptr[slice.number]; j < half.outer_ptr[slice.number + 1]; ++j)
      if (const int64_t at = height * j + r, column = half.outer_col[at]; column != row)
        half.outer_val[at] = value(column);
  };
  if (side == Side::lower) fill_outer();
  for (int64_t k = half.block_ptr[row]; k < half.block_ptr[row + 1]; ++k) half.block_val[k] = value(half.block_col[k]);
  if (side == Side::upper) fill_outer();
}

template <class Work>
void for_each_slice(const Schedule& schedule, Work work) {
  run_team(schedule.threads, [&](Team team) {
    for (int thread = team.rank; thread < schedule.threads; thread += team.size) {
      const Range mine = schedule.tasks_of(thread);
      for (int64_t place = mine.first; place < mine.end(); ++place)
        for (int64_t k = 0; k < schedule.tasks[place].slices(); ++k) work(schedule.tasks[place].slice(k), thread);
    }
  });
}

// Turns counts, from word 1 on, into pointers. False if these can't count that far.
bool sum_up(Index* ptr, int64_t count) {
  ptr[0] = 0;
  for (int64_t k = 0; k < count; ++k)
    if (__builtin_add_overflow(ptr[k], ptr[k + 1], &ptr[k + 1])) return false;
  return true;
}

}  // namespace

template <class T>
template <class I>
bool SplitHalf<T>::build(const SortedPattern<I>& a, const T* values, Side side, const Schedule& schedule) {
  const int64_t slices = schedule.nslices;
  if (!outer_ptr.take(slices + 1) || !block_ptr.take(a.rows + 1)) return false;
  for_each_slice(schedule, [&](Slice slice, int) { measure(a, slice, SliceRows(a, side, slice), *this); });

  if (!sum_up(outer_ptr.data(), slices) || !sum_up(block_ptr.data(), a.rows)) return false;
  const int64_t outer = int64_t{height} * outer_ptr[slices], inner = block_ptr[a.rows];
  if (!outer_col.take(outer) || !outer_val.take(outer) || !block_val.take(inner) || !block_col.take(inner))
    return false;
  for_each_slice(schedule, [&](Slice slice, int) { lay_out(a, slice, SliceRows(a, side, slice), *this); });
  return renew(a, values, side, side, schedule);
}

template <class T>
template <class I>
bool SplitHalf<T>::renew(const SortedPattern<I>& a, const T* values, Side side, Side stored, const Schedule& schedule) {
  const bool mirrored = side != stored;
  // The images of a row's entries lie one in each of many rows: a thread goes on in each where it was last.
  Array<I> places;
  if (mirrored && !places.take(schedule.threads * int64_t{a.rows}, I(0))) return false;
  for_each_slice(schedule, [&](Slice slice, int thread) {
    for (int r = 0; r < slice.rows; ++r) {
      const I row = static_cast<I>(slice.first_row + r);
      if (mirrored) {
        fill_row(side, slice, r, *this, [&, next = &places[thread * int64_t{a.rows}]](int64_t column) {
          const Range there = a.side(stored, column);
          I& at = next[column];
          if (at < there.first || at >= there.end() || a.column(at) != row)
            at = static_cast<I>(std::lower_bound(a.index + there.first, a.index + there.end(), row + a.base) - a.index);
          return values[at++];
        });
      } else {
        fill_row(side, slice, r, *this, [&, at = a.side(side, row).first](int64_t) mutable { return values[at++]; });
      }
    }
  });
  return true;
}

#define INSTANTIATE(w, p, T, I)                                                                \
  template bool SplitHalf<T>::build(const SortedPattern<I>&, const T*, Side, const Schedule&); \
  template bool SplitHalf<T>::renew(const SortedPattern<I>&, const T*, Side, Side, const Schedule&);
OZR_FOR_SPARSE(INSTANTIATE)

}  // namespace ozr::sparse
