// The exported out-of-core drivers: their lists of arguments differ, and tell the kind of the factor. They take the
// schedules of the record engines.
#include "core/solver/threaded/out_of_core.h"
#include "solver/factor/by_chunks.h"
#include "solver/solve/sweeps.h"

namespace ozr::solver {
namespace {

// Reads the argument lists of the exported drivers that factor and solve with panels kept in a
// file, and passes them to factor_by_chunks and sweep_from_file. The members an argument type has
// decide the kind of the factor at compile time, and the helpers build views and jobs from the raw
// pointers. Both drivers take the store and the buffer size from a.control, which must point to an
// OocControl of the same index and value types. Factoring reports through a.error, solving through
// control.error.
template <template <class, class> class Arguments, class I, class T>
Method method_among(const Arguments<I, T>& a) {
  Method method{Kind::cholesky, a.hermitian};
  if constexpr (requires { a.diagonal_pivots; })
    method.kind = *a.diagonal_pivots & 1 ? Kind::diagonal : Kind::bunch_kaufman;
  if constexpr (requires { a.u_buffer; }) method.kind = Kind::lu;
  return method;
}

// The view describes structure and pivots only, because the values pass through the store and the
// caller's buffers.
template <template <class, class> class Arguments, class I, class T>
FactorView<I, T> factor_without_values(const Arguments<I, T>& a) {
  FactorView<I, T> factor{
      {*a.supernode_count, a.supernode_first, a.supernode_index_start, a.supernode_index, a.factor_column_start}};
  if constexpr (requires { a.u_column_start; }) factor.u_column_start = a.u_column_start;
  if (method_among(a).kind != Kind::cholesky) factor.pivots = a.column_pivots;
  if constexpr (requires { a.column_fct_info; }) factor.column_pivots = a.column_fct_info;
  return factor;
}

template <template <class, class> class Arguments, class I, class T>
Room<T> room_among(const Arguments<I, T>& a) {
  if constexpr (requires { a.u_buffer; }) return {a.l_buffer, a.u_buffer};
  else return {a.l_buffer};
}

// Any unknown code means the transpose for LU, and the matrix itself otherwise.
template <class T>
Op op_among(Method method, int64_t code) {
  // A real matrix without U is symmetric, so transposing changes nothing and the code is ignored.
  if (!method.has_u() && !is_complex<T>) return Op::plain;
  if (code >= 0 && code <= 2) return op_of(code);
  return method.has_u() ? Op::transposed : Op::plain;
}

template <template <class, class> class Arguments, class I, class T>
FactorJob<I, T> job_among(const Arguments<I, T>& a, const threaded::OocControl<I, T>& control) {
  const Method method = method_among(a);
  FactorJob<I, T> job{
      .factor = factor_without_values(a),
      .input = {.method = method,
                .map = {*a.n, a.map_column_start, a.map_factor_pos, a.map_input_pos},
                .values = a.values,
                .col_index = a.col_index,
                .new_to_old = a.new_to_old},
      .updates = {a.update_list_start, a.update_source, a.update_row_count},
      .ready = reinterpret_cast<I*>(a.state),
      .threads = *a.thread_count,
      .work = {a.thread_index_map, a.thread_work},
      .work_size = *a.thread_work_size,
      .total_work = *a.total_work + 1,  // the last unit is the end: until then less than 100 % is reported
      .prints = *a.msglvl != 0,
      .op = op_among<T>(method, *a.op)};
  // x is handed over only when the forward sweep is fused into the factorization. solve puts the
  // same question to fuses_forward, so both calls need the same answer for their nrhs.
  if (control.fuses_forward(*a.nrhs)) job.x = a.x;
  if (*a.export_diagonal == 1) {
    // A factor with U exports no input diagonal, only its own.
    job.input_diagonal = method.has_u() ? nullptr : a.input_diagonal;
    job.factor_diagonal = a.factor_diagonal;
  }
  if constexpr (requires { a.u_buffer; }) {
    job.input.map.u_map_column_start = a.u_map_column_start;
    job.input.map.u_map_factor_pos = a.u_map_factor_pos;
  }
  if constexpr (requires { a.fct_tolerance; }) {
    job.pivoting.tolerance = *a.fct_tolerance;
    job.input.scale_factors = *a.scaling_on >= 1 ? a.scale_factors : nullptr;
    job.input.map_input_row = a.map_input_row;
  } else {
    // These argument lists carry no tolerance, so it comes from control.data, or keeps its default
    // when that is null.
    if (control.data) job.pivoting.tolerance = control.data->factor->tolerance;
    job.pivoting.rows_only = true;
  }
  // The caller's array may still hold marks of an earlier factorization, so the entry of each
  // supernode is cleared before the job is used.
  std::fill_n(job.ready, *a.supernode_count, 0);
  return job;
}

// Whatever is neither reading nor writing becomes no_room, even FileFault::none, so callers test
// for none first.
int64_t code_of(FileFault fault) {
  return fault == FileFault::reading   ? threaded::read_failed
         : fault == FileFault::writing ? threaded::write_failed
                                       : threaded::no_room;
}

template <template <class, class> class Arguments, class I, class T>
void factor(const Arguments<I, T>& a) {
  auto& control = *static_cast<threaded::OocControl<I, T>*>(a.control);
  const bool serial = control.mode == threaded::serial;
  PivotCounts counts;
  *a.error = 0;
  // Other modes do no work here: a.error stays 0 and the counts go out as they were constructed.
  if (serial || control.mode == threaded::by_branches || control.mode == threaded::by_branches_too) {
    const FactorJob<I, T> job = job_among(a, control);
    Factorization<I, T> shared(job);
    shared.report(threaded::stopped_at_either_end);
    const PanelStore<I, T> store(*control.store, job.input.method, job.factor);
    // The Schur part begins behind the last supernode, so it is empty and the whole matrix is
    // factored.
    const SchurOption<I, T> no_schur{*a.supernode_count, false, {job.input.method, 0, nullptr}};
    const I* const order = control.data ? control.data->supernode_order.data() : nullptr;
    const FileFault fault =
        factor_by_chunks(shared, order, no_schur, store, room_among(a), control.buffer_size, serial ? 1 : job.threads);
    *a.error = shared.finish(counts, serial ? 0 : threaded::stopped_at_either_end);
    // This follows finish, so a file fault replaces the code that finish gave. a.error tells
    // reading, writing and lack of room apart, while control.error gets one general code.
    if (fault != FileFault::none) {
      control.error = OZR_SOLVER_FILE_ERROR;
      *a.error = code_of(fault);
    }
  }
  if (control.data) control.data->factor->counts = counts;
  if constexpr (requires { a.replaced_pivots; }) *a.replaced_pivots = counts.replaced;
  if constexpr (requires { a.positive_pivots; }) {
    *a.positive_pivots = counts.positive;
    *a.negative_pivots = counts.negative;
  }
}

template <template <class, class> class Arguments, class I, class T>
void solve(const Arguments<I, T>& a) {
  const int64_t count = *a.supernode_count;
  // With nothing to solve or a stage out of range, x and control.error stay as they are.
  if (count < 1 || *a.nrhs < 1 || *a.stage < 0 || *a.stage > static_cast<int>(Stage::backward)) return;
  auto& control = *static_cast<threaded::OocControl<I, T>*>(a.control);
  const Steps steps = steps_of(static_cast<Stage>(*a.stage));
  const SolveJob<I, T> job{
      factor_without_values(a), method_among(a), op_among<T>(method_among(a), *a.op), steps, *a.work_rows,
      {a.x, *a.nrhs, *a.n}};
  const PanelStore<I, T> store(*control.store, job.method, job.factor);
  const int error =
      sweep_from_file(job, reach_of(steps, {0, count}, 0, count),
                      {store, room_among(a), control.buffer_size, control.fuses_forward(*a.nrhs)}, *a.thread_count);
  // Success does not clear an error that control already holds.
  if (error) control.error = error;
}

}  // namespace

using namespace threaded;
#define EXPORT(b, I, R) OZR_FOR_OOC_DRIVERS(OZR_EXPORT_DRIVER, solver::factor, solver::solve, b, I, R)
OZR_FOR_SOLVER(EXPORT)

}  // namespace ozr::solver
