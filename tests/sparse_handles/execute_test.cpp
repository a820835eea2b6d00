// Products, solves and sweeps without analysis, against dense matrices.
#include "support/handles.h"
#include "support/last_page.h"
#include "support/run.h"

namespace ozr::test {
namespace {

template <class B>
class Execute : public ::testing::Test {
  AllThreads all_;
};
TYPED_TEST_SUITE(Execute, SparseBuilds);

// For real types the imaginary part is dropped, so the same call serves all element types.
template <class T>
T scalar(double re, double im) {
  if constexpr (is_complex<T>) return T(re, im);
  else return T(re);
}

// With beta = 0 the old result must be overwritten, not scaled. It is filled with NaN because 0 *
// NaN is NaN and would survive a plain multiplication.
template <class T>
Dense<T> old_result(int64_t rows, int64_t columns, T beta) {
  auto y = random_matrix<T>(rows, columns, 5);
  if (beta == T(0)) std::fill(y.data.begin(), y.data.end(), T(NAN));
  return y;
}

// Calls f(storage, matrix, op, descriptor, beta) for all of them; teams and beta take turns.
template <class T, class I, class F>
void for_cases(int64_t rows, int64_t cols, F f) {
  int turn = 0;
  for (const int format : {OZR_SPARSE_COO, OZR_SPARSE_CSR, OZR_SPARSE_CSC, OZR_SPARSE_BSR})
    for (const int base : {0, 1}) {
      // Untidy storage goes with base 1 for four-byte indices and with base 0 for eight-byte ones,
      // so the two index types together cover both pairings.
      Storage how{format, base, format == OZR_SPARSE_BSR ? 3 : 1, (base + sizeof(I) / 4) % 2 == 0};
      for (const auto d : descriptors()) {
        // The diagonal of a Hermitian matrix must be real.
        how.real_diagonal = d.type == OZR_SPARSE_HERMITIAN;
        // The sizes are in blocks, so with BSR rows and cols must be multiples of 3.
        Stored<T, I> a(how, rows / how.block_size, cols / how.block_size, 0.3);
        // One more step for each matrix, so that an op does not stay tied to the same place in the
        // cycles of teams and beta.
        ++turn;
        for (const int op : operations) {
          // Five of the seven turns run with one thread, one with three and one with eight.
          const Threads threads(std::array{1, 3, 1, 1, 8, 1, 1}[++turn % 7]);
          SCOPED_TRACE(::testing::Message() << "format " << format << " base " << base << " op " << op << " type "
                                            << d.type << " fill " << d.fill << " diagonal " << d.diagonal);
          // Beta is 0 in two of five turns. The cycles of 5 and 7 have no common factor, so each
          // team meets both kinds of beta over 35 turns.
          f(how, a, op, d, turn % 5 < 2 ? T(0) : scalar<T>(0.5, -1));
        }
      }
    }
}

// Says which dense layout goes with the storage: CSR takes both, the other formats take rows with
// base 0 and columns with base 1.
bool layout_fits(Storage how, int layout) {
  return how.format == OZR_SPARSE_CSR || (layout == OZR_SPARSE_BY_ROWS) == (how.base == 0);
}

TYPED_TEST(Execute, ProductsWithAVector) {
  using T = TypeParam::Element;
  using I = TypeParam::Index;
  const T alpha = scalar<T>(2, 1);
  // Besides square, tall and wide matrices there are two with no rows or no columns, where the
  // product must still apply beta to y.
  for (const auto& [rows, cols] : {std::pair{18, 18}, {18, 12}, {12, 18}, {0, 6}, {6, 0}})
    for_cases<T, I>(rows, cols, [&](Storage how, auto& a, int op, auto d, T beta) {
      // The descriptor is applied to the stored matrix first and op to the outcome. The other
      // order would pick the wrong triangle.
      const auto m = applied(op, described(a.dense, d, how.block_size));
      const auto x = random_matrix<T>(m.columns, 1, 3);
      // Both calls need the same old y, so it is copied before the first one overwrites it.
      auto y = old_result(m.rows, 1, beta), again = y;
      const auto expected = combined(alpha, multiply(m, x), beta, y);
      ASSERT_EQ((Sparse<T, I>::mv(op, alpha, a.handle, d, x.ptr(), beta, y.ptr())), 0);
      EXPECT_LT(difference(y, expected), tolerance<T>(4));
      // The dot product needs x and y of equal length. The return leaves this case only, not the
      // test.
      if (m.rows != m.columns) return;
      Dense<T> dot(1, 1);
      ASSERT_EQ((Sparse<T, I>::dotmv(op, alpha, a.handle, d, x.ptr(), beta, again.ptr(), dot.ptr())), 0);
      EXPECT_LT(difference(again, expected), tolerance<T>(4));
      // The product is x^H y with the new y, so it carries the error of y as well and gets a wider
      // tolerance.
      EXPECT_LT(difference(dot, multiply(apply('C', x), expected)), tolerance<T>(20));
    });
}

// Requests for them are dropped.
TYPED_TEST(Execute, WithoutValuesEachEntryCountsAsOne) {
  using T = TypeParam::Element;
  using I = TypeParam::Index;
  using S = Sparse<T, I>;
  for (const int format : {OZR_SPARSE_CSR, OZR_SPARSE_CSC})
    for (const int op : operations)
      for (const T alpha : {T(0), scalar<T>(2, 1)})
        for (const T beta : {T(0), scalar<T>(0.5, -1)}) {
          // One flag varies the base, the gaps and the team together: with beta = 0 the base is 1,
          // the rows have gaps and three threads run.
          const bool untidy = beta == T(0);
          const Threads threads(untidy ? 3 : 1);
          Stored<T, I> a({.format = format, .base = untidy, .untidy = untidy}, 30, 20);
          // The pattern shares the index arrays of this matrix. With its values set to one, the
          // dense view gives the matrix that the pattern stands for.
          std::ranges::fill(a.values, T(1));
          Owner<T, I> pattern;
          const auto create = format == OZR_SPARSE_CSR ? S::create_csr : S::create_csc;
          ASSERT_EQ(create(&pattern.handle, untidy, 30, 20, a.start.data(), untidy ? a.end.data() : &a.start[1],
                           a.index.data(), nullptr),
                    0);
          // Both calls must succeed even though the matrix has no values to optimize.
          ASSERT_EQ(S::request(pattern.handle, OZR_SPARSE_MV, op, general, 0, 1000), 0);
          ASSERT_EQ(S::optimize(pattern.handle), 0);
          const auto m = applied(op, a.viewed());
          // With alpha = 0 x must not be read, so it is filled with NaN. The expected result then
          // uses a zero product, since a dense one would yield NaN.
          const auto x = alpha == T(0) ? old_result(m.columns, 1, T(0)) : random_matrix<T>(m.columns, 1, 3);
          auto y = old_result(m.rows, 1, beta);
          const auto expected = combined(alpha, alpha == T(0) ? Dense<T>(m.rows, 1) : multiply(m, x), beta, y);
          ASSERT_EQ(S::mv(op, alpha, pattern.handle, general, x.ptr(), beta, y.ptr()), 0);
          EXPECT_LT(difference(y, expected), tolerance<T>(4)) << format << ' ' << op;
        }
}

TYPED_TEST(Execute, ProductsWithAMatrix) {
  using T = TypeParam::Element;
  using I = TypeParam::Index;
  const T alpha = scalar<T>(2, 1);
  LastPage page;
  for (const int cols : {18, 12})
    for_cases<T, I>(18, cols, [&](Storage how, auto& a, int op, auto d, T beta) {
      const auto m = applied(op, described(a.dense, d, how.block_size));
      const auto x = random_matrix<T>(m.columns, 5, 3), y = old_result(m.rows, 5, beta);
      for (const int layout : {OZR_SPARSE_BY_ROWS, OZR_SPARSE_BY_COLUMNS}) {
        bool served = layout_fits(how, layout);
        if (how.format == OZR_SPARSE_BSR) {
          const bool conjugated = is_complex<T> && op == OZR_SPARSE_CONJUGATE_TRANSPOSE;
          // A general block matrix takes both layouts, and so does a symmetric one with a stored
          // diagonal unless the op conjugates. For real types the conjugate transpose counts as a
          // plain transpose here.
          served |= d.type == OZR_SPARSE_GENERAL;
          served |= d.type == OZR_SPARSE_SYMMETRIC && d.diagonal == OZR_SPARSE_NON_UNIT && !conjugated;
          // Must come last, since it withdraws what the layout rule allowed: conjugated triangular
          // blocks are refused in both layouts.
          served &= !conjugated || d.type != OZR_SPARSE_TRIANGULAR;
        }
        Operand<T> b(layout, x), c(layout, y);
        b.stored.data.resize(b.stored.data.size() - 2);  // the last line has no padding
        ASSERT_EQ((Sparse<T, I>::mm(op, alpha, a.handle, d, layout, page.hold(b.stored.data), 5, b.ld(), beta, c.ptr(),
                                    c.ld())),
                  served ? 0 : OZR_SPARSE_NOT_SUPPORTED);
        // The old result is NaN when beta is 0, so it can't show whether a refused call left it
        // alone. The cases with another beta do.
        if (!served && beta == T(0)) continue;
        // A refused call must leave c as it was.
        EXPECT_LT(difference(c.matrix(), served ? combined(alpha, multiply(m, x), beta, y) : y), tolerance<T>(4));
      }
    });
}

TYPED_TEST(Execute, Solves) {
  using T = TypeParam::Element;
  using I = TypeParam::Index;
  const T alpha = scalar<T>(2, 1);
  for_cases<T, I>(18, 18, [&](Storage how, auto& a, int op, auto d, T) {
    // A general matrix names no triangle to solve with.
    if (d.type == OZR_SPARSE_GENERAL) return;
    const auto m = applied(op, described(a.dense, as_solved(d), how.block_size));
    // Puts the solution back into the equation and compares m y with alpha x. The second x is
    // multiplied by 0 and just fills the argument.
    const auto solves = [&](const Dense<T>& y, const Dense<T>& x) {
      return difference(multiply(m, y), combined(alpha, x, T(0), x)) < tolerance<T>(4);
    };
    const auto x = random_matrix<T>(18, 1, 3), xs = random_matrix<T>(18, 4, 4), old = random_matrix<T>(18, 4, 5);
    // in_place serves as both right side and solution, so the solver must not overwrite elements
    // that it still has to read.
    auto y = old_result(18, 1, T(0)), in_place = x;
    ASSERT_EQ((Sparse<T, I>::trsv(op, alpha, a.handle, d, x.ptr(), y.ptr())), 0);
    ASSERT_EQ((Sparse<T, I>::trsv(op, alpha, a.handle, d, in_place.ptr(), in_place.ptr())), 0);
    EXPECT_TRUE(solves(y, x) && solves(in_place, x));
    for (const int layout : {OZR_SPARSE_BY_ROWS, OZR_SPARSE_BY_COLUMNS}) {
      bool served = layout_fits(how, layout);
      if (how.format == OZR_SPARSE_BSR && d.type != OZR_SPARSE_DIAGONAL)
        served = d.type == OZR_SPARSE_BLOCK_DIAGONAL || (served && op != OZR_SPARSE_CONJUGATE_TRANSPOSE);
      Operand<T> b(layout, xs), c(layout, old);
      ASSERT_EQ((Sparse<T, I>::trsm(op, alpha, a.handle, d, layout, b.ptr(), 4, b.ld(), c.ptr(), c.ld())),
                served ? 0 : OZR_SPARSE_NOT_SUPPORTED);
      // A refused solve leaves the old contents untouched, which are finite here and can be
      // compared exactly.
      EXPECT_TRUE(served ? solves(c.matrix(), xs) : difference(c.matrix(), old) == 0);
    }
  });
}

TYPED_TEST(Execute, GaussSeidelSteps) {
  using T = TypeParam::Element;
  using I = TypeParam::Index;
  Stored<T, I> a({.base = 1, .untidy = true}, 20, 20, 0.3);
  auto all = descriptors();
  all.push_back({OZR_SPARSE_SYMMETRIC, OZR_SPARSE_FULL, OZR_SPARSE_NON_UNIT});
  all.push_back({OZR_SPARSE_SYMMETRIC, OZR_SPARSE_FULL, OZR_SPARSE_UNIT});
  const auto b = random_vector<T>(20, 3);
  for (const auto d : all)
    for (const T alpha : {T(0), scalar<T>(0.5, 1)}) {
      // A full fill uses the stored matrix as it is, on both sides of the diagonal. The unit
      // diagonal is then set by hand, because described() is skipped for it.
      auto m = d.fill == OZR_SPARSE_FULL ? a.dense : described(a.dense, d);
      if (d.diagonal == OZR_SPARSE_UNIT)
        for (int i = 0; i < 20; ++i) m(i, i) = 1;
      // With alpha = 0 the start vector is NaN, so the sweep must begin from zero without reading
      // it. The copies give both calls the same start.
      auto x = old_result(20, 1, alpha), alone = x, y = old_result(20, 1, T(0));
      // Computed before the calls, which overwrite the start vector.
      const auto expected = gauss_seidel(m, alpha, b, x.data);
      ASSERT_EQ((Sparse<T, I>::symgs(OZR_SPARSE_PLAIN, a.handle, d, alpha, b.data(), alone.ptr())), 0);
      ASSERT_EQ((Sparse<T, I>::symgs_mv(OZR_SPARSE_PLAIN, a.handle, d, alpha, b.data(), x.ptr(), y.ptr())), 0);
      EXPECT_LT(difference(alone.data, expected), tolerance<T>(4)) << d.type << " " << d.fill << " " << d.diagonal;
      // The combined call must do the very same sweep, to the last bit.
      EXPECT_EQ(x.data, alone.data);
      // The product belongs to the new x, not to the one passed in.
      EXPECT_LT(difference(y, multiply(m, x)), tolerance<T>(4));
    }
}

using S = Sparse<double, int32_t>;
using Doubles = Stored<double, int32_t>;

TEST(GaussSeidel, AZeroOrMissingDiagonalLeavesXAlone) {
  for (const int last_column : {0, 1}) {
    // With last_column = 0 row 1 has no diagonal entry, with 1 it has a zero there. Row 0 is sound
    // with a 2, so a sweep that divides before it has checked all rows would already have changed
    // x[0].
    Doubles a({}, Csr<double, int32_t>{2, 2, 0, {0, 1, 2}, {0, last_column}, {2, last_column ? 0. : 1.}});
    std::vector<double> b{1, 2}, x{3, 4};
    EXPECT_EQ(S::symgs(OZR_SPARSE_PLAIN, a.handle, general, 1, b.data(), x.data()), OZR_SPARSE_INVALID_VALUE);
    EXPECT_EQ(x, (std::vector<double>{3, 4}));
  }
}

// Their reciprocals overflow.
TEST(BlockSolves, DivideByTinyPivots) {
  // The squared modulus, about 2e-620, underflows to 0 as well, so a complex division that goes
  // through it fails too. Divided directly, tiny / tiny is 1 and -tiny / tiny is -1.
  const cdouble tiny(1e-310, 1e-310);
  Stored<cdouble, int32_t> a({.format = OZR_SPARSE_BSR, .block_size = 2}, 1, 1);
  std::ranges::copy(std::array<cdouble, 4>{tiny, 0, 0, tiny}, a.values.begin());
  std::vector<cdouble> x{tiny, -tiny};
  const ozr_sparse_descriptor blocks{OZR_SPARSE_BLOCK_DIAGONAL, OZR_SPARSE_LOWER, OZR_SPARSE_NON_UNIT};
  ASSERT_EQ((Sparse<cdouble, int32_t>::trsv(OZR_SPARSE_PLAIN, 1, a.handle, blocks, x.data(), x.data())), 0);
  EXPECT_LT(difference(x, {1, -1}), 1e-14);
}

TEST(Dot, IsRightWithASmallerTeamAndWithoutMemory) {
  const AllThreads all;
  const Threads threads(8);
  const Switch limit(&core::Switches::team_limit, 3);
  // 1003 is divisible by neither 8 nor 3, so the shares of the threads are unequal. If they were
  // cut for 8 threads while the limit grants 3, part of the sum would be missing.
  const auto x = random_matrix<cdouble>(1003, 1, 1), y = random_matrix<cdouble>(1003, 1, 2);
  for (const int failing : {0, 1}) {
    // 0 lets the allocations through and 1 makes the first one fail. The sum must be right in both
    // cases, and the call must report success.
    const Switch fail(&core::Switches::fail_allocation, failing);
    Dense<cdouble> dot(1, 1);
    ASSERT_EQ(ozr_sparse_z_dot_i8(1003, x.ptr(), y.ptr(), dot.ptr()), 0);
    EXPECT_LT(difference(dot, multiply(apply('C', x), y)), 1e-12);
  }
}

TEST(Dot, OfNothingIsZero) {
  // Starts at 1 so that a call which returns early without writing the result is noticed. With no
  // elements the vectors may be null.
  double dot = 1;
  EXPECT_EQ(S::dot(0, nullptr, nullptr, &dot), 0);
  EXPECT_EQ(dot, 0);
}

TEST(Entries, RefuseBadCallsAndWriteNothing) {
  Doubles csr({}, 4, 4), wide({}, 2, 4), csc({.format = OZR_SPARSE_CSC}, 4, 4);
  Doubles bsr({OZR_SPARSE_BSR, 0, 2}, 2, 2), mismatched({OZR_SPARSE_BSR, 0, 2, false, true}, 2, 2);
  Stored<float, int32_t> single({}, 4, 4);
  // Its handle is cast below to the type for four-byte indices, and the call must notice the wrong
  // index width at run time.
  Stored<double, int64_t> long_indices({}, 4, 4);
  Owner<double, int32_t> pattern, counted;
  // Stopped after the counting stage, so the product has no entries yet and can't be used for mv.
  ASSERT_EQ(S::multiply(OZR_SPARSE_STAGE_COUNT, csr.handle, csr.handle, &counted.handle), 0);
  ASSERT_EQ(S::create_csr(&pattern.handle, 0, 4, 4, &csr.start[0], &csr.start[1], csr.index.data(), nullptr), 0);
  const ozr_sparse_descriptor lower{OZR_SPARSE_TRIANGULAR, OZR_SPARSE_LOWER, OZR_SPARSE_NON_UNIT};
  // Also serves as x. The out pointers in the table, y and y + 4, lie within these eight elements,
  // so a comparison at the end shows a write by one of the calls.
  const std::vector<double> before(8, 7);
  std::vector<double> out = before;
  const double* x = before.data();
  double* y = out.data();
  // Some calls break two rules at once and so fix the order of the checks. mv with op 9 and no
  // handle reports the null pointer, while symgs with op 11 and no handle reports the op. trsv on
  // the wide matrix complains of the general type before it looks at the shape.
  const std::pair<int, int> cases[] = {
      {S::mv(9, 1, nullptr, general, x, 0, y), 1},
      {S::mv(10, 1, csr.handle, general, nullptr, 0, y), 1},
      {S::mv(13, 1, csr.handle, general, x, 0, y), 3},
      {S::mv(10, 1, csr.handle, {27, 40, 50}, x, 0, y), 3},
      {S::mv(10, 1, csr.handle, {21, 43, 50}, x, 0, y), 3},
      {S::mv(10, 1, csr.handle, {24, 40, 52}, x, 0, y), 3},
      {S::mv(10, 1, single.handle, general, x, 0, y), 6},
      {S::mv(10, 1, reinterpret_cast<ozr_sparse_matrix_i4*>(long_indices.handle), general, x, 0, y), 6},
      {S::mv(10, 1, pattern.handle, lower, x, 0, y), 6},
      {S::mv(10, 1, counted.handle, general, x, 0, y), 6},
      {S::dotmv(10, 1, pattern.handle, general, x, 0, y, y + 4), 6},
      {S::dot(1, nullptr, x, y), 1},
      {S::dotmv(10, 1, csr.handle, general, x, 0, y, nullptr), 1},
      {S::dotmv(10, 1, mismatched.handle, general, x, 0, y, y + 4), 6},
      {S::mm(10, 1, csr.handle, general, 103, x, 2, 2, 0, y, 2), 3},
      {S::mm(10, 1, csr.handle, general, 101, x, 0, 2, 0, y, 2), 3},
      {S::mm(10, 1, csr.handle, general, 101, x, 2, -1, 0, y, 2), 3},
      {S::mm(10, 1, mismatched.handle, general, 101, x, 2, 2, 0, y, 2), 6},
      {S::trsv(10, 1, wide.handle, general, x, y), 6},
      {S::trsv(10, 1, wide.handle, lower, x, y), 3},
      {S::trsv(10, 1, mismatched.handle, lower, x, y), 6},
      {S::trsm(10, 1, mismatched.handle, lower, 101, x, 2, 2, y, 2), 6},
      {S::symgs(11, nullptr, general, 1, x, y), 6},
      {S::symgs(10, csc.handle, general, 1, x, y), 6},
      {S::symgs(10, wide.handle, general, 1, x, y), 3},
      {S::symgs_mv(10, csr.handle, general, 1, x, y, nullptr), 1},
      {S::lu_smoother(10, bsr.handle, general, x, x, y, nullptr), 1},
      {S::lu_smoother(10, bsr.handle, general, nullptr, x, y, x), 6},
      {S::lu_smoother(11, bsr.handle, general, x, x, y, x), 6},
      {S::lu_smoother(10, bsr.handle, lower, x, x, y, x), 6},
      {S::lu_smoother(10, csr.handle, general, x, x, y, x), 6},
      {S::lu_smoother(10, mismatched.handle, general, x, x, y, x), 6},
  };
  // The address difference gives the place in the table, counted from 0.
  for (const auto& c : cases) EXPECT_EQ(c.first, c.second) << "case " << &c - cases;
  // Compared once after all the calls, since none of them may write to the result.
  EXPECT_EQ(out, before);

  // Codes that the type does not read may be anything, and mv takes either block layout.
  Dense<double> ones(4, 1), product(4, 1);
  ones.data.assign(4, 1);
  ASSERT_EQ(S::mv(10, 1, mismatched.handle, {20, 99, 7}, ones.ptr(), 0, product.ptr()), 0);
  EXPECT_LT(difference(product, multiply(mismatched.dense, ones)), 1e-14);
}

}  // namespace
}  // namespace ozr::test
