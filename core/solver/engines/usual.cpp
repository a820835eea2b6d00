// The last resort for indefinite types, where pivots can't be good: because of a given order, 1 x 1 pivots or no
// matching, or because the values have changed since the analysis. It gives B to a solver of its own with the usual
// settings, whose analysis finds pairs for small pivots.
#include "core/service/service.h"
#include "core/solver/call.h"
#include "core/solver/engines/table.h"

namespace ozr::solver {
namespace {

template <class I, class T>
class Usual : public Engine<I, T> {
 public:
  using Engine<I, T>::Engine;

  // The analysis serves later values too. Whoever finds its pivots poor makes a new engine.
  int factor(const Exports<I, T>&) override {
    Call<I> call = this->call();
    call.values = data_.factor->values.template as<T>();
    call.factors = true;
    int error = solver_ ? OZR_SOLVER_SUCCESS : analyse(call);
    if (!error) error = solver_->factor_and_solve(call);
    if (!error) data_.factor->counts = solver_->data.factor->counts;
    return error == OZR_SOLVER_BAD_INPUT ? OZR_SOLVER_POOR_SOLUTION : error;  // values out of range once scaled
  }

  int solve(const SolveCall<T>& solve) override {
    params_[OZR_SOLVER_OPERATOR] = operator_code(solve.op);
    Call<I> call = this->call();
    call.solves = true;
    call.stage = solve.stage;
    call.nrhs = solve.nrhs;
    call.b = const_cast<T*>(solve.b);
    call.x = solve.x;
    const int error = solver_->factor_and_solve(call);
    if (error == OZR_SOLVER_BAD_INPUT) return OZR_SOLVER_POOR_SOLUTION;     // a vector has left its range
    return error == OZR_SOLVER_POOR_SOLUTION ? OZR_SOLVER_SUCCESS : error;  // B's solver measures
  }

 private:
  using Engine<I, T>::data_;

  int analyse(Call<I> call) {
    const Settings& settings = data_.settings;
    if (!(solver_ = make_handle<I, T>())) return OZR_SOLVER_NO_MEMORY;
    params_[OZR_SOLVER_ZERO_BASED] = 1;
    params_[OZR_SOLVER_SINGLE] = std::is_same_v<real_t<T>, float>;
    params_[OZR_SOLVER_REFINEMENT] = -1;  // B's solver refines
    params_[OZR_SOLVER_OUT_OF_CORE] = settings.out_of_core;
    params_[OZR_SOLVER_MEMORY_MIB] = std::max<int64_t>(settings.memory_bytes >> 20, 1);
    // So that results don't depend on the threads of this call.
    solver_->data.given_domains = data_.domains;
    solver_->data.is_last_resort = true;
    call.ia = data_.ia.data();
    call.ja = data_.ja.data();
    call.analyses = true;
    const int error = solver_->analyse(call);
    if (error) solver_ = nullptr;
    return error;
  }

  Call<I> call() {
    Call<I> call;
    call.handle = words_;
    call.type = data_.settings.type;
    call.n = data_.order;
    call.params = params_;
    return call;
  }

  std::unique_ptr<Handle<I>> solver_;
  I params_[OZR_SOLVER_WORDS] = {};
  void* words_[OZR_SOLVER_WORDS] = {};  // for exports that are never asked for
};

}  // namespace

template <class I, class T>
EnginePointer<I, T> make_usual_engine(SolverData<I>& data) {
  return EnginePointer<I, T>(new Usual<I, T>(data));
}

#define INSTANTIATE(I, T) template EnginePointer<I, T> make_usual_engine(SolverData<I>&);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
