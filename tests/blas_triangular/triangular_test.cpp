// Threaded triangular solves and multiplies against plain products, on every road.
#include "ozr/blas.h"
#include "support/matrices.h"
#include "support/run.h"

namespace ozr::test {
namespace {

// Runs trmm and trsm on random triangles and checks both with gemm on one thread, using a copy of
// the triangle whose unreadable parts are filled with ones and zeros. Those parts hold NaN in the
// matrix the routines get, so reading them shows. Another check puts one NaN into B and follows
// how far it spreads. The remaining tests force single roads by CPU class and block size, pass
// wrong arguments, and take away threads and memory.
template <class T>
class Triangular : public ::testing::Test {};
TYPED_TEST_SUITE(Triangular, Elements);

struct Options {
  char side, uplo, trans, diag;
};

std::vector<Options> all_options(bool complex_numbers) {
  std::vector<Options> all;
  // Small and capital letters are mixed because the routines take both. A complex type gets 24
  // sets; a real one gets 20, since 'C' means the same as 'T' there and is tried with one diag.
  for (const char side : {'L', 'r'})
    for (const char uplo : {'u', 'L'})
      for (const char trans : {'N', 't', 'C'})
        for (const char diag : {'N', 'u'})
          if (trans != 'C' || complex_numbers || diag == 'N') all.push_back({side, uplo, trans, diag});
  return all;
}
// Clears the bit that sets small letters apart: 't' is 116 and becomes 84, 'T'. It holds for
// letters alone.
char upper(char x) { return x & ~32; }

// A triangle that is easy to solve with; what may not be read holds NaN.
template <class T>
Dense<T> random_triangle(int64_t n, const Options& o) {
  auto a = random_matrix<T>(n, n, 7, 3);
  // The diagonal is moved by 3 and the rest divided by n, so that the sum of a row beside its
  // diagonal does not grow with the order and solving stays accurate. A unit diagonal holds NaN
  // because it must count as one without being read.
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = 0; i < n; ++i)
      if (i == j) a(i, j) = upper(o.diag) == 'U' ? T(std::nan("")) : a(i, j) + T(3);
      else if ((upper(o.uplo) == 'U') == (i < j)) a(i, j) /= real_t<T>(n);
      else a(i, j) = T(std::nan(""));
  return a;
}
template <class T>
Dense<T> filled_up(Dense<T> a, const Options& o) {
  // Replaces just what random_triangle() set to NaN: a unit diagonal by ones, the other triangle
  // by zeros. Gemm can then read the whole matrix.
  for (int64_t j = 0; j < a.columns; ++j)
    for (int64_t i = 0; i < a.rows; ++i)
      if (i == j ? upper(o.diag) == 'U' : (upper(o.uplo) == 'U') != (i < j)) a(i, j) = i == j ? T(1) : T(0);
  return a;
}
// alpha*full*B or alpha*B*full, by the serial multiply.
template <class T>
Dense<T> product(const Dense<T>& full, const Dense<T>& b, T alpha, const Options& o) {
  const bool left = upper(o.side) == 'L';
  Dense<T> c(b.rows, b.columns);
  const auto& x = left ? full : b;
  const auto& y = left ? b : full;
  const T zero = 0;
  const Threads alone(1);
  entry::gemm("N", "N", &c.rows, &c.columns, &x.columns, &alpha, x.ptr(), &x.ld, y.ptr(), &y.ld, &zero, c.ptr(), &c.ld);
  return c;
}

// Both operations on one shape; gives the larger error of the two.
template <class T>
double error_of_both(const Options& o, int64_t m, int64_t n, T alpha) {
  const auto a = random_triangle<T>(upper(o.side) == 'L' ? m : n, o);
  const auto b = random_matrix<T>(m, n, 8, 2);
  const auto run = [&](auto routine) {
    auto x = b;
    routine(&o.side, &o.uplo, &o.trans, &o.diag, &m, &n, &alpha, a.ptr(), &a.ld, x.ptr(), &x.ld);
    // Rows from m to the leading dimension are not part of B and must come back unchanged.
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = m; i < x.ld; ++i) EXPECT_EQ(x.data[i + j * x.ld], b.data[i + j * x.ld]) << "padding";
    return x;
  };
  const auto multiplied = run([](auto... x) { entry::trmm(x...); });
  const auto solved = run([](auto... x) { entry::trsm(x...); });
  const auto full = test::apply(upper(o.trans), filled_up(a, o));
  // A solve has no direct reference, so its X is multiplied back: op(A)*X = alpha*B, hence
  // op(A)*X/alpha must be B. For alpha -2 the factor is -0.5. An alpha of 0 cannot be used here.
  return std::max(difference(multiplied, product(full, b, alpha, o)),
                  difference(product(full, solved, T(1) / alpha, o), b));
}

