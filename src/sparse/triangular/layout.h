// One side of a matrix in the split ESB layout (sparse/kernels/split_esb.h), cut along the tasks of a schedule.
#pragma once

#include "sparse/triangular/schedule.h"

namespace ozr::sparse {

template <class T, class I>
struct SplitHalf {
  Array<I> outer_ptr, outer_col, block_ptr, block_col;
  Array<T> outer_val, block_val;
  bool wide = false;

  // False without memory.
  [[nodiscard]] bool build(const SortedPattern<I>& a, const T* values, Side side, const Schedule<I>& schedule,
                           bool wide_blocks);
  // Gives it new values, for the same pattern. If `stored` is the other side, this one is its mirror image, and `a`
  // need not hold it. False without memory.
  [[nodiscard]] bool renew(const SortedPattern<I>& a, const T* values, Side side, Side stored,
                           const Schedule<I>& schedule);

  split_esb::Half<T, I> view() const {
    return {outer_ptr.data(),
            outer_col.data(),
            outer_val.data(),
            block_ptr.data(),
            block_col.data(),
            block_val.data(),
            wide};
  }
};

}  // namespace ozr::sparse
