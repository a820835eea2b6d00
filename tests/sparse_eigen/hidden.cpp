// Small eigenvalues beside huge ones, in whose rounding they could drown.
#include "sparse_eigen/problems.h"

namespace ozr::test {
namespace {

constexpr int64_t side = 9, order = side * side;

// A membrane with its first rows held by a penalty. They don't move, so the small eigenvalues are those of the others.
struct Membrane {
  int64_t held;
  double penalty, unit = 1;
  double unit_of_b = 0;  // else without a B

  Matrix stiffness(int64_t first) const {
    const Matrix grid = square_grid(side);
    return matrix_of(order - first, order - first, [&](int64_t i, int64_t j) {
      return unit * (grid(first + i, first + j) + (i == j && first + i < held ? penalty : 0));
    });
  }
  Matrix masses(int64_t first) const {
    return diagonal(order - first, [&](int64_t i) { return unit_of_b ? unit_of_b * (1 + (first + i) % 5 * 0.3) : 1; });
  }
  std::vector<double> values() const { return dense_eigenvalues(stiffness(held), masses(held)); }
};

template <class T>
class Hidden : public testing::Test {
 protected:
  struct S : Solver<T, int32_t> {
    S(Problem p, int method) : Solver<T, int32_t>(std::move(p), method) {
      this->pm[OZR_EIGEN_DIGITS] = sizeof(T) == 4 ? 5 : 8;
    }
  };
  const Threads alone{1};

