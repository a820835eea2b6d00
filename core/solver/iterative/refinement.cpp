// Refinement of a solution, up to the verdict. Pivots that stay inside their supernode can be poor, or replaced; plain
// corrections make up for most of that, and flexible GMRES on the factor for the rest.

#include "common/hot_team.h"
#include "common/road.h"
#include "core/blas/kernels.h"
#include "core/solver/iterative/gmres.h"
#include "core/solver/iterative/measure.h"
#include "core/solver/iterative/product.h"
#include "core/solver/kernels/factor.h"
#include "core/solver/prepare/input.h"
#include "core/solver/prepare/sizes.h"
#include "core/solver/threaded.h"
#include "ozr/blas.h"

namespace ozr::solver {
namespace {

template <class I, class T>
class Refinement {
 public:
  Refinement(const System<I, T>& system, RowNorms& norms, const Demand& demand, int64_t nrhs, const T* b, T* x)
      : system_(system),
        data_(system.data),
        norms_(norms),
        demand_(demand),
        n_(data_.order),
        nrhs_(nrhs),
        b_(b),
        x_(x),
        measure_(system, norms),
        allowed_(Rule::allowed(demand.purpose, demand.strict)) {}

  int run(Refined& refined) {
    if (!take_arrays()) return OZR_SOLVER_NO_MEMORY;
    int64_t corrections = 0, most = 0;
    if (const int error = correct(std::min(demand_.most_steps, most_corrections), corrections)) return error;
    bool poor = false;
    for (int64_t j = 0; j < nrhs_; ++j) {
      bool contradicts = false;
      if (const int error = find_contradiction(j, contradicts)) return error;
      if (contradicts) {
        poor = norms_.singular = true;
        refined.backward_error = INFINITY;
        continue;
      }
      const int64_t allowed = demand_.strict ? 0 : std::min(demand_.most_steps - corrections, most_gmres_steps);
      int64_t taken = 0;
      if (const int error = go_on(j, allowed, taken)) return error;
      if (allowed > taken && !norms_.singular && data_.factor->counts.replaced == 0 &&
          Rule::is_excellent(quality_[j]) && quality_[j].worst_row > Rule::half_of_digits)
        if (const int error = solve_small_rows(j, allowed, taken)) return error;
      bool good = quality_[j].backward_error <= allowed_;
      if (demand_.every_row) good &= quality_[j].inexact_rows == 0;
      // With a lost pivot, digits may be missing because an equation contradicts others by that little. So may a whole
      // equation that is small beside others.
      const bool suspicious = data_.factor->counts.replaced > 0 && demand_.purpose == Purpose::solution &&
                              (!Rule::is_excellent(quality_[j]) || !Rule::is_solved(quality_[j].worst_row));
      // Then some equations contradict each other, however little they are beside the others.
      if (norms_.singular) good &= Rule::is_solved(quality_[j].worst_row);
      if (good && (suspicious || Rule::may_be_singular(quality_[j])))
        if (const int error = try_whether_it_holds_up(j, good)) return error;
      refined.worst_row = std::max(refined.worst_row, quality_[j].worst_row);
      most = std::max(most, taken);
      poor |= !good;
      const bool says_nothing = !good && quality_[j].backward_error <= allowed_;
      refined.backward_error = std::max(refined.backward_error, says_nothing ? INFINITY : quality_[j].backward_error);
    }
    refined.steps += corrections + most;
    return poor ? OZR_SOLVER_POOR_SOLUTION : OZR_SOLVER_SUCCESS;
  }

 private:
  using Rule = Verdict<real_t<T>>;
  static constexpr int64_t most_corrections = 10, most_gmres_steps = 3 * Gmres<I, T>::most_steps, unit = 1;
  static constexpr T one = 1, minus_one = -1;

  bool take_arrays() {
    return quality_.take(data_, nrhs_) && residuals_.take(data_, n_ * nrhs_) && measure_.take_arrays();
  }
  double largest(const T* x) const {
    Largest found;
    found.add(x, n_);
    return found.value;
  }

