// The arguments of the drivers that keep the values of a factor in a file, filled from the record.
#pragma once

#include <limits>

#include "core/solver/engines/engine.h"
#include "core/solver/kernels/factor.h"
#include "core/solver/threaded/out_of_core.h"
#include "core/solver/threaded/supernodes.h"

namespace ozr::solver {

// The drivers take everything by address: this holds their words and buffers for one call.
template <class I, class T>
class OutOfCoreCall {
 public:
  // The control points at this object's own tables, and the argument records point at its other
  // members. It must therefore stay at its address, uncopied, until the driver returns, and the
  // store and the data must outlive it.
  OutOfCoreCall(SolverData<I>& data, PanelStore<I, T>& store) : data_(data) {
    control.panel_limit = largest_panel(data.layout());
    control.row_limit = control.forward_rows = data.tallest;
    control.store = &store;
    control.tables = &tables;
    control.data = &data;
    control.mode = data.nthreads > 1 ? threaded::by_branches : threaded::serial;
  }

  // These two give false without memory.
  bool prepare_factor() {
    // The drivers read the work size as an I, so a size beyond that type counts as lack of memory
    // instead of being cut short. A serial run asks for no buffer and gets the least one of two
    // panels; a run by branches asks for room for all of L.
    const int64_t work_size = factor_work_size<T>(method_, data_.widest, data_.tallest);
    const bool serial = control.mode == threaded::serial;
    if (work_size > std::numeric_limits<I>::max() || !take_buffers(serial ? 0 : data_.l_size())) return false;
    work_size_ = work_size;
    // The plan depends on the buffer size, so it has to follow take_buffers(). The depth and
    // levels are copied from the tables only after it.
    if (!serial && !plan_branches(data_, control.buffer_size, tables)) return false;
    control.tree_depth = tables.depth;
    control.level_count = tables.levels;
    // One block for all threads: work_size entries and one index map of the full order for each.
    return work_.take(data_, threads_ * work_size) && index_maps_.take(data_, threads_ * data_.order) &&
           state_.take(data_, data_.supernode_count);
  }
  bool prepare_solve() {
    // Windows that stay in the cache between their reading and their use.
    constexpr int64_t two_windows = (8 << 20) / sizeof(T);
    // For double, two windows are 1,048,576 entries. A small factor asks for less: with 100,000
    // values in L, 200,000.
    return take_buffers(std::min(two_windows, 2 * data_.l_size())) && work_.take(data_, data_.tallest * nrhs);
  }

  template <class Arguments>
  Arguments factor_arguments() {
    // Valid only after prepare_factor() has succeeded, since the addresses of the arrays are taken
    // here. The `requires` tests fill just the fields that a driver's record has, so one function
    // serves all the drivers.
    const SolverData<I>& d = data_;
    Arguments a = common<Arguments>();
    a.values = d.factor->values.template as<T>();
    a.thread_index_map = index_maps_.data();
    a.thread_work_size = &work_size_;
    a.thread_work = work_.data();
    a.state = state_.data();
    give_updates_and_map(d, a);
    a.node_ranges = tables.node_ranges.data();
    a.msglvl = &d.message_level;
    a.error = &error;
    a.type = &type_;
    a.factor_diagonal = pivots;
    a.export_diagonal = pivots ? &on : &off;
    if constexpr (requires { a.u_buffer; }) {
      a.u_map_column_start = d.u_map_column_start.data();
      a.u_map_factor_pos = d.u_map_factor_pos.data();
    }
    if constexpr (requires { a.fct_tolerance; }) {
      a.fct_tolerance = &tolerance_;
      a.replaced_pivots = &replaced;
      a.scaling_on = &off;
    }
    if constexpr (requires { a.positive_pivots; }) {
      a.positive_pivots = &positive;
      a.negative_pivots = &negative;
    }
    return a;
  }

