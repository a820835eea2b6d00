// The steps of the contour road by themselves: moments, counts, and the core's solver inside a spectrum.
#include "core/eigen/iterate.h"
#include "sparse/eigen/count_series.h"
#include "sparse/eigen/window.h"
#include "sparse_eigen/problems.h"

namespace ozr::test {
namespace {

using eigen::Interval;

// Upper triangle by rows, counted from 1. The columns of a row run downwards, from the last to the
// diagonal, so the code under test can't count on ascending indices.
struct Upper {
  std::vector<int64_t> start{1}, index;
  std::vector<double> values;

  explicit Upper(const Matrix& a) {
    for (int64_t i = 0; i < a.rows; ++i) {
      for (int64_t j = a.rows - 1; j >= i; --j)
        if (a(i, j) != 0) index.push_back(j + 1), values.push_back(a(i, j));
      start.push_back(index.size() + 1);
    }
  }
  // Hands out pointers into the vectors, so the Upper must outlive the use of the view. A
  // temporary is enough for a single call.
  eigen::Triangle<double> view() const {
    return {int64_t(start.size()) - 1, start.data(), index.data(), values.data()};
  }
};

// y := A x for blocks by rows
void multiply_rows(const Matrix& a, int64_t columns, const double* x, double* y) {
  // Read by columns, x stored by rows is the transpose of X. The product is therefore formed as
  // Y^T = X^T A^T, which is why A comes second and transposed.
  eigen::multiply("NT", columns, a.rows, a.rows, x, columns, a.ptr(), a.ld, y, columns);
}

// Keeps a reference, so the matrix must outlive the operator. Returning 0 reports success.
struct DenseOperator final : eigen::Operator<double> {
  const Matrix& a;
  DenseOperator(const Matrix& matrix, eigen::Kind what) : Operator(what, matrix.rows), a(matrix) {}
  int apply(const double* x, double* y, int64_t columns) override {
    multiply_rows(a, columns, x, y);
    return 0;
  }
};

TEST(Moments, ExactAndEstimated) {
  const Matrix a = ramp(40, 40, -1, 2);
  const Interval domain{-2, 3};
  std::vector<double> exact(16), once(16), twice(16);
  ASSERT_EQ(eigen::exact_moments(Upper(a).view(), domain, 16, exact.data()), 0);
  const auto values = dense_eigenvalues(a, identity(40));
  for (int k = 0; k < 16; ++k) {
    double trace = 0;
    // Moment k is the sum of the Chebyshev polynomial T_k over the eigenvalues mapped from the
    // domain. For k = 0 each of the 40 values adds 1, which gives 40.
    for (const double value : values) trace += std::cos(k * domain.angle(value));
    EXPECT_NEAR(exact[k], trace, 1e-11);
  }

  const Threads three(3);
  DenseOperator unsymmetric(a, eigen::Kind::pencil), symmetric(a, eigen::Kind::standard);
  eigen::Moments<double> plain(unsymmetric, domain, 2000), resumed(symmetric, domain, 2000);
  ASSERT_EQ(plain.extend(16, once.data()), 0);
  // Stops at 6 moments and goes on to 16. The result must match the run in one go to 1e-12,
  // although the two operators are of different kinds, while the estimate itself is held to the
  // exact moments by 0.02 only.
  ASSERT_EQ(resumed.extend(6, twice.data()), 0);
  ASSERT_EQ(resumed.extend(16, twice.data()), 0);
  EXPECT_LT(difference(once, exact), 0.02);
  EXPECT_LT(difference(twice, once), 1e-12);
}

TEST(CountSeries, FindsAndSubdivides) {
  const Upper whole_numbers(diagonal(40, [](int64_t i) { return i + 1.0; }));
  for (const bool largest : {true, false}) {
    eigen::CountSeries series({0, 41}, largest);
    std::vector<double> moments(512);
    ASSERT_EQ(eigen::exact_moments(whole_numbers.view(), series.domain(), 512, moments.data()), 0);
    ASSERT_EQ(series.expand(512, moments.data()), 0);
    // The eigenvalues are 1 to 40, and the count runs from the wanted end: 30 lie above 10.5 and
    // 10 below.
    EXPECT_NEAR(series.count_at(10.5), largest ? 30 : 10, 0.1);

    double ends[] = {0, 0, 0, 41};
    // Finds the inner bound of the 16 wanted values: ends[0] when they are the largest, ends[3]
    // when they are the smallest. The opposite end keeps its initial 41 or 0, and subdivide fills
    // the two points between.
    ASSERT_EQ(series.find(16, ends[largest ? 0 : 3]), 0);
    series.subdivide(16, 3, ends);
    const std::array counts = largest ? std::array{16, 11, 6, 0} : std::array{0, 5, 10, 16};
    // Truncation forgives a count slightly above the whole number, but not one below it.
    for (int i = 0; i < 4; ++i) EXPECT_EQ(std::trunc(series.count_at(ends[i])), counts[i]) << i;
  }
}

TEST(Inertia, EqualsTheDenseCount) {
  // b is positive definite by diagonal dominance: its diagonal is at least 1, and a row has at
  // most four other entries of at most 0.1 each.
  const Matrix a = ramp(50, 50, -1, 1, 0.4), b = ramp(50, 50, 2, 1, 0.1);
  const Upper first(a), second(b);
  for (const bool pencil : {false, true}) {
    const auto values = dense_eigenvalues(a, pencil ? b : identity(50));
    for (const double point : {-9.0, -0.4, 0.0, 0.77, 9.0}) {
      int64_t count = -1;
      ASSERT_EQ(
          eigen::count_below<double>({first.view(), pencil ? second.view() : eigen::Triangle<double>{}}, point, count),
          0);
      // lower_bound gives the number of eigenvalues strictly below the point: 0 at -9 and all 50
      // at 9.
      EXPECT_EQ(count, std::lower_bound(values.begin(), values.end(), point) - values.begin());
    }
  }
}

struct Interior {
  int64_t fpm[contour::words];
  std::vector<double> e, x, res;
  contour::Search<double> s;

