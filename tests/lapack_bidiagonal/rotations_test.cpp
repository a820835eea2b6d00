// Sweeps of rotations on threads, beside the serial kernel.
#include "core/lapack/kernels.h"
#include "core/lapack/tuning.h"
#include "support/matrices.h"
#include "support/run.h"
#include "support/widths.h"

namespace ozr::test {
namespace {

// Applies sequences of plane rotations to random matrices and holds the results against a
// reference computed in the same test. The sweeps give entry::lasr3 many sequences at once and
// compare it with kernel::lasr3, or with one kernel::lasr call per sequence for other pivots. This
// fixture sets a crossover of 4 for two callers and clears the tuning when a test ends, so that no
// setting leaks into the next one. The column rotations at the end use entry::lasr and a loop
// written out by hand.
template <class T>
struct RotationSweeps : ::testing::Test {
  RotationSweeps() {
    for (const char* user : {"STEQR", "BDSQR"}) ozr_core_set_tuning(query::crossover, user, 4);
  }
  ~RotationSweeps() { ozr_core_clear_tuning(); }
};
using Reals = ::testing::Types<float, double>;
TYPED_TEST_SUITE(RotationSweeps, Reals);

TYPED_TEST(RotationSweeps, LikeTheSerialKernel) {
  using T = TypeParam;
  struct Case {
    int64_t length, k;
  };
  for (const char* side : {"L", "R"})
    for (const char* direct : {"F", "B"})
      for (const auto& [length, k] :
           {Case{2, 3}, {9, 5}, {40, 7}, {5, 9}, {9, 9}, {17, 8}, {18, 9}, {28, 9}, {133, 10}})
        for (const auto& [threads, granted] : {std::pair{2, 0}, {7, 0}, {7, 3}}) {
          SCOPED_TRACE(testing::Message()
                       << side << direct << ", " << k << " sweeps of " << length - 1 << ", " << threads << " threads");
          const Threads use(threads);
          const Switch limit(&core::Switches::team_limit, granted);
          // The number of sweeps decides which road must be counted: 40 x 150 with k = 7 is
          // expected under the first name, 17 x 150 with k = 8 under the second. Exactly one run
          // is required, so a silent fall back to the serial kernel fails the test.
          const Road road(k < 8 ? "lapack.lasr3" : "lapack.lasr3_products");
          const bool left = *side == 'L';
          const auto a = left ? random_matrix<T>(length, 150, 3, 1) : random_matrix<T>(150, length, 3, 1);
          auto cs = random_matrix<T>(length, 2 * k, 4);
          for (int64_t j = 0; j < k; ++j)
            for (int64_t p = 0; p < length; ++p) {
              // Column 2j holds the cosines of sweep j and column 2j + 1 its sines. Dividing by
              // their hypotenuse gives c*c + s*s = 1; without it the sweeps would stretch the
              // matrix and the tolerance would mean nothing.
              const T norm = std::hypot(cs(p, 2 * j), cs(p, 2 * j + 1));
              cs(p, 2 * j) /= norm;
              cs(p, 2 * j + 1) /= norm;
            }
          auto found = a, expected = a;
          kernel::lasr3(side, "V", direct, &a.rows, &a.columns, &k, cs.ptr(), &cs.ld, expected.ptr(), &a.ld, nullptr,
                        nullptr, nullptr);
          entry::lasr3(side, "V", direct, &a.rows, &a.columns, &k, cs.ptr(), &cs.ld, found.ptr(), &a.ld, nullptr,
                       nullptr, nullptr);
          EXPECT_EQ(road.runs(), 1);
          EXPECT_LT(difference(found, expected), tolerance<T>(k));
          EXPECT_EQ(found.data.back(), a.data.back());  // padding
        }
}

TYPED_TEST(RotationSweeps, OtherPivotsGoToTheSerialKernel) {
  using T = TypeParam;
  const Threads use(4);
  const int64_t k = 9;
  const auto a = random_matrix<T>(30, 30), cs = random_matrix<T>(30, 2 * k, 2);
  for (const char* pivot : {"T", "B"}) {
    auto found = a, expected = a;
    entry::lasr3("R", pivot, "F", &a.rows, &a.columns, &k, cs.ptr(), &cs.ld, found.ptr(), &a.ld, nullptr, nullptr,
                 nullptr);
    // Sweep j takes columns 2j and 2j + 1, so the nine sweeps use columns 0 to 17. The order
    // matters, as rotations don't commute.
    for (int64_t j = 0; j < k; ++j)
      kernel::lasr("R", pivot, "F", &a.rows, &a.columns, &cs(0, 2 * j), &cs(0, 2 * j + 1), expected.ptr(), &a.ld);
    EXPECT_EQ(found.data, expected.data);
    // Guards against both calls leaving the matrix alone, which the comparison above would accept.
    EXPECT_NE(found.data, a.data);
  }
}

// Against one rotation after the other. Where one doesn't turn, an infinite neighbour changes nothing.
template <class T>
struct ColumnRotations : ::testing::Test {};
TYPED_TEST_SUITE(ColumnRotations, Elements);

TYPED_TEST(ColumnRotations, OfAnyNumberOfRows) {
  using T = TypeParam;
  using R = real_t<T>;
  const int64_t n = 9, still = 4;
  // 0.8 and -0.6 make a true rotation, as 0.64 + 0.36 = 1. Rotation 4 is then replaced by the
  // identity.
  std::vector<R> c(n - 1, R(0.8)), s(n - 1, R(-0.6));
  c[still] = 1, s[still] = 0;
  for_each_width([&] {
    for (const char direct : {'F', 'B'})
      for (const int64_t m : {1, 3, 7, 20, 61}) {
        auto a = random_matrix<T>(m, n, 1, 2), expected = a;
        // Going forward, rotations 0 to 3 touch columns 0 to 4, and rotations 5 to 7 spread the
        // infinity from column 5 to column 8. Columns 0 to 4 must stay finite; computing 0 *
        // infinity for the still rotation would put a NaN into column 4. Backward is the mirror
        // image, from column 4 down to column 0.
        const int64_t infinite = direct == 'F' ? still + 1 : still;  // carried on by later rotations only
        a(0, infinite) = expected(0, infinite) = std::numeric_limits<R>::infinity();
        for (int64_t step = 0; step < n - 1; ++step) {
          const int64_t j = direct == 'F' ? step : n - 2 - step;
          for (int64_t i = 0; i < m && j != still; ++i) {
            const T x = expected(i, j), y = expected(i, j + 1);
            expected(i, j) = c[j] * x + s[j] * y;
            expected(i, j + 1) = c[j] * y - s[j] * x;
          }
        }
        entry::lasr("R", "V", &direct, &m, &n, c.data(), s.data(), a.ptr(), &a.ld);
        for (int64_t j = 0; j < n; ++j)
          for (int64_t i = 0; i < m; ++i)
            if (std::isfinite(std::abs(expected(i, j)))) {
              EXPECT_LE(std::abs(a(i, j) - expected(i, j)), tolerance<T>(n)) << direct << m << ": " << i << ", " << j;
            } else {
              // Infinity and NaN both pass, since the order of operations may decide which one
              // comes out.
              EXPECT_FALSE(std::isfinite(std::abs(a(i, j))));
            }
      }
  });
}

}  // namespace
}  // namespace ozr::test
