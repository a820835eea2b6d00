// The schedules of a solve. With a factor in memory threads share the tree of supernodes, or the right sides; a factor
// in a file passes by. None lets the last bits of x depend on the threads.
#pragma once

#include "core/solver/kernels/solve.h"
#include "core/solver/store/panel_store.h"
#include "core/solver/tree_table.h"

namespace ozr::solver {

struct Steps {
  bool forward = false, diagonal = false, backward = false;
};
inline Steps steps_of(Stage stage, bool diagonal_with_forward = false) {
  return {runs(stage, Stage::forward),
          runs(stage, Stage::diagonal) || (stage == Stage::forward && diagonal_with_forward),
          runs(stage, Stage::backward)};
}

template <class I, class T>
struct SolveJob {
  FactorView<I, T> factor;
  Method method;
  Op op = Op::plain;
  Steps steps;
  int64_t tallest = 0;  // scalar rows below any diagonal block, at least
  Columns<T> x;

  // Whether there is anything to do before the backward sweep.
  bool ascends() const { return steps.forward || (method.has_d() && (steps.diagonal || steps.backward)); }
};

// All that lies between the two sweeps. It follows a panel's forward step at once, while the panel is in the cache.
template <class I, class T>
void between_sweeps(const Sweep<T>& sweep, const Panel<I, T>& panel, Steps steps, const Columns<T>& x) {
  if (!sweep.method.has_d()) return;
  between_stages(sweep, panel, steps.forward, steps.diagonal, x);
  if (steps.diagonal) diagonal(sweep, panel, x);
  between_stages(sweep, panel, steps.diagonal, steps.backward, x);
}

// One thread's part of sweep_by_columns: these columns in place of the job's.
template <class I, class T>
void sweep_alone(const SolveJob<I, T>& job, Range supernodes, int64_t partial, const Columns<T>& x, T* work);

// The supernodes that each step takes.
struct Reach {
  Range forward, diagonal, backward;

  Steps at(int64_t k) const { return {forward.has(k), diagonal.has(k), backward.has(k)}; }
};
// In a partial solve (an ozr_solver_partial) the sweep that is not cut short takes all.
inline Reach reach_of(Steps steps, Range supernodes, int64_t partial, int64_t supernode_count) {
  const auto taken = [&](bool runs, bool all) {
    return !runs ? Range{} : all ? Range{0, supernode_count} : supernodes;
  };
  return {taken(steps.forward, partial == OZR_SOLVER_MARKED_X), taken(steps.diagonal, false),
          taken(steps.backward, partial == OZR_SOLVER_MARKED_B)};
}

// One thread's way up a run of supernodes, with all that comes before the backward sweep, and its way down.
template <class I, class T>
void ascend(const Sweep<T>& sweep, const FactorView<I, T>& factor, const Reach& reach, Range run, const Columns<T>& x) {
  for (int64_t k = run.first; k < run.end(); ++k) {
    const Steps steps = reach.at(k);
    if (!steps.forward && !steps.diagonal && !steps.backward) continue;
    const Panel<I, T> panel = factor.panel(k);
    if (steps.forward) forward(sweep, panel, x, x);
    between_sweeps(sweep, panel, steps, x);
  }
}
template <class I, class T>
void descend(const Sweep<T>& sweep, const FactorView<I, T>& factor, Range run, const Columns<T>& x) {
  for (int64_t k = run.end() - 1; k >= run.first; --k) backward(sweep, factor.panel(k), x);
}

// Both give false, and leave x as it is, without memory.

// Solves on these supernodes, as reach_of() takes them.
template <class I, class T>
[[nodiscard]] bool sweep_by_columns(const SolveJob<I, T>& job, Range supernodes, int64_t partial, int64_t threads);

template <class I>
struct SolveTree {
  TreeTable<I> table;
  const I* domain_table = nullptr;  // laid out as the table's part by threads, and taken in its place for the domains
  int64_t end = INT64_MAX;          // supernodes from here on are left out; only those of the root can be
};
// With fewer threads than domains each takes two, four or more of them.
template <class I, class T>
[[nodiscard]] bool sweep_by_tree(const SolveJob<I, T>& job, const SolveTree<I>& tree, int64_t threads);

// A factor out of core.
template <class I, class T>
struct FactorInFile {
  const PanelStore<I, T>& store;
  Room<T> buffer;
  int64_t buffer_size = 0;    // for two of the largest panels at least
  bool forward_done = false;  // by the factorization, but for what follows on it
};
// Threads share the right sides. Gives an ozr_solver_error.
template <class I, class T>
[[nodiscard]] int sweep_from_file(const SolveJob<I, T>& job, const Reach& reach, const FactorInFile<I, T>& from,
                                  int64_t threads);

// The factor among the arguments of a driver.
template <class T, class I, class Arguments>
FactorView<I, T> factor_among(const Arguments& a, int64_t supernodes, int64_t block_size, bool varying, bool has_u) {
  Layout<I> layout{supernodes,
                   a.supernode_first,
                   a.supernode_index_start,
                   a.supernode_index,
                   a.factor_column_start,
                   has_u ? a.u_column_start : nullptr,
                   varying ? 1 : block_size};
  if (varying) {
    layout.block_first = a.block_first;
    layout.vbsr_value_start = a.vbsr_value_start;
    layout.vbsr_row_offset = a.vbsr_row_offset;
  }
  return {layout, reinterpret_cast<T*>(a.l_values), has_u ? reinterpret_cast<T*>(a.u_values) : nullptr, a.pivots,
          a.column_pivots};
}

}  // namespace ozr::solver
