// The engine that finds good pivots for any matrix that has them.
#include "core/solver/engines/table.h"
#include "core/solver/pivoting/factors.h"
#include "core/solver/record/fields.h"

namespace ozr::solver {
namespace {

// Runs a matrix through plan, factorization and solve, with a Schur complement if one is wanted.
// The first factor() makes the plan, later ones reuse it for new values, and solve() needs both
// the plan and the factors of a successful factor(). The numeric work is in the pivoting
// functions; the class collects their arguments from the solver's data and hands out the pivots on
// request. For data with irreducible blocks, make_pivoting_engine() returns the blockwise engine
// instead.
template <class I, class T>
class Pivoting : public Engine<I, T> {
 public:
  Pivoting(SolverData<I>& data, bool gives_up) : Engine<I, T>(data), gives_up_(gives_up) {}

  int factor(const Exports<I, T>& exports) override {
    // A plan without fronts counts as none. A failed attempt is cleared, so that the next call
    // doesn't take half a plan for a finished one.
    if (plan_.front_count == 0 && !pivoting::make_plan(data_, plan_)) {
      plan_ = {};
      return OZR_SOLVER_NO_MEMORY;
    }
    T* schur = exports.schur;
    if (exports.schur_ia) {  // it is dense, and so its values lie as those of the dense form do
      if (!exports.take_sparse_schur_with_pattern(data_)) return OZR_SOLVER_NO_MEMORY;
      schur = exports.schur_values->data();
    }
    const int error = pivoting::factor<I, T>(plan_,
                                             {.matrix = {data_.order, data_.ia.data(), data_.ja.data()},
                                              .values = data_.factor->values.template as<T>(),
                                              .threads = pivoting::threads_for_work(data_, plan_.work),
                                              .prints = data_.message_level != 0,
                                              .schur = schur,
                                              .factor_schur = data_.settings.schur == OZR_SOLVER_SCHUR_FACTORED,
                                              .gives_up = gives_up_},
                                             factors_, data_.factor->counts);
    if (!error && exports.pivots) give_pivots(exports);
    return error;
  }

  int solve(const SolveCall<T>& call) override {
    return pivoting::solve(plan_, factors_, call, pivoting::threads_for_solve(data_, plan_, call.nrhs))
               ? OZR_SOLVER_SUCCESS
               : OZR_SOLVER_NO_MEMORY;
  }

 private:
  using Engine<I, T>::data_;

  void give_pivots(const Exports<I, T>& exports) const {
    const bool all = data_.settings.schur != OZR_SOLVER_SCHUR_ONLY;
    int64_t next = 0;
    // If only the Schur complement is wanted, the last front is that complement and has no pivots
    // to give, so the loop stops one short.
    for (int64_t f = 0; f < plan_.front_count - !all; ++f) {
      const pivoting::FrontFactor<I, T>& front = factors_.fronts[f];
      for (int64_t k = 0; k < front.pivots; ++k, ++next) {
        // l lies by columns of front.rows values each, so the diagonal is rows + 1 apart: with 5
        // rows, pivot 2 is at 12.
        exports.pivots[next] = front.l[k + k * front.rows];
        exports.pivot_rows[next] = front.row_list[k];
        exports.pivot_columns[next] = front.column_list[k];
      }
    }
  }

  const bool gives_up_;
  pivoting::Plan<I> plan_;
  pivoting::Factors<I, T> factors_;
};

}  // namespace

template <class I, class T>
EnginePointer<I, T> make_pivoting_engine(SolverData<I>& data, bool gives_up) {
  // gives_up has no effect on this way.
  if (data.irreducible.first) return pivoting::make_blockwise_engine<I, T>(data);
  return EnginePointer<I, T>(new Pivoting<I, T>(data, gives_up));
}

#define INSTANTIATE(I, T) template OZR_API EnginePointer<I, T> make_pivoting_engine(SolverData<I>&, bool);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
