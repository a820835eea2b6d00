// Multiplies of complex numbers by other ways: three real products, or a real first factor.
#include "support/product.h"
#include "support/run.h"

namespace ozr::test {
namespace {

using core::Switches;

using ComplexElements = ::testing::Types<cfloat, cdouble>;
// Checks two other ways to multiply complex matrices: gemm3m, and gemm with a real first factor.
// Product supplies the operands and calls the given function through by(), so a small lambda is
// enough to put another routine in place of the ordinary one. Roads count which way was taken, and
// failing allocations have to leave the results right.
template <class T>
class ComplexMultiply : public ::testing::Test {};
TYPED_TEST_SUITE(ComplexMultiply, ComplexElements);

// Wraps the name in an object, because an overloaded or template function cannot itself be passed
// to by().
constexpr auto gemm3m = [](auto... x) { entry::gemm3m(x...); };

// Several bands of rows and blocks of the depth; more threads than columns; every letter.
TYPED_TEST(ComplexMultiply, ThreeRealProductsGiveTheComplexOne) {
  using T = TypeParam;
  // Rows that name no processor class get avx2. The last two expect a road of the ordinary gemm,
  // so gemm3m can also hand the work on.
  const struct {
    const char* road;
    Shape shape;
    int threads, descriptors, cpu_class = cpu::avx2;
  } cases[] = {{"gemm3m.parts", {1203, 101, 401}, 4, 1},      {"gemm3m.parts", {90, 1030, 30}, 7, 1},
               {"gemm3m.plain_split", {1203, 10, 90}, 12, 1}, {"gemm3m.plain_split", {100, 200, 60}, 4, 0},
               {"gemm.own_blocks", {130, 165, 16}, 17, 1},    {"gemm.own_blocks", {130, 165, 16}, 3, 1, cpu::avx512}};
  for (const auto& c : cases) {
    const Threads threads(c.threads);
    const Switch descriptors(&Switches::descriptors, c.descriptors), cpu(&Switches::cpu_class, c.cpu_class);
    int turn = 0;
    for (const char* ta : {"N", "T", "C"})
      for (const char* tb : {"N", "T", "C"}) {
        ++turn;
        const Road road(c.road);
        // Beta changes with the letters: i on the first turn, 1 on the second, -1 + i on the third
        // and 0 on the fourth.
        const Product<T> p(c.shape, ta, tb, T(turn % 3 - 1, turn & 1));
        EXPECT_TRUE(p.is_right(p.by(gemm3m))) << c.road << ' ' << ta << tb << c.shape.m;
        EXPECT_EQ(road.runs(), 1) << c.road;
      }
    const Switch limit(&Switches::team_limit, 3);
    const Product<T> p(c.shape);
    EXPECT_TRUE(p.is_right(p.by(gemm3m))) << "smaller team";
  }
}

TYPED_TEST(ComplexMultiply, FailingAllocationsScaleCOnce) {
  const Threads threads(4);
  auto& fail = ozr_core_switches()->fail_allocation;
  const int64_t before = ozr_core_switches()->live_blocks;
  // With beta 2, scaling C once before a failure and again in the fallback would leave 4C.
  const Product<TypeParam> p({1100, 90, 50}, "N", "N", TypeParam(2));
  for (int n = 1; n < 12; ++n) {
    fail = n;
    EXPECT_TRUE(p.is_right(p.by(gemm3m))) << "allocation " << n;
    // Late in the loop the call may make fewer than n allocations, and the rest of the countdown
    // would then hit a later call.
    fail = 0;
  }
  EXPECT_EQ(ozr_core_switches()->live_blocks, before);
}

TYPED_TEST(ComplexMultiply, RealFirstFactor) {
  const AllThreads all;
  using T = TypeParam;
  const Road team("real_by_complex.team");
  for (const int threads : {1, 2, 4, 7})
    for (const Shape s : {Shape{5, 7, 9}, {90, 35, 80}, {1001, 210, 700}, {20, 3, 50}, {300, 20, 0}})
      for (const char* ta : {"N", "T", "C"})
        for (const char* tb : {"N", "T", "C"}) {
          // The largest shape runs with four threads only and without C for the first factor,
          // which keeps the test short.
          if (s.m > 1000 && (*ta == 'C' || threads != 4)) continue;
          const Threads use(threads);
          // Beta is 0 for 1, 4 and 7 threads and 1 for 2 threads, so C is overwritten in some runs
          // and added to in others.
          Product<T> p(s, ta, tb, T(threads % 3 - 1));
          Dense<real_t<T>> a(p.a.rows, p.a.columns);
          // Drops the imaginary parts from the complex A and keeps the same values in a real
          // matrix, so Product's own check stays valid for the mixed call.
          for (int64_t j = 0; j < a.columns; ++j)
            for (int64_t i = 0; i < a.rows; ++i) p.a(i, j) = a(i, j) = std::real(p.a(i, j));
          // Takes the full argument list, leaves out the complex A and its leading dimension, and
          // puts the real ones in their place.
          const auto gemm = [&](auto ta, auto tb, auto m, auto n, auto k, auto alpha, auto, auto, auto... rest) {
            entry::gemm(ta, tb, m, n, k, alpha, std::as_const(a).ptr(), &a.ld, rest...);
          };
          ASSERT_TRUE(p.is_right(p.by(gemm))) << ta << tb << ' ' << s.m << " threads " << threads;
          ozr_core_switches()->fail_allocation = 1;
          EXPECT_TRUE(p.is_right(p.by(gemm)));
          // A product without depth may allocate nothing, so the switch is cleared by hand.
          ozr_core_switches()->fail_allocation = 0;
        }
  EXPECT_GT(team.runs(), 40);
}

TEST(RealByComplex, ReportsWrongArguments) {
  const Threads threads(4);
  const Product<cdouble> p({40, 40, 40});
  const int64_t small = 39;
  // One number is enough for A: the leading dimension 39 is below the 40 rows, and the call has to
  // stop before it reads the matrix.
  const double a = 0;
  ::testing::internal::CaptureStderr();
  const auto found = p.by([&](auto ta, auto tb, auto m, auto n, auto k, auto alpha, auto, auto, auto... rest) {
    entry::gemm(ta, tb, m, n, k, alpha, &a, &small, rest...);
  });
  EXPECT_NE(::testing::internal::GetCapturedStderr().find("Parameter 8 was incorrect on entry to DZGEMM"),
            std::string::npos);
  // A NaN in the result shows that neither a product nor a zero was written there.
  EXPECT_TRUE(std::isnan(found(0, 0).real()));
}

}  // namespace
}  // namespace ozr::test