  // Takes x + correction for column j if that is better. Leaves its residual in r, and gives the old error over the
  // new, or 0 if it fell for nothing. A good solution may still gain in its worst row, by a correction that is small.
  double try_correction(int64_t j, T* correction, T* r) {
    T* const x = x_ + j * n_;
    const bool polishes =
        quality_[j].worst_row > 0 && Rule::is_excellent(quality_[j]) && largest(correction) <= 0.01 * largest(x);
    entry::axpy(&n_, &one, x, &unit, correction, &unit);
    const Quality found = measure_(b_ + j * n_, correction, r);
    double gain = Rule::gains(quality_[j], found) ? quality_[j].backward_error / found.backward_error : 0;
    if (polishes && Rule::is_excellent(found)) {
      gain = std::max(gain, quality_[j].worst_row / found.worst_row);
      // Equations that follow from each other may be solved one after the other.
      if (found.inexact_rows < quality_[j].inexact_rows) gain = std::max(gain, 2.0);
    }
    if (gain > 1) {
      entry::copy(&n_, correction, &unit, x, &unit);
      quality_[j] = found;
    }
    return gain;
  }

  // The columns that still gain are solved together; their residuals lie side by side.
  int correct(int64_t most_steps, int64_t& steps) {
    measure_(nrhs_, b_, x_, residuals_.data(), quality_.data());
    Array<int64_t> open_columns;
    int64_t open = 0;
    for (int64_t j = 0; j < nrhs_; ++j) {
      if (Rule::is_finished(quality_[j]) && !Rule::hides_errors(quality_[j], data_.factor->counts)) continue;
      if (!open_columns.at_least(data_, nrhs_)) return OZR_SOLVER_NO_MEMORY;
      if (open < j) std::copy_n(&residuals_[j * n_], n_, &residuals_[open * n_]);
      open_columns[open++] = j;
    }
    Array<T> corrections;
    if (open > 0 && most_steps > 0 && !corrections.take(data_, open * n_)) return OZR_SOLVER_NO_MEMORY;
    for (; open > 0 && steps < most_steps; ++steps) {
      OZR_ROAD("solver.correction");
      if (const int error = system_.solve(open, residuals_.data(), corrections.data())) return error;
      const int64_t tried = std::exchange(open, 0);
      for (int64_t k = 0; k < tried; ++k) {
        const int64_t j = open_columns[k];
        const double gain = try_correction(j, &corrections[k * n_], &residuals_[open * n_]);
        if (gain >= 2 && !Rule::is_finished(quality_[j])) open_columns[open++] = j;
      }
    }
    return OZR_SOLVER_SUCCESS;
  }

  // Has system j no solution because B is singular? The factor is that of B + E, where E has the replaced pivots. So
  // v - (B + E)^-1 B v leaves only what E sees of v, and the null space of B as it was. Where B equals its transpose or
  // adjoint, no product with it has a part along that space. This is far sooner known than that GMRES fails.
  int find_contradiction(int64_t j, bool& found) {
    const Quality& q = quality_[j];
    if (demand_.strict || !data_.method().has_d() || data_.factor->counts.replaced == 0 ||
        (q.backward_error <= allowed_ && !Rule::may_be_singular(q)))
      return OZR_SOLVER_SUCCESS;
    Array<T> v, product, correction;
    if (!v.take(data_, n_) || !product.take(data_, n_) || !correction.take(data_, n_)) return OZR_SOLVER_NO_MEMORY;
    std::copy_n(x_ + j * n_, n_, v.data());
    for (double before = INFINITY;;) {
      system_.multiply(v.data(), product.data());
      const double left = largest(product.data()) / (norms_.of_b * largest(v.data()));
      if (left <= 10 * Rule::eps) break;
      if (!(left < 0.5 * before)) return OZR_SOLVER_SUCCESS;
      before = left;
      if (const int error = system_.solve(1, product.data(), correction.data())) return error;
      entry::axpy(&n_, &minus_one, correction.data(), &unit, v.data(), &unit);
    }
    const T* const b = b_ + j * n_;
    const double along = part_along(v.data(), b);
    double length = 0, length_in_a = 0;
    Largest of_b_in_a;
    for (int64_t i = 0; i < n_; ++i) {
      const double scale = system_.scales.right(system_.op, i);
      length += size_of(v[i]);
      length_in_a += size_of(v[i]) * scale;
      of_b_in_a.add(size_of(b[i]) / scale);
    }
    // The least residual of any x.
    const double of_b = along / (length * largest(b)), of_a = along / (length_in_a * of_b_in_a.value);
    found = Rule::may_be_singular({.residual = std::max(of_a, of_b)});
    if (!found) return OZR_SOLVER_SUCCESS;
    // That says something only if v is also nothing to each single row.
    double unsolved;
    if (!find_unsolved(v.data(), nullptr, product.data(), unsolved)) return OZR_SOLVER_NO_MEMORY;
    found = unsolved <= 100 * Rule::eps;
    return OZR_SOLVER_SUCCESS;
  }

