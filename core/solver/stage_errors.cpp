// Each stage around a Schur complement can do all that rounding allows, and x still have no digits: where the other
// rows alone are nearly singular, S is large beside the equations, and so are the rounding errors of S, of the right
// side for it, and of x2. Together they change the marked equations by up to |S| |x2| eps.
//
// Where that could be more than rounding, x is judged by what it leaves of the last right side that came to the forward
// stage. If that isn't little, the user may have coupled S with something else. Then random changes of this size are
// solved for, which may be nothing to x. What rounding alone explains is corrected.
//
// The user solves with S, so only x can show that S was singular: try_rounding() tells, for sound factors, too.
#include "core/solver/stage_errors.h"

#include <cmath>
#include <random>

#include "core/solver/iterative/product.h"
#include "core/solver/kernels/dense.h"
#include "core/solver/kernels/factor.h"
#include "core/solver/prepare/sizes.h"
#include "ozr/lapack.h"

namespace ozr::solver {
namespace {

template <class I, class T>
class StageErrors {
 public:
  StageErrors(Attempt<I, T>& attempt, const SolveCall<T>& solve, const T* b)
      : attempt_(attempt), data_(attempt.data()), system_(attempt.system(solve.op)), solve_(solve), b_(b) {}

  int run() {
    if (!attempt_.schur.data() && !may_hide_b()) return OZR_SOLVER_SUCCESS;
    Array<int64_t> rows_of_b;
    if (!data_.take_permutation() || !list_columns(data_, solve_.op) || !equations_.take(data_, size_) ||
        !rows_of_b.take(data_, size_) || !place_in_b_.take(data_, size_))
      return OZR_SOLVER_NO_MEMORY;
    marked_ = data_.record.perm.data() + n_ - size_;
    for (int64_t k = 0; k < size_; ++k) rows_of_b[k] = outer(marked_[k]);
    std::ranges::sort(rows_of_b);
    for (int64_t k = 0; k < size_; ++k)
      place_in_b_[k] = std::ranges::lower_bound(rows_of_b, outer(marked_[k])) - rows_of_b.begin();
    for (int64_t j = 0; j < solve_.nrhs; ++j)
      if (const int error = try_column(solve_.x + j * n_, b_ ? b_ + j * size_ : nullptr)) return error;
    return OZR_SOLVER_SUCCESS;
  }

 private:
  using R = real_t<T>;
  static constexpr int64_t random_changes = 2;

  // As far as the largest values tell. Of no b at all there is nothing to hide: S is then coupled with something else.
  bool may_hide_b() const {
    for (int64_t j = 0; b_ && j < solve_.nrhs; ++j) {
      Largest of_x, of_b;
      of_x.add(solve_.x + j * n_, n_);
      for (int64_t i = 0, k = j * size_; i < n_; ++i)
        of_b.add(size_of(data_.row_marks[i] ? b_[k++] : solve_.b[i + j * n_]));
      const double size_of_a = data_.factor->tolerance / replacement<T>;
      if (of_b.value > 0 && Verdict<R>::hides_b(size_of_a, of_x.value, of_b.value)) return true;
    }
    return false;
  }

