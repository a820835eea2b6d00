// Factors that several callers may be using at once: here they lie in memory that can't be written.
#include <gtest/gtest.h>

#include "ozr/lapack.h"
#include "support/last_page.h"
#include "support/matrices.h"
#include "support/run.h"
#include "support/widths.h"

namespace ozr::test {
namespace {

// Runs routines that apply or use a stored factor while that factor lies in locked memory, so that
// even a brief write into it, later undone, would stop the test. The factor is prepared in
// ordinary memory, moved into a LastPage and locked, and then the routine under test gets the
// read-only pointer. Results are compared with plain matrix products, for which Q is formed
// beforehand from a copy of the same reflectors, or the triangular factor is multiplied out. One
// test of a very long reflector is about rounding instead and locks nothing.
template <class T>
struct SharedFactors : ::testing::Test {};
TYPED_TEST_SUITE(SharedFactors, Elements);

// The transposing letter that fits the element type: real routines take 'T' where complex ones
// take 'C'.
template <class T>
constexpr char adjoint = is_complex<T> ? 'C' : 'T';

// Against the product with Q itself.
TYPED_TEST(SharedFactors, ReflectorsInColumnsAndRows) {
  using T = TypeParam;
  using Form = void(ozr_in, ozr_in, ozr_in, T*, ozr_in, const T*, T*, int64_t*);
  using Apply =
      void(ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, const T*, ozr_in, const T*, T*, ozr_in, T*, int64_t*);
  using ApplyBlocks = void(ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, const T*, ozr_in, const T*, T*, ozr_in, T*,
                           ozr_in, int64_t*);
  // One way to store reflectors, with the routine that forms Q, the unblocked one that applies it
  // and the blocked one. Forms flagged backward keep their k reflectors in the last columns or
  // rows of Q, and rowwise ones store them as rows.
  struct Kind {
    const char* name;
    bool backward, rowwise;
    Form* form;
    Apply* apply;
    ApplyBlocks* apply_blocks;
  };
  const Kind kinds[] = {{"QR", false, false, entry::org2r, entry::orm2r, entry::ormqr},
                        {"QL", true, false, entry::org2l, entry::orm2l, entry::ormql},
                        {"LQ", false, true, entry::orgl2, entry::orml2, entry::ormlq},
                        {"RQ", true, true, entry::orgr2, entry::ormr2, entry::ormrq}};
  // Q is order by order and made of k reflectors, and C has others as its second dimension. The
  // leading dimension ld is that of C, so 512 with 40 rows leaves 472 unused elements between
  // columns.
  struct Case {
    int64_t order, k, others, ld;
  };
  constexpr int64_t very_long = 2100 / sizeof(T);
  for_each_width([&] {
    for (const Kind& kind : kinds)
      for (const auto& [order, k, others, ld] :
           {Case{9, 7, 1, 9}, Case{9, 9, 7, 9}, Case{40, 5, 19, 512}, Case{very_long, 3, 2, very_long}}) {
        SCOPED_TRACE(testing::Message() << kind.name << " of order " << order << ", " << others << " others");
        auto a = kind.rowwise ? random_matrix<T>(k, order) : random_matrix<T>(order, k);
        // Tau is random and not derived from these vectors, so Q is in general not unitary. The
        // comparison must therefore be with products of Q, not with an identity that unitary
        // matrices satisfy.
        for (T& x : a.data) x *= real_t<T>(0.1);
        const auto tau = random_vector<T>(k, 2);

        Dense<T> q(order, order);
        // For order 9 and k 7, QL and RQ want the reflectors in the last 7 columns or rows, so the
        // copy starts at index 2.
        const int64_t skipped = kind.backward ? order - k : 0;
        entry::lacpy("A", &a.rows, &a.columns, a.ptr(), &a.ld, kind.rowwise ? &q(skipped, 0) : &q(0, skipped), &q.ld);
        std::vector<T> work(64 * order);
        const int64_t lwork = work.size();
        int64_t info;
        kind.form(&order, &order, &k, q.ptr(), &q.ld, tau.data(), work.data(), &info);

        LastPage for_a, for_tau;
        const T *const shared = for_a.hold(a.data), *const shared_tau = for_tau.hold(tau);
        // Locking has to follow both hold calls, which put the data there, and the forming of Q,
        // which works in place on its own copy.
        for_a.lock(), for_tau.lock();
        for (const char side : {'L', 'R'})
          for (const char op : {'N', adjoint<T>}) {
            const int64_t rows = side == 'L' ? order : others, columns = side == 'L' ? others : order;
            const auto c = random_matrix<T>(rows, columns, 3, ld - rows);
            // Q has to stand on the side that is asked for, since the two products differ even
            // where the shapes would allow both.
            const auto expected = side == 'L' ? multiply(test::apply(op, q), c) : multiply(c, test::apply(op, q));
            auto one_by_one = c, in_blocks = c;
            kind.apply(&side, &op, &rows, &columns, &k, shared, &a.ld, shared_tau, one_by_one.ptr(), &c.ld, work.data(),
                       &info);
            EXPECT_EQ(info, 0);
            EXPECT_LT(difference(one_by_one, expected), tolerance<T>(order)) << side << op;
            kind.apply_blocks(&side, &op, &rows, &columns, &k, shared, &a.ld, shared_tau, in_blocks.ptr(), &c.ld,
                              work.data(), &lwork, &info);
            EXPECT_LT(difference(in_blocks, expected), tolerance<T>(order)) << side << op;
          }
      }
  });
  // Three rows allow at most three reflectors from the left, so k = 4 must be refused as argument
  // 5.
  const int64_t n = 3, k = 4;
  T unused[9] = {};
  int64_t info;
  entry::orm2r("L", "N", &n, &n, &k, unused, &n, unused, unused, &n, unused, &info);
  EXPECT_EQ(info, -5);
}

// The reflector of a column of ones turns a constant one around. Rounding must not drive its long sum away.
TEST(LongReflector, KeepsItsAccuracy) {
  const int64_t n = 1 << 20, one = 1;
  const std::vector<float> ones(n, 1);
  // The vector has squared length n, so tau = 2/n makes a true reflection: 0.1 - (2/n) * (n * 0.1)
  // = -0.1. The sum is about 104858, where floats lie 1/128 apart, so adding 0.1 at a time would
  // round at each step. The tolerance of 1e-5 lets the sum be off by about 5.
  const float tau = 2.0f / n;
  for_each_width([&] {
    std::vector<float> c(n, 0.1f), work(1);
    int64_t info;
    entry::orm2r("L", "T", &n, &one, &one, ones.data(), &n, &tau, c.data(), &n, work.data(), &info);
    EXPECT_NEAR(c[0], -0.1f, 1e-5);
  });
}

TYPED_TEST(SharedFactors, ReflectorsInAPackedTriangle) {
  using T = TypeParam;
  const int64_t n = 13, others = 3;
  for (const char uplo : {'U', 'L'}) {
    auto packed = random_vector<T>(n * (n + 1) / 2);
    std::vector<real_t<T>> d(n), e(n);
    std::vector<T> tau(n), work(n);
    Dense<T> q(n, n);
    int64_t info;
    entry::sptrd(&uplo, &n, packed.data(), d.data(), e.data(), tau.data(), &info);
    // Q must be formed while tau and the packed reflectors from sptrd belong together. Only the
    // packed array is locked below.
    entry::opgtr(&uplo, &n, packed.data(), tau.data(), q.ptr(), &n, work.data(), &info);
    LastPage page;
    const T* const shared = page.hold(packed);
    page.lock();
    for (const char side : {'L', 'R'})
      for (const char op : {'N', adjoint<T>}) {
        auto c = side == 'L' ? random_matrix<T>(n, others) : random_matrix<T>(others, n);
        const auto expected = side == 'L' ? multiply(test::apply(op, q), c) : multiply(c, test::apply(op, q));
        entry::opmtr(&side, &uplo, &op, &c.rows, &c.columns, shared, tau.data(), c.ptr(), &c.ld, work.data(), &info);
        EXPECT_EQ(info, 0);
        EXPECT_LT(difference(c, expected), tolerance<T>(n)) << uplo << side << op;
      }
  }
}

TYPED_TEST(SharedFactors, GeneralizedReduction) {
  using T = TypeParam;
  for (const char uplo : {'U', 'L'})
    for (const int64_t n : {7, 150})
      for (const int64_t type : {1, 2}) {
        const auto a = random_symmetric<T>(n, 1);
        auto factor = random_matrix<T>(n, n, 2), reduced = a;
        // The large diagonal keeps the triangular factor far from singular. Zeros in the other
        // triangle let the plain products below use it as a full matrix.
        for (int64_t j = 0; j < n; ++j)
          for (int64_t i = 0; i < n; ++i)
            if (i == j) factor(i, i) = real_t<T>(n);
            else if ((i < j) != (uplo == 'U')) factor(i, j) = 0;
        LastPage page;
        const T* const shared = page.hold(factor.data);
        page.lock();
        int64_t info;
        entry::sygst(&type, &uplo, &n, reduced.ptr(), &n, shared, &n, &info);
        EXPECT_EQ(info, 0);
        // The reduction delivers one triangle, so the other is mirrored from it before full
        // products are taken.
        for (int64_t j = 0; j < n; ++j)
          for (int64_t i = 0; i < j; ++i)
            if (uplo == 'U') reduced(j, i) = conjugate(reduced(i, j));
            else reduced(i, j) = conjugate(reduced(j, i));
        const bool inner = (type == 1) == (uplo == 'U');  // F^H*X*F, else F*X*F^H
        const auto product = [&](const Dense<T>& x) {
          return multiply(multiply(test::apply(inner ? 'C' : 'N', factor), x), test::apply(inner ? 'N' : 'C', factor));
        };
        // Type 1 applied inverses of F, so multiplying the result by F again must give A back.
        // Type 2 multiplies by F itself and is compared directly. Neither check needs an inverse.
        const double worst = type == 1 ? difference(product(reduced), a) : difference(reduced, product(a));
        EXPECT_LT(worst, tolerance<T>(n)) << uplo << n << type;
      }
}

}  // namespace
}  // namespace ozr::test
