// LU factorizations by column panels, on teams of every kind, against the matrix they came from.
#include "lapack_lu/teams.h"
#include "ozr/lapack.h"
#include "support/widths.h"

namespace ozr::test {
namespace {

template <class T>
struct Lu : ::testing::Test {};
TYPED_TEST_SUITE(Lu, Elements);

template <class T>
struct Factors {
  // The order of the members matters: lu takes its copy of the matrix and pivots its size before
  // the constructor's body factors in place.
  Dense<T> lu;
  std::vector<int64_t> pivots;
  // Any value but 0 would do: a routine that never writes info is then noticed by the tests that
  // expect 0.
  int64_t info = 7;

  explicit Factors(const Dense<T>& a) : lu(a), pivots(std::min(a.rows, a.columns)) {
    entry::getrf(&a.rows, &a.columns, lu.ptr(), &a.ld, pivots.data(), &info);
  }
  // P*L*U.
  Dense<T> product() const {
    auto a = multiply_factors(lu, std::min(lu.rows, lu.columns));
    // The factorization swaps rows from the first pivot to the last, so they are undone from the
    // last to the first. Pivots count from 1, hence the - 1.
    for (auto i = static_cast<int64_t>(pivots.size()); i-- > 0;)
      for (int64_t j = 0; j < a.columns; ++j) std::swap(a(i, j), a(pivots[i] - 1, j));
    return a;
  }
};

TYPED_TEST(Lu, RebuildsTheMatrixOnEveryTeam) {
  using T = TypeParam;
  const std::pair<int64_t, int64_t> shapes[] = {{150, 150}, {90, 161}, {161, 90}};
  for (const TeamKind& kind : team_kinds)
    for (const auto& [m, n] : shapes) {
      SCOPED_TRACE(testing::Message() << kind << ", " << m << " x " << n);
      const UseTeam use("GETRF", kind);
      const Road team("lu.team");
      const auto a = random_matrix<T>(m, n, 3, 2);
      const Factors<T> f(a);
      EXPECT_EQ(f.info, 0);
      EXPECT_EQ(team.runs(), 1);
      EXPECT_LT(difference(f.product(), a), tolerance<T>(n));
    }
}

TYPED_TEST(Lu, OfSmallMatrices) {
  // The shapes lie on both sides of 32 and 64 columns or rows, with a single row and a very wide
  // matrix among them.
  const std::pair<int64_t, int64_t> shapes[] = {{1, 9},   {5, 32},  {40, 7},  {64, 32},  {64, 33},
                                                {63, 63}, {65, 20}, {20, 65}, {20, 4000}};
  for_each_width([&] {
    for (const auto& [m, n] : shapes) {
      const auto a = random_matrix<TypeParam>(m, n, 3, 2);
      const Factors<TypeParam> f(a);
      EXPECT_EQ(f.info, 0);
      EXPECT_LT(difference(f.product(), a), tolerance<TypeParam>(n)) << m << " x " << n;
    }
  });
}

// Tall matrices get crews by themselves: of some threads or of all, for one panel or several.
// Who does which part changes from call to call, the result must not.
TYPED_TEST(Lu, GivesTheSameBitsEveryTime) {
  const int64_t n = 700;
  const Threads use(3);
  Dense<TypeParam> first;
  for (int run = 0; run < 8; ++run) {
    auto a = random_matrix<TypeParam>(n, n, 1);
    std::vector<int64_t> pivots(n);
    int64_t info;
    entry::getrf(&n, &n, a.ptr(), &n, pivots.data(), &info);
    // The first run is the reference for the seven after it. The comparison is of bits and not
    // within a tolerance, so even a different order of rounding fails.
    if (run == 0) first = a;
    ASSERT_EQ(a.data, first.data) << run;
  }
}

TYPED_TEST(Lu, TallPanelsAreSharedAndKeepTheSerialPivots) {
  const AllThreads also_on_a_busy_machine;
  using T = TypeParam;
  struct Case {
    int64_t m, n;
    int threads, granted;
  };
  for (const Case& c :
       {Case{270001, 1, 2, 0}, {13001, 41, 4, 0}, {13001, 41, 4, 3}, {4101, 101, 7, 0}, {4101, 260, 2, 0}}) {
    SCOPED_TRACE(testing::Message() << c.m << " x " << c.n << " on " << c.threads);
    auto a = random_matrix<T>(c.m, c.n, 3, 2);
    // For m = 13001 these are rows 4333 and 13000. When a tie decides the first pivot, the shared
    // search must settle it as the serial one does, or the pivots below differ.
    a(c.m / 3, 0) = a(c.m - 1, 0) = 5;  // equals in the rows of different members
    const Threads use(c.threads);
    const Switch granted(&core::Switches::team_limit, c.granted);
    const Road shared("lu.crew_panel");
    const Factors<T> f(a);
    // Read before the serial factorization starts, so only the shared one can have been counted.
    EXPECT_GT(shared.runs(), 0);
    const Threads one(1);
    const Factors<T> serial(a);
    EXPECT_EQ(f.info, 0);
    EXPECT_EQ(f.pivots, serial.pivots);
    EXPECT_LT(difference(f.lu, serial.lu), tolerance<T>(10 * c.n));
  }
}

TYPED_TEST(Lu, DividesByAPivotWithoutAReciprocal) {
  const AllThreads also_on_a_busy_machine;
  using T = TypeParam;
  // Below the smallest normal number, where the reciprocal overflows: for float this is 2^-132,
  // and 2^132 is beyond the largest value, about 2^128. The same holds for double with 2^-1028.
  const real_t<T> tiny = std::numeric_limits<real_t<T>>::min() / 64;
  for (const int64_t columns : {2, 30, 100})
    for (const int threads : {1, 4}) {
      SCOPED_TRACE(testing::Message() << columns << " columns on " << threads);
      auto a = random_matrix<T>(120, columns, 5);
      // Row 33 holds the largest entry, so the first pivot is 34 counted from 1. Each other row
      // becomes tiny / (2 * tiny), exactly 0.5, but only if it is divided; multiplying by the
      // reciprocal would give infinity.
      for (int64_t i = 0; i < 120; ++i) a(i, 0) = i == 33 ? 2 * tiny : tiny;
      const UseTeam use("GETRF", {threads, threads / 2, 0});
      const Factors<T> f(a);
      EXPECT_EQ(f.pivots[0], 34);
      for (int64_t i = 1; i < 120; ++i) EXPECT_EQ(f.lu(i, 0), T(0.5));
      EXPECT_LT(difference(f.product(), a), tolerance<T>(120));
    }
}

TYPED_TEST(Lu, LeavesASingleRowAsItIs) {
  using T = TypeParam;
  const int64_t m = 1, n = 20;
  // With one row there is nothing below the pivot to scale. Should the tiny pivot's reciprocal be
  // applied to anything, it would show as a changed or infinite entry.
  const T tiny = std::numeric_limits<real_t<T>>::min() / 64;
  const Dense<T> row = [&] {
    auto a = random_matrix<T>(m, n, 5);
    a(0, 0) = tiny;
    return a;
  }();
  auto a = row;
  // One row has one pivot, so the 7 behind it stands guard and must survive the call.
  int64_t pivots[] = {0, 7}, info = 1;
  entry::getrf(&m, &n, a.ptr(), &a.ld, pivots, &info);
  EXPECT_EQ(info, 0);
  EXPECT_EQ(pivots[0], 1);
  EXPECT_EQ(pivots[1], 7);
  EXPECT_EQ(a.data, row.data);
}

// The first zero pivot is reported, later ones are not, and the factors are whole nevertheless.
TYPED_TEST(Lu, GoesOnAfterAZeroPivot) {
  using T = TypeParam;
  auto a = random_matrix<T>(80, 80, 5);
  // A column of zeros stays zero under row swaps and updates, so its pivot is exactly zero. Column
  // 40 comes first and is reported as 41, counting from 1.
  for (const int64_t j : {40, 70})
    for (int64_t i = 0; i < 80; ++i) a(i, j) = 0;
  const UseTeam use("GETRF", team_kinds[1]);
  const Factors<T> f(a);
  EXPECT_EQ(f.info, 41);
  EXPECT_LT(difference(f.product(), a), tolerance<T>(80));
}

}  // namespace
}  // namespace ozr::test
