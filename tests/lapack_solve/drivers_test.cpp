// Routines of the core library whose steps run on all threads give what the published ones do.
#include "core/lapack/kernels.h"
#include "support/matrices.h"
#include "support/run.h"

namespace ozr::test {
namespace {

template <class T>
class Drivers : public ::testing::Test {};
TYPED_TEST_SUITE(Drivers, Elements);

TYPED_TEST(Drivers, GeneralizedReduction) {
  using T = TypeParam;
  const int64_t n = 301;
  int64_t info;
  for (const char* uplo : {"U", "l"})
    for (const int64_t type : {1, 2, 3}) {
      auto factor = random_definite<T>(n, 1);
      kernel::potrf(uplo, &n, factor.ptr(), &n, &info);
      auto a = random_symmetric<T>(n, 2), expected = a;
      kernel::sygst(&type, uplo, &n, expected.ptr(), &n, factor.ptr(), &n, &info);
      entry::sygst(&type, uplo, &n, a.ptr(), &n, factor.ptr(), &n, &info);
      EXPECT_EQ(info, 0);
      EXPECT_LE(difference(a, expected), tolerance<T>(100)) << uplo << type;
    }
}

TYPED_TEST(Drivers, Lq) {
  using T = TypeParam;
  for (const auto& [m, n] : {std::pair<int64_t, int64_t>{150, 211}, {211, 150}}) {
    auto a = random_matrix<T>(m, n, 1, 3), expected = a;
    std::vector<T> tau(std::min(m, n)), expected_tau = tau, work(64 * m);
    const int64_t lwork = work.size();
    int64_t info;
    kernel::gelqf(&m, &n, expected.ptr(), &a.ld, expected_tau.data(), work.data(), &lwork, &info);
    entry::gelqf(&m, &n, a.ptr(), &a.ld, tau.data(), work.data(), &m, &info);  // the least work memory
    EXPECT_EQ(info, 0);
    EXPECT_LE(difference(a, expected), tolerance<T>(100)) << m;
    EXPECT_LE(difference(tau, expected_tau), tolerance<T>(100)) << m;
  }
}

TYPED_TEST(Drivers, TriangularSystems) {
  using T = TypeParam;
  const int64_t n = 130, nrhs = 7;
  auto a = random_definite<T>(n, 1);
  int64_t info;
  for (const char* trans : {"N", "T", "C"}) {
    auto b = random_matrix<T>(n, nrhs, 2), expected = b;
    kernel::trtrs("U", trans, "N", &n, &nrhs, a.ptr(), &n, expected.ptr(), &n, &info);
    entry::trtrs("U", trans, "N", &n, &nrhs, a.ptr(), &n, b.ptr(), &n, &info);
    EXPECT_EQ(info, 0);
    EXPECT_LE(difference(b, expected), tolerance<T>(30)) << trans;
  }
  a(4, 4) = 0;
  auto b = random_matrix<T>(n, nrhs, 2);
  const auto before = b.data;
  entry::trtrs("U", "N", "N", &n, &nrhs, a.ptr(), &n, b.ptr(), &n, &info);
  EXPECT_EQ(info, 5);
  EXPECT_EQ(b.data, before);
}

// The reciprocal of a subnormal pivot is infinite, the solution isn't.
TYPED_TEST(Drivers, SubnormalPivots) {
  using T = TypeParam;
  const T pivot = T(1) * (std::numeric_limits<real_t<T>>::min() / 16), beside = pivot / T(4);
  for (const int64_t n : {1, 5, 70})
    for (const int64_t nrhs : {1, 3, 40})
      for (const char* trans : {"N", "T", "C", "gesv"}) {
        Dense<T> a(n, n), b(n, nrhs), ones(n, nrhs);
        std::vector<int64_t> pivots(n);
        for (int64_t i = 0; i < n; ++i) {
          a(i, i) = pivot;
          if (i > 0) a(i - 1, i) = beside;
          const bool last = *trans == 'N' || *trans == 'g' ? i + 1 == n : i == 0;
          for (int64_t j = 0; j < nrhs; ++j) b(i, j) = last ? pivot : pivot + beside, ones(i, j) = 1;
        }
        int64_t info = 1;
        if (*trans == 'g') entry::gesv(&n, &nrhs, a.ptr(), &n, pivots.data(), b.ptr(), &n, &info);
        else entry::trtrs("U", trans, "N", &n, &nrhs, a.ptr(), &n, b.ptr(), &n, &info);
        EXPECT_EQ(info, 0);
        EXPECT_LE(difference(b, ones), tolerance<T>(1)) << trans << " " << n << " for " << nrhs;
      }
}

}  // namespace
}  // namespace ozr::test
