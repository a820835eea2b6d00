// What option letters, sizes and thread counts do at their limits.
#include <sys/mman.h>

#include "common/team.h"
#include "spblas/checks.h"
#include "spblas/formats.h"
#include "spblas/narrow_level1.h"
#include "support/widths.h"

namespace ozr::test {
namespace {

// An empty fixture: the element type is all it carries. TYPED_TEST_SUITE below repeats each test
// of the suite for every type in Elements, which the test reads as TypeParam.
template <class T>
class NarrowLevel1 : public ::testing::Test {};
TYPED_TEST_SUITE(NarrowLevel1, Elements);

TEST(Sparse, ExportsEveryName) {
// The list macro calls this once for each entry, and what follows the name in an entry is dropped.
// The trailing comma makes the expansion an initializer list. Taking an address also makes linking
// fail if a listed function has no definition.
#define ADDRESS(name, ...) reinterpret_cast<const void*>(&ozr_spblas_##name),
  const void* const entries[] = {OZR_SPBLAS_ENTRIES(ADDRESS)};
  // The count is fixed here, so an entry added to or removed from the list needs a new number.
  EXPECT_EQ(std::size(entries), 384u);
}

// y := 2*op(A)*x + 3*y with these letters, which must give what the plain letters give; "" leaves y, "y" only scales.
struct Same {
  // check_same reads descr[1] and descr[3], so descr needs at least four characters. plain_descr
  // isn't looked at if plain_op is "" or "y".
  const char *op, *descr, *plain_op, *plain_descr;
};
template <class Format>
void check_same(const char* name, std::initializer_list<Same> cases) {
  // n must be a multiple of Format::order, since sizes are passed in blocks: with blocks of 3
  // these are 6 / 3 = 2.
  const int64_t n = 6, blocks = n / Format::order;
  const auto dense = square_matrix<cdouble>(n, 0.7);
  const auto x = random_vector<cdouble>(n, 2), y0 = random_vector<cdouble>(n, 3);
  const cdouble alpha = 2, beta = 3;
  for (const Same& s : cases) {
    const bool lower = s.descr[1] == 'l' || s.descr[1] == 'L';
    // The matrix is built once from the odd letters, and both calls read that same object. A
    // fourth letter other than C or c gives indices from one, and a second letter other than L or
    // l gives 'U', so the x in "SxNF" is built like "SUNF".
    const Format a(dense, s.descr[3] == 'C' || s.descr[3] == 'c' ? 0 : 1, lower ? 'L' : 'U');
    // Both results start from the same y0. A case with an empty plain_op therefore expects y0 back
    // without any further step.
    auto found = y0, expected = y0;
    a.mv(s.op, &blocks, &blocks, &alpha, s.descr, x.data(), &beta, found.data());
    // The std::string makes this a comparison of text; two const char* would be compared by
    // address.
    if (std::string(s.plain_op) == "y")
      for (cdouble& v : expected) v *= beta;
    else if (*s.plain_op) a.mv(s.plain_op, &blocks, &blocks, &alpha, s.plain_descr, x.data(), &beta, expected.data());
    // Compared without tolerance: unknown letters must lead to the same arithmetic as the plain
    // ones, not just to a close result.
    EXPECT_EQ(found, expected) << name << " " << s.op << " " << s.descr;
  }
}

TEST(Sparse, UnknownLettersMeanWhatTheFormatSays) {
  // These cases are shared by several formats. What is expected of an unknown letter depends on
  // the format, so the lists below differ where the formats do.
  const Same small_letters{"t", "tlnc", "T", "TLNC"}, other_base{"N", "SUNx", "N", "SUNF"};
  // An unknown op stands for C here, an unknown triangle for U and an unknown diagonal letter for
  // U, that is for ones.
  const Same hermitian{"x", "GxxF", "C", "GLNF"}, upper{"N", "SxNF", "N", "SUNF"}, ones{"N", "SUxF", "N", "SUUF"};
  // An unknown matrix type has two outcomes: csr and csc return without touching y, while coo and
  // dia still multiply it by beta.
  const Same untouched{"N", "xLNF", "", ""}, scaled{"N", "xLNF", "y", ""};
  check_same<CsrFormat<cdouble, int64_t>>("csr", {small_letters, other_base, hermitian, upper, ones, untouched});
  check_same<CscFormat<cdouble, int64_t>>("csc", {small_letters, other_base, hermitian, upper, ones, untouched});
  check_same<CooFormat<cdouble, int64_t>>("coo", {small_letters, other_base, hermitian, upper, ones, scaled});
  // The plain descriptor ends in F although the other one ends in c: the last letter must make no
  // difference to the product of diagonals. The skyline list below does the same.
  check_same<DiaFormat<cdouble, int64_t>>("dia", {{"t", "tlnc", "T", "TLNF"}, hermitian, upper, ones, scaled});
  // Blocks have rules of their own. An unknown op means T for a general matrix but N for a
  // Hermitian one, an unknown triangle means L, an unknown diagonal letter means N, and an unknown
  // type gives the result of "SLNF" whatever the other letters say.
  check_same<BsrFormat<cdouble, int64_t>>("bsr", {small_letters,
                                                  other_base,
                                                  {"x", "GxxF", "T", "GLNF"},
                                                  {"x", "HLNF", "N", "HLNF"},
                                                  {"N", "SxNF", "N", "SLNF"},
                                                  {"N", "SUxF", "N", "SUNF"},
                                                  {"N", "xUUF", "N", "SLNF"}});
  // For a skyline an unknown op means T, an unknown diagonal letter means N, and a general matrix
  // counts as a diagonal of ones: "GLNF" must give what "DLUF" gives.
  check_same<SkyFormat<cdouble, int64_t>>("sky", {{"t", "tlnc", "T", "TLNF"},
                                                  {"x", "TLNF", "T", "TLNF"},
                                                  upper,
                                                  {"N", "SUxF", "N", "SUNF"},
                                                  {"N", "GLNF", "N", "DLUF"}});
}

// One sum over a long row would lose what is small beside it, also below many short ones. By rows its few columns go in
// whole vectors, which must not read beyond x.
TEST(Sparse, LongRows) {
  // Builds rows - 1 short rows of 0 to 2 entries and a last one of n entries, and looks at the
  // last one. The index type comes from the argument, so the same matrix is tried with 32 and 64
  // bits.
  const auto check = []<class I>(I rows) {
    const I n = 2'000'000;
    std::mt19937 random;
    std::vector<I> start{0};
    while (std::ssize(start) < rows) start.push_back(start.back() + random() % 3);
    // The loop above stops at rows starting places; this one more is the end of the last row,
    // which makes rows + 1 pointers.
    start.push_back(start.back() + n);
    std::vector<I> index(start.back());
    // The long row takes n consecutive values of p, wherever it starts, so p % n meets each column
    // once there.
    for (I p = 0; p < start.back(); ++p) index[p] = p % n;
    // With floats a plain running sum drifts. Between 131072 and 262144 neighbouring floats are
    // 1/64 apart, so adding 0.1 (6.4 steps) adds only 6 steps, or 0.09375. That is 6% too little,
    // far outside the tolerance of 1e-4.
    const std::vector<float> values(index.size(), 0.1f);
    const float alpha = 1, beta = 0;
    for (const I columns : {1, 3}) {
      const std::vector<float> x(n * columns, 1);
      std::vector<float> y(rows * columns);
      // The ends of the rows are the starts shifted by one, hence &start[1]. With C the vectors
      // lie by rows, so columns is also the distance from one row of x or y to the next.
      entry::csrmm("N", &rows, &columns, &n, &alpha, "GLNC", values.data(), index.data(), start.data(), &start[1],
                   x.data(), &columns, &beta, y.data(), &columns);
      // The factor is formed in double, so that the expected 200000 doesn't suffer from the
      // rounding that is tested.
      for (I c = 0; c < columns; ++c) EXPECT_NEAR(y[(rows - 1) * columns + c] / (0.1f * double(n)), 1, 1e-4);
    }
  };
  check(int32_t{2});
  check(int64_t{2});
  check(int32_t{2'000'000});
}

// Carries only the element type, so that the symmetric case runs for each of Elements.
template <class T>
class SymmetricRows : public ::testing::Test {};
TYPED_TEST_SUITE(SymmetricRows, Elements);

// The same in a symmetric matrix, with a short row beside the long one.
TYPED_TEST(SymmetricRows, AreSummedWholeIfLong) {
  using T = TypeParam;
  const int64_t n = 1'000'000;
  const std::vector<T> values(n + 1, T(0.1)), x(n, T(1));
  std::vector<int64_t> index(n + 1), start(n + 1, 1);
  // index becomes 0, 0, 1, ..., n - 1: one entry for the first row, then all columns for the last.
  std::iota(index.begin() + 1, index.end(), 0);
  // With the ones from the constructor, start is 0, 1, 1, ..., 1, n + 1. Row 0 has one entry, the
  // rows between have none, and the last row has n.
  start[0] = 0, start[n] = n + 1;
  const T alpha = 1, beta = 0;
  for (const int threads : {1, 4}) {
    const Threads use(threads);
    std::vector<T> y(n);
    entry::csrmv("N", &n, &n, &alpha, "SLNC", values.data(), index.data(), start.data(), &start[1], x.data(), &beta,
                 y.data());
    // Row 0 gets 0.1 from its own diagonal and 0.1 from the mirrored first entry of the last row.
    // A lost mirror image would leave 0.1.
    EXPECT_NEAR(std::real(y[0]), 0.2, 1e-6) << threads;
    // The last row sums n - 1 entries left of the diagonal and the diagonal once: 0.1 * 1000000 =
    // 100000.
    EXPECT_NEAR(std::real(y[n - 1]) / (0.1 * n), 1, 1e-4) << threads;
  }
}

// The same where a million lines add to one place of the result: a full first column, transposed or mirrored.
TEST(Sparse, LongColumns) {
  const int64_t n = 1'000'000;
  const float alpha = 1, beta = 2;
  const std::vector<float> values(n, 0.1f);
  const AllThreads all;
  for (const int64_t base : {0, 1})
    for (const int64_t columns : {1, 3}) {
      // The base decides the layout as well: from zero the vectors lie by rows and ld is their
      // number, from one they lie by columns and ld is n.
      const bool by_rows = base == 0;
      const int64_t ld = by_rows ? columns : n;
      // Every line has one entry, and all of them name the first place. Read as rows this is a
      // full first column, read as columns a full first row.
      const std::vector<int64_t> index(n, base);
      std::vector<int64_t> start(n + 1);
      // Line i holds just entry i, so the pointers count up from the base and the last one is n +
      // base.
      std::iota(start.begin(), start.end(), base);
      const std::vector<float> x(n * columns, 1);
      const auto check = [&](const auto& multiply, const char* op, const char* type) {
        const std::string descr = std::string(type) + (by_rows ? "NC" : "NF");
        for (const int threads : {1, 3}) {
          const Threads use(threads);
          std::vector<float> y(n * columns, 1);
          multiply(op, &n, &columns, &n, &alpha, descr.c_str(), values.data(), index.data(), start.data(), &start[1],
                   x.data(), &ld, &beta, y.data(), &ld);
          for (int64_t c = 0; c < columns; ++c)
            EXPECT_NEAR(y[by_rows ? c : c * n] / (2 + 0.1f * double(n)), 1, 1e-4) << op << descr << threads;
        }
      };
      // The entries are called with several element and index types in this file. Wrapped in a
      // generic lambda, the choice among them waits until the arguments of the call are known.
      const auto csr = [](auto... a) { entry::csrmm(a...); };
      const auto csc = [](auto... a) { entry::cscmm(a...); };
      check(csr, "T", "GL");
      // The same column stored as the lower triangle of a symmetric matrix: the mirrored entries
      // (0, i) all add to the first row, and the diagonal entry counts once.
      check(csr, "N", "SL");
      check(csc, "N", "GL");
      check(csc, "N", "SU");
    }
}

// Many rows and a short result: its threads read the matrix once for all vectors.
TEST(Sparse, ShortResultsOfSeveralVectors) {
  const int64_t m = 1'000'000, k = 2, columns = 4;
  const float alpha = 1, beta = 2;
  const std::vector<float> values(m, 0.1f);
  std::vector<int64_t> index(m), start(m + 1);
  // From one: the rows name columns 1 and 2 in turn, so each of the two results sums half a
  // million entries.
  for (int64_t i = 0; i < m; ++i) index[i] = 1 + i % 2;
  std::iota(start.begin(), start.end(), 1);
  std::vector<float> x(m * columns), y(k * columns, 1);
  // Vector c is filled with the value c, so that a result put in the wrong vector shows.
  for (int64_t c = 0; c < columns; ++c) std::fill_n(&x[c * m], m, float(c));
  const Threads use(8);
  entry::csrmm("T", &m, &columns, &k, &alpha, "GLNF", values.data(), index.data(), start.data(), &start[1], x.data(),
               &m, &beta, y.data(), &k);
  // i / k is a whole-number division and gives the vector. For c = 3 the sum is 2 + 500000 * 0.1 *
  // 3 = 150002; for c = 0 only beta's 2 is left.
  for (int64_t i = 0; i < k * columns; ++i) EXPECT_NEAR(y[i] / (2 + 0.05f * double(m) * double(i / k)), 1, 1e-4) << i;
}

// No old value, not even one that is not a number, outlives a factor of zero.
TEST(Sparse, ZeroFactors) {
  const int64_t n = 12;
  const auto dense = square_matrix<double>(n, 0.5);
  const double zero = 0, nan = std::nan("");
  // x holds no numbers either, so a product that computed 0 * x instead of leaving x out would
  // show it.
  const std::vector<double> x(n, nan), zeros(n, 0.0);
  const auto check = [&](const auto& a, int64_t m) {
    for (const char* op : {"N", "T"}) {
      std::vector<double> y(n, nan);
      a.mv(op, &m, &m, &zero, "TLNF", x.data(), &zero, y.data());
      // A NaN equals nothing, not even itself, so one that is left anywhere makes this fail.
      EXPECT_EQ(y, zeros);
      y.assign(n, nan);
      a.sv(op, &m, &zero, "TLNF", x.data(), y.data());
      EXPECT_EQ(y, zeros);
    }
  };
  check(CsrFormat<double, int64_t>(dense, 1, 'L'), n);
  check(CooFormat<double, int64_t>(dense, 1, 'L'), n);
  check(DiaFormat<double, int64_t>(dense, 1, 'L'), n);
  // Blocks have order 3 here, and the size is passed in blocks: 12 / 3 = 4.
  check(BsrFormat<double, int64_t>(dense, 1, 'L'), n / 3);
  check(SkyFormat<double, int64_t>(dense, 1, 'L'), n);
}

TEST(Sparse, EmptySizes) {
  const int64_t none = 0, one = 1;
  const double alpha = 1, beta = 0;
  double y = 5;
  const BsrFormat<double, int64_t> bsr(Dense<double>(3, 3), 1, 'L');
  const SkyFormat<double, int64_t> sky(Dense<double>(3, 3), 1, 'L');
  // One row but no columns: the call must return before it applies beta, otherwise the zero would
  // wipe out the 5. y can stand in for the operand because nothing may be read from it.
  bsr.mv("N", &one, &none, &alpha, "GLNF", &y, &beta, &y);
  sky.mv("N", &one, &none, &alpha, "TLNF", &y, &beta, &y);
  entry::csrmv("T", &none, &none, &alpha, "GLNF", &y, &none, &none, &none, &y, &beta, &y);
  EXPECT_EQ(y, 5);
  // Transposed, the result has as many elements as the matrix has columns. No rows but one column
  // leave one element, which must still be multiplied by beta = 0.
  entry::csrmv("T", &none, &one, &alpha, "GLNF", &alpha, &none, &none, &none, &alpha, &beta, &y);
  EXPECT_EQ(y, 0);
}

// Rows may be stored in any order, and empty ones have any pointers.
TEST(Sparse, LastRowBeforeTheFirst) {
  // Offsets count from pntrb[0], here 1, so the first row of blocks holds entry 0. The second is
  // empty and its pointers of 0 lie before that; taken for the smallest offset or used as a place,
  // they would lead to the wrong block.
  const int64_t m = 2, n = 2, lb = 2, ld = 4, column[] = {1}, pntrb[] = {1, 0}, pntre[] = {2, 0};
  const double a[] = {1, 2, 3, 4}, one = 1, zero = 0;
  const std::vector<double> x(8, 1.0);
  std::vector<double> y(8, 7.0);
  entry::bsrmm("N", &m, &n, &m, &lb, &one, "GLNF", a, column, pntrb, pntre, x.data(), &ld, &zero, y.data(), &ld);
  // With F a block lies by columns, so 1, 2, 3, 4 is the block with rows (1, 3) and (2, 4), and
  // times ones it gives 4 and 6. By rows it would be 3 and 7. The empty row must overwrite the old
  // 7 with zeros, since beta is zero.
  EXPECT_EQ(y, (std::vector<double>{4, 6, 0, 0, 4, 6, 0, 0}));
}

// A matrix without rows needs none of its arrays.
TEST(Sparse, NoRows) {
  const int64_t none = 0, k = 3, lb = 2;
  const double one = 1, two = 2;
  const int64_t* const index = nullptr;
  const double* const val = nullptr;
  for (const char* descr : {"TLNC", "TUNF", "TLUF", "DLNC"})
    for (const char* op : {"N", "T"})
      for (const auto& [m, n] : {std::array<int64_t, 2>{0, 0}, {0, 1}, {0, 5}, {-1, 1}, {-1, 5}}) {
        SCOPED_TRACE(::testing::Message() << op << descr << m << " " << n);
        // At least k elements are kept even for n = 0, so that c is a real address and a stray
        // write is seen among the sevens.
        std::vector<double> y(k * std::max<int64_t>(n, 1), 7), expected = y;
        double* const c = y.data();
        // The leading dimension stays at least 1 although n may be 0.
        const int64_t ld = std::max<int64_t>(n, 1);
        entry::csrsm(op, &m, &n, &one, descr, val, index, index, index, c, &ld, c, &ld);
        entry::cscsm(op, &m, &n, &one, descr, val, index, index, index, c, &ld, c, &ld);
        entry::bsrsm(op, &m, &n, &lb, &one, descr, val, index, index, index, c, &ld, c, &ld);
        entry::coosm(op, &m, &n, &one, descr, val, index, index, &none, c, &ld, c, &ld);
        entry::diasm(op, &m, &n, &one, descr, val, &none, index, &none, c, &ld, c, &ld);
        entry::skysm(op, &m, &n, &one, descr, val, index, c, &ld, c, &ld);
        entry::bsrsv(op, &m, &lb, &one, descr, val, index, index, index, c, c);
        EXPECT_EQ(y, expected);
      }
  // Both calls multiply y by 2 in turn: 7 becomes 14, then 28. The operand is null as well,
  // because a matrix without rows has no element to take from it.
  std::vector<double> y(k, 7);  // the result of the transpose has rows
  entry::csrmv("T", &none, &k, &one, "GLNF", val, index, index, index, val, &two, y.data());
  entry::coomv("T", &none, &k, &one, "GLNF", val, index, index, &none, val, &two, y.data());
  EXPECT_EQ(y, std::vector<double>(k, 28));
}

// A diagonal matrix that isn't square: rows without a diagonal entry only see beta.
TEST(Sparse, LongDiagonal) {
  const int64_t m = 5, k = 3;
  const double alpha = 1, beta = 2;
  const auto dense = random_matrix<double>(m, k);
  const std::vector<double> x(k, 1.0);
  for (const char* descr : {"DLUF", "DLNF"}) {
    // beta * 1 = 2 is the whole result for rows 3 and 4, which have no diagonal entry. z and w
    // start as copies of y, one for each of the other formats.
    std::vector<double> expected(m, 2.0), y(m, 1.0), z = y, w = y;
    // With U the stored diagonal is ignored and one is added for each of the three columns.
    for (int i = 0; i < k; ++i) expected[i] += descr[2] == 'U' ? 1 : dense(i, i);
    DiaFormat<double, int64_t>(dense, 1, 'L').mv("N", &m, &k, &alpha, descr, x.data(), &beta, y.data());
    CooFormat<double, int64_t>(dense, 1, 'L').mv("N", &m, &k, &alpha, descr, x.data(), &beta, z.data());
    CsrFormat<double, int64_t>(dense, 1, 'L').mv("N", &m, &k, &alpha, descr, x.data(), &beta, w.data());
    EXPECT_LE(difference(y, expected), 1e-15);
    EXPECT_LE(difference(z, expected), 1e-15);
    EXPECT_LE(difference(w, expected), 1e-15);
  }
  // The result of the transpose is short: other rows than the first two have no place in it.
  const AllThreads all;
  const Threads use(4);
  // The entries are (0, 0) = 2, (1, 1) = 3 and (999, 0) = 5. The last lies off the diagonal and
  // its row is far beyond the result of two rows, so it must neither be added nor written
  // anywhere.
  const int64_t rows = 1000, columns = 2, count = 3, row[] = {0, 1, 999}, column[] = {0, 1, 0};
  const double value[] = {2, 3, 5};
  const std::vector<double> b(rows * columns, 1.0);
  std::vector<double> c(columns * columns);
  entry::coomm("T", &rows, &columns, &columns, &alpha, "DLNC", value, row, column, &count, b.data(), &columns, &beta,
               c.data(), &columns);
  // By rows: the first row is 2 for both vectors, the second 3. c starts at zero, so beta adds
  // nothing.
  EXPECT_EQ(c, (std::vector<double>{2, 2, 3, 3}));
}

// Ones on the diagonal count also where threads have lines whose entries all lie in one far row of the result.
TEST(Sparse, OnesOfLinesThatReachElsewhere) {
  const int64_t n = 4000, lb = 2, blocks = n / lb, middle = n / 2;
  const double one = 1, zero = 0;
  const AllThreads all;
  const Threads use(4);
  for (const int64_t columns : {1, 3}) {
    const std::vector<double> values(n * lb, 1.0), x(n * columns, 1.0);
    // Every row has its one entry in the middle column. Rows above the middle have it in the upper
    // triangle, where it counts for nothing, yet their implied ones must still reach the result.
    const std::vector<int64_t> index(n, middle), block_index(blocks, middle / lb);
    std::vector<int64_t> start(n + 1);
    std::iota(start.begin(), start.end(), 0);
    std::vector<double> y(n * columns), z = y, expected(n * columns, 1.0);
    // The middle element gets its own one and an entry from each of the 1999 rows below: 2000. The
    // stored diagonal entry of the middle row gives way to the implied one.
    std::fill_n(&expected[middle * columns], columns, double(n - middle));
    entry::csrmm("T", &n, &columns, &n, &one, "TLUC", values.data(), index.data(), start.data(), &start[1], x.data(),
                 &columns, &zero, y.data(), &columns);
    EXPECT_EQ(y, expected) << columns;
    // In blocks, the 999 rows of blocks below the middle add 1998 to both elements of the middle
    // block. Each has its implied one, and only the first also gets the entry below the diagonal
    // within the block: 2000 and 1999.
    std::fill_n(&expected[(middle + 1) * columns], columns, double(n - middle - 1));
    entry::bsrmm("T", &blocks, &columns, &blocks, &lb, &one, "TLUC", values.data(), block_index.data(), start.data(),
                 &start[1], x.data(), &columns, &zero, z.data(), &columns);
    EXPECT_EQ(z, expected) << columns;
  }
}

// A symmetric matrix that isn't square: what lies beyond the square has no place in the result.
TEST(Sparse, LongSymmetric) {
  const int64_t order = 6, n = 2, ld = 20;
  const double one = 1, zero = 0;
  const auto x = random_matrix<double>(ld, n, 2);
  // The type_identity only carries the type of the format; a format itself can't be made before
  // its matrix is known.
  const auto check = [&]<class Format>(std::type_identity<Format>, const char* op, const char* descr, int64_t rows,
                                       int64_t columns) {
    const auto multiply = [&](int64_t m, int64_t k) {
      Dense<double> a(m, k);
      // a(i, j) depends on i + j alone. So the leading square is symmetric and the same for every
      // size, and only the part beyond it differs between the two products.
      for (int64_t j = 0; j < k; ++j)
        for (int64_t i = 0; i < m; ++i) a(i, j) = 1 + i + j;
      // The matrix is filled by elements, but the calls count in blocks. This must come after the
      // loops: 12 becomes 4 for blocks of order 3.
      m /= Format::order;
      k /= Format::order;
      // The sevens below the result are compared too, so a write beyond the six rows shows, even
      // if the six are right.
      std::vector<double> y(ld * n, 7.0);
      Format(a, 1, descr[1]).mm(op, &m, &n, &k, &one, descr, x.ptr(), &ld, &zero, y.data(), &ld);
      return y;
    };
    EXPECT_LE(difference(multiply(rows, columns), multiply(order, order)), 1e-14) << op << descr;
  };
  const auto check_both = [&](auto format) {
    check(format, "N", "SUNF", order, 12);
    check(format, "C", "HLNF", 12, order);
  };
  check_both(std::type_identity<CsrFormat<double, int64_t>>());
  check_both(std::type_identity<CooFormat<double, int64_t>>());
  check_both(std::type_identity<DiaFormat<double, int64_t>>());
  check_both(std::type_identity<BsrFormat<double, int64_t>>());
}

// Readable memory ends with the last block.
TEST(Sparse, NothingBehindTheBlocks) {
  // mprotect takes only addresses on a page boundary. Where pages are larger than 4096 bytes it
  // refuses, and the ASSERT below ends the test.
  const int64_t page = 4096, one = 1, order = 5, n = 8, start[] = {1, 2};
  const cfloat alpha = 1, beta = 0;
  void* const pages = mmap(nullptr, 2 * page, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  ASSERT_NE(pages, MAP_FAILED);
  char* const end = static_cast<char*>(pages) + page;
  ASSERT_EQ(mprotect(end, page, PROT_NONE), 0);
  // 25 numbers of 8 bytes end exactly at the protected page. A vector load that reaches past the
  // last one stops the program with a fault instead of passing unnoticed.
  cfloat* const block = reinterpret_cast<cfloat*>(end) - order * order;
  std::fill_n(block, order * order, alpha);
  const std::vector<cfloat> b(order * n, 1);
  std::vector<cfloat> c(order * n);
  // one serves as the number of rows and columns of blocks and also as the index array, whose only
  // entry names column 1. Each result is a sum of five ones.
  entry::bsrmm("T", &one, &n, &one, &order, &alpha, "GLNF", block, &one, start, start + 1, b.data(), &order, &beta,
               c.data(), &order);
  EXPECT_EQ(c, std::vector<cfloat>(order * n, 5));
  munmap(pages, 2 * page);
}

// The arrays of some rows of a larger matrix, passed as they are.
TEST(Sparse, BlockOfRows) {
  const int64_t rows = 400, first = 250, m = 150, n = 4;
  const auto a = random_sparse<double, int64_t>(rows, 90, 0.5, 3);
  const auto b = random_matrix<double>(n, 90, 4);  // by rows
  const double one = 1, zero = 0;
  std::vector<double> all(rows * n), some(m * n);
  const Threads use(4);
  const auto multiply = [&](const int64_t& from, const int64_t& count, std::vector<double>& c) {
    // Values and indices are moved to the first row wanted, but the row pointers keep the numbers
    // of the large matrix. The routine must therefore count from the first pointer it gets: row i
    // begins at start[from + i] - start[from].
    const int64_t skip = a.start[from];
    entry::csrmm("N", &count, &n, &a.columns, &one, "GLNC", a.value.data() + skip, a.index.data() + skip,
                 a.start.data() + from, a.start.data() + from + 1, b.ptr(), &n, &zero, c.data(), &n);
  };
  multiply(0, rows, all);
  multiply(first, m, some);
  // Equal to the last bit: a row must not depend on which rows are passed with it or how threads
  // share them.
  EXPECT_EQ(some, std::vector<double>(all.begin() + first * n, all.end()));
}

// One result for all threads needs work memory, and solves need many right-hand sides to be worth a team.
TEST(Sparse, TeamsOnlyWhereTheyPay) {
  const Threads use(4);
  const double one = 1, zero = 0;
  const auto transposed = [&](int64_t n) {
    // Made before the call and read after it, so that only this product counts. The last line of
    // the test relies on that: it expects 0 after an earlier run has given 1.
    const Road shared("spblas.shared_result");
    const auto a = random_sparse<double, int64_t>(n, n, 0.05, 1, 0);
    const auto x = random_matrix<double>(n, 1);
    Dense<double> y(n, 1);
    entry::csrmv("T", &n, &n, &one, "GLNC", a.value.data(), a.index.data(), a.start.data(), a.start.data() + 1, x.ptr(),
                 &zero, y.ptr());
    EXPECT_LE(difference(y, multiply(test::apply('T', a.dense()), x)), 1e-13);
    return shared.runs();
  };
  EXPECT_EQ(transposed(800), 0);
  EXPECT_EQ(transposed(1000), 1);
  // With allocation failing, the large product must do without the shared result. The comparison
  // inside transposed still demands the right numbers.
  const Switch fail(&core::Switches::fail_allocation, 1);
  EXPECT_EQ(transposed(1000), 0);
}

// Triples that come by rows give what compressed rows give, also where threads meet inside a row, rows are empty, and
// memory runs out.
TEST(Sparse, TriplesByRows) {
  const AllThreads all;
  const int64_t n = 300, columns = 9;
  const double alpha = 2, beta = -1;
  auto dense = square_matrix<double>(n, 0.7);
  for (double& v : dense.data) v /= 100;  // solves must not grow
  // These rows keep nothing but a 3 on the diagonal; the next line takes that away again in rows 1
  // and 299, the last one among them.
  for (const int64_t empty : {0, 1, 150, 299})
    for (int64_t j = 0; j < n; ++j) dense(empty, j) = j == empty ? 3 : 0;
  dense(1, 1) = dense(299, 299) = 0;  // no entry at all: only solves with a diagonal of ones take them
  const CsrFormat<double, int64_t> rows(dense, 0, 'L');
  std::vector<int64_t> row;
  // Undoes the compression: row i is repeated once for each of its entries, so that row, rows.indx
  // and rows.val form triples in order of rows.
  for (int64_t i = 0; i < n; ++i) row.insert(row.end(), rows.start[i + 1] - rows.start[i], i);
  const int64_t count = row.size();
  ASSERT_GT(count, 40000);  // worth a team
  const auto x = random_vector<double>(n * columns, 2), y0 = random_vector<double>(n * columns, 3);
  for (const Letters& l : {Letters{'N', "GLNC"}, {'T', "GLNC"}, {'N', "SLNC"}, {'T', "TUNC"}, {'N', "TLUC"}})
    for (const int failing : {0, 1, 2, 3}) {
      // The references come from compressed rows before any allocation is made to fail.
      auto expected = y0, solved = y0;
      rows.mm(&l.op, &n, &columns, &n, &alpha, l.descr.c_str(), x.data(), &columns, &beta, expected.data(), &columns);
      rows.sm(&l.op, &n, &columns, &alpha, "TLUC", x.data(), &columns, solved.data(), &columns);
      on_each_team([&] {
        auto y = y0, z = y0;
        {
          const Switch fail(&core::Switches::fail_allocation, failing);
          entry::coomm(&l.op, &n, &columns, &n, &alpha, l.descr.c_str(), rows.val.data(), row.data(), rows.indx.data(),
                       &count, x.data(), &columns, &beta, y.data(), &columns);
        }
        const Switch fail(&core::Switches::fail_allocation, failing);
        // Solves use "TLUC" whatever the letters of the product are: with ones implied, the rows
        // without entries don't matter.
        entry::coosm(&l.op, &n, &columns, &alpha, "TLUC", rows.val.data(), row.data(), rows.indx.data(), &count,
                     x.data(), &columns, z.data(), &columns);
        EXPECT_LE(difference(y, expected), 1e-13) << l.op << l.descr << " " << failing;
        EXPECT_LE(difference(z, solved), 1e-13) << l.op << " " << failing;
      });
    }
}

// Rows of a skyline reach into those of other threads, and memory may run out for some or all.
TEST(Sparse, SkylinesOnSeveralThreads) {
  const int64_t m = 400;
  // Few entries are enough: a skyline row runs from its first entry to the diagonal, so even a
  // sparse matrix has long rows that reach far.
  const auto dense = square_matrix<cdouble>(m, 0.02);
  for (const Letters& l : {Letters{'N', "HLNF"}, {'T', "TLNF"}, {'N', "AUNF"}, {'N', "TLUF"}}) {
    const SkyFormat<cdouble, int64_t> a(dense, 1, l.descr[1]);
    for (const int64_t n : {1, 11})
      for (const int failing : {0, 1, 5})
        for_each_width([&] {
          check_product(l, dense, n, [&](auto alpha, auto b, int64_t ldb, auto beta, auto c, int64_t ldc) {
            // Set inside the callback, so the failure is confined to the product and doesn't reach
            // the allocations of the check around it.
            const Switch fail(&core::Switches::fail_allocation, failing);
            a.mm(&l.op, &m, &n, &m, alpha, l.descr.c_str(), b, &ldb, beta, c, &ldc);
          });
        });
  }
}

// What isn't stored must not turn an infinite operand into no number.
TEST(Sparse, SkylinesWithoutDiagonal) {
  // The pointers give lengths 0, 1 and 2, and each row ends at its diagonal. So 5 is the entry (2,
  // 2), 3 is (3, 2) and 2 is (3, 3), while the first diagonal entry isn't stored.
  const int64_t m = 3, pntr[] = {1, 1, 2, 4};  // an empty row, 5, and 3 2
  const double val[] = {5, 3, 2}, one = 1, zero = 0, infinite = std::numeric_limits<double>::infinity();
  for (const int64_t n : {1, 3}) {
    std::vector<double> x, triangle, antisymmetric, y(m * n);
    for (int64_t c = 0; c < n; ++c) {
      x.insert(x.end(), {infinite, 1, infinite});
      // The first row must stay 0 though its operand is infinite, the second is 5 * 1, and the
      // third is 3 * 1 + 2 * infinity.
      triangle.insert(triangle.end(), {0, 5, infinite});
      // Only 3 and its mirror image -3 count, the diagonal doesn't: the second row is -3 *
      // infinity and the third 3 * 1. Multiplying the infinite third operand by a zero diagonal
      // would give no number.
      antisymmetric.insert(antisymmetric.end(), {0, -infinite, 3});
    }
    entry::skymm("N", &m, &n, &m, &one, "TLNF", val, pntr, x.data(), &m, &zero, y.data(), &m);
    EXPECT_EQ(y, triangle);
    entry::skymm("N", &m, &n, &m, &one, "ALNF", val, pntr, x.data(), &m, &zero, y.data(), &m);
    EXPECT_EQ(y, antisymmetric);
  }
}

// A result of several blocks: entries near the diagonal mostly reach a thread's own rows, scattered ones anybody's.
TEST(Sparse, SharedResultOfManyBlocks) {
  const int64_t n = 9000, per_row = 5;
  const double alpha = 2, beta = -1;
  const auto value = random_vector<double>(n * per_row, 1);
  for (const int64_t distance : {3, 1777}) {
    std::vector<int64_t> start(n + 1), index(n * per_row);
    for (int64_t i = 0; i <= n; ++i) start[i] = i * per_row;
    // The five entries of row i lie at i - 2d, i - d, i, i + d and i + 2d, wrapped around at the
    // edges. Adding n first keeps the dividend positive, since % would give a negative index for i
    // = 0.
    for (int64_t p = 0; p < n * per_row; ++p) index[p] = (n + p / per_row + (p % per_row - 2) * distance) % n;
    for (const Letters& l : {Letters{'T', "GLNC"}, {'N', "SLNC"}, {'N', "SUUC"}})
      for (const int64_t columns : {1, 43, 75}) {
        const auto x = random_vector<double>(n * columns, 2), y0 = random_vector<double>(n * columns, 3);
        std::vector<double> alone;
        const Road shared("spblas.shared_result");
        on_each_team([&] {
          auto y = y0;
          const int64_t *first = start.data(), *end = first + 1;
          if (columns == 1)
            entry::csrmv(&l.op, &n, &n, &alpha, l.descr.c_str(), value.data(), index.data(), first, end, x.data(),
                         &beta, y.data());
          else
            entry::csrmm(&l.op, &n, &columns, &n, &alpha, l.descr.c_str(), value.data(), index.data(), first, end,
                         x.data(), &columns, &beta, y.data(), &columns);
          // The first team's result becomes the reference for the later ones, so that any
          // difference comes from how the work is shared.
          if (alone.empty()) alone = y;
          EXPECT_LE(difference(y, alone), 1e-13) << l.op << l.descr << " " << distance << " " << columns;
        });
        // Columns enough for most of the threads are dealt out, unless the band is narrow.
        EXPECT_EQ(shared.runs(), columns == 75 && distance > 3 ? 1 : 2);
      }
  }
}

// Threads of a caller's own team each make a call, which may start teams inside.
TEST(Sparse, InsideParallelRegions) {
  const AllThreads all;
  const int64_t n = 90;
  const double one = 1, zero = 0;
  const auto a = random_sparse<double, int64_t>(n, n, 0.2, 1, 0);
  const auto x = random_matrix<double>(n, 1), expected = multiply(test::apply('T', a.dense()), x);
  std::vector<Dense<double>> results(3, Dense<double>(n, 1));
  run_team(3, [&](Team team) {
    // Steps by the size of the team, so all three results are computed even if fewer than three
    // threads are granted. Each result belongs to one thread; the matrix and x are only read.
    for (int i = team.rank; i < 3; i += team.size)
      entry::csrmv("T", &n, &n, &one, "GLNC", a.value.data(), a.index.data(), a.start.data(), a.start.data() + 1,
                   x.ptr(), &zero, results[i].ptr());
  });
  for (const auto& y : results) EXPECT_LE(difference(y, expected), 1e-13);
}

TEST(Sparse, SolvesOfManyColumns) {
  const Threads use(4);
  const auto dense = square_matrix<double>(12, 0.5);
  for (const char* descr : {"TLNC", "TUNF"}) {
    const Letters l{'T', descr};
    const CooFormat<double, int64_t> a(dense, descr[3] == 'C' ? 0 : 1, descr[1]);
    // 2103 columns can't be dealt out evenly to four threads, so shares of unequal length are
    // covered too.
    const int64_t m = 12, n = 2103;
    check_solve(l, dense, n, [&](auto alpha, auto b, int64_t ldb, auto c, int64_t ldc) {
      a.sm(&l.op, &m, &n, alpha, descr, b, &ldb, c, &ldc);
    });
  }
}

// Columns go together through copies, or where they lie if they are few or memory is short. A diagonal may be mostly
// imaginary.
template <class Format>
void check_solves_together(Dense<cdouble> dense) {
  const int64_t m = dense.rows;
  // Every second diagonal entry is multiplied by 0.2 + i, which turns a real one mostly imaginary,
  // so a division that looks at the real part alone would be far off. The matrix is taken by
  // value, and the next format gets it unchanged.
  for (int64_t i = 0; i < m; i += 2) dense(i, i) *= cdouble(0.2, 1);
  for (const Letters& l : {Letters{'N', "TLNF"}, {'T', "TLNF"}, {'C', "TUNF"}, {'N', "TUUF"}, {'C', "DLNF"}}) {
    // Built anew for each set of letters, because the stored triangle must be the one that the
    // descriptor names.
    const Format a(dense, 1, l.descr[1]);
    for (const int64_t n : {2, 3, 4, 6, 11})
      for (const int failing : {0, 1, 2})
        for_each_width([&] {
          check_solve(l, dense, n, [&](auto alpha, auto b, int64_t ldb, auto c, int64_t ldc) {
            // Lives only as long as the solve, so the matrix and the check itself still get their
            // memory.
            const Switch fail(&core::Switches::fail_allocation, failing);
            a.sm(&l.op, &m, &n, alpha, l.descr.c_str(), b, &ldb, c, &ldc);
          });
        });
  }
}
TEST(Sparse, SolvesOfSomeColumns) {
  const auto dense = square_matrix<cdouble>(30, 0.05);
  check_solves_together<DiaFormat<cdouble, int64_t>>(dense);
  check_solves_together<SkyFormat<cdouble, int64_t>>(dense);
}

// Also backwards: a negative step stays one.
TYPED_TEST(NarrowLevel1, KeepsSteps) {
  using T = TypeParam;
  const int32_t n = 3, forward = 1, backward = -1, two = 2;
  const T alpha = T(2);
  const std::vector<T> x = {T(1), T(2), T(3)};
  std::vector<T> y(5, T(10));
  // With step -1 x is read from its end, so 3, 2, 1 go to places 0, 2 and 4. Without its sign the
  // 32-bit step would be 4294967295.
  spblas::copy_shim(&n, x.data(), &backward, y.data(), &two);
  EXPECT_EQ(y, (std::vector<T>{T(3), T(10), T(2), T(10), T(1)}));
  spblas::axpy_shim(&n, &alpha, x.data(), &forward, y.data(), &two);
  spblas::scal_shim(&n, &alpha, y.data(), &two);
  // axpy makes 3 + 2, 2 + 4 and 1 + 6, and scal doubles 5, 6 and 7. The tens between them show
  // that step 2 skips those places.
  EXPECT_EQ(y, (std::vector<T>{T(10), T(10), T(12), T(10), T(14)}));
}

// What a triangle leaves out must not turn an infinite operand into no number, nor must the diagonal, which counts
// once.
TEST(Triples, OutsideTheTriangleMeetNoOperand) {
  const int64_t n = 3, count = 6, row[] = {1, 1, 1, 2, 3, 3}, column[] = {1, 2, 3, 2, 2, 3};
  const double val[] = {2, 3, 4, 5, 6, 7}, one = 1, infinite = std::numeric_limits<double>::infinity();
  // The infinite element belongs to column 1, or to row 1 if transposed. Entries (1, 2) and (1, 3)
  // are left out of the lower triangle; multiplied by zero instead of skipped, they would bring
  // NaN into the second and third result.
  const double x[] = {infinite, 1, 10};
  const struct {
    const char *op, *descr;
    std::vector<double> expected;
  } cases[] = {{"N", "DLNF", {infinite, 5, 70}},
               {"N", "TUNF", {infinite, 5, 70}},
               {"T", "TLNF", {infinite, 65, 70}},
               {"N", "SLNF", {infinite, 65, 76}}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.descr);
    std::vector<double> y(n);
    entry::coomv(c.op, &n, &n, &one, c.descr, val, row, column, &count, x, &one, y.data());
    EXPECT_EQ(y, c.expected);
  }
}

// Row 1 has its diagonal twice, row 2 none: an infinite operand must not meet a zero there.
TEST(Rows, OnADiagonalAddUpAndMeetNoOperandWithoutEntry) {
  // The first row holds 3 off the diagonal and the parts 2 and i on it, the second only 4 off the
  // diagonal, the third 5 on it and 7 off it.
  const cdouble infinite = std::numeric_limits<double>::infinity(), alpha(0, 1), val[] = {3, 2, {0, 1}, 4, 5, 7};
  const int64_t n = 3, index[] = {1, 0, 0, 0, 2, 0}, start[] = {0, 3, 4, 6};
  for (const int64_t columns : {1, 5})
    for (const cdouble beta : {0, 2}) {
      std::vector<cdouble> x(n * columns, 1), y(n * columns, 10);
      std::fill_n(x.begin() + columns, columns, infinite);
      entry::csrmm("C", &n, &columns, &n, &alpha, "DLNC", val, index, start, start + 1, x.data(), &columns, &beta,
                   y.data(), &columns);
      for (int64_t c = 0; c < columns; ++c) {
        // The parts add up to 2 + i, C conjugates that to 2 - i, and alpha = i makes it 1 + 2i.
        EXPECT_EQ(y[c], 10. * beta + cdouble(1, 2));
        // Without a diagonal entry only beta acts, although this row of x is infinite.
        EXPECT_EQ(y[columns + c], 10. * beta);
        EXPECT_EQ(y[2 * columns + c], 10. * beta + cdouble(0, 5));
      }
    }
}

// The second row of blocks has its diagonal in two parts, and another block between them.
TEST(Blocks, BetweenTwoOnTheDiagonalCountInSolves) {
  const int64_t n = 2, index[] = {0, 1, 0, 1}, start[] = {0, 1, 4};
  const double one = 1;
  for (const int64_t lb : {1, 2, 5}) {
    std::vector<double> val(4 * lb * lb), x(n * lb, 1), y(n * lb);
    // Each block is a multiple of the identity: 5 for the third, which lies at column 0 of the
    // second row, and 1 for the others. The diagonal of the second row is thus 1 + 1 = 2.
    for (int64_t block = 0; block < 4; ++block)
      for (int64_t i = 0; i < lb; ++i) val[(block * lb + i) * lb + i] = block == 2 ? 5 : 1;
    std::fill_n(x.begin() + lb, lb, 7);
    entry::bsrsv("N", &n, &lb, &one, "TLNC", val.data(), index, start, start + 1, x.data(), y.data());
    // The first part of the solution is 1, the second (7 - 5 * 1) / 2 = 1. Skipping the block in
    // between would give 3.5.
    EXPECT_EQ(y, std::vector<double>(n * lb, 1));
  }
}

// Complex numbers need only be aligned like their parts. What goes wrong may only show with -DOZR_SANITIZE=ON.
TEST(Rows, MayHoldComplexNumbersAtOddPlaces) {
  const auto check = []<class R>(R two) {
    // The array starts at a multiple of 16 bytes, so parts + 1 is aligned for R but not for a pair
    // of them. The numbers from there on are the matrix 2, the operand 3i and the result 0.
    alignas(16) R parts[] = {0, two, 0, 0, 3, 0, 0};
    auto* const value = reinterpret_cast<std::complex<R>*>(parts + 1);  // followed by x and y
    const int64_t n = 1, start[] = {0, 1}, column = 0;
    entry::cspblas_csrgemv("N", &n, value, start, &column, value + 1, value + 2);
    EXPECT_EQ(value[2], std::complex<R>(0, 6));
  };
  check(2.0f);
  check(2.0);
}

// Large rows in no order are solved without a branch on the side of an entry. What lies on the other side still counts
// for nothing, be it infinite, and a diagonal may come in parts.
template <class T>
void check_shuffled_rows(const char* descr) {
  // 0 stands twice, so every diagonal comes in two parts of 2 that must be added to 4 before
  // dividing.
  const int64_t n = 10000, along[] = {-700, 3, 0, -1, 900, 0};
  const bool lower = descr[1] == 'L';
  std::mt19937 random(1);
  std::vector<T> val;
  std::vector<int64_t> index, start = {0};
  std::vector<T> x(n), b(n);
  // The solution is chosen first, as small whole numbers, and b is computed from it. With entries
  // of 0.5 and 2 and a diagonal of 4, each step is exact even in float, which is why the end can
  // compare without tolerance.
  for (int64_t i = 0; i < n; ++i) x[i] = T(i % 7 - 3);
  for (int64_t i = 0; i < n; ++i) {
    std::vector<int64_t> columns;
    for (const int64_t distance : along)
      if (i + distance >= 0 && i + distance < n) columns.push_back(i + distance);
    std::shuffle(columns.begin(), columns.end(), random);
    for (const int64_t j : columns) {
      const bool outside = lower ? j > i : j < i;
      // Every hundredth row has infinite entries on the wrong side. Multiplying them by zero to
      // mask them would give NaN, so they must be dropped in another way.
      val.push_back(i == j ? T(2) : outside && i % 100 == 0 ? std::numeric_limits<T>::infinity() : T(0.5));
      index.push_back(j);
      // Only the side named by the descriptor goes into b, so an entry from the other side that
      // the solve used would change y.
      if (!outside) b[i] += val.back() * x[j];
    }
    start.push_back(index.size());
  }
  const T one = 1;
  std::vector<T> y(n);
  entry::csrsv("N", &n, &one, descr, val.data(), index.data(), start.data(), start.data() + 1, b.data(), y.data());
  EXPECT_EQ(y, x);
}
TEST(Rows, InNoOrderAreSolved) {
  check_shuffled_rows<double>("TLNC");
  check_shuffled_rows<float>("TUNC");
}

// Diagonals outside the matrix have no entries, however far away. What goes wrong shows with -DOZR_SANITIZE=ON.
TEST(Diagonals, MayLieFarOutsideTheMatrixInSolves) {
  // The far distance fits into int64_t, but its product with the 8 bytes of a double doesn't, so
  // it must be ruled out before any address is formed from it.
  const int64_t n = 2, count = 3, far = int64_t{1} << 62, distance[] = {-far, 0, -1};
  // Two values for each diagonal: 2 and 4 are the main one, and the 1 is the entry (2, 1). The
  // sevens lie outside the matrix and must not be read as entries.
  const double values[] = {7, 7, 2, 4, 7, 1}, x[] = {2, 5}, one = 1;
  for (const char* op : {"N", "T"}) {
    double y[2];
    entry::diasv(op, &n, &one, "TLNF", values, &n, distance, &count, x, y);
    // Plain, the first is 2 / 2 = 1 and the second (5 - 1) / 4 = 1. Transposed, the solve starts
    // at the end: 5 / 4 = 1.25, then (2 - 1.25) / 2 = 0.375.
    EXPECT_EQ(y[0], *op == 'N' ? 1 : 0.375);
    EXPECT_EQ(y[1], *op == 'N' ? 1 : 1.25);
  }
}

TEST(Diagonals, OfNoRowsLeaveAllOfTheResultToBeta) {
  // The diagonal at distance 2 would start within the four columns, but there is no row for it.
  // Transposed, the result still has k elements, and each becomes 2 * 3 = 6.
  const int64_t m = 0, k = 4, lval = 1, count = 1, distance = 2;
  const double unused = 0, one = 1, two = 2;
  std::vector<double> y(k, 3);
  entry::diamv("T", &m, &k, &one, "GLNF", &unused, &lval, &distance, &count, &unused, &two, y.data());
  EXPECT_EQ(y, std::vector<double>(k, 6));
}

}  // namespace
}  // namespace ozr::test
