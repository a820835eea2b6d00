// Products and solves of matrices in compressed rows and columns.
#include "ozr/spblas.h"
#include "spblas/checks.h"

namespace ozr::test {
namespace {

// Runs each matrix through both formats. The checks work out the expected result from the dense
// matrix handed to f, so that matrix, the sizes and the csc flag must agree with how the arrays
// are to be read.
template <class B> class Compressed : public ::testing::Test {
 public:
  using T = typename B::Element;
  using I = typename B::Index;

  // Calls f(letters, arrays, stored matrix, rows, columns, by compressed columns?) for all letters and both formats.
  template <class F>
  static void for_all(const char* types, I n, double density, F f) {
    for (const I base : {0, 1}) {
      const auto square = square_sparse<T, I>(n, density, base);
      const auto wide = random_sparse<T, I>(n, n + 40, density, 5, base);
      for (const Letters& l : all_letters(types, base)) {
        // Only the general type allows a matrix that is not square; triangles, symmetric halves
        // and diagonals need the square one.
        const auto& a = l.descr[0] == 'G' ? wide : square;
        const auto dense = a.dense();
        f(l, a, dense, a.rows, a.columns, false);
        // The same arrays read as compressed columns describe the transpose. A matrix of 7 rows
        // and 47 columns is thus passed a second time as one of 47 rows and 7 columns, without
        // being built anew.
        f(l, a, test::apply('T', dense), a.columns, a.rows, true);
      }
    }
  }
};
TYPED_TEST_SUITE(Compressed, SparseBuilds);

// Begins and ends of the rows are separate arguments. As rows follow one another without gaps, the
// end of one is the begin of the next, and the ends are the same array moved on by one.
#define MATRIX(a) a.value.data(), a.index.data(), a.start.data(), a.start.data() + 1

TYPED_TEST(Compressed, VectorProducts) {
  for (const int n : {7, 150})
    this->for_all("GSHTAD", n, 0.4, [](const Letters& l, const auto& a, const auto& dense, auto m, auto k, bool csc) {
      const char* descr = l.descr.c_str();
      // The sizes m and k are those of the stored matrix, also when op transposes it;
      // check_product sizes x and y by op(A). The unnamed parameters are leading dimensions, which
      // a vector product does not take.
      check_product(l, dense, 1, [&](auto alpha, auto x, auto, auto beta, auto y, auto) {
        if (csc) entry::cscmv(&l.op, &m, &k, alpha, descr, MATRIX(a), x, beta, y);
        else entry::csrmv(&l.op, &m, &k, alpha, descr, MATRIX(a), x, beta, y);
      });
    });
}

TYPED_TEST(Compressed, MatrixProducts) {
  for (const int columns : {3, 19})
    this->for_all("GSHTAD", 60, 0.2, [=](const Letters& l, const auto& a, const auto& dense, auto m, auto k, bool csc) {
      const char* descr = l.descr.c_str();
      // The entries take sizes by address, so the int has to become a variable of the matrix's own
      // index type first.
      const decltype(m) n = columns;
      check_product(l, dense, n, [&](auto alpha, auto b, decltype(m) ldb, auto beta, auto c, decltype(m) ldc) {
        if (csc) entry::cscmm(&l.op, &m, &n, &k, alpha, descr, MATRIX(a), b, &ldb, beta, c, &ldc);
        else entry::csrmm(&l.op, &m, &n, &k, alpha, descr, MATRIX(a), b, &ldb, beta, c, &ldc);
      });
    });
}

TYPED_TEST(Compressed, Solves) {
  for (const int columns : {1, 19})
    this->for_all("TD", 60, 0.2, [=](const Letters& l, const auto& a, const auto& dense, auto m, auto, bool csc) {
      const char* descr = l.descr.c_str();
      const decltype(m) n = columns;
      check_solve(l, dense, n, [&](auto alpha, auto b, decltype(m) ldb, auto c, decltype(m) ldc) {
        // A single column goes through the vector solves and 19 columns through the matrix solves,
        // so each of the four entries is reached.
        if (csc && n == 1) entry::cscsv(&l.op, &m, alpha, descr, MATRIX(a), b, c);
        else if (csc) entry::cscsm(&l.op, &m, &n, alpha, descr, MATRIX(a), b, &ldb, c, &ldc);
        else if (n == 1) entry::csrsv(&l.op, &m, alpha, descr, MATRIX(a), b, c);
        else entry::csrsm(&l.op, &m, &n, alpha, descr, MATRIX(a), b, &ldb, c, &ldc);
      });
    });
}

}  // namespace
}  // namespace ozr::test
