// LU factorization without pivoting of the leading columns: serial, and on every team.
#include "core/lapack/kernels.h"
#include "lapack_lu/teams.h"

namespace ozr::test {
namespace {

template <class T>
struct PlainLu : ::testing::Test {};
TYPED_TEST_SUITE(PlainLu, Elements);

template <class T>
Dense<T> dominant(int64_t m, int64_t n) {
  auto a = random_matrix<T>(m, n, 7, 1);
  // Adding n to the diagonal gives the elimination large pivots without exchanging any rows.
  for (int64_t i = 0; i < std::min(m, n); ++i) a(i, i) += real_t<T>(n);
  return a;
}

TYPED_TEST(PlainLu, LeavesTheSchurComplementOfTheLeadingColumns) {
  using T = TypeParam;
  // Each triple is m, n, k. The first leaves a Schur complement of 40 x 30, the others use up all
  // rows or all columns and leave none.
  for (const auto [m, n, k] : {std::array<int64_t, 3>{90, 80, 50}, {60, 90, 60}, {70, 40, 40}}) {
    const auto a = dominant<T>(m, n);
    auto f = a;
    int64_t info = 7;
    entry::getrfnpi(&m, &n, &k, f.ptr(), &f.ld, &info);
    EXPECT_EQ(info, 0);
    // The product of the first k columns and rows has the trailing block added back, so an error
    // in the Schur complement shows up here as well as one in the factors.
    EXPECT_LT(difference(multiply_factors(f, k), a), tolerance<T>(k));
  }
}

TYPED_TEST(PlainLu, GivesTheSameOnEveryTeam) {
  using T = TypeParam;
  const int64_t m = 1100, n = 1050, k = 1010;
  const auto a = dominant<T>(m, n);
  auto serial = a;
  int64_t info = 7;
  kernel::getrfnpi(&m, &n, &k, serial.ptr(), &serial.ld, &info);
  for (const TeamKind& kind : team_kinds) {
    SCOPED_TRACE(testing::Message() << kind);
    // Panels of 100 do not divide k = 1010, so ten columns are left over.
    const UseTeam use("GETRF", kind, 100);
    const Road team("lu.team");
    auto f = a;
    entry::getrfnpi(&m, &n, &k, f.ptr(), &f.ld, &info);
    EXPECT_EQ(info, 0);
    EXPECT_EQ(team.runs(), 1);
    EXPECT_LT(difference(f, serial), tolerance<T>(k));
  }
}

// Zero columns: the first one is reported, wherever the others are.
TEST(PlainLu, NamesTheFirstZeroPivot) {
  const int64_t n = 1050, k = 1010;
  auto a = dominant<double>(n, n);
  // Both columns are among the first k, far enough apart to fall into different panels of 100. The
  // smaller index must win, whichever thread meets its zero, and is reported as 330 + 1.
  for (const int64_t j : {330, 1005})
    for (int64_t i = 0; i < n; ++i) a(i, j) = 0;
  const UseTeam use("GETRF", team_kinds[1], 100);
  int64_t info = 7;
  entry::getrfnpi(&n, &n, &k, a.ptr(), &a.ld, &info);
  EXPECT_EQ(info, 331);
}

}  // namespace
}  // namespace ozr::test
