// Products with B, and solves by conjugate gradients squared on the factor of earlier values.
#include "core/solver/iterative/system.h"

#include <limits>

#include "core/solver/iterative/cgs_loop.h"
#include "core/solver/iterative/measure.h"
#include "core/solver/iterative/product.h"
#include "core/solver/iterative/verdict.h"
#include "core/solver/prepare/input.h"
#include "core/solver/prepare/sizes.h"

namespace ozr::solver {
namespace {

template <class I, class T>
class Iteration : public Preconditioner<T> {
 public:
  Iteration(const System<I, T>& system, int64_t digits)
      : system_(system),
        data_(system.data),
        tolerance_(std::max(std::pow(10.0, -static_cast<double>(digits) - 1),
                            10.0 * std::numeric_limits<real_t<T>>::epsilon())),
        threads_(threads_for_pass(data_, data_.order)) {}

  bool take_arrays() {
    const int64_t n = data_.order, values = cgs::work_values(n, 1, threads_);
    return values * reals <= std::numeric_limits<I>::max() && work_.take(data_, values) && shadow_.take(data_, n) &&
           correction_.take(data_, n) && find_norms(system_, norms_) && measure_.take_arrays();
  }

  // A column at a time: one that is solved early would break the recurrences down for all. Small steps prove no good
  // solution, so its residual is solved for, and as long as that gains digits it is iterated on again.
  int solve_column(const T* b, T* x, int64_t& passes) {
    const int64_t n = data_.order;
    T* const correction = correction_.data();
    if (solve(1, b, x)) return error_;  // a poor x is handed out, too
    std::copy_n(x, n, correction);
    std::fill_n(x, n, T(0));
    Array<T> left;  // b - op(B) x
    if (!left.take(data_, n)) return OZR_SOLVER_NO_MEMORY;
    int64_t taken = 0;
    double error = INFINITY;
    for (double size = cgs::squared_norm(n, correction); size != 0;) {
      std::copy_n(correction, n, shadow_.data());
      run_driver(correction, taken);
      passes = std::max(passes, taken);
      if (error_) return error_;
      T* const r = left.data();
      for (int64_t i = 0; i < n; ++i) x[i] += correction[i];
      const Quality found = measure_(b, x, r);
      if (solve(1, r, correction)) return error_;
      size = cgs::squared_norm(n, correction);
      const double last = std::exchange(error, std::sqrt(size / cgs::squared_norm(n, x)));
      // Of a singular matrix x can grow until even the rounding errors of its rows are as large as b.
      const bool is_singular = Rule::may_be_singular({.residual = largest(r) / largest(b)}),
                 has_digits = found.residual <= 10 * tolerance_ && found.worst_row <= std::sqrt(tolerance_);
      if (error <= tolerance_ && (has_digits || (found.worst_row == 0 && !is_singular))) return OZR_SOLVER_SUCCESS;
      if (!(error < last / 2)) break;
    }
    // Of an ill-conditioned matrix no better solution may be known, and its iterations may have gone astray.
    if (!(error < 1) && solve(1, b, x)) return error_;
    Refined refined;
    const int poor = refine(system_, norms_, 1, b, x, {.most_steps = std::numeric_limits<int64_t>::max()}, refined);
    passes += refined.steps;
    // Only the factor of these values may know an equation that is so small beside others.
    return !poor && !Rule::is_solved(refined.worst_row) ? OZR_SOLVER_POOR_SOLUTION : poor;
  }

  int solve(int64_t nrhs, const T* x, T* y) const override { return error_ = system_.solve(nrhs, x, y); }
  bool multiply(int64_t, const T* x, T* y) const override { return system_.multiply(x, y), true; }

 private:
  using Rule = Verdict<real_t<T>>;
  static constexpr int64_t reals = is_complex<T> ? 2 : 1;

  double largest(const T* x) const {
    Largest found;
    found.add(x, data_.order);
    return found.value;
  }

  void run_driver(T* x, int64_t& passes) {
    int64_t words[cgs::word_count] = {};
    words[cgs::reals_a_value] = reals;
    words[cgs::prints] = data_.message_level;
    words[cgs::matrix_type] = data_.settings.type;
    words[cgs::threads] = threads_;
    words[cgs::divergence_limit] = 1'000'000;
    words[cgs::most_passes] = 150;
    words[cgs::patience] = 75;
    words[cgs::transpose] = static_cast<int64_t>(system_.op);
    double real_words[cgs::real_word_count] = {};
    real_words[cgs::tolerance] = tolerance_;
    const I n = data_.order, one = 1, no = 0, length = work_.size() * reals;
    I status = 0, pass = 0;
    const threaded::CgsArguments<I, T> arguments{.n = &n,
                                                 .nrhs = &one,
                                                 .shadow = shadow_.data(),
                                                 .x = x,
                                                 .preconditioner = this,
                                                 .status = &status,
                                                 .words = words,
                                                 .real_words = real_words,
                                                 .work = work_.data(),
                                                 .work_length = &length,
                                                 .pass = &pass,
                                                 .copy_to_shadow = &no};
    if constexpr (is_complex<T>) {
      threaded::cgs_iterate(arguments);
    } else {
      using Step = void (*)(const threaded::CgsStepArguments<I, T>&);
      cgs::loop(arguments, Step{threaded::cgs_begin}, Step{threaded::cgs_before_product},
                Step{threaded::cgs_after_product});
    }
    passes += pass;
  }

  const System<I, T>& system_;
  SolverData<I>& data_;
  const double tolerance_;
  RowNorms norms_;
  Measure<I, T> measure_{system_, norms_};
  const int64_t threads_;
  Array<T> work_, shadow_, correction_;
  mutable int error_ = 0;  // of the last solve
};

}  // namespace

template <class I, class T>
int iterate(const System<I, T>& system, int64_t nrhs, const T* b, T* x, int64_t digits, int64_t& steps) {
  Iteration<I, T> iteration(system, digits);
  if (!iteration.take_arrays()) return OZR_SOLVER_NO_MEMORY;
  int result = OZR_SOLVER_SUCCESS;
  for (int64_t j = 0, n = system.data.order; j < nrhs; ++j) {
    const int error = iteration.solve_column(b + j * n, x + j * n, steps);
    if (error && error != OZR_SOLVER_POOR_SOLUTION) return error;
    if (error) result = error;
  }
  return result;
}

#define INSTANTIATE(I, T) template int iterate(const System<I, T>&, int64_t, const T*, T*, int64_t, int64_t&);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