  // What no x takes off b, where v is in the null space of a symmetric type.
  double part_along(const T* v, const T* b) const {
    const bool adjoint = !is_complex<T> || is_hermitian(data_.settings.type);
    std::complex<double> part = 0;
    for (int64_t i = 0; i < n_; ++i)
      part += std::complex<double>(adjoint ? conjugate(v[i]) : v[i]) * std::complex<double>(b[i]);
    return std::abs(part);
  }

  // Beside a replaced pivot x can leave little of b in all, and yet everything that a few rows have: the small current
  // into a part of a circuit that hardly reaches ground. There r is far more than rounding errors, and its correction
  // is nearly a null vector that lives on that part alone.
  int find_lost_part(int64_t j, const T* r, bool& lost) {
    lost = false;
    if (quality_[j].inexact_rows == 0 || !Rule::may_be_singular(quality_[j])) return OZR_SOLVER_SUCCESS;
    Array<T> inexact, v;
    Array<double> terms;
    if (!inexact.take(data_, n_) || !v.take(data_, n_) || !terms.take(data_, n_, 0)) return OZR_SOLVER_NO_MEMORY;
    const T *const x = x_ + j * n_, *const b = b_ + j * n_;
    // b may come from a product with a solution that was larger there, and have its rounding errors.
    add_terms(data_, system_.values, system_.op, x, 0.01 * largest(x), terms.data());
    for (int64_t i = 0; i < n_; ++i)
      inexact[i] = size_of(r[i]) > Rule::inexact_row * (terms[i] + size_of(b[i])) ? r[i] : T(0);
    if (const int error = system_.solve(1, inexact.data(), v.data())) return error;
    const auto size = static_cast<real_t<T>>(largest(v.data()));
    if (!(size > 0)) return OZR_SOLVER_SUCCESS;
    for (int64_t i = 0; i < n_; ++i) v[i] /= size;  // with b it might leave the range
    double of_b = 0;                                // and what rounding errors may bring into these rows
    for (int64_t i = 0; i < n_; ++i) of_b += size_of(v[i]) * (size_of(b[i]) + Rule::inexact_row * terms[i]);
    lost = Rule::leaves_b({.residual = part_along(v.data(), r) / of_b});
    return OZR_SOLVER_SUCCESS;
  }

  // The largest |r| of a row beside |B| |x| + |b| there.
  bool find_unsolved(const T* x, const T* b, const T* r, double& unsolved) const {
    Array<double> terms;
    if (!terms.take(data_, n_)) return false;
    for (int64_t i = 0; i < n_; ++i) terms[i] = b ? size_of(b[i]) : 0;
    add_terms(system_, x, terms.data());
    Largest found;
    for (int64_t i = 0; i < n_; ++i)
      if (r[i] != T(0)) found.add(size_of(r[i]) / terms[i]);
    unsolved = found.value;
    return true;
  }

  // For column j, which might be a solution only because it is so large. It holds up if it passes these tests:
  //
  // | the factor                        | tests                                                                     |
  // |-----------------------------------|---------------------------------------------------------------------------|
  // | kept all pivots                   | none if the condition is small, else a small correction, and it is known  |
  // | replaced some of a symmetric type | b is mostly solved, in each part; a small correction, and x is in reach   |
  // | kept poor ones of a general type  | it is known, and a small correction                                       |
  // | replaced some of a general type   | it never does                                                             |
  // | is that of other values           | a small correction, found by refinement                                   |
  // | is in double precision            | it is known, in spite of what b has lost                                  |
  int try_whether_it_holds_up(int64_t j, bool& holds_up) {
    const PivotCounts& counts = data_.factor->counts;
    holds_up = false;
    if (demand_.is_exact) return try_whether_it_is_known(j, holds_up);
    if (!system_.is_factored()) return try_to_correct(j, holds_up);
    if (counts.replaced == 0) {
      if (norms_.condition == 0)
        if (const int error = find_condition(system_, norms_)) return error;
      if ((holds_up = Rule::is_well_conditioned(norms_.condition, counts))) return OZR_SOLVER_SUCCESS;
    } else if (is_general(data_.settings.type)) {
      if (counts.kept != counts.replaced) return OZR_SOLVER_SUCCESS;
      const int error = try_whether_it_is_known(j, holds_up);
      return error || !holds_up ? error : try_whether_it_solves_anything(j, holds_up);
    } else if (Rule::leaves_b(quality_[j])) {
      return OZR_SOLVER_SUCCESS;
    }
    Array<T> correction;
    if (!correction.take(data_, n_)) return OZR_SOLVER_NO_MEMORY;
    const T *const x = x_ + j * n_, *const b = b_ + j * n_;
    T* const r = residuals_.data();
    measure_(b, x, r);
    if (counts.replaced > 0) {
      bool lost;
      if (const int error = find_lost_part(j, r, lost); error || lost) return error;
    }
    if (const int error = system_.solve(1, r, correction.data())) return error;
    double unsolved;
    if (!find_unsolved(x, b, r, unsolved)) return OZR_SOLVER_NO_MEMORY;
    const double size_of_x = largest(x);
    holds_up = Rule::holds_up(unsolved, largest(correction.data()), size_of_x);
    if (!holds_up) return OZR_SOLVER_SUCCESS;
    return counts.replaced > 0 ? try_to_reach(x, size_of_x, holds_up) : try_whether_it_is_known(j, holds_up);
  }

