// Products and solves of matrices in compressed rows and columns, against dense matrices.
#include "ozr/spblas.h"
#include "spblas/meaning.h"

namespace ozr::test {
namespace {

template <class B> class CompressedRows : public ::testing::Test {};
TYPED_TEST_SUITE(CompressedRows, SparseBuilds);

TYPED_TEST(CompressedRows, VectorProducts) {
  using T = typename TypeParam::Element;
  using I = typename TypeParam::Index;
  const T alpha = T(1.5), beta = T(-0.5);
  for (const I base : {0, 1})
    for (const I n : {7, 301}) {
      // The square matrix serves the types that need one; the wide one, with 40 columns more,
      // shows up rows and columns mixed up in the general case.
      const auto square = square_sparse<T, I>(n, 0.1, base);
      const auto wide = random_sparse<T, I>(n, n + 40, 0.1, 5, base);
      for (const Letters& l : all_letters("GSHTAD", base)) {
        const auto& a = l.descr[0] == 'G' ? wide : square;
        const auto dense = meaning(l, a.dense());
        // The lengths come from the matrix after op. For the 7 by 47 matrix transposed, x has 7
        // elements and y has 47, while the call below still gets the stored sizes 7 and 47.
        const auto x = random_matrix<T>(dense.columns, 1, 2), y0 = random_matrix<T>(dense.rows, 1, 3);
        const auto expected = combine(alpha, dense, x, beta, y0);
        for (const int threads : {1, 4}) {
          const Threads use(threads);
          // A fresh copy for each number of threads: beta is not zero, so the old y is part of the
          // result.
          auto y = y0;
          entry::csrmv(&l.op, &a.rows, &a.columns, &alpha, l.descr.c_str(), a.value.data(), a.index.data(),
                       a.start.data(), a.start.data() + 1, x.ptr(), &beta, y.ptr());
          EXPECT_LE(difference(y, expected), tolerance<T>(20)) << l.op << l.descr << " n=" << n << " T=" << threads;
        }
      }
    }
}

}  // namespace
}  // namespace ozr::test
