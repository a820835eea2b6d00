// Sums of two handles.
#include <sys/resource.h>

#include "sparse_by_sparse/support.h"

namespace ozr::test {
namespace {

using S = Sparse<double, int32_t>;

// Checks alpha * op(A) + B for sparse handles, by comparison with dense sums and by small cases
// worked out by hand. Pairs of formats, bases and thread counts go through the typed test, which
// also looks at the form of the result. The other tests cover repeated columns, memory use for
// very wide matrices, refused arguments and failing allocations. Results belong to an Owner, whose
// arrays are read back for the comparison.
TYPED_TEST(BySparse, SumsMatchTheDenseOnes) {
  using T = TypeParam::Element;
  using I = TypeParam::Index;
  const T alpha = some_factor<T>(-0.5, 2);
  for (const Pair& k : pairs)
    for (const int op : operations)
      for (const int rows : {0, 13}) {
        SCOPED_TRACE(testing::Message() << "pair " << &k - pairs << " op " << op);
        const Threads threads(k.threads);
        const bool plain = op == OZR_SPARSE_PLAIN;
        // A is made with its sizes swapped for a transposing op, so that op(A) is always rows by
        // 17 like B. With 0 rows the sum is empty.
        Stored<T, I> a(k.a, plain ? rows : 17, plain ? 17 : rows), b(k.b, rows, 17, 0.2, 2);
        Owner<T, I> c;
        ASSERT_EQ((Sparse<T, I>::add(op, a.handle, alpha, b.handle, &c.handle)), 0);
        const auto v = c.arrays();
        // The result counts from 1 only if both operands do.
        EXPECT_TRUE(v.format == k.a.format && v.base == (k.a.base & k.b.base) && v.rows == rows && v.cols == 17);
        EXPECT_EQ(v.block_layout, std::min(a.arrays().block_layout, b.arrays().block_layout));
        EXPECT_LE(difference(c.viewed(), combined(alpha, applied(op, a.dense), T(1), b.dense)), tolerance<T>());
        EXPECT_TRUE(no_column_twice(v));
        // Sorted rows are promised only when neither operand is untidy.
        for (I i = 0; i < rows && !k.a.untidy && !k.b.untidy; ++i)
          EXPECT_TRUE(std::is_sorted(v.index + v.start[i] - v.base, v.index + v.end[i] - v.base));
      }
}

TEST(Sum, RepeatedColumnsAddUpAndUnsortedRowsAreNotTakenForSorted) {
  // Row 0 has column 0 twice, as 1 + 1. Row 1 has columns 1, 0, 1 with 3, 4, 5, so its first entry
  // is not its lowest column.
  std::vector<int32_t> start{0, 2, 5}, index{0, 0, 1, 0, 1};
  std::vector<double> values{1, 1, 3, 4, 5}, x{4, 40}, y(2);
  Owner<double, int32_t> a, c;
  S::create_csr(&a.handle, 0, 2, 2, &start[0], &start[1], index.data(), values.data());
  ASSERT_EQ(S::add(OZR_SPARSE_PLAIN, a.handle, 1, a.handle, &c.handle), 0);
  // Row 0 of the sum has one entry and row 1 two, hence 3 in all.
  EXPECT_EQ(c.arrays().end[1], 3);
  const ozr_sparse_descriptor lower{OZR_SPARSE_TRIANGULAR, OZR_SPARSE_LOWER, OZR_SPARSE_NON_UNIT};
  S::request(c.handle, OZR_SPARSE_TRSV, OZR_SPARSE_PLAIN, lower, 0, 100);
  ASSERT_EQ(S::optimize(c.handle), 0);
  ASSERT_EQ(S::trsv(OZR_SPARSE_PLAIN, 1, c.handle, lower, x.data(), y.data()), 0);
  // The sum is 4 in row 0 and 8, 16 in row 1: 4 * 1 = 4 and 8 * 1 + 16 * 2 = 40. A solve that took
  // row 1 for sorted could pick the wrong diagonal.
  EXPECT_EQ(y, (std::vector<double>{1, 2}));
}

TEST(Sum, AndProductOfVeryWideMatricesTakeLittleMemory) {
  // An int32_t for each column would take 2 GB, about four times the limit below.
  const int32_t far = 500'000'000;
  std::vector<int32_t> start{0, 2, 3}, index{4, far - 1, 7}, turned{1, 0};
  std::vector<double> values{1, 2, 3};
  Owner<double, int32_t> wide, exchange, sum, product;
  S::create_csr(&wide.handle, 0, 2, far, &start[0], &start[1], index.data(), values.data());
  std::vector<int32_t> one_each{0, 1, 2};
  // Only the first two values are used, so this is the matrix with rows (0, 1) and (2, 0): it
  // swaps the rows of the other factor and doubles the one that ends up second.
  S::create_csr(&exchange.handle, 0, 2, 2, &one_each[0], &one_each[1], turned.data(), values.data());
  const auto peak_kilobytes = [] {
    rusage use{};
    getrusage(RUSAGE_SELF, &use);
    // A high-water mark that never falls, so the difference shows only growth beyond the earlier
    // peak.
    return use.ru_maxrss;
  };
  const auto before = peak_kilobytes();
  ASSERT_EQ(S::add(OZR_SPARSE_PLAIN, wide.handle, 1, wide.handle, &sum.handle), 0);
  ASSERT_EQ(S::multiply(OZR_SPARSE_STAGE_ALL, exchange.handle, wide.handle, &product.handle), 0);
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  const int64_t most = 5'000'000;  // with what the detector notes of each byte
#else
  const int64_t most = 500'000;
#endif
  EXPECT_LT(peak_kilobytes() - before, most);
  const auto expect = [](const auto& result, std::vector<int32_t> columns, std::vector<double> entries) {
    const auto v = result.arrays();
    EXPECT_EQ(std::vector(v.index, v.index + 3), columns);
    EXPECT_EQ(std::vector(static_cast<const double*>(v.values), static_cast<const double*>(v.values) + 3), entries);
  };
  expect(sum, {4, far - 1, 7}, {2, 4, 6});
  expect(product, {7, 4, far - 1}, {3, 2, 4});
}

TEST(Sum, RefusesWhatDoesNotFit) {
  Stored<double, int32_t> a({}, 4, 6), csc({OZR_SPARSE_CSC}, 4, 6), coo({OZR_SPARSE_COO}, 4, 6),
      two({OZR_SPARSE_BSR, 0, 2}, 4, 6), three({OZR_SPARSE_BSR, 0, 3}, 4, 6);
  Stored<float, int32_t> single({}, 4, 6);
  Owner<double, int32_t> pattern;
  S::create_csr(&pattern.handle, 0, 4, 6, &a.start[0], &a.start[1], a.index.data(), nullptr);
  // Starts as a known handle, so that the last check can tell whether a refused call wrote to it.
  S::Matrix* c = a.handle;
  const auto add = [&](int op, S::Matrix* x, S::Matrix* y) { return S::add(op, x, 1, y, &c); };
  // Some cases break two rules and so fix which status wins: a null handle comes before a bad op,
  // a bad op before mixed formats, and mixed formats before sizes.
  const std::pair<int, int> cases[] = {{add(10, nullptr, a.handle), 1},        {add(9, a.handle, nullptr), 1},
                                       {S::add(10, c, 1, c, nullptr), 1},      {add(13, a.handle, two.handle), 3},
                                       {add(11, a.handle, a.handle), 3},       {add(11, a.handle, two.handle), 6},
                                       {add(10, csc.handle, csc.handle), 6},   {add(10, coo.handle, coo.handle), 6},
                                       {add(10, two.handle, three.handle), 6}, {add(10, a.handle, single.handle), 6},
                                       {add(10, pattern.handle, a.handle), 6}};
  for (const auto& k : cases) EXPECT_EQ(k.first, k.second) << "case " << &k - cases;
  EXPECT_EQ(c, a.handle);
}

TEST(Sum, SurvivesEveryFailingAllocation) {
  const AllThreads all;
  const Threads threads(3);
  fail_each_allocation([](auto failing) {
    Stored<cdouble, int64_t> a({}, 9, 9);
    Owner<cdouble, int64_t> c;
    const auto add = [&] { return Sparse<cdouble, int64_t>::add(12, a.handle, 1, a.handle, &c.handle); };
    const int status = failing(add);
    // Either a handle and success or no handle and NO_MEMORY; a half-made result would show here.
    ASSERT_EQ(status, c.handle ? 0 : OZR_SPARSE_NO_MEMORY);
    // After a failure the same call has to work, so the failed one must have left the operands
    // usable.
    ASSERT_EQ(c.handle ? 0 : add(), 0);
    EXPECT_EQ(difference(c.viewed(), combined<cdouble>(1, applied(12, a.dense), 1, a.dense)), 0);
  });
}

}  // namespace
}  // namespace ozr::test