  // Where the matrix equals its transpose or adjoint, products with a singular one have no part along its null space.
  // That is where x points if it is large for no other reason, so a system with x on the right would stay unsolved.
  int try_to_reach(const T* x, double size_of_x, bool& reached) {
    Array<T> b, y;
    if (!b.take(data_, n_) || !y.take(data_, n_)) return OZR_SOLVER_NO_MEMORY;
    const bool adjoint = !is_complex<T> || is_hermitian(data_.settings.type);
    for (int64_t i = 0; i < n_; ++i) b[i] = (adjoint ? x[i] : conjugate(x[i])) / real_t<T>(size_of_x);
    return solve_anew(b.data(), y.data(), reached);
  }

  // The factor is that of other values, so no single solve with it gives the correction.
  int try_to_correct(int64_t j, bool& holds_up) {
    Array<T> left, y;
    Array<double> terms;
    if (!left.take(data_, n_) || !y.take(data_, n_) || !terms.take(data_, n_, 0)) return OZR_SOLVER_NO_MEMORY;
    const T *const x = x_ + j * n_, *const b = b_ + j * n_;
    measure_(b, x, left.data());
    add_terms(data_, system_.values, system_.op, x, 0, terms.data());
    Largest unsolved, of_b;
    for (int64_t i = 0; i < n_; ++i) {
      const double size = terms[i] + size_of(b[i]);
      if (size == 0) continue;
      unsolved.add(size_of(left[i]) / size);
      of_b.add(size_of(b[i]) / size);
    }
    // So much of b may be lost in the rounding of every row that a new factor has to tell.
    if (Rule::may_be_singular({.residual = unsolved.value / of_b.value})) return OZR_SOLVER_SUCCESS;
    if (const int error = solve_anew(left.data(), y.data(), holds_up)) return error;
    holds_up &= Rule::holds_up(unsolved.value, largest(y.data()), largest(x));
    return OZR_SOLVER_SUCCESS;
  }

  // Whether op(B) y = b has a solution as far as refinement knows.
  int solve_anew(const T* b, T* y, bool& solved) {
    if (const int error = system_.solve(1, b, y)) return error;
    Refinement other(system_, norms_, demand_, 1, b, y);
    if (!other.take_arrays()) return OZR_SOLVER_NO_MEMORY;
    int64_t steps = 0, gmres_taken = 0;
    int error = other.correct(most_corrections, steps);
    if (!error) error = other.go_on(0, most_gmres_steps, gmres_taken);
    if (error) return error;
    T* const r = residuals_.data();
    other.measure_(b, y, r);
    solved = norm_of(r) < 0.5 * norm_of(b);
    return OZR_SOLVER_SUCCESS;
  }

  real_t<T> norm_of(const T* x) const { return kernel::nrm2(&n_, x, &unit); }

  // Rounds of GMRES for column j, as long as they help.
  int go_on(int64_t j, int64_t most_steps, int64_t& steps) {
    for (bool gained = true; gained && steps < most_steps && quality_[j].backward_error > 100 * Rule::eps;)
      if (const int error = gmres(j, most_steps - steps, steps, gained)) return error;
    return OZR_SOLVER_SUCCESS;
  }

  // What rounding leaves of the large rows can be more than all of a small one, and so is every correction of it. In
  // twice the digits they fall under the small ones.
  int solve_small_rows(int64_t j, int64_t most_steps, int64_t& steps) {
    Array<T> x;
    if (!x.take(data_, n_)) return OZR_SOLVER_NO_MEMORY;
    entry::copy(&n_, x_ + j * n_, &unit, x.data(), &unit);
    const T* const b = b_ + j * n_;
    return correct_exactly(system_, b, x.data(), most_steps, steps, [&] {
      const Quality found = measure_(b, x.data(), residuals_.data());
      if (!Rule::is_excellent(found)) return true;
      if (found.worst_row < quality_[j].worst_row) {
        entry::copy(&n_, x.data(), &unit, x_ + j * n_, &unit);
        quality_[j] = found;
      }
      return found.worst_row == 0;
    });
  }

