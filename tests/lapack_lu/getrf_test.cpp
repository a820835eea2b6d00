// LU factorizations by column panels, on teams of every kind, against the matrix they came from.
#include "lapack_lu/teams.h"
#include "ozr/lapack.h"

namespace ozr::test {
namespace {

template <class T>
struct Lu : ::testing::Test {};
TYPED_TEST_SUITE(Lu, Elements);

template <class T>
struct Factors {
  Dense<T> lu;
  std::vector<int64_t> pivots;
  int64_t info = 7;

  explicit Factors(const Dense<T>& a) : lu(a), pivots(std::min(a.rows, a.columns)) {
    entry::getrf(&a.rows, &a.columns, lu.ptr(), &a.ld, pivots.data(), &info);
  }
  // P*L*U.
  Dense<T> product() const {
    auto a = multiply_factors(lu, std::min(lu.rows, lu.columns));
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

// The first zero pivot is reported, later ones are not, and the factors are whole nevertheless.
TYPED_TEST(Lu, GoesOnAfterAZeroPivot) {
  using T = TypeParam;
  auto a = random_matrix<T>(80, 80, 5);
  for (const int64_t j : {40, 70})
    for (int64_t i = 0; i < 80; ++i) a(i, j) = 0;
  const UseTeam use("GETRF", team_kinds[1]);
  const Factors<T> f(a);
  EXPECT_EQ(f.info, 41);
  EXPECT_LT(difference(f.product(), a), tolerance<T>(80));
}

}  // namespace
}  // namespace ozr::test
