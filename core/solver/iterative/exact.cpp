// Solutions in twice the digits, where large terms cancel each other and take small ones with them: small equations
// beside huge unknowns, and Schur complements and their stages if the other rows are nearly singular. A factor alone
// leaves them few digits, and what one stage loses can be all that the next one needs.
#include <limits>

#include "core/solver/iterative/product.h"
#include "core/solver/iterative/system.h"
#include "core/solver/kernels/factor.h"
#include "core/solver/prepare/sizes.h"
#include "core/solver/threaded.h"

namespace ozr::solver {
namespace {

template <class I, class T>
class ExactSolution {
 public:
  ExactSolution(const System<I, T>& system, Sought sought, int64_t columns, const T* b, T* x)
      : system_(system), data_(system.data), sought_(sought), n_(data_.order), columns_(columns), b_(b), x_(x) {}
  ExactSolution(const System<I, T>& system, const T* b, T* x, const Callback<bool()>& serves)
      : ExactSolution(system, Sought::all, 1, b, x) {
    serves_ = &serves;
  }

  // Each step solves for what the last ones left of b. Around marks the first one finds x, and the others correct it.
  int run(int64_t most_steps, int64_t& steps, double& error) {
    const bool whole = sought_ == Sought::all, in_marks = sought_ == Sought::marked || sought_ == Sought::left;
    if (!exact_.take(data_, size(), {}) || !left_.take(data_, size(), {}) || !from_.take(data_, size()) ||
        !to_.take(data_, size()) || (sought_ == Sought::marked && !of_marks_.take(data_, size())) ||
        !last_.take(data_, columns_, 0))
      return OZR_SOLVER_NO_MEMORY;
    for (int64_t i = 0; i < size(); ++i)
      if (whole) exact_[i].add(x_[i]);
      else if (b_) left_[i].add(b_[i]);
    for (bool corrects = whole;; corrects = true) {
      if (corrects &&
          !find_exact_residual(data_, system_.values, system_.op, b_, exact_.data(), left_.data(), columns_))
        return OZR_SOLVER_NO_MEMORY;
      steps += corrects;
      if (const int failed = whole ? solve_all() : solve_marked(corrects)) return failed;
      if (in_marks && corrects && is_last(steps >= most_steps, error)) return OZR_SOLVER_SUCCESS;
      if (!whole)
        if (const int failed = solve_others(corrects)) return failed;
      if (!in_marks && corrects && is_last(steps >= most_steps, error)) return OZR_SOLVER_SUCCESS;
    }
  }

 private:
  static constexpr double eps = std::numeric_limits<real_t<T>>::epsilon();
  int64_t size() const { return n_ * columns_; }
  int solve(Stage stage, const Array<T>& from, const Array<T>& to) const {
    return system_.engine.solve({system_.op, stage, columns_, from.data(), to.data()});
  }
  bool is_marked(int64_t i) const { return data_.row_marks[i] != 0; }
  // visit(i, whether it is marked) for all columns.
  template <class Visit>
  void for_each(Visit visit) const {
    for (int64_t c = 0; c < size(); c += n_)
      for (int64_t i = 0; i < n_; ++i) visit(c + i, is_marked(i));
  }

  int solve_all() {
    for (int64_t i = 0; i < size(); ++i) from_[i] = left_[i].value();
    if (const int failed = solve(Stage::all, from_, to_)) return failed;
    for (int64_t i = 0; i < size(); ++i) exact_[i].add(to_[i]), x_[i] = exact_[i].value();
    return OZR_SOLVER_SUCCESS;
  }

  // Up to the marked rows, where `to_` gets the change of what is sought there.
  int solve_marked(bool corrects) {
    bool others = false;
    for_each([&](int64_t i, bool marked) {
      from_[i] = marked ? T(0) : left_[i].value();
      others |= from_[i] != T(0);
    });
    if (!others) std::fill(to_.begin(), to_.end(), T(0));
    else if (const int failed = solve(Stage::forward, from_, to_)) return failed;
    if (sought_ == Sought::marked) {
      for_each([&](int64_t i, bool marked) {
        if (marked) left_[i].add(to_[i]);
        from_[i] = marked ? left_[i].value() : T(0);
      });
      if (const int failed = solve(Stage::diagonal, from_, of_marks_)) return failed;
      for_each([&](int64_t i, bool marked) {
        if (marked) to_[i] = of_marks_[i], exact_[i].add(to_[i]), x_[i] = exact_[i].value();
      });
    } else if (sought_ == Sought::left && corrects) {
      for_each([&](int64_t i, bool marked) {
        if (marked) left_[i].add(to_[i]), x_[i] = left_[i].value();
      });
    }
    return OZR_SOLVER_SUCCESS;
  }

