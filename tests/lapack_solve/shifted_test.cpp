// Shifted triangular solves: every solution is put back into its own system.
#include "ozr/lapack.h"
#include "support/matrices.h"
#include "support/run.h"

namespace ozr::test {
namespace {

// Solves many triangular systems that share one matrix, where system k has its own shift w[k], its
// own order and its own scale. Problem holds the inputs; solve works on a copy of the right sides
// and fills scale, which residual then reads, so residual must follow the solve that produced x.
// The tests cover equal results on different thread counts, growth that needs scaling, and an
// exactly singular system.
template <class T>
class ShiftedSolves : public ::testing::Test {};
using ComplexElements = ::testing::Types<cfloat, cdouble>;
TYPED_TEST_SUITE(ShiftedSolves, ComplexElements);

template <class T>
auto size(T x) {
  return std::abs(std::real(x)) + std::abs(std::imag(x));
}

// The order of the fields matters: n and nrhs are set first because the defaults of a, b, w,
// bounds and scale are built from them. Scale starts at -1, a value that the checks below would
// not accept.
template <class T>
struct Problem {
  using R = real_t<T>;
  int64_t n, nrhs;
  R smin = std::numeric_limits<R>::min(), tscal = 1;
  Dense<T> a = random_matrix<T>(n, n, 1), b = random_matrix<T>(n, nrhs, 2, 3);
  std::vector<T> w = random_vector<T>(nrhs, 3);
  std::vector<R> bounds = std::vector<R>(n, R(2 * n)), scale = std::vector<R>(nrhs, -1);

  Dense<T> solve(char trans) {
    auto x = b;
    entry::latrsm_uxny(&trans, &n, &nrhs, a.ptr(), &a.ld, x.ptr(), &x.ld, scale.data(), bounds.data(), w.data(), &smin,
                       &tscal);
    return x;
  }

  // The largest residual of system k, relative to the largest terms in its rows.
  double residual(char trans, int64_t k, const Dense<T>& x) const {
    // Without transposing, system k covers the leading n - nrhs + 1 + k rows: with 90 and 70,
    // system 0 has 21 rows and system 69 has 90. Otherwise it covers rows k to n - 1.
    const int64_t first = trans == 'N' ? 0 : k, end = trans == 'N' ? n - nrhs + 1 + k : n;
    double worst = 0, largest = 1e-300;
    for (int64_t i = first; i < end; ++i) {
      cdouble sum = -cdouble(b(i, k)) * double(scale[k]) / (trans == 'N' ? double(tscal) : 1.0);
      double terms = std::abs(sum);
      for (int64_t j = trans == 'N' ? i : first; j < (trans == 'N' ? end : i + 1); ++j) {
        T m = trans == 'N' ? a(i, j) : a(j, i);
        const R least = std::max(smin, std::numeric_limits<R>::epsilon() * size(w[k]));
        // A shifted diagonal element that is too small is replaced by the threshold, and the
        // residual must be taken with the matrix that was really solved.
        if (i == j) m = size(m - w[k]) < least ? T(least) : m - w[k];
        const cdouble term = cdouble(trans == 'N' ? m : conjugate(m)) * cdouble(x(j, k));
        sum += term;
        terms += std::abs(term);
      }
      worst = std::max(worst, std::abs(sum));
      largest = std::max(largest, terms);
    }
    return std::isfinite(largest) ? worst / largest : 1;
  }
};

TYPED_TEST(ShiftedSolves, EachSystemHasItsShiftAndOrder) {
  using T = TypeParam;
  for (char trans : {'N', 'C'})
    for (real_t<T> tscal : {1.0, 0.5}) {
      Problem<T> p{.n = 90, .nrhs = 70, .tscal = tscal};
      for (int64_t j = 0; j < p.n; ++j) p.a(j, j) += real_t<T>(20);
      Dense<T> first;
      for (int threads : {1, 2, 7}) {
        const Threads use(threads);
        const Road road("lapack.latrsm.columns");
        const auto x = p.solve(trans);
        EXPECT_EQ(road.runs(), threads > 1);
        if (threads == 1) first = x;
        EXPECT_EQ(x.data, first.data);
        for (int64_t k = 0; k < p.nrhs; ++k) {
          // With tscal 0.5 both forms return twice the unscaled solution. The transposed one
          // reports this as scale 2, the other leaves scale at 1, which is why residual divides by
          // tscal only there.
          EXPECT_EQ(p.scale[k], trans == 'N' ? 1 : 1 / tscal);
          ASSERT_LE(p.residual(trans, k, x), tolerance<T>(4)) << trans << k << " on " << threads;
        }
        // These elements lie outside their systems, row 89 below the 21 rows of system 0 and row 0
        // above system 1, and must keep their values.
        EXPECT_EQ(trans == 'N' ? x(p.n - 1, 0) : x(0, 1), trans == 'N' ? p.b(p.n - 1, 0) : p.b(0, 1));
      }
    }
}

// Small diagonals, and shifts that hit one: solutions grow beyond all bounds, and the scale holds them.
TYPED_TEST(ShiftedSolves, GrowthIsScaledAway) {
  using T = TypeParam;
  using R = real_t<T>;
  const Threads use(4);
  for (char trans : {'N', 'C'}) {
    Problem<T> p{.n = 150, .nrhs = 60};
    for (int64_t j = 0; j < p.n; ++j) p.a(j, j) *= R(0.001);
    // Shift k equals diagonal element 60 + k, which lies inside system k in both forms, so each
    // system meets a zero diagonal.
    for (int64_t k = 0; k < p.nrhs; ++k) p.w[k] = p.a(60 + k, 60 + k);
    p.b(70, 3) = std::numeric_limits<R>::max() / 4;
    const auto x = p.solve(trans);
    for (int64_t k = 0; k < p.nrhs; ++k) ASSERT_LE(p.residual(trans, k, x), tolerance<T>(20)) << trans << k;
    EXPECT_LT(*std::min_element(p.scale.begin(), p.scale.end()), 1e-3);
  }
}

TYPED_TEST(ShiftedSolves, SingularSystemGivesANullVector) {
  using T = TypeParam;
  for (char trans : {'N', 'C'}) {
    // With smin and the shift both zero, the threshold is zero as well, so the zero at 17 is not
    // replaced. Scale 0 removes the right side from the residual, which then tests for a null
    // vector.
    Problem<T> p{.n = 40, .nrhs = 1, .smin = 0};
    p.w[0] = 0;
    p.a(17, 17) = 0;
    const auto x = p.solve(trans);
    EXPECT_EQ(p.scale[0], 0);
    EXPECT_EQ(x(17, 0), T(1));
    EXPECT_LE(p.residual(trans, 0, x), tolerance<T>(4));
  }
}

}  // namespace
}  // namespace ozr::test
