// The engines: what each offers, and which one serves an analysis.
#pragma once

#include "common/builds.h"
#include "core/solver/engines/engine.h"

namespace ozr::solver {

// An engine that the solver chooses by itself, beside those of ozr_solver_engine.
inline constexpr int engine_diagonal = -2;

namespace offer {
enum : unsigned {
  in_core = 1 << 0,
  out_of_core = 1 << 1,
  single_precision = 1 << 2,
  partial = 1 << 3,
  schur = 1 << 4,
  sparse_schur = 1 << 5,
  diagonals = 1 << 6,
  refactor_changes = 1 << 7,
  inverted_blocks = 1 << 8,
  bsr = 1 << 9,  // these two are never demanded
  vbsr = 1 << 10,
};
}

template <class T>
bool offers_all(unsigned offers, const Settings& s) {
  using namespace offer;
  if (s.partial && s.schur) return false;
  const auto when = [](bool asked, unsigned what) { return asked ? what : 0; };
  const unsigned demands = (s.out_of_core ? out_of_core : in_core) |
                           when(std::is_same_v<real_t<T>, float>, single_precision) | when(s.partial, partial) |
                           when(s.schur, schur) | when(s.sparse_schur, sparse_schur) |
                           when(s.export_diagonals, diagonals) | when(s.refactor_changes, refactor_changes) |
                           when(s.inverted_blocks && !is_complex<T>, inverted_blocks);
  return (demands & ~offers) == 0;
}

// It depends on the matrix alone: sums follow the domains, and results must not depend on the threads.
inline int64_t domains_for(int64_t order) {
  constexpr int64_t least_order = 2000, rows_a_domain = 1000, most = 16;
  return order < least_order ? 1 : std::min<int64_t>(most, std::bit_floor<uint64_t>(order / rows_a_domain));
}

template <class I, class T>
struct EngineRow {
  int number;
  unsigned offers;
  EnginePointer<I, T> (*make)(SolverData<I>& data);
  // Into how many domains the tree is to be cut; null: domains_for() the order.
  int64_t (*domains)(const SolverData<I>& data) = nullptr;
};

// The engine of this number, or with 0 the first, that offers all that the settings ask. Null if there is none.
template <class I, class T>
const EngineRow<I, T>* choose_engine(int number, const Settings& settings);

template <class I, class T>
EnginePointer<I, T> make_record_engine(SolverData<I>& data);
template <class I, class T>
EnginePointer<I, T> make_diagonal_engine(SolverData<I>& data);

// For general types (pivoting/): slower than the others, but its pivots are good wherever B has any. It serves whatever
// the settings ask, always in memory. With `data.irreducible` it needs no structure. In a singular B, and where a Schur
// complement doesn't exist, it counts replaced pivots.
template <class I, class T>
OZR_API EnginePointer<I, T> make_pivoting_engine(SolverData<I>& data, bool gives_up = false);
// Fills `data.irreducible`, with the structure of the blocks' factors, if it pays to factor the blocks of a general B
// one by one. False without memory.
template <class I>
OZR_API bool find_irreducible(SolverData<I>& data);

// For single precision: solves B x = b in double precision, and judges that itself.
template <class I, class T>
EnginePointer<I, T> make_wider_engine(SolverData<I>& data);

template <class I, class T>
EnginePointer<I, T> make_fused_engine(SolverData<I>& data);
template <class I>
int64_t fused_domains(const SolverData<I>& data);

}  // namespace ozr::solver