  int try_column(T* x, const T* b) {
    for (int64_t k = 0; k < size_; ++k) {
      const int64_t i = marked_[k];
      const auto [value, terms] = multiply_row(data_, system_.values, solve_.op, x, i);
      const T of_b = b ? T(b[place_in_b_[k]] * system_.scales.right(solve_.op, i)) : T(0);
      equations_[k] = {of_b, b ? of_b - value : T(0), terms, 0};
    }
    if (b)
      if (const int error = try_rounding(x, solve_.b + (x - solve_.x))) return error;
    if (!attempt_.schur.data()) return OZR_SOLVER_SUCCESS;
    const auto is_solved = [&](const Equation& e) {
      return b && size_of(e.left) <= Verdict<R>::inexact_row * (e.terms + size_of(e.b));
    };
    if (std::ranges::all_of(equations_, is_solved)) return OZR_SOLVER_SUCCESS;
    add_terms_of_schur(x);
    if (std::ranges::all_of(equations_, [&](const Equation& e) { return e.of_s <= 10 * e.terms || is_solved(e); }))
      return OZR_SOLVER_SUCCESS;

    if (factor_.op != solve_.op)
      if (const int error = factor_schur()) return error;
    if (!from_.take(data_, n_, 0) || !errors_.take(data_, n_)) return OZR_SOLVER_NO_MEMORY;
    auto generator = generator_;  // of this column's changes, whether others try theirs or not
    generator_.discard(random_changes * size_);
    if (b) {
      for (int64_t k = 0; k < size_; ++k) from_[marked_[k]] = equations_[k].left;
      bool solved = false;
      int error = find_changes(1);
      if (!error && rounding_explains_it()) error = add_small_change(x, solved);
      if (error || solved) return error;
    }
    if (!units_ && !find_units()) return OZR_SOLVER_NO_MEMORY;
    const double enough = size(x) * std::sqrt(Verdict<R>::eps);
    const int verdict =
        b && size(errors_.data()) <= enough ? int{OZR_SOLVER_SUCCESS} : try_random_changes(generator, enough);
    // A user who solves with S may have coupled it with something that is less than its rounding errors.
    const bool may_be_coupled = data_.settings.schur == OZR_SOLVER_SCHUR_ONLY;
    if (!b || !rounding_explains_it() || (verdict && (verdict != OZR_SOLVER_POOR_SOLUTION || may_be_coupled)))
      return verdict;
    bool solved = false;
    const int error = correct(x, may_be_coupled ? 10 * enough : INFINITY, solved);
    return error || solved ? error : verdict;
  }

  // Whether rounding explains what is left of b.
  bool rounding_explains_it() const {
    return std::ranges::all_of(equations_, [](const Equation& e) {
      return size_of(e.left) <= 4 * Verdict<R>::eps * (e.of_s + e.terms + size_of(e.b));
    });
  }

  // As correct() does, where the change is so small beside each unknown that its own errors are nothing to the other
  // equations. Nearly all systems that come this far need no more.
  int add_small_change(T* x, bool& solved) {
    for (int64_t i = 0; i < n_; ++i)
      if (!(size_of(errors_[i]) <= std::sqrt(Verdict<R>::eps) * size_of(x[i]))) return OZR_SOLVER_SUCCESS;
    Array<T> better;
    if (!better.take(data_, n_)) return OZR_SOLVER_NO_MEMORY;
    for (int64_t i = 0; i < n_; ++i) better[i] = x[i] + errors_[i];
    solved = true;
    for (int64_t k = 0; solved && k < size_; ++k) {
      const auto [value, terms] = multiply_row(data_, system_.values, solve_.op, better.data(), marked_[k]);
      const T b = equations_[k].b;
      solved = size_of(b - value) <= Verdict<R>::inexact_row * (terms + size_of(b));
    }
    if (solved) std::copy_n(better.data(), n_, x);
    return OZR_SOLVER_SUCCESS;
  }

