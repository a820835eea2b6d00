// Products and solves in every storage format, against dense matrices.
#include "spblas/formats.h"

#include "spblas/checks.h"
#include "support/widths.h"

namespace ozr::test {
namespace {

// Lets one test body run over the formats, which share the signatures of mv, mm, sv and sm. The
// loops over bases and letters are in for_format; a test supplies only the call and its check.
template <class B>
class Formats : public ::testing::Test {
 public:
  using T = typename B::Element;
  using I = typename B::Index;

  // Calls f(letters, stored matrix, dense, rows, columns) for every format and all letters; sizes as a call takes them.
  template <class F>
  static void for_all(bool solves, I n, F f) {
    // n has to be a multiple of 3, the default block order. The wide matrix has n + 12 columns,
    // which keeps to that as well.
    for_format<CsrFormat<T, I>>("csr", solves, n, f);
    for_format<CscFormat<T, I>>("csc", solves, n, f);
    for_format<CooFormat<T, I>>("coo", solves, n, f);
    for_format<DiaFormat<T, I>>("dia", solves, n, f);
    for_format<BsrFormat<T, I>>("bsr", solves, n, f);
    for_format<SkyFormat<T, I>>("sky", solves, n, f);
  }

 private:
  template <class Format, class F>
  static void for_format(const char* name, bool solves, I n, F f) {
    SCOPED_TRACE(name);
    const auto square = square_matrix<T>(n, 0.3), wide = random_sparse<T, int64_t>(n, n + 12, 0.3, 5).dense();
    for (const I base : {1, 0}) {
      // Formats without a base run once, in the pass with base 1, whose letters ask for dense
      // operands by columns.
      if (!base && !Format::has_base) continue;
      for (const Letters& l : all_letters(solves ? "TD" : Format::types, base)) {
        const auto& dense = l.descr[0] == 'G' ? wide : square;
        // Sizes count blocks: for n = 48 and order 3, the wide matrix of 48 by 60 is passed as 16
        // by 20.
        const I m = dense.rows / Format::order, k = dense.columns / Format::order;
        // Built anew for each set of letters, because the skyline format stores only the triangle
        // named by the second letter.
        f(l, Format(dense, base, l.descr[1]), dense, m, k);
      }
    }
  }
};
TYPED_TEST_SUITE(Formats, SparseBuilds);

TYPED_TEST(Formats, VectorProducts) {
  for (const int n : {6, 48})
    this->for_all(false, n, [](const Letters& l, const auto& a, const auto& dense, auto m, auto k) {
      // The reference uses the dense matrix in elements, the call its size in blocks. For formats
      // of order 1 the two are the same.
      check_product(l, dense, 1, [&](auto alpha, auto x, auto, auto beta, auto y, auto) {
        a.mv(&l.op, &m, &k, alpha, l.descr.c_str(), x, beta, y);
      });
    });
}

TYPED_TEST(Formats, MatrixProducts) {
  for (const int columns : {3, 19})
    this->for_all(false, 36, [=](const Letters& l, const auto& a, const auto& dense, auto m, auto k) {
      const decltype(m) n = columns;
      check_product(l, dense, n, [&](auto alpha, auto b, decltype(m) ldb, auto beta, auto c, decltype(m) ldc) {
        a.mm(&l.op, &m, &n, &k, alpha, l.descr.c_str(), b, &ldb, beta, c, &ldc);
      });
    });
}

// Small blocks have loops of their own, and the largest go in parts.
template <int order, class T, class I>
void check_blocks(int64_t count) {
  SCOPED_TRACE(order);
  const auto dense = square_matrix<T>(count * order, 0.1);
  // In blocks, while the dense matrix has count * order rows: 28, 40 and 70 for the calls below.
  const I m = count;
  for (const I base : {0, 1}) {
    // One matrix serves all letters of a base, since this format stores both triangles and ignores
    // the last argument.
    const BsrFormat<T, I, order> a(dense, base, 'L');
    for (const Letters& l : all_letters("GSHT", base)) {
      check_product(l, dense, 1, [&](auto alpha, auto x, auto, auto beta, auto y, auto) {
        a.mv(&l.op, &m, &m, alpha, l.descr.c_str(), x, beta, y);
      });
      // Of the types tried here only the triangular one has a solve.
      if (l.descr[0] != 'T') continue;
      check_solve(l, dense, 1,
                  [&](auto alpha, auto x, auto, auto y, auto) { a.sv(&l.op, &m, alpha, l.descr.c_str(), x, y); });
    }
  }
}
TYPED_TEST(Formats, VectorsMeetBlocksOfEverySize) {
  check_blocks<2, typename TestFixture::T, typename TestFixture::I>(14);
  check_blocks<8, typename TestFixture::T, typename TestFixture::I>(5);
  check_blocks<35, typename TestFixture::T, typename TestFixture::I>(2);
}

TYPED_TEST(Formats, TransposedDiagonalsThatReachFewRows) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  const auto wide = random_sparse<T, int64_t>(3, 70, 0.1, 5).dense();
  auto square = Dense<T>(40, 40);
  // Fills the first and last place of the two diagonals at distance 32, which have just 40 - 32 =
  // 8 elements: 2 at (0, 32) and (32, 0), 9 at (7, 39) and (39, 7). The other diagonals are zero
  // and not stored.
  for (const int64_t i : {0, 7}) square(i, i + 32) = square(i + 32, i) = T(i + 2);
  for (const Letters& l : all_letters("GT", 1)) {
    if (l.op == 'N') continue;
    const auto& dense = l.descr[0] == 'G' ? wide : square;
    const DiaFormat<T, I> a(dense, 1, l.descr[1]);
    const I m = dense.rows, k = dense.columns, n = 13;
    check_product(l, dense, n, [&](auto alpha, auto b, I ldb, auto beta, auto c, I ldc) {
      a.mm(&l.op, &m, &n, &k, alpha, l.descr.c_str(), b, &ldb, beta, c, &ldc);
    });
  }
}

// Whole blocks, and some whose vectors overlap, for short and long lines.
TYPED_TEST(Formats, RowsInVectorsOfEveryWidth) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  for (const I m : {12, 40}) {
    const auto dense = square_matrix<T>(m, 0.6);
    for (const Letters& l : all_letters("GHT", 0)) {
      const CsrFormat<T, I> a(dense, 0, l.descr[1]);
      // The matrix is built once outside, so the widths differ only in the code that runs, not in
      // the data.
      for_each_width([&] {
        // With base 0 the operands lie by rows, so n is the length of the line that each stored
        // entry scales and adds.
        for (const I n : {3, 7, 8, 63})
          check_product(l, dense, n, [&](auto alpha, auto b, I ldb, auto beta, auto c, I ldc) {
            a.mm(&l.op, &m, &n, &m, alpha, l.descr.c_str(), b, &ldb, beta, c, &ldc);
          });
      });
    }
  }
}

