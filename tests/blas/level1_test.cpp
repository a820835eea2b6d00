// Element-wise vector operations on teams of several sizes against the serial kernels.
#include "core/blas/kernels.h"
#include "support/matrices.h"
#include "support/run.h"

namespace ozr::test {
namespace {

// Runs the operations that change vectors on teams of several sizes and compares what they leave
// with the serial kernels or plain arithmetic. The main test gives both sides copies of the same
// random input and checks x as well as y, so writing to a vector that should only be read fails
// too. The others cover a team cut short, x and y in the same storage, and calls that must change
// nothing.
template <class T>
class Level1 : public ::testing::Test {};
TYPED_TEST_SUITE(Level1, Elements);

struct Shape {
  int64_t n, incx, incy;
  bool threaded;
};
constexpr Shape shapes[] = {{200001, 1, -1, true}, {200000, -2, 3, true}, {100, 1, -1, false}};

TYPED_TEST(Level1, SlicesMatchTheKernel) {
  using T = TypeParam;
  using R = real_t<T>;
  const T alpha = T(R(1.5)), beta = T(R(-0.25));
  // 0.64 + 0.36 = 1, so this is a true rotation and does not stretch the vectors.
  const R c = R(0.8), s = R(0.6);
  for (const Shape& v : shapes) {
    const auto x0 = random_vector<T>(v.n * std::abs(v.incx), 1), y0 = random_vector<T>(v.n * std::abs(v.incy), 2);
    const auto compare = [&](const char* what, auto threaded, auto serial) {
      auto x = x0, y = y0, xs = x0, ys = y0;
      serial(xs.data(), ys.data());
      for (int threads : {2, 3, 8}) {
        const Threads use(threads);
        const Road road("blas.level1.slices");
        // The operations work in place, so a team must not start from the output of the one
        // before.
        x = x0, y = y0;
        threaded(x.data(), y.data());
        EXPECT_LE(difference(x, xs), tolerance<T>()) << what << " n=" << v.n << " threads=" << threads;
        EXPECT_LE(difference(y, ys), tolerance<T>()) << what << " n=" << v.n << " threads=" << threads;
        EXPECT_EQ(road.runs(), v.threaded) << what;
      }
    };
    const int64_t *n = &v.n, *ix = &v.incx, *iy = &v.incy;
#define COMPARE(op, ...) \
  compare(               \
      #op, [&](T* x, T* y) { entry::op(__VA_ARGS__); }, [&](T* x, T* y) { kernel::op(__VA_ARGS__); })
    COMPARE(axpby, n, &alpha, x, ix, &beta, y, iy);
    COMPARE(axpy, n, &alpha, x, ix, y, iy);
    COMPARE(copy, n, x, ix, y, iy);
    COMPARE(swap, n, x, ix, y, iy);
    COMPARE(rot, n, x, ix, y, iy, &c, &s);
    COMPARE(scal, n, &alpha, x, ix);
#undef COMPARE
  }
}

TYPED_TEST(Level1, TeamSmallerThanAsked) {
  using T = TypeParam;
  const int64_t n = 100000, one = 1;
  const T alpha = 2;
  const auto x = random_vector<T>(n, 1), y0 = random_vector<T>(n, 2);
  auto expected = y0;
  kernel::axpy(&n, &alpha, x.data(), &one, expected.data(), &one);
  const Threads use(8);
  for (int granted : {1, 3}) {
    // Eight threads are asked for and one or three granted; the whole vector must be covered all
    // the same.
    const Switch limit(&core::Switches::team_limit, granted);
    auto y = y0;
    entry::axpy(&n, &alpha, x.data(), &one, y.data(), &one);
    EXPECT_LE(difference(y, expected), tolerance<T>());
  }
}

TYPED_TEST(Level1, AVectorPlusItsOwnMultiple) {
  using T = TypeParam;
  const T alpha = random_vector<T>(1, 3)[0], zero = 0;
  for (const int64_t increment : {1, 2, -1})
    for (const int64_t n : {1, 7, 40}) {
      auto y = random_vector<T>(n * std::abs(increment)), expected = y, scaled = y;
      for (int64_t i = 0; i < n; ++i) {
        expected[i * std::abs(increment)] *= T(1) + alpha;
        scaled[i * std::abs(increment)] *= alpha;
      }
      auto x = y;
      entry::axpy(&n, &alpha, y.data(), &increment, y.data(), &increment);
      EXPECT_LE(difference(y, expected), tolerance<T>()) << n << " by " << increment;
      // Both vectors are the same storage, so clearing y for the zero beta before reading x would
      // lose the input.
      entry::axpby(&n, &alpha, x.data(), &increment, &zero, x.data(), &increment);
      EXPECT_LE(difference(x, scaled), tolerance<T>()) << n << " by " << increment;
    }
}

TYPED_TEST(Level1, QuickReturnsLeaveTheVectorAlone) {
  using T = TypeParam;
  const T nan = std::numeric_limits<real_t<T>>::quiet_NaN(), zero = 0, one_value = 1;
  const int64_t n = 3, one = 1, none = 0;
  // 0 times NaN is NaN, so reading x in spite of a zero alpha would show in y.
  T x[3] = {nan, nan, nan}, y[3] = {1, 2, 3};
  entry::axpy(&n, &zero, x, &one, y, &one);
  entry::axpby(&n, &zero, x, &one, &one_value, y, &one);
  // A zero alpha would clear y if the length of 0 were ignored.
  entry::scal(&none, &zero, y, &one);
  EXPECT_EQ(y[0], T(1));
  EXPECT_EQ(y[2], T(3));
}

}  // namespace
}  // namespace ozr::test
