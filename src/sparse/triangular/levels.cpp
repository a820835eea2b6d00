// A row's level is one more than the highest among the rows it needs; one pass in the order of a solve finds them all.
#include "sparse/triangular/levels.h"

#include <numeric>

#include "common/work.h"

namespace ozr::sparse {

template <class I>
bool LevelSets<I>::build(const SortedPattern<I>& a, Side side) {
  const WorkArray<I> level_of(a.rows);
  if (!level_of) return false;
  for (I step = 0; step < a.rows; ++step) {
    const I row = side == Side::lower ? step : a.rows - 1 - step;
    const Range needed = a.side(side, row);
    I level = 0;
    for (int64_t k = needed.first; k < needed.end(); ++k) level = std::max<I>(level, level_of[a.column(k)] + 1);
    level_of[row] = level;
    nlevels = std::max<I>(nlevels, level + 1);
  }

  if (!level_ptr.take(int64_t{nlevels} + 2, 0) || !level_order.take(a.rows)) return false;
  I* const ptr = level_ptr.data();
  for (I row = 0; row < a.rows; ++row) ++ptr[level_of[row] + 2];
  std::partial_sum(ptr, ptr + nlevels + 2, ptr);
  for (I row = 0; row < a.rows; ++row) level_order[ptr[level_of[row] + 1]++] = row;
  return true;
}

template struct LevelSets<int32_t>;
template struct LevelSets<int64_t>;

}  // namespace ozr::sparse
