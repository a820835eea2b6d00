// Rows of blocks times a vector.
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

// Calls give(line, factor * (what these blocks of one row have there) * x) for each line of the blocks, whose entries
// lie together if `by_lines`. Block p counts if column(p) isn't negative. Very long sums are made in pieces, or they
// would lose digits in single precision.
template <class T, class Column, class Give>
OZR_INLINE void add_blocks(Range blocks, int64_t size, bool by_lines, const T* values, const T* x, Column column,
                           T factor, Conjugation<T> conjugate, Give give) {
  const typename RowSum<T>::Factor factors(factor, conjugate);
  const int64_t piece = 1 + 4096 / size, apart = by_lines ? size : 1, step = by_lines ? 1 : size;
  const auto add_lines = [&]<int lines>(int64_t line) __attribute__((always_inline)) {
    T sums[lines] = {};
    for (int64_t p = blocks.first; p < blocks.end();) {
      RowSum<T> some[lines];
      for (const int64_t stop = std::min(p + piece, blocks.end()); p < stop; ++p) {
        const int64_t j = column(p);
        if (j < 0) continue;
        const T *const block = values + p * size * size + line * apart, *const from = x + j * size;
        for (int64_t k = 0; k < size; ++k)
          for (int l = 0; l < lines; ++l) some[l].add(block[l * apart + k * step], conjugate, from[k]);
      }
      for (int l = 0; l < lines; ++l) sums[l] += std::bit_cast<T>(some[l].total(factors));
    }
    for (int l = 0; l < lines; ++l) give(line + l, sums[l]);
  };
  int64_t line = 0, left = size;  // several go together, and none alone: one sum would wait for itself
  for (; left > 5 || left == 4; line += 4, left -= 4) add_lines.template operator()<4>(line);
  if (left == 5) add_lines.template operator()<5>(line);
  else if (left == 3) add_lines.template operator()<3>(line);
  else if (left == 2) add_lines.template operator()<2>(line);
  else if (left == 1) add_lines.template operator()<1>(line);
}

}  // namespace ozr::spblas
