// The engines whose drivers take nothing but the record: this fills in the fields of a call and provides their arrays.
#include "core/solver/threaded/record.h"

#include "core/solver/engines/table.h"
#include "core/solver/record/services.h"
#include "core/solver/store/panel_store.h"

namespace ozr::solver {
namespace {

// Serves calls by writing their arguments into the record and parameters of the shared solver
// data, from which the drivers read them. The factor itself, with its file when out of core, stays
// in own_ between calls, and the record is pointed at it anew by both factor() and begin_solve().
// Solving and refining go through begin_solve() first, because the record still holds the fields
// of the call before.
template <class I, class T>
class RecordEngine : public Engine<I, T> {
 public:
  using Engine<I, T>::Engine;

  int factor(const Exports<I, T>& exports) override {
    record_.factor = &own_;
    record_.pivots = exports.pivots;
    if (const int error = take_factor()) return error;
    if (!aim_schur_complement(exports)) return OZR_SOLVER_NO_MEMORY;
    // The drivers take their thread count from the data, so it is lowered for this one call. It
    // has to be restored before the error is looked at, or a failure would leave the lower number
    // behind.
    const I allowed = std::exchange(data_.nthreads, threads_worth(data_));
    const int error = threaded::record::factor<T>(data_);
    data_.nthreads = allowed;
    if (error) own_.file.close();
    return error;
  }

  int solve(const SolveCall<T>& call) override {
    return begin_solve(call) ? solving<I, T>(data_) : int{OZR_SOLVER_NO_MEMORY};
  }

  // Out of core, a single right side goes up on the way, which saves a pass through the file.
  int factor_and_solve(const Exports<I, T>& exports, const SolveCall<T>& call) override {
    // Several right sides, partial solves and factors in memory take the usual way of the base
    // class.
    if (!data_.settings.out_of_core || call.partial || call.nrhs > 1)
      return Engine<I, T>::factor_and_solve(exports, call);
    if (!begin_solve(call)) return OZR_SOLVER_NO_MEMORY;
    // The column must be in place before factor(), which carries it along while the flag is set.
    // The flag is cleared after success and failure alike, so that a later plain factor() carries
    // nothing.
    threaded::record::gather<T>(data_);
    record_.carries_right_side = true;
    int error = factor(exports);
    if (!error) error = threaded::record::solve_one<T>(data_);
    record_.carries_right_side = false;
    return error ? error : threaded::record::scatter<T>(data_);
  }

  std::optional<int> refine(const SolveCall<T>& call, int64_t most_steps, int64_t& steps_taken) override {
    // An empty result says that this engine doesn't refine; lack of memory is a result like any
    // other error.
    if (data_.settings.engine != OZR_SOLVER_ENGINE_RECORD) return std::nullopt;
    if (!begin_solve(call)) return OZR_SOLVER_NO_MEMORY;
    data_.parameters[OZR_SOLVER_REFINEMENT] = most_steps;
    // Set to zero so that only the steps of this call are added: 2 steps so far and 3 now give 5,
    // also when the driver fails.
    data_.parameters[OZR_SOLVER_STEPS_TAKEN] = 0;
    const int error = threaded::record::refine<T>(data_);
    steps_taken += data_.parameters[OZR_SOLVER_STEPS_TAKEN];
    return error;
  }

 private:
  using Engine<I, T>::data_;

  int take_factor() {
    const bool in_core = !data_.settings.out_of_core;
    // Out of core, no room is taken for the values, and a file is opened instead. The store is a
    // temporary; factor() closes the file through own_.
    if (!data_.template take_factor<T>(in_core ? data_.l_size() : 0, in_core ? data_.u_size() : 0))
      return OZR_SOLVER_NO_MEMORY;
    return in_core ? OZR_SOLVER_SUCCESS : PanelStore<I, T>(own_, data_.method(), data_.layout()).open(data_);
  }

  // True also when no Schur complement is asked for, false only without memory. The addresses of
  // the sparse arrays are read after take_sparse_schur(), which may allocate them. The field
  // `solution` is shared with solves, where it means x.
  bool aim_schur_complement(const Exports<I, T>& exports) {
    if (exports.schur) record_.solution = exports.schur;
    if (!exports.schur_ia) return true;
    if (!exports.take_sparse_schur(data_)) return false;
    record_.schur_ia = exports.schur_ia->data();
    record_.schur_ja = exports.schur_ja->data();
    record_.schur_values = exports.schur_values->data();
    return true;
  }

  // Writes all that a solve reads from the record, stage and `partial` included, so that nothing
  // from an earlier call lingers. It is false without memory for the permutation or for a copy of
  // all right sides.
  bool begin_solve(const SolveCall<T>& call) {
    record_.factor = &own_;
    record_.solve_stage = call.stage;
    record_.partial = call.partial;
    record_.nrhs = call.nrhs;
    record_.rhs = const_cast<T*>(call.b);  // the drivers' OZR_SOLVER_IN_PLACE is off
    record_.solution = call.x;
    data_.parameters[OZR_SOLVER_OPERATOR] = operator_code(call.op);
    return data_.take_permutation() && record_.solution_copy.template at_least<T>(data_, data_.order * call.nrhs);
  }

  RecordFields<I>& record_ = data_.record;
  RecordFactor own_;
};

}  // namespace

template <class I, class T>
EnginePointer<I, T> make_record_engine(SolverData<I>& data) {
  return EnginePointer<I, T>(new RecordEngine<I, T>(data));
}

#define INSTANTIATE(I, T) template EnginePointer<I, T> make_record_engine(SolverData<I>&);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