// The sizes lie on both sides of the limits for one thread and for halving, and leave rests everywhere.
TYPED_TEST(Triangular, BothOperationsForAllOptionsAndTeams) {
  using T = TypeParam;
  struct Shape {
    int64_t m, n;
  };
  for (const int threads : {1, 2, 4, 7}) {
    const Threads use(threads);
    for (const Options& o : all_options(is_complex<T>))
      for (const Shape s : {Shape{5, 3}, {1, 70}, {3, 70}, {70, 1}, {67, 130}, {201, 53}})
        for (const T alpha : {T(1), T(-2)})
          ASSERT_LE(error_of_both<T>(o, s.m, s.n, alpha), tolerance<T>(s.m + s.n))
              << threads << ' ' << o.side << o.uplo << o.trans << o.diag << ' ' << s.m << 'x' << s.n;
  }
}

// Puts one NaN into B: it reaches the unknowns of its vector that depend on it, and no other.
template <class T>
void check_nan_stays_apart(const Options& o, int64_t m, int64_t n) {
  const bool left = upper(o.side) == 'L';
  const int64_t order = left ? m : n, others = left ? n : m, bad = order / 2, its_vector = others / 2;
  const auto a = random_triangle<T>(order, o);
  auto b = random_matrix<T>(m, n, 8, 2);
  // On the left the vectors are columns of B, on the right they are rows. This hides the
  // difference from the checks below.
  const auto at = [&](Dense<T>& x, int64_t unknown, int64_t vector) -> T& {
    return left ? x(unknown, vector) : x(vector, unknown);
  };
  at(b, bad, its_vector) = T(std::nan(""));
  // True when the NaN moves to higher indices. A lower op(A) on the left does that, since row i
  // uses unknowns up to i. On the right the same triangle sends it to lower ones, as column j of
  // X*A uses unknowns from j on. Transposing turns the direction round once more.
  const bool reaches_later = ((upper(o.uplo) == 'L') == (upper(o.trans) == 'N')) == left;
  const auto check = [&](const char* name, auto routine) {
    auto x = b;
    const T one = 1;
    routine(&o.side, &o.uplo, &o.trans, &o.diag, &m, &n, &one, a.ptr(), &a.ld, x.ptr(), &x.ld);
    for (int64_t v = 0; v < others; ++v)
      for (int64_t i = 0; i < order; ++i) {
        const bool depends = v == its_vector && (reaches_later ? i >= bad : i <= bad);
        // Works both ways: an unknown that depends on the NaN must not be finite, and one that
        // does not must be.
        ASSERT_EQ(std::isfinite(std::abs(at(x, i, v))), !depends)
            << name << ' ' << o.side << o.uplo << o.trans << o.diag << ' ' << m << 'x' << n << ": " << i << ", " << v;
      }
  };
  check("trmm", [](auto... x) { entry::trmm(x...); });
  check("trsm", [](auto... x) { entry::trsm(x...); });
}

TYPED_TEST(Triangular, NanReachesOnlyWhatDependsOnIt) {
  using T = TypeParam;
  for (const int threads : {1, 4}) {
    const Threads use(threads);
    for (const Options& o : all_options(is_complex<T>))
      for (const auto& [m, n] : {std::pair{2, 31}, {31, 2}, {11, 40}, {150, 70}}) check_nan_stays_apart<T>(o, m, n);
  }
}

// Each road at the sizes where it begins, in blocks small enough that it has several steps.
struct RoadCase {
  const char* road;
  int32_t cpu_class;
  char side;
  int64_t order, vectors, block;
  int threads = 4;
};
template <class T>
void check_road(const RoadCase& c, std::string_view triangles = "LU", std::string_view operations = "NC") {
  const Threads use(c.threads);
  const Switch cpu(&core::Switches::cpu_class, c.cpu_class);
  const Switch block(&core::Switches::block_size, c.block);
  for (const char uplo : triangles)
    for (const char trans : operations) {
      const Road road(c.road);
      const bool left = c.side == 'L';
      // Diag is tied to the side, which tries both kinds without doubling the cases.
      const Options o{c.side, uplo, trans, left ? 'U' : 'N'};
      ASSERT_LE(error_of_both<T>(o, left ? c.order : c.vectors, left ? c.vectors : c.order, T(2)),
                tolerance<T>(c.order))
          << c.side << uplo << trans;
      // The counter covers the multiply and the solve together, so a run in either of them is
      // enough.
      EXPECT_GT(road.runs(), 0) << c.side << uplo << trans;
    }
}

