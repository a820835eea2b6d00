// The factorization in which threads take supernodes from one list, descendants first. The last supernodes can be
// handed out as a Schur complement, and factored in a second pass.
#pragma once

#include "solver/factor/factorization.h"
#include "solver/factor/schur.h"

namespace ozr::solver {

template <class I, class T>
struct SchurOption {
  int64_t first;  // the supernode with which the complement begins, or their number without one
  bool factored;
  SchurStore<I, T> store;
};

template <class I, class T>
SchurOption<I, T> schur_option_of(const SolverData<I>& data) {
  return {data.first_schur_supernode(), data.settings.schur == OZR_SOLVER_SCHUR_FACTORED, SchurStore<I, T>(data)};
}

// `order` has the supernodes from 1, as a team takes them. One thread does best in the order of memory.
template <class I, class T>
void factor_by_list(Factorization<I, T>& job, const I* order, const SchurOption<I, T>& schur, int64_t threads);

}  // namespace ozr::solver
