// The verdict on a solution: one rule for every type, engine and parameter, and for the cluster solver.
//
// A solution is good if its backward error |b - A x| / (|A| |x| + |b|) is near that of rounding, in the units of A and
// in those of B. The largest entries could hide whole equations, so each row is measured beside its own terms, too.
// If no better factor can be had, such rows are solved with x in twice the digits, and half of the digits are enough
// where the caller limits refinement. Any other solution is poor, and the call says so.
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

#include "core/solver/method.h"

namespace ozr::solver {

// What is asked of a factor, and measured.
enum class Purpose {
  solution,
  limited_solution,  // whose refinement the caller limits
  trial,             // other right sides can be some times worse
  schur_complement,
};

// What solutions with a factor may lack.
enum class Doubt {
  none,
  some,            // they are measured, even if nobody asked for refinement
  unrefined,       // they are good enough only once they are refined, and parts can't be
  small_unknowns,  // these may have no digits left, so stages around a Schur complement need twice the digits
  half,            // half of the digits may be gone. So may the signs of pivots, which are only rounding errors then
};

struct Quality {
  double backward_error = 0;  // the larger of A's and B's
  double residual = 0;        // beside b, the larger of the two again
  double size_of_x = 0;
  double worst_row = 0;      // the largest |b - A x| of a row beside |A| |x| + |b| there; 0 up to allowed_in_rows()
  int64_t inexact_rows = 0;  // where that is far more than rounding
};

// Parts of solutions can't be measured. So this is what whole ones left that were not refined: of right sides that are
// random in the units of B and in those of A, and a solution that is random in those of A, which shows almost the worst
// that a factor can do.
struct Trial {
  double in_b = 0, in_a = 0, of_solution = 0;  // backward errors
  double of_rows = 0;                          // the largest |b - A x| of a row of the last one, beside |A| |x| there
  // To compare factors. A single row may lose twice as many digits.
  double worst() const { return std::max({in_b, in_a, of_solution, of_rows * of_rows}); }
};

// In four parts: what a factorization says in advance, what a trial must leave, what a solution must, and whether a
// large solution is one.
template <class R>
struct Verdict {
  static constexpr double eps = std::numeric_limits<R>::epsilon();

  // The error that a purpose allows. Strictly it has to be as small as the next attempt would make it.
  static double allowed(Purpose purpose, bool strict) {
    switch (purpose) {
      case Purpose::solution: return (strict ? 30 : 1000) * eps;
      case Purpose::limited_solution: return strict ? 30 * eps : std::sqrt(eps);
      case Purpose::trial: return half_of_digits;
      case Purpose::schur_complement: return std::pow(eps, strict ? 0.75 : 0.4);
    }
    return 0;
  }
  inline static const double half_of_digits = 0.2 * std::sqrt(eps);

  // The factorization. Solutions may lose twice as many digits as its entries grew by, and more where the scales of B
  // are uneven.

  static constexpr bool grew_too_much(double growth) { return growth * growth * eps > 0.25; }
  // Smaller pivots beside the largest entry of B may be nothing but rounding errors, and are replaced. Where entries
  // grew, larger ones may be, too.
  inline static const double lost_pivot = std::pow(eps, 0.8);
  static bool may_hide_signs(double growth) { return growth * eps > lost_pivot; }
  static Doubt doubt(const PivotCounts& factor, double unevenness = 1) {
    const double growth = factor.growth, in_a = growth * unevenness;
    return factor.replaced > 0 || grew_too_much(growth)             ? Doubt::half
           : in_a * eps > 1                                         ? Doubt::small_unknowns
           : std::max(growth * growth, in_a) * std::sqrt(eps) > 0.1 ? Doubt::unrefined
           : growth > 10                                            ? Doubt::some
                                                                    : Doubt::none;
  }
  // What new analyses left where they cured nothing. As a rule another one leaves the like again.
  struct Incurable {
    int64_t fewest = std::numeric_limits<int64_t>::max(), most = 0;  // replaced pivots
    double growth = 0;

    void add(const PivotCounts& left) {
      if (doubt(left) < Doubt::half) *this = {};
      else *this = {std::min(fewest, left.replaced), std::max(most, left.replaced), std::max(growth, left.growth)};
    }
    bool has(const PivotCounts& factor) const {
      return fewest <= factor.replaced && factor.replaced <= most &&
             (!grew_too_much(factor.growth) || factor.growth <= 10 * growth);
    }
  };
  // Whether an error that corrections leave lies in the null space of B. Then they are nothing but rounding errors
  // beside it, and terms as large as those of B cancel in B's product with it. Where even the terms are small, scales
  // that don't suit these values may be all that is wrong.
  static bool is_null(double correction, double terms) { return correction <= 100 * std::sqrt(eps) && terms > 0.1; }
  // Solutions are also measured where the factor's last pivots are sums along long rows, which take many digits in
  // single precision.
  static constexpr bool has_long_sums(int64_t longest_row) { return longest_row * eps > 1e-3; }

  // A row of a Schur complement, where the terms that its rounding errors come from were so many times larger.
  static bool may_lose_half_of_schur(double loss) { return !(loss * std::sqrt(eps) <= 1); }
  // Rows of a Schur complement lose so much even where nothing is wrong. In single precision they may lose more, as
  // long as stages would leave x half of its digits.
  static double nearly_exact(const PivotCounts& factor, double unevenness) {
    const double always = std::pow(eps, 0.8), growth = factor.growth * unevenness;
    return growth * growth * std::sqrt(eps) > 1 ? always : std::max(always, std::min(1000 * eps, half_of_digits));
  }

  // The trial, in place of solutions that can't be measured.

  static bool serves_parts(const Trial& trial) { return std::max(trial.worst(), trial.of_rows) <= 1000 * eps; }

  // The solution, and each of its rows.

  static bool is_excellent(Quality q) { return q.backward_error <= 30 * eps; }
  // No step of refinement could do much better.
  static bool is_finished(Quality q) { return q.backward_error <= 10 * eps && q.worst_row == 0; }
  // Where the scales themselves are uneven, x would lose as many digits as single rows.
  static double allowed_in_rows(double unevenness_of_scales) {
    return is_very_uneven(unevenness_of_scales) ? 30 * eps : inexact_row;
  }
  // Half of the digits of x can be lost in its largest entries, as they are in B.
  static bool is_very_uneven(double unevenness) { return unevenness * std::sqrt(eps) > 0.01; }
  // By |b - A x| of a row beside |A| |x| + |b| there: a better factor may solve it, or it is not solved at all. In
  // single precision three digits less would be half of them.
  inline static const double inexact_row = std::min(1000 * eps, std::pow(eps, 0.75));
  static constexpr bool is_solved(double error_of_row) { return error_of_row <= 0.01; }
  // Errors along what the matrix makes small, which even a good solution has then. A correction takes them off.
  static bool hides_errors(Quality q, const PivotCounts& factor) {
    return doubt(factor) >= Doubt::unrefined && q.residual > 1000 * eps;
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