  // x1 may need digits of x2 that were lost between the stages. What rounding left of b gives them.
  int correct(T* x, double most, bool& solved) {
    Array<T> b, better, left;
    Array<double> terms;
    if (!b.take(data_, n_) || !better.take(data_, n_) || !left.take(data_, n_) || !terms.take(data_, n_))
      return OZR_SOLVER_NO_MEMORY;
    std::copy_n(x, n_, better.data());
    std::copy_n(solve_.b + (x - solve_.x), n_, b.data());
    for (int64_t k = 0; k < size_; ++k) b[marked_[k]] = equations_[k].b, left[marked_[k]] = equations_[k].left;
    for (int step = 0; step < 3 && !solved; ++step) {
      for (int64_t k = 0; k < size_; ++k) from_[marked_[k]] = left[marked_[k]];
      if (const int error = step > 0 && attempt_.findings.exact_s ? find_exact_changes() : find_changes(1))
        return error;
      if (!(size(errors_.data()) <= most)) return OZR_SOLVER_SUCCESS;
      for (int64_t i = 0; i < n_; ++i) better[i] += errors_[i], terms[i] = size_of(b[i]);
      system_.multiply(better.data(), left.data());
      add_terms(data_, system_.values, solve_.op, better.data(), 0, terms.data());
      solved = true;
      for (int64_t i = 0; i < n_; ++i) {
        left[i] = b[i] - left[i];
        solved &= size_of(left[i]) <= Verdict<R>::inexact_row * terms[i];
      }
    }
    if (solved) std::copy_n(better.data(), n_, x);
    return OZR_SOLVER_SUCCESS;
  }

  // Poor if A x is nothing but rounding errors, beside which b is nothing in any row. Then S was singular, and x2 is
  // what rounding made of it. With smaller errors x may be right, if S was coupled with something else.
  int try_rounding(const T* x, const T* others) {
    const auto hides = [](double terms, T b) { return Verdict<R>::eps * terms >= 10 * size_of(b); };
    bool has_b = false;
    for (const auto& [b, left, terms, of_s] : equations_) {
      if (!hides(terms, b) || !(size_of(left) <= 100 * Verdict<R>::eps * (terms + size_of(b))))
        return OZR_SOLVER_SUCCESS;
      has_b |= b != T(0);
    }
    Array<double> terms;
    if (!terms.take(data_, n_, 0)) return OZR_SOLVER_NO_MEMORY;
    add_terms(data_, system_.values, solve_.op, x, 0, terms.data());
    for (int64_t i = 0; i < n_; ++i) {
      if (data_.row_marks[i]) continue;
      if (!hides(terms[i], others[i])) return OZR_SOLVER_SUCCESS;
      has_b |= others[i] != T(0);
    }
    return has_b ? OZR_SOLVER_POOR_SOLUTION : OZR_SOLVER_SUCCESS;
  }

  // |op(S)| |x2|
  void add_terms_of_schur(const T* x) {
    for (int64_t i = 0; i < size_; ++i)
      for (int64_t j = 0; j < size_; ++j) equations_[i].of_s += size_of(of_schur(i, j)) * size_of(x[marked_[j]]);
  }

  // Of x, for those of the marked equations in `from_`.
  int find_changes(int64_t count) {
    if (!solve_marked(from_.data(), count)) return OZR_SOLVER_NO_MEMORY;
    const int error = attempt_.engine->solve({solve_.op, Stage::backward, count, from_.data(), errors_.data()});
    // A solver in double precision may call poor what is far better than needed here.
    return error == OZR_SOLVER_POOR_SOLUTION ? OZR_SOLVER_SUCCESS : error;
  }

  // Where the other rows are so nearly singular that the factor has no digits of them. Few systems need it.
  int find_exact_changes() {
    if (!solve_marked(from_.data(), 1)) return OZR_SOLVER_NO_MEMORY;
    std::copy_n(from_.data(), n_, errors_.data());
    double missed;
    const T* const zeros = nullptr;
    return solve_exactly(system_, Sought::others, 1, zeros, errors_.data(), missed);
  }

  // Poor if errors of S can change x by more.
  int try_random_changes(std::minstd_rand& generator, double enough) {
    constexpr int64_t count = random_changes;
    // Signs alone could cancel each other, as the entries of a nearly singular S do.
    const auto random = [&] { return R(generator() * 2.0 / generator.max() - 1); };
    if (!from_.take(data_, count * n_, 0) || !errors_.take(data_, count * n_)) return OZR_SOLVER_NO_MEMORY;
    for (int64_t k = 0; k < size_; ++k)
      for (int64_t c = 0; c < count; ++c)
        from_[c * n_ + marked_[k]] = R(equations_[k].of_s * Verdict<R>::eps) * random();
    if (const int error = find_changes(count)) return error;
    for (int64_t c = 0; c < count; ++c)
      if (!(size(&errors_[c * n_]) <= enough)) return OZR_SOLVER_POOR_SOLUTION;
    return OZR_SOLVER_SUCCESS;
  }

