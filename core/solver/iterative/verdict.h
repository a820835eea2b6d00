// The verdict on a solution, one rule for every type, engine and parameter, and for the cluster solver.
//
// A solution is good if its backward error |b - A x| / (|A| |x| + |b|) is near that of rounding, in the units of A and
// in those of B. Where pivots had to be replaced the matrix may be singular, and x so large that this says nothing:
// then b - A x must also be small beside b. Any other solution is poor, and the call says so.
//
// To measure that costs a product with the matrix. Factors whose entries hardly grew, and which kept all their pivots,
// give good solutions; so without refinement the others alone are measured, and for definite types those solutions that
// are large enough to hide b.
#pragma once

#include <limits>

#include "core/solver/method.h"

namespace ozr::solver {

struct Quality {
  double backward_error = 0;  // the larger of A's and B's
  double residual = 0;        // beside b, the larger of the two again
};

template <class R>
struct Verdict {
  static constexpr double eps = std::numeric_limits<R>::epsilon();

  static constexpr bool good(Quality q, bool may_be_singular) {
    return q.backward_error <= 1000 * eps && (!may_be_singular || q.residual <= 0.01);
  }
  // No step of refinement could do much better.
  static constexpr bool as_good_as_can_be(Quality q) { return q.backward_error <= 10 * eps; }

  // What a factorization says in advance. Solutions lose as many digits as its entries grew by.
  static constexpr bool needs_measuring(const PivotCounts& factor) {
    return factor.replaced > 0 || factor.growth > 1000;
  }
  // Half of the digits may be gone. A part of a solution can't be measured, so it isn't taken from such a factor.
  static bool is_doubtful(const PivotCounts& factor) {
    return factor.replaced > 0 || factor.growth * factor.growth * eps > 1;
  }
  // Refinement would hardly converge.
  static constexpr bool is_useless(const PivotCounts& factor) { return factor.growth * eps > 0.01; }
  // Cholesky factors are as good as rounding allows, but a solution of this size can hide b in the rounding of A x.
  static constexpr bool hides(double size_of_a, double size_of_x, double size_of_b) {
    return size_of_a * size_of_x * eps > 1e-4 * size_of_b;
  }
};

}  // namespace ozr::solver
