// Products of sparse matrices into a dense one.
#include "sparse_by_sparse/support.h"

namespace ozr::test {
namespace {

using S = Sparse<double, int32_t>;

// update(alpha, beta, c, layout, ldc) gives alpha*product + beta*C in both layouts, all of it or its upper triangle,
// and leaves the rest alone. With beta = 0 it does not read C.
template <class T, class Update>
void expect_update(const Dense<T>& product, bool upper, Update update) {
  const T alpha = some_factor<T>(1.5, -1);
  for (const int layout : {OZR_SPARSE_BY_ROWS, OZR_SPARSE_BY_COLUMNS})
    for (const T beta : {T(0), some_factor<T>(-2, 0.5)}) {
      // The expected result is formed before any NaN goes into `before`, or beta = 0 would carry
      // the NaN over.
      Dense<T> before = random_matrix<T>(product.rows, product.columns),
               expected = combined(alpha, product, beta, before);
      for (int64_t j = 0; j < product.columns; ++j)
        for (int64_t i = 0; i < product.rows; ++i) {
          // Below the diagonal the old values are kept as the expected ones, even with beta = 0,
          // so a write there shows up. Elsewhere NaN reveals a C that is read although beta is 0.
          if (upper && i > j) expected(i, j) = before(i, j);
          else if (beta == T(0)) before(i, j) = T(NAN);
        }
      Operand<T> c(layout, before);
      // An empty matrix may have no storage, but a null C is refused, so this lends it an address.
      T nothing;
      ASSERT_EQ(update(alpha, beta, c.ptr() ? c.ptr() : &nothing, layout, c.ld()), 0);
      EXPECT_LE(difference(c.matrix(), expected), tolerance<T>(4)) << layout << " beta " << beta;
      // The element after the end of each line is padding; it has to be NaN still, or the update
      // wrote past the line.
      for (int64_t line = 0; line < c.stored.columns; ++line)
        EXPECT_TRUE(std::isnan(std::real(c.stored(c.stored.rows, line))));
    }
}

TYPED_TEST(BySparse, Sp2mdTakesEveryFormatAndOperation) {
  using T = TypeParam::Element;
  using I = TypeParam::Index;
  const Switch limit(&core::Switches::team_limit, 5);
  std::vector<Pair> all(std::begin(pairs), std::end(pairs));
  // CSC is tried here in addition to the shared pairs, with one operand untidy and different
  // bases.
  all.push_back({{OZR_SPARSE_CSC, 1, 1, true}, {OZR_SPARSE_CSC, 0}, 3});
  for (const Pair& k : all)
    for (int both = 0; both < 9 && !k.a.mismatched; ++both) {
      // One number stands for both ops: 5 gives operations[1] for A and operations[2] for B. At 4,
      // where both are operations[1], the result has no rows.
      const int op_a = operations[both / 3], op_b = operations[both % 3], m = both == 4 ? 0 : 7;
      SCOPED_TRACE(testing::Message() << "pair " << &k - all.data() << " ops " << op_a << " " << op_b);
      const Threads threads(k.threads);
      const bool plain_a = op_a == OZR_SPARSE_PLAIN, plain_b = op_b == OZR_SPARSE_PLAIN;
      // The stored sizes are swapped for transposing ops, so that op(A) is m by 5 and op(B) 5 by 9
      // in each case.
      Stored<T, I> a(k.a, plain_a ? m : 5, plain_a ? 5 : m, 0.3), b(k.b, plain_b ? 5 : 9, plain_b ? 9 : 5, 0.3, 2);
      expect_update(multiply(applied(op_a, a.dense), applied(op_b, b.dense)), false, [&](auto... rest) {
        // `rest` is alpha, beta, C, layout and ldc, in the order in which expect_update passes
        // them.
        return Sparse<T, I>::sp2md(op_a, general, a.handle, op_b, general, b.handle, rest...);
      });
    }
}

TYPED_TEST(BySparse, SyrkdAndSyprdMatchTheDenseProducts) {
  using T = TypeParam::Element;
  using I = TypeParam::Index;
  const Switch limit(&core::Switches::team_limit, 5);
  for (const Pair& k : pairs)
    for (const int op : operations)
      for (const int rows : {0, 23}) {
        // These products take CSR only; the refusals below include block matrices.
        if (k.a.format != OZR_SPARSE_CSR) continue;
        SCOPED_TRACE(testing::Message() << "pair " << &k - pairs << " op " << op << " rows " << rows);
        const Threads threads(k.threads);
        Stored<T, I> a(k.a, rows, 14, 0.3);
        const Dense<T> x = x_of(op, a.dense), adjoint = test::apply('C', x);
        // The product with its own adjoint is Hermitian, so only the upper triangle is written,
        // and the part below has to keep its old values.
        expect_update(multiply(x, adjoint), true,
                      [&](auto... rest) { return Sparse<T, I>::syrkd(op, a.handle, rest...); });
        // A random middle matrix is not symmetric, so neither is the result, and all of it is
        // compared.
        const Dense<T> middle = random_matrix<T>(x.columns, x.columns, 5);
        expect_update(multiply(multiply(x, middle), adjoint), false, [&](T alpha, T beta, T* c, int layout, I ldc) {
          Operand<T> b(layout, middle);
          // B shares the layout of C, as a mixture is refused. When B is empty and has no storage,
          // C lends its address, because nothing is read from it.
          return Sparse<T, I>::syprd(op, a.handle, b.ptr() ? b.ptr() : c, layout, b.ld(), alpha, beta, c, layout, ldc);
        });
      }
}

TEST(DenseResults, RefuseWhatDoesNotFit) {
  Stored<double, int32_t> a({}, 4, 6), coo({OZR_SPARSE_COO}, 4, 4), two({OZR_SPARSE_BSR, 0, 2}, 2, 2),
      three({OZR_SPARSE_BSR, 0, 3}, 2, 2), mismatched({OZR_SPARSE_BSR, 0, 2, false, true}, 3, 3);
  Stored<float, int32_t> single({}, 6, 6);
  const std::vector<double> b(36, 1);
  std::vector<double> c = b;
  // By default this is A times its transpose, 4 by 4, which fits c with ldc = 6; each case then
  // spoils one thing.
  const auto sp2md = [&](S::Matrix* x, S::Matrix* y, int op = 11, ozr_sparse_descriptor d = general, int layout = 101,
                         int ldc = 6) { return S::sp2md(10, general, x, op, d, y, 1, 0, c.data(), layout, ldc); };
  const auto syprd = [&](S::Matrix* x, int op = 10, int layout = 101, int ldb = 6) {
    return S::syprd(op, x, b.data(), layout, ldb, 1, 0, c.data(), 101, 6);
  };
  const int of_blocks = 6;  // whatever the sizes
  // Status 1 is for a missing pointer, 3 for a bad op, layout, size or leading dimension, and 6
  // for a format, descriptor, element type or mixture that is not supported. For example, ldc = 3
  // is too short for a line of 4 and gives 3.
  const std::pair<int, int> cases[] = {{sp2md(a.handle, nullptr), 1},
                                       {sp2md(a.handle, a.handle, 13), 3},
                                       {sp2md(a.handle, a.handle, 10), 3},
                                       {sp2md(a.handle, a.handle, 11, general, 100), 3},
                                       {sp2md(a.handle, a.handle, 11, general, 101, 3), 3},
                                       {sp2md(a.handle, a.handle, 11, {21, 40, 50}), 6},
                                       {sp2md(a.handle, a.handle, 11, {20, 40, 51}), 6},
                                       {sp2md(a.handle, single.handle), 6},
                                       {sp2md(a.handle, two.handle), 6},
                                       {sp2md(coo.handle, coo.handle), 6},
                                       {sp2md(two.handle, three.handle), 6},
                                       {sp2md(two.handle, mismatched.handle), 6},
                                       {S::syrkd(10, a.handle, 1, 0, nullptr, 101, 6), 1},
                                       {S::syrkd(9, a.handle, 1, 0, c.data(), 101, 6), 3},
                                       {S::syrkd(10, a.handle, 1, 0, c.data(), 102, 3), 3},
                                       {S::syrkd(10, a.handle, 1, 0, c.data(), 99, 6), 3},
                                       {S::syrkd(10, two.handle, 1, 0, c.data(), 101, 6), of_blocks},
                                       {S::syrkd(10, two.handle, 1, 0, c.data(), 101, 1), of_blocks},
                                       {syprd(nullptr), 1},
                                       {syprd(a.handle, 9), 3},
                                       {syprd(a.handle, 10, 101, 5), 3},
                                       {syprd(a.handle, 10, 102), 6},
                                       {syprd(single.handle), 6},
                                       {syprd(two.handle), of_blocks},
                                       {syprd(two.handle, 10, 101, 1), of_blocks}};
  for (const auto& k : cases) EXPECT_EQ(k.first, k.second) << "case " << &k - cases;
  // None of the refused calls may have touched C, not even with beta = 0.
  EXPECT_EQ(c, b);
}

TEST(DenseResults, AreLeftAloneWithoutMemory) {
  for (const bool triple : {false, true})
    fail_each_allocation([&](auto failing) {
      Stored<double, int32_t> a({}, 6, 6);
      // The true result is either A'A or A'BA, both 6 by 6, so one C serves both.
      const Dense<double> b = random_matrix<double>(6, 6), at = test::apply('T', a.dense);
      // C starts as a copy of B, which gives it known contents to be found again after a failure.
      Dense<double> c = b;
      const int status = failing([&] {
        return triple ? S::syprd(11, a.handle, &b(0, 0), 102, 6, 1, 0, c.ptr(), 102, 6)
                      : S::sp2md(11, general, a.handle, 10, general, a.handle, 1, 0, c.ptr(), 102, 6);
      });
      // With beta = 0 a routine might clear C before it allocates; a nonzero status therefore
      // demands the old contents, and success the whole product.
      EXPECT_LE(difference(c, status ? b : multiply(triple ? multiply(at, b) : at, a.dense)), tolerance<double>(4));
    });
}

}  // namespace
}  // namespace ozr::test