// Far more lines than a processor can learn the lengths of, a few of them full.
TYPED_TEST(Formats, ManyShortLinesOfManyLengths) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  const I m = 30000, k = 40;
  auto dense = random_sparse<T, int64_t>(m, k, 0.03, 5).dense();
  // The values run from 1 to 7 and are never zero, so the builder drops none and these 30 rows
  // really hold 40 entries each, while the density of 0.03 leaves the others about one.
  for (int64_t i = 300; i < 330; ++i)
    for (int64_t j = 0; j < k; ++j) dense(i, j) = T(1 + i % 7);
  for (const char op : {'N', 'C'})
    for (const I n : {1, 3, 8})
      for (const char layout : {'C', 'F'}) {
        const Letters l{op, {'G', 'L', 'N', layout}};
        // The base must agree with the layout letter: 1 for 'F' and 0 for 'C'.
        const CsrFormat<T, I> a(dense, layout == 'F', 'L');
        check_product(l, dense, n, [&](auto alpha, auto b, I ldb, auto beta, auto c, I ldc) {
          a.mm(&l.op, &m, &n, &k, alpha, l.descr.c_str(), b, &ldb, beta, c, &ldc);
        });
      }
}

// Lines of every length, whose gaps belong to the caller.
TYPED_TEST(Formats, DiagonalsOfOnesScaleAndAddBetweenTheGaps) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  const I m = 75;
  // Nothing is stored at all. The letters D and U make the diagonal implied ones, so each product
  // below comes down to alpha * B + beta * C.
  const CsrFormat<T, I> a(Dense<T>(m, m), 1, 'L');
  for (const char* descr : {"DLUC", "DLUF"})
    for (const I n : {1, 2, 3, 4, 5, 6, 7, 8, 9, 70})
      for (const auto& [alpha, beta] : {std::pair(T(0), T(0)), {T(0), T(0.5)}, {T(2), T(0.5)}, {T(2), T(1)}}) {
        // A line is a row for 'C' and a column for 'F'. The leading dimension is one more than its
        // length, which leaves a gap of one element after each line.
        const I length = descr[3] == 'C' ? n : m, lines = descr[3] == 'C' ? m : n, ld = length + 1;
        // Made with ld rows, so the gaps too hold known random values and a write into them can be
        // seen.
        const auto b = random_matrix<T>(ld, lines, 2).data, c0 = random_matrix<T>(ld, lines, 3).data;
        for_each_width([&] {
          auto c = c0;
          a.mm("N", &m, &n, &m, &alpha, descr, b.data(), &ld, &beta, c.data(), &ld);
          double worst = 0;
          for (size_t p = 0; p < c.size(); ++p) {
            // With n = 3 by rows, ld is 4 and the gaps are at p = 3, 7, 11 and so on. There c must
            // still equal c0 whatever beta is; elsewhere it must be the scaled sum.
            const bool gap = I(p % ld) == length;
            worst = std::max<double>(worst, std::abs(c[p] - (gap ? c0[p] : alpha * b[p] + beta * c0[p])));
          }
          EXPECT_LE(worst, tolerance<T>(10)) << descr << " n=" << n << " alpha=" << alpha << " beta=" << beta;
        });
      }
}

TYPED_TEST(Formats, Solves) {
  for (const int columns : {1, 3, 15, 19})
    this->for_all(true, 36, [=](const Letters& l, const auto& a, const auto& dense, auto m, auto) {
      // The row count comes in blocks from for_all, but the number of right-hand sides is a plain
      // count for each format.
      const decltype(m) n = columns;
      check_solve(l, dense, n, [&](auto alpha, auto b, decltype(m) ldb, auto c, decltype(m) ldc) {
        // One column takes the vector solve, which has no leading dimensions; 3, 15 and 19 columns
        // take the matrix solve.
        if (n == 1) a.sv(&l.op, &m, alpha, l.descr.c_str(), b, c);
        else a.sm(&l.op, &m, &n, alpha, l.descr.c_str(), b, &ldb, c, &ldc);
      });
    });
}

}  // namespace
}  // namespace ozr::test
