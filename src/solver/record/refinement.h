// The steps of refinement: products with some rows of a matrix, and passes over all right sides.
#pragma once

#include "common/team.h"
#include "core/solver/prepare/input.h"
#include "ozr/spblas.h"
#include "solver/record/call.h"

namespace ozr::solver::record {

// Consecutive rows of a matrix. Starts and columns count from starts[0].
template <class I, class T>
struct RowBlock {
  Range rows;
  const I* starts = nullptr;
  const I* columns = nullptr;
  const T* values = nullptr;

  Range entries(int64_t local_row) const {
    return {starts[local_row] - starts[0], starts[local_row + 1] - starts[local_row]};
  }
  int64_t column(int64_t entry) const { return columns[entry] - starts[0]; }
};

// y += op(A) x for one triangle of A, in which a diagonal entry comes first in its row.
template <class I, class T>
void add_symmetric_product(bool hermitian, Op op, const RowBlock<I, T>& a, const T* x, T* y) {
  const bool conjugated = op == (hermitian ? Op::transposed : Op::conjugate_transposed);
  const auto read = [&](int64_t entry, bool as_conjugate) {
    return as_conjugate ? conjugate(a.values[entry]) : a.values[entry];
  };
  for (int64_t local = 0; local < a.rows.count; ++local) {
    const int64_t i = a.rows.first + local, end = a.entries(local).end();
    int64_t p = a.entries(local).first;
    T sum = p < end && a.column(p) == i ? read(p++, conjugated && !hermitian) * x[i] : T(0);
    for (; p < end; ++p) {
      y[a.column(p)] += read(p, conjugated != hermitian) * x[i];
      sum += read(p, conjugated) * x[a.column(p)];
    }
    y[i] += sum;
  }
}

// y += A^T x, or A^H x.
template <class I, class T>
void add_transposed_product(Op op, const RowBlock<I, T>& a, const T* x, T* y) {
  for (int64_t local = 0; local < a.rows.count; ++local)
    for (int64_t p = a.entries(local).first, end = a.entries(local).end(); p < end; ++p)
      y[a.column(p)] += (op == Op::transposed ? a.values[p] : conjugate(a.values[p])) * x[a.rows.first + local];
}

// y := what these rows add to op(B) x, for the columns of x, which threads share. y is laid out as x.
template <class I, class T>
void multiply_rows(const SolverData<I>& data, const RowBlock<I, T>& a, const Columns<T>& x, T* y) {
  const Method method = data.method();
  const Op op = operator_of(data);
  const I rows = a.rows.count, order = x.ld;
  const T one(1), zero(0);
  run_team(std::min<int64_t>(data.nthreads, x.count), [&](Team team) {
    const Range own = block_split(x.count, team.size, team.rank);
    for (int64_t start = own.first * x.ld; start < own.end() * x.ld; start += x.ld) {
      std::fill_n(y + start, x.ld, zero);
      if (!method.has_u()) add_symmetric_product(method.hermitian, op, a, x.x + start, y + start);
      else if (op != Op::plain) add_transposed_product(op, a, x.x + start, y + start);
      else
        entry::csrmv("N", &rows, &order, &one, a.starts[0] ? "GUNF" : "GUNC", a.values, a.columns, a.starts,
                     a.starts + 1, x.x + start, &zero, y + start + a.rows.first);
    }
  });
}

// visit(position) for all values of all right sides.
template <class I, class Visit>
void for_each_value(const SolverData<I>& data, Visit visit) {
  const int64_t count = data.order * data.record.nrhs;
  run_team(threads_for_pass(data, count), [&](Team team) {
    const Range own = block_split(count, team.size, team.rank);
    for (int64_t i = own.first; i < own.end(); ++i) visit(i);
  });
}

// Takes as many steps as the parameters ask, with no test of convergence. multiply(x, y) forms y := op(B) x, and
// solve() solves for the record's `rhs` into its `solution`; both give an ozr_solver_error. Only process 0 has b and x.
template <class T, class I, class Multiply, class Solve>
int refine_by(SolverData<I>& data, Multiply multiply, Solve solve) {
  constexpr int input_distribution = 39;  // residuals are whole on process 0, however the caller's vectors lie
  RecordFields<I>& record = data.record;
  Array<T> residual, correction;
  if (!residual.take(data, data.order * record.nrhs) || !correction.take(data, data.order * record.nrhs))
    return OZR_SOLVER_NO_MEMORY;
  T* const b = static_cast<T*>(std::exchange(record.rhs, residual.data()));
  T* const x = static_cast<T*>(std::exchange(record.solution, correction.data()));
  const Columns<T> copy = working_copy<T>(data);
  const auto on_first_process = [&](auto visit) {
    if (data.process_rank == 0) for_each_value(data, visit);
  };

  data.parameters[input_distribution] = 0;
  on_first_process([&](int64_t i) { copy.x[i] = x[i]; });
  int error = 0;
  I steps = 0;
  for (; steps < data.parameters[OZR_SOLVER_REFINEMENT]; ++steps) {
    if ((error = multiply(copy, residual.data()))) break;
    on_first_process([&](int64_t i) { residual[i] -= b[i]; });
    if ((error = solve())) break;
    on_first_process([&](int64_t i) { copy.x[i] = x[i] -= correction[i]; });
  }
  data.parameters[OZR_SOLVER_STEPS_TAKEN] = steps;
  record.rhs = b;
  record.solution = x;
  return error;
}

}  // namespace ozr::solver::record
