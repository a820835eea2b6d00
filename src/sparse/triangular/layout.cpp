// Builds the split ESB layout: slices are measured, then filled, each by the thread that will read it.
#include "sparse/triangular/layout.h"

#include <numeric>

namespace ozr::sparse {
namespace {

using split_esb::dense_block;
using split_esb::height;
using split_esb::no_block;
using split_esb::Slice;

// The positions of a slice's entries on one side, row by row.
struct SliceRows {
  Range outer[height], rest[height];
  int64_t longest = 0;  // of the outer ones

  // Where most rows are short, `clipped` leaves the surplus of the long ones to the rest: padding takes time and
  // memory.
  template <class I>
  SliceRows(const SortedPattern<I>& a, Side side, Slice slice, bool clipped) {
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
    longest = lengths[clipped ? long_rows : 0];
    for (int r = 0; r < slice.rows; ++r) {
      const Range all = a.side(side, slice.first_row + r);
      const int64_t count = std::min(longest, all.count - inside[r]);
      outer[r] = {side == Side::lower ? all.first : all.end() - count, count};
      rest[r] = {side == Side::lower ? all.first + count : all.first, all.count - count};
    }
  }
};

template <class I>
I block_code(const SortedPattern<I>& a, Slice slice, const SliceRows& rows) {
  I code = no_block;
  for (int r = 0; r < slice.rows; ++r)
    for (int64_t k = rows.rest[r].first; k < rows.rest[r].end(); ++k) {
      const I distance = static_cast<I>(std::abs(a.column(k) - (slice.first_row + r)));
      if (code != no_block && code != distance) return dense_block;
      code = distance;
    }
  return code;
}

template <class T, class I>
void measure(const SortedPattern<I>& a, Slice slice, const SliceRows& rows, SplitHalf<T, I>& half) {
  half.outer_ptr[slice.number + 1] = static_cast<I>(rows.longest);
  if (half.wide) {
    const I code = half.block_col[slice.number] = block_code(a, slice, rows);
    half.block_ptr[slice.number + 1] = code == dense_block ? height : code == no_block ? 0 : 1;
  } else {
    for (int r = 0; r < slice.rows; ++r) half.block_ptr[slice.first_row + r + 1] = static_cast<I>(rows.rest[r].count);
  }
}

// Stores entry(k) for position k of the matrix, in the order of the slice. What is filled up gets filler(row).
template <class E, class I, class Entry, class Filler>
void fill_outer(Slice slice, const SliceRows& rows, const Array<I>& outer_ptr, E* to, Entry entry, Filler filler) {
  to += height * outer_ptr[slice.number];
  for (int r = 0; r < height; ++r) {
    const Range own = rows.outer[r];
    for (int64_t j = 0; j < own.count; ++j) to[height * j + r] = entry(own.first + j);
    for (int64_t j = own.count; j < rows.longest; ++j) to[height * j + r] = filler(r);
  }
}

template <class E, class I, class Entry>
void fill_plain_block(Slice slice, const SliceRows& rows, const Array<I>& block_ptr, E* to, Entry entry) {
  to += block_ptr[slice.first_row];
  for (const Range entries : rows.rest)
    for (int64_t k = entries.first; k < entries.end(); ++k) *to++ = entry(k);
}

template <class T, class I>
void fill_wide_block(const SortedPattern<I>& a, const T* values, Slice slice, const SliceRows& rows,
                     SplitHalf<T, I>& half) {
  T* const block = half.block_val.data() + int64_t{height} * half.block_ptr[slice.number];
  std::fill(block, half.block_val.data() + int64_t{height} * half.block_ptr[slice.number + 1], T(0));
  const int column_step = half.block_col[slice.number] == dense_block ? height : 0;
  for (int r = 0; r < slice.rows; ++r)
    for (int64_t k = rows.rest[r].first; k < rows.rest[r].end(); ++k)
      block[(a.column(k) - slice.first_row) * column_step + r] += values[k];
}

template <class I, class Work>
void for_each_slice(const Schedule<I>& schedule, Work work) {
  run_team(schedule.threads, [&](Team team) {
    for (int thread = team.rank; thread < schedule.threads; thread += team.size) {
      const Range mine = schedule.tasks_of(thread);
      for (int64_t place = mine.first; place < mine.end(); ++place)
        for (int64_t k = 0; k < schedule.tasks[place].slices(); ++k) work(schedule.tasks[place].slice(k));
    }
  });
}

// Turns counts, from word 1 on, into pointers, and gives their sum.
template <class I>
int64_t sum_up(I* ptr, int64_t count) {
  ptr[0] = 0;
  std::partial_sum(ptr, ptr + count + 1, ptr);
  return ptr[count];
}

}  // namespace

template <class T, class I>
bool SplitHalf<T, I>::build(const SortedPattern<I>& a, const T* values, Side side, const Schedule<I>& schedule,
                            bool wide_blocks) {
  wide = wide_blocks && schedule.nslices <= std::numeric_limits<I>::max() / height;
  const int64_t slices = schedule.nslices, blocks = wide ? slices : a.rows;
  if (!outer_ptr.take(slices + 1) || !block_ptr.take(blocks + 1) || (wide && !block_col.take(slices))) return false;
  for_each_slice(schedule, [&](Slice slice) { measure(a, slice, SliceRows(a, side, slice, !wide), *this); });

  const int64_t outer = height * sum_up(outer_ptr.data(), slices);
  const int64_t inner = (wide ? height : 1) * sum_up(block_ptr.data(), blocks);
  if (!outer_col.take(outer) || !outer_val.take(outer) || !block_val.take(inner) || (!wide && !block_col.take(inner)))
    return false;
  for_each_slice(schedule, [&](Slice slice) {
    const SliceRows rows(a, side, slice, !wide);
    const auto column = [&](int64_t k) { return a.column(k); };
    fill_outer(slice, rows, outer_ptr, outer_col.data(), column,
               [&](int r) { return static_cast<I>(slice.first_row + (r < slice.rows ? r : 0)); });
    if (!wide) fill_plain_block(slice, rows, block_ptr, block_col.data(), column);
  });
  renew(a, values, side, schedule);
  return true;
}

template <class T, class I>
void SplitHalf<T, I>::renew(const SortedPattern<I>& a, const T* values, Side side, const Schedule<I>& schedule) {
  for_each_slice(schedule, [&](Slice slice) {
    const SliceRows rows(a, side, slice, !wide);
    const auto value = [&](int64_t k) { return values[k]; };
    fill_outer(slice, rows, outer_ptr, outer_val.data(), value, [](int) { return T(0); });
    if (wide) fill_wide_block(a, values, slice, rows, *this);
    else fill_plain_block(slice, rows, block_ptr, block_val.data(), value);
  });
}

#define INSTANTIATE(w, p, T, I) template struct SplitHalf<T, I>;
OZR_FOR_SPARSE(INSTANTIATE)

}  // namespace ozr::sparse
