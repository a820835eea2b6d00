// Blocks of packed triangles, against their definition.
#include "ozr/lapack.h"
#include "support/matrices.h"
#include "support/run.h"

namespace ozr::test {
namespace {

// Packs rectangular blocks into a packed triangle, takes them out again, and compares both steps
// with arrays filled element by element from the index formulas. Unpacking reads the triangle just
// packed, so the second half of the round trip depends on the first. The other test passes wrong
// arguments and checks the code returned and that the triangle keeps its values.
template <class T>
class PackedBlocks : public ::testing::Test {};
TYPED_TEST_SUITE(PackedBlocks, Elements);

TYPED_TEST(PackedBlocks, GoBothWays) {
  using T = TypeParam;
  const int64_t n = 300;
  struct Place {
    int64_t i, j, rows, columns;
  };
  for (char uplo : {'U', 'l'})
    for (Place p : {Place{1, 1, 300, 300}, {30, 41, 250, 207}, {30, 41, 3, 0}, {7, 9, 61, 25}}) {
      const bool upper = uplo == 'U';
      // The places are written for the upper triangle. Mirroring gives the matching blocks of the
      // lower one, such as rows 41 to 247 and columns 30 to 279.
      if (!upper) std::swap(p.i, p.j), std::swap(p.rows, p.columns);
      for (char trans : {'N', 't', 'C'})
        for (int threads : {1, 2, 7}) {
          const Threads use(threads);
          const Road road("lapack.tppack.strips");
          const bool plain = trans == 'N';
          const auto a = random_matrix<T>(plain ? p.rows : p.columns, plain ? p.columns : p.rows, 1, 2);
          const auto before = random_vector<T>(n * (n + 1) / 2, 2);
          auto ap = before, expected = before;
          auto back = random_matrix<T>(a.rows, a.columns, 3, 2), expected_back = back;
          for (int64_t c = 0; c < p.columns; ++c)
            for (int64_t r = 0; r < p.rows; ++r) {
              const int64_t i = p.i + r, j = p.j + c;
              // A block may cross the diagonal. Its elements on the far side are not stored, so
              // packing and unpacking both have to pass over them.
              if (upper ? i > j : i < j) continue;
              const T x = trans == 'N' ? a(r, c) : trans == 't' ? a(c, r) : conjugate(a(c, r));
              // Upper, i = 2, j = 3: 2 + 3 - 1 = 4, the fifth element after 1 + 2 + 1 others.
              // Lower with n = 300, i = 3, j = 2: 3 + 299 - 1 = 301.
              expected[upper ? i + j * (j - 1) / 2 - 1 : i + (j - 1) * (2 * n - j) / 2 - 1] = x;
              (trans == 'N' ? expected_back(r, c) : expected_back(c, r)) = trans == 'N' ? a(r, c) : a(c, r);
            }
          int64_t info = -77;
          entry::tppack(&uplo, &trans, &n, ap.data(), &p.i, &p.j, &p.rows, &p.columns, a.ptr(), &a.ld, &info);
          EXPECT_EQ(info, 0);
          EXPECT_EQ(ap, expected) << uplo << trans << p.rows << " on " << threads;
          entry::tpunpack(&uplo, &trans, &n, ap.data(), &p.i, &p.j, &p.rows, &p.columns, back.ptr(), &back.ld, &info);
          EXPECT_EQ(info, 0);
          EXPECT_EQ(back.data, expected_back.data) << uplo << trans << p.rows << " on " << threads;
          EXPECT_EQ(road.runs(), threads > 1 && p.rows * p.columns > 40000 ? 2 : 0);
        }
    }
}

TYPED_TEST(PackedBlocks, WrongArgumentsMoveNothing) {
  using T = TypeParam;
  // The expected info is minus the position of the wrong argument. Seven rows from row 4 would end
  // at row 10 of 9, so argument 7 is wrong; under 'T' the array has the block's 2 columns as rows,
  // so ld = 1 is too small.
  struct Call {
    char uplo, trans;
    int64_t n, i, j, rows, columns, ld, info;
  };
  for (const Call& c : {Call{'X', 'N', 9, 1, 1, 9, 9, 9, -1},
                        {'U', 'H', 9, 1, 1, 9, 9, 9, -2},
                        {'U', 'N', 0, 1, 1, 0, 0, 1, -5},
                        {'U', 'N', 9, 4, 3, 1, 1, 9, -6},
                        {'L', 'N', 9, 3, 4, 1, 1, 9, -6},
                        {'U', 'N', 9, 4, 4, 7, 1, 9, -7},
                        {'U', 'N', 9, 4, 4, 1, 7, 9, -8},
                        {'U', 'N', 9, 1, 1, 9, 2, 8, -10},
                        {'U', 'T', 9, 1, 1, 9, 2, 1, -10}}) {
    std::vector<T> ap(45, T(1)), a(81, T(2));
    int64_t info = 0;
    entry::tppack(&c.uplo, &c.trans, &c.n, ap.data(), &c.i, &c.j, &c.rows, &c.columns, a.data(), &c.ld, &info);
    EXPECT_EQ(info, c.info);
    EXPECT_EQ(ap, std::vector<T>(45, T(1)));
  }
}

}  // namespace
}  // namespace ozr::test
