// Updates of one triangle and symmetric multiplies on kernel interface 1, against one thread.
#include <functional>

#include "ozr/blas.h"
#include "support/matrices.h"
#include "support/run.h"

namespace ozr::test {
namespace {

using core::Switches;

// Checks rank updates of one triangle and symmetric or Hermitian multiplies while the fixture
// holds kernel_interface at 1. Each test builds random operands, wraps a routine in a lambda over
// the result matrix and hands it to expect_same_on_teams, which takes the one-thread result as
// reference and repeats the call on teams. Road counters are set up before the loops and read
// after them, so a change of sizes or classes can fail a test even though the numbers agree.
template <class T>
class Interface1Symmetric : public ::testing::Test {
  const Switch<int32_t> interface { &Switches::kernel_interface, 1 };
};
TYPED_TEST_SUITE(Interface1Symmetric, Elements);

// Runs the routine on one thread, and on teams, some smaller than asked for. A triangle that isn't stored, or isn't to
// be written, must be the same too.
template <class T>
void expect_same_on_teams(const char* what, const Dense<T>& c, const std::function<void(Dense<T>&)>& routine) {
  // The routines overwrite their argument and beta isn't zero, so the reference and each later run
  // must start from a fresh copy of c.
  auto expected = c;
  {
    const Threads alone(1);
    routine(expected);
  }
  for (const int threads : {2, 4, 7, 12}) {
    const Threads use(threads);
    // Only the round with 12 threads sets a limit, 5; the other rounds set 0.
    const Switch limit(&Switches::team_limit, threads == 12 ? 5 : 0);
    auto found = c;
    routine(found);
    EXPECT_LE(difference(found, expected), tolerance<T>(50)) << what << ' ' << c.rows << " threads " << threads;
  }
}

TYPED_TEST(Interface1Symmetric, UpdatesOfOneTriangle) {
  using T = TypeParam;
  using R = real_t<T>;
  const T alpha(R(1.5)), beta(R(-0.5));
  // herk takes both factors as real numbers and her2k only beta, so real copies stand beside the
  // ones of type T.
  const R real_alpha = 1.5, real_beta = -0.5;
  const Road diagonal("interface_1.diagonal_blocks"), paired("interface_1.paired_blocks");
  const Road depths("interface_1.triangle_depths"), columns("interface_1.triangle_columns");
  struct Size {
    int64_t n, k;
  };
  for (const Size s : {Size{17, 5}, {30, 700}, {133, 100}, {210, 30}})
    for (const int cpu_class : {1, 4, 5})
      for (const char* uplo : {"L", "U"})
        for (const char* trans : {"N", "T"}) {
          const Switch cpu(&Switches::cpu_class, cpu_class);
          // The columns are whatever rows leaves of n + k: for {17, 5}, "N" gives 17 x 5 and "T"
          // gives 5 x 17.
          const int64_t rows = *trans == 'N' ? s.n : s.k;
          const auto a = random_matrix<T>(rows, s.n + s.k - rows, 1, 2), b = random_matrix<T>(rows, a.columns, 2);
          const auto c = random_matrix<T>(s.n, s.n, 3, 1);
          const auto check = [&](const char* what, auto routine) { expect_same_on_teams<T>(what, c, routine); };
          check("syrk", [&](Dense<T>& c) {
            entry::syrk(uplo, trans, &s.n, &s.k, &alpha, a.ptr(), &a.ld, &beta, c.ptr(), &c.ld);
          });
          check("syr2k", [&](Dense<T>& c) {
            entry::syr2k(uplo, trans, &s.n, &s.k, &alpha, a.ptr(), &a.ld, b.ptr(), &b.ld, &beta, c.ptr(), &c.ld);
          });
          check("gemmt", [&](Dense<T>& c) {
            // b has the shape of a, so it needs the opposite operation: with "N", a is n x k and b
            // must be transposed to k x n.
            const char* const other = *trans == 'N' ? "T" : "N";
            entry::gemmt(uplo, trans, other, &s.n, &s.k, &alpha, a.ptr(), &a.ld, b.ptr(), &b.ld, &beta, c.ptr(), &c.ld);
          });
          if constexpr (is_complex<T>) {
            const char* const turned = *trans == 'N' ? "N" : "C";
            check("herk", [&](Dense<T>& c) {
              entry::herk(uplo, turned, &s.n, &s.k, &real_alpha, a.ptr(), &a.ld, &real_beta, c.ptr(), &c.ld);
            });
            // The imaginary part makes the factor differ from its conjugate, which her2k applies
            // to its second term.
            const T factor(1, 2);
            check("her2k", [&](Dense<T>& c) {
              entry::her2k(uplo, turned, &s.n, &s.k, &factor, a.ptr(), &a.ld, b.ptr(), &b.ld, &real_beta, c.ptr(),
                           &c.ld);
            });
          }
        }
  EXPECT_GT(diagonal.runs(), 0);
  EXPECT_GT(paired.runs(), 0);
  EXPECT_GT(columns.runs(), 0);
  // Checks both ways: real types must take this road and complex types must not.
  EXPECT_EQ(depths.runs() > 0, !is_complex<T>);
}

TYPED_TEST(Interface1Symmetric, MultipliesFromBothSides) {
  using T = TypeParam;
  const T alpha(2), beta(-1);
  const Road road("interface_1.symmetric");
  struct Shape {
    int64_t m, n;
  };
  for (const Shape s : {Shape{17, 3}, {150, 70}, {70, 150}, {1003, 30}, {30, 1003}})
    for (const char* side : {"L", "R"})
      for (const char* uplo : {"L", "U"}) {
        const int64_t order = *side == 'L' ? s.m : s.n;
        auto a = random_matrix<T>(order, order, 1, 2);
        // The strict comparisons spare the diagonal; a routine that reads the other triangle picks
        // up NaN.
        for (int64_t j = 0; j < order; ++j)
          for (int64_t i = 0; i < order; ++i)
            if (*uplo == 'L' ? i < j : i > j) a(i, j) = T(std::nan(""));
        const auto b = random_matrix<T>(s.m, s.n, 2), c = random_matrix<T>(s.m, s.n, 3, 1);
        expect_same_on_teams<T>("symm", c, [&](Dense<T>& c) {
          entry::symm(side, uplo, &s.m, &s.n, &alpha, a.ptr(), &a.ld, b.ptr(), &b.ld, &beta, c.ptr(), &c.ld);
        });
        if constexpr (is_complex<T>)
          expect_same_on_teams<T>("hemm", c, [&](Dense<T>& c) {
            entry::hemm(side, uplo, &s.m, &s.n, &alpha, a.ptr(), &a.ld, b.ptr(), &b.ld, &beta, c.ptr(), &c.ld);
          });
      }
  EXPECT_GT(road.runs(), 0);
}

}  // namespace
}  // namespace ozr::test
