// A packed matrix: a buffer of the caller that one call fills and many products read.
//
// Its header begins at the first multiple of 128 bytes. The data are either an ordinary matrix with a leading
// dimension of its own, or the kernels' strips: panels of `kb` along the depth, one after the other, each with all
// rows of op(A) or all columns of op(B).
#pragma once

#include <algorithm>
#include <cstdint>

#include "core/blas/engine/engine.h"

namespace ozr::blas::packed {

constexpr int64_t round_up(int64_t x, int64_t unit) { return (x + unit - 1) / unit * unit; }
constexpr int64_t ceil_div(int64_t x, int64_t y) { return (x + y - 1) / y; }

// Of the header, 64 bits each. A plain matrix has the first and the last only.
enum Word : int {
  data_offset = 0,
  block_rows = 1,  // of one call of the kernels
  block_columns = 2,
  panel_depth = 3,
  task_rows = 4,  // of one thread's share, for as many threads as the pack was allowed
  task_columns = 5,
  task_depth = 6,
  operand = 11,
  layout = 12
};
enum Layout : int64_t { blocked = 0, plain = 1, plain_and_close = 2 };
constexpr int64_t header_bytes = 128, page_group = 2 << 20;

inline int64_t* header_of(const void* buffer) {
  return reinterpret_cast<int64_t*>(round_up(reinterpret_cast<intptr_t>(buffer), header_bytes));
}

// Columns of 2048 bytes and a bit more, which keeps neighbours out of the same cache lines. There can be many short
// ones: these take an odd number of lines, and no more than they need.
constexpr Layout plain_layout(int64_t rows, int64_t element_size) {
  return rows * element_size <= 1024 ? plain_and_close : plain;
}
constexpr int64_t plain_ld(int64_t layout, int64_t rows, int64_t element_size) {
  const int64_t line = 64 / element_size;
  if (layout == plain_and_close) return round_up(std::max<int64_t>(rows, 1), line) | line;
  return round_up(rows, 2048 / element_size) + 512 / element_size;
}
// Where a plain matrix begins, in elements from the start of the buffer: a page behind a boundary of large pages.
inline int64_t plain_offset(const void* buffer, int64_t element_size) {
  const int64_t boundary = round_up(reinterpret_cast<intptr_t>(header_of(buffer)), page_group);
  return (boundary - reinterpret_cast<intptr_t>(buffer)) / element_size + 4096 / element_size;
}

// The strips of a blocked matrix. `view` is the kernels' view of packed data of this operand.
struct Strips {
  blas_matrix view;
  int64_t kb, extent;  // depth of a panel, and its rows or columns in whole strips

  // Lines first .. first+count-1 of the panel that begins at depth p, a multiple of kb.
  blas_matrix part(int64_t p, int64_t depth, int64_t first, int64_t count) const {
    blas_matrix x = view;
    x.rows = kb;
    x.data = x.at(0, p / kb * extent);
    x.rows = depth;
    x.cols = count;
    x.data = x.at(0, first);
    return x;
  }
};

}  // namespace ozr::blas::packed
