// What the out-of-core drivers of all kinds come to, once their arguments are read.
#pragma once

#include "core/solver/kernels/solve.h"
#include "core/solver/threaded/out_of_core.h"
#include "solver/factor/input.h"

namespace ozr::solver::out_of_core {

template <class I, class T>
struct Job {
  Method method;
  FactorView<I, T> factor;  // without values
  Room<T> buffer;
  threaded::OocControl<I, T>* control = nullptr;
  int64_t threads = 1;
  Op op = Op::plain;
};

template <class I, class T>
struct FactorJob : Job<I, T> {
  Input<I, T> input;
  UpdateLists<I> updates;
  Pivoting<T> pivoting;
  const I* node_ranges = nullptr;
  int64_t* state = nullptr;
  int64_t* index_maps = nullptr;
  T* work = nullptr;
  int64_t work_size = 0;
  int64_t total_work = 0;
  bool prints = false;
  T* x = nullptr;               // gets the forward sweep, unless it is null
  T* input_diagonal = nullptr;  // the two are written unless they are null
  T* factor_diagonal = nullptr;
  bool squared_diagonal = false;
};

template <class I, class T>
struct SolveJob : Job<I, T> {
  Stage stage = Stage::all;
  Columns<T> x;
  T* work = nullptr;
  int64_t work_rows = 0;
};

// Gives the driver's error.
template <class I, class T>
int64_t factor(const FactorJob<I, T>& job, PivotCounts& counts);
template <class I, class T>
void solve(const SolveJob<I, T>& job);

}  // namespace ozr::solver::out_of_core
