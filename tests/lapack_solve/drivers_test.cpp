// Routines of the core library whose steps run on all threads give what the published ones do.
#include "core/lapack/kernels.h"
#include "support/matrices.h"
#include "support/run.h"
#include "support/widths.h"

namespace ozr::test {
namespace {

template <class T>
class Drivers : public ::testing::Test {};
TYPED_TEST_SUITE(Drivers, Elements);

TYPED_TEST(Drivers, GeneralizedReduction) {
  using T = TypeParam;
  const int64_t n = 301;
  int64_t info;
  for (const char* uplo : {"U", "l"})
    for (const int64_t type : {1, 2, 3}) {
      auto factor = random_definite<T>(n, 1);
      kernel::potrf(uplo, &n, factor.ptr(), &n, &info);
      // Both copies start out equal and are compared whole, so a write to the triangle that uplo
      // doesn't name would count as a difference too.
      auto a = random_symmetric<T>(n, 2), expected = a;
      kernel::sygst(&type, uplo, &n, expected.ptr(), &n, factor.ptr(), &n, &info);
      entry::sygst(&type, uplo, &n, a.ptr(), &n, factor.ptr(), &n, &info);
      EXPECT_EQ(info, 0);
      EXPECT_LE(difference(a, expected), tolerance<T>(100)) << uplo << type;
    }
  // Both leading dimensions are too small, the fifth argument and the seventh, and the fifth has
  // to win. The single element stands in for both matrices, so the arguments must be checked
  // before a matrix is read.
  const int64_t type = 2, narrow = 2, none = 0;
  T unused;
  entry::sygst(&type, "L", &n, &unused, &narrow, &unused, &none, &info);
  EXPECT_EQ(info, -5);  // the first wrong argument
}

TYPED_TEST(Drivers, Lq) {
  using T = TypeParam;
  for (const auto& [m, n] : {std::pair<int64_t, int64_t>{150, 211}, {211, 150}}) {
    auto a = random_matrix<T>(m, n, 1, 3), expected = a;
    // The kernel is told of all 64 * m elements, the entry point of just m. The factors must agree
    // within the tolerance all the same.
    std::vector<T> tau(std::min(m, n)), expected_tau = tau, work(64 * m);
    const int64_t lwork = work.size();
    int64_t info;
    kernel::gelqf(&m, &n, expected.ptr(), &a.ld, expected_tau.data(), work.data(), &lwork, &info);
    entry::gelqf(&m, &n, a.ptr(), &a.ld, tau.data(), work.data(), &m, &info);  // the least work memory
    EXPECT_EQ(info, 0);
    EXPECT_LE(difference(a, expected), tolerance<T>(100)) << m;
    EXPECT_LE(difference(tau, expected_tau), tolerance<T>(100)) << m;
  }
}

TYPED_TEST(Drivers, TriangularSystems) {
  using T = TypeParam;
  const int64_t n = 130, nrhs = 7;
  auto a = random_definite<T>(n, 1);
  int64_t info;
  for (const char* trans : {"N", "T", "C"}) {
    auto b = random_matrix<T>(n, nrhs, 2), expected = b;
    kernel::trtrs("U", trans, "N", &n, &nrhs, a.ptr(), &n, expected.ptr(), &n, &info);
    entry::trtrs("U", trans, "N", &n, &nrhs, a.ptr(), &n, b.ptr(), &n, &info);
    EXPECT_EQ(info, 0);
    EXPECT_LE(difference(b, expected), tolerance<T>(30)) << trans;
  }
  // The zero is at index 4, which makes 5 in the one-based report. The diagonal has to be searched
  // before solving begins, since the right-hand sides are compared for equality with their copy.
  a(4, 4) = 0;
  auto b = random_matrix<T>(n, nrhs, 2);
  const auto before = b.data;
  entry::trtrs("U", "N", "N", &n, &nrhs, a.ptr(), &n, b.ptr(), &n, &info);
  EXPECT_EQ(info, 5);
  EXPECT_EQ(b.data, before);
}

// Small systems have a road of their own, and the last order here hasn't.
TYPED_TEST(Drivers, SmallSystems) {
  using T = TypeParam;
  for_each_width([] {
    for (const int64_t n : {1, 2, 3, 4, 5, 8, 9, 16, 17, 31, 32, 33})
      for (const int64_t nrhs : {1, 4, 5}) {
        // The solution is chosen first and the right-hand sides are computed from it, so results
        // are compared with x and need no second solver.
        const auto x = random_matrix<T>(n, nrhs, n);
        std::vector<int64_t> pivots(n);
        int64_t info = 1;
        // Copies the matrix into storage with a larger leading dimension. The rows added below
        // stay zero and are inspected after posv.
        const auto padded = [](const Dense<T>& a) {
          Dense<T> b(a.rows, a.columns, 3);
          for (int64_t j = 0; j < a.columns; ++j) std::copy_n(&a(0, j), a.rows, &b(0, j));
          return b;
        };
        auto a = random_matrix<T>(n, n, n + 1);
        // Large entries on the other diagonal make row exchanges likely. In a 2 x 2 matrix they
        // are a(0, 1) and a(1, 0).
        for (int64_t i = 0; i < n; ++i) a(i, n - 1 - i) += T(3);
        auto factor = padded(a), b = padded(multiply(a, x));
        entry::gesv(&n, &nrhs, factor.ptr(), &factor.ld, pivots.data(), b.ptr(), &b.ld, &info);
        EXPECT_EQ(info, 0);
        EXPECT_LE(difference(b, x), tolerance<T>(200)) << n;

        a = random_definite<T>(n, n);
        for (const char uplo : {'U', 'l'}) {
          factor = padded(a), b = padded(multiply(a, x));
          // True for the triangle that uplo doesn't name. It is filled with 7, which would spoil
          // the solution if it were read and would be missed below if it were overwritten.
          const auto kept = [&](int64_t i, int64_t j) { return uplo == 'U' ? i > j : i < j; };
          for (int64_t j = 0; j < n; ++j)
            for (int64_t i = 0; i < n; ++i)
              if (kept(i, j)) factor(i, j) = 7;
          entry::posv(&uplo, &n, &nrhs, factor.ptr(), &factor.ld, b.ptr(), &b.ld, &info);
          EXPECT_EQ(info, 0);
          EXPECT_LE(difference(b, x), tolerance<T>(30)) << n << uplo;
          // The factor itself may hold anything here. The other triangle must still be 7 and the
          // rows from n up to the leading dimension must still be 0.
          for (int64_t j = 0; j < n; ++j)
            for (int64_t i = 0; i < factor.ld; ++i)
              EXPECT_TRUE((i < n && !kept(i, j)) || factor(i, j) == T(i < n ? 7 : 0));

          // Packs the input and the factor from posv in the same order, column by column, so that
          // pptrf can be compared with it. For the upper triangle of order 3 the order is 00, 01,
          // 11, 02, 12, 22.
          std::vector<T> packed, expected;
          for (int64_t j = 0; j < n; ++j)
            for (int64_t i = uplo == 'U' ? 0 : j; i < (uplo == 'U' ? j + 1 : n); ++i)
              packed.push_back(a(i, j)), expected.push_back(factor(i, j));
          entry::pptrf(&uplo, &n, packed.data(), &info);
          EXPECT_EQ(info, 0);
          EXPECT_LE(difference(packed, expected), tolerance<T>(8)) << n << uplo;
        }

        // A singular matrix, and one that isn't definite, leave the right-hand sides as they are.
        for (int64_t i = 0; i < n; ++i) a(i, n - 1) = a(n - 1, i) = 0;
        b = random_matrix<T>(n, nrhs, 5);
        // With its last row and column zero, the matrix keeps an exact zero as last pivot, so both
        // solvers report n. gesv works on a copy because posv needs the same matrix afterwards and
        // overwrites it.
        const auto before = b.data;
        factor = a;
        entry::gesv(&n, &nrhs, factor.ptr(), &n, pivots.data(), b.ptr(), &n, &info);
        EXPECT_EQ(info, n);
        entry::posv("L", &n, &nrhs, a.ptr(), &n, b.ptr(), &n, &info);
        EXPECT_EQ(info, n);
        EXPECT_EQ(b.data, before);
      }
  });
}

TYPED_TEST(Drivers, InversesOfSmallTriangles) {
  using T = TypeParam;
  for (const int64_t n : {7, 8, 33, 80, 81})
    for (const char uplo : {'U', 'l'})
      for (const char diag : {'U', 'N'}) {
        auto a = random_definite<T>(n, n), inverse = a;
        // Smaller entries beside the diagonal keep the inverse from growing when the diagonal is
        // taken as ones. The copy to be inverted is made after this step, since both must start
        // out equal.
        for (T& x : a.data) x /= real_t<T>(n);
        inverse = a;
        int64_t info = 1;
        entry::trtri(&uplo, &diag, &n, inverse.ptr(), &n, &info);
        EXPECT_EQ(info, 0);
        Dense<T> unit(n, n);
        for (int64_t j = 0; j < n; ++j)
          for (int64_t i = 0; i < n; ++i) {
            const bool kept = uplo == 'U' ? i > j : i < j;
            // Places the routine has no business with must be unchanged: the other triangle, and
            // the diagonal if it is implied. This has to be tested before the next lines set those
            // places to 0 and 1 in both matrices for the product.
            EXPECT_TRUE(!(kept || (i == j && diag == 'U')) || inverse(i, j) == a(i, j));
            if (kept) a(i, j) = inverse(i, j) = 0;
            if (i == j && diag == 'U') a(i, j) = inverse(i, j) = 1;
            if (i == j) unit(i, j) = 1;
          }
        EXPECT_LE(difference(multiply(a, inverse), unit), tolerance<T>(n)) << uplo << diag << n;
        a(2, 2) = 0;
        entry::trtri(&uplo, "N", &n, a.ptr(), &n, &info);
        EXPECT_EQ(info, 3);
        // A NaN isn't zero, so it isn't a singular pivot, but it has to spread through the stored
        // part of the third column: rows 0 to 2 for the upper triangle, rows 2 to n - 1 for the
        // lower one.
        a(2, 2) = std::numeric_limits<real_t<T>>::quiet_NaN();
        entry::trtri(&uplo, "N", &n, a.ptr(), &n, &info);
        for (int64_t i = uplo == 'U' ? 0 : 2; i < (uplo == 'U' ? 3 : n); ++i)
          EXPECT_TRUE(std::isnan(std::real(a(i, 2))));
      }
}

// The reciprocal of a subnormal pivot is infinite, the solution isn't.
TYPED_TEST(Drivers, SubnormalPivots) {
  using T = TypeParam;
  // In single precision the pivot is 2^-130, whose reciprocal 2^130 is beyond the largest number.
  // Both values are powers of two, so dividing by 4 is exact.
  const T pivot = T(1) * (std::numeric_limits<real_t<T>>::min() / 16), beside = pivot / T(4);
  // Carries one system through a solver. The sizes are taken from a and b, which therefore come
  // first, and the vectors from n. Each case builds a new one with copies of a and b, since the
  // solvers overwrite them.
  struct Call {
    Dense<T> a, b;  // triangular or symmetric, with one diagonal on each side at most
    const char* trans;
    int64_t n = a.rows, nrhs = b.columns, one = 1, info = 1;
    std::vector<int64_t> pivots = std::vector<int64_t>(n);
    std::vector<T> packed{}, work = std::vector<T>(64 * n), lower{}, upper{}, second = std::vector<T>(n);

    void pack() {
      for (int64_t j = 0; j < n; ++j) packed.insert(packed.end(), &a(0, j), &a(0, j) + j + 1);
    }
    // Stores up to one diagonal on each side, with the main one in row `diagonal`. band(2, 1) has
    // no row for the lower diagonal and drops it; band(4, 2) keeps all three and leaves row 0 free
    // for the fill of gbtrf.
    Dense<T> band(int64_t rows, int64_t diagonal) const {
      Dense<T> ab(rows, n);
      for (int64_t j = 0; j < n; ++j)
        for (int64_t i = std::max<int64_t>(0, j - 1); i < std::min(n, j + 2); ++i)
          if (diagonal + i - j < rows) ab(diagonal + i - j, j) = a(i, j);
      return ab;
    }
  };
  const struct {
    const char* name;
    // Whether the lower diagonal is filled in to match the upper one. Without it the matrix is
    // upper triangular, as the triangular solvers expect.
    bool symmetric;
    void (*solve)(Call&);
  } routines[] = {
      {"gesv", false,
       [](Call& c) { entry::gesv(&c.n, &c.nrhs, c.a.ptr(), &c.n, c.pivots.data(), c.b.ptr(), &c.n, &c.info); }},
      {"getf2", true,
       [](Call& c) {
         entry::getf2(&c.n, &c.n, c.a.ptr(), &c.n, c.pivots.data(), &c.info);
         entry::getrs("N", &c.n, &c.nrhs, c.a.ptr(), &c.n, c.pivots.data(), c.b.ptr(), &c.n, &c.info);
       }},
      {"trtrs", false,
       [](Call& c) { entry::trtrs("U", c.trans, "N", &c.n, &c.nrhs, c.a.ptr(), &c.n, c.b.ptr(), &c.n, &c.info); }},
      {"tptrs", false,
       [](Call& c) {
         c.pack();
         entry::tptrs("U", c.trans, "N", &c.n, &c.nrhs, c.packed.data(), c.b.ptr(), &c.n, &c.info);
       }},
      {"tbtrs", false,
       [](Call& c) {
         const auto ab = c.band(2, 1);
         entry::tbtrs("U", c.trans, "N", &c.n, &c.one, &c.nrhs, ab.ptr(), &ab.ld, c.b.ptr(), &c.n, &c.info);
       }},
      {"gbtrs", true,
       [](Call& c) {
         auto ab = c.band(4, 2);
         entry::gbtrf(&c.n, &c.n, &c.one, &c.one, ab.ptr(), &ab.ld, c.pivots.data(), &c.info);
         entry::gbtrs(c.trans, &c.n, &c.one, &c.one, &c.nrhs, ab.ptr(), &ab.ld, c.pivots.data(), c.b.ptr(), &c.n,
                      &c.info);
       }},
      {"dttrsb", true,
       [](Call& c) {
         std::vector<T> below(c.n), on(c.n), above(c.n);
         for (int64_t i = 0; i < c.n; ++i) {
           on[i] = c.a(i, i);
           if (i + 1 < c.n) below[i] = above[i] = c.a(i, i + 1);
         }
         entry::dttrfb(&c.n, below.data(), on.data(), above.data(), &c.info);
         entry::dttrsb(c.trans, &c.n, &c.nrhs, below.data(), on.data(), above.data(), c.b.ptr(), &c.n, &c.info);
       }},
      {"sytrs", true,
       [](Call& c) {
         const int64_t length = c.work.size();
         entry::sytrf("U", &c.n, c.a.ptr(), &c.n, c.pivots.data(), c.work.data(), &length, &c.info);
         entry::sytrs("U", &c.n, &c.nrhs, c.a.ptr(), &c.n, c.pivots.data(), c.b.ptr(), &c.n, &c.info);
       }},
      {"sptrs", true,
       [](Call& c) {
         c.pack();
         entry::sptrf("U", &c.n, c.packed.data(), c.pivots.data(), &c.info);
         entry::sptrs("U", &c.n, &c.nrhs, c.packed.data(), c.pivots.data(), c.b.ptr(), &c.n, &c.info);
       }},
  };
  for (const auto& routine : routines)
    for (const int64_t n : {1, 5, 70})
      for (const int64_t nrhs : {1, 3, 40})
        for (const bool pairs : {false, true})  // pivots of two rows and columns
          for (const char* trans : {"N", "T", "C"}) {
            // Pairs have a zero diagonal, so they need a symmetric matrix, an even order and a
            // routine that can exchange rows. That leaves order 70 and excludes dttrsb, which gets
            // no pivot array.
            if (pairs && (!routine.symmetric || n % 2 || *routine.name == 'd')) continue;
            Dense<T> a(n, n), b(n, nrhs), ones(n, nrhs);
            for (int64_t i = 0; i < n; ++i) {
              if (!pairs) a(i, i) = pivot;
              // With pairs, the odd columns alone get an entry, which gives blocks of 0, pivot,
              // pivot, 0 along the diagonal.
              if (i > 0 && (!pairs || i % 2)) a(i - 1, i) = pairs ? pivot : beside;
              if (i > 0 && routine.symmetric) a(i, i - 1) = a(i - 1, i);
            }
            // gesv takes no trans argument and solves with the matrix as it stands. For the others
            // the sums run over columns when trans asks for it, so that the solution is all ones:
            // 1.25 * pivot where one neighbour takes part, pivot where none does.
            const bool plain = *trans == 'N' || std::string(routine.name) == "gesv";
            for (int64_t j = 0; j < nrhs; ++j)
              for (int64_t i = 0; i < n; ++i) {
                ones(i, j) = 1;
                for (int64_t k = 0; k < n; ++k) b(i, j) += plain ? a(i, k) : a(k, i);
              }
            Call call{a, b, trans};
            routine.solve(call);
            EXPECT_EQ(call.info, 0);
            EXPECT_LE(difference(call.b, ones), tolerance<T>(n) * 64) << routine.name << trans << n << " for " << nrhs;
          }

  const real_t<T> huge = std::numeric_limits<real_t<T>>::max() / 4;
  for (const auto& routine : routines)
    for (const real_t<T> second : {real_t<T>(1), huge}) {
      Dense<T> a(2, 2), b(2, 1);
      // The solution is 1 and huge / second. Multiplying the right-hand side by 16 to lift the
      // pivot out of the subnormal range would overflow its second entry, which is a quarter of
      // the largest number.
      a(0, 0) = b(0, 0) = pivot, a(1, 1) = second, b(1, 0) = huge;
      Call call{a, b, "N"};
      routine.solve(call);
      EXPECT_EQ(call.b(0, 0), T(1)) << routine.name;
      EXPECT_LE(std::abs(call.b(1, 0) / (huge / second) - T(1)), tolerance<T>(1)) << routine.name;
    }
}

}  // namespace
}  // namespace ozr::test