  // From the marked rows on. These are given, or just found.
  int solve_others(bool corrects) {
    if (sought_ != Sought::marked)
      for_each([&](int64_t i, bool marked) {
        if (!marked) return;
        to_[i] = corrects ? T(0) : x_[i];
        exact_[i].add(to_[i]);
      });
    if (const int failed = solve(Stage::backward, to_, from_)) return failed;
    std::swap(from_, to_);
    for_each([&](int64_t i, bool marked) {
      if (!marked) exact_[i].add(to_[i]), x_[i] = exact_[i].value();
    });
    return OZR_SOLVER_SUCCESS;
  }

  // Whether x serves, or no more steps would help. Each leaves of the errors about as much as it left of the last ones.
  // `error` is what may be missing, beside the largest value.
  bool is_last(bool stops, double& error) {
    Largest missing;
    bool good = true;
    for (int64_t c = 0; c < columns_; ++c) {
      Largest change, value;
      for_sought(c, [&](int64_t i) { change.add(size_of(to_[i])), value.add(size_of(x_[i])); });
      const double before = std::exchange(last_[c], change.value),
                   rate = change.value / (before > 0 ? before : value.value);
      if (change.value == 0 || (serves_ ? (*serves_)() : is_exact(c, value.value, rate))) continue;
      good = false;
      stops |= before > 0 && !(rate < 0.5);
      missing.add(change.value / value.value);
    }
    error = missing.value;
    return good || stops;
  }

  // As far as T can hold it, if so much is left of the last change.
  bool is_exact(int64_t column, double largest, double rate) const {
    // What is left of terms has no more than twice the digits of these.
    double least = largest;
    if (sought_ != Sought::marked) {
      Largest terms;
      for (int64_t i = column * n_; i < (column + 1) * n_; ++i) terms.add(size_of(exact_[i].value()));
      const double largest_of_b = data_.factor->tolerance / replacement<T>;
      least =
          sought_ == Sought::left ? eps * std::max(terms.value * largest_of_b, largest) : std::sqrt(eps) * terms.value;
    }
    bool exact = true;
    for_sought(column, [&](int64_t i) {
      const double size = size_of(x_[i]) + (sought_ == Sought::left && b_ ? size_of(b_[i]) : 0);
      exact &= size_of(to_[i]) * rate <= eps / 10 * (size + least);
    });
    return exact;
  }

  template <class Visit>
  void for_sought(int64_t column, Visit visit) const {
    const bool all = sought_ == Sought::all, in_marks = sought_ != Sought::others;
    for (int64_t i = 0; i < n_; ++i)
      if (all || is_marked(i) == in_marks) visit(i + column * n_);
  }

  const System<I, T>& system_;
  SolverData<I>& data_;
  const Sought sought_;
  const int64_t n_, columns_;
  const T* const b_;
  T* const x_;
  const Callback<bool()>* serves_ = nullptr;  // else x has to be exact
  Array<Twofold<T>> exact_, left_;            // x, and b without its terms
  Array<T> from_, to_, of_marks_;
  Array<double> last_;  // the largest change in each column
};

}  // namespace

template <class I, class T>
int solve_exactly(const System<I, T>& system, Sought sought, int64_t columns, const T* b, T* x, double& error) {
  int64_t steps = 0;
  return ExactSolution<I, T>(system, sought, columns, b, x).run(30, steps, error);
}

template <class I, class T>
int correct_exactly(const System<I, T>& system, const T* b, T* x, int64_t most_steps, int64_t& steps,
                    Callback<bool()> serves) {
  double error;
  return ExactSolution<I, T>(system, b, x, serves).run(most_steps, steps, error);
}

#define INSTANTIATE(I, T)                                                                  \
  template int solve_exactly(const System<I, T>&, Sought, int64_t, const T*, T*, double&); \
  template int correct_exactly(const System<I, T>&, const T*, T*, int64_t, int64_t&, Callback<bool()>);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
