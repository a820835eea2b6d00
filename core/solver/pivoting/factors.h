// The factors of B as fronts leave them, and the numbers that rows and columns have in a solve.
#pragma once

#include "common/pool.h"
#include "core/solver/engines/engine.h"
#include "core/solver/pivoting/plan.h"
#include "core/solver/symbolic/graph.h"
#include "core/solver/threaded.h"

namespace ozr::solver::pivoting {

// Both lists begin with the pivots, then come the delayed rows and columns, which go to the parent to be tried again.
template <class I, class T>
struct FrontFactor {
  I pivots = 0, delayed = 0;
  I rows = 0, columns = 0;
  I *row_list = nullptr, *column_list = nullptr;  // of B; once numbered, the rest of each list has places, from 1
  T* l = nullptr;                                 // rows x pivots, with L11 and U11 on top
  T* u = nullptr;                                 // (columns - pivots) x pivots: U12 transposed

  I rest_rows() const { return rows - pivots; }
  I rest_columns() const { return columns - pivots; }
};

// A solve works on one vector. It begins with the pivots in their order, so that the pivots of a front lie side by
// side. Behind them each task has places for the rows that it only contributes to: so tasks can run at the same time,
// and their parent adds up what they leave in a fixed order.
template <class I>
struct Numbering {
  Array<I> place;       // of each row, or column, of B
  Array<I> rest_start;  // of each task, and one more: the end of the vector
  Array<I> rest_place;  // where the parent has what a task leaves
  int64_t order = 0, tasks = 0;

  int64_t length() const { return rest_start[tasks]; }
  I place_above(I rest) const { return rest_place[rest - order]; }
};

template <class I, class T>
struct Factors {
  Array<FrontFactor<I, T>> fronts;
  Array<I> first_pivot;  // of each front, and one more
  Pool memory;           // of their arrays
  Numbering<I> rows, columns;
  int64_t tallest = 0;  // rows or columns of a front
};

// factor.cpp

template <class I, class T>
struct FactorCall {
  Graph<I> matrix;
  const T* values;
  int64_t threads;
  bool prints = false;        // how far it has come
  T* schur = nullptr;         // gets the Schur complement, by rows
  bool factor_schur = false;  // that of the marked rows, too
  bool gives_up = false;      // if so many columns wait for a pivot that a front grows far beyond the plan
};

// Gives an ozr_solver_error; OZR_SOLVER_POOR_SOLUTION if it gave up.
template <class I, class T>
int factor(const Plan<I>& plan, const FactorCall<I, T>& call, Factors<I, T>& factors, PivotCounts& counts);

// numbering.cpp: false without memory.
template <class I, class T>
bool number(const Plan<I>& plan, int64_t threads, Factors<I, T>& factors);

// solve.cpp: false without memory.
template <class I, class T>
bool solve(const Plan<I>& plan, const Factors<I, T>& factors, const SolveCall<T>& call, int64_t threads);

// A thread has to be given some tens of microseconds of work to be of use.
template <class I>
int64_t threads_for_work(const SolverData<I>& data, double work) {
  constexpr double work_a_thread = 200'000, work_a_microsecond = 10'000;
  if (!ozr_serv_get_dynamic()) return data.nthreads;
  return core::useful_threads(std::clamp<int64_t>(work / work_a_thread, 1, data.nthreads), work / work_a_microsecond);
}
template <class I>
int64_t threads_for_solve(const SolverData<I>& data, const Plan<I>& plan, int64_t nrhs) {
  constexpr double work_of_a_value = 10;  // it comes from memory
  return threads_for_work(data, plan.factor_values * work_of_a_value * nrhs);
}

// blocks.cpp: the engine that factors the irreducible blocks one by one.
template <class I, class T>
EnginePointer<I, T> make_blockwise_engine(SolverData<I>& data);

}  // namespace ozr::solver::pivoting
