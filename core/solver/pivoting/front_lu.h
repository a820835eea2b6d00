// LU of the matrix of one front, as far as good pivots can be found in it.
#pragma once

#include <limits>

#include "common/front_tree.h"
#include "core/solver/kernels/dense.h"
#include "core/solver/threaded.h"

namespace ozr::solver::pivoting {

using fronts::Board;

// By columns. The first `summed` rows and columns have all their entries, so only they may have pivots.
template <class T>
struct FrontMatrix {
  int64_t rows = 0, columns = 0, summed = 0;
  T* values = nullptr;  // rows x columns
  int64_t *row_names = nullptr, *column_names = nullptr;

  T* column(int64_t j) const { return values + j * rows; }
  Block<T> from(int64_t i, int64_t j) const { return {values + i + j * rows, rows}; }
};

struct PivotRules {
  double doubtful = 0;   // a pivot of this size or less may be nothing but rounding errors
  double instead = 0;    // replaces zeros: a solution stays finite, and a good one can still be found
  bool closed = false;   // all summed columns need a pivot, however poor
  bool by_rows = false;  // a good one is large in its row, too, so that entries can't grow with every pivot
};

// For a B whose largest entry has this size.
template <class T>
PivotRules rules_for(double largest, bool closed, bool by_rows = false) {
  constexpr double eps = std::numeric_limits<real_t<T>>::epsilon();
  if (!(largest > 0)) largest = 1;
  return {.doubtful = 10 * eps * largest, .instead = largest, .closed = closed, .by_rows = by_rows};
}

struct FoundPivots {
  int64_t count = 0;
  int64_t replaced = 0;  // doubtful ones, too,
  int64_t kept = 0;      // which are these
};

// Brings the pivots to the front and leaves L and U in their places, the unit diagonal belongs to L. What remains is
// the rest's Schur complement. The names of rows and columns move with them. `work` has front_work_size() values.
template <class T>
FoundPivots eliminate(const FrontMatrix<T>& front, const PivotRules& rules, T* work, Board& board);

// Within a factor of 1.42 for complex types.
template <class T>
real_t<T> largest_of(int64_t count, const T* x);

inline constexpr int64_t panel_columns = 64, strip_columns = 16;
constexpr int64_t front_work_size(int64_t rows, int64_t columns, bool by_rows) {
  return strip_columns * rows + (by_rows ? panel_columns * columns : 0);
}

}  // namespace ozr::solver::pivoting
