// Which supernodes each stage of a solve takes. With `Reach`, sweeps.h does the rest on single panels: between_sweeps
// is the diagonal stage with the interchanges around it, ascend and descend are the sweeps over a run of supernodes.
#pragma once

#include "solver/record/call.h"
#include "solver/solve/sweeps.h"

namespace ozr::solver::record {

struct Stages {
  Steps steps;
  Range supernodes;
  int64_t partial = 0;  // an ozr_solver_partial

  Reach reach(int64_t supernode_count) const { return reach_of(steps, supernodes, partial, supernode_count); }
};

// Around a Schur complement the forward stage also solves with D, and the diagonal stage is all of the solve with it.
template <class I>
Stages stages_of(const SolverData<I>& data) {
  const Stage stage = data.record.solve_stage;
  const int64_t count = data.supernode_count, first = data.first_marked_supernode();
  const Range marked{first, count - first};
  if (data.settings.partial) return {steps_of(stage), marked, data.settings.partial};
  if (first_schur_supernode(data) == count || stage == Stage::all) return {steps_of(stage), {0, count}};
  if (stage == Stage::diagonal) return {steps_of(Stage::all), marked};
  return {steps_of(stage, true), {0, first}};
}

template <class T, class I>
SolveJob<I, T> solve_job_of(const SolverData<I>& data, Steps steps) {
  return {factor_of<T>(data), data.method(), operator_of(data), steps, data.tallest, working_copy<T>(data)};
}

}  // namespace ozr::solver::record
