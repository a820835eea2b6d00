// One call of the user's entry, and what a handle holds.
#pragma once

#include <memory>

#include "core/solver/data.h"

namespace ozr::solver {

template <class I>
struct Call {
  void** handle = nullptr;
  int64_t maxfct = 1, mnum = 1;
  int64_t type = 0;  // an ozr_solver_type, without the second names of the general ones
  int64_t n = 0, nrhs = 0, msglvl = 0;
  bool analyses = false, factors = false, solves = false;
  Stage stage = Stage::all;
  const void* values = nullptr;
  const I *ia = nullptr, *ja = nullptr;
  I *perm = nullptr, *params = nullptr;
  void *b = nullptr, *x = nullptr;

  // False for an unknown phase.
  bool set_phase(int64_t phase) {
    analyses = phase >= OZR_SOLVER_ANALYSE && phase <= OZR_SOLVER_ANALYSE_FACTOR_SOLVE;
    const bool staged = phase >= OZR_SOLVER_FORWARD && phase <= OZR_SOLVER_BACKWARD;
    factors =
        (analyses && phase != OZR_SOLVER_ANALYSE) || phase == OZR_SOLVER_FACTOR || phase == OZR_SOLVER_FACTOR_SOLVE;
    solves = staged || phase == OZR_SOLVER_SOLVE || phase == OZR_SOLVER_FACTOR_SOLVE ||
             phase == OZR_SOLVER_ANALYSE_FACTOR_SOLVE;
    if (staged) stage = static_cast<Stage>(phase - OZR_SOLVER_FORWARD + static_cast<int>(Stage::forward));
    return analyses || factors || solves;
  }
};

// Word 0 of a handle; word 1 points to its record.
struct HandleBase : Allocated {
  virtual ~HandleBase() = default;
};

// Both give an ozr_solver_error.
template <class I>
struct Handle : HandleBase {
  SolverData<I> data;

  virtual int analyse(const Call<I>& call) = 0;
  // Whichever of the two the call asks for.
  virtual int factor_and_solve(const Call<I>& call) = 0;
};

// Null without memory.
template <class I, class T>
std::unique_ptr<Handle<I>> make_handle();

}  // namespace ozr::solver
