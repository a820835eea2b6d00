// One side of a matrix in the split ESB layout (sparse/kernels/split_esb.h), cut along the tasks of a schedule.
#pragma once

#include "sparse/triangular/schedule.h"

namespace ozr::sparse {

template <class T>
struct SplitHalf {
  Array<Index> outer_ptr, outer_col, block_ptr, block_col;
  Array<T> outer_val, block_val;

  // False without memory, or if the pointers can't count the entries.
  template <class I>
  [[nodiscard]] bool build(const SortedPattern<I>& a, const T* values, Side side, const Schedule& schedule);
  // Gives it new values, for the same pattern. If `stored` is the other side, this one is its mirror image, and `a`
  // need not hold it. False without memory.
  template <class I>
  [[nodiscard]] bool renew(const SortedPattern<I>& a, const T* values, Side side, Side stored,
                           const Schedule& schedule);

  split_esb::Half<T> view() const {
    return {outer_ptr.data(), outer_col.data(), outer_val.data(), block_ptr.data(), block_col.data(), block_val.data()};
  }
};

}  // namespace ozr::sparse