  // s takes pointers to the arrays beside it, so they are declared before it, and a copy of the
  // struct would still point into the first one. The parameters are filled in afterwards, through
  // the same storage.
  Interior(int64_t n, int64_t m0, double emin, double emax)
      : e(m0), x(n * m0), res(m0), s{n, m0, emin, emax, fpm, e.data(), x.data(), res.data()} {
    ozr_feast_feastinit(fpm);
  }
};

TEST(ContourSolver, IntervalInsideTheSpectrum) {
  const Upper a(diagonal(40, [](int64_t i) { return i + 1.0; }));
  // From 10.5 to 15.5 lie 11 to 15, which fit into 8 vectors but not into 4. Up to 10.7 there is
  // nothing, which is still a success, while an interval of no length is refused.
  for (const auto& [m0, emax, expected, found] : {std::tuple{8, 15.5, contour::success, 5},
                                                  {4, 15.5, contour::subspace_too_small, 0},
                                                  {4, 10.7, contour::success, 0},
                                                  {4, 10.5, contour::bad_input, 0}}) {
    Interior in(40, m0, 10.5, emax);
    auto& s = in.s;
    int64_t info = 99;
    ozr_feast_dfeast_scsrev("U", &s.n, a.values.data(), a.start.data(), a.index.data(), s.fpm, &s.worst, &s.loop,
                            &s.emin, &s.emax, &s.m0, s.values, s.vectors, &s.found, s.residuals, &info);
    EXPECT_EQ(info, expected);
    ASSERT_EQ(s.found, found);
    for (int j = 0; j < found; ++j) {
      EXPECT_NEAR(in.e[j], 11 + j, 1e-10);
      // The matrix is diagonal, so the vector for 11 + j is a unit vector with its entry at row 10
      // + j. Its sign is free.
      EXPECT_NEAR(std::abs(in.x[10 + j + 40 * j]), 1, 1e-10);
    }
  }
}

// The filter can't tell -0.5 from 0.5, so one spare vector stays a mixture of the two, with a Ritz value inside.
TEST(ContourSolver, SpuriousValuesDoNotCount) {
  struct {
    Matrix a = diagonal(5, [](int64_t i) { return std::array{-0.5, -0.2, 0.3, 0.5, 2.0}[i]; });
    // -0.5 and 0.5 are both damped to 1e-3 and the other three pass whole. Four columns thus hold
    // those three directions and one mixture.
    Matrix filtered = diagonal(5, [](int64_t i) { return i % 3 ? 1 : 1e-3; });
    int times_a(const double* x, double* y) { return multiply_rows(a, 4, x, y), 0; }
    int times_b(const double* x, double* y) { return std::copy_n(x, 20, y), 0; }
    int filter(const double* x, double* y) { return multiply_rows(filtered, 4, x, y), 0; }
    double filter_at(double) { return 1; }
  } problem;
  Interior in(5, 4, -0.4999, 0.4999);
  ASSERT_EQ(contour::iterate(in.s, problem), contour::success);
  // 2.0 passes the filter but lies outside the interval, and the mixture must not be counted
  // either, so -0.2 and 0.3 remain.
  ASSERT_EQ(in.s.found, 2);
  EXPECT_NEAR(in.e[0], -0.2, 1e-12);
  EXPECT_NEAR(in.e[1], 0.3, 1e-12);
}

}  // namespace
}  // namespace ozr::test