  // The smallest ones, or with the other sign the largest.
  static void expect_found(S& solver, const std::vector<double>& values, double sign, int k0, bool with_x = true) {
    ASSERT_EQ(solver.run(sign > 0 ? "S" : "L", k0, with_x), OZR_SPARSE_SUCCESS);
    ASSERT_EQ(solver.k, k0);
    for (int j = 0; j < k0; ++j) {
      const int i = sign > 0 ? j : k0 - 1 - j;
      EXPECT_NEAR(sign * solver.e[i] / values[j], 1, 3 * solver.accuracy()) << "value " << j;
      EXPECT_LE(solver.res[i], solver.accuracy());
    }
  }
};
using Precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(Hidden, Precisions);

TYPED_TEST(Hidden, SupportsHeldByAPenalty) {
  for (const Membrane& m : {Membrane{9, 1e6},
                            {1, 1e14},
                            {70, 1e10},
                            {9, 1e9, 1e12},
                            {9, 1e9, 1e-6},
                            {9, 1e8, 1, 1},
                            {70, 1e13, 1, 1},
                            {9, 1e12, 1e6, 1e-6},
                            {9, 1e14, 1, 1e6},
                            {9, 1e32}})
    for (const int method : methods)
      for (const double sign : {1, -1}) {
        SCOPED_TRACE(testing::Message() << m.held << " held by " << m.penalty << ", method " << method << ", " << sign);
        Problem p{m.stiffness(0)};
        for (double& entry : p.a.data) entry *= sign;
        if (m.unit_of_b) p.b = m.masses(0);
        typename TestFixture::S solver(p, method);
        this->expect_found(solver, m.values(), sign, 4);
        const Matrix v = solver.vectors(), overlaps = multiply(apply('T', v), multiply(m.masses(0), v));
        for (int j = 0; j < 4; ++j)
          for (int i = 0; i < j; ++i)
            EXPECT_LT(std::abs(overlaps(i, j)) / std::sqrt(overlaps(i, i) * overlaps(j, j)), tolerance<TypeParam>(9));
        solver.pm[OZR_EIGEN_VECTORS] = 0;
        this->expect_found(solver, m.values(), sign, 4, false);
      }
}

// A pencil's residuals have A's unit, in which these are tiny.
TYPED_TEST(Hidden, AbsoluteResidualsOfAPencil) {
  const Membrane m{9, 1e6, 1, 1e12};
  typename TestFixture::S solver({m.stiffness(0), m.masses(0)}, OZR_EIGEN_KRYLOV_SCHUR);
  solver.pm[OZR_EIGEN_ABSOLUTE] = 1;
  this->expect_found(solver, m.values(), 1, 4);
}

TYPED_TEST(Hidden, AllEigenvaluesBesideAPenalty) {
  for (const int method : methods)
    typename TestFixture::S({Membrane{9, 1e8}.stiffness(0)}, method).expect_solved("S", order);
}

// Rounding beside each takes digits from all that follow.
TYPED_TEST(Hidden, OutermostBesideHugeOnes) {
  const double huge = sizeof(TypeParam) == 4 ? 1e4 : 1e9;
  for (const double unit_of_b : {0, 1})
    for (const double sign : {1, -1})
      for (const bool with_x : {true, false}) {
        SCOPED_TRACE(testing::Message() << unit_of_b << ", " << sign << ", " << with_x);
        const Membrane m{2, 0, 1, unit_of_b};
        Problem p{m.stiffness(0)};
        p.a(0, 0) = huge * huge, p.a(1, 1) = huge;
        for (double& entry : p.a.data) entry *= -sign;
        if (unit_of_b) p.b = m.masses(0);
        std::vector<double> values = m.values();
        for (const double value : {huge / m.masses(0)(1, 1), huge * huge}) values.push_back(value);
        std::reverse(values.begin(), values.end());
        for (double& value : values) value = -value;
        typename TestFixture::S solver(p, OZR_EIGEN_KRYLOV_SCHUR);
        solver.pm[OZR_EIGEN_VECTORS] = with_x;
        this->expect_found(solver, values, sign, 6, with_x);
      }
}

// Beside these, rounding is larger than all others; but what is left once they are out of the way is soon found.
TYPED_TEST(Hidden, LargestBesidePenalties) {
  const Membrane m{2, sizeof(TypeParam) == 4 ? 1e16 : 1e23};
  const std::vector<double> values = m.values();
  typename TestFixture::S solver({m.stiffness(0)}, OZR_EIGEN_KRYLOV_SCHUR);
  const Road steps("eigen.step"), on_rest("eigen.step_on_rest");
  ASSERT_EQ(solver.run("L", 6), OZR_SPARSE_SUCCESS);
  EXPECT_LT(steps.runs() + on_rest.runs(), 500);
  for (int j = 0; j < 4; ++j) EXPECT_NEAR(solver.e[j], values[values.size() - 4 + j], 1e-4) << "value " << j;
}

TYPED_TEST(Hidden, SmallestOfAGradedMatrix) {
  const Matrix graded = matrix_of(300, 300, [](int64_t i, int64_t j) {
    const double size = std::pow(10, -std::max(i, j) / 50.0);
    return i == j ? size : std::abs(i - j) == 1 ? 0.1 * size : 0;
  });
  const std::vector<double> values = dense_eigenvalues(graded, identity(300));
  for (const int method : methods)
    for (const int k0 : {1, 4}) {
      typename TestFixture::S solver({graded}, method);
      this->expect_found(solver, values, 1, k0);
    }
}

// Single precision has digits enough for these, but none to lose.
TEST(BesideHuge, BesideOneLargeEigenvalue) {
  for (const auto& [side, large] : {std::pair<const char*, double>{nullptr, 1e3}, {"R", 32}}) {
    const Matrix a = diagonal(600, [&](int64_t i) { return i == 300 ? large : 1 + i / 600.0; });
    Solver<float, int32_t> solver({a, {}, side}, OZR_EIGEN_KRYLOV_SCHUR);
    ASSERT_EQ(solver.run("L", 12), OZR_SPARSE_SUCCESS);
    for (int j = 0; j < 11; ++j) EXPECT_NEAR(solver.e[j], 1 + (589 + j) / 600.0, 1e-4) << "value " << j;
  }
}

// A search beside the huge one at this end can gain only what the other leaves.
TEST(BesideHuge, AnotherOneAtTheOtherEnd) {
  for (const auto& [other, searches] : {std::pair{-1e5, 1}, {-4e6, 0}}) {
    const Matrix a = diagonal(300, [&](int64_t i) { return i == 0 ? 5e6 : i == 1 ? other : i; });
    Solver<float, int32_t> solver({a}, OZR_EIGEN_KRYLOV_SCHUR);
    const Road beside("eigen.beside_huge");
    ASSERT_EQ(solver.run("L", 4), OZR_SPARSE_SUCCESS);
    EXPECT_EQ(beside.runs(), searches);
    for (int j = 0; j < 3 && searches; ++j) EXPECT_NEAR(solver.e[j], 297 + j, 0.1) << "value " << j;
  }
}

// The spring's rounding is in the products, and what it hides is lost.
TEST(BesideHuge, ResidualsTellOfAStiffSpring) {
  constexpr double stiffness = 1 << 20;
  Matrix a = square_grid(side);
  a(0, 0) += stiffness, a(1, 1) += stiffness, a(0, 1) -= stiffness, a(1, 0) -= stiffness;
  const std::vector<double> values = dense_eigenvalues(a, identity(order));
  for (const bool with_x : {true, false}) {
    Solver<float, int32_t> solver({a}, OZR_EIGEN_KRYLOV_SCHUR);
    solver.pm[OZR_EIGEN_VECTORS] = with_x;
    ASSERT_EQ(solver.run("L", 5, with_x), OZR_SPARSE_SUCCESS);
    for (int j = 0; j < 5; ++j) {
      const double error = std::abs(solver.e[j] / values[order - 5 + j] - 1);
      EXPECT_LE(error, 3 * std::max<double>(solver.res[j], solver.accuracy())) << "value " << j;
    }
    EXPECT_LE(solver.res[4], solver.accuracy());
  }
}

TEST(BesideHuge, VectorsAreOrthonormal) {
  const Matrix chain = matrix_of(25, 25, [](int64_t i, int64_t j) {
    return i == j ? 2 : std::abs(i - j) == 1 ? -1 : 0;
  });
  Matrix stiff_link = chain, held_and_negative = chain;
  constexpr double stiffness = 1e8;
  for (int i : {9, 10})
    for (int j : {9, 10}) stiff_link(i, j) += i == j ? stiffness : -stiffness;
  for (double& entry : held_and_negative.data) entry = -entry;
  held_and_negative(0, 0) = 1e16;
  for (const Matrix& a : {stiff_link, held_and_negative}) {
    Solver<float, int32_t> solver({a}, OZR_EIGEN_KRYLOV_SCHUR);
    ASSERT_EQ(solver.run("L", 14), OZR_SPARSE_SUCCESS);
    const Matrix v = solver.vectors(), overlaps = multiply(apply('T', v), v);
    for (int j = 0; j < 14; ++j)
      for (int i = 0; i <= j; ++i) EXPECT_NEAR(overlaps(i, j), i == j, 1e-5) << i << ", " << j;
  }
}

// Those of a matrix that is too large to be a dense one.
template <class T>
struct Outermost {
  std::vector<T> values, residuals;

