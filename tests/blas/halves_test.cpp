// The serial triangular solve and multiply, of one block and of several, and rank-k updates against plain products.
#include "core/blas/kernels.h"
#include "support/matrices.h"
#include "support/run.h"
#include "support/widths.h"

namespace ozr::test {
namespace {

// Checks triangular solves and multiplications by undoing them with plain products, and rank-k
// updates by working out their triangle element by element. The inputs are random but scaled so
// that the solves stay well behaved. The comparisons allow a tolerance that grows with the order
// or the rank. Empty systems have to leave memory exactly as it was.
template <class T>
struct Halves : ::testing::Test {};
TYPED_TEST_SUITE(Halves, Elements);

// Writes out the full matrix that the kernels only imply, so that a plain product can use it. The
// argument is a copy, and the caller's matrix keeps its other half.
template <class T>
Dense<T> triangle(Dense<T> a, char uplo, char diag) {
  for (int64_t j = 0; j < a.columns; ++j)
    for (int64_t i = 0; i < a.rows; ++i) {
      if (uplo == 'U' ? i > j : i < j) a(i, j) = 0;
      if (i == j && diag == 'U') a(i, j) = 1;
    }
  return a;
}

TYPED_TEST(Halves, SolvesAndMultipliesWithEveryFormOfTriangle) {
  for_each_width([&] {
    using T = TypeParam;
    const T alpha = 2;
    for (const char side : {'L', 'R'})
      for (const char uplo : {'U', 'L'})
        for (const char trans : {'N', 'T', 'C'})
          for (const char diag : {'N', 'U'}) {
            SCOPED_TRACE(testing::Message() << side << uplo << trans << diag);
            // This gives 150 by 140 or 23 by 13 systems, turned round for the right side.
            const int64_t order = diag == 'N' ? 150 : 23, others = order - 10;
            const int64_t m = side == 'L' ? order : others, n = side == 'L' ? others : order;
            auto a = random_matrix<T>(order, order, 3, 1);
            // Small elements beside a diagonal of 2 keep the solution from growing. With a unit
            // diagonal the stored 2 must be ignored, and reading it would show in the result.
            for (T& x : a.data) x /= real_t<T>(order);
            for (int64_t i = 0; i < order; ++i) a(i, i) = 2;
            // For the upper triangle this brings the leading dimension to exactly 256: 150 rows
            // get a gap of 106.
            const int64_t gap = uplo == 'U' ? 256 - m : 2;  // multiples of 1 KB crowd the cache
            const auto b = random_matrix<T>(m, n, 4, gap);
            auto x = b;
            kernel::trsm(&side, &uplo, &trans, &diag, &m, &n, &alpha, a.ptr(), &a.ld, x.ptr(), &x.ld);
            const auto op = test::apply(trans, triangle(a, uplo, diag));
            auto back = side == 'L' ? multiply(op, x) : multiply(x, op);
            // The solve gives op(A) X = alpha B, so the product is divided by alpha to get B back.
            for (T& value : back.data) value /= alpha;
            EXPECT_LT(difference(back, b), tolerance<T>(order));
            kernel::trmm(&side, &uplo, &trans, &diag, &m, &n, &alpha, a.ptr(), &a.ld, x.ptr(), &x.ld);
            // The solve brought in one alpha and the multiplication a second, hence the division
            // by 4.
            for (T& value : x.data) value /= alpha * alpha;
            EXPECT_LT(difference(x, b), tolerance<T>(order));
          }
  });
}

TYPED_TEST(Halves, LeavesWhatLiesBesideEmptySystems) {
  using T = TypeParam;
  const T alpha = 2;
  const auto a = random_matrix<T>(3, 3, 3), before = random_matrix<T>(40, 8, 4);
  for (const char* side : {"L", "R"})
    for (const auto& [m, n] : {std::pair<int64_t, int64_t>{0, 8}, {8, 0}, {0, 0}}) {
      // The kernels get a pointer 20 elements into a 40 by 8 matrix, and the whole of it is
      // compared, so a write before or after that point shows too.
      auto b = before;
      const auto run = [&, m = m, n = n](auto kernel) {
        kernel(side, "L", "N", "N", &m, &n, &alpha, a.ptr(), &a.ld, b.ptr() + 20, &b.ld);
        EXPECT_EQ(b.data, before.data) << side << m << n;
      };
      // The generic lambda lets one helper take a kernel that is overloaded by element type.
      run([](auto... x) { kernel::trsm(x...); });
      run([](auto... x) { kernel::trmm(x...); });
    }
}

// Computes C = 3 C - 2 A A^H, or with A^H A for a transposed form. Both factors are real, as herk
// demands for complex matrices.
template <class T>
void update(const char* uplo, const char* trans, const Dense<T>& a, int64_t k, Dense<T>& c) {
  const real_t<T> alpha = -2, beta = 3;
  if constexpr (is_complex<T>) kernel::herk(uplo, trans, &c.columns, &k, &alpha, a.ptr(), &a.ld, &beta, c.ptr(), &c.ld);
  else kernel::syrk(uplo, trans, &c.columns, &k, &alpha, a.ptr(), &a.ld, &beta, c.ptr(), &c.ld);
}

TYPED_TEST(Halves, UpdatesOneTriangleOnly) {
  using T = TypeParam;
  for (const char uplo : {'U', 'L'})
    for (const auto& [trans, n, k] :
         {std::tuple{'N', int64_t{150}, int64_t{130}}, {'C', 150, 130}, {'N', 1, 600}, {'C', 1, 600}}) {
      SCOPED_TRACE(testing::Message() << uplo << trans << n);
      // A is n by k or k by n, so that the product is n by n either way.
      const auto a = trans == 'N' ? random_matrix<T>(n, k, 5, 1) : random_matrix<T>(k, n, 5, 1);
      const auto before = random_symmetric<T>(n, 6);
      auto c = before, expected = before;
      update(&uplo, &trans, a, k, c);
      const auto product = trans == 'N' ? multiply(a, test::apply('C', a)) : multiply(test::apply('C', a), a);
      // Only the named triangle is worked out: for column 2 that is rows 0 to 2 of the upper one,
      // or rows 2 to n - 1 of the lower. The rest keeps its old values, so a stray write to the
      // other triangle fails the comparison.
      for (int64_t j = 0; j < n; ++j)
        for (int64_t i = uplo == 'U' ? 0 : j; i < (uplo == 'U' ? j + 1 : n); ++i)
          expected(i, j) = T(3) * before(i, j) - T(2) * product(i, j);
      EXPECT_LT(difference(c, expected), tolerance<T>(k));
    }
}

}  // namespace
}  // namespace ozr::test
