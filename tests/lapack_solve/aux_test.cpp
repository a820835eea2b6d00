// Interchanges, copies and norms on teams of several sizes against the serial kernels.
#include <functional>

#include "core/lapack/kernels.h"
#include "support/matrices.h"
#include "support/run.h"

namespace ozr::test {
namespace {

// Runs auxiliary routines through entry:: under several thread counts and compares them with the
// serial versions in kernel:: or with a result worked out in the test. Routines that move or scale
// elements must match in the whole storage, padding included, while norms may differ by rounding.
// Road objects count the runs of a named parallel section, so the path taken is checked along with
// the numbers. The norm tests share each_norm, which hands pairs of callables to a check supplied
// by the test.
template <class T>
class LapackAux : public ::testing::Test {};
TYPED_TEST_SUITE(LapackAux, Elements);

constexpr int teams[] = {1, 2, 4, 7};

struct Interchanges {
  int64_t rows, columns, k1, k2, incx;
  bool threaded;
};

TYPED_TEST(LapackAux, InterchangesMatchTheKernel) {
  using T = TypeParam;
  for (const Interchanges& c : {Interchanges{90, 301, 3, 90, 1, true},
                                {90, 301, 1, 89, -1, true},
                                {90, 301, 2, 61, 3, true},
                                {90, 301, 5, 71, -2, true},
                                {90, 128, 1, 90, 1, false},
                                {90, 301, 7, 6, 1, false}}) {
    const auto a = random_matrix<T>(c.rows, c.columns, 1, 3);
    std::vector<int64_t> pivots(c.rows * std::abs(c.incx));
    std::mt19937_64 generator(2);
    for (int64_t& p : pivots) p = 1 + static_cast<int64_t>(generator() % c.rows);
    auto expected = a;  // one row pair after the other
    const auto step = [&](int64_t i) {
      // Row i finds its pivot at the same place for either sign of incx; the sign only sets the
      // direction. With k1 = 5, k2 = 71 and incx = -2 the walk starts at row 71 with pivots[136]
      // and ends at row 5 with pivots[4].
      const int64_t p = pivots[c.k1 - 1 + (i - c.k1) * std::abs(c.incx)];
      for (int64_t j = 0; j < c.columns; ++j) std::swap(expected(i - 1, j), expected(p - 1, j));
    };
    if (c.incx > 0)
      for (int64_t i = c.k1; i <= c.k2; ++i) step(i);
    else
      for (int64_t i = c.k2; i >= c.k1; --i) step(i);
    for (int threads : teams) {
      const Threads use(threads);
      const Road road("lapack.laswp.columns");
      auto b = a;
      entry::laswp(&c.columns, b.ptr(), &b.ld, &c.k1, &c.k2, pivots.data(), &c.incx);
      EXPECT_EQ(b.data, expected.data) << c.incx << " on " << threads;
      EXPECT_EQ(road.runs(), c.threaded && threads > 1);
    }
  }
}

TYPED_TEST(LapackAux, WrongPivotLeavesTheMatrix) {
  const int64_t rows = 50, k1 = 1, one = 1;
  std::vector<int64_t> pivots(rows, 2);
  const Threads use(4);
  for (const auto& [n, wrong] : {std::pair<int64_t, int64_t>{300, 0}, {300, rows + 1}, {5, 0}}) {
    const auto a = random_matrix<TypeParam>(rows, n, 1);
    // The pivots for rows 1 to 40 are good and the bad one belongs to row 41, so an unchanged
    // matrix shows that all pivots are checked before the first exchange.
    pivots[40] = wrong;
    auto b = a;
    ::testing::internal::CaptureStderr();
    entry::laswp(&n, b.ptr(), &b.ld, &k1, &rows, pivots.data(), &one);
    EXPECT_NE(::testing::internal::GetCapturedStderr().find("Parameter 6"), std::string::npos);
    EXPECT_EQ(b.data, a.data);
  }
}

TYPED_TEST(LapackAux, ASingleColumnIsExchangedWhateverItsLeadingDimension) {
  // With one column the leading dimension is not needed to find an element, so 1 is accepted for 3
  // rows. The exchanges 1-3, 2-3 and 3-3 turn 1, 2, 3 into 3, 1, 2.
  const int64_t one = 1, rows = 3, pivots[] = {3, 3, 3};
  TypeParam x[] = {1, 2, 3};
  entry::laswp(&one, x, &one, &one, &rows, pivots, &one);
  EXPECT_EQ(x[0], TypeParam(3));
}

TYPED_TEST(LapackAux, CopiesAndSetsMatchTheKernel) {
  using T = TypeParam;
  const T alpha = T(2), beta = T(-3);
  const int64_t shapes[][2] = {{351, 373}, {1001, 67}, {67, 1001}, {170, 190}};
  for (const auto& [m, n] : shapes)
    for (char uplo : {'U', 'l', 'A'}) {
      // b0 is filled differently from a, so an element written outside the chosen triangle or into
      // the padding shows when the whole storage is compared.
      const auto a = random_matrix<T>(m, n, 1, 2), b0 = random_matrix<T>(m, n, 2, 5);
      auto copied = b0, set = b0;
      kernel::lacpy(&uplo, &m, &n, a.ptr(), &a.ld, copied.ptr(), &copied.ld);
      kernel::laset(&uplo, &m, &n, &alpha, &beta, set.ptr(), &set.ld);
      for (int threads : teams) {
        const Threads use(threads);
        const Road copies("lapack.lacpy.columns"), sets("lapack.laset.columns");
        auto b = b0;
        entry::lacpy(&uplo, &m, &n, a.ptr(), &a.ld, b.ptr(), &b.ld);
        EXPECT_EQ(b.data, copied.data) << uplo << m << "x" << n << " on " << threads;
        b = b0;
        entry::laset(&uplo, &m, &n, &alpha, &beta, b.ptr(), &b.ld);
        EXPECT_EQ(b.data, set.data) << uplo << m << "x" << n << " on " << threads;
        EXPECT_EQ(copies.runs() + sets.runs(), threads > 1 ? 2 : 0);
      }
    }
}

TYPED_TEST(LapackAux, ScalingIsSharedByColumns) {
  using T = TypeParam;
  const int64_t m = 351, n = 373, none = 0;
  const real_t<T> from = 3, to = 7, zero = 0;
  auto expected = random_matrix<T>(m, n, 1, 2), a = expected;
  int64_t info = 1;
  kernel::lascl("G", &none, &none, &from, &to, &m, &n, expected.ptr(), &expected.ld, &info);
  const Threads use(4);
  const Road road("lapack.lascl.columns");
  entry::lascl("G", &none, &none, &from, &to, &m, &n, a.ptr(), &a.ld, &info);
  EXPECT_EQ(info, 0);
  EXPECT_EQ(a.data, expected.data);
  EXPECT_EQ(road.runs(), 1);
  // A zero divisor is refused as the fourth argument, and the matrix must keep the values of the
  // scaling before.
  entry::lascl("G", &none, &none, &zero, &to, &m, &n, a.ptr(), &a.ld, &info);
  EXPECT_EQ(info, -4);
  EXPECT_EQ(a.data, expected.data);
}

TYPED_TEST(LapackAux, CopiesBetweenMatricesThatOverlap) {
  using T = TypeParam;
  const int64_t m = 400, n = 300;
  // For {0, m, 1, m} column j fills places 1 + 400j to 400 + 400j, and the last of these is the
  // first source element of column j + 1. Copying from left to right would lose it before it is
  // read.
  struct Places {
    int64_t from, lda, to, ldb;
  };
  // Up, down, on columns that lie closer or farther apart, and beside each other in one matrix.
  for (const Places& p :
       {Places{m, m, 0, m}, {0, m, 1, m}, {3, m + 1, 0, m + 4}, {0, m + 4, 99, m}, {m, 2 * m, 0, 2 * m}})
    for (const char* uplo : {"A", "U", "L"})
      for (const int threads : {1, 4}) {
        const Threads use(threads);
        auto a = random_matrix<T>(2 * m, n + 1, 1), expected = a;
        // The kernel reads from this separate copy, so the expected result is that of a copy
        // without overlap.
        const auto source = a;
        kernel::lacpy(uplo, &m, &n, source.ptr() + p.from, &p.lda, expected.ptr() + p.to, &p.ldb);
        entry::lacpy(uplo, &m, &n, a.ptr() + p.from, &p.lda, a.ptr() + p.to, &p.ldb);
        EXPECT_EQ(a.data, expected.data) << uplo << " from " << p.from << " to " << p.to << " on " << threads;
      }
}

// All norms of one matrix: general, and of each triangle or trapezoid.
template <class T, class Check>
void each_norm(Dense<T>& a, Check check) {
  std::vector<real_t<T>> work(std::max(a.rows, a.columns));
  const auto compare = [&](std::string what, auto threaded, auto serial) { check(what, threaded, serial); };
  for (const char* norm : {"M", "1", "o", "I", "F", "e"}) {
    compare(
        std::string("lange ") + norm,
        [&, norm] { return entry::lange(norm, &a.rows, &a.columns, a.ptr(), &a.ld, work.data()); },
        [&, norm] { return kernel::lange(norm, &a.rows, &a.columns, a.ptr(), &a.ld, work.data()); });
    for (const char* uplo : {"U", "L"}) {
      // The symmetric and Hermitian norms take square matrices, so they see the leading n x n
      // part, while lantr gets the whole trapezoid.
      const int64_t n = std::min(a.rows, a.columns);
      compare(
          std::string("lansy ") + norm + uplo,
          [&, norm, uplo] { return entry::lansy(norm, uplo, &n, a.ptr(), &a.ld, work.data()); },
          [&, norm, uplo] { return kernel::lansy(norm, uplo, &n, a.ptr(), &a.ld, work.data()); });
      std::vector<T> ap;
      // Column j adds rows 0 to j for the upper triangle and rows j to n - 1 for the lower one;
      // for n = 4 and j = 1 that is 2 or 3 elements.
      for (int64_t j = 0; j < n; ++j)
        ap.insert(ap.end(), &a(*uplo == 'U' ? 0 : j, j), &a(0, j) + (*uplo == 'U' ? j + 1 : n));
      // Packed norms are held against the full-storage entry, which is itself compared with the
      // kernel in this loop.
      compare(
          std::string("lansp ") + norm + uplo,
          [&, norm, uplo] { return entry::lansp(norm, uplo, &n, ap.data(), work.data()); },
          [&, norm, uplo] { return entry::lansy(norm, uplo, &n, a.ptr(), &a.ld, work.data()); });
      for (const char* diag : {"N", "U"})
        compare(
            std::string("lantr ") + norm + uplo + (*diag == 'U' ? " with ones" : ""),
            [&, norm, uplo, diag] {
              return entry::lantr(norm, uplo, diag, &a.rows, &a.columns, a.ptr(), &a.ld, work.data());
            },
            [&, norm, uplo, diag] {
              return kernel::lantr(norm, uplo, diag, &a.rows, &a.columns, a.ptr(), &a.ld, work.data());
            });
      if constexpr (is_complex<T>)
        compare(
            std::string("lanhe ") + norm + uplo,
            [&, norm, uplo] { return entry::lanhe(norm, uplo, &n, a.ptr(), &a.ld, work.data()); },
            [&, norm, uplo] { return kernel::lanhe(norm, uplo, &n, a.ptr(), &a.ld, work.data()); });
      if constexpr (is_complex<T>)
        compare(
            std::string("lanhp ") + norm + uplo,
            [&, norm, uplo] { return entry::lanhp(norm, uplo, &n, ap.data(), work.data()); },
            [&, norm, uplo] { return entry::lanhe(norm, uplo, &n, a.ptr(), &a.ld, work.data()); });
    }
  }
}

TYPED_TEST(LapackAux, NormsMatchTheKernel) {
  using T = TypeParam;
  using R = real_t<T>;
  // At these sizes a plain sum of squares overflows or underflows. The factor 4096 leaves room for
  // the norms themselves: 701 elements of this size in a column add up to 701/4096 of the largest
  // number.
  const R huge = std::numeric_limits<R>::max() / 4096, tiny = std::numeric_limits<R>::min() * 64;
  for (R size : {R(1), huge, tiny}) {
    auto a = random_matrix<T>(701, 603, 1, 2);
    for (T& x : a.data) x *= size;
    for (int threads : teams) {
      const Threads use(threads);
      each_norm(a, [&](const std::string& what, auto threaded, auto serial) {
        const R expected = serial();
        // Dividing by the serial norm makes the error relative, so one tolerance serves all three
        // sizes.
        EXPECT_NEAR(threaded() / expected, 1, tolerance<T>(8)) << what << " size " << size << " on " << threads;
        const Switch fail(&core::Switches::fail_allocation, 1);
        EXPECT_NEAR(threaded() / expected, 1, tolerance<T>(8)) << what << " without work memory";
      });
    }
  }
}

TYPED_TEST(LapackAux, LongSumsKeepTheirDigits) {
  using T = TypeParam;
  Dense<T> a(2, 1000000);
  // Each row sums to 1e5. In float, neighbours near 1e5 lie 1/128 apart, so each 0.1 added to a
  // single running total would be rounded to that step, and the errors would pile up past 0.1.
  std::ranges::fill(a.data, T(0.1));
  real_t<T> work[2];
  EXPECT_NEAR(entry::lange("I", &a.rows, &a.columns, a.ptr(), &a.ld, work), 1e5, 0.1);
  EXPECT_NEAR(entry::lantr("I", "U", "N", &a.rows, &a.columns, a.ptr(), &a.ld, work), 1e5, 0.1);
  real_t<T> scale = 3, squares = 1;
  const int64_t two = 2;
  // Stride two takes one element of each column: 1e6 squares of 0.01 give 1e4, and the values
  // passed in add 3 * 3 * 1 = 9.
  entry::lassq(&a.columns, a.ptr(), &two, &scale, &squares);
  EXPECT_NEAR(scale * scale * squares, 1e4 + 9, 0.01);
}

TYPED_TEST(LapackAux, NotANumberWinsInEveryNorm) {
  using T = TypeParam;
  using R = real_t<T>;
  const Threads use(4);
  for (int64_t place : {int64_t{0}, int64_t{77}, int64_t{399}}) {
    auto a = random_matrix<T>(400, 400, 1);
    a(place, place) = std::numeric_limits<R>::quiet_NaN();
    a(3, 5) = a(5, 3) = std::numeric_limits<R>::infinity();
    each_norm(a, [&](const std::string& what, auto threaded, auto) {
      // Only the triangular norms with a unit diagonal miss the NaN, since they take the diagonal
      // as ones. The infinities stand in both triangles, so in the other norms NaN has to win over
      // them.
      EXPECT_EQ(std::isnan(threaded()), !what.ends_with("ones")) << what;
    });
    a(place, place) = 1;
    each_norm(a, [&](const std::string& what, auto threaded, auto) { EXPECT_TRUE(std::isinf(threaded())) << what; });
  }
}

// Programs keep seeds: the same ones must give the same numbers for ever.
TEST(LapackRandom, GoesOnWithTheSequence) {
  int64_t seed[] = {1, 2, 3, 5}, single[] = {1, 2, 3, 5};
  // The four seed numbers are the 12-bit digits of a 48-bit state, highest first. The product
  // below may wrap at 64 bits, which leaves the low 48 bits right.
  uint64_t state = (uint64_t{1} << 36) + (uint64_t{2} << 24) + (3 << 12) + 5;
  // The seeds are carried from call to call, so these lengths must draw one unbroken sequence of
  // 372 numbers.
  for (const int64_t n : {1, 7, 64, 300}) {
    const int64_t uniform = 1;
    std::vector<double> x(n);
    std::vector<float> y(n);
    entry::larnv(&uniform, seed, &n, x.data());
    entry::larnv(&uniform, single, &n, y.data());
    for (int64_t i = 0; i < n; ++i) {
      state = state * 33952834046453 & ((uint64_t{1} << 48) - 1);
      ASSERT_EQ(x[i], std::ldexp(static_cast<double>(state), -48)) << i << " of " << n;
      ASSERT_NEAR(y[i], x[i], 1e-7);
    }
  }
  EXPECT_TRUE(std::equal(seed, seed + 4, single));
}

}  // namespace
}  // namespace ozr::test
