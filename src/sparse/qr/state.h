// What the sparse QR, A P = Q R, keeps on a handle, and its three phases.
//
// A "position" is a column of R; columns of A without entries have none. A front is a dense matrix of the rows of A
// that begin at one of its pivots, and of the rows that its children left over. Everything here counts from 0.
#pragma once

#include <span>

#include "common/front_tree.h"
#include "common/pool.h"
#include "core/sparse/matrix.h"

namespace ozr::sparse::qr {

using fronts::Board;

// A matrix without its values.
template <class I>
using Pattern = Rows<float, I>;

template <class I>
struct Front {
  I first = 0;              // the position of its first pivot
  I n_piv = 0, n_cols = 0;  // the pivots are its first columns
  I parent = -1, first_child = -1, sibling = -1;
  I* cols = nullptr;  // positions, ascending
};

template <class I>
struct Analysis {
  int64_t m = 0, n = 0, positions = 0;
  Array<I> col_perm, col_iperm;     // the column at each position; the position of each column that has one
  Array<I> row_perm, lead_row_ptr;  // the rows with entries, grouped by their first position

  int64_t n_fronts = 0, max_front_cols = 0;
  Array<Front<I>> fronts;  // in postorder
  Array<I> front_col_list;
  fronts::Tree tree;
  int64_t front_elements = 0, max_front_size = 0;  // of all fronts and of the largest, if no column is dropped

  // The rows of A that begin at these positions.
  std::span<const I> rows_from(int64_t position, int64_t count = 1) const {
    return {&row_perm[lead_row_ptr[position]], &row_perm[lead_row_ptr[position + count]]};
  }
};

// Reflector i of a front has its 1 in row i and clears column lead[i] below it; row i then begins at that column.
// The first rows, those that begin at a pivot, belong to R. The other n_reflectors - n_r_rows go to the parent.
template <class T, class I>
struct FrontFactor {
  I n_rows, n_reflectors, n_r_rows;
  I* row_keys;  // the row of A that each row descends from
  I* lead;
  T* tau;
  int64_t* v_start;  // of each reflector in v_block, and one more
  T* v_block;        // the reflectors without their 1, each down to the staircase
  T* r_block;        // the rows of R, each from its diagonal

  static int64_t r_start(int64_t row, int64_t n_cols) { return row * n_cols - row * (row - 1) / 2; }
};

template <class T, class I>
struct Factors {
  Array<FrontFactor<T, I>> fronts;
  Pool memory;  // of their arrays
  int64_t max_front_rows = 0;
  bool singular = false;  // R has a zero on its diagonal; dropped columns don't count
};

// A handle has a state only after a good analysis.
template <class T, class I>
struct State : Record {
  Analysis<I> analysis;
  Factors<T, I> factors;
  bool factored = false;
};

// The results of type bool are false without memory.

// order.cpp: the order of the columns, and the pivots, sizes and parents of the fronts.
template <class I>
bool order_columns(const Pattern<I>& a, Analysis<I>& s);

// fronts.cpp: all the rest of the analysis.
template <class I>
bool describe_fronts(const Pattern<I>& a, Analysis<I>& s);

// factorize.cpp. The entries of a row may lie in another order than at the analysis.
template <class T, class I>
bool factorize(const Rows<T, I>& a, const Analysis<I>& s, bool pivoting, Factors<T, I>& factors);

// dropping.cpp. A column is dropped if the norm that remains of it is at most its threshold; for good if that is
// infinite.
template <class T>
struct Dropping {
  Array<double> scales;  // make the norm of each column 1; 0 for zero and infinite ones
  Array<T> thresholds;
};
template <class T, class I>
bool begin_dropping(const Rows<T, I>& a, const Analysis<I>& s, Dropping<T>& dropping);
// Looks at the factors. If other columns should be dropped, `changed` asks for another factorization.
template <class T, class I>
bool choose_dropped(const Analysis<I>& s, const Factors<T, I>& factors, Dropping<T>& dropping, bool& changed);

// solve.cpp
enum class SolveKind { qmult, rsolve, solve };
template <class T, class I>
bool solve(const Analysis<I>& s, const Factors<T, I>& factors, SolveKind kind, const T* b, T* x);

// clang-format off
// X(width suffix, precision, element, index)
#define OZR_FOR_QR(X) X(i4, s, float, int32_t) X(i4, d, double, int32_t) X(i8, s, float, int64_t) X(i8, d, double, int64_t)
// clang-format on

}  // namespace ozr::sparse::qr
