// The numbers of one front: it is assembled, made triangular, and taken apart into its factors and the contribution to
// its parent.
#pragma once

#include "sparse/qr/staircase.h"
#include "sparse/qr/state.h"

namespace ozr::sparse::qr {

// The rows that a front leaves to its parent, without the pivots' columns. Lives until the parent is assembled.
template <class T, class I>
struct Contribution {
  Array<T> values;  // by columns; what lies left of a row's first column is not set
  Array<I> places;  // the parent's row for each
};

// What all fronts of a factorization share.
template <class T, class I>
struct Job {
  const Rows<T, I>& a;
  const Analysis<I>& analysis;
  const T* thresholds;  // for dropping each position; null without pivoting
  FrontFactor<T, I>* factors;
  Contribution<T, I>* contributions;
  T* staircase_work;
};

// What a thread keeps from front to front.
template <class T, class I>
struct alignas(128) Workspace {
  Array<I> local;  // for each position, its column in the front
  Array<int64_t> of_columns;
  int64_t *stair, *next, *lead;  // one for each column
  Array<T> front_matrix;
  int64_t front_capacity = 0;
  Pool factor_memory;

  [[nodiscard]] bool take(const Analysis<I>& s, int64_t threads) {
    factor_memory.expect(s.front_elements / threads * sizeof(T));
    if (!local.take(s.positions) || !of_columns.take(3 * s.max_front_cols)) return false;
    stair = of_columns.data(), next = stair + s.max_front_cols, lead = next + s.max_front_cols;
    return true;
  }
};

// The children must be finished. False without memory.
template <class T, class I>
bool factor_front(const Job<T, I>& job, I f, Workspace<T, I>& space, Board& board);

}  // namespace ozr::sparse::qr
