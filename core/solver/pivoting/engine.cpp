// The engine that finds good pivots for any matrix that has them.
#include "core/solver/engines/table.h"
#include "core/solver/pivoting/factors.h"
#include "core/solver/record/fields.h"

namespace ozr::solver {
namespace {

template <class I, class T>
class Pivoting : public Engine<I, T> {
 public:
  using Engine<I, T>::Engine;

  int factor(const Exports<I, T>& exports) override {
    if (!planned_ && !(planned_ = pivoting::make_plan(data_, plan_))) return OZR_SOLVER_NO_MEMORY;
    T* schur = exports.schur;
    if (exports.schur_ia && !(schur = take_sparse_schur(exports))) return OZR_SOLVER_NO_MEMORY;
    return pivoting::factor<I, T>(plan_,
                                  {.matrix = data_,
                                   .values = data_.factor->values.template as<T>(),
                                   .threads = threads_for_work(plan_.work),
                                   .schur = schur,
                                   .factor_schur = data_.settings.schur == OZR_SOLVER_SCHUR_FACTORED},
                                  factors_, data_.factor->counts);
  }

  int solve(const SolveCall<T>& call) override {
    constexpr double work_of_a_value = 10;  // it comes from memory
    const int64_t threads = threads_for_work(plan_.factor_values * work_of_a_value * call.nrhs);
    return pivoting::solve(plan_, factors_, call, threads) ? OZR_SOLVER_SUCCESS : OZR_SOLVER_NO_MEMORY;
  }

 private:
  using Engine<I, T>::data_;

  // A thread has to be given some tens of microseconds of work to be of use.
  int64_t threads_for_work(double work) const {
    constexpr double work_a_thread = 200'000;
    if (!ozr_serv_get_dynamic()) return data_.nthreads;
    return std::clamp<int64_t>(work / work_a_thread, 1, data_.nthreads);
  }

  // It is dense, and so its values lie as those of the dense form do. Null without memory.
  T* take_sparse_schur(const Exports<I, T>& exports) {
    const int64_t size = data_.marked, entries = schur_entries(true, size, size);
    if (entries > std::numeric_limits<I>::max() || !exports.schur_ia->at_least(data_, size + 1) ||
        !exports.schur_ja->at_least(data_, entries) || !exports.schur_values->at_least(data_, entries))
      return nullptr;
    for (int64_t i = 0; i <= size; ++i) (*exports.schur_ia)[i] = schur_entries(true, size, i);
    for (int64_t p = 0; p < entries; ++p) (*exports.schur_ja)[p] = p % size;
    return exports.schur_values->data();
  }

  pivoting::Plan<I> plan_;
  pivoting::Factors<I, T> factors_;
  bool planned_ = false;
};

}  // namespace

template <class I, class T>
EnginePointer<I, T> make_pivoting_engine(SolverData<I>& data) {
  return EnginePointer<I, T>(new Pivoting<I, T>(data));
}

#define INSTANTIATE(I, T) template OZR_API EnginePointer<I, T> make_pivoting_engine(SolverData<I>&);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
