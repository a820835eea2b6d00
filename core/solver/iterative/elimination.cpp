// Schur complements and the stages around them, as exact as the numbers that hold them. Where the other rows are nearly
// singular, a factor alone leaves them few digits: S is then made of large terms that cancel each other, and what one
// stage loses can be all that the next one needs.
#include <limits>

#include "core/solver/iterative/product.h"
#include "core/solver/iterative/system.h"
#include "core/solver/kernels/factor.h"
#include "core/solver/prepare/sizes.h"
#include "core/solver/threaded.h"

namespace ozr::solver {
namespace {

// Finds x in the unmarked rows from x given in the marked ones and, if asked, what is then left of
// b in the marked rows. After a first forward and backward stage, `run` repeats them on a residual
// taken in twofold numbers, until `is_last` sees enough digits or no more progress. `solve_schur`
// needs this for its residuals: it solves with the diagonal stage, has `eliminate` find what x
// leaves of b, and solves for that again.
template <class I, class T>
class Elimination {
 public:
  Elimination(const System<I, T>& system, int64_t columns)
      : system_(system), data_(system.data), n_(data_.order), columns_(columns) {}

  int run(const T* b, T* x, T* left, double& error) {
    if (!x_.take(data_, size()) || !rest_.take(data_, size()) || !from_.take(data_, size()) ||
        !to_.take(data_, size()) || !last_.take(data_, columns_))
      return OZR_SOLVER_NO_MEMORY;
    bool others = false;
    // Only the unmarked entries count, as the marked ones of `to_` are overwritten below. If they
    // are all zero, or b is null, the forward stage has nothing to do.
    if (b) for_each(false, [&](int64_t i) { others |= b[i] != T(0); });
    if (!others) std::fill(to_.begin(), to_.end(), T(0));
    else if (const int failed = solve(Stage::forward, b, to_.data())) return failed;
    // The backward stage starts from the given x, so it replaces what the forward stage left in
    // the marked rows.
    for_each(true, [&](int64_t i) { to_[i] = x[i]; });
    if (const int failed = solve(Stage::backward, to_.data(), from_.data())) return failed;
    for_each(false, [&](int64_t i) { x[i] = from_[i]; });
    // `x_` keeps the low digits that x rounds away. Its marked entries stay as given throughout.
    for (int64_t i = 0; i < size(); ++i) x_[i] = {}, x_[i].add(x[i]);

    for (int step = 0;; ++step) {
      if (!find_exact_residual(data_, system_.values, system_.op, b, x_.data(), rest_.data(), columns_))
        return OZR_SOLVER_NO_MEMORY;
      for_each(false, [&](int64_t i) { from_[i] = rest_[i].value(); });
      for_each(true, [&](int64_t i) { from_[i] = 0; });
      if (const int failed = solve(Stage::forward, from_.data(), to_.data())) return failed;
      if (left) {
        // This already allows for the correction that the backward stage would make next, so the
        // loop can end without it. With A = [2 1; 1 3], the second row marked, b = (0, 5) and x2 =
        // 1, x1 is -0.5 and `left` is 5 - 3 + 0.5 = 2.5. That is 5 - S x2, with S = 3 - 1/2.
        for_each(true, [&](int64_t i) { rest_[i].add(to_[i]), left[i] = rest_[i].value(); });
        if (is_last(step, true, to_.data(), left, x, b, error)) return OZR_SOLVER_SUCCESS;
      }
      // Zeros here keep x fixed in the marked rows while the others are corrected.
      for_each(true, [&](int64_t i) { to_[i] = 0; });
      if (const int failed = solve(Stage::backward, to_.data(), from_.data())) return failed;
      for_each(false, [&](int64_t i) { x_[i].add(from_[i]), x[i] = x_[i].value(); });
      if (!left && is_last(step, false, from_.data(), x, x, x, error)) return OZR_SOLVER_SUCCESS;
    }
  }

 private:
  static constexpr double eps = std::numeric_limits<real_t<T>>::epsilon();
  int64_t size() const { return n_ * columns_; }
  int solve(Stage stage, const T* from, T* to) const {
    return system_.engine.solve({system_.op, stage, columns_, from, to});
  }
  template <class Visit>
  void for_each(bool marked, Visit visit) const {
    for (int64_t c = 0; c < columns_; ++c) for_each(c, marked, visit);
  }
  template <class Visit>
  void for_each(int64_t column, bool marked, Visit visit) const {
    for (int64_t i = 0; i < n_; ++i)
      if ((data_.row_marks[i] != 0) == marked) visit(i + column * n_);
  }