TYPED_TEST(Triangular, SolveByHalves) {
  constexpr int64_t halved = letter<TypeParam> == 's' ? 1536 : 768;
  check_road<TypeParam>({"triangular.solve_by_halves", 5, 'L', halved, 30, 0});
  check_road<TypeParam>({"triangular.solve_by_halves", 7, 'R', halved, 30, 0});
}

TYPED_TEST(Triangular, Sweep) {
  for (const char side : {'L', 'R'}) check_road<TypeParam>({"triangular.sweep", 6, side, 200, 90, 48});
}

// At these orders two shapes of op(A) are enough, and at the largest one complex precision.
TYPED_TEST(Triangular, MultiplyByHalves) {
  // The upper triangle with 'N' and with 'C' gives an upper and a lower op(A).
  check_road<TypeParam>({"triangular.multiply_by_halves", 5, 'R', 1700, 100, 0, 16}, "U");
}

template <class T>
class SharedTriangle : public ::testing::Test {};
using SharedElements = ::testing::Types<float, double, cfloat>;
TYPED_TEST_SUITE(SharedTriangle, SharedElements);
constexpr RoadCase shared_triangle{"triangular.shared_triangle", 7, 'L', 2501, 257, 0};

TYPED_TEST(SharedTriangle, AsStored) { check_road<TypeParam>(shared_triangle, "U", "N"); }
TYPED_TEST(SharedTriangle, KeepsNanApart) {
  const Threads use(4);
  const Road road(shared_triangle.road);
  check_nan_stays_apart<TypeParam>({'L', 'U', 'N', 'N'}, shared_triangle.order, shared_triangle.vectors);
  EXPECT_GT(road.runs(), 0);
}
TYPED_TEST(SharedTriangle, Transposed) { check_road<TypeParam>(shared_triangle, "U", "C"); }

// Wrong arguments change nothing; a factor of zero clears B without a look at A.
TEST(TriangularArguments, WrongOnesAndZeroes) {
  const Threads use(4);
  const auto b = random_matrix<double>(100, 100);
  const auto call = [&](char side, char uplo, int64_t m, int64_t lda, int64_t ldb, double alpha) {
    auto x = b;
    const std::vector<double> a(m < 0 ? 1 : 100 * 100, std::nan(""));
    const int64_t n = 100;
    // Both routines work on the same x in turn, so either one that changes B shows in the result.
    for (const auto routine : {ozr_blas_dtrsm, ozr_blas_dtrmm})
      routine(&side, &uplo, "N", "N", &m, &n, &alpha, a.data(), &lda, x.ptr(), &ldb);
    return x.data;
  };
  EXPECT_EQ(call('X', 'U', 100, 100, 100, 2), b.data);
  EXPECT_EQ(call('L', '?', 100, 100, 100, 2), b.data);
  EXPECT_EQ(call('L', 'U', 100, 99, 100, 2), b.data);
  // The factor is 0 here, yet B must stay: a wrong ldb is refused before anything is cleared.
  EXPECT_EQ(call('L', 'U', 100, 100, 99, 0), b.data);
  EXPECT_EQ(call('L', 'U', -1, 100, 100, 2), b.data);
  const std::vector<double> zeroes(100 * 100, 0.0);
  // Minus zero equals zero, so it must clear B as well; the NaN in A would show if it were
  // multiplied.
  EXPECT_EQ(call('L', 'U', 100, 100, 100, -0.0), zeroes);
  // With a factor of 0 the side, the uplo and the lda do not matter: B is cleared with values that
  // are refused for other factors.
  EXPECT_EQ(call('X', '?', 100, 1, 100, 0), zeroes);
}

// A region with fewer threads than asked, and any allocation that fails, leave the result as it is.
TEST(TriangularResources, FewerThreadsAndNoMemory) {
  const Threads use(8);
  const Options o{'L', 'L', 'N', 'N'};
  {
    const Switch granted(&core::Switches::team_limit, 3);
    EXPECT_LE(error_of_both<float>(o, 2501, 257, 2), tolerance<float>(2501));
  }
  const int64_t blocks = ozr_core_switches()->live_blocks;
  for (int64_t nth = 1; nth <= 10; nth += 3) {
    // Takes the first, fourth, seventh and tenth allocation in turn.
    const Switch fail(&core::Switches::fail_allocation, nth);
    EXPECT_LE(error_of_both<float>(o, 2501, 257, 2), tolerance<float>(2501)) << nth;
  }
  EXPECT_EQ(ozr_core_switches()->live_blocks, blocks);
}

}  // namespace
}  // namespace ozr::test
