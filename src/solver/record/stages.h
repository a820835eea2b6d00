// A solve as the record asks for it.
#pragma once

#include "solver/record/call.h"
#include "solver/solve/stages.h"

namespace ozr::solver::record {

// Turns the fields of a record into what a sweep takes: the supernodes and steps to cover, and a
// job that runs on the working copy.
template <class I>
Stages stages_of(const SolverData<I>& data) {
  return solver::stages_of(data.record.solve_stage, data.record.partial, data.settings.schur != 0,
                           data.first_marked_supernode(), data.supernode_count);
}

// Steps are passed in, so one solve can be split into several jobs.
template <class T, class I>
SolveJob<I, T> solve_job_of(const SolverData<I>& data, Steps steps) {
  return {factor_of<T>(data), data.method(), operator_of(data), steps, data.tallest, working_copy<T>(data)};
}

}  // namespace ozr::solver::record
