// What the fronts of a matrix are before any value is known: their pivots if no column is delayed, their tree, and the
// entries of B that each begins with. Everything in this folder counts from 0.
#pragma once

#include "common/front_tree.h"
#include "core/solver/data.h"

namespace ozr::solver::pivoting {

using fronts::Board;
using ozr::Array;  // those of the solver keep a ledger, which threads must not share

template <class I>
struct Front {
  I first, count;  // its pivots in the order of elimination
  I parent = -1, first_child = -1, sibling = -1;
  bool closed = true;  // all its pivots must be found in it: there is no parent that may take them
};

template <class I>
struct Plan {
  int64_t order = 0, front_count = 0;
  int64_t schur_rows = 0;  // these are the last front, whose matrix is the Schur complement
  Array<I> schur_place;    // of each row of B: its place in the Schur complement as the other engines give it
  Array<I> rows;           // in the order of elimination
  Array<I> front_of;       // of each row
  Array<Front<I>> fronts;  // in postorder
  // The entries of each column in rows of later fronts: the row, and the place in B's values.
  Array<I> below_start, below_row, below_place;
  double work = 0;           // a rough count of operations
  double factor_values = 0;  // if no column is delayed
  fronts::Tree tree;
  Array<I> task_of;  // of each front
  Array<I> first_child_task, sibling_task;

  std::span<const I> own_rows(const Front<I>& front) const { return {&rows[front.first], size_t(front.count)}; }
};

// From the structure that the analysis found for the other engines. False without memory.
template <class I>
bool make_plan(SolverData<I>& data, Plan<I>& plan);

}  // namespace ozr::solver::pivoting
