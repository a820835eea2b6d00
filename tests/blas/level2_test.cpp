// Matrix-vector operations on teams of several sizes against the serial kernels.
#include "core/blas/kernels.h"
#include "support/matrices.h"
#include "support/run.h"
#include "support/widths.h"

namespace ozr::test {
namespace {

// Checks threaded matrix-vector products, rank-one and rank-two updates and triangular solves
// against the serial kernels, plain loops or each other. Several tests hand a threaded and a
// serial callable to compare, which gives both the same starting vector or matrix and also demands
// that the named path ran once on each team. Other tests ask for identical bits when a team is cut
// short, run on several vector widths, or call edge cases that must leave the output alone. The
// last one checks which settings keep the work serial.
template <class T>
class Level2 : public ::testing::Test {};
TYPED_TEST_SUITE(Level2, Elements);

struct Steps {
  int64_t incx, incy;
};
// check_symmetric_updates picks the first two by index, so their order matters.
constexpr Steps all_steps[] = {{1, 1}, {-2, 3}, {2, -1}};
struct Asked {
  int threads, granted;
};  // granted 0: all
constexpr Asked teams[] = {{2, 0}, {4, 3}, {7, 0}, {16, 1}};

// Runs threaded(out) on every team, granted whole and cut short, against serial(out).
template <class T, class Threaded, class Serial>
void compare(const std::string& what, const char* road_name, const std::vector<T>& before, double steps,
             Threaded threaded, Serial serial) {
  auto expected = before;
  serial(expected.data());
  std::vector<T> found;
  for (const auto& [threads, granted] : teams) {
    const Threads use(threads);
    const Switch limit(&core::Switches::team_limit, granted);
    const Road road(road_name);
    found = before;
    threaded(found.data());
    const double error = found == expected ? 0 : difference(found, expected);  // which copies both
    EXPECT_LE(error, tolerance<T>(steps)) << what << " threads=" << threads;
    // The path counts as run even when one thread of sixteen is granted: the choice follows the
    // request, not the team that comes.
    EXPECT_EQ(road.runs(), 1) << what << " threads=" << threads;
  }
}

TYPED_TEST(Level2, Gemv) {
  using T = TypeParam;
  const T nan = std::numeric_limits<real_t<T>>::quiet_NaN();
  struct Shape {
    char trans;
    int64_t m, n;
    const char* road;
  };
  // The expected path goes with the length of the output: 4000, 2001 and 700 elements are split
  // among the threads, while the short outputs of 200 and 50 go through partial results.
  const Shape shapes[] = {
      {'N', 4000, 200, "blas.gemv.split"}, {'n', 200, 2100, "blas.gemv.partials"},
      {'T', 400, 2001, "blas.gemv.split"}, {'C', 20100, 50, "blas.gemv.partials"},
      {'c', 700, 700, "blas.gemv.split"},
  };
  for (const Shape& s : shapes)
    for (const Steps& step : all_steps)
      for (T beta : {T(0), T(1), T(real_t<T>(-0.5))}) {
        const bool plain = s.trans == 'N' || s.trans == 'n';
        const int64_t in = plain ? s.n : s.m, out = plain ? s.m : s.n, lda = s.m + 3;
        const auto a = random_vector<T>(lda * s.n, 1), x = random_vector<T>(in * std::abs(step.incx), 2);
        auto y = random_vector<T>(out * std::abs(step.incy), 3);
        // A zero beta must overwrite y, as 0 times NaN would stay NaN. With incy 3 the gaps would
        // keep their NaN on both sides and spoil the comparison, so only steps of 1 and -1 are
        // filled.
        if (beta == T(0) && std::abs(step.incy) == 1) std::fill(y.begin(), y.end(), nan);
        const T alpha = T(real_t<T>(1.5));
        // Leaves the output as the one free argument, as compare expects. gemv is captured by
        // value because it is a parameter that is gone when the returned lambda runs; the loop
        // variables held by reference outlive the call.
        const auto run = [&](auto gemv) {
          return [&, gemv](T* to) {
            gemv(&s.trans, &s.m, &s.n, &alpha, a.data(), &lda, x.data(), &step.incx, &beta, to, &step.incy);
          };
        };
        // The allowance grows with the square root of the number of products in a sum: for 20100
        // rows it is about 142 steps.
        compare(std::string("gemv ") + s.trans, s.road, y, std::sqrt(in), run([](auto... v) { entry::gemv(v...); }),
                run([](auto... v) { kernel::gemv(v...); }));
      }
}

TYPED_TEST(Level2, GemvEdges) {
  using T = TypeParam;
  const int64_t m = 300, n = 2000, one = 1, none = 0;
  const T alpha = 1, beta = 2;
  const auto a = random_vector<T>(m * n, 1), x = random_vector<T>(n, 2), y0 = random_vector<T>(m, 3);
  const Threads use(4);
  auto y = y0;
  entry::gemv("N", &none, &n, &alpha, a.data(), &m, x.data(), &one, &beta, y.data(), &one);
  // With no columns the sum is empty, yet y must not be scaled by beta = 2 either: the call
  // returns first.
  entry::gemv("N", &m, &none, &alpha, a.data(), &m, x.data(), &one, &beta, y.data(), &one);
  // 299 for 300 rows is an invalid leading dimension, so the call must end before it touches y.
  const int64_t short_ld = m - 1;
  entry::gemv("N", &m, &n, &alpha, a.data(), &short_ld, x.data(), &one, &beta, y.data(), &one);  // reported
  EXPECT_EQ(y, y0);
  auto expected = y0;
  kernel::gemv("N", &m, &n, &alpha, a.data(), &m, x.data(), &one, &beta, expected.data(), &one);
  // Set after the kernel has run and kept to the end of the test. The entry point has to give the
  // full result without the memory it asks for.
  const Switch fail(&core::Switches::fail_allocation, 1);
  entry::gemv("N", &m, &n, &alpha, a.data(), &m, x.data(), &one, &beta, y.data(), &one);
  EXPECT_LE(difference(y, expected), tolerance<T>(50)) << "without work memory";
}

// Lanes that two vectors of a short column share count once, whatever they hold.
TEST(Level2Roads, TransposedGemvKeepsInfinities) {
  const float infinity = std::numeric_limits<float>::infinity(), one = 1, zero = 0;
  const int64_t columns = 47, step = 1;
  for_each_width([&] {
    for (const int64_t rows : {3, 5, 9, 17}) {
      const std::vector<float> a(rows * columns, 1);
      std::vector<float> x(rows, 1), y(columns);
      // With a matrix of ones each sum is infinity plus finite terms. A lane counted twice and
      // then taken back, or multiplied by zero, would turn it into NaN, which equals nothing.
      x[1] = infinity;
      entry::gemv("T", &rows, &columns, &one, a.data(), &rows, x.data(), &step, &zero, y.data(), &step);
      EXPECT_EQ(y, std::vector<float>(columns, infinity)) << rows;
    }
  });
}

TYPED_TEST(Level2, SmallGemv) {
  using T = TypeParam;
  const int64_t lda = 130, one = 1;
  const T alpha = T(real_t<T>(1.5));
  const auto a = random_vector<T>(lda * 9, 1), x = random_vector<T>(18, 2), before = random_vector<T>(lda, 3);
  for_each_width([&] {
    for (const int64_t n : {1, 4, 9})
      for (int64_t m = 1; m <= 70; ++m)
        for (const T beta : {T(0), T(real_t<T>(-0.5))}) {
          // Odd m takes step 2 and even m step 1; x has 18 elements for 9 columns at step 2.
          const int64_t incx = 1 + m % 2;
          // Rows from m up to 129 keep their old values in both, so a write past the last row
          // shows.
          auto y = before, expected = before;
          for (int64_t i = 0; i < m; ++i) {
            T sum = 0;
            for (int64_t j = 0; j < n; ++j) sum += a[i + j * lda] * x[j * incx];
            expected[i] = alpha * sum + beta * before[i];
            if (beta == T(0)) y[i] = std::nan("");
          }
          entry::gemv("N", &m, &n, &alpha, a.data(), &lda, x.data(), &incx, &beta, y.data(), &one);
          ASSERT_LE(difference(y, expected), tolerance<T>(10)) << m << " " << n << beta;
        }
  });
}

// One row without gaps lies as a column does.
TYPED_TEST(Level2, GemvOfOneRow) {
  using T = TypeParam;
  const int64_t m = 1, n = 3000, none = 1, gap = 2, incx = -2, incy = 3;
  const T alpha = T(real_t<T>(1.5)), beta = T(real_t<T>(-0.5));
  const auto a = random_vector<T>(n, 1), x = random_vector<T>(n * 2, 2), before = random_vector<T>(n * incy, 3);
  std::vector<T> apart(n * gap);
  // The same row with a gap after each element, to be used with a leading dimension of 2. Both
  // products come from the kernel, so its handling of a contiguous row is checked against its
  // handling of a spread one.
  kernel::copy(&n, a.data(), &none, apart.data(), &gap);
  for (const char* trans : {"N", "T", "C"}) {
    auto found = before, expected = before;
    kernel::gemv(trans, &m, &n, &alpha, a.data(), &none, x.data(), &incx, &beta, found.data(), &incy);
    kernel::gemv(trans, &m, &n, &alpha, apart.data(), &gap, x.data(), &incx, &beta, expected.data(), &incy);
    EXPECT_LE(difference(found, expected), tolerance<T>(50)) << trans;
  }
}

// How many threads a call gets can change from one to the next.
TYPED_TEST(Level2, SumsDontDependOnTheTeam) {
  using T = TypeParam;
  const int64_t n = 700, rows = 20100, columns = 50, one = 1, length = rows * columns;
  const T alpha = T(real_t<T>(1.5)), beta = 0;
  const auto a = random_vector<T>(length, 1), x = random_vector<T>(rows, 2);
  const Threads use(8);
  const auto results = [&](int granted) {
    const Switch limit(&core::Switches::team_limit, granted);
    // Five stretches of 700 elements, one for each product. They start with values of x: trmv
    // works on its stretch in place, and places left unwritten, such as those after the 50 sums of
    // the tall product, agree between calls.
    std::vector<T> all(x.begin(), x.begin() + 5 * n);
    T* to = all.data();
    entry::gemv("N", &n, &n, &alpha, a.data(), &n, x.data(), &one, &beta, to, &one);
    entry::gemv("T", &n, &n, &alpha, a.data(), &n, x.data(), &one, &beta, to + n, &one);
    entry::gemv("T", &rows, &columns, &alpha, a.data(), &rows, x.data(), &one, &beta, to + 2 * n, &one);
    entry::trmv("L", "N", "U", &n, a.data(), &n, to + 3 * n, &one);
    if constexpr (!is_complex<T>) {
      entry::symv("L", &n, &alpha, a.data(), &n, x.data(), &one, &beta, to + 4 * n, &one);
      // push_back may move the storage and leave the pointer named to dangling, so it follows the
      // last use of that pointer.
      all.push_back(entry::dot(&length, a.data(), &one, a.data(), &one));
    }
    all.push_back(entry::nrm2(&length, a.data(), &one));
    return all;
  };
  const auto whole = results(0);
  // Exact comparison: in floating point the order of additions shows in the last bits, so the cut
  // into partial sums must not follow the threads granted.
  for (int granted : {1, 3}) EXPECT_TRUE(results(granted) == whole) << granted;
}

TYPED_TEST(Level2, RankOneUpdates) {
  using T = TypeParam;
  // The five spare rows under each column are compared as well, so a write past row 400 is found.
  const int64_t m = 400, n = 333, lda = 405;
  const T alpha = T(real_t<T>(0.5));
  for (const Steps& step : all_steps) {
    const auto x = random_vector<T>(m * std::abs(step.incx), 1), y = random_vector<T>(n * std::abs(step.incy), 2);
    const auto a = random_vector<T>(lda * n, 3);
#define COMPARE(op)                                                                                    \
  compare(                                                                                             \
      #op, "blas.ger.pieces", a, 1,                                                                    \
      [&](T* to) { entry::op(&m, &n, &alpha, x.data(), &step.incx, y.data(), &step.incy, to, &lda); }, \
      [&](T* to) { kernel::op(&m, &n, &alpha, x.data(), &step.incx, y.data(), &step.incy, to, &lda); })
    if constexpr (is_complex<T>) {
      COMPARE(geru);
      COMPARE(gerc);
    } else {
      COMPARE(ger);
    }
#undef COMPARE
  }
}

template <class T>
void check_symv(const char* uplo) {
  const T alpha = 0.5;
  for (int64_t n : {461, 700}) {
    const int64_t lda = n + 2;
    auto a = random_vector<T>(lda * n, 3);  // the other triangle holds no numbers: nobody may read it
    // Any letter but a capital U counts as lower here, so the upper triangle has to be asked for
    // with exactly that. T must be real: numeric_limits has no NaN for std::complex and would
    // yield zeros, which hide a stray read.
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < n; ++i)
        if (*uplo == 'U' ? i > j : i < j) a[i + j * lda] = std::numeric_limits<T>::quiet_NaN();
    for (const Steps& step : all_steps) {
      const auto x = random_vector<T>(n * std::abs(step.incx), 1), y = random_vector<T>(n * std::abs(step.incy), 2);
      for (T beta : {T(0), T(1), T(-2)})
        for (int32_t cpu : {5, 7}) {
          const Switch processor(&core::Switches::cpu_class, cpu);
          compare(
              std::string("symv ") + uplo, "blas.symv.blocks", y, 30,
              [&](T* to) {
                entry::symv(uplo, &n, &alpha, a.data(), &lda, x.data(), &step.incx, &beta, to, &step.incy);
              },
              [&](T* to) {
                kernel::symv(uplo, &n, &alpha, a.data(), &lda, x.data(), &step.incx, &beta, to, &step.incy);
              });
        }
    }
  }
}

template <class T>
void check_symmetric_updates(const char* uplo) {
  const T alpha = 0.5;
  const int64_t n = 1501;
  const auto a = random_vector<T>(n * n, 3);  // comparing covers the other triangle, which must stay
  for (const Steps& step : {all_steps[0], all_steps[1]}) {
    const auto x = random_vector<T>(n * std::abs(step.incx), 1), y = random_vector<T>(n * std::abs(step.incy), 2);
    compare(
        std::string("syr ") + uplo, "blas.syr.columns", a, 1,
        [&](T* to) { entry::syr(uplo, &n, &alpha, x.data(), &step.incx, to, &n); },
        [&](T* to) { kernel::syr(uplo, &n, &alpha, x.data(), &step.incx, to, &n); });
    compare(
        std::string("syr2 ") + uplo, "blas.syr.columns", a, 2,
        [&](T* to) { entry::syr2(uplo, &n, &alpha, x.data(), &step.incx, y.data(), &step.incy, to, &n); },
        [&](T* to) { kernel::syr2(uplo, &n, &alpha, x.data(), &step.incx, y.data(), &step.incy, to, &n); });
  }
}

// Complex matrices are left to ComplexSymmetric, since check_symv can mark the unread triangle
// with NaN for real types only.
template <class T>
class RealLevel2 : public ::testing::Test {};
using RealElements = ::testing::Types<float, double>;
TYPED_TEST_SUITE(RealLevel2, RealElements);

TYPED_TEST(RealLevel2, SymmetricProductUpper) { check_symv<TypeParam>("U"); }
TYPED_TEST(RealLevel2, SymmetricProductLower) { check_symv<TypeParam>("l"); }
TYPED_TEST(RealLevel2, SymmetricUpdatesUpper) { check_symmetric_updates<TypeParam>("U"); }
TYPED_TEST(RealLevel2, SymmetricUpdatesLower) { check_symmetric_updates<TypeParam>("l"); }

TEST(Level2Symmetric, ProductOnVectorsOfEveryWidth) {
  const int64_t n = 461, one = 1;
  const double alpha = 0.5, beta = -2;
  const auto a = random_vector<double>(n * n, 3), x = random_vector<double>(n, 1), y = random_vector<double>(n, 2);
  for_each_width([&] {
    compare(
        "symv", "blas.symv.blocks", y, 30,
        [&](double* to) { entry::symv("L", &n, &alpha, a.data(), &n, x.data(), &one, &beta, to, &one); },
        [&](double* to) { kernel::symv("L", &n, &alpha, a.data(), &n, x.data(), &one, &beta, to, &one); });
  });
}

TEST(Level2Symmetric, UpdateByNothingReadsNoVector) {
  const int64_t n = 1501, one = 1;
  const double alpha = 0;
  // With alpha = 0 the matrix must stay exactly as it was; multiplying would bring in 0 times NaN,
  // which is NaN.
  const std::vector<double> x(n, std::numeric_limits<double>::quiet_NaN()), before(n * n, 1.0);
  auto a = before;
  const Threads use(4);
  entry::syr("U", &n, &alpha, x.data(), &one, a.data(), &n);
  entry::syr2("L", &n, &alpha, x.data(), &one, x.data(), &one, a.data(), &n);
  EXPECT_EQ(a, before);
}

// The blocks of a product depend on the count that was asked for, so the result is the same whoever computes them.
TEST(Level2Symmetric, RoundingDoesNotDependOnTheTeam) {
  const int64_t n = 700, one = 1;
  const double alpha = 1, beta = 0;
  const auto a = random_vector<double>(n * n, 1), x = random_vector<double>(n, 2);
  std::vector<double> whole(n), cut(n);
  const Threads use(5);
  entry::symv("U", &n, &alpha, a.data(), &n, x.data(), &one, &beta, whole.data(), &one);
  // The same five threads are asked for, but two come. Both results must agree to the last bit,
  // with no tolerance.
  const Switch limit(&core::Switches::team_limit, 2);
  entry::symv("U", &n, &alpha, a.data(), &n, x.data(), &one, &beta, cut.data(), &one);
  EXPECT_EQ(whole, cut);
}

TYPED_TEST(Level2, TriangularProduct) {
  using T = TypeParam;
  for (int64_t n : {461, 1100})
    for (const char* uplo : {"U", "L"})
      for (const char* trans : {"N", "t", "C"})
        for (const char* diag : {"U", "N"})
          for (int64_t incx : {1, -2}) {
            const int64_t lda = n + 1;
            const auto a = random_vector<T>(lda * n, 1), x = random_vector<T>(n * std::abs(incx), 2);
            compare(
                std::string("trmv ") + uplo + trans + diag, "blas.trmv.rows", x, 30,
                [&](T* to) { entry::trmv(uplo, trans, diag, &n, a.data(), &lda, to, &incx); },
                [&](T* to) { kernel::trmv(uplo, trans, diag, &n, a.data(), &lda, to, &incx); });
          }
}

TYPED_TEST(Level2, TriangularSolveUndoesTheProduct) {
  using T = TypeParam;
  for (int64_t n : {1, 2, 3, 4, 5, 6, 7, 8, 9, 23, 130, 350})
    for (const char* uplo : {"U", "l"})
      for (const char* trans : {"N", "t", "C"})
        for (const char* diag : {"U", "N"})
          for (int64_t incx : {1, -2}) {
            const int64_t lda = n + 1;
            auto a = random_vector<T>(lda * n, 1);
            // Diagonal elements sit at multiples of lda + 1: for n = 2 and lda = 3 these are 0 and
            // 4. They gain 2 and the others are divided by n, which keeps the sum of a row small
            // against its diagonal. Solving with a plain random triangle would magnify rounding
            // errors quickly as n grows, and x would not come back within the tolerance.
            for (int64_t i = 0; i < lda * n; ++i) a[i] = i % (lda + 1) ? a[i] / real_t<T>(n) : a[i] + real_t<T>(2);
            const auto x = random_vector<T>(n * std::abs(incx), 2);
            auto y = x;
            entry::trmv(uplo, trans, diag, &n, a.data(), &lda, y.data(), &incx);
            entry::trsv(uplo, trans, diag, &n, a.data(), &lda, y.data(), &incx);
            EXPECT_LE(difference(y, x), tolerance<T>(30)) << uplo << trans << diag << n;
          }
}

// Products with a complex matrix, of which one triangle is stored, and its rank-1 update, against plain products.
TYPED_TEST(Level2, ComplexSymmetric) {
  using T = TypeParam;
  if constexpr (is_complex<T>) {
    const T alpha(1.5, -0.5), beta(0.5, 2);
    for (const int64_t n : {1, 16, 53})
      for (const char* uplo : {"U", "l"})
        for (const Steps& step : all_steps)
          for (const bool hermitian : {false, true}) {
            const auto whole = random_symmetric<T>(n, 1, hermitian);
            auto stored = whole;
            for (int64_t j = 0; j < n; ++j)
              for (int64_t i = 0; i < n; ++i)
                if (*uplo == 'U' ? i > j : i < j) stored(i, j) = T(std::nan(""));
            // Room for the largest incy, 3; the elements that a smaller step leaves over must stay
            // as they are in both.
            const auto x = random_vector<T>(n * std::abs(step.incx), 2), y = random_vector<T>(n * 3, 3);
            auto found = y, expected = y;
            if (hermitian)
              entry::hemv(uplo, &n, &alpha, stored.ptr(), &stored.ld, x.data(), &step.incx, &beta, found.data(),
                          &step.incy);
            else
              entry::symv(uplo, &n, &alpha, stored.ptr(), &stored.ld, x.data(), &step.incx, &beta, found.data(),
                          &step.incy);
            entry::gemv("N", &n, &n, &alpha, whole.ptr(), &whole.ld, x.data(), &step.incx, &beta, expected.data(),
                        &step.incy);
            ASSERT_LE(difference(found, expected), tolerance<T>(n)) << n << uplo << step.incx << hermitian;
            // The update adds alpha times x times x transposed, without conjugation, which keeps a
            // symmetric matrix symmetric but not a Hermitian one.
            if (hermitian) continue;
            auto updated = whole, full = whole;
            entry::syr(uplo, &n, &alpha, x.data(), &step.incx, updated.ptr(), &updated.ld);
            entry::geru(&n, &n, &alpha, x.data(), &step.incx, x.data(), &step.incx, full.ptr(), &full.ld);
            // geru updates the full square while syr may touch only its triangle, so the other one
            // is put back to the old values before comparing.
            for (int64_t j = 0; j < n; ++j)
              for (int64_t i = 0; i < n; ++i)
                if (*uplo == 'U' ? i > j : i < j) full(i, j) = whole(i, j);
            ASSERT_LE(difference(updated, full), tolerance<T>(2)) << n << uplo << step.incx;
          }
  }
}

// Old processors, other makers and the modes that must not depend on the team keep one thread.
TEST(Level2Gate, SerialWhereThreadsAreNotAllowed) {
  const int64_t n = 1600, one = 1;
  const double alpha = 1;
  const auto x = random_vector<double>(n, 1);
  std::vector<double> a(n * n);
  const Threads use(4);
  // Opens fresh roads on each call, so the counts do not carry over from an earlier setting. Three
  // operations that each take their threaded path once give 3.
  const auto runs = [&] {
    const Road ger("blas.ger.pieces"), syr("blas.syr.columns"), trmv("blas.trmv.rows");
    auto z = x;
    entry::ger(&n, &n, &alpha, x.data(), &one, x.data(), &one, a.data(), &n);
    entry::syr("U", &n, &alpha, x.data(), &one, a.data(), &n);
    entry::trmv("U", "N", "N", &n, a.data(), &n, z.data(), &one);
    return ger.runs() + syr.runs() + trmv.runs();
  };
  // Shows that the size is large enough for threads, so a 0 below comes from the setting.
  EXPECT_EQ(runs(), 3);
  for (const auto& [mode, expected] : {std::pair{3, 0}, {7, 0}, {8, 3}, {2, 3}}) {
    // Ends with the iteration, so modes do not add up and the maker is tested without one.
    const Switch reproducible(&core::Switches::reproducibility, mode);
    EXPECT_EQ(runs(), expected) << "mode " << mode;
  }
  const Switch maker(&core::Switches::maker, 0);
  EXPECT_EQ(runs(), 0);
}

}  // namespace
}  // namespace ozr::test
