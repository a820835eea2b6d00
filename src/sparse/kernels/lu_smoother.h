// The two sweeps of the LU smoother, on blocks stored by rows with indices from 0.
#pragma once

#include "common/any_index.h"
#include "sparse/kernels/block_sums.h"

namespace ozr::sparse::lu_smoother {

// Rows in any order. A sweep passes over the blocks that are not on its side of the diagonal.
template <class T>
struct BlockRows {
  AnyIndex start, end, index;
  const T* values;
};

// x += (E + U)^-1 E (E + L)^-1 residual.
template <class T>
struct Step {
  int64_t rows, block_size;
  BlockRows<T> lower, upper;
  const T* diag_inv;  // the blocks of E^-1
  T* residual;        // is used up
  T* change;          // scratch of the same length
  T* x;
};

// With z = (E + L)^-1 residual, the change solves change = z - E^-1 U change: E itself is never needed.
template <int Size, class T>
void sweep(const Step<T> s) {
  const int64_t size = Size ? Size : s.block_size, area = size * size;
  // change(row) += E^-1 (residual(row) - the blocks in these columns times change)
  const auto correct = [&](const BlockRows<T>& a, int64_t row, int64_t first_column, int64_t end_column) {
    update_block<Size>(s.residual + row * size, [&](T* rest) {
      for (int64_t k = a.start[row], end = a.end[row]; k < end; ++k)
        if (const int64_t column = a.index[k]; column >= first_column && column < end_column)
          subtract_block<Size>(size, true, a.values + k * area, s.change + column * size, rest);
      for (int64_t r = 0; r < size; ++r) rest[r] = -rest[r];
      subtract_block<Size>(size, true, s.diag_inv + row * area, rest, s.change + row * size);
      std::fill_n(rest, size, T(0));
    });
  };
  for (int64_t row = 0; row < s.rows; ++row) {
    std::fill_n(s.change + row * size, size, T(0));
    correct(s.lower, row, 0, row);
  }
  for (int64_t row = s.rows - 1; row >= 0; --row) {
    correct(s.upper, row, row + 1, s.rows);
    for (int64_t i = row * size; i < (row + 1) * size; ++i) s.x[i] += s.change[i];
  }
}

}  // namespace ozr::sparse::lu_smoother
