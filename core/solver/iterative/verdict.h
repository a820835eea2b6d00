// The verdict on a solution: one rule for every type, engine and parameter, and for the cluster solver.
//
// A solution is good if its backward error |b - A x| / (|A| |x| + |b|) is near that of rounding, in the units of A and
// in those of B. Where scales are uneven or pivots poor, the largest entries could hide whole equations; there each row
// is measured beside its own terms, too. Where the caller limits refinement, half of the digits are enough. Any other
// solution is poor, and the call says so.
//
// With a singular matrix x can be so large that this says nothing, while b - A x is as large as b. So where b - A x is
// not small beside b, x must also hold up: each row is solved, one more correction would be small beside x, and x is
// known in spite of rounding. For general types a replaced pivot settles it, unless it serves as it is, and so does a
// pattern that makes any matrix singular.
//
// To measure costs a product with the matrix. Factors whose entries hardly grew, and which kept all their pivots, give
// good solutions; so without refinement the others alone are measured, and those solutions that are large enough to
// hide b.
#pragma once

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>

#include "core/solver/method.h"

namespace ozr::solver {

// What a factor is asked for. Only solutions can be measured and refined; all others have a trial (trial.cpp).
enum class Purpose {
  solution,
  limited_solution,  // the caller limits refinement
  part,              // of a solution, which can be taken from a whole one
  schur_complement,
  stages,
  schur_stages,  // around a Schur complement
};

struct Quality {
  double backward_error = 0;  // the larger of A's and B's
  double residual = 0;        // beside b, the larger of the two again
  double size_of_x = 0;
  double worst_row = 0;      // the largest |b - A x| of a row beside |A| |x| + |b| there; only for uneven scales
  int64_t inexact_rows = 0;  // where that is far more than rounding
};

// What solutions left that were not refined: of right sides that are random in the units of B and in those of A, and
// a solution that is random in those of A, which shows almost the worst that a factor can do.
struct Trial {
  double in_b = 0, in_a = 0, of_solution = 0;  // backward errors
  double of_rows = 0;                          // the largest |b - A x| of a row of the last one, beside |A| |x| there
  // To compare factors. A single row may lose twice as many digits.
  double worst() const { return std::max({in_b, in_a, of_solution, of_rows * of_rows}); }
};

// Of the solutions that stages make of the user's own right sides.
struct StageDemand {
  double allowed = 0;      // backward error
  bool every_row = false;  // each must be as good
};

// In four parts: what a factorization says in advance, what a trial must leave, what a solution must, and whether a
// large solution is one.
template <class R>
struct Verdict {
  static constexpr double eps = std::numeric_limits<R>::epsilon();

  // The backward error that a purpose allows. While there is a better factor to be had, solutions have to be as good as
  // those that it would give.
  static double allowed(Purpose purpose, bool better_to_be_had) {
    const double half_by_trial = 0.2 * std::sqrt(eps);  // other right sides can be some times worse
    switch (purpose) {
      case Purpose::solution: return (better_to_be_had ? 30 : 1000) * eps;
      case Purpose::limited_solution: return better_to_be_had ? 30 * eps : std::sqrt(eps);
      case Purpose::part: return 1000 * eps;
      case Purpose::stages:
      case Purpose::schur_stages: return better_to_be_had ? std::pow(eps, 0.75) : half_by_trial;
      case Purpose::schur_complement: return std::pow(eps, better_to_be_had ? 0.75 : 0.4);
    }
    return 0;
  }

  // The factorization. Solutions may lose twice as many digits as its entries grew by.

  // Half of the digits may be gone.
  static constexpr bool is_doubtful(const PivotCounts& factor) {
    return factor.replaced > 0 || factor.growth * factor.growth * eps > 1;
  }
  // Solutions are good enough only once they are refined, and parts can't be.
  static bool needs_refining(const PivotCounts& factor) {
    return is_doubtful(factor) || factor.growth * factor.growth * std::sqrt(eps) > 0.1;
  }
  // Solutions are measured, even if nobody asked for refinement. Digits are also lost where the scales of B are uneven.
  static bool needs_measuring(const PivotCounts& factor, double unevenness) {
    return factor.replaced > 0 || factor.growth > 10 || is_uneven(factor, unevenness);
  }
  static bool is_uneven(const PivotCounts& factor, double unevenness) {
    return factor.growth * unevenness * std::sqrt(eps) > 0.1;
  }
  // So they are where the factor's last pivots are sums along long rows, which take many digits in single precision.
  static constexpr bool has_long_sums(int64_t longest_row) { return longest_row * eps > 1e-3; }
  // Stages could fail their trial.
  static bool spoils_stages(const PivotCounts& factor) {
    return factor.growth * eps > 0.3 * allowed(Purpose::stages, false);
  }
  // Refinement would hardly converge.
  static constexpr bool is_useless(const PivotCounts& factor) { return factor.growth * eps > 0.01; }
  // Where entries grow much, signs can be only rounding errors. So can those of replaced pivots, which may be all that
  // is left of a nearly singular part.
  static constexpr bool may_lose_signs(const PivotCounts& factor) {
    return factor.replaced > 0 || factor.growth * factor.growth * eps > 0.25;
  }

