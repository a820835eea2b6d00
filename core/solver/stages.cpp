// The stages of a solve around a Schur complement S = A22 - A21 A11^-1 A12. The marked rows count as the second ones.
// Definite types have no need of this: their factor is never exchanged, and its own stages are as good as it is.
//
//   forward    b1, b2 -> b1, g = b2 - A21 A11^-1 b1
//   diagonal   b1, g  -> b1, x2 = S^-1 g
//   backward   b1, x2 -> x1 = A11^-1 (b1 - A12 x2), x2
//
// So nothing that passes between them depends on the factor: each may take a better one, and solves a system that can
// be refined and judged as any other.
#include <limits>

#include "core/solver/handle.h"
#include "core/solver/iterative/product.h"
#include "core/solver/stage_errors.h"

namespace ozr::solver {
namespace {

// A11 of a factor. Marked rows count as zeros, and are left as such.
template <class I, class T>
class OtherRows : public Engine<I, T> {
 public:
  OtherRows(SolverData<I>& data, Engine<I, T>& all) : Engine<I, T>(data), all_(all) {}

  int factor(const Exports<I, T>&) override { return OZR_SOLVER_NOT_OFFERED; }
  int solve(const SolveCall<T>& call) override {
    Array<T> between;
    if (!between.take(data_, data_.order * call.nrhs)) return OZR_SOLVER_NO_MEMORY;
    if (const int error = all_.solve({call.op, Stage::forward, call.nrhs, call.b, between.data()})) return error;
    clear_marked(call.nrhs, between.data());
    return all_.solve({call.op, Stage::backward, call.nrhs, between.data(), call.x});
  }
  bool multiply(Op op, const T* x, T* y) override {
    if (!all_.multiply(op, x, y)) multiply_by_b(data_, data_.factor->values.template as<T>(), op, x, y);
    clear_marked(1, y);
    return true;
  }

 private:
  using Engine<I, T>::data_;

  void clear_marked(int64_t nrhs, T* x) const {
    for (int64_t j = 0; j < nrhs; ++j)
      for (int64_t i = 0; i < data_.order; ++i)
        if (data_.row_marks[i]) x[i + j * data_.order] = 0;
  }

  Engine<I, T>& all_;
};

}  // namespace

template <class I, class T>
int Solver<I, T>::solve_stage(Attempt& attempt, Solving& solving) {
  const SolveCall<T>& user = solving.inner;
  SolverData<I>& own = attempt.data();
  const int64_t n = own.order;
  // In each row `to` gets what `value` has for it, by its place and whether it is marked.
  const auto fill = [&](T* to, auto value) {
    for (int64_t j = 0; j < user.nrhs; ++j)
      for (int64_t i = 0; i < n; ++i) to[i + j * n] = value(i + j * n, own.row_marks[i] != 0);
  };
  const T *const given = user.b, *const found = user.x;
  if (attempt.rung == Rung::wider) {  // its stages are the same
    const int error = attempt.engine->solve(user);
    if (user.stage != Stage::backward || (error && error != OZR_SOLVER_POOR_SOLUTION)) return error;
    return try_stages(attempt, user);  // what is poor there can be good enough here
  }
  const bool questionable = is_questionable(attempt);
  // What one stage loses, the next can't make good.
  if (is_single && questionable && solving.above != Rung::top) return OZR_SOLVER_POOR_SOLUTION;
  Array<T> of_factor;
  if (user.stage != Stage::backward) {
    if (const int error = attempt.engine->solve(user)) return error;
    fill(user.x, [&](int64_t i, bool marked) { return marked ? found[i] : given[i]; });
    if (!questionable && !hides_b(user, attempt.factor)) return OZR_SOLVER_SUCCESS;
    if (!of_factor.take(own, n * user.nrhs)) return OZR_SOLVER_NO_MEMORY;
    std::copy_n(found, of_factor.size(), of_factor.data());
  }

  Array<T> b, product;
  if (!b.take(own, n * user.nrhs) || !product.take(own, n * user.nrhs)) return OZR_SOLVER_NO_MEMORY;
  const System<I, T> whole = attempt.system(user.op);
  const auto multiply = [&](const T* x) {
    for (int64_t j = 0; j < user.nrhs; ++j) whole.multiply(x + j * n, &product[j * n]);
  };
  OtherRows<I, T> of_others(own, *attempt.engine);
  const System<I, T> others{own, attempt.scales, of_others, user.op, attempt.values()};
  // Refined only where it has to be: else the errors of all stages are those of one factor, and don't add up. An S that
  // was corrected no longer has them, and here it is the user who solves with it.
  const bool exact = attempt.findings.corrected_s && own.settings.schur == OZR_SOLVER_SCHUR_ONLY;
  bool refined = false;
  const auto solve = [&](const System<I, T>& system, RowNorms* norms_of) -> int {
    const SolveCall<T> inner{user.op, Stage::all, user.nrhs, b.data(), user.x};
    if (const int error = system.engine.solve(inner)) return error;
    if (!questionable && !hides_b(inner, attempt.factor)) return OZR_SOLVER_SUCCESS;
    RowNorms& norms = norms_of[user.op != Op::plain];
    const Demand demand{.most_steps = exact ? std::numeric_limits<int64_t>::max() : 0};
    Refined steps;
    const int error = refine(system, norms, user.nrhs, b.data(), user.x, demand, steps);
    const bool poor = error == OZR_SOLVER_POOR_SOLUTION;
    refined = exact || poor;
    return poor ? judge(attempt, system, norms, solving, inner) : error;
  };
  int error;
  switch (user.stage) {
    case Stage::forward:
      fill(b.data(), [&](int64_t i, bool marked) { return marked ? T(0) : given[i]; });
      error = solve(others, attempt.norms_of_others);
      if (error && error != OZR_SOLVER_POOR_SOLUTION) return error;
      if (refined) {  // what is left of b1 counts, too
        multiply_precisely(own, attempt.values(), user.op, user.x, product.data(), user.nrhs);
        for (int64_t i = 0; i < n * user.nrhs; ++i) b[i] = given[i] - product[i];
        const SolveCall<T> rest{user.op, user.stage, user.nrhs, b.data(), of_factor.data()};
        if (const int failed = attempt.engine->solve(rest)) return failed;
      }
      fill(user.x, [&](int64_t i, bool marked) { return marked ? of_factor[i] : given[i]; });
      return error;
    case Stage::diagonal:
      fill(b.data(), [&](int64_t i, bool marked) { return marked ? given[i] : T(0); });
      error = solve(whole, attempt.norms);
      fill(user.x, [&](int64_t i, bool marked) { return marked ? found[i] : given[i]; });
      return error;
    default:
      fill(user.x, [&](int64_t i, bool marked) { return marked ? given[i] : T(0); });
      multiply(user.x);
      fill(b.data(), [&](int64_t i, bool marked) { return marked ? T(0) : given[i] - product[i]; });
      error = solve(others, attempt.norms_of_others);
      fill(user.x, [&](int64_t i, bool marked) { return marked ? given[i] : found[i]; });
      return error || !questionable ? error : try_stages(attempt, user);
  }
}

#define INSTANTIATE(I, T) template int Solver<I, T>::solve_stage(Attempt&, Solving&);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