  template <class Arguments>
  Arguments solve_arguments() {
    // Needs prepare_solve() first, which gives work_ its size of work_rows_ times nrhs.
    Arguments a = common<Arguments>();
    a.work = work_.data();
    a.work_rows = &work_rows_;
    a.stage = &stage;
    return a;
  }

  threaded::OocControl<I, T> control;
  BranchTables<I> tables;
  // The caller sets these down to `stage` before the arguments are made; the error and the counts
  // below are for the driver to write.
  T* pivots = nullptr;
  T* x = nullptr;
  I nrhs = 0, op = 0;
  int64_t stage = 0;
  I error = 0, replaced = 0, positive = 0, negative = 0;

 private:
  // Within the user's limit, but for two panels at least.
  bool take_buffers(int64_t wanted) {
    // The limit in bytes becomes entries for each buffer, and LU has two. With 64 MiB and double,
    // LU may take 4,194,304 entries for each. If the largest panel has 3,000,000, both get
    // 6,000,000 all the same, because the minimum of two panels outranks the limit.
    const int64_t allowed = data_.settings.memory_bytes / sizeof(T) / (method_.has_u() ? 2 : 1);
    control.buffer_size = std::max(std::min(wanted, allowed), 2 * control.panel_limit);
    return l_buffer_.take(data_, control.buffer_size) &&
           (!method_.has_u() || u_buffer_.take(data_, control.buffer_size));
  }

  template <class Arguments>
  Arguments common() {
    Arguments a;
    a.n = &data_.block_count;
    a.supernode_count = &data_.supernode_count;
    give_supernodes(data_, a);
    a.column_pivots = data_.factor->column_pivots.data();
    a.l_buffer = l_buffer_.data();
    a.thread_count = &threads_;
    a.control = &control;
    a.nrhs = &nrhs;
    a.op = &op;
    a.x = x;
    if constexpr (requires { a.u_buffer; }) a.u_buffer = u_buffer_.data();
    if constexpr (requires { a.column_fct_info; }) a.column_fct_info = data_.factor->column_fct_info.data();
    if constexpr (requires { a.diagonal_pivots; }) a.diagonal_pivots = method_.kind == Kind::diagonal ? &on : &off;
    return a;
  }

  // Flags go to the drivers by address too, so they need storage that outlasts the function
  // filling the record.
  static constexpr I off = 0, on = 1;
  SolverData<I>& data_;
  // Members are initialized in the order of declaration: data_ must stay above these, which read
  // it.
  const Method method_ = data_.method();
  const I threads_ = threads_worth(data_), type_ = data_.settings.type, work_rows_ = data_.tallest;
  const real_t<T> tolerance_ = data_.factor->tolerance;
  I work_size_ = 0;
  Array<T> l_buffer_, u_buffer_, work_;
  Array<int64_t> index_maps_, state_;
};

// body(record of the factorization's arguments, record of the solve's), both empty, for the drivers of these settings.
template <class I, class T, class Body>
void with_out_of_core_drivers(const SolverData<I>& data, Body&& body) {
  using namespace threaded;
  // The order of the tests matters: LU with diagonal pivots must be caught before LU in general,
  // and whatever is left goes to plain LDL. The body is compiled for every pair that T allows, so
  // it has to accept them all, though only one runs.
  const Method method = data.method();
  if (method.kind == Kind::cholesky) return body(FactorOocLl<I, T>{}, SolveOocLl<I, T>{});
  if (method.has_u() && data.settings.diagonal_pivots) return body(FactorOocLu<I, T>{}, SolveOocLu<I, T>{});
  if (method.has_u()) return body(FactorOocCompleteLu<I, T>{}, SolveOocCompleteLu<I, T>{});
  if constexpr (is_complex<T>)
    if (method.hermitian) return body(FactorOocHermitianLdl<I, T>{}, SolveOocHermitianLdl<I, T>{});
  body(FactorOocLdl<I, T>{}, SolveOocLdl<I, T>{});
}

}  // namespace ozr::solver
