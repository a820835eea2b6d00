// The engine that keeps the values of a factor in a file. It holds buffers only during its calls.
#include "core/solver/engines/out_of_core.h"

#include "core/solver/engines/table.h"

namespace ozr::solver {
namespace {

// Factors and solves through the threaded drivers, with the values of L and U passing through a
// PanelStore, which stays open from a successful factorization to the solves after it. Both
// directions build an OutOfCoreCall, describe the phase and right sides in it, reserve its buffers
// and let the driver run on the argument records made from it. Right sides are gathered into x in
// the order of elimination, solved there in place and put back in the caller's order at the end. A
// solve therefore needs a factorization that succeeded before it.
template <class I, class T>
class OutOfCore : public Engine<I, T> {
 public:
  using Engine<I, T>::Engine;

  int factor(const Exports<I, T>& exports) override { return factor_in_phase(OZR_SOLVER_FACTOR, exports, {.nrhs = 0}); }
  int solve(const SolveCall<T>& call) override {
    gather(call);
    return solve_in_phase(OZR_SOLVER_SOLVE, call);
  }
  // A single right side takes its forward sweep along, which saves a pass through the file.
  int factor_and_solve(const Exports<I, T>& exports, const SolveCall<T>& call) override {
    // This must come before the factorization, whose driver already sweeps over x.
    gather(call);
    const int error = factor_in_phase(OZR_SOLVER_FACTOR_SOLVE, exports, call);
    // The call of the first phase is gone by now, so its buffers and those of the solve are never
    // held together. Only x carries the half-solved column across.
    return error ? error : solve_in_phase(OZR_SOLVER_FACTOR_SOLVE, call);
  }

 private:
  using Engine<I, T>::data_;
  using Call = OutOfCoreCall<I, T>;

  static void describe(int phase, const SolveCall<T>& solve, Call& call) {
    call.control.phase = phase;
    call.x = solve.x;
    call.nrhs = solve.nrhs;
    call.op = static_cast<I>(solve.op);
    call.stage = static_cast<int64_t>(solve.stage);
  }

  // These arrays belong to the factor rather than to the call, because later solves read them
  // again. Cholesky has no pivots to keep, and the column information is needed only for LU
  // without diagonal pivots.
  bool take_pivots() const {
    const Method method = data_.method();
    return (method.kind == Kind::cholesky || data_.factor->column_pivots.at_least(data_, data_.order)) &&
           (!method.has_u() || data_.settings.diagonal_pivots ||
            data_.factor->column_fct_info.at_least(data_, data_.order));
  }

  int factor_in_phase(int phase, const Exports<I, T>& exports, const SolveCall<T>& solve) {
    Call call(data_, store_);
    describe(phase, solve, call);
    call.pivots = exports.pivots;
    int error = store_.open(data_, data_.method(), data_.layout());
    if (!error) error = take_pivots() && call.prepare_factor() ? run_factor(call) : OZR_SOLVER_NO_MEMORY;
    // A failed factorization leaves no open file behind, whether memory or the driver was the
    // cause.
    if (error) store_.close();
    return error;
  }

  int run_factor(Call& call) const {
    with_out_of_core_drivers<I, T>(data_, [&]<class Arguments>(Arguments, auto) {
      threaded::factor_out_of_core(call.template factor_arguments<Arguments>());
    });
    // An error in the control goes first. The stop code has to be tested before the sign, since
    // what remains is split by sign alone: positive means not definite, and zero or negative is
    // returned as it is.
    if (call.control.error) return call.control.error;
    if (call.error == threaded::stopped_at_either_end) return OZR_SOLVER_STOPPED;
    return call.error > 0 ? int{OZR_SOLVER_NOT_DEFINITE} : static_cast<int>(call.error);
  }

  int solve_in_phase(int phase, const SolveCall<T>& solve) {
    Call call(data_, store_);
    describe(phase, solve, call);
    Array<T> column;
    if (!call.prepare_solve() || !column.take(data_, data_.order)) return OZR_SOLVER_NO_MEMORY;
    with_out_of_core_drivers<I, T>(data_, [&]<class Arguments>(auto, Arguments) {
      threaded::solve_out_of_core(call.template solve_arguments<Arguments>());
    });
    // new_to_old counts from 1. With {3, 1, 2}, column[0] goes to x[2], column[1] to x[0] and
    // column[2] to x[1]. The copy is needed because writing in place would overwrite entries still
    // to be moved.
    for (T* x = solve.x; x < solve.x + solve.nrhs * data_.order; x += data_.order) {
      std::copy_n(x, data_.order, column.data());
      for (int64_t i = 0; i < data_.order; ++i) x[data_.new_to_old[i] - 1] = column[i];
    }
    return call.control.error;
  }

  // The inverse of the loop that ends a solve: with new_to_old {3, 1, 2}, x[0] takes b[2] and x[1]
  // takes b[0]. So b and x must not overlap, or b[0] would be lost before it is read.
  void gather(const SolveCall<T>& call) const {
    for (int64_t first = 0; first < call.nrhs * data_.order; first += data_.order)
      for (int64_t i = 0; i < data_.order; ++i) call.x[first + i] = call.b[first + data_.new_to_old[i] - 1];
  }

  PanelStore<I, T> store_;
};

}  // namespace

template <class I, class T>
EnginePointer<I, T> make_out_of_core_engine(SolverData<I>& data) {
  return EnginePointer<I, T>(new OutOfCore<I, T>(data));
}

#define INSTANTIATE(I, T) template EnginePointer<I, T> make_out_of_core_engine(SolverData<I>&);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
