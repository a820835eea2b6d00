// Sums and products of two matrices in compressed rows.
#include "ozr/spblas.h"
#include "spblas/checks.h"

namespace ozr::test {
namespace {

// Holds the two ways in which sums and products hand over a result of unknown size. The tests
// supply a dense reference and a call; `check` does the sizing, the requests and the comparison.
template <class B>
class CsrWithCsr : public ::testing::Test {
 public:
  using T = typename B::Element;
  using I = typename B::Index;
  using Matrix = Csr<T, I>;

  static Matrix random(I rows, I columns, uint64_t seed) { return random_sparse<T, I>(rows, columns, 0.15, seed, 1); }

  // call(request, c, jc, ic, nzmax, info) builds a matrix of this size: at once, and counted first, then filled.
  template <class F>
  static void check(const Dense<T>& expected, F call) {
    const I rows = expected.rows, columns = expected.columns;
    on_each_team([&] {
      for (const bool at_once : {true, false}) {
        Matrix c{rows, columns, 1, std::vector<I>(rows + 1), {}, {}};
        // Request 0 does all in one call. Otherwise request 1 finds only the row starts, from
        // which the arrays are sized, and request 2 then fills them.
        const I count = 1, fill = at_once ? 0 : 2;
        // A full matrix is the most the result can need, 61 * 40 = 2440 entries for the sums. The
        // 7 in info is no success, so a call that never sets it fails the check.
        I room = rows * columns, info = 7;
        if (!at_once) {
          call(&count, nullptr, nullptr, c.start.data(), &room, &info);
          ASSERT_EQ(info, 0);
          // Starts count from 1, so the last one is one more than the number of entries. The
          // second call then gets exactly the room it needs and no more.
          room = c.start[rows] - 1;
        }
        c.value.resize(room);
        c.index.resize(room);
        call(&fill, c.value.data(), c.index.data(), c.start.data(), &room, &info);
        ASSERT_EQ(info, 0);
        // Since p counts from 1, index[p - 1] is entry p and index[p] the one after it. A row with
        // starts 4 and 7 has entries 4, 5 and 6, and p takes the values 4 and 5. Empty rows and
        // rows of one entry have nothing to compare.
        for (I i = 0; i < rows; ++i)  // sorted, and no column twice
          for (I p = c.start[i]; p < c.start[i + 1] - 1; ++p) ASSERT_LT(c.index[p - 1], c.index[p]);
        EXPECT_LE(difference(c.dense(), expected), tolerance<T>(20)) << "at once " << at_once;
      }
    });
  }
};
TYPED_TEST_SUITE(CsrWithCsr, SparseBuilds);

// Few entries in very many columns: memory for all of those would not do.
TYPED_TEST(CsrWithCsr, SumAndProductOfVeryWideMatrices) {
  using T = typename TypeParam::Element;
  using I = typename TypeParam::Index;
  // The column number 2'000'000'000 still fits a signed index of 32 bits. The room of 4 is exactly
  // what the sum needs.
  const I m = 2, far = 2'000'000'000, request = 0, sort = 7, room = 4;
  const std::vector<T> a = {1, 2, 3}, b = {4, 5};
  const std::vector<I> ia = {1, 3, 4}, ja = {5, far, 7}, ib = {1, 2, 3}, jb = {far, 1}, one_each = {1, 2, 3},
                       turned = {2, 1};
  const T beta = 1;
  std::vector<T> c(room);
  std::vector<I> jc(room), ic(m + 1);
  I info = 7;
  entry::csradd("N", &request, &sort, &m, &far, a.data(), ja.data(), ia.data(), &beta, b.data(), jb.data(), ib.data(),
                c.data(), jc.data(), ic.data(), &room, &info);
  EXPECT_EQ(info, 0);
  // The first rows share column `far`, where 2 + 4 = 6 makes one entry of two. In the second row,
  // column 1 comes from b and has to go before column 7 from a.
  EXPECT_EQ(ic, (std::vector<I>{1, 3, 5}));
  EXPECT_EQ(jc, (std::vector<I>{5, far, 1, 7}));
  EXPECT_EQ(c, (std::vector<T>{1, 6, 5, 3}));
  // The left factor has 4 at (1, 2) and 5 at (2, 1), so it swaps the rows of `wide` and scales
  // them: row 1 is 4 * 3 = 12 in column 7, row 2 is 5 * {1, 2} in columns 5 and far. Copies are
  // passed because this entry may reorder the rows of its arguments.
  auto exchange = b, wide = a;
  auto columns = turned, names = ja;
  entry::csrmultcsr("N", &request, &sort, &m, &m, &far, exchange.data(), columns.data(), one_each.data(), wide.data(),
                    names.data(), ia.data(), c.data(), jc.data(), ic.data(), &room, &info);
  EXPECT_EQ(info, 0);
  EXPECT_EQ(ic, (std::vector<I>{1, 2, 4}));
  // The product has three entries; the fourth place is not part of it and is left out of the
  // comparison.
  EXPECT_EQ((std::vector<I>(jc.begin(), jc.begin() + 3)), (std::vector<I>{7, 5, far}));
  EXPECT_EQ((std::vector<T>(c.begin(), c.begin() + 3)), (std::vector<T>{12, 5, 10}));
}

TYPED_TEST(CsrWithCsr, Sum) {
  using T = typename TypeParam::Element;
  const typename TypeParam::Index m = 61, n = 40, sort = 0;
  const T beta = T(-2);
  for (const char op : {'N', 't', 'C'}) {
    // For a transposed b the stored matrix is 40 by 61, so that op(b) has the shape of a.
    const auto a = this->random(m, n, 1), b = op == 'N' ? this->random(m, n, 2) : this->random(n, m, 2);
    auto expected = a.dense();
    // The entry gets the small letter as it is; only the dense reference is given the capital.
    const auto other = test::apply(op == 't' ? 'T' : op, b.dense());
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < m; ++i) expected(i, j) += beta * other(i, j);
    this->check(expected, [&](auto request, auto c, auto jc, auto ic, auto room, auto info) {
      entry::csradd(&op, request, &sort, &m, &n, a.value.data(), a.index.data(), a.start.data(), &beta, b.value.data(),
                    b.index.data(), b.start.data(), c, jc, ic, room, info);
    });
  }
}

TYPED_TEST(CsrWithCsr, Products) {
  using T = typename TypeParam::Element;
  using I = typename TypeParam::Index;
  const I m = 61, n = 40, k = 52, sort = 3, ldc = 70;
  for (const char op : {'N', 't', 'C'}) {
    // op applies to a alone: b needs 40 rows for a itself and 61 for its transpose.
    auto a = this->random(m, n, 1), b = this->random(op == 'N' ? n : m, k, 2);
    for (auto* x : {&a, &b})  // the rows backwards, for `sort` to put in order
      for (I i = 0; i < x->rows; ++i) {
        // Starts count from 1, hence the - 1. Columns and values are reversed over the same range,
        // so each value keeps its column and the matrix is unchanged.
        std::reverse(x->index.begin() + x->start[i] - 1, x->index.begin() + x->start[i + 1] - 1);
        std::reverse(x->value.begin() + x->start[i] - 1, x->value.begin() + x->start[i + 1] - 1);
      }
    const auto expected = multiply(test::apply(op == 't' ? 'T' : op, a.dense()), b.dense());
    this->check(expected, [&](auto request, auto c, auto jc, auto ic, auto room, auto info) {
      entry::csrmultcsr(&op, request, &sort, &m, &n, &k, a.value.data(), a.index.data(), a.start.data(), b.value.data(),
                        b.index.data(), b.start.data(), c, jc, ic, room, info);
    });
    // Sorting happens in the caller's arrays: the first row of b, reversed above, is in order
    // after the calls.
    EXPECT_TRUE(std::is_sorted(b.index.begin(), b.index.begin() + b.start[1] - 1));
    // This entry has no info argument to report a failure, so the product has to be right with
    // either setting of the switch.
    for (const int64_t failing : {0, 1}) {
      const Switch fail(&core::Switches::fail_allocation, failing);
      // Random contents show that c is overwritten, not added to. The padding brings the leading
      // dimension to 70, whether the product has 61 rows or 40.
      Dense<T> c = random_matrix<T>(expected.rows, k, 3, ldc - expected.rows);
      entry::csrmultd(&op, &m, &n, &k, a.value.data(), a.index.data(), a.start.data(), b.value.data(), b.index.data(),
                      b.start.data(), c.ptr(), &ldc);
      EXPECT_LE(difference(c, expected), tolerance<T>(20)) << op << " failing " << failing;
    }
  }
}

TEST(CsrWithCsr, ReportsMissingRoomAndMemory) {
  const int64_t n = 5, at_once = 0, sort = 0, room = 3;
  const double beta = 1;
  const auto a = random_sparse<double, int64_t>(n, n, 0, 1, 1, true);  // a diagonal
  std::vector<double> c(n, 7.0);
  std::vector<int64_t> jc(n, 7), ic(n + 1);
  const auto add = [&](const char* op) {
    int64_t info = 0;
    entry::csradd(op, &at_once, &sort, &n, &n, a.value.data(), a.index.data(), a.start.data(), &beta, a.value.data(),
                  a.index.data(), a.start.data(), c.data(), jc.data(), ic.data(), &room, &info);
    return info;
  };
  // The sum of two diagonals of order 5 needs one entry in each row. Three places serve rows 1 to
  // 3, so row 4 is reported, counted from 1.
  EXPECT_EQ(add("N"), 4);  // the first row without room
  const Switch fail(&core::Switches::fail_allocation, 1);
  EXPECT_EQ(add("T"), -1);
  // Checked after both calls, so neither running out of room nor failing to get memory may have
  // touched the values.
  EXPECT_EQ(c, std::vector<double>(n, 7.0));
}

}  // namespace
}  // namespace ozr::test
