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
  Range outer[height], block[height];

  template <class I>
  SliceRows(const SortedPattern<I>& a, Side side, Slice slice) {
    for (int r = 0; r < slice.rows; ++r) {
      const Range all = a.side(side, slice.first_row + r);
      int64_t inside = 0;
      if (side == Side::lower) {
        while (inside < all.count && a.column(all.end() - 1 - inside) >= slice.first_row) ++inside;
        outer[r] = {all.first, all.count - inside};
        block[r] = {outer[r].end(), inside};
      } else {
        while (inside < all.count && a.column(all.first + inside) < slice.first_row + slice.rows) ++inside;
        block[r] = {all.first, inside};
        outer[r] = {block[r].end(), all.count - inside};
      }
    }
  }

  Range longest() const { return *std::ranges::max_element(outer, {}, &Range::count); }
};

template <class I>
I block_code(const SortedPattern<I>& a, Slice slice, const SliceRows& rows) {
  I code = no_block;
  for (int r = 0; r < slice.rows; ++r)
    for (int64_t k = rows.block[r].first; k < rows.block[r].end(); ++k) {
      const I distance = static_cast<I>(std::abs(a.column(k) - (slice.first_row + r)));
      if (code != no_block && code != distance) return dense_block;
      code = distance;
    }
  return code;
}

template <class T, class I>
void measure(const SortedPattern<I>& a, Slice slice, const SliceRows& rows, SplitHalf<T, I>& half) {
  half.outer_ptr[slice.number + 1] = static_cast<I>(rows.longest().count);
  if (half.wide) {
    const I code = half.block_col[slice.number] = block_code(a, slice, rows);
    half.block_ptr[slice.number + 1] = code == dense_block ? height : code == no_block ? 0 : 1;
  } else {
    for (int r = 0; r < slice.rows; ++r) half.block_ptr[slice.first_row + r + 1] = static_cast<I>(rows.block[r].count);
  }
}

template <class T, class I>
void fill_outer(const SortedPattern<I>& a, const T* values, Slice slice, const SliceRows& rows, SplitHalf<T, I>& half) {
  const Range longest = rows.longest();
  for (int r = 0; r < height; ++r) {
    const Range own = rows.outer[r];
    const int64_t filler = own.empty() ? longest.first : own.first;
    for (int64_t j = 0; j < longest.count; ++j) {
      const int64_t at = height * (half.outer_ptr[slice.number] + j) + r;
      half.outer_col[at] = a.column(j < own.count ? own.first + j : filler);
      half.outer_val[at] = j < own.count ? values[own.first + j] : T(0);
    }
  }
}

template <class T, class I>
void fill_plain_block(const SortedPattern<I>& a, const T* values, Slice slice, const SliceRows& rows,
                      SplitHalf<T, I>& half) {
  int64_t at = half.block_ptr[slice.first_row];
  for (const Range entries : rows.block)
    for (int64_t k = entries.first; k < entries.end(); ++k, ++at) {
      half.block_col[at] = a.column(k);
      half.block_val[at] = values[k];
    }
}

template <class T, class I>
void fill_wide_block(const SortedPattern<I>& a, const T* values, Slice slice, const SliceRows& rows,
                     SplitHalf<T, I>& half) {
  T* const block = half.block_val.data() + int64_t{height} * half.block_ptr[slice.number];
  std::fill(block, half.block_val.data() + int64_t{height} * half.block_ptr[slice.number + 1], T(0));
  const int column_step = half.block_col[slice.number] == dense_block ? height : 0;
  for (int r = 0; r < slice.rows; ++r)
    for (int64_t k = rows.block[r].first; k < rows.block[r].end(); ++k)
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
  for_each_slice(schedule, [&](Slice slice) { measure(a, slice, SliceRows(a, side, slice), *this); });

  const int64_t outer = height * sum_up(outer_ptr.data(), slices);
  const int64_t inner = (wide ? height : 1) * sum_up(block_ptr.data(), blocks);
  if (!outer_col.take(outer) || !outer_val.take(outer) || !block_val.take(inner) || (!wide && !block_col.take(inner)))
    return false;
  for_each_slice(schedule, [&](Slice slice) {
    const SliceRows rows(a, side, slice);
    fill_outer(a, values, slice, rows, *this);
    if (wide) fill_wide_block(a, values, slice, rows, *this);
    else fill_plain_block(a, values, slice, rows, *this);
  });
  return true;
}

#define INSTANTIATE(w, p, T, I) template struct SplitHalf<T, I>;
OZR_FOR_SPARSE(INSTANTIATE)

}  // namespace ozr::sparse
