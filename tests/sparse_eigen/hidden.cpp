// Small eigenvalues beside huge ones, in whose rounding they could drown.
#include "sparse_eigen/problems.h"

namespace ozr::test {
namespace {

// Single precision has digits enough for these, but none to lose.
TEST(BesideHuge, BesideOneLargeEigenvalue) {
  for (const auto& [side, large] : {std::pair<const char*, double>{nullptr, 1e3}, {"R", 32}}) {
    const Matrix a = diagonal(600, [&](int64_t i) { return i == 300 ? large : 1 + i / 600.0; });
    Solver<float, int32_t> solver({a, {}, side}, OZR_EIGEN_KRYLOV_SCHUR);
    ASSERT_EQ(solver.run("L", 12), OZR_SPARSE_SUCCESS);
    for (int j = 0; j < 11; ++j) EXPECT_NEAR(solver.e[j], 1 + (589 + j) / 600.0, 1e-4) << "value " << j;
  }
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
  const Stored<double, int32_t> a({}, star);
  int32_t pm[] = {0, 8, 0, 0, 0, 0, 1, 0, 0}, k = 0;
  std::vector<double> e(3), res(3), x(3 * n);
  const Road steps("eigen.step");
  ASSERT_EQ(ozr_sparse_d_ev_i4("S", pm, a.handle, general, 3, &k, e.data(), x.data(), res.data()), 0);
  EXPECT_LT(steps.runs(), 1000);
  for (int i = 0; i < 3; ++i) {
    EXPECT_NEAR(e[i], i > 0, 1e-12);
    EXPECT_LE(res[i], 1e-7);
  }
}

}  // namespace
}  // namespace ozr::test
