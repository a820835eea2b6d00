// Householder QR of a dense matrix whose rows are sorted by their first column. Only the staircase is worked on.
#pragma once

#include "common/front_tree.h"

namespace ozr::sparse::qr {

inline constexpr int64_t panel_width = 32;

// Stored by columns that begin on cache lines. On return, row i holds row i of the triangle from column lead[i] on, and
// that column has reflector i below it. A column gets no reflector if it is dropped or no row is left for it.
template <class T>
struct Staircase {
  static constexpr int64_t line = 64 / sizeof(T);

  int64_t rows = 0, cols = 0;
  const int64_t* stair = nullptr;  // the rows that begin at each column or before it
  T* values = nullptr;
  int64_t ld = 0;

  // Each of the first `droppable` columns is dropped if the norm that remains of it is at most its threshold.
  int64_t droppable = 0;
  const T* thresholds = nullptr;

  int64_t n_reflectors = 0;
  int64_t* lead = nullptr;
  T* tau = nullptr;

  T* column(int64_t j) const { return values + j * ld; }
  // So many rows of a column must be set, to zero below the staircase: the kernels take whole vectors and panels.
  int64_t rows_read(int64_t j) const { return whole_lines(stair[std::min(j + panel_width, cols) - 1]); }

  static int64_t whole_lines(int64_t count) { return (count + line - 1) / line * line; }
  // An odd number of lines, so that neighbouring columns don't fight for the same places in the cache.
  static int64_t ld_for(int64_t rows) { return whole_lines(rows) | line; }
};

// Elements of work space for each thread.
template <class T>
int64_t staircase_work_size();

// `work` is that of all threads which may help at the board.
template <class T>
void triangularize(Staircase<T>& a, fronts::Board& board, T* work);

}  // namespace ozr::sparse::qr
