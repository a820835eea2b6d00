// Triangular solves and multiplies on kernel interface 1, against one thread.
#include "ozr/blas.h"
#include "support/matrices.h"
#include "support/run.h"

namespace ozr::test {
namespace {

using core::Switches;

// Solves and multiplies with triangular matrices while the fixture holds kernel_interface at 1.
// One lambda runs either routine on a fresh copy of b with a given number of threads, and the
// one-thread result is the reference for each CPU class and team. Road counters then confirm that
// the work was really divided.
template <class T>
class Interface1Triangular : public ::testing::Test {
  const Switch<int32_t> interface { &Switches::kernel_interface, 1 };
};
TYPED_TEST_SUITE(Interface1Triangular, Elements);

TYPED_TEST(Interface1Triangular, PiecesMakeTheWhole) {
  using T = TypeParam;
  struct Shape {
    int64_t m, n;
  };
  const T alpha = 2;
  const Road division("interface_1.triangular_division"), chunks("interface_1.triangular_chunks");
  for (const Shape s : {Shape{16, 16}, {17, 1}, {70, 203}, {203, 70}, {601, 90}})
    for (const char* side : {"L", "R"}) {
      auto a = random_matrix<T>(*side == 'L' ? s.m : s.n, *side == 'L' ? s.m : s.n, 1);
      // Dividing by the order and adding 2 to the diagonal keeps the off-diagonal sums of a row
      // small beside its diagonal, so that the solves don't blow up rounding errors.
      for (T& x : a.data) x /= real_t<T>(a.rows);
      for (int64_t i = 0; i < a.rows; ++i) a(i, i) += T(2);
      const auto b = random_matrix<T>(s.m, s.n, 2, 3);
      const auto run = [&](bool solve, int threads) {
        const Threads use(threads);
        auto x = b;
        if (solve) entry::trsm(side, "L", "T", "N", &s.m, &s.n, &alpha, a.ptr(), &a.ld, x.ptr(), &x.ld);
        else entry::trmm(side, "U", "N", "N", &s.m, &s.n, &alpha, a.ptr(), &a.ld, x.ptr(), &x.ld);
        return x;
      };
      for (const bool solve : {true, false}) {
        // Computed before cpu_class is switched, so one reference serves all four classes.
        const auto expected = run(solve, 1);
        for (const int cpu_class : {1, 3, 4, 5})
          for (const int threads : {2, 4, 7, 24}) {
            const Switch cpu(&Switches::cpu_class, cpu_class), limit(&Switches::team_limit, threads == 24 ? 5 : 0);
            EXPECT_LE(difference(run(solve, threads), expected), tolerance<T>(20))
                << side << s.m << ' ' << s.n << " class " << cpu_class << " threads " << threads;
          }
      }
    }
  EXPECT_GT(division.runs(), 20);
  EXPECT_GT(chunks.runs(), 100);
}

}  // namespace
}  // namespace ozr::test
