// Which supernodes each stage of a solve takes, around a Schur complement and in a partial solve. With `Reach`,
// sweeps.h does the rest on single panels: between_sweeps is the diagonal stage with the interchanges around it, ascend
// and descend are the sweeps over a run of supernodes.
#pragma once

#include "solver/solve/sweeps.h"

namespace ozr::solver {

struct Stages {
  Steps steps;
  Range supernodes;
  int64_t partial = 0;  // an ozr_solver_partial

  Reach reach(int64_t supernode_count) const { return reach_of(steps, supernodes, partial, supernode_count); }
};

// The marked rows begin with supernode `first`. Around a Schur complement the forward stage also solves with D, and the
// diagonal stage is all of the solve with it; an empty one is none.
inline Stages stages_of(Stage stage, int64_t partial, bool schur, int64_t first, int64_t count) {
  const Range marked{first, count - first};
  if (partial) return {steps_of(stage), marked, partial};
  if (!schur || marked.empty() || stage == Stage::all) return {steps_of(stage), {0, count}};
  if (stage == Stage::diagonal) return {steps_of(Stage::all), marked};
  return {steps_of(stage, true), {0, first}};
}

}  // namespace ozr::solver
