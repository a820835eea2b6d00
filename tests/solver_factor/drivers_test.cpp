// The factor drivers and their kernels on structures made by hand.
#include "solver_factor/made_problem.h"
#include "support/run.h"

namespace ozr::test {
namespace {

template <class T>
std::vector<Method> methods() {
  // The second member is `hermitian`. Real types give four methods. Complex ones give six, as the
  // diagonal and Bunch-Kaufman kinds run both as symmetric and as Hermitian, and Cholesky as
  // Hermitian only.
  std::vector<Method> all{{Kind::cholesky, is_complex<T>}, {Kind::diagonal}, {Kind::bunch_kaufman}, {Kind::lu}};
  if (is_complex<T>) all.insert(all.end(), {{Kind::diagonal, true}, {Kind::bunch_kaufman, true}});
  return all;
}

// Each kind has to interchange. Blocks outside the diagonal ones are small, since no pivot can be taken there.
template <class T>
auto entries_for(Method method) {
  return [method, generator = std::mt19937_64(3)](int64_t i, int64_t j) mutable {
    // Drawn even where the value is not used, so the sequence depends only on the number of calls.
    // For Kind::diagonal the diagonal repeats 0.01, 3, -3, 3, which mixes signs and puts a weak
    // pivot first.
    const T x = random_value<T>(generator);
    if (method.kind == Kind::cholesky) return i == j ? T(4) : x * real_t<T>(0.05);
    if (method.kind == Kind::diagonal) return i != j ? x * real_t<T>(0.1) : T(i % 4 == 0 ? 0.01 : i % 2 ? 3 : -3);
    return x;
  };
}

template <class B>
class FactorDrivers : public ::testing::Test {};
using Builds =
    ::testing::Types<Build<float, int32_t>, Build<double, int64_t>, Build<cfloat, int64_t>, Build<cdouble, int32_t>>;
TYPED_TEST_SUITE(FactorDrivers, Builds);

// Factors and solves each method on each shape, then repeats it with three threads, with and
// without the tree, and expects the very same solution.
TYPED_TEST(FactorDrivers, FactorEveryKindFromEveryInput) {
  using T = typename TypeParam::Element;
  using enum Storage;
  using enum Given;
  const Shape shapes[] = {{1, 1},
                          {3, 2},
                          {7, 17},
                          {33, 70},
                          {101, 37},
                          {5, 7, scalar, scaled},
                          {2, 12, bsr, blocks_by_rows},
                          {5, 3, bsr, blocks_by_columns},
                          {9, 22, vbsr, scalars},
                          {4, 5, vbsr, blocks_by_columns}};
  for (const Method method : methods<T>())
    for (const Shape& shape : shapes) {
      if (method.kind == Kind::cholesky && shape.given == scaled) continue;
      if (method.has_u() && shape.storage == vbsr && shape.given != scalars) continue;
      SCOPED_TRACE(testing::Message() << "kind " << int(method.kind) << method.hermitian << ", shape "
                                      << &shape - shapes);
      MadeProblem<typename TypeParam::Index, T> p(method, shape, entries_for<T>(method));
      p.factor();
      ASSERT_EQ(p.error, 0);
      EXPECT_EQ(p.replaced, 0);
      EXPECT_LT(p.backward_error(), method.kind == Kind::cholesky ? 10 : 3000);
      // Pivots have a countable sign only in real symmetric and complex Hermitian factors. There
      // each row counts as positive or negative; for LU and complex symmetric methods both counts
      // stay 0.
      const bool has_inertia = !method.has_u() && method.hermitian == is_complex<T>;
      EXPECT_EQ(p.positive + p.negative, has_inertia ? p.order() : 0);

      const Dense<T> b = random_matrix<T>(p.order(), 1), x = p.solve(b);
      p.threads = 3;
      for (const bool by_tree : {false, true}) {
        p.factor(by_tree);
        // Compared without a tolerance: threads may change when an update is applied, but not the
        // result.
        EXPECT_EQ(p.solve(b).data, x.data);
      }
    }
}

using Problem = MadeProblem<int32_t, double>;

TEST(FactorFailure, NamesTheInputBlockOfAPivotThatIsNotPositive) {
  const Method method{Kind::cholesky};
  // Scalar column 55 is in the second supernode; varying blocks have 1, 2, 2, 1, 2, 2 ... rows.
  for (const auto& [shape, block] :
       {std::pair{Shape{40, 9}, 55}, {{10, 9, Storage::bsr, Given::blocks_by_rows}, 18}, {{20, 9, Storage::vbsr}, 33}})
    for (const bool by_tree : {false, true}) {
      // Only entry 55 of the diagonal is negative, and the others dominate their rows. In blocks
      // of 3 it lies in block 55 / 3 = 18. In the varying blocks three cover 5 rows, so 33 blocks
      // cover 55 and block 33 begins with it.
      Problem p(method, shape, [](int64_t i, int64_t j) { return i != j ? 0.01 : i == 55 ? -1 : 4; });
      p.threads = 4;
      p.factor(by_tree);
      // The error is the block's number in the input, not its place in the factor.
      EXPECT_EQ(p.error, p.new_to_old[block]);
    }
}

TEST(FactorPivots, SmallOnesAreRaisedAndKeepTheirSign) {
  const double diagonal[] = {1e-12, -3, -1e-12, 0, 2, -1e-7};
  for (const Kind kind : {Kind::diagonal, Kind::bunch_kaufman, Kind::lu}) {
    Problem p({kind}, {1, 2}, [&](int64_t i, int64_t j) { return i == j ? diagonal[i] : 0; });
    p.tolerance = 1e-8;
    p.factor();
    // 1e-12, -1e-12 and 0 are below the tolerance and become 1e-8 with their sign, zero counting
    // as positive. -1e-7 is small but stays. The negative ones are -3, -1e-8 and -1e-7; LU does
    // not count signs.
    EXPECT_EQ(p.replaced, 3);
    EXPECT_EQ(p.negative, kind == Kind::lu ? 0 : 3);
    EXPECT_EQ(p.factor_diagonal, (std::vector{1e-8, -3.0, -1e-8, 1e-8, 2.0, -1e-7}));
  }
}

// Its determinant is -1e-14, so as a 2 x 2 pivot it would hide an eigenvalue far below the tolerance.
TEST(FactorPivots, ANearlySingularPairCountsAsReplaced) {
  // The first two rows have eigenvalues of about 0.5 and -2e-14, though none of their nonzero
  // entries is that small.
  const double block[3][3] = {{0, 1e-7, 0}, {1e-7, 0.5, 1}, {0, 1, 0}};
  Problem p({Kind::bunch_kaufman}, {3, 1}, [&](int64_t i, int64_t j) { return i < 3 && j < 3 ? block[i][j] : i == j; });
  p.factor();
  EXPECT_EQ(p.replaced, 1);
}

TEST(FactorPivots, LuLeavesASmallColumnForLater) {
  Problem p({Kind::lu}, {50, 3}, [entry = entries_for<double>({Kind::lu})](int64_t i, int64_t j) mutable {
    return entry(i, j) * (j == 0 || j == 37 ? 1e-4 : 1);
  });
  p.factor();
  // A column scaled by 1e-4 would leave a small pivot at its place, so a large one there shows
  // that another column was taken first.
  for (const int j : {0, 37}) EXPECT_GT(std::abs(p.factor_diagonal[j]), 0.5);
  EXPECT_LT(p.backward_error(), 3000);
}

TEST(Solves, DivideByPivotsWhoseInverseOverflows) {
  // Below the normal range of double. Its inverse, 1e310, is infinite, so multiplying by a stored
  // inverse would fail where 3e-310 / 1e-310 gives 3. Numbers this small are spaced about 5e-324
  // apart, a relative 5e-14, which the bound of 1e-12 allows for.
  constexpr double tiny = 1e-310;
  Problem p({Kind::lu}, {3, 2}, [](int64_t i, int64_t j) { return i == j; });
  p.factor();
  for (int k = 0; k < p.supernodes; ++k) {
    const auto panel = p.view().panel(k);
    // Panels are stored by columns, so height + 1 steps from one diagonal entry to the next.
    for (int64_t j = 0; j < panel.width; ++j) panel.l[j * (panel.height + 1)] = tiny;
  }
  Dense<double> b(p.order(), 1);
  std::ranges::fill(b.data, 3 * tiny);
  for (const double x : p.solve(b).data) EXPECT_NEAR(x, 3, 1e-12);
}

TEST(FactorExports, TheDiagonalOfTheInputIsNotScaled) {
  Problem p({Kind::lu}, {3, 4, Storage::scalar, Given::scaled}, entries_for<double>({Kind::lu}));
  p.factor();
  // The expected value is read straight from the input; l_entries counts from 1.
  for (int j = 0; j < p.n; ++j) EXPECT_EQ(p.input_diagonal[j], p.values[p.l_entries[j] - 1]);
}

TEST(FactorWorkSpace, IsNotUsedIfTheKernelsNeedMore) {
  Problem p({Kind::lu}, {33, 70}, entries_for<double>({Kind::lu}));
  p.work_size = 70 * 70;  // the largest diagonal block
  p.threads = 2;
  for (const bool by_tree : {false, true}) {
    p.factor(by_tree);
    ASSERT_EQ(p.error, 0);
    EXPECT_LT(p.backward_error(), 3000);
    // Any write to the work space would have replaced a NaN, so the factor was made in other
    // memory.
    EXPECT_TRUE(std::ranges::all_of(p.work, [](double x) { return std::isnan(x); }));
  }
}

TEST(FactorTeams, FewerThreadsThanAskedForGiveTheSameFactor) {
  Problem p({Kind::bunch_kaufman}, {20, 20}, entries_for<double>({Kind::bunch_kaufman}));
  p.factor();
  const std::vector<double> expected = p.factor_diagonal;
  const Dense<double> b = random_matrix<double>(p.n, 1), x = p.solve(b);
  p.threads = 8;
  for (const int granted : {1, 2, 3}) {
    // Eight threads are asked for, but at most `granted` run. Work divided by the number asked for
    // must still all be done, and with the same result.
    const Switch limit(&core::Switches::team_limit, granted);
    p.factor(true);
    EXPECT_EQ(p.solve(b).data, x.data);
    p.schur_mode = threaded::factor_schur;
    p.factor();
    EXPECT_EQ(p.factor_diagonal, expected);
  }
}

}  // namespace
}  // namespace ozr::test
