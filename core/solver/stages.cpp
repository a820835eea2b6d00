// The stages of a solve around a Schur complement S = A22 - A21 A11^-1 A12. The marked rows count as the second ones.
// Definite types have no need of this: their factor is never exchanged, and its own stages are as good as it is.
//
//   forward    b1, b2 -> b1, g = b2 - A21 A11^-1 b1
//   diagonal   b1, g  -> b1, x2 = S^-1 g
//   backward   b1, x2 -> x1 = A11^-1 (b1 - A12 x2), x2
//
// So nothing that passes between them depends on the factor: each may take a better one, and solves a system that can
// be refined and judged as any other.
#include <random>

#include "core/solver/handle.h"
#include "core/solver/iterative/product.h"
#include "core/solver/prepare/sizes.h"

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
    return error || user.stage != Stage::backward ? error : try_rounding(attempt, user);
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
  // Refined only where it has to be: else the errors of all stages are those of one factor, and don't add up.
  bool refined = false;
  const auto solve = [&](const System<I, T>& system, RowNorms* norms_of) -> int {
    const SolveCall<T> inner{user.op, Stage::all, user.nrhs, b.data(), user.x};
    if (const int error = system.engine.solve(inner)) return error;
    if (!questionable && !hides_b(inner, attempt.factor)) return OZR_SOLVER_SUCCESS;
    RowNorms& norms = norms_of[user.op != Op::plain];
    Refined unrefined;
    const int error = refine(system, norms, user.nrhs, b.data(), user.x, {}, unrefined);
    refined = error == OZR_SOLVER_POOR_SOLUTION;
    return refined ? judge(attempt, system, norms, solving, inner) : error;
  };
  int error;
  switch (user.stage) {
    case Stage::forward:
      fill(b.data(), [&](int64_t i, bool marked) { return marked ? T(0) : given[i]; });
      error = solve(others, attempt.norms_of_others);
      if (error && error != OZR_SOLVER_POOR_SOLUTION) return error;
      if (refined) multiply(user.x);
      fill(user.x, [&](int64_t i, bool marked) {
        return !marked ? given[i] : refined ? given[i] - product[i] : of_factor[i];
      });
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
      return error || !questionable ? error : try_rounding(attempt, user);
  }
}

// For the last stage: the marked rows are known to rounding only. Where the others alone are nearly singular, these
// change by far more than that, and with them the marked equations.
template <class I, class T>
int Solver<I, T>::try_rounding(Attempt& attempt, const SolveCall<T>& solve) {
  SolverData<I>& own = attempt.data();
  const int64_t n = own.order;
  const System<I, T> system = attempt.system(solve.op);
  RowNorms& norms = attempt.norms[solve.op != Op::plain];
  Array<T> errors, changes, left;
  Array<double> terms;
  if (!errors.take(own, n) || !changes.take(own, n) || !left.take(own, n) || !terms.take(own, n) ||
      (norms.of_b == 0 && !find_norms(system, norms)))
    return OZR_SOLVER_NO_MEMORY;
  const double half = std::sqrt(Rule::eps);
  std::minstd_rand generator;
  for (int64_t j = 0; j < solve.nrhs; ++j) {
    const T *const given = solve.b + j * n, *const x = solve.x + j * n;
    for (int64_t i = 0; i < n; ++i) errors[i] = !own.row_marks[i] ? T(0) : generator() & 1024 ? given[i] : -given[i];
    if (const int error = attempt.engine->solve({solve.op, solve.stage, 1, errors.data(), changes.data()}))
      return error;
    system.multiply(changes.data(), left.data());
    std::fill(terms.begin(), terms.end(), 0.0);
    add_terms(system, x, terms.data());
    Largest left_in_b, left_in_a, unsolved, of_x, of_x_in_a, change, change_in_a;
    const auto measure = [&](const T* vector, Largest& in_b, Largest& in_a) {
      in_b.add(vector, n);
      for (int64_t i = 0; i < n; ++i) in_a.add(size_of(vector[i]) * system.scales.solution(solve.op, i));
    };
    measure(x, of_x, of_x_in_a);
    for (int64_t i = 0; i < n; ++i) {
      if (!own.row_marks[i]) left[i] = 0;
      if (left[i] == T(0)) continue;
      left_in_b.add(size_of(left[i]));
      left_in_a.add(size_of(left[i]) / system.scales.right(solve.op, i));
      unsolved.add(size_of(left[i]) / terms[i]);
    }
    if (unsolved.value * half <= 1) continue;
    bool good;
    if (own.settings.schur == OZR_SOLVER_SCHUR_FACTORED) {  // even then it may be nothing to x
      const SolveCall<T> whole{.op = solve.op, .nrhs = 1, .b = left.data(), .x = changes.data()};
      if (const int error = attempt.engine->solve(whole)) return error;
      measure(changes.data(), change, change_in_a);
      good = change.value * half <= of_x.value && change_in_a.value * half <= of_x_in_a.value;
    } else {  // small equations can lose more, but not all; those in single precision do without harm
      good = left_in_b.value * half <= norms.of_b * of_x.value &&
             left_in_a.value * half <= norms.of_a * of_x_in_a.value &&
             (is_single || Rule::is_solved(unsolved.value * Rule::eps));
    }
    if (!good) return OZR_SOLVER_POOR_SOLUTION;
  }
  return OZR_SOLVER_SUCCESS;
}

#define INSTANTIATE(I, T) template int Solver<I, T>::solve_stage(Attempt&, Solving&);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
