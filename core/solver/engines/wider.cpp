// The engine for a system that single precision doesn't solve: another solver has it in double precision, with settings
// and attempts of its own.
#include <limits>

#include "common/road.h"
#include "core/solver/call.h"
#include "core/solver/engines/table.h"
#include "core/solver/record/fields.h"

namespace ozr::solver {
namespace {

template <class I, class T>
class Wider : public Engine<I, T> {
 public:
  using Engine<I, T>::Engine;

  int factor(const Exports<I, T>& exports) override {
    OZR_ROAD("solver.wider");
    const Settings& s = data_.settings;
    params_[OZR_SOLVER_SCHUR] = s.schur;
    params_[OZR_SOLVER_EXPORT] = s.export_diagonals ? OZR_SOLVER_EXPORT_DIAGONALS : 0;
    params_[OZR_SOLVER_OUT_OF_CORE] = s.out_of_core;
    params_[OZR_SOLVER_MEMORY_MIB] = s.memory_bytes >> 20;
    params_[OZR_SOLVER_ZERO_BASED] = 1;
    const int64_t marked = s.schur ? data_.marked : 0;
    Array<Wide> values, schur;
    if (!(solver_ = make_handle<I, Wide>()) || !values.take(data_, data_.ja.size()) ||
        !schur.take(data_, marked * marked))
      return OZR_SOLVER_NO_MEMORY;
    std::copy_n(data_.factor->values.template as<T>(), values.size(), values.data());
    Call<I> call = call_for(0);
    call.analyses = true;
    call.values = values.data();
    call.ia = data_.ia.data();
    call.ja = data_.ja.data();
    call.perm = data_.row_marks.data();
    call.x = schur.data();
    if (const int error = solver_->analyse(call)) return error;
    call.factors = true;
    const int error = solver_->factor_and_solve(call);
    if (error && !(s.schur && error == OZR_SOLVER_POOR_SOLUTION)) return error;
    // Without a Schur complement the rows before it have no good pivots.
    data_.factor->counts = {.replaced = error ? std::max<I>(params_[OZR_SOLVER_REPLACED_PIVOTS], 1) : 0,
                            .positive = params_[OZR_SOLVER_POSITIVE],
                            .negative = params_[OZR_SOLVER_NEGATIVE],
                            .growth = 1};
    if (exports.pivots) give_pivots(exports);
    return !s.schur || give_schur(schur.data(), exports) ? OZR_SOLVER_SUCCESS : OZR_SOLVER_NO_MEMORY;
  }

  // Stages around a Schur complement are the other solver's own.
  int solve(const SolveCall<T>& call) override {
    const int64_t count = data_.order * call.nrhs;
    Array<Wide> b, x;
    if (!b.take(data_, count) || !x.take(data_, count, 0)) return OZR_SOLVER_NO_MEMORY;
    std::transform(call.b, call.b + count, b.begin(), [](T value) { return Wide(value); });
    params_[OZR_SOLVER_OPERATOR] = operator_code(call.op);
    Call<I> inner = call_for(call.nrhs);
    inner.solves = true;
    inner.stage = call.stage;
    inner.is_judged = true;
    inner.b = b.data();
    inner.x = x.data();
    const int error = solver_->factor_and_solve(inner);
    if (error == OZR_SOLVER_BAD_INPUT) {  // b has left the range of T
      std::fill_n(call.x, count, T(std::numeric_limits<real_t<T>>::quiet_NaN()));
      return OZR_SOLVER_POOR_SOLUTION;
    }
    std::transform(x.begin(), x.end(), call.x, [](Wide value) { return T(value); });
    return error;
  }

 private:
  using Engine<I, T>::data_;
  using Wide = std::conditional_t<is_complex<T>, cdouble, double>;

  Call<I> call_for(int64_t nrhs) {
    return {.handle = words_,
            .type = data_.settings.type,
            .n = data_.order,
            .nrhs = nrhs,
            .msglvl = data_.message_level,
            .params = params_};
  }

  // The other solver doesn't say in which row they were. Only their product depends on that, and it doesn't.
  void give_pivots(const Exports<I, T>& exports) const {
    const auto* const pivots = static_cast<const Wide*>(words_[OZR_SOLVER_FIRST_EXPORT + 1]);
    for (int64_t i = 0; i < data_.order; ++i) {
      exports.pivots[i] = T(pivots[i]);
      exports.pivot_rows[i] = exports.pivot_columns[i] = i;
    }
  }

  // From the order of the rows to that of elimination.
  bool give_schur(const Wide* schur, const Exports<I, T>& exports) {
    const int64_t n = data_.order, size = data_.marked;
    Array<I> place;  // among the marked rows, of each in the order of elimination
    if (!data_.take_permutation() || !place.take(data_, size)) return false;
    for (int64_t i = 0, k = 0; i < n; ++i)
      if (data_.row_marks[i]) place[data_.record.inverse_perm[i] - (n - size)] = k++;
    const auto value = [&](int64_t i, int64_t j) { return T(schur[place[i] * size + place[j]]); };
    for (int64_t p = 0; exports.schur && p < size * size; ++p) exports.schur[p] = value(p / size, p % size);
    if (!exports.schur_ia) return true;
    if (!exports.take_sparse_schur_with_pattern(data_)) return false;
    for (int64_t i = 0; i < size; ++i)
      for (int64_t p = (*exports.schur_ia)[i]; p < (*exports.schur_ia)[i + 1]; ++p)
        (*exports.schur_values)[p] = value(i, (*exports.schur_ja)[p]);
    return true;
  }

  std::unique_ptr<Handle<I>> solver_;
  void* words_[OZR_SOLVER_WORDS] = {};
  I params_[OZR_SOLVER_WORDS] = {};
};

}  // namespace

template <class I, class T>
EnginePointer<I, T> make_wider_engine(SolverData<I>& data) {
  return EnginePointer<I, T>(new Wider<I, T>(data));
}

#define INSTANTIATE(I, T) template EnginePointer<I, T> make_wider_engine(SolverData<I>&);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
