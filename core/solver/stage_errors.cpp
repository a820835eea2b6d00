// Each stage around a Schur complement can do all that rounding allows, and x still have no digits: where the other
// rows alone are nearly singular, S is large beside the equations, and so are its rounding errors. Those change the
// marked equations
//
//   as x2 is rounded  by S e, where e is as large as x2
//   as S is rounded   by |S| |x2|, if the user solves with it
//
// Where this is more than half of the digits of an equation, random changes of that size are solved for. They may be
// nothing to x.
#include "core/solver/stage_errors.h"

#include <cmath>
#include <random>

#include "core/solver/iterative/product.h"
#include "core/solver/kernels/dense.h"
#include "core/solver/prepare/sizes.h"
#include "ozr/lapack.h"

namespace ozr::solver {
namespace {

template <class I, class T>
class StageErrors {
 public:
  StageErrors(Attempt<I, T>& attempt, const SolveCall<T>& solve)
      : attempt_(attempt), data_(attempt.data()), system_(attempt.system(solve.op)), solve_(solve) {}

  int run() {
    if (!data_.take_permutation() || !from_.take(data_, columns * n_) || !errors_.take(data_, columns * n_) ||
        !terms_.take(data_, n_) || !of_s_.take(data_, size_))
      return OZR_SOLVER_NO_MEMORY;
    marked_ = data_.record.perm.data() + n_ - size_;
    for (int64_t j = 0; j < solve_.nrhs; ++j)
      if (const int error = try_column(solve_.b + j * n_, solve_.x + j * n_)) return error;
    return OZR_SOLVER_SUCCESS;
  }

 private:
  using R = real_t<T>;
  static constexpr int64_t columns = 2;
  inline static const double half = std::sqrt(Verdict<R>::eps);

  int try_column(const T* given, const T* x) {
    std::fill(terms_.begin(), terms_.end(), 0.0);
    add_terms(data_, system_.values, solve_.op, x, 0, terms_.data());
    bool may_lose = false;
    for (int64_t i = 0; i < size_; ++i) {
      of_s_[i] = 0;
      for (int64_t j = 0; j < size_; ++j) of_s_[i] += size_of(of_schur(i, j)) * size_of(given[marked_[j]]);
      may_lose |= !(of_s_[i] * half <= terms_[marked_[i]]);
    }
    if (!may_lose) return OZR_SOLVER_SUCCESS;

    for (int64_t i = 0; i < n_; ++i) from_[i] = data_.row_marks[i] ? given[i] * random() : T(0);
    if (const int error = solve(Stage::backward, 1)) return error;
    system_.multiply(errors_.data(), from_.data());
    for (int64_t i = 0; i < n_; ++i) {
      if (!data_.row_marks[i]) from_[i] = 0;
      from_[n_ + i] = 0;
    }
    for (int64_t i = 0; users_ && i < size_; ++i) from_[n_ + marked_[i]] = R(of_s_[i]) * random();
    if (const int error = solve_whole()) return error;
    if (!units_ && !find_units()) return OZR_SOLVER_NO_MEMORY;
    const Size of_x = size(x);
    bool in_a = true, needed = true;
    for (int64_t c = 0; c < columns; ++c) {
      const Size lost = size(&errors_[c * n_]);
      in_a &= lost.in_a * half <= of_x.in_a;
      needed &= lost.needed * half <= of_x.needed;
    }
    return in_a || needed ? OZR_SOLVER_SUCCESS : OZR_SOLVER_POOR_SOLUTION;
  }

  // In the units of A, and by what the equations need of each unknown.
  struct Size {
    double in_a, needed;
  };

  // From `from_` to `errors_`. A solver in double precision may call poor what is far better than needed here.
  int solve(Stage stage, int64_t count) {
    const int error = attempt_.engine->solve({solve_.op, stage, count, from_.data(), errors_.data()});
    return error == OZR_SOLVER_POOR_SOLUTION ? OZR_SOLVER_SUCCESS : error;
  }

  // Of op(S).
  T of_schur(int64_t i, int64_t j) const {
    if (solve_.op == Op::plain) return attempt_.schur[i * size_ + j];
    return conjugate_if(solve_.op == Op::conjugate_transposed, attempt_.schur[j * size_ + i]);
  }

