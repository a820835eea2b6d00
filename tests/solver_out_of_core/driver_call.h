// The exported out-of-core drivers, called with the arrays of an analysis.
#pragma once

#include "core/solver/kernels/factor.h"
#include "core/solver/store/panel_store.h"
#include "core/solver/threaded/out_of_core.h"

namespace ozr::test {

namespace threaded = solver::threaded;

// Calls the out-of-core factorization and solve drivers directly, with the arrays of an analysis
// already made. The constructor gets panel buffers and opens the factor file; factor has to run
// before solve, which works from its results. with_drivers picks the argument types that fit the
// method, describe fills what both drivers share, and the file, the control and the pivots live
// here between the two calls. The SolverData is borrowed and has to outlive the object.
template <class I, class T>
class DriverCall {
  solver::SolverData<I>& data_;

 public:
  explicit DriverCall(solver::SolverData<I>& data, int64_t buffer_bytes = 0) : data_(data) {
    // The limit is in place before take is given the data, and it stays in the caller's settings
    // afterwards.
    data.settings.memory_bytes = buffer_bytes;
    EXPECT_TRUE(buffers_.take(data, data.l_size()));
    EXPECT_EQ((solver::PanelStore<I, T>(file, method_, data.layout()).open(data)), 0);
    control.buffer_size = buffers_.size;
    control.store = &file;
    control.data = &data;
  }

  // change(arguments) may still alter them. Both give the error.
  template <class Change>
  int factor(Change change) {
    // The arguments are filled afresh for each call, so x may be set or resized in between. change
    // comes last and thereby overrides what is set here.
    with_drivers([&]<class Arguments>(Arguments a, auto) {
      describe(a);
      a.values = data_.factor->values.template as<T>();
      a.thread_index_map = index_maps_.data();
      a.thread_work_size = &work_size_;
      a.thread_work = work_.data();
      a.state = state_.data();
      a.total_work = &data_.total_work;
      a.update_list_start = data_.update_list_start.data();
      a.update_source = data_.update_source.data();
      a.update_row_count = data_.update_row_count.data();
      a.map_column_start = data_.map_column_start.data();
      a.map_factor_pos = data_.map_factor_pos.data();
      a.map_input_pos = data_.map_input_pos.data();
      a.new_to_old = data_.new_to_old.data();
      a.msglvl = &off;
      a.error = &error_;
      a.type = &type_;
      a.factor_diagonal = pivots.data();
      a.export_diagonal = &on;
      // The body is compiled for several argument types, and the fields tested for here and below
      // exist only in some of them.
      if constexpr (requires { a.u_buffer; }) {
        a.u_map_column_start = data_.u_map_column_start.data();
        a.u_map_factor_pos = data_.u_map_factor_pos.data();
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
      change(a);
      threaded::factor_out_of_core(a);
    });
    return error_;
  }
  int factor() {
    return factor([](auto&) {});
  }
  int solve() {
    with_drivers([&]<class Arguments>(auto, Arguments a) {
      describe(a);
      a.work_rows = &tallest_;
      a.stage = &stage;
      threaded::solve_out_of_core(a);
    });
    // The solve reports through the control, the factorization through error_.
    return control.error;
  }

  solver::RecordFactor file;
  threaded::OocControl<I, T> control;
  std::vector<T> x;  // in the order of the factor
  I nrhs = 1, op = 0, replaced = 0, positive = 0, negative = 0, threads = 3;
  int64_t stage = 0;
  std::vector<T> pivots = std::vector<T>(data_.order);

 private:
  // body(empty arguments of the factorization, those of the solve)
  template <class Body>
  void with_drivers(Body body) {
    using namespace threaded;
    // The first match below counts. A method with U takes the plain LU drivers if this setting is
    // on and the CompleteLu ones if it is off.
    const bool rows_only = data_.settings.diagonal_pivots;
    if (method_.kind == solver::Kind::cholesky) return body(FactorOocLl<I, T>{}, SolveOocLl<I, T>{});
    if (method_.has_u() && rows_only) return body(FactorOocLu<I, T>{}, SolveOocLu<I, T>{});
    if (method_.has_u()) return body(FactorOocCompleteLu<I, T>{}, SolveOocCompleteLu<I, T>{});
    // A plain if would instantiate the Hermitian drivers for real types as well.
    if constexpr (is_complex<T>)
      if (method_.hermitian) return body(FactorOocHermitianLdl<I, T>{}, SolveOocHermitianLdl<I, T>{});
    body(FactorOocLdl<I, T>{}, SolveOocLdl<I, T>{});
  }

  template <class Arguments>
  void describe(Arguments& a) {
    a.n = &data_.block_count;
    a.supernode_count = &data_.supernode_count;
    a.supernode_first = data_.supernode_first.data();
    a.supernode_index_start = data_.supernode_index_start.data();
    a.supernode_index = data_.supernode_index.data();
    a.factor_column_start = data_.factor_column_start.data();
    // The names differ: the drivers' column_pivots is row_pivots_ here, and their column_fct_info
    // is column_pivots_. Both drivers get the same arrays, so the solve sees the interchanges of
    // the factorization.
    a.column_pivots = row_pivots_.data();
    a.l_buffer = buffers_.l.data();
    a.thread_count = &threads;
    a.control = &control;
    a.nrhs = &nrhs;
    a.op = &op;
    a.x = x.data();
    if constexpr (requires { a.u_buffer; }) {
      a.u_buffer = buffers_.u.data();
      a.u_column_start = data_.u_column_start.data();
    }
    if constexpr (requires { a.column_fct_info; }) a.column_fct_info = column_pivots_.data();
    if constexpr (requires { a.diagonal_pivots; })
      a.diagonal_pivots = method_.kind == solver::Kind::diagonal ? &on : &off;
  }

  static constexpr I off = 0, on = 1;
  // Members are initialized in the order of their declaration. data_ is the first, so this and the
  // other initializers can already read it.
  const solver::Method method_ = data_.method();
  const I type_ = data_.settings.type, tallest_ = data_.tallest, work_size_ = 1;  // the drivers take their own
  const real_t<T> tolerance_ = data_.factor->tolerance;
  // Starts nonzero, so that a first factorization that reports nothing is not taken for a success.
  I error_ = 99;
  solver::PanelBuffers<I, T> buffers_;
  std::vector<int64_t> index_maps_ = std::vector<int64_t>(8 * data_.order);
  std::vector<int64_t> state_ = std::vector<int64_t>(data_.supernode_count);
  std::vector<T> work_ = std::vector<T>(8);
  std::vector<I> row_pivots_ = std::vector<I>(data_.order), column_pivots_ = std::vector<I>(data_.order);
};

}  // namespace ozr::test