  // The user's row of a right side.
  int64_t outer(int64_t i) const { return solve_.op == Op::plain && system_.scales.q() ? system_.scales.q()[i] : i; }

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
  double size(const T* x) const {
    Largest found;
    for (int64_t i = 0; i < n_; ++i) found.add(size_of(x[i]) * units_[i]);
    return found.value;
  }

  // As the user should: by LU with scales. Only few systems come this far.
  int factor_schur() {
    auto& [op, lu, pivots, rows, columns] = factor_;
    op.reset();
    if (!lu.take(data_, size_ * size_) || !pivots.take(data_, size_) || !rows.take(data_, size_, 1) ||
        !columns.take(data_, size_, 1))
      return OZR_SOLVER_NO_MEMORY;
    const auto scale = [&](Array<R>& scales, auto value) {
      for (int64_t i = 0; i < size_; ++i) {
        Largest found;
        for (int64_t j = 0; j < size_; ++j) found.add(size_of(value(i, j)));
        if (std::isnormal(found.value)) scales[i] = std::exp2(-std::ilogb(found.value));
      }
    };
    scale(rows, [&](int64_t i, int64_t j) { return of_schur(i, j); });
    scale(columns, [&](int64_t j, int64_t i) { return of_schur(i, j) * factor_.rows[i]; });
    for (int64_t j = 0; j < size_; ++j)
      for (int64_t i = 0; i < size_; ++i) lu[i + j * size_] = of_schur(i, j) * rows[i] * columns[j];
    int64_t singular;
    entry::getrf(&size_, &size_, lu.data(), &size_, pivots.data(), &singular);
    if (singular) return OZR_SOLVER_POOR_SOLUTION;
    op = solve_.op;
    return OZR_SOLVER_SUCCESS;
  }
  // With op(S), in the marked rows.
  bool solve_marked(T* from, int64_t count) {
    Array<T> x;
    if (!x.take(data_, size_ * count)) return false;
    for (int64_t c = 0; c < count; ++c)
      for (int64_t k = 0; k < size_; ++k) x[c * size_ + k] = from[c * n_ + marked_[k]] * factor_.rows[k];
    int64_t info;
    entry::getrs("N", &size_, &count, factor_.lu.data(), &size_, factor_.pivots.data(), x.data(), &size_, &info);
    for (int64_t c = 0; c < count; ++c)
      for (int64_t k = 0; k < size_; ++k) from[c * n_ + marked_[k]] = x[c * size_ + k] * factor_.columns[k];
    return true;
  }

  Attempt<I, T>& attempt_;
  SolverData<I>& data_;
  const System<I, T> system_;
  const SolveCall<T>& solve_;
  const T* const b_;
  const int64_t n_ = data_.order, size_ = data_.marked;
  const I* marked_ = nullptr;
  std::minstd_rand generator_;
  struct Equation {
    T b, left;           // what came to the forward stage, and what x leaves of it
    double terms, of_s;  // |A| |x| and |S| |x2| there
  };
  Array<Equation> equations_;  // the marked ones
  Array<int64_t> place_in_b_;  // of each
  Array<T> from_, errors_;
  Array<double> units_;
  SchurFactor<T>& factor_ = attempt_.schur_factor;
};

}  // namespace

template <class I, class T>
int try_stages(Attempt<I, T>& attempt, const SolveCall<T>& solve, const T* b) {
  return StageErrors<I, T>(attempt, solve, b).run();
}

#define INSTANTIATE(I, T) template int try_stages(Attempt<I, T>&, const SolveCall<T>&, const T*);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