  // Each step leaves of the errors about as much as it left of the last ones. `error` is beside the largest value.
  bool is_last(int step, bool marked, const T* changes, const T* values, const T* x, const T* b, double& error) {
    constexpr int most_steps = 30;
    const double largest_of_b = data_.factor->tolerance / replacement<T>;
    bool exact = true, stays = step == most_steps;
    Largest of_column;
    for (int64_t c = 0; c < columns_; ++c) {
      Largest change, value, terms;
      for_each(c, marked, [&](int64_t i) { change.add(size_of(changes[i])), value.add(size_of(values[i])); });
      terms.add(x + c * n_, n_);
      if (marked) terms.value *= largest_of_b;
      terms.add(value.value);
      // A column without change stores 1, so that the next division is not by zero, and counts as
      // exact.
      const double rate = change.value / std::exchange(last_[c], change.value ? change.value : 1);
      if (change.value == 0) continue;
      // A change of 1e-10 after one of 1e-6 has the rate 1e-4, so about 1e-14 should remain. The
      // first step has no earlier change and is measured beside the terms.
      const double left = step ? rate : change.value / terms.value;
      // What is left of terms has no more than twice the digits of these.
      bool is_exact = true;
      for_each(c, marked, [&](int64_t i) {
        const double size = size_of(values[i]) + (b ? size_of(b[i]) : 0);
        is_exact &= size_of(changes[i]) * left <= eps / 100 * (size + (marked ? eps : std::sqrt(eps)) * terms.value);
      });
      exact &= is_exact;
      if (!is_exact) {
        // One inexact column that no longer halves its change ends the loop for all. The negation
        // also catches a NaN.
        stays |= step && !(left < 0.5);
        of_column.add(change.value / value.value);
      }
    }
    // `run` returns success even if it stops short, so only a nonzero error tells of that.
    error = exact ? 0 : of_column.value;
    return exact || stays;
  }

  const System<I, T>& system_;
  SolverData<I>& data_;
  const int64_t n_, columns_;
  Array<Twofold<T>> x_, rest_;
  Array<T> from_, to_;
  Array<double> last_;  // the largest change in each column
};

}  // namespace

template <class I, class T>
int eliminate(const System<I, T>& system, int64_t columns, const T* b, T* x, T* left, double& error) {
  return Elimination<I, T>(system, columns).run(b, x, left, error);
}

// By corrections of what the last ones left of b.
template <class I, class T>
int solve_schur(const System<I, T>& system, int64_t columns, const T* b, T* x, double& error) {
  SolverData<I>& data = system.data;
  const int64_t n = data.order;
  constexpr double eps = std::numeric_limits<real_t<T>>::epsilon();
  constexpr int most_steps = 30;
  Array<T> all, left, correction;
  // `eliminate` writes only the marked entries of `left`, so the zeros set here last for all the
  // diagonal solves.
  if (!all.take(data, n * columns) || !left.take(data, n * columns, 0) || !correction.take(data, n * columns))
    return OZR_SOLVER_NO_MEMORY;
  const auto for_marked = [&](auto visit) {
    for (int64_t i = 0; i < n * columns; ++i)
      if (data.row_marks[i % n]) visit(i);
  };
  for_marked([&](int64_t i) { left[i] = b[i], x[i] = 0; });
  double last = 1;
  for (int step = 0;; ++step) {
    if (const int failed = system.engine.solve({system.op, Stage::diagonal, columns, left.data(), correction.data()}))
      return failed;
    for_marked([&](int64_t i) { x[i] += correction[i]; });
    Largest changed;
    for (int64_t c = 0; c < columns; ++c) {
      Largest change, value;
      for (int64_t i = c * n; i < (c + 1) * n; ++i)
        if (data.row_marks[i - c * n]) change.add(size_of(correction[i])), value.add(size_of(x[i]));
      if (change.value > 0) changed.add(change.value / value.value);
    }
    error = changed.value;
    // Each leaves of the errors about as much as it left of the last ones.
    const double rate = error / std::exchange(last, error);
    // The first change is x itself, so its rate is 1. If the second is 1e-6 of x, the rate is 1e-6
    // and the error expected to remain is 1e-12.
    error *= rate;
    if (error <= eps || (step > 1 && !(rate < 0.5)) || step == most_steps) return OZR_SOLVER_SUCCESS;
    // With b and x in the marked rows and zeros elsewhere, `left` comes back as b - S x, computed
    // with the values of A. `correction` is only room for b here, and the next solve overwrites
    // it.
    for (int64_t i = 0; i < n * columns; ++i) {
      const bool marked = data.row_marks[i % n] != 0;
      correction[i] = marked ? b[i] : T(0);
      all[i] = marked ? x[i] : T(0);
    }
    double missed;
    if (const int failed = eliminate(system, columns, correction.data(), all.data(), left.data(), missed))
      return failed;
  }
}

#define INSTANTIATE(I, T)                                                          \
  template int eliminate(const System<I, T>&, int64_t, const T*, T*, T*, double&); \
  template int solve_schur(const System<I, T>&, int64_t, const T*, T*, double&);
// The templates are defined in this source file, so callers elsewhere can link only to the types
// instantiated here.
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
