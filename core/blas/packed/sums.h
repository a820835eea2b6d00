// Products whose sums can't be written straight into C: blocks of them in work memory, each turned into C when it is
// complete.
#pragma once

#include "common/splits.h"
#include "common/work.h"
#include "core/blas/engine/strips.h"

namespace ozr::core {

struct BlockSize {
  int64_t rows, columns;
};

// multiply(rows, columns, beta, sums, ld) gives one block; `least` is the block size when there is no memory.
template <class C, class Result, class Multiply>
void multiply_through_sums(Range rows, Range columns, BlockSize size, BlockSize least, const Result& result, C* c,
                           int64_t ldc, Multiply&& multiply) {
  size = {std::min(size.rows, rows.count), std::min(size.columns, columns.count)};
  const WorkArray<C> memory(size.rows * size.columns);
  C few[largest_tile];
  if (!memory) size = least;
  C* const sums = memory ? memory.data() : few;
  for (int64_t j = 0; j < columns.count; j += size.columns)
    for (int64_t i = 0; i < rows.count; i += size.rows) {
      const Range r{rows.first + i, std::min(size.rows, rows.count - i)};
      const Range q{columns.first + j, std::min(size.columns, columns.count - j)};
      multiply(r, q, result.start(r, q, sums, size.rows), sums, size.rows);
      result.finish(r, q, sums, size.rows, c + i + j * ldc, ldc);
    }
}

}  // namespace ozr::core
