// Cholesky factorizations on thread teams: both triangles, the other one untouched, and matrices that are not definite.
#include "lapack_lu/teams.h"
#include "ozr/lapack.h"
#include "support/last_page.h"

namespace ozr::test {
namespace {

template <class T>
struct Cholesky : ::testing::Test {};
TYPED_TEST_SUITE(Cholesky, Elements);

TYPED_TEST(Cholesky, RebuildsTheMatrixOnEveryTeam) {
  using T = TypeParam;
  const int64_t n = 131;
  auto a = random_definite<T>(n, 3);
  for (const TeamKind& kind : team_kinds)
    for (const char uplo : {'U', 'l'}) {
      SCOPED_TRACE(testing::Message() << kind << ", " << uplo);
      const UseTeam use("POTRF", kind);
      const Road team("potrf.team");
      auto f = a;
      // Not 0, so that a call which leaves info alone fails the check after it.
      int64_t info = 7;
      LastPage page;  // of the option one letter is read
      entry::potrf(page.hold(std::vector{uplo}), &n, f.ptr(), &f.ld, &info);
      EXPECT_EQ(info, 0);
      EXPECT_EQ(team.runs(), 1);
      const bool upper = uplo == 'U';
      int64_t touched = 0;
      for (int64_t j = 0; j < n; ++j)
        for (int64_t i = upper ? j + 1 : 0; i < (upper ? n : j); ++i) {
          touched += f(i, j) != a(i, j);
          f(i, j) = 0;
        }
      EXPECT_EQ(touched, 0);
      const auto other = test::apply('C', f);
      // The upper factor gives the matrix as U^H * U, the lower one as L * L^H.
      EXPECT_LT(difference(upper ? multiply(other, f) : multiply(f, other), a), tolerance<T>(n));
    }
}

TYPED_TEST(Cholesky, NamesTheMinorThatIsNotDefinite) {
  using T = TypeParam;
  const int64_t n = 90;
  for (const int64_t bad : {3, 50, 89})
    for (const char uplo : {'U', 'L'}) {
      auto a = random_definite<T>(n, 3);
      // A negative diagonal entry spoils every leading minor that contains it. The first of these
      // has order bad + 1, so 50 is reported as 51, while the smaller minors are untouched and
      // must pass.
      a(bad, bad) = -1;
      const UseTeam use("POTRF", team_kinds[1]);
      int64_t info = 7;
      entry::potrf(&uplo, &n, a.ptr(), &a.ld, &info);
      EXPECT_EQ(info, bad + 1);
    }
}

TYPED_TEST(Cholesky, InverseStaysInsideTheMatrix) {
  using T = TypeParam;
  LastPage page;
  for (const int64_t n : {1, 3, 30})
    for (const char* uplo : {"U", "L"}) {
      SCOPED_TRACE(testing::Message() << n << uplo);
      const auto a = random_definite<T>(n, 3);
      T* const f = page.hold(a.data);
      int64_t info = 7;
      entry::potrf(uplo, &n, f, &n, &info);
      // Works in place on the factor that potrf has just left in f, so both calls need the same
      // uplo.
      entry::potri(uplo, &n, f, &n, &info);
      EXPECT_EQ(info, 0);
      Dense<T> inverse(n, n), identity(n, n);
      for (int64_t j = 0; j < n; ++j)
        for (int64_t i = 0; i < n; ++i) {
          // Only one triangle of the inverse is computed, and the other is filled in from its
          // conjugate mirror. With n = 3 and U, entry (2, 0) comes from f[6], which is entry (0,
          // 2).
          const bool stored = *uplo == 'U' ? i <= j : i >= j;
          inverse(i, j) = stored ? f[i + j * n] : conjugate(f[j + i * n]);
          identity(i, j) = i == j;
        }
      EXPECT_LT(difference(multiply(a, inverse), identity), tolerance<T>(n));
    }
}

}  // namespace
}  // namespace ozr::test
