// Solves with split right-hand sides, on teams of several sizes, against the published kernels.
#include "core/lapack/kernels.h"
#include "support/matrices.h"
#include "support/run.h"

namespace ozr::test {
namespace {

template <class T> class ColumnSolves : public ::testing::Test {};
TYPED_TEST_SUITE(ColumnSolves, Elements);

template <class T>
std::vector<T> packed(const Dense<T>& a, char uplo) {
  std::vector<T> ap;
  for (int64_t j = 0; j < a.columns; ++j)
    for (int64_t i = uplo == 'U' ? 0 : j; i < (uplo == 'U' ? j + 1 : a.rows); ++i) ap.push_back(a(i, j));
  return ap;
}

// Diagonal i-j = 0 lies in row `above` of the result.
template <class T>
Dense<T> banded(const Dense<T>& a, int64_t below, int64_t above, int64_t rows) {
  Dense<T> ab(rows, a.columns);
  for (int64_t j = 0; j < a.columns; ++j)
    for (int64_t i = std::max<int64_t>(0, j - above); i < std::min(a.rows, j + below + 1); ++i)
      ab(rows - 1 - below + i - j, j) = a(i, j);
  return ab;
}

// The same right-hand sides through the kernel and, on several teams, through the entry.
template <class T, class Entry, class Kernel>
void compare(const std::string& what, int64_t n, Entry entry, Kernel serial) {
  const int64_t nrhs = 61;
  const auto b0 = random_matrix<T>(n, nrhs, 9, 3);
  auto expected = b0;
  int64_t info = -77;
  serial(&nrhs, expected.ptr(), &expected.ld, &info);
  ASSERT_EQ(info, 0) << what;
  for (int threads : {1, 2, 4, 7}) {
    const Threads use(threads);
    const Switch limit(&core::Switches::team_limit, threads == 7 ? 3 : 0);  // a team smaller than asked for
    const Road road("lapack.solve.columns");
    auto b = b0;
    info = -77;
    entry(&nrhs, b.ptr(), &b.ld, &info);
    EXPECT_EQ(info, 0) << what;
    EXPECT_LE(difference(b, expected), tolerance<T>(40)) << what << " on " << threads;
    EXPECT_EQ(b.data[n], b0.data[n]) << "padding";
    EXPECT_EQ(road.runs(), threads > 1) << what;
  }
}

#define SOLVE(label, n, op, before, ...)                                                                        \
  compare<T>(                                                                                                   \
      std::string(#op " ") + label, n,                                                                          \
      [&](ozr_in nrhs, T* b, ozr_in ldb, int64_t* info) { entry::op(WITH before, nrhs, __VA_ARGS__, b, ldb, info); }, \
      [&](ozr_in nrhs, T* b, ozr_in ldb, int64_t* info) { kernel::op(WITH before, nrhs, __VA_ARGS__, b, ldb, info); })
#define WITH(...) __VA_ARGS__

TYPED_TEST(ColumnSolves, FullAndPackedMatchTheKernels) {
  using T = TypeParam;
  const int64_t n = 131, lwork = 64 * n;
  int64_t info;
  std::vector<int64_t> pivots(n);
  std::vector<T> work(lwork);
  {
    auto a = random_definite<T>(n, 1);
    kernel::getrf(&n, &n, a.ptr(), &a.ld, pivots.data(), &info);
    for (const char* trans : {"N", "T", "c"}) SOLVE(trans, n, getrs, (trans, &n), a.ptr(), &a.ld, pivots.data());
  }
  for (const char* uplo : {"U", "l"}) {
    const char side = *uplo & ~32;
    auto a = random_definite<T>(n, 2);
    auto ap = packed(a, side);
    kernel::potrf(uplo, &n, a.ptr(), &a.ld, &info);
    SOLVE(uplo, n, potrs, (uplo, &n), a.ptr(), &a.ld);
    kernel::pptrf(uplo, &n, ap.data(), &info);
    SOLVE(uplo, n, pptrs, (uplo, &n), ap.data());
    for (const char* trans : {"N", "t", "C"})
      for (const char* diag : {"N", "U"}) {
        auto scaled = ap;  // a unit diagonal needs small elements beside it
        if (*diag == 'U') for (T& x : scaled) x /= real_t<T>(n);
        SOLVE(std::string(uplo) + trans + diag, n, tptrs, (uplo, trans, diag, &n), scaled.data());
      }
    const auto symmetric = random_symmetric<T>(n, 3, false);
    a = symmetric;
    kernel::sytrf(uplo, &n, a.ptr(), &a.ld, pivots.data(), work.data(), &lwork, &info);
    SOLVE(uplo, n, sytrs, (uplo, &n), a.ptr(), &a.ld, pivots.data());
    ap = packed(symmetric, side);
    kernel::sptrf(uplo, &n, ap.data(), pivots.data(), &info);
    SOLVE(uplo, n, sptrs, (uplo, &n), ap.data(), pivots.data());
    if constexpr (is_complex<T>) {
      const auto hermitian = random_symmetric<T>(n, 4, true);
      a = hermitian;
      kernel::hetrf(uplo, &n, a.ptr(), &a.ld, pivots.data(), work.data(), &lwork, &info);
      SOLVE(uplo, n, hetrs, (uplo, &n), a.ptr(), &a.ld, pivots.data());
      ap = packed(hermitian, side);
      kernel::hptrf(uplo, &n, ap.data(), pivots.data(), &info);
      SOLVE(uplo, n, hptrs, (uplo, &n), ap.data(), pivots.data());
    }
  }
}

TYPED_TEST(ColumnSolves, BandAndTridiagonalMatchTheKernels) {
  using T = TypeParam;
  using R = real_t<T>;
  const int64_t n = 301, kl = 3, ku = 5;
  int64_t info;
  std::vector<int64_t> pivots(n);
  auto a = random_banded<T>(n, n, kl, ku, 1);
  for (int64_t j = 0; j < n; ++j) a(j, j) += R(10);
  auto ab = banded(a, kl, ku, 2 * kl + ku + 1);
  kernel::gbtrf(&n, &n, &kl, &ku, ab.ptr(), &ab.ld, pivots.data(), &info);
  for (const char* trans : {"N", "T", "C"})
    SOLVE(trans, n, gbtrs, (trans, &n, &kl, &ku), ab.ptr(), &ab.ld, pivots.data());

  auto s = random_symmetric<T>(n, 2);
  for (int64_t j = 0; j < n; ++j) s(j, j) += R(10);
  for (const char* uplo : {"U", "L"}) {
    auto half = *uplo == 'U' ? banded(s, 0, kl, kl + 1) : banded(s, kl, 0, kl + 1);
    kernel::pbtrf(uplo, &n, &kl, half.ptr(), &half.ld, &info);
    ASSERT_EQ(info, 0);
    SOLVE(uplo, n, pbtrs, (uplo, &n, &kl), half.ptr(), &half.ld);
    for (const char* trans : {"N", "T", "C"})
      SOLVE(std::string(uplo) + trans, n, tbtrs, (uplo, trans, "N", &n, &kl), half.ptr(), &half.ld);
  }

  std::vector<T> dl(n), d(n), du(n), du2(n), e(n);
  std::vector<R> real_d(n);
  for (int64_t i = 0; i < n; ++i) {
    d[i] = real_d[i] = std::real(s(i, i));
    dl[i] = du[i] = e[i] = i + 1 < n ? s(i + 1, i) : T(0);
  }
  kernel::pttrf(&n, real_d.data(), e.data(), &info);
  if constexpr (is_complex<T>) {
    for (const char* uplo : {"U", "L"}) SOLVE(uplo, n, pttrs, (uplo, &n), real_d.data(), e.data());
  } else {
    SOLVE("", n, pttrs, (&n), real_d.data(), e.data());
  }
  kernel::gttrf(&n, dl.data(), d.data(), du.data(), du2.data(), pivots.data(), &info);
  for (const char* trans : {"N", "T", "C"})
    SOLVE(trans, n, gttrs, (trans, &n), dl.data(), d.data(), du.data(), du2.data(), pivots.data());
}

TYPED_TEST(ColumnSolves, UnpivotedTridiagonalSolvesTheSystem) {
  using T = TypeParam;
  const int64_t n = 301, nrhs = 61;
  auto a = random_banded<T>(n, n, 1, 1, 1);
  for (int64_t j = 0; j < n; ++j) a(j, j) += real_t<T>(4);
  std::vector<T> dl(n), d(n), du(n);
  for (int64_t i = 0; i < n; ++i) {
    d[i] = a(i, i);
    if (i + 1 < n) dl[i] = a(i + 1, i), du[i] = a(i, i + 1);
  }
  int64_t info;
  entry::dttrfb(&n, dl.data(), d.data(), du.data(), &info);
  ASSERT_EQ(info, 0);
  const auto x = random_matrix<T>(n, nrhs, 2);
  for (char trans : {'N', 'T', 'C'}) {
    const auto b0 = test::multiply(test::apply(trans, a), x);
    for (int threads : {1, 2, 7}) {
      const Threads use(threads);
      auto b = b0;
      entry::dttrsb(&trans, &n, &nrhs, dl.data(), d.data(), du.data(), b.ptr(), &b.ld, &info);
      EXPECT_EQ(info, 0);
      EXPECT_LE(difference(b, x), tolerance<T>(10)) << trans << " on " << threads;
    }
  }
}

// Wrong arguments and singular triangles are answered before the team starts, and B stays as it was.
TYPED_TEST(ColumnSolves, WrongArgumentsLeaveTheRightHandSides) {
  using T = TypeParam;
  const Threads use(4);
  const int64_t n = 150, nrhs = 40, small = n - 1, minus = -1;
  auto a = random_definite<T>(n, 1);
  const auto b0 = random_matrix<T>(n, nrhs, 2);
  auto b = b0;
  std::vector<int64_t> pivots(n, 1);
  int64_t info = 0;
  ::testing::internal::CaptureStderr();
  const auto expect = [&](int64_t code) {
    EXPECT_EQ(info, code);
    EXPECT_EQ(b.data, b0.data);
  };
  entry::getrs("X", &n, &nrhs, a.ptr(), &n, pivots.data(), b.ptr(), &n, &info), expect(-1);
  entry::getrs("N", &n, &minus, a.ptr(), &n, pivots.data(), b.ptr(), &n, &info), expect(-3);
  entry::potrs("U", &n, &nrhs, a.ptr(), &n, b.ptr(), &small, &info), expect(-7);
  entry::pptrs("U", &n, &nrhs, a.ptr(), b.ptr(), &small, &info), expect(-6);
  entry::sytrs("L", &n, &nrhs, a.ptr(), &small, pivots.data(), b.ptr(), &n, &info), expect(-5);
  entry::dttrsb("T", &n, &nrhs, a.ptr(), a.ptr(), a.ptr(), b.ptr(), &small, &info), expect(-8);
  a.data[0 + 7 * 8 / 2 + 7] = 0;  // diagonal 8 of the packed upper triangle
  entry::tptrs("U", "N", "N", &n, &nrhs, a.ptr(), b.ptr(), &n, &info), expect(8);
  ::testing::internal::GetCapturedStderr();
}

}  // namespace
}  // namespace ozr::test