  Outermost(const Csr<T, int32_t>& matrix, const char* which, int32_t count, int32_t digits)
      : values(count), residuals(count) {
    const Stored<T, int32_t> a({}, matrix);
    int32_t pm[OZR_EIGEN_WORDS] = {}, found = 0;
    pm[OZR_EIGEN_DIGITS] = digits, pm[OZR_EIGEN_VECTORS] = 1;
    std::vector<T> x(matrix.rows * count);
    EXPECT_EQ(
        (Eigen<T, int32_t>::ev(which, pm, a.handle, general, count, &found, values.data(), x.data(), residuals.data())),
        OZR_SPARSE_SUCCESS);
    EXPECT_EQ(found, count);
  }
};

// The constant vector has the eigenvalue 0, far from all others. No known vector may get the same: two of them would
// count as the spectrum's end, and the look for missed values takes the longer the wider that is.
TEST(BesideHuge, LargestOfAGridWithAHub) {
  const Threads alone(1);
  constexpr int32_t side = 100, n = side * side + 1;
  constexpr float tie = 1000;
  Csr<float, int32_t> grid{n, n, 0, {0}, {}, {}};
  const auto add = [&](int32_t j, float value) { grid.index.push_back(j), grid.value.push_back(value); };
  for (int32_t i = 0; i < n; ++i) {
    add(0, i ? -tie : tie * (n - 1));
    for (int32_t j = 1; j < n && i == 0; ++j) add(j, -tie);
    const int32_t x = (i - 1) % side, y = (i - 1) / side;
    if (i && y > 0) add(i - side, -1);
    if (i && x > 0) add(i - 1, -1);
    if (i) add(i, tie + (x > 0) + (y > 0) + (x < side - 1) + (y < side - 1));
    if (i && x < side - 1) add(i + 1, -1);
    if (i && y < side - 1) add(i + side, -1);
    grid.start.push_back(grid.count());
  }
  const Road looks("eigen.step_on_rest");
  const Outermost<float> found(grid, "L", 2, 5);
  EXPECT_LT(looks.runs(), 1000);
  EXPECT_NEAR(found.values[0], tie + 8, 0.1);
}

// Solves with this B lose digits, which another search wouldn't have, either.
TEST(BesideHuge, GradedMassesTakeOneSearch) {
  constexpr int64_t n = 60;
  const Matrix r =
      matrix_of(n, n, [](int64_t i, int64_t j) { return (7 * i + 11 * j) % 20 ? 0 : std::sin(i + 5 * j); });
  Matrix masses = multiply(r, apply('T', r));
  for (int i = 0; i < n; ++i) masses(i, i) += std::pow(10, -7.0 * i / n);
  const Matrix a =
      matrix_of(n, n, [](int64_t i, int64_t j) { return i != j && (i + j) % 15 ? 0 : std::sin(3 * (i + j)); });
  Solver<float, int32_t> solver({a, masses}, OZR_EIGEN_KRYLOV_SCHUR);
  const Road steps("eigen.step");
  ASSERT_EQ(solver.run("L", 16), OZR_SPARSE_SUCCESS);
  EXPECT_LT(steps.runs(), 150);
  solver.expect_values("L");
}

// The long row leaves more rounding in residuals than others do.
TEST(BesideHuge, NormalizedLaplacianOfAHub) {
  constexpr int n = 5000;
  const double tie = -1 / std::sqrt(n - 1.0);
  Csr<double, int32_t> star{n, n, 0, {0}, {}, {}};
  for (int i = 0; i < n; ++i) {
    for (int j = 0; j < n; ++j)
      if (i == j || i == 0 || j == 0) star.index.push_back(j), star.value.push_back(i == j ? 1 : tie);
    star.start.push_back(star.index.size());
  }
  const Road steps("eigen.step");
  const Outermost<double> found(star, "S", 3, 8);
  EXPECT_LT(steps.runs(), 1000);
  for (int i = 0; i < 3; ++i) {
    EXPECT_NEAR(found.values[i], i > 0, 1e-12);
    EXPECT_LE(found.residuals[i], 1e-7);
  }
}

// Beside the kept vectors the space holds one eigenvalue, so that steps there soon have nothing but rounding left.
TEST(BesideHuge, CopiesOnAGraphOfTwoHubs) {
  constexpr int64_t n = 600;
  const Matrix stars = matrix_of(n, n, [](int64_t i, int64_t j) {
    if (i == j) return 1.0;
    return std::min(i, j) < 2 && std::max(i, j) >= 2 && (i + j) % 2 == 0 ? -1 / std::sqrt(n / 2 - 1.0) : 0.0;
  });
  Solver<double, int32_t> solver({stars}, OZR_EIGEN_KRYLOV_SCHUR);
  solver.pm[OZR_EIGEN_ITERATIONS] = 100;
  const Road steps("eigen.step");
  ASSERT_EQ(solver.run("S", 100), OZR_SPARSE_SUCCESS);
  EXPECT_LT(steps.runs(), 2000);
  for (int j = 0; j < 100; ++j) EXPECT_NEAR(solver.e[j], j > 1, 1e-12) << "value " << j;
}

// Beside the eigenvalue 0, copies of 2 must not count as missed for their rounding.
TEST(BesideHuge, CopiesOnAGraphOfThreeHubs) {
  constexpr int64_t n = 600, hubs = 3;
  Matrix laplacian = matrix_of(n, n, [](int64_t i, int64_t j) {
    const auto [hub, vertex] = std::minmax(i, j);
    return hub < hubs && vertex >= hubs && vertex % hubs != hub ? -1 : 0;
  });
  for (int64_t i = 0; i < n; ++i)
    for (int64_t j = 0; j < n; ++j)
      if (i != j) laplacian(i, i) -= laplacian(i, j);
  Solver<double, int32_t> solver({laplacian}, OZR_EIGEN_KRYLOV_SCHUR);
  const Road steps("eigen.step");
  ASSERT_EQ(solver.run("S", 40), OZR_SPARSE_SUCCESS);
  EXPECT_LT(steps.runs(), 500);
  solver.expect_values("S");
}

TEST(BesideHuge, LargestByTheContourRoad) {
  const Threads alone(1);
  const Membrane m{1, 1e11};
  const std::vector<double> values = m.values();
  Solver<double, int32_t> solver({m.stiffness(0)}, OZR_EIGEN_CONTOUR);
  solver.pm[OZR_EIGEN_DIGITS] = 8;
  ASSERT_EQ(solver.run("L", 20), OZR_SPARSE_SUCCESS);
  ASSERT_EQ(solver.k, 20);
  for (int j = 0; j < 19; ++j) EXPECT_NEAR(solver.e[j], values[values.size() - 19 + j], 1e-4) << "value " << j;
}

// Nothing is missed beside the copies of 4, and no rounding looks like something.
TEST(BesideHuge, CopiesOnABipartiteGraph) {
  const Threads alone(1);
  constexpr int64_t n = 730, hubs = 4;
  const Matrix laplacian = matrix_of(n, n, [](int64_t i, int64_t j) -> double {
    if (i == j) return i < hubs ? n - hubs : hubs;
    return (i < hubs) == (j < hubs) ? 0 : -1;
  });
  Solver<double, int32_t> solver({laplacian}, OZR_EIGEN_KRYLOV_SCHUR);
  const Road looks("eigen.step_on_rest");
  ASSERT_EQ(solver.run("S", 17), OZR_SPARSE_SUCCESS);
  EXPECT_LT(looks.runs(), 200);
  for (int j = 0; j < 17; ++j) EXPECT_NEAR(solver.e[j], j > 0 ? hubs : 0, 1e-9) << "value " << j;
}

// Each round of the inverse comes nearer to the few free values, by a factor of 9 or so.
TEST(BesideHuge, ParticleInAWallOfAllHeights) {
  constexpr int64_t across = 33, n = across * across, free = 100;
  const auto any = [](int64_t i) { return std::fmod(std::abs(std::sin(i + 1.0)) * 1e4, 1); };
  const auto mass = [&](int64_t i) { return std::pow(10, 2 * any(i + n) - 1); };
  Matrix a = square_grid(across);
  const Matrix inside = matrix_of(free, free, [&](int64_t i, int64_t j) { return a(i, j); });
  for (int64_t i = free; i < n; ++i) a(i, i) += std::pow(10, 4 + 22 * any(i));
  const std::vector<double> values = dense_eigenvalues(inside, diagonal(free, mass));
  Solver<double, int32_t> solver({a, diagonal(n, mass)}, OZR_EIGEN_KRYLOV_SCHUR);
  solver.pm[OZR_EIGEN_DIGITS] = 8;
  solver.pm[OZR_EIGEN_ITERATIONS] = 15;  // so that one inverse has to do
  ASSERT_EQ(solver.run("S", 17), OZR_SPARSE_SUCCESS);
  for (int j = 0; j < 17; ++j) EXPECT_NEAR(solver.e[j] / values[j], 1, 1e-3) << "value " << j;
}

// Factors would take far longer than all steps, and know no more.
TEST(BesideHuge, ZeroOfAGraphWithAHubTakesNoFactors) {
  const Matrix star = matrix_of(600, 600, [](int64_t i, int64_t j) {
    return i == j ? (i == 0 ? 599 : 3) : i == 0 || j == 0 || (i + j > 1 && std::abs(i - j) % 597 == 1) ? -1 : 0;
  });
  Solver<float, int32_t> solver({star}, OZR_EIGEN_KRYLOV_SCHUR);
  const Road inverse("eigen.inverse");
  ASSERT_EQ(solver.run("S", 1), OZR_SPARSE_SUCCESS);
  EXPECT_EQ(inverse.runs(), 0);
  EXPECT_NEAR(solver.e[0], 0, 1e-5);
  EXPECT_LE(solver.res[0], solver.accuracy());
}

// If memory fails the factors, the residuals tell that the values aren't those of the matrix.
TEST(BesideHuge, ResidualsTellWhatIsMissing) {
  const Threads alone(1);
  core::Switches& switches = *ozr_core_switches();
  for (const int64_t held : {9, 70}) {
    const Membrane m{held, 1e13};
    const std::vector<double> values = m.values();
    int told = 0;
    for (int64_t nth = 1, left = 0; left == 0; ++nth) {
      Solver<double, int32_t> solver({m.stiffness(0)}, OZR_EIGEN_KRYLOV_SCHUR);
      switches.fail_allocation = nth;
      const int status = solver.run("S", 2);
      left = switches.fail_allocation.exchange(0);
      if (status == OZR_SPARSE_NO_MEMORY) continue;
      ASSERT_EQ(status, OZR_SPARSE_SUCCESS);
      const bool right = std::abs(solver.e[0] / values[0] - 1) < 1e-6;
      EXPECT_NE(right, solver.res[0] > solver.accuracy()) << held << " held, allocation " << nth;
      told += !right;
    }
    EXPECT_GT(told, 0);
  }
}

}  // namespace
}  // namespace ozr::test
