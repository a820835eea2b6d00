// The exported out-of-core drivers: their lists of arguments differ, and tell the kind of the factor.
#include "solver/out_of_core/jobs.h"

namespace ozr::solver::out_of_core {
namespace {

template <template <class, class> class Arguments, class I, class T>
void read_common(const Arguments<I, T>& a, Job<I, T>& job) {
  job.method.hermitian = a.hermitian;
  job.factor = {
      {*a.supernode_count, a.supernode_first, a.supernode_index_start, a.supernode_index, a.factor_column_start}};
  job.buffer.l = a.l_buffer;
  job.control = static_cast<threaded::OocControl<I, T>*>(a.control);
  job.threads = *a.thread_count;
  if constexpr (requires { a.diagonal_pivots; })
    job.method.kind = *a.diagonal_pivots & 1 ? Kind::diagonal : Kind::bunch_kaufman;
  if constexpr (requires { a.u_buffer; }) {
    job.method.kind = Kind::lu;
    job.factor.u_column_start = a.u_column_start;
    job.buffer.u = a.u_buffer;
  }
  if (job.method.kind != Kind::cholesky) job.factor.pivots = a.column_pivots;
  if constexpr (requires { a.column_fct_info; }) job.factor.column_pivots = a.column_fct_info;
}

// Any unknown code means the transpose for LU, and the matrix itself otherwise.
template <class T, class I>
Op op_of(Method method, const I* code) {
  if (!method.has_u() && !is_complex<T>) return Op::plain;
  if (*code >= 0 && *code <= 2) return static_cast<Op>(*code);
  return method.has_u() ? Op::transposed : Op::plain;
}

template <template <class, class> class Arguments, class I, class T>
FactorJob<I, T> factor_job(const Arguments<I, T>& a) {
  FactorJob<I, T> job;
  read_common(a, job);
  job.input = {.method = job.method,
               .map = {*a.n, a.map_column_start, a.map_factor_pos, a.map_input_pos},
               .values = a.values,
               .col_index = a.col_index,
               .new_to_old = a.new_to_old};
  job.updates = {a.update_list_start, a.update_source, a.update_row_count};
  job.node_ranges = a.node_ranges;
  job.state = a.state;
  job.index_maps = a.thread_index_map;
  job.work = a.thread_work;
  job.work_size = *a.thread_work_size;
  job.total_work = *a.total_work;
  job.prints = *a.msglvl != 0;
  if (job.control->fuses_forward(*a.nrhs)) {
    job.x = a.x;
    job.op = op_of<T>(job.method, a.op);
  }
  if (*a.export_diagonal == 1) {
    job.input_diagonal = job.method.has_u() ? nullptr : a.input_diagonal;
    job.factor_diagonal = a.factor_diagonal;
    job.squared_diagonal = is_definite(*a.type);
  }
  if constexpr (requires { a.u_buffer; }) {
    job.input.map.u_map_column_start = a.u_map_column_start;
    job.input.map.u_map_factor_pos = a.u_map_factor_pos;
  }
  SolverData<I>* const data = job.control->data;
  if (data) job.pivoting.tolerance = data->factor->tolerance;
  if constexpr (requires { a.fct_tolerance; }) {
    job.pivoting.tolerance = *a.fct_tolerance;
    job.input.scale_factors = *a.scaling_on >= 1 ? a.scale_factors : nullptr;
    job.input.map_input_row = a.map_input_row;
  } else if (job.method.has_u()) {
    job.pivoting.rows_only = true;
  }
  return job;
}

template <class Arguments>
void run_factor(const Arguments& a) {
  const auto job = factor_job(a);
  PivotCounts counts;
  *a.error = factor(job, counts);
  if (auto* const data = job.control->data) data->factor->counts = counts;
  if constexpr (requires { a.replaced_pivots; }) *a.replaced_pivots = counts.replaced;
  if constexpr (requires { a.positive_pivots; }) {
    *a.positive_pivots = counts.positive;
    *a.negative_pivots = counts.negative;
  }
}

template <template <class, class> class Arguments, class I, class T>
void run_solve(const Arguments<I, T>& a) {
  if (*a.supernode_count < 1 || *a.nrhs < 1 || *a.stage < 0 || *a.stage > static_cast<int>(Stage::backward)) return;
  SolveJob<I, T> job;
  read_common(a, job);
  job.op = op_of<T>(job.method, a.op);
  job.stage = static_cast<Stage>(*a.stage);
  job.x = {a.x, *a.nrhs, *a.n};
  job.work = a.work;
  job.work_rows = *a.work_rows;
  solve(job);
}

}  // namespace

using namespace threaded;
#define EXPORT(b, I, R) OZR_FOR_OOC_DRIVERS(OZR_EXPORT_DRIVER, run_factor, run_solve, b, I, R)
OZR_FOR_SOLVER(EXPORT)

}  // namespace ozr::solver::out_of_core
