// Level sets of a triangle: the rows of a level need only rows of earlier levels, so a team can share them.
#pragma once

#include "core/sparse/memory.h"
#include "sparse/kernels/sorted_pattern.h"

namespace ozr::sparse {

template <class I>
struct LevelSets : Record {
  I nlevels = 0;
  Array<I> level_ptr, level_order;  // rows ascend within a level

  // False without memory.
  [[nodiscard]] bool build(const SortedPattern<I>& a, Side side);
};

}  // namespace ozr::sparse