  // By how much could rounding errors in all entries change |x|? With op(B)^T w = sign(x) that is the sum of
  // |w| (|B| |x| + |b|) eps. The smallest pivot of a singular matrix is itself such an error.
  int try_whether_it_is_known(int64_t j, bool& holds_up) {
    // The pivot is then an error where B has no entry.
    if (data_.full_storage && !norms_.singular_pattern && !find_singular_pattern(system_, norms_))
      return OZR_SOLVER_NO_MEMORY;
    if (norms_.singular_pattern.value_or(false)) return static_cast<void>(holds_up = false), OZR_SOLVER_SUCCESS;
    Array<T> sign, w;
    Array<double> terms;
    if (!sign.take(data_, n_) || !w.take(data_, n_) || !terms.take(data_, n_)) return OZR_SOLVER_NO_MEMORY;
    const T *const x = x_ + j * n_, *const b = b_ + j * n_;
    double size_of_x = 0, change = 0;
    for (int64_t i = 0; i < n_; ++i) {
      const double size = size_of(x[i]);
      sign[i] = size > 0 ? T(x[i] / real_t<T>(size)) : one;
      if (system_.op == Op::plain) sign[i] = conjugate(sign[i]);
      size_of_x += size;
      terms[i] = size_of(b[i]);
    }
    const Op other = system_.op == Op::plain ? Op::transposed : Op::plain;
    if (const int error = system_.engine.solve({.op = other, .nrhs = 1, .b = sign.data(), .x = w.data()})) return error;
    if (!demand_.is_exact) add_terms(data_, system_.values, system_.op, x, 0, terms.data());
    for (int64_t i = 0; i < n_; ++i) change += size_of(w[i]) * terms[i];
    holds_up = Rule::is_known(change * Rule::eps / size_of_x, demand_.is_exact || data_.factor->counts.replaced > 0);
    return OZR_SOLVER_SUCCESS;
  }

  // Of a singular matrix with large blocks of zeros, errors in the entries leave x as it is. But the product with x is
  // nothing beside b, so a correction finds x once more, or a part of it if x was corrected in that way before.
  int try_whether_it_solves_anything(int64_t j, bool& holds_up) {
    Array<T> correction;
    if (!correction.take(data_, n_)) return OZR_SOLVER_NO_MEMORY;
    const T* const x = x_ + j * n_;
    T* const r = residuals_.data();
    measure_(b_ + j * n_, x, r);
    if (const int error = system_.solve(1, r, correction.data())) return error;
    holds_up = Rule::holds_up(0, largest(correction.data()), largest(x));
    return OZR_SOLVER_SUCCESS;
  }

  // One round of GMRES for column j.
  int gmres(int64_t j, int64_t most_steps, int64_t& steps, bool& gained) {
    Gmres<I, T> round(system_);
    if (!round.take_arrays()) return OZR_SOLVER_NO_MEMORY;
    measure_(b_ + j * n_, x_ + j * n_, round.vector());
    int64_t taken = 0;
    if (const int error = round.run(Rule::eps / quality_[j].backward_error, most_steps, taken)) return error;
    steps += taken;
    gained = taken > 0 && try_correction(j, round.vector(), residuals_.data()) > 1;
    return OZR_SOLVER_SUCCESS;
  }

  const System<I, T>& system_;
  SolverData<I>& data_;
  RowNorms& norms_;
  const Demand& demand_;
  const int64_t n_, nrhs_;
  const T* const b_;
  T* const x_;
  Measure<I, T> measure_;
  const double allowed_;  // backward error
  Array<Quality> quality_;
  Array<T> residuals_;
};

}  // namespace

template <class I, class T>
int refine(const System<I, T>& system, RowNorms& norms, int64_t nrhs, const T* b, T* x, const Demand& demand,
           Refined& refined) {
  if (norms.of_b == 0 && !find_norms(system, norms)) return OZR_SOLVER_NO_MEMORY;
  return Refinement<I, T>(system, norms, demand, nrhs, b, x).run(refined);
}

#define INSTANTIATE(I, T) \
  template int refine(const System<I, T>&, RowNorms&, int64_t, const T*, T*, const Demand&, Refined&);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