  // The trial, in place of solutions that can't be measured.

  static bool serves(const Trial& trial, Purpose purpose, bool better_to_be_had) {
    const double most = allowed(purpose, better_to_be_had), half = allowed(purpose, false);
    if (purpose == Purpose::part) return std::max(trial.worst(), trial.of_rows) <= most;
    if (better_to_be_had)
      return std::max({trial.in_b, trial.in_a, trial.of_rows}) <= most && trial.worst() <= 0.5 * half;
    // No factor may solve every row, the units of B may not suit the user's vectors, and a Schur complement may have to
    // be large.
    const double loose = std::pow(eps, 0.4);
    return trial.in_a <= half && trial.in_b <= loose &&
           trial.of_solution <= (purpose == Purpose::schur_stages ? loose : half);
  }
  // The user's own right sides can leave more than random ones, or less.
  static StageDemand of_stages(const Trial& trial, Purpose purpose, bool better_to_be_had) {
    if (better_to_be_had) return {allowed(purpose, true), true};
    return {serves(trial, purpose, false) ? 1e-3 : allowed(Purpose::limited_solution, false)};
  }
  // Of an ill-conditioned matrix no better solution may be known.
  static bool is_exact(double error) { return error <= allowed(Purpose::solution, false); }
  // A correction would change the first three digits at most.
  static constexpr bool is_settled(double size_of_correction, double size_of_x) {
    return size_of_correction <= 1e-3 * size_of_x;
  }
  // Digits are missing only in the units of A.
  static bool needs_units(const std::optional<Trial>& trial) {
    return trial && std::max(trial->worst(), trial->of_rows) > std::max(trial->in_b, allowed(Purpose::stages, true));
  }

  // The solution, and each of its rows.

  static bool is_excellent(Quality q) { return q.backward_error <= 30 * eps; }
  // No step of refinement could do much better. Where the scales themselves are uneven, x would lose as many digits as
  // single rows.
  static bool is_good_enough(Quality q, double unevenness_of_scales) {
    const bool rows_are_good = is_very_uneven(unevenness_of_scales) ? q.worst_row <= 4 * eps : !is_inexact(q.worst_row);
    return q.backward_error <= 10 * eps && rows_are_good;
  }
  // Half of the digits of x can be lost in its largest entries, as they are in B.
  static bool is_very_uneven(double unevenness) { return unevenness * std::sqrt(eps) > 0.01; }
  // Poor pivots can spoil small rows under any scales.
  static bool needs_every_row(double unevenness, const PivotCounts& factor) {
    return is_very_uneven(unevenness) || needs_refining(factor);
  }
  // By |b - A x| of a row beside |A| |x| + |b| there: a better factor may solve it, or it is not solved at all. In
  // single precision three digits less would be half of them.
  static bool is_inexact(double error_of_row) { return error_of_row > std::min(1000 * eps, std::pow(eps, 0.75)); }
  static constexpr bool is_solved(double error_of_row) { return error_of_row <= 0.01; }
  // Errors along what the matrix makes small, which even a good solution has then. A correction takes them off.
  static bool hides_errors(Quality q, const PivotCounts& factor) {
    return needs_refining(factor) && q.residual > 1000 * eps;
  }
  // A backward error also falls if x grows for nothing, as it does along the null space of a singular matrix: if b is
  // balanced to few digits, that takes a little off b - A x each time.
  static bool gains(Quality old, Quality found) {
    const bool grows = old.size_of_x > 0 && found.size_of_x > 10 * old.size_of_x;
    const double growth = grows ? found.size_of_x / (10 * old.size_of_x) : 1;
    return found.residual * std::sqrt(growth) < 0.9 * old.residual;
  }

  // The large solution, which may be one only because it is so large.

  // b is lost in the rounding of A x.
  static constexpr bool hides_b(double size_of_a, double size_of_x, double size_of_b) {
    return size_of_a * size_of_x * eps > 1e-4 * size_of_b;
  }
  static bool may_be_singular(Quality q) { return q.residual > 30 * std::sqrt(eps); }
  // Beside a replaced pivot of a symmetric type, b then has a part that no x can give.
  static constexpr bool leaves_b(Quality q) { return q.residual > 0.1; }
  static constexpr bool holds_up(double worst_row, double size_of_correction, double size_of_x) {
    return is_solved(worst_row) && size_of_correction <= 0.1 * size_of_x;
  }
  // No rounding error can change a solution much, whatever b is.
  static bool is_well_conditioned(double condition, const PivotCounts& factor) {
    return condition * std::max(factor.growth, 1.0) * eps <= 1;
  }
  // By how much could rounding errors in all entries change the size of x? With pivots that may be nothing but such
  // errors, but serve as they are, it is 16 % and more for singular matrices, as thousands of them showed. Where all
  // pivots are larger it is many times x.
  static constexpr bool is_known(double change, bool may_be_errors) { return change <= (may_be_errors ? 0.02 : 1); }
};

}  // namespace ozr::solver
