// Right sides into the order of the factor, and solutions back. A partial solve moves only the marked rows.
#pragma once

#include "common/hot_team.h"
#include "core/solver/prepare/input.h"
#include "solver/record/call.h"

namespace ozr::solver::record {

// move(start of the column, row) for these rows of all right sides. Threads share the columns, or the rows of a single
// one.
template <class I, class Move>
void for_each_entry(const SolverData<I>& data, Range rows, Move move) {
  const int64_t nrhs = data.record.nrhs;
  if (rows.empty()) return;
  run_hot_team(threads_for_pass(data, rows.count * nrhs), [&](Team team) {
    const Range columns = nrhs == 1 ? Range{0, 1} : block_split(nrhs, team.size, team.rank);
    const Range own = nrhs == 1 ? block_split(rows.count, team.size, team.rank) : Range{0, rows.count};
    const int64_t first = rows.first + own.first, end = rows.first + own.end();
    const Move move_one = move;  // stays in registers, which what a team shares can't
    for (int64_t j = columns.first; j < columns.end(); ++j)
      for (int64_t i = first, start = j * data.order; i < end; ++i) move_one(start, i);
  });
}

// All rows, or only the marked ones in a partial solve of this mode or of both.
template <class I>
Range moved_rows(const SolverData<I>& data, int mode) {
  const bool partial = data.record.partial == mode || data.record.partial == OZR_SOLVER_MARKED_B_AND_X;
  return partial ? Range{data.order - data.marked, data.marked} : Range{0, data.order};
}

template <class I, class T>
int gather(SolverData<I>& data) {
  if (data.process_rank != 0) return OZR_SOLVER_SUCCESS;
  const T* const b = static_cast<const T*>(data.record.rhs);
  T* const x = working_copy<T>(data).x;
  const I* const perm = data.record.perm.data();
  const Range rows = moved_rows(data, OZR_SOLVER_MARKED_B);
  for_each_entry(data, rows, [=](int64_t column, int64_t i) { x[column + i] = b[column + perm[i]]; });
  for_each_entry(data, {0, rows.first}, [=](int64_t column, int64_t i) { x[column + i] = 0; });
  return OZR_SOLVER_SUCCESS;
}

template <class I, class T>
int scatter(SolverData<I>& data) {
  if (data.process_rank != 0) return OZR_SOLVER_SUCCESS;
  T* const to = static_cast<T*>(data.parameters[OZR_SOLVER_IN_PLACE] ? data.record.rhs : data.record.solution);
  const T* const x = working_copy<T>(data).x;
  const I *const perm = data.record.perm.data(), *const inverse = data.record.inverse_perm.data();
  const Range rows = moved_rows(data, OZR_SOLVER_MARKED_X);
  if (rows.first > 0)
    for_each_entry(data, rows, [=](int64_t column, int64_t i) { to[column + perm[i]] = x[column + i]; });
  else for_each_entry(data, rows, [=](int64_t column, int64_t i) { to[column + i] = x[column + inverse[i]]; });
  return OZR_SOLVER_SUCCESS;
}

}  // namespace ozr::solver::record
