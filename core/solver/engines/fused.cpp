// The engines that factor and solve in one region, and can factor again only what changed values reach.
#include "core/solver/threaded/fused.h"

#include "core/service/local_threads.h"
#include "core/solver/engines/table.h"
#include "core/solver/kernels/solve.h"

namespace ozr::solver {
namespace {

// Runs factorizations and solves through drivers that take a phase number and one set of
// arguments. prepare fills that set with addresses of this object's members and of the record, so
// a driver's error comes back in error_. Before a factorization, factor_with decides whether the
// old factor can serve in part: it compares the new values with the saved ones, and looks at the
// pivot counts and the tolerance that the last success left in this object.
template <class I, class T>
class Fused : public Engine<I, T> {
  using Engine<I, T>::data_;
  using Arguments = threaded::FusedArguments<I, T>;

 public:
  // The drivers reach the record through this word, so the record has to stay at its address as
  // long as the engine lives.
  explicit Fused(SolverData<I>& data) : Engine<I, T>(data) { handle_[threaded::record_word] = &data; }

  int factor(const Exports<I, T>&) override { return factor_with(OZR_SOLVER_FACTOR, {}); }

  // Above columns_at_once right sides the joint region is given up: the base class factors first
  // and then calls solve, which sends them to solve_many.
  int factor_and_solve(const Exports<I, T>& exports, const SolveCall<T>& call) override {
    return by_columns(call) ? Engine<I, T>::factor_and_solve(exports, call)
                            : factor_with(OZR_SOLVER_FACTOR_SOLVE, call);
  }

  int solve(const SolveCall<T>& call) override {
    // The number of call.stage is the index here, so these phases have to stand in the same order
    // as the values of Stage.
    constexpr I phases[] = {OZR_SOLVER_SOLVE, OZR_SOLVER_FORWARD, OZR_SOLVER_DIAGONAL, OZR_SOLVER_BACKWARD};
    const Arguments a = prepare(phases[static_cast<int>(call.stage)], call);
    if (by_columns(call)) threaded::solve_many(a);
    else threaded::factor_and_solve(member(call), a);
    return error_;
  }

  std::optional<int> refine(const SolveCall<T>& call, int64_t most_steps, int64_t& steps_taken) override {
    data_.parameters[OZR_SOLVER_REFINEMENT] = most_steps;
    const Arguments a = prepare(OZR_SOLVER_SOLVE, call);
    const LocalThreads alone(serial() ? 1 : 0);  // the products ask for a team of their own
    threaded::refine(serial(), call.nrhs > 1, a);
    steps_taken = data_.parameters[OZR_SOLVER_STEPS_TAKEN];
    return error_;
  }

 private:
  bool serial() const { return data_.settings.engine == OZR_SOLVER_ENGINE_FUSED_SERIAL; }
  bool by_columns(const SolveCall<T>& call) const { return call.stage == Stage::all && call.nrhs > columns_at_once; }
  FusedMember member(const SolveCall<T>& call) const {
    return fused_member<T>(data_.settings.type, data_.parameters, serial(), call.nrhs > 1);
  }

  Arguments prepare(I phase, const SolveCall<T>& call) {
    data_.parameters[OZR_SOLVER_OPERATOR] = operator_code(call.op);
    // Counts from 1, so the third entry of fused.factors gives 3. The search ends only at a match:
    // data_.factor has to be in that list.
    mnum_ = 1;
    while (data_.fused.factors[mnum_ - 1] != data_.factor) ++mnum_;
    data_.fused.most_threads = serial() ? 1 : data_.nthreads;
    data_.fused.nrhs = call.nrhs;
    data_.fused.corrects_by_tree = !by_columns(call);
    phase_ = phase;
    error_ = OZR_SOLVER_SUCCESS;
    return {.mnum = &mnum_,
            .phase = &phase_,
            .params = data_.parameters,
            .ia = data_.ia.data(),
            .ja = data_.ja.data(),
            .values = data_.factor->values.template as<T>(),
            .tolerance = &data_.factor->tolerance,
            .changes = changes_.data(),
            .x = call.x,
            .b = call.b,
            .handle = handle_,
            .statistics = &data_.message_level,
            .error = &error_};
  }

  int factor_with(I phase, const SolveCall<T>& call) {
    Factor<I>& factor = *data_.factor;
    // Raised pivots have the size of the old tolerance, also in the panels that no change reaches.
    if (counts_.replaced > 0 && factor.tolerance != tolerance_) factor.complete = false;
    if (data_.settings.refactor_changes && factor.complete && !find_changes()) return OZR_SOLVER_NO_MEMORY;
    factor.counts = counts_;  // they hold if nothing changed
    threaded::factor_and_solve(member(call), prepare(phase, call));
    // A failure returns before the two members below are set, so they go on describing the last
    // factorization that succeeded.
    if (error_) return error_ > 0 ? int{OZR_SOLVER_NOT_DEFINITE} : static_cast<int>(error_);
    counts_ = factor.counts;
    tolerance_ = factor.tolerance;
    return OZR_SOLVER_SUCCESS;
  }

  bool find_changes() {
    // Room for the case that all rows changed: the count, then two words a row, of which the first
    // is filled here. If rows 2 and 5 differ, changes_[0] is 2, changes_[1] is 2 and changes_[3]
    // is 5.
    if (!changes_.at_least(data_, 1 + 2 * data_.order)) return false;
    const T *values = data_.factor->values.template as<T>(), *saved = saved_values<T>(data_);
    int64_t count = 0;
    for (int64_t i = 0; i < data_.order; ++i)
      if (!std::equal(values + data_.ia[i], values + data_.ia[i + 1], saved + data_.ia[i]))
        changes_[1 + 2 * count++] = i;
    changes_[0] = count;
    return true;
  }

  void* handle_[threaded::fused_handle_words] = {};
  I mnum_ = 1, phase_ = 0, error_ = 0;
  Array<I> changes_;
  PivotCounts counts_;  // these two of the last factorization
  double tolerance_ = 0;
};

}  // namespace

template <class I, class T>
EnginePointer<I, T> make_fused_engine(SolverData<I>& data) {
  if constexpr (std::is_same_v<real_t<T>, double>) return EnginePointer<I, T>(new Fused<I, T>(data));
  else return nullptr;  // the table doesn't offer it
}

template <class I>
int64_t fused_domains(const SolverData<I>& data) {
  return data.settings.engine == OZR_SOLVER_ENGINE_FUSED ? domains_for(data.order) : 1;
}

#define INSTANTIATE(I, T) template EnginePointer<I, T> make_fused_engine<I, T>(SolverData<I>&);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)
#define INSTANTIATE_DOMAINS(b, I) template int64_t fused_domains(const SolverData<I>&);
OZR_FOR_SOLVER_INDICES(INSTANTIATE_DOMAINS)

}  // namespace ozr::solver
