// The multiply without packing, against its definition.
#include "core/blas/small_multiply.h"

#include "support/last_page.h"
#include "support/matrices.h"
#include "support/run.h"
#include "support/widths.h"

namespace ozr::test {
namespace {

// Compares products of small or narrow matrices with sums formed directly from the definition, at
// the widths that `for_each_width` goes through. `error_of` calls the kernel itself and serves the
// sweep over shapes, depths and operations. The other two tests go through `entry::gemm` and place
// operands at the end of their memory with `LastPage`, so that an access past the last element
// doesn't go unnoticed.
template <class T>
class SmallMultiply : public ::testing::Test {};
TYPED_TEST_SUITE(SmallMultiply, Elements);

// The padding of C is compared too.
template <class T>
double error_of(char ta, char tb, int64_t m, int64_t n, int64_t k, T alpha, T beta, int64_t gap = 2) {
  // Only a capital N counts as untransposed here; the lower-case letters in the tests are all
  // transposed operations.
  const auto a = ta == 'N' ? random_matrix<T>(m, k, 1, 3) : random_matrix<T>(k, m, 1, 3);
  const auto b = tb == 'N' ? random_matrix<T>(k, n, 2, 1) : random_matrix<T>(n, k, 2, 1);
  const auto product = multiply(test::apply(ta, a), test::apply(tb, b));
  auto c = random_matrix<T>(m, n, 3, gap), expected = c;
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = 0; i < m; ++i) {
      expected(i, j) = alpha * product(i, j) + beta * c(i, j);
      // Comes after `expected` has used the old value. NaN times zero is NaN, so a kernel that
      // scales C instead of overwriting it would spoil its result.
      if (beta == T(0)) c(i, j) = std::nan("");
    }
  kernel::gemm_jit(&ta, &tb, &m, &n, &k, &alpha, a.ptr(), &a.ld, b.ptr(), &b.ld, &beta, c.ptr(), &c.ld);
  return difference(c.data, expected.data);
}

TYPED_TEST(SmallMultiply, EveryRestOfRowsAndColumns) {
  using T = TypeParam;
  const auto factors = random_vector<T>(2, 9);
  for_each_width([&] {
    for (const char* op : {"NN", "NC", "Tt", "cN"}) {
      // n runs through 1 to 13 again and again while m grows: m = 12 gives 13 columns, m = 13
      // gives 1.
      for (int64_t m = 1; m <= 85; ++m)
        for (const T beta : {T(0), T(1), factors[1]})
          ASSERT_LE(error_of<T>(op[0], op[1], m, 1 + m % 13, 5, factors[0], beta), tolerance<T>(5)) << op << m << beta;
      // Few rows or columns, with and without gaps between the columns of C.
      for (int64_t few = 1; few <= 17; ++few)
        for (const auto& [m, n] : {std::pair{few, 64 + few}, {64 + few, few}})
          for (const int64_t gap : {0, 2})
            ASSERT_LE(error_of<T>(op[0], op[1], m, n, 3, factors[0], T(gap), gap), tolerance<T>(5)) << op << m << n;
      // A deep transposed A is copied in several bands or read as it lies, and deeper products go in slices. Few
      // columns take several bands of C^T, few rows turn the whole product.
      for (const int64_t k : {int64_t(131), core::deepest_small_multiply, 2 * core::deepest_small_multiply + 9})
        for (const auto& [m, n] : {std::pair{37, 3}, {19, 21}, {3, 37}, {300, 3}, {5, 530}, {8, 70}, {70, 8}})
          EXPECT_LE(error_of<T>(op[0], op[1], m, n, k, 1, factors[1]), tolerance<T>(30)) << op << m << k;
    }
  });
}

// Both operands end with their memory, with and without gaps between the rows.
TYPED_TEST(SmallMultiply, LongSumsOfShortRows) {
  using T = TypeParam;
  const auto factors = random_vector<T>(2, 9);
  LastPage for_a, for_b;
  const int64_t sizes[] = {2, 3, 4, 5, 7, 9, 16}, k = 1103;
  for_each_width([&] {
    for (const int64_t m : sizes)
      for (const int64_t n : sizes)
        for (const int64_t gap : {0, 1}) {
          const int64_t lda = m + gap, ldb = n + gap;
          // The length leaves out the gap after the last of the k columns, so that the final
          // element used is also the last one held.
          const T* const a = for_a.hold(random_vector<T>((k - 1) * lda + m, 1));
          const T* const b = for_b.hold(random_vector<T>((k - 1) * ldb + n, 2));
          const T beta = gap ? factors[1] : T(0);
          std::vector<T> c = random_vector<T>(m * n, 3), expected = c;
          // i runs down the columns of C: with m = 3, i = 7 is row 1, column 2.
          for (int64_t i = 0; i < m * n; ++i) {
            T sum = 0;
            for (int64_t l = 0; l < k; ++l) sum += a[i % m + l * lda] * conjugate(b[i / m + l * ldb]);
            expected[i] = factors[0] * sum + beta * c[i];
            if (beta == T(0)) c[i] = std::nan("");
          }
          entry::gemm("N", "C", &m, &n, &k, &factors[0], a, &lda, b, &ldb, &beta, c.data(), &m);
          ASSERT_LE(difference(c, expected), tolerance<T>(k)) << m << " x " << n << ", gap " << gap;
        }
  });
}

TYPED_TEST(SmallMultiply, StaysInsideItsOperands) {
  using T = TypeParam;
  const T one = 1;
  const int64_t k = 3;
  LastPage for_a, for_b, for_c;
  for_each_width([&] {
    for (int64_t m = 1; m <= 70; ++m) {
      // Up to 8 rows meet many columns, more rows meet few, so both narrow shapes occur without
      // large products.
      const int64_t n = m <= 8 ? 69 : 5;
      const T *a = for_a.hold(std::vector<T>(m * k, 2)), *b = for_b.hold(std::vector<T>(k * n, 3));
      T* const c = for_c.hold(std::vector<T>(m * n, 1));
      entry::gemm("N", "N", &m, &n, &k, &one, a, &m, b, &k, &one, c, &m);
      // Each element is 1 + 3 * (2 * 3) = 19. Such small integers are exact in floating point, so
      // equality can be asked for.
      EXPECT_EQ(std::count(c, c + m * n, T(19)), m * n) << m;
    }
  });
}

}  // namespace
}  // namespace ozr::test
