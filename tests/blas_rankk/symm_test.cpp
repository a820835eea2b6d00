// Symmetric and Hermitian multiplies against plain products with the whole matrix, on every road.
#include "ozr/blas.h"
#include "support/matrices.h"
#include "support/run.h"

namespace ozr::test {
namespace {

// Runs symm and hemm on an A whose unreadable parts hold NaN, and compares C with what gemm gives
// for the whole A. A Multiply keeps just options, sizes and factors; run() and expected() each
// build their matrices from the same arguments, so the generators must repeat their numbers. The
// tests go through sides, triangles, teams and roads, and then through scaling without a product,
// strict results under short resources, and wrong arguments.
template <class T>
class Symmetric : public ::testing::Test {};
TYPED_TEST_SUITE(Symmetric, Elements);

template <class T>
struct Multiply {
  char side, uplo;
  bool hermitian;
  int64_t m, n;
  T alpha, beta;

  int64_t order() const { return side == 'L' ? m : n; }
  Dense<T> whole_a() const { return random_symmetric<T>(order(), 1, hermitian); }
  // What may not be read holds NaN, the imaginary parts of a Hermitian diagonal among it.
  Dense<T> stored_a() const {
    auto a = whole_a();
    for (int64_t j = 0; j < order(); ++j)
      for (int64_t i = 0; i < order(); ++i) {
        if constexpr (is_complex<T>)
          if (hermitian && i == j) a(i, j).imag(std::nan(""));
        if (uplo == 'L' ? i < j : i > j) a(i, j) = T(std::nan(""));
      }
    return a;
  }
  Dense<T> run() const {
    const auto a = stored_a(), b = random_matrix<T>(m, n, 2, 1);
    auto c = random_matrix<T>(m, n, 3, 2);
    // Expected() starts from ordinary numbers instead, as gemm overwrites them when beta is 0.
    if (beta == T(0)) std::fill(c.data.begin(), c.data.end(), T(std::nan("")));
    const auto call = [&](auto routine) {
      routine(&side, &uplo, &m, &n, &alpha, a.ptr(), &a.ld, b.ptr(), &b.ld, &beta, c.ptr(), &c.ld);
    };
    if constexpr (is_complex<T>)
      if (hermitian) {
        // The name stands for a routine per element type and cannot be passed by itself, so a
        // lambda lets the arguments choose.
        call([](auto... x) { entry::hemm(x...); });
        return c;
      }
    call([](auto... x) { entry::symm(x...); });
    return c;
  }
  Dense<T> expected() const {
    const auto a = whole_a(), b = random_matrix<T>(m, n, 2, 1);
    auto c = random_matrix<T>(m, n, 3, 2);
    // A comes first for 'L' and second for 'R'. The inner size x.columns is the order of A in both
    // cases.
    const auto &x = side == 'L' ? a : b, &y = side == 'L' ? b : a;
    const Threads alone(1);
    entry::gemm("N", "N", &m, &n, &x.columns, &alpha, x.ptr(), &x.ld, y.ptr(), &y.ld, &beta, c.ptr(), &c.ld);
    return c;
  }
};

template <class T>
std::vector<Multiply<T>> all_multiplies(int64_t order, int64_t vectors, T beta) {
  std::vector<Multiply<T>> all;
  for (const char side : {'L', 'R'})
    for (const char uplo : {'L', 'U'})
      for (const bool hermitian : {false, true}) {
        // The other size falls to n: order 45 with 2 vectors gives 45 by 2 for 'L' and 2 by 45 for
        // 'R'.
        const int64_t m = side == 'L' ? order : vectors, n = order + vectors - m;
        if (is_complex<T> || !hermitian) all.push_back({side, uplo, hermitian, m, n, random_vector<T>(1, 8)[0], beta});
      }
  return all;
}

TYPED_TEST(Symmetric, AllSidesOnAllTeams) {
  using T = TypeParam;
  struct Size {
    int64_t order, vectors;
  };
  for (const Size s : {Size{1, 20}, {20, 1}, {150, 1}, {45, 2}, {131, 45}, {60, 200}, {200, 3}})
    for (const T beta : {T(0), T(1), random_vector<T>(1, 9)[0]})
      for (const auto& x : all_multiplies<T>(s.order, s.vectors, beta)) {
        const auto expected = x.expected();
        for (const int threads : {1, 2, 4, 7}) {
          const Threads use(threads);
          ASSERT_LE(difference(x.run(), expected), tolerance<T>(s.order))
              << x.side << x.uplo << x.hermitian << ' ' << s.order << ' ' << s.vectors << ' ' << beta << ' ' << threads;
        }
      }
}

TYPED_TEST(Symmetric, EveryRoadIsTakenAndRight) {
  using T = TypeParam;
  struct Case {
    const char* road;
    int32_t cpu_class;
    int64_t order, vectors;
  };
  for (const Case& c :
       {Case{"symm.whole_a", 5, 150, 150}, {"symm.bands_of_a", 5, 200, 199}, {"symm.sweep", 6, 1001, 1001}})
    for (const auto& x : all_multiplies<T>(c.order, c.vectors, T(2))) {
      // Two of the large ones are enough.
      if (c.order > 1000 && (x.hermitian != is_complex<T> || (x.uplo == 'L') != (x.side == 'L'))) continue;
      // Of order 1001 there remain 'L' with the lower and 'R' with the upper triangle, Hermitian
      // for complex types and symmetric for real ones.
      const Threads use(4);
      const Switch cpu(&core::Switches::cpu_class, c.cpu_class);
      const Road road(c.road);
      ASSERT_LE(difference(x.run(), x.expected()), tolerance<T>(c.order)) << c.road << x.side << x.uplo << x.hermitian;
      EXPECT_GT(road.runs(), 0) << c.road;
    }
}

// Without a product C's columns are scaled, however short they are, and nothing between them.
TYPED_TEST(Symmetric, ScalesFewRows) {
  using T = TypeParam;
  // A factor of i turns 7 into 7i, so scaling by the real part alone would give zeros.
  T turn = 3;
  if constexpr (is_complex<T>) turn = {0, 1};
  for (const int64_t m : {1, 3, 9, 40})
    for (const T beta : {T(0), T(-2), turn}) {
      const int64_t n = 5, ld = m + 2;
      const T alpha = 0, fill = beta == T(0) ? T(std::nan("")) : T(7);
      const std::vector<T> unread(ld * ld + ld * n, T(std::nan("")));
      std::vector<T> c(ld * n, fill);
      entry::symm("L", "U", &m, &n, &alpha, unread.data(), &ld, unread.data(), &ld, &beta, c.data(), &ld);
      for (int64_t i = 0; i < ld * n; ++i) {
        // With m = 3 the leading dimension is 5, so the last two elements of each column are
        // padding. For beta 0 everything begins as NaN: the rows of C must become exact zeros
        // while the padding must still be NaN.
        if (i % ld < m) ASSERT_EQ(c[i], beta == T(0) ? T(0) : beta * fill) << m << ' ' << i;
        else ASSERT_EQ(std::isnan(std::real(c[i])), beta == T(0)) << m << ' ' << i;
      }
    }
}

// The same bits on every team, with threads that were not granted and without memory too.
TEST(SymmetricResources, StrictResults) {
  const Switch strict(&core::Switches::strict, 1);
  for (const auto& x : all_multiplies<cdouble>(350, 90, 2)) {
    const auto run = [&](int threads) {
      const Threads use(threads);
      return x.run().data;
    };
    const auto alone = run(1);
    for (const int threads : {2, 3, 8}) EXPECT_EQ(run(threads), alone) << x.side << x.uplo << threads;
    // Now a team limit of 3 and a failing second allocation come together, with 8 threads asked
    // for. Strict mode must still give the bits of the single thread.
    const Switch granted(&core::Switches::team_limit, 3);
    const Switch fail(&core::Switches::fail_allocation, 2);
    EXPECT_EQ(run(8), alone) << x.side << x.uplo;
  }
}

TEST(SymmetricArguments, ZeroesAndWrongOnes) {
  const Threads use(4);
  const auto call = [](char side, char uplo, int64_t lda, int64_t ldb, int64_t ldc, double alpha) {
    const int64_t m = 50, n = 40;
    const double beta = 2;
    const std::vector<double> a(m * m, std::nan("")), b(m * n, 1);
    std::vector<double> c(m * n, 3);
    ozr_blas_dsymm(&side, &uplo, &m, &n, &alpha, a.data(), &lda, b.data(), &ldb, &beta, c.data(), &ldc);
    return c;
  };
  // Alpha 0 leaves the NaN in A unread, and beta makes 3*2 = 6.
  EXPECT_EQ(call('L', 'U', 50, 50, 50, 0), std::vector<double>(50 * 40, 6));
  const std::vector<double> unchanged(50 * 40, 3);
  EXPECT_EQ(call('?', 'U', 50, 50, 50, 1), unchanged);
  EXPECT_EQ(call('L', '?', 50, 50, 50, 1), unchanged);
  // A stands on the left, so its order is m = 50 and 49 is too short for its leading dimension.
  // Had the call gone on, the NaN in A would have reached C.
  EXPECT_EQ(call('L', 'U', 49, 50, 50, 1), unchanged);
  EXPECT_EQ(call('L', 'U', 50, 49, 50, 1), unchanged);
  EXPECT_EQ(call('L', 'U', 50, 50, 49, 1), unchanged);
}

}  // namespace
}  // namespace ozr::test
