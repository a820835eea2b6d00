// The engine for a B that has only its diagonal: it needs no order and no factor.
#include <cmath>

#include "core/solver/engines/table.h"
#include "core/solver/prepare/input.h"
#include "core/solver/threaded/iterative.h"

namespace ozr::solver {
namespace {

// Copies the diagonal of B, checks and counts its pivots, and solves by dividing by them. For
// definite types factor also keeps the square roots, so that a solve in stages can divide once
// going forward and once going back, while a whole solve divides by the pivots themselves. solve
// reads what factor left in the two arrays, so a successful factorization has to come first.
template <class I, class T>
class Diagonal : public Engine<I, T> {
 public:
  using Engine<I, T>::Engine;

  int factor(const Exports<I, T>&) override {
    SolverData<I>& data = this->data_;
    if (!pivots_.at_least(data, data.order)) return OZR_SOLVER_NO_MEMORY;
    std::copy_n(data.factor->values.template as<T>(), data.order, pivots_.data());
    PivotCounts& counts = data.factor->counts = {};
    for (T& pivot : pivots_) {
      // Written as a negation so that a NaN pivot fails too. A definite type leaves here at its
      // first bad pivot, so none of its pivots is ever raised.
      if (is_definite(data.settings.type) && !(std::real(pivot) > 0)) return OZR_SOLVER_NOT_DEFINITE;
      if (pivot == T(0)) {
        pivot = data.factor->tolerance;
        ++counts.replaced;
      }
      // A raised pivot is counted here again by its new value: with tolerance 1e-8 the diagonal 4,
      // 0, -2 gives one replaced, two positive and one negative.
      ++(std::real(pivot) > 0 ? counts.positive : counts.negative);
    }
    if (!is_definite(data.settings.type)) return OZR_SOLVER_SUCCESS;
    if (!roots_.at_least(data, data.order)) return OZR_SOLVER_NO_MEMORY;
    std::ranges::transform(pivots_, roots_.begin(), [](T pivot) { return std::sqrt(std::real(pivot)); });
    return OZR_SOLVER_SUCCESS;
  }

  int solve(const SolveCall<T>& call) override {
    const SolverData<I>& data = this->data_;
    // The roots on both sides already hold all of D. With pivot 4 and b = 8 the forward stage
    // gives 4 and the backward stage 2, which is 8 / 4.
    if (call.stage == Stage::diagonal) {
      std::copy_n(call.b, data.order * call.nrhs, call.x);
      return OZR_SOLVER_SUCCESS;
    }
    const I n = data.order, nrhs = call.nrhs, yes = 1, no = 0, threads = threads_for_pass(data, data.order * call.nrhs);
    I error, positive, not_positive;
    std::conditional_t<is_complex<T>, threaded::ComplexDiagonalArguments<I, T>, threaded::RealDiagonalArguments<I, T>>
        arguments{.n = &n,
                  .nrhs = &nrhs,
                  .diagonal = (call.stage == Stage::all ? pivots_ : roots_).data(),
                  .b = const_cast<T*>(call.b),
                  .x = call.x,
                  .error = &error,
                  .copy_back = &no,
                  .divide = &yes,
                  .threads = &threads};
    if constexpr (is_complex<T>) {
      arguments.conjugated = call.op == Op::conjugate_transposed ? &yes : &no;
    } else {
      arguments.positive = &positive;
      arguments.not_positive = &not_positive;
    }
    threaded::divide(arguments);
    return OZR_SOLVER_SUCCESS;
  }

 private:
  Array<T> pivots_;
  Array<T> roots_;  // both factors of a definite type. No other comes here in stages
};

}  // namespace

template <class I, class T>
EnginePointer<I, T> make_diagonal_engine(SolverData<I>& data) {
  return EnginePointer<I, T>(new Diagonal<I, T>(data));
}

#define INSTANTIATE(I, T) template EnginePointer<I, T> make_diagonal_engine(SolverData<I>&);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
