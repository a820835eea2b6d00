// The pattern of a square matrix with sorted rows, as solves and their analyses read it.
#pragma once

#include "common/any_index.h"
#include "common/splits.h"
#include "common/vectors.h"
#include "core/sparse/matrix.h"

namespace ozr::sparse {

// I is the type of the indices, or AnyIndex.
template <class I>
struct SortedPattern {
  using Index = std::conditional_t<std::is_same_v<I, AnyIndex>, AnyIndex, const I*>;

  int64_t rows;
  int base;
  Index start, end, index, lower_end, upper_start;

  // The positions of the matrix's diagonal must have been found.
  template <class T, class J>
  explicit SortedPattern(const Matrix<T, J>& a)
      : rows(a.rows),
        base(a.base),
        start(a.row_start),
        end(a.row_end),
        index(a.col_index),
        lower_end(a.diagonal.lower_end.data()),
        upper_start(a.diagonal.upper_start.data()) {}

  auto column(int64_t position) const { return index[position] - base; }

  // The positions of the entries of a row on one side of the diagonal.
  OZR_INLINE Range side(Side side, int64_t row) const {
    const int64_t first = side == Side::lower ? start[row] - base : upper_start[row];
    return {first, (side == Side::lower ? lower_end[row] : end[row] - base) - first};
  }
};

}  // namespace ozr::sparse
