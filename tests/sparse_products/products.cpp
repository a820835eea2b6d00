// Products after a request, against dense matrices; road counters show which procedure ran.
#include <sys/resource.h>

#include "sparse_triangular/support.h"
#include "support/last_page.h"
#include "support/widths.h"

namespace ozr::test {
namespace {

// Runs sparse matrix products and compares them with the same products of dense matrices, while
// Road counters tell which procedure did the work. A test builds a handle, has announce file a
// request and optimize the handle, then lets expect_product run the product and check result, dot
// product and road. The request has to come first, since a product that was not announced is
// expected on the default road. Later tests call the library directly where they need infinities,
// arrays at the end of a page or very long rows.
constexpr int mv = OZR_SPARSE_MV, dotmv = OZR_SPARSE_DOTMV, mm = OZR_SPARSE_MM, plain = OZR_SPARSE_PLAIN;
// Given as a number of calls, these force a layout instead of letting the analysis choose. It can
// still be declined: with dia_calls, a matrix of 7 rows is expected on CSR.
constexpr int esb_calls = OZR_SPARSE_CALLS_FORCE_ESB, dia_calls = OZR_SPARSE_CALLS_FORCE_DIA;
constexpr const char *on_csr = "sparse.mv.csr", *on_esb = "sparse.mv.esb", *on_dia = "sparse.mv.dia";
constexpr const char *on_bsr = "sparse.mv.bsr", *by_default = "sparse.default_product";

// An empty {} is a plain mv on a general matrix. The columns are not part of a request: announce
// leaves them out, so one analysis serves any number of them.
struct Product {
  int kind = mv, op = plain;
  ozr_sparse_descriptor d = general;
  int layout = OZR_SPARSE_BY_COLUMNS, columns = 1;
};

template <class T, class I>
int announce(Owner<T, I>& a, Product p, int calls = 100) {
  EXPECT_EQ((Sparse<T, I>::request(a.handle, p.kind, p.op, p.d, p.layout, calls)), OZR_SPARSE_SUCCESS);
  return Sparse<T, I>::optimize(a.handle);
}

// With beta 0 over NaN and with another; both calls must take `road`, if one is named.
template <class T, class I>
void expect_product(Stored<T, I>& a, Product p, const char* road) {
  using S = Sparse<T, I>;
  SCOPED_TRACE(testing::Message() << "kind " << p.kind << ", op " << p.op << ", descriptor " << p.d.type << ' '
                                  << p.d.fill << ' ' << p.d.diagonal << ", layout " << p.layout << ", columns "
                                  << p.columns << ", block size " << a.arrays().bs << ", base " << a.arrays().base);
  // The dense reference: first the matrix that the descriptor makes of the stored entries, then
  // the operation on it. Its sizes are those after the operation: a transposed 64 by 90 matrix has
  // m.rows = 90, the length of y, and m.columns = 64, that of x.
  const auto m = applied(p.op, described(a.dense, p.d, a.arrays().bs));
  const auto x = random_matrix<T>(m.columns, p.columns, 3), product = multiply(m, x);
  const auto scalars = random_vector<T>(2);
  // Counts from its construction on, so it must stand before the calls. Without a named road its
  // count is not looked at.
  const Road taken(road ? road : by_default);
  for (const T beta : {T(0), scalars[1]}) {
    auto y = random_matrix<T>(m.rows, p.columns, 5);
    // With beta 0 the old y must not be read: 0 times NaN is NaN and would stay in the result.
    if (beta == T(0)) std::fill(y.data.begin(), y.data.end(), T(NAN));
    const T alpha = scalars[0] + T(2);
    const auto expected = combined(alpha, product, beta, y);
    Operand<T> b(p.layout, x), c(p.layout, y);
    Dense<T> dot(1, 1);
    ASSERT_EQ(p.kind == mv ? S::mv(p.op, alpha, a.handle, p.d, b.ptr(), beta, c.ptr())
              : p.kind == dotmv
                  ? S::dotmv(p.op, alpha, a.handle, p.d, b.ptr(), beta, c.ptr(), dot.ptr())
                  : S::mm(p.op, alpha, a.handle, p.d, p.layout, b.ptr(), p.columns, b.ld(), beta, c.ptr(), c.ld()),
              OZR_SPARSE_SUCCESS);
    EXPECT_LT(difference(c.matrix(), expected), tolerance<T>(8));
    // The value at index stored.rows must still be NaN after the call, which shows that nothing
    // was written behind the result. Without rows there is nothing to check.
    EXPECT_TRUE(m.rows == 0 || std::isnan(std::real(c.stored.data[c.stored.rows]))) << "written past the result";
    if (p.kind == dotmv) {
      EXPECT_LT(difference(dot, multiply(apply('C', x), expected)), tolerance<T>(100));
    }
  }
  if (road) {
    EXPECT_EQ(taken.runs(), 2) << road;
  }
}

template <class T, class I>
void expect_analysed(Stored<T, I>& a, Product p, const char* road, int calls = 100) {
  ASSERT_EQ(announce(a, p, calls), OZR_SPARSE_SUCCESS);
  expect_product(a, p, road);
}

// Row i has length(i) entries, at column(i, k).
template <class Length, class Column>
Csr<double, int32_t> made_of(int n, Length length, Column column) {
  Csr<double, int32_t> a{n, n, 0, {0}, {}, {}};
  for (int i = 0; i < n; ++i) {
    // Taken modulo n, so that columns past the end wrap around: with n = 200, row 199 and k = 2, a
    // band gives column 1. Rows may thus be unsorted.
    for (int k = 0; k < length(i); ++k) a.index.push_back(column(i, k) % n);
    a.start.push_back(a.index.size());
  }
  a.value = random_vector<double>(a.index.size());
  return a;
}

template <class B>
class Products : public ::testing::Test {
  AllThreads all_;
};
TYPED_TEST_SUITE(Products, SparseBuilds);

TYPED_TEST(Products, CsrInEveryLayoutWithAVector) {
  using T = TypeParam::Element;
  using I = TypeParam::Index;
  // At equal calls the hint decides: esb_calls stay on CSR with SAVE_MEMORY and go to ESB with
  // ALLOW_COPIES. A dotmv forced to diagonals is expected on CSR.
  const struct {
    int kind, calls, hint;
    const char* road;
  } cases[] = {{mv, esb_calls, OZR_SPARSE_SAVE_MEMORY, on_csr},
               {mv, esb_calls, OZR_SPARSE_ALLOW_COPIES, on_esb},
               {mv, dia_calls, OZR_SPARSE_ALLOW_COPIES, on_dia},
               {dotmv, esb_calls, OZR_SPARSE_ALLOW_COPIES, on_esb},
               {dotmv, dia_calls, OZR_SPARSE_ALLOW_COPIES, on_csr}};
  int turn = 0;
  for (const auto& c : cases)
    for (const auto& [rows, cols] : {std::pair{75, 75}, {64, 90}}) {
      if (c.kind == dotmv && rows != cols) continue;
      // turn goes up just for combinations that run. Turns 1 to 4 give 3, 1, 8 and 1 threads, with
      // bases 0, 1, 1 and 0 below; then the pattern repeats.
      const Threads threads(std::array{1, 3, 1, 8}[++turn % 4]);
      Stored<T, I> a({.base = turn / 2 % 2}, rows, cols, 0.03);
      Sparse<T, I>::set_memory_hint(a.handle, c.hint);
      std::vector<Product> all;
      for (const int op : operations) all.push_back({c.kind, op});
      if (rows == cols) all.push_back({c.kind, plain, symmetric(OZR_SPARSE_LOWER)});
      if (rows == cols) all.push_back({c.kind, OZR_SPARSE_TRANSPOSE, symmetric(OZR_SPARSE_FULL)});
      // All products are requested before the first one runs, so a later request must leave the
      // earlier ones in force.
      for (const Product& p : all) ASSERT_EQ(announce(a, p, c.calls), OZR_SPARSE_SUCCESS);
      for_each_width([&] {
        for (const Product& p : all) {
          // With SAVE_MEMORY, a real plain product with a general matrix is expected on the
          // default road. Transposed, symmetric and complex ones are expected on the CSR road.
          const bool on_given_rows =
              !is_complex<T> && c.hint == OZR_SPARSE_SAVE_MEMORY && p.op == plain && p.d.type == OZR_SPARSE_GENERAL;
          expect_product(a, p, on_given_rows ? by_default : c.road);  // their lengths vary
        }
      });
    }
}

TYPED_TEST(Products, BsrWithAVector) {
  using T = TypeParam::Element;
  using I = TypeParam::Index;
  for (const int size : {1, 2, 3, 4, 5, 6, 7, 8, 9, 67})
    for (const int base : {0, 1}) {
      const Threads threads(size == 3 ? 3 : 1);
      const bool mismatched = size == 5;
      // Counted in blocks: size 67 has 2 block rows, or 134 rows. Size 2 has 3 block columns with
      // base 0 and 7 with base 1, so it is once narrower and once wider than its 5 block rows.
      const int rows = size > 9 ? 2 : 5, cols = size == 2 ? 3 + 4 * base : rows;
      Stored<T, I> a({.format = OZR_SPARSE_BSR, .base = base, .block_size = size, .mismatched = mismatched}, rows, cols,
                     0.5);
      int turn = 0;
      for (const auto d : descriptors())
        for (const int op : operations) {
          // Size 3 runs through all descriptors. Other sizes keep the general ones and one turn in
          // four of the rest, shifted by the size: size 1 keeps turns 3, 7 and 11, size 2 keeps 2,
          // 6 and 10. General ones are counted too.
          if (size != 3 && (++turn + size) % 4 != 0 && d.type != OZR_SPARSE_GENERAL) continue;
          const bool stored = d.diagonal == OZR_SPARSE_NON_UNIT;
          // A complex symmetric matrix equals its transpose but not its conjugate transpose, so
          // the latter is served for real numbers alone. The matrix must also be square, with a
          // stored diagonal and no mismatch.
          const bool mirrors =
              stored && (op != OZR_SPARSE_CONJUGATE_TRANSPOSE || !is_complex<T>)&&rows == cols && !mismatched;
          const bool served = d.type == OZR_SPARSE_GENERAL || d.type == OZR_SPARSE_BLOCK_TRIANGULAR ||
                              (d.type == OZR_SPARSE_TRIANGULAR && stored) ||
                              (d.type == OZR_SPARSE_SYMMETRIC && mirrors);
          if (served || (size == 3 && d.type != OZR_SPARSE_HERMITIAN))
            expect_analysed(a, {mv, op, d}, served ? on_bsr : by_default);
        }
    }
}

TYPED_TEST(Products, WithAMatrix) {
  using T = TypeParam::Element;
  using I = TypeParam::Index;
  for (const int size : {1, 3})
    for (const int layout : {OZR_SPARSE_BY_ROWS, OZR_SPARSE_BY_COLUMNS}) {
      const Storage how{size == 1 ? OZR_SPARSE_CSR : OZR_SPARSE_BSR, sizeof(I) == 8, size};
      const char* const road = size == 1 ? "sparse.mm.csr" : "sparse.mm.bsr";
      // Sizes are in blocks, so both formats hold 15 by 15 and 9 by 12 values: at size 3 these are
      // 5 by 5 and 3 by 4 blocks.
      Stored<T, I> square(how, 15 / size, 15 / size, 0.15), wide(how, 9 / size, 12 / size, 0.4);
      {
        const Threads threads(3);
        for (const int op : operations) expect_analysed(wide, {mm, op, general, layout, 7}, road);
        expect_analysed(square, {mm, plain, symmetric(OZR_SPARSE_UPPER), layout, 6}, road);
        if (size == 1) expect_analysed(square, {mm, plain, unit(symmetric(OZR_SPARSE_UPPER)), layout, 6}, by_default);
      }
      if (layout == OZR_SPARSE_BY_COLUMNS) {
        const Threads threads(2);
        Stored<T, I> flat(how, 24 / size, 150 / size, 0.9);
        expect_analysed(flat, {mm, OZR_SPARSE_CONJUGATE_TRANSPOSE, general, layout, 35}, road);
      }
      const Threads one(1);
      // One request, made before the loops, has to serve column counts from 1 to 131.
      ASSERT_EQ(announce(square, {mm, plain, general, layout}), OZR_SPARSE_SUCCESS);
      for_each_width([&] {
        for (const int columns : {1, 2, 3, 5, 8, 11, 17, 23, 37, 50, 64, 70, 90, 100, 131})
          expect_product(square, {mm, plain, general, layout, columns}, road);
      });
    }
}

using Matrix = Given<double, int32_t>;
const auto scattered = [](int i, int k) { return i * i * 7 + k * 11; };

TEST(ProductAnalysis, TheInspectorChoosesTheLayoutByItsSize) {
  const auto band = [](int i, int k) { return i + k; };
  // Three neighbouring columns go to diagonals, three scattered ones to ESB. Lengths from 0 to 6
  // in turn still go to ESB, but a row of 60 among seven of 20 sends the matrix to CSR. In the
  // last case k = 0 and k = 3 both give column i + 2, which rules out diagonals even when they are
  // forced.
  const struct {
    Csr<double, int32_t> a;
    int calls;
    const char* road;
  } cases[] = {
      {made_of(
           200, [](int) { return 3; }, band),
       100, on_dia},
      {made_of(
           200, [](int) { return 3; }, scattered),
       100, on_esb},
      {made_of(
           200, [](int i) { return 10 + i % 3; }, scattered),
       100, on_esb},
      {made_of(
           200, [](int) { return 20; }, [](int, int k) { return k; }),
       100, on_dia},  // each slice reaches past an end of x
      {made_of(
           200, [](int i) { return i % 7; }, scattered),
       100, on_esb},  // its rows go by their lengths
      {made_of(
           200, [](int i) { return i % 8 ? 20 : 60; }, scattered),
       100, on_csr},
      {made_of(
           7, [](int) { return 2; }, band),
       dia_calls, on_csr},
      {made_of(
           30, [](int i) { return i / 8 == 1 ? 0 : 2; }, band),
       dia_calls, on_dia},
      {made_of(
           30, [](int i) { return i / 8 == 1 ? 0 : 2; }, band),
       esb_calls, on_esb},
      {made_of(
           40, [](int) { return 4; }, [](int i, int k) { return i + 2 - k % 3; }),
       dia_calls, on_csr},  // repeats
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    Matrix a(c.a, {});
    expect_analysed(a, {}, c.road, c.calls);
  }
}

// Row 0 has 300,000 entries and the others have one each, 599,999 together. With 12 bytes for
// value and index that is about 7 MB, while padding all rows to the longest would take n * n
// places.
TEST(ProductAnalysis, OneLongRowTakesLittleMemory) {
  constexpr int n = 300'000;
  auto a = made_of(
      n, [](int i) { return i == 0 ? n : 1; }, [](int i, int k) { return i + k; });
  Owner<double, int32_t> h;
  ASSERT_EQ((Sparse<double, int32_t>::create_csr(&h.handle, 0, n, n, a.start.data(), a.start.data() + 1, a.index.data(),
                                                 a.value.data())),
            OZR_SPARSE_SUCCESS);
  // On Linux ru_maxrss is in kilobytes, and it is a peak that never falls. The arrays must
  // therefore be filled before the first reading, or they would count as growth.
  const auto peak = [] {
    rusage use;
    getrusage(RUSAGE_SELF, &use);
    return use.ru_maxrss / 1024;
  };
  const auto before = peak();
  const Threads threads(8);
  EXPECT_EQ(announce(h, {}), OZR_SPARSE_SUCCESS);
  EXPECT_LT(peak() - before, 60) << "MB";
}

TEST(ProductAnalysis, PaddingDoesNotSpreadAnInfinityAndAlphaZeroReadsNoX) {
  // Odd rows hold the odd columns i, i + 2 and i + 4 modulo 48, even rows hold nothing. No entry
  // refers to an even column, so the infinities there can reach y through padding alone, where 0
  // times infinity is NaN. Column 21 is infinite as well, and rows 17, 19 and 21 do use it.
  const auto holes = made_of(
      48, [](int i) { return i % 2 ? 3 : 0; }, [](int i, int k) { return i + 2 * k; });
  std::vector<double> x(48), expected(48), y(48);
  for (int j = 0; j < 48; ++j) x[j] = j % 2 && j != 21 ? 1 : INFINITY;
  Matrix unasked(holes, {});
  for (const int calls : {esb_calls, dia_calls})
    for (const double alpha : {1, 0}) {
      Matrix a(holes, {});
      ASSERT_EQ(announce(a, {}, calls), OZR_SPARSE_SUCCESS);
      ozr_sparse_d_mv_i4(plain, alpha, unasked.handle, general, x.data(), 0, expected.data());
      ozr_sparse_d_mv_i4(plain, alpha, a.handle, general, x.data(), 0, y.data());
      // Equality is tried first because the difference of two equal infinities is NaN, which is
      // not below the bound.
      for (int i = 0; i < 48; ++i) EXPECT_TRUE(y[i] == expected[i] || std::abs(y[i] - expected[i]) < 1e-14) << i;
    }
}

TEST(ProductAnalysis, RepeatedEntriesMeetAnInfinityOneByOne) {
  auto twice = made_of(
      40, [](int) { return 4; }, [](int i, int k) { return i + k / 2; });
  // Each column stands twice in its row, with the values 2 and -1. Taken one by one, twice
  // infinity minus infinity is NaN; merged beforehand, the two would be 1 and give infinity.
  for (size_t p = 0; p < twice.value.size(); ++p) twice.value[p] = p % 2 ? -1 : 2;
  const std::vector<double> x(40, INFINITY);
  for (const int calls : {0, 100, esb_calls, dia_calls}) {
    Matrix a(twice, {});
    if (calls > 0) {
      ASSERT_EQ(announce(a, {}, calls), OZR_SPARSE_SUCCESS);
    }
    std::vector<double> y(40);
    ozr_sparse_d_mv_i4(plain, 1, a.handle, general, x.data(), 0, y.data());
    for (const double v : y) EXPECT_TRUE(std::isnan(v)) << calls << " calls";
  }
}

TEST(ProductAnalysis, RowsWithGapsKeepTheDefaultAndEmptyMatricesAreTaken) {
  Stored<double, int32_t> gaps({.untidy = true}, 20, 20);
  expect_analysed(gaps, {}, by_default);
  expect_analysed(gaps, {mv, OZR_SPARSE_TRANSPOSE}, on_esb, esb_calls);
  // With 0 rows there is no y to write. With 0 columns x is empty, but y must still become beta
  // times y. No road is named, so just the results count.
  for (const auto& [rows, cols] : {std::pair{0, 9}, {9, 0}})
    for (const int format : {OZR_SPARSE_CSR, OZR_SPARSE_BSR})
      for (const int calls : {100, esb_calls, dia_calls}) {
        Stored<double, int32_t> a({format}, rows, cols);
        expect_analysed(a, {}, nullptr, calls);
        expect_analysed(a, {mm, plain, general, OZR_SPARSE_BY_ROWS, 9}, nullptr);
      }
}

TEST(ProductAnalysis, ATransposeWithMostlyEmptyRowsIsNotCopied) {
  std::vector<int32_t> start{0, 1, 2}, index{3, 17};
  // The transpose has 40 rows and 2 entries. y starts as NaN, so its 38 empty rows must be set to
  // 0 as well.
  std::vector<double> value{2, 5}, x{1, 1}, y(40, NAN), expected(40);
  Owner<double, int32_t> a;
  ozr_sparse_d_create_csr_i4(&a.handle, 0, 2, 40, &start[0], &start[1], index.data(), value.data());
  ASSERT_EQ(announce(a, {mv, OZR_SPARSE_TRANSPOSE}), OZR_SPARSE_SUCCESS);
  const Road taken(by_default);
  ozr_sparse_d_mv_i4(OZR_SPARSE_TRANSPOSE, 1, a.handle, general, x.data(), 0, y.data());
  expected[3] = 2, expected[17] = 5;
  EXPECT_EQ(y, expected);
  EXPECT_EQ(taken.runs(), 1);

  const Threads one(1);
  for (const int size : {1, 2}) {
    Stored<double, int32_t> wide({.format = size == 1 ? OZR_SPARSE_CSR : OZR_SPARSE_BSR, .block_size = size}, 4, 80,
                                 0.1);
    for (const int layout : {OZR_SPARSE_BY_ROWS, OZR_SPARSE_BY_COLUMNS})
      expect_analysed(wide, {mm, OZR_SPARSE_TRANSPOSE, general, layout, 6}, by_default);
  }
}

TEST(ProductAnalysis, TheEndsOfRowsMayLieInAnArrayOfTheirOwn) {
  const AllThreads all;
  for (const int format : {OZR_SPARSE_CSR, OZR_SPARSE_BSR}) {
    Stored<double, int32_t> a({.format = format, .block_size = format == OZR_SPARSE_BSR ? 2 : 1}, 20, 20);
    const std::vector<int32_t> first(a.start.begin(), a.start.end() - 1);  // one more start must not be needed
    a.start = first;
    // The exchange clears a.handle, so the owner keeps no destroyed handle while the new one is
    // made.
    Sparse<double, int32_t>::destroy(std::exchange(a.handle, nullptr));
    if (format == OZR_SPARSE_CSR)
      ozr_sparse_d_create_csr_i4(&a.handle, 0, 20, 20, a.start.data(), a.end.data(), a.index.data(), a.values.data());
    else
      ozr_sparse_d_create_bsr_i4(&a.handle, 0, OZR_SPARSE_BY_ROWS, 20, 20, 2, a.start.data(), a.end.data(),
                                 a.index.data(), a.values.data());
    expect_product(a, {mm, plain, general, OZR_SPARSE_BY_COLUMNS, 3}, by_default);
    for (const int layout : {OZR_SPARSE_BY_COLUMNS, OZR_SPARSE_BY_ROWS})
      expect_analysed(a, {mm, plain, general, layout, 9}, format == OZR_SPARSE_CSR ? "sparse.mm.csr" : "sparse.mm.bsr");
    expect_analysed(a, {}, format == OZR_SPARSE_CSR ? on_esb : on_bsr, esb_calls);
  }
}

// A long last row leaves nothing to the threads after its own.
TEST(ProductAnalysis, ThreadsWithoutRowsReadNone) {
  const AllThreads all;
  const Threads threads(8);
  const int n = 8;
  // Row 7 holds 8 of the 15 entries. Its start is the last of the 8 in the page, so a thread that
  // read start[8] would leave the array.
  auto long_last = made_of(
      n, [](int i) { return i == 7 ? 8 : 1; }, [](int i, int k) { return i + k; });
  std::vector<int32_t> end(long_last.start.begin() + 1, long_last.start.end());
  long_last.start.pop_back();
  LastPage page;
  Owner<double, int32_t> a;
  ozr_sparse_d_create_csr_i4(&a.handle, 0, n, n, page.hold(long_last.start), end.data(), long_last.index.data(),
                             long_last.value.data());
  // Keeps the product on CSR, which reads the starts as given and not a copy in another layout.
  ozr_sparse_set_memory_hint_i4(a.handle, OZR_SPARSE_SAVE_MEMORY);
  ASSERT_EQ(announce(a, {}), OZR_SPARSE_SUCCESS);
  const std::vector<double> x(n, 1);
  std::vector<double> y(n);
  const Road taken(on_csr);
  ASSERT_EQ(ozr_sparse_d_mv_i4(plain, 1, a.handle, general, x.data(), 0, y.data()), OZR_SPARSE_SUCCESS);
  EXPECT_EQ(taken.runs(), 1);
  EXPECT_EQ(y[0], long_last.value[0]);
}

TEST(ProductAnalysis, DiagonalsEndWithTheLongestVector) {
  constexpr int32_t end = INT32_MAX;
  // Rows 0 to 2 lie on one diagonal, where the column is the row plus end - 3. Followed down to
  // row 4 it would reach column 2^31, one more than int32_t can hold.
  const Csr<float, int32_t> corner{8, end, 0, {0, 1, 2, 3, 3, 3, 3, 3, 3}, {end - 3, end - 2, end - 1}, {1, 1, 1}};
  Stored<float, int32_t> a({}, corner);
  LastPage page(size_t{1} << 33);
  // 2^33 bytes have room for 2^31 floats. hold returns the place of x[end - 3], so adding 3 and
  // taking off end leads to x[0].
  const float* const x = page.hold(std::vector<float>{7, 8, 9}) + 3 - end;
  std::vector<float> y(8);
  ASSERT_EQ(announce(a, {}, dia_calls), OZR_SPARSE_SUCCESS);
  const Road taken(on_dia);
  ASSERT_EQ(ozr_sparse_s_mv_i4(plain, 1, a.handle, general, x, 0, y.data()), OZR_SPARSE_SUCCESS);
  EXPECT_EQ(y, (std::vector<float>{7, 8, 9, 0, 0, 0, 0, 0}));
  EXPECT_EQ(taken.runs(), 1);
}

TEST(ProductAnalysis, SinglePrecisionAddsUpLongDots) {
  const AllThreads all;
  constexpr int n = 1000000;
  Csr<float, int32_t> identity{n, n, 0, {0}, std::vector<int32_t>(n), std::vector<float>(n, 1)};
  std::iota(identity.index.begin(), identity.index.end(), 0);
  for (int i = 0; i < n; ++i) identity.start.push_back(i + 1);
  std::vector<float> x(n, 1.1f), y(n);
  const ozr_sparse_descriptor symmetric{OZR_SPARSE_SYMMETRIC, OZR_SPARSE_FULL, OZR_SPARSE_NON_UNIT};
  for (const auto& [kind, calls, d] : {std::tuple{dotmv, 0, general},
                                       {dotmv, 1, general},
                                       {dotmv, int{esb_calls}, general},
                                       {int{OZR_SPARSE_SYMGS}, 100, symmetric}}) {
    Owner<float, int32_t> a;
    int32_t* const start = identity.start.data();
    ozr_sparse_s_create_csr_i4(&a.handle, 0, n, n, start, start + 1, identity.index.data(), identity.value.data());
    if (calls == 1) ozr_sparse_set_memory_hint_i4(a.handle, OZR_SPARSE_SAVE_MEMORY);
    ASSERT_EQ(calls ? announce(a, {.kind = kind, .d = d}, calls) : 0, OZR_SPARSE_SUCCESS);
    float dot = 0;
    ASSERT_EQ(ozr_sparse_s_dotmv_i4(plain, 1, a.handle, d, x.data(), 0, y.data(), &dot), OZR_SPARSE_SUCCESS);
    // The sum is about 1.21 million. Floats above 2^20 are 0.125 apart, so a single running sum
    // would add 1.25 there instead of 1.21 and miss the bound by far.
    EXPECT_NEAR(dot / (double(x[0]) * x[0] * n), 1, 1e-5) << kind << ' ' << calls;
  }
}

TEST(ProductAnalysis, AnotherTeamRunsAllParts) {
  const AllThreads all;
  const auto grid = uneven_grid<double, int32_t>();
  for (const int at_analysis : {8, 3}) {
    const Threads threads(8);
    const Switch limit(&core::Switches::team_limit, at_analysis);
    Matrix a(grid, {});
    const Product with_matrix{mm, plain, general, OZR_SPARSE_BY_ROWS, 9};
    ASSERT_EQ(announce(a, {}, dia_calls) + announce(a, {dotmv}, esb_calls) + announce(a, with_matrix), 0);
    // The products get a smaller team than the analysis had, 3 after 8 and 1 after 3, so fewer
    // threads must run all the parts that were cut for the larger one.
    const Switch later(&core::Switches::team_limit, at_analysis == 8 ? 3 : 1);
    expect_product(a, {}, on_dia);
    expect_product(a, {dotmv}, on_esb);
    expect_product(a, with_matrix, "sparse.mm.csr");
  }
}

// Solves and sweeps sort the rows in a private copy, and hang their own data on the general forms.
TEST(ProductAnalysis, SharesAHandleWithOtherRequestsInEitherOrder) {
  const AllThreads all;
  const Threads threads(3);
  auto grid = uneven_grid<cdouble, int32_t>();
  for (int i = 0; i < grid.rows; ++i) {
    // Turns each row around to make it unsorted. The end comes from data(), because the last start
    // equals the size and is no valid index.
    std::reverse(&grid.index[grid.start[i]], grid.index.data() + grid.start[i + 1]);
    std::reverse(&grid.value[grid.start[i]], grid.value.data() + grid.start[i + 1]);
  }
  const auto half = symmetric(OZR_SPARSE_LOWER);
  for (const bool products_first : {true, false}) {
    Given<cdouble, int32_t> a(grid, {.base = 1});
    const auto index = a.index;
    const auto products = [&] {
      ASSERT_EQ(announce(a, {}, dia_calls) + announce(a, {dotmv}, dia_calls) +
                    announce(a, {mv, plain, half}, esb_calls) + announce(a, {mm, plain, half}),
                0);
    };
    if (products_first) products();
    ASSERT_EQ(analyse(a, OZR_SPARSE_TRSV, plain, unit(lower)) + analyse(a, OZR_SPARSE_SYMGS, plain, half), 0);
    if (!products_first) products();
    expect_product(a, {}, on_dia);
    expect_product(a, {dotmv}, on_csr);
    expect_product(a, {mv, plain, half}, on_esb);
    expect_product(a, {mm, plain, half, OZR_SPARSE_BY_COLUMNS, 3}, "sparse.mm.csr");
    expect_product(a, {mv, plain, unit(half)}, by_default);
    expect_solve(a, plain, unit(lower));
    expect_sweep(a, half, cdouble(1));
    EXPECT_EQ(a.index, index);
  }
}

TEST(ProductAnalysis, AFailedAllocationLeavesAUsableHandleAndNoLeak) {
  const Threads threads(2);
  const auto grid = grid_laplacian<double, int32_t>(16, 4);
  core::Switches& switches = *ozr_core_switches();
  const int64_t live = switches.live_blocks;
  const struct {
    int format;
    Product p;
    int calls;
    const char* road;
  } cases[] = {{OZR_SPARSE_CSR, {}, 100, on_dia},
               {OZR_SPARSE_CSR, {dotmv, plain, symmetric(OZR_SPARSE_UPPER)}, esb_calls, on_esb},
               {OZR_SPARSE_CSR, {mm, OZR_SPARSE_TRANSPOSE}, 100, "sparse.mm.csr"},
               {OZR_SPARSE_BSR, {mv, plain, lower}, 100, on_bsr}};
  for (const auto& c : cases)
    for (int64_t n = 1, left = 0; left == 0; ++n) {
      Matrix a(grid, {c.format});
      ozr_sparse_request_i4(a.handle, c.p.kind, c.p.op, c.p.d, c.p.layout, c.calls);
      switches.fail_allocation = n;
      const int status = ozr_sparse_optimize_i4(a.handle);
      left = switches.fail_allocation.exchange(0);
      EXPECT_TRUE(status == OZR_SPARSE_SUCCESS || (left == 0 && status == OZR_SPARSE_NO_MEMORY)) << n;
      // The product must be right after a failure too, but its road is certain just when nothing
      // failed.
      expect_product(a, c.p, left ? c.road : nullptr);
      if (status != OZR_SPARSE_SUCCESS) expect_analysed(a, c.p, c.road, c.calls);
    }
  // The handles are gone by now, so a higher count would be memory that an interrupted optimize
  // lost.
  EXPECT_EQ(switches.live_blocks, live);
}

// One sum in single precision would lose half of its digits.
TEST(ProductAnalysis, KeepsTheDigitsOfEndlessRows) {
  using S = Sparse<float, int32_t>;
  const int32_t n = 1'000'000;
  // The sum comes near 100,000, where floats are 1/128 apart. A single running sum would add
  // 13/128 there, about 0.1016 instead of 0.1, and be wrong by over one percent.
  Csr<float, int32_t> row{1, n, 0, {0, n}, std::vector<int32_t>(n), std::vector<float>(n, 0.1f)};
  std::iota(row.index.begin(), row.index.end(), 0);
  Stored<float, int32_t> a({}, row);
  const std::vector<float> x(n, 1);
  float y = 0;
  announce(a, {.kind = mv});
  S::mv(plain, 1, a.handle, general, x.data(), 0, &y);
  EXPECT_NEAR(y / (0.1 * n), 1, 1e-4);
  announce(a, {.kind = mm});
  S::mm(plain, 1, a.handle, general, OZR_SPARSE_BY_COLUMNS, x.data(), 1, n, 0, &y, 1);
  EXPECT_NEAR(y / (0.1 * n), 1, 1e-4);
}

}  // namespace
}  // namespace ozr::test