  // Where each equation is divided by its size for an x of ones, in the units of A.
  bool find_units() {
    Array<T> x;
    Array<double> sizes;
    if (!x.take(data_, n_) || !sizes.take(data_, n_, 0) || !units_.take(data_, n_, 0)) return false;
    for (int64_t i = 0; i < n_; ++i) x[i] = 1 / system_.scales.solution(solve_.op, i);
    add_terms(data_, system_.values, solve_.op, x.data(), 0, sizes.data());
    for (int64_t i = 0; i < n_; ++i) x[i] = sizes[i] > 0 ? R(1 / sizes[i]) : 0;
    const Op other = solve_.op == Op::plain ? Op::transposed : Op::plain;
    add_terms(data_, system_.values, other, x.data(), 0, units_.data());
    return true;
  }
  Size size(const T* x) const {
    Largest in_a, needed;
    for (int64_t i = 0; i < n_; ++i) {
      in_a.add(size_of(x[i]) * system_.scales.solution(solve_.op, i));
      needed.add(size_of(x[i]) * units_[i]);
    }
    return {in_a.value, needed.value};
  }

  int solve_whole() {
    if (!users_) return solve(Stage::all, columns);
    if (const int error = solve(Stage::forward, columns)) return error;
    std::swap(from_, errors_);
    if (const int error = solve_schur()) return error;
    return solve(Stage::backward, columns);
  }

  // In the marked rows of `from_`, as the user should: by LU with scales. Only few systems come this far.
  int solve_schur() {
    if (!lu_) {
      if (!lu_.take(data_, size_ * size_) || !pivots_.take(data_, size_) || !rows_.take(data_, size_, 1) ||
          !columns_.take(data_, size_, 1))
        return OZR_SOLVER_NO_MEMORY;
      const auto scale = [&](Array<R>& scales, auto value) {
        for (int64_t i = 0; i < size_; ++i) {
          Largest found;
          for (int64_t j = 0; j < size_; ++j) found.add(size_of(value(i, j)));
          if (std::isnormal(found.value)) scales[i] = std::exp2(-std::ilogb(found.value));
        }
      };
      scale(rows_, [&](int64_t i, int64_t j) { return of_schur(i, j); });
      scale(columns_, [&](int64_t j, int64_t i) { return of_schur(i, j) * rows_[i]; });
      for (int64_t j = 0; j < size_; ++j)
        for (int64_t i = 0; i < size_; ++i) lu_[i + j * size_] = of_schur(i, j) * rows_[i] * columns_[j];
      int64_t singular;
      entry::getrf(&size_, &size_, lu_.data(), &size_, pivots_.data(), &singular);
      if (singular) return OZR_SOLVER_POOR_SOLUTION;
    }
    Array<T> x;
    if (!x.take(data_, size_ * columns)) return OZR_SOLVER_NO_MEMORY;
    for (int64_t c = 0; c < columns; ++c)
      for (int64_t k = 0; k < size_; ++k) x[c * size_ + k] = from_[c * n_ + marked_[k]] * rows_[k];
    int64_t info;
    entry::getrs("N", &size_, &columns, lu_.data(), &size_, pivots_.data(), x.data(), &size_, &info);
    for (int64_t c = 0; c < columns; ++c)
      for (int64_t k = 0; k < size_; ++k) from_[c * n_ + marked_[k]] = x[c * size_ + k] * columns_[k];
    return OZR_SOLVER_SUCCESS;
  }

  // Signs alone could cancel each other, as the entries of a nearly singular S do.
  R random() { return R(generator_() * 2.0 / generator_.max() - 1); }

  Attempt<I, T>& attempt_;
  SolverData<I>& data_;
  const System<I, T> system_;
  const SolveCall<T>& solve_;
  const int64_t n_ = data_.order, size_ = data_.marked;
  const bool users_ = data_.settings.schur == OZR_SOLVER_SCHUR_ONLY;  // who solves with S
  const I* marked_ = nullptr;
  std::minstd_rand generator_;
  Array<T> from_, errors_;
  Array<double> terms_, of_s_, units_;
  Array<T> lu_;  // of the scaled S
  Array<int64_t> pivots_;
  Array<R> rows_, columns_;
};

}  // namespace

template <class I, class T>
int try_stages(Attempt<I, T>& attempt, const SolveCall<T>& solve) {
  return StageErrors<I, T>(attempt, solve).run();
}

#define INSTANTIATE(I, T) template int try_stages(Attempt<I, T>&, const SolveCall<T>&);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
