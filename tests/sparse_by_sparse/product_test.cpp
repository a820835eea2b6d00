// Products with a sparse result, at once and in stages.
#include <functional>

#include "common/memory.h"
#include "sparse_by_sparse/support.h"

namespace ozr::test {
namespace {

using S = Sparse<double, int32_t>;
// In a solve this means the lower triangle itself. As the middle of sypr the same descriptor
// stands for a whole Hermitian matrix of which the lower half is read.
constexpr ozr_sparse_descriptor lower{OZR_SPARSE_TRIANGULAR, OZR_SPARSE_LOWER, OZR_SPARSE_NON_UNIT};

// Every order of stages gives `expected`. make(stage, &handle) is the product.
template <class T, class I, class Make>
void expect_in_all_stages(Make make, const Dense<T>& expected, Storage like, bool patterns = true) {
  // Stage 90 does everything at once. 91 counts, 94 adds the columns and 92 the values, while 93
  // gives the pattern in one call. {90, 92} fills a complete result a second time, so the last
  // stage must also cope with arrays that hold values already. Each list ends with values, which
  // the final comparison needs.
  for (const std::vector<int>& stages : {std::vector{90}, {91, 92}, {90, 92}, {93, 92}, {91, 94, 92}}) {
    // Lists with 93 or 94 are left out for syrk, which answers stage 93 with status 3, as
    // RefuseWhatDoesNotFit expects.
    if (!patterns && std::ranges::max(stages) > OZR_SPARSE_STAGE_FINISH) continue;
    Owner<T, I> c;
    for (const int stage : stages) {
      // One handle goes through the whole list, so a later stage continues what the earlier one
      // left in it. A failed ASSERT leaves only this helper; the caller's loops go on to their
      // next case.
      ASSERT_EQ(make(stage, &c.handle), 0) << stage;
      const auto v = c.arrays();
      ASSERT_EQ(v.index != nullptr, stage != OZR_SPARSE_STAGE_COUNT);
      ASSERT_EQ(v.values != nullptr, stage == OZR_SPARSE_STAGE_ALL || stage == OZR_SPARSE_STAGE_FINISH);
      // A BSR result has base 1 with blocks by columns and base 0 with blocks by rows, whatever
      // base the first operand has. A CSR result takes the base of the first operand.
      const int base =
          v.format == OZR_SPARSE_BSR ? v.block_layout == OZR_SPARSE_BY_COLUMNS : like.base;  // as calls want it
      ASSERT_TRUE(v.format == like.format && v.base == base && v.start[0] == base);
      // The arrays count rows and columns in blocks, the dense matrix in entries: 11 block rows of
      // size 3 are 33 rows.
      ASSERT_TRUE(v.rows * v.bs == expected.rows && v.cols * v.bs == expected.columns);
      ASSERT_TRUE(!v.index || no_column_twice(v));
      if (stage == OZR_SPARSE_STAGE_PATTERN) Sparse<T, I>::order(c.handle);  // values follow the columns they find
    }
    EXPECT_LE(difference(c.viewed(), expected), tolerance<T>(4)) << "from stage " << stages[0];
  }
}

// The sizes count blocks. {0, 3, 4} has no rows at all, while {3, 0, 4} must give a proper 3 by 4
// result without entries, since the inner dimension is empty.
TYPED_TEST(BySparse, MultiplyMatchesTheDenseProduct) {
  using T = TypeParam::Element;
  using I = TypeParam::Index;
  for (const Pair& k : pairs)
    for (const auto [m, inner, n] : {std::array{11, 7, 16}, {0, 3, 4}, {3, 0, 4}}) {
      SCOPED_TRACE(&k - pairs);
      const Threads threads(k.threads);
      Stored<T, I> a(k.a, m, inner), b(k.b, inner, n, 0.2, 2);
      expect_in_all_stages<T, I>(
          [&](int stage, auto c) { return Sparse<T, I>::multiply(stage, a.handle, b.handle, c); },
          multiply(a.dense, b.dense), k.a);
    }
}

TYPED_TEST(BySparse, SyrkGivesTheUpperBlockTriangle) {
  using T = TypeParam::Element;
  using I = TypeParam::Index;
  // The pairs ask for 1, 3 or 8 threads, so only those with 8 exceed this limit.
  const Switch limit(&core::Switches::team_limit, 5);
  for (const Pair& k : pairs)
    for (const int op : operations)
      for (const int rows : {0, 9}) {
        SCOPED_TRACE(testing::Message() << "pair " << &k - pairs << " op " << op);
        const Threads threads(k.threads);
        Stored<T, I> a(k.a, rows, 14, 0.3);
        // The handle works on the caller's arrays, and some operands are untidy. Comparing the
        // copy afterwards shows that syrk did not sort or change the columns in place.
        const auto index = a.index;
        // The product is x times its conjugate transpose. With 9 by 14 blocks the plain operation
        // gives order 9 and the others order 14, counted in blocks.
        const Dense<T> x = x_of(op, a.dense), all = multiply(x, test::apply('C', x));
        // Diagonal blocks are expected whole, also below the diagonal: with block size 2, entry
        // (1, 0) is kept and entry (2, 1) is not.
        expect_in_all_stages<T, I>(
            [&](int stage, auto c) { return Sparse<T, I>::syrk(stage, op, a.handle, c); },
            described(all, {OZR_SPARSE_BLOCK_TRIANGULAR, OZR_SPARSE_UPPER, OZR_SPARSE_NON_UNIT}, k.a.block_size), k.a,
            false);
        EXPECT_EQ(a.index, index);
      }
}

TYPED_TEST(BySparse, SyprTakesItsMiddleAsHermitian) {
  using T = TypeParam::Element;
  using I = TypeParam::Index;
  const ozr_sparse_descriptor middles[] = {{OZR_SPARSE_SYMMETRIC, OZR_SPARSE_LOWER, OZR_SPARSE_UNIT},
                                           lower,
                                           {OZR_SPARSE_HERMITIAN, OZR_SPARSE_UPPER, OZR_SPARSE_NON_UNIT}};
  for (Pair k : pairs)
    for (const int op : {OZR_SPARSE_PLAIN, OZR_SPARSE_TRANSPOSE}) {
      SCOPED_TRACE(testing::Message() << "op " << op << " blocks " << k.a.block_size);
      const Threads threads(k.threads);
      // A Hermitian matrix has a real diagonal, so the middle is built with one. The pair is a
      // copy, which leaves the shared table as it was.
      k.b.real_diagonal = true;
      // The middle must fit the inner side of a 7 by 10 matrix: order 10 for A B A^H, order 7 for
      // A^H B A.
      const int order = op == OZR_SPARSE_PLAIN ? 10 : 7;
      Stored<T, I> a(k.a, 7, 10), b(k.b, order, order, 0.2, 2);
      const auto index = b.index;
      for (const ozr_sparse_descriptor d : middles) {  // on one handle, which must keep their forms apart
        // Only fill and diagonal of the descriptor count here. The expected middle is Hermitian
        // even where the descriptor says symmetric or triangular.
        const Dense<T> x = x_of(op, a.dense), middle = described(b.dense, {OZR_SPARSE_HERMITIAN, d.fill, d.diagonal});
        // Unlike syrk, the result is compared with both triangles of the product.
        expect_in_all_stages<T, I>(
            [&](int stage, auto c) { return Sparse<T, I>::sypr(stage, op, a.handle, d, b.handle, c); },
            multiply(multiply(x, middle), test::apply('C', x)), k.a);
      }
      EXPECT_EQ(b.index, index);
    }
}

TEST(Products, EveryConstantBlockSizeIsRight) {
  for (int size = 2; size <= 8; ++size) {
    // The base changes with the size: 0 for even sizes, 1 for odd ones.
    Stored<cfloat, int32_t> a({OZR_SPARSE_BSR, size % 2, size}, 4, 4, 0.5);
    Owner<cfloat, int32_t> c;
    // S is named after double, but the operands are cfloat. The handle type depends on the index
    // type alone, and multiply goes by the element type that the handle carries.
    ASSERT_EQ(S::multiply(OZR_SPARSE_STAGE_ALL, a.handle, a.handle, &c.handle), 0);
    EXPECT_LE(difference(c.viewed(), multiply(a.dense, a.dense)), tolerance<float>(4)) << size;
  }
}

// sypr reads the descriptor as a Hermitian matrix and trsv reads it as a triangle. Whatever the
// first call leaves in the handle must not be taken for the triangle by the analysis that follows.
TEST(Products, AHandleStillSolvesAfterSypr) {
  Stored<double, int32_t> a({.untidy = true}, 30, 30);
  Owner<double, int32_t> c;
  ASSERT_EQ(S::sypr(OZR_SPARSE_STAGE_ALL, OZR_SPARSE_PLAIN, a.handle, lower, a.handle, &c.handle), 0);
  const auto middle = described(a.dense, {OZR_SPARSE_SYMMETRIC, OZR_SPARSE_LOWER, OZR_SPARSE_NON_UNIT});
  EXPECT_LE(difference(c.viewed(), multiply(multiply(a.dense, middle), test::apply('T', a.dense))),
            tolerance<double>(4));
  S::request(a.handle, OZR_SPARSE_TRSV, OZR_SPARSE_PLAIN, lower, 0, 100);
  ASSERT_EQ(S::optimize(a.handle), 0);
  Dense<double> x = random_matrix<double>(30, 1), y(30, 1);
  ASSERT_EQ(S::trsv(OZR_SPARSE_PLAIN, 1, a.handle, lower, x.ptr(), y.ptr()), 0);
  // The solution is put back into the triangle and compared with the right-hand side, so no second
  // solver is needed.
  EXPECT_LE(difference(multiply(described(a.dense, lower), y), x), tolerance<double>(4));
}

TEST(Products, NewValuesReplaceWhatWasAnalysed) {
  Stored<double, int32_t> a({}, 30, 30);
  Owner<double, int32_t> c;
  ASSERT_EQ(S::multiply(OZR_SPARSE_STAGE_ALL, a.handle, a.handle, &c.handle), 0);
  Dense<double> x = random_matrix<double>(30, 1), y(30, 1);
  // The second round analyses a result that already carries an analysis, and then replaces its
  // values once more.
  for (int round = 0; round < 2; ++round) {
    S::request(c.handle, OZR_SPARSE_TRSV, OZR_SPARSE_TRANSPOSE, lower, 0, 100);
    ASSERT_EQ(S::optimize(c.handle), 0);
    // Doubling the operand makes its square four times as large. A solve with the values analysed
    // before would give a y four times too large.
    for (double& v : a.values) v *= 2;
    // No optimize follows, so this stage alone must bring the analysed data of c up to date before
    // the solve.
    ASSERT_EQ(S::multiply(OZR_SPARSE_STAGE_FINISH, a.handle, a.handle, &c.handle), 0);
    ASSERT_EQ(S::trsv(OZR_SPARSE_TRANSPOSE, 1, c.handle, lower, x.ptr(), y.ptr()), 0);
    // viewed() reads the doubled values that the handle refers to now.
    const auto triangle = described(multiply(a.viewed(), a.viewed()), lower);
    EXPECT_LE(difference(multiply(test::apply('T', triangle), y), x), tolerance<double>(8));
  }
}

// Also where the handle has kept a transpose or a full form of the old ones.
TEST(Products, OfAMatrixWithItselfTakeOneSetOfValues) {
  using Matrix = S::Matrix;
  // These two adapters turn calls with sparse and with dense results into functions from a handle
  // to a dense matrix, so that one loop can run both. The sparse result is freed as soon as its
  // dense view is made.
  const auto sparse = [](int (*call)(Matrix*, Matrix**)) {
    return [=](Matrix* a) {
      Owner<double, int32_t> c;
      EXPECT_EQ(call(a, &c.handle), 0);
      return c.viewed();
    };
  };
  const auto dense = [](int (*call)(Matrix*, double*)) {
    return [=](Matrix* a) {
      Dense<double> c(30, 30);
      EXPECT_EQ(call(a, c.ptr()), 0);
      return c;
    };
  };
  constexpr int plain = OZR_SPARSE_PLAIN, turned = OZR_SPARSE_TRANSPOSE, by_rows = OZR_SPARSE_BY_ROWS;
  // The constants are constexpr, so the inner lambdas need no capture and still convert to the
  // plain function pointers that the adapters take.
  const std::function<Dense<double>(Matrix*)> products[] = {
      sparse([](Matrix* a, Matrix** c) { return S::syrk(90, plain, a, c); }),
      sparse([](Matrix* a, Matrix** c) { return S::sypr(90, plain, a, lower, a, c); }),
      sparse([](Matrix* a, Matrix** c) { return S::add(turned, a, 1, a, c); }),
      dense([](Matrix* a, double* c) { return S::sp2md(plain, general, a, turned, general, a, 1, 0, c, by_rows, 30); }),
      dense([](Matrix* a, double* c) { return S::syrkd(plain, a, 1, 0, c, by_rows, 30); })};
  for (const auto& product : products) {
    SCOPED_TRACE(&product - products);
    Stored<double, int32_t> a({}, 30, 30), fresh({}, 30, 30);
    // The two requests differ in operation and in symmetry, so that optimize has reason to keep
    // both a transposed and a full form.
    S::request(a.handle, OZR_SPARSE_MV, turned, general, 0, 100);
    S::request(a.handle, OZR_SPARSE_MV, plain, {OZR_SPARSE_SYMMETRIC, OZR_SPARSE_LOWER, OZR_SPARSE_NON_UNIT}, 0, 100);
    ASSERT_EQ(S::optimize(a.handle), 0);
    product(a.handle);
    // The factors 1.25, 2.25 and 3.25 take turns. A common factor could hide a mixture of old and
    // new values, because the result would only be scaled.
    for (auto* m : {&a, &fresh})
      for (size_t k = 0; k < m->values.size(); ++k) m->values[k] *= 1.25 + k % 3;
    // Equality is exact: a handle with kept forms must give the same numbers as one that has none.
    EXPECT_EQ(difference(product(a.handle), product(fresh.handle)), 0);
  }
}

TEST(Products, ALaterStageWithOtherOperandsIsRefused) {
  Stored<double, int32_t> thin({}, 20, 20, 0.05), thick({}, 20, 20, 0.5);
  // The matrices are all 20 by 20, so the sizes can't give the change away. Only the number or the
  // pattern of the entries differs from what the first stage found.
  for (const auto& [stage, first, second] :
       {std::tuple{91, thin.handle, thick.handle}, {91, thick.handle, thin.handle}, {93, thin.handle, thick.handle}}) {
    Owner<double, int32_t> c;
    ASSERT_EQ(S::multiply(stage, first, first, &c.handle), 0);
    EXPECT_EQ(S::multiply(OZR_SPARSE_STAGE_FINISH, second, second, &c.handle), OZR_SPARSE_INVALID_VALUE);
  }
}

TEST(Products, RefuseWhatDoesNotFit) {
  Stored<double, int32_t> a({}, 4, 6), b({}, 6, 6), csc({OZR_SPARSE_CSC}, 6, 6), two({OZR_SPARSE_BSR, 0, 2}, 6, 6),
      three({OZR_SPARSE_BSR, 0, 3}, 6, 6), other({}, 6, 6);
  Stored<float, int32_t> single({}, 6, 6);
  Owner<double, int32_t> counted, square;
  ASSERT_EQ(S::multiply(OZR_SPARSE_STAGE_COUNT, b.handle, b.handle, &counted.handle), 0);
  ASSERT_EQ(S::multiply(OZR_SPARSE_STAGE_ALL, b.handle, b.handle, &square.handle), 0);
  S::Matrix* c = nullptr;
  // The calls run in order while the table is built. Status 1 stands for a null or not yet started
  // handle, 3 for arguments that don't fit and 6 for unsupported kinds. For stage 92, `counted`
  // has the wrong size (6 by 6 for a 4 by 6 product), `other` was not begun by a product, and
  // `square` is operand and result at once.
  const std::pair<int, int> cases[] = {{S::multiply(90, nullptr, b.handle, &c), 1},
                                       {S::multiply(90, a.handle, nullptr, &c), 1},
                                       {S::multiply(90, a.handle, b.handle, nullptr), 1},
                                       {S::multiply(92, a.handle, b.handle, &c), 1},
                                       {S::multiply(95, a.handle, b.handle, &c), 3},
                                       {S::multiply(90, b.handle, a.handle, &c), 3},
                                       {S::multiply(92, a.handle, b.handle, &counted.handle), 3},
                                       {S::multiply(92, b.handle, b.handle, &other.handle), 3},
                                       {S::multiply(92, square.handle, b.handle, &square.handle), 3},
                                       {S::multiply(92, b.handle, b.handle, &single.handle), 6},
                                       {S::multiply(90, a.handle, single.handle, &c), 6},
                                       {S::multiply(90, a.handle, counted.handle, &c), 6},
                                       {S::multiply(90, csc.handle, csc.handle, &c), 6},
                                       {S::multiply(90, two.handle, three.handle, &c), 6},
                                       {S::syrk(90, 10, a.handle, nullptr), 1},
                                       {S::syrk(93, 10, a.handle, &c), 3},
                                       {S::syrk(90, 13, a.handle, &c), 3},
                                       {S::syrk(90, 10, csc.handle, &c), 6},
                                       {S::sypr(90, 10, a.handle, lower, nullptr, &c), 1},
                                       {S::sypr(90, 11, a.handle, lower, b.handle, &c), 3},
                                       {S::sypr(90, 11, a.handle, lower, a.handle, &c), 3},
                                       {S::sypr(90, 10, a.handle, {21, 40, 52}, b.handle, &c), 3},
                                       {S::sypr(90, 10, a.handle, {21, OZR_SPARSE_FULL, 50}, b.handle, &c), 5},
                                       {S::sypr(90, 10, a.handle, general, b.handle, &c), 6},
                                       {S::sypr(90, 10, a.handle, lower, two.handle, &c), 6}};
  for (const auto& k : cases) EXPECT_EQ(k.first, k.second) << "case " << &k - cases;
  // The refused calls shared this pointer, and none may have left a result in it.
  EXPECT_EQ(c, nullptr);
}

TEST(Products, SurviveEveryFailingAllocation) {
  using Z = Sparse<cdouble, int64_t>;
  const AllThreads all;
  const Threads threads(3);
  const std::function<int(int, Z::Matrix*, Z::Matrix**)> products[] = {
      [](int stage, auto a, auto c) { return Z::multiply(stage, a, a, c); },
      [](int stage, auto a, auto c) { return Z::syrk(stage, OZR_SPARSE_TRANSPOSE, a, c); },
      [](int stage, auto a, auto c) { return Z::sypr(stage, OZR_SPARSE_PLAIN, a, lower, a, c); }};
  for (const auto& product : products)
    for (const int before : {0, 91, 90})
      fail_each_allocation([&](auto failing) {
        Stored<cdouble, int64_t> a({OZR_SPARSE_BSR, 1, 2, true}, 6, 6);
        Owner<cdouble, int64_t> c, again;
        ASSERT_EQ(before ? product(before, a.handle, &c.handle) : 0, 0);
        const int status = failing([&] { return product(before ? 92 : 90, a.handle, &c.handle); });
        // The operand must still be usable after the failure, and its fresh product is the
        // reference for what follows.
        ASSERT_EQ(product(90, a.handle, &again.handle), 0);
        if (status == 0) {
          EXPECT_EQ(difference(c.viewed(), again.viewed()), 0);
        } else {
          // Without an earlier stage no handle may appear. Otherwise a result without arrays must
          // refuse another finish with 3, and one that kept its arrays must finish correctly now
          // that memory is back.
          EXPECT_TRUE(status == OZR_SPARSE_NO_MEMORY ||
                      (status == OZR_SPARSE_INTERNAL_ERROR && &product == products + 2));
          // A result keeps what it had, or has no arrays left.
          if (!before) EXPECT_FALSE(c.handle);
          else if (!c.arrays().start) EXPECT_EQ(product(92, a.handle, &c.handle), 3);
          else if (product(92, a.handle, &c.handle) == 0) EXPECT_EQ(difference(c.viewed(), again.viewed()), 0);
          else ADD_FAILURE();
        }
      });
}

// What only a caller of the exported steps can see.
extern "C" int32_t ozr_sparse_d_csr__g_n_spmm_i4(int32_t m, int32_t n, int32_t a_base, const double* a_values,
                                                 const int32_t* a_index, const int32_t* a_start, const int32_t* a_end,
                                                 int32_t b_base, const double* b_values, const int32_t* b_index,
                                                 const int32_t* b_start, const int32_t* b_end, int32_t c_base,
                                                 double** c_values, int32_t** c_index, int32_t** c_start,
                                                 int32_t stage);
// The matrix has rows (1, 2) and (0, 3). Its square has rows (1, 2 + 6 = 8) and (0, 9), hence
// three entries. In base 1 the starts are 1, 3, 4 and the columns 1, 2, 2, although the operands
// are in base 0.
TEST(Drivers, FillTheCallersValuesInABaseOfTheirOwn) {
  const int32_t start[] = {0, 2, 3}, index[] = {0, 1, 1};
  const double values[] = {1, 2, 3};
  // Only the values have an array beforehand, with room for just the three entries. The step must
  // fill it without replacing it, and allocate the two index arrays itself.
  double *const given = static_cast<double*>(ozr_serv_malloc(3 * sizeof(double), 0)), *c = given;
  int32_t *c_index = nullptr, *c_start = nullptr;
  ASSERT_EQ(ozr_sparse_d_csr__g_n_spmm_i4(2, 2, 0, values, index, start, start + 1, 0, values, index, start, start + 1,
                                          1, &c, &c_index, &c_start, OZR_SPARSE_STAGE_ALL),
            0);
  EXPECT_EQ(c, given);
  EXPECT_EQ(std::vector(c_start, c_start + 3), (std::vector{1, 3, 4}));
  EXPECT_EQ(std::vector(c_index, c_index + 3), (std::vector{1, 2, 2}));
  EXPECT_EQ(std::vector(c, c + 3), (std::vector{1., 8., 9.}));
  for (void* array : std::initializer_list<void*>{c, c_index, c_start}) ozr_serv_free(array);
}

}  // namespace
}  // namespace ozr::test
