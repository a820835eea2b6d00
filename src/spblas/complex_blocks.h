// Rows of small complex blocks times a vector.
#pragma once

#include <algorithm>
#include <bit>
#include <utility>

#include "common/splits.h"
#include "spblas/cells.h"

namespace ozr::spblas {

// Adds up entries times x.
template <class T>
using RowSum = Products<T, std::is_same_v<T, cdouble> ? 16 : 0, is_complex<T>>;

// sums := factor * (these blocks of one row) * x. Block p counts if column(p) isn't negative. Very long sums are made
// in pieces, or they would lose digits in single precision.
template <int size, class T, class Column>
OZR_INLINE void multiply_complex_blocks(Range blocks, bool by_rows, const T* values, const T* x, Column column,
                                        const typename RowSum<T>::Factor& factor, Conjugation<T> conjugate, T* sums) {
  constexpr int64_t piece = 4096 / size;
  std::fill_n(sums, size, T(0));
  for (int64_t p = blocks.first; p < blocks.end();) {
    RowSum<T> some[size];
    for (const int64_t stop = std::min(p + piece, blocks.end()); p < stop; ++p) {
      const int64_t j = column(p);
      if (j < 0) continue;
      const T *const block = values + p * size * size, *const from = x + j * size;
      for (int c = 0; c < size; ++c)
        for (int r = 0; r < size; ++r) some[r].add(block[by_rows ? r * size + c : c * size + r], conjugate, from[c]);
    }
    for (int r = 0; r < size; ++r) sums[r] += std::bit_cast<T>(some[r].total(factor));
  }
}

}  // namespace ozr::spblas
