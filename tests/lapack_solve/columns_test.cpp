// Solves with split right-hand sides, on teams of several sizes, against the dense systems.
#include "core/lapack/kernels.h"
#include "support/matrices.h"
#include "support/run.h"

namespace ozr::test {
namespace {

// Factors known matrices, solves through entry:: and multiplies the solution back into the dense
// matrix, so no reference solver is needed. SOLVE wraps one solver in a lambda of a common shape
// and hands it to check, which repeats the solve for several thread counts and compares the
// products with the right-hand sides. The helpers packed, banded and triangle turn dense matrices
// into the storage and operands of each solver. Later tests turn to refused arguments, unusual
// pivots, values that are not finite and empty systems.
template <class T>
class ColumnSolves : public ::testing::Test {};
TYPED_TEST_SUITE(ColumnSolves, Elements);

template <class T>
std::vector<T> packed(const Dense<T>& a, char uplo) {
  std::vector<T> ap;
  for (int64_t j = 0; j < a.columns; ++j)
    for (int64_t i = uplo == 'U' ? 0 : j; i < (uplo == 'U' ? j + 1 : a.rows); ++i) ap.push_back(a(i, j));
  return ap;
}

// Band storage in `rows` rows; the last one holds the lowest diagonal.
template <class T>
Dense<T> banded(const Dense<T>& a, int64_t below, int64_t above, int64_t rows) {
  Dense<T> ab(rows, a.columns);
  // With 3 diagonals below, 5 above and 12 rows, the main diagonal lies in row 8 and a(0, 5) in
  // row 3. Rows 0 to 2 stay free for the fill-in that pivoting in gbtrf causes.
  for (int64_t j = 0; j < a.columns; ++j)
    for (int64_t i = std::max<int64_t>(0, j - above); i < std::min(a.rows, j + below + 1); ++i)
      ab(rows - 1 - below + i - j, j) = a(i, j);
  return ab;
}

template <class T>
Dense<T> triangle(Dense<T> a, char uplo, char diag = 'N') {
  for (int64_t j = 0; j < a.columns; ++j)
    for (int64_t i = 0; i < a.rows; ++i)
      if (i == j && diag == 'U') a(i, j) = 1;
      else if (uplo == 'U' ? i > j : i < j) a(i, j) = 0;
  return a;
}

// Solves op(A) X = B on several teams and puts X back into the dense system.
template <class T, class Entry>
void check(const std::string& what, char op, const Dense<T>& a, Entry entry) {
  const int64_t n = a.rows, nrhs = 61;
  const auto dense = test::apply(op, a);
  auto x = test::multiply(dense, random_matrix<T>(n, nrhs, 9));
  const auto right_sides = x;
  // The right-hand sides move into storage with 3 rows of padding, whose first element, b.data[n],
  // must still be zero after the solve.
  Dense<T> b0(n, nrhs, 3);
  for (int64_t j = 0; j < nrhs; ++j) std::copy_n(&x(0, j), n, &b0(0, j));
  for (int threads : {1, 2, 4, 7}) {
    const Threads use(threads);
    const Switch limit(&core::Switches::team_limit, threads == 7 ? 3 : 0);  // a team smaller than asked for
    const Road road("lapack.solve.columns");
    auto b = b0;
    int64_t info = -77;
    entry(&nrhs, b.ptr(), &b.ld, &info);
    EXPECT_EQ(info, 0) << what;
    EXPECT_LE(difference(test::multiply(dense, b), right_sides), tolerance<T>(40)) << what << " on " << threads;
    EXPECT_EQ(b.data[n], T(0)) << "padding";
    EXPECT_EQ(road.runs(), threads > 1) << what;

    // One right-hand side solved alone must agree with the first of the 61. Setting columns to 1
    // limits the comparison to that column.
    const int64_t alone = 1;
    auto first = b0;
    entry(&alone, first.ptr(), &first.ld, &info);
    first.columns = b.columns = 1;
    EXPECT_LE(difference(first, b), tolerance<T>(n)) << what;
  }
}

// The arguments before nrhs come in parentheses so that their commas do not split them, and WITH
// strips the parentheses again. SOLVE(trans, general, getrs, (&trans, &n), lu.ptr(), &n,
// pivots.data()) thus calls entry::getrs(&trans, &n, nrhs, lu.ptr(), &n, pivots.data(), b, ldb,
// info). T must name the element type wherever the macro is used.
#define SOLVE(trans, dense, op, before, ...)                                      \
  check<T>(#op, trans, dense, [&](ozr_in nrhs, T* b, ozr_in ldb, int64_t* info) { \
    entry::op(WITH before, nrhs, __VA_ARGS__, b, ldb, info);                      \
  })
#define WITH(...) __VA_ARGS__

TYPED_TEST(ColumnSolves, FullAndPacked) {
  using T = TypeParam;
  const int64_t n = 131, lwork = 64 * n;
  int64_t info;
  // The factorizations below share this array and overwrite it, so each solve has to come before
  // the next factorization.
  std::vector<int64_t> pivots(n);
  std::vector<T> work(lwork);
  const auto definite = random_definite<T>(n, 1), symmetric = random_symmetric<T>(n, 3, false);
  auto general = random_matrix<T>(n, n, 1);
  for (int64_t j = 0; j < n; ++j) general(j, j) += real_t<T>(n);
  auto lu = general;
  kernel::getrf(&n, &n, lu.ptr(), &n, pivots.data(), &info);
  for (char trans : {'N', 'T', 'C'}) SOLVE(trans, general, getrs, (&trans, &n), lu.ptr(), &n, pivots.data());

  for (const char* uplo : {"U", "l"}) {
    // Clears the bit that tells small ASCII letters from capitals, because packed and triangle
    // know only 'U' as upper. The solvers still get the letter as written.
    const char side = *uplo & ~32;
    auto a = definite;
    auto ap = packed(definite, side);
    kernel::potrf(uplo, &n, a.ptr(), &n, &info);
    SOLVE('N', definite, potrs, (uplo, &n), a.ptr(), &n);
    kernel::pptrf(uplo, &n, ap.data(), &info);
    SOLVE('N', definite, pptrs, (uplo, &n), ap.data());
    for (char trans : {'N', 'T', 'C'})
      for (char diag : {'N', 'U'}) {
        auto scaled = definite;  // a unit diagonal needs small elements beside it
        for (T& x : scaled.data) x /= real_t<T>(n);
        ap = packed(scaled, side);
        SOLVE(trans, triangle(scaled, side, diag), tptrs, (uplo, &trans, &diag, &n), ap.data());
      }
    a = symmetric;
    kernel::sytrf(uplo, &n, a.ptr(), &n, pivots.data(), work.data(), &lwork, &info);
    SOLVE('N', symmetric, sytrs, (uplo, &n), a.ptr(), &n, pivots.data());
    ap = packed(symmetric, side);
    kernel::sptrf(uplo, &n, ap.data(), pivots.data(), &info);
    SOLVE('N', symmetric, sptrs, (uplo, &n), ap.data(), pivots.data());
    if constexpr (is_complex<T>) {
      const auto hermitian = random_symmetric<T>(n, 4, true);
      a = hermitian;
      kernel::hetrf(uplo, &n, a.ptr(), &n, pivots.data(), work.data(), &lwork, &info);
      SOLVE('N', hermitian, hetrs, (uplo, &n), a.ptr(), &n, pivots.data());
      ap = packed(hermitian, side);
      kernel::hptrf(uplo, &n, ap.data(), pivots.data(), &info);
      SOLVE('N', hermitian, hptrs, (uplo, &n), ap.data(), pivots.data());
    }
  }
}

TYPED_TEST(ColumnSolves, BandAndTridiagonal) {
  using T = TypeParam;
  using R = real_t<T>;
  const int64_t n = 301, kl = 3, ku = 5;
  int64_t info;
  std::vector<int64_t> pivots(n);
  const auto a = random_banded<T>(n, n, kl, ku, 1);
  auto ab = banded(a, kl, ku, 2 * kl + ku + 1);
  kernel::gbtrf(&n, &n, &kl, &ku, ab.ptr(), &ab.ld, pivots.data(), &info);
  for (char trans : {'N', 'T', 'C'}) SOLVE(trans, a, gbtrs, (&trans, &n, &kl, &ku), ab.ptr(), &ab.ld, pivots.data());

  const auto definite = [&](int64_t width) {
    auto s = random_symmetric<T>(n, 2);
    // pbtrf and pttrf need a positive definite matrix, hence the 10 added to the diagonal, against
    // at most 6 neighbours in a row for width 3.
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < n; ++i) s(i, j) = std::abs(i - j) > width ? T(0) : s(i, j) + T(i == j ? 10 : 0);
    return s;
  };
  const auto s = definite(kl);
  for (const char* uplo : {"U", "L"}) {
    const bool upper = *uplo == 'U';
    auto half = upper ? banded(s, 0, kl, kl + 1) : banded(s, kl, 0, kl + 1);
    // The triangular solves come first, since pbtrf then overwrites half with its factor.
    for (char trans : {'N', 'T', 'C'})
      SOLVE(trans, triangle(s, *uplo), tbtrs, (uplo, &trans, "N", &n, &kl), half.ptr(), &half.ld);
    kernel::pbtrf(uplo, &n, &kl, half.ptr(), &half.ld, &info);
    SOLVE('N', s, pbtrs, (uplo, &n, &kl), half.ptr(), &half.ld);
  }

  const auto t = definite(1);
  std::vector<T> dl(n), d(n), du(n), du2(n), e(n);
  std::vector<R> real_d(n);
  for (int64_t i = 0; i < n; ++i) {
    d[i] = real_d[i] = std::real(t(i, i));
    if (i + 1 < n) dl[i] = e[i] = t(i + 1, i), du[i] = t(i, i + 1);
  }
  kernel::pttrf(&n, real_d.data(), e.data(), &info);
  if constexpr (is_complex<T>) {
    SOLVE('N', t, pttrs, ("L", &n), real_d.data(), e.data());
    // pttrs takes e as the diagonal above when given 'U'. Since e came from below the diagonal of
    // t, this describes the transpose of t, hence the 'T'.
    SOLVE('T', t, pttrs, ("U", &n), real_d.data(), e.data());  // the same numbers above the diagonal
  } else {
    SOLVE('N', t, pttrs, (&n), real_d.data(), e.data());
  }
  // dttrfb gets copies of dl and d, since gttrf needs the originals. gttrf runs last because it
  // overwrites du, which dttrsb still reads.
  auto unpivoted_dl = dl, unpivoted_d = d;
  entry::dttrfb(&n, unpivoted_dl.data(), unpivoted_d.data(), du.data(), &info);
  EXPECT_EQ(info, 0);
  for (char trans : {'N', 'T', 'C'})
    SOLVE(trans, t, dttrsb, (&trans, &n), unpivoted_dl.data(), unpivoted_d.data(), du.data());
  kernel::gttrf(&n, dl.data(), d.data(), du.data(), du2.data(), pivots.data(), &info);
  for (char trans : {'N', 'T', 'C'})
    SOLVE(trans, t, gttrs, (&trans, &n), dl.data(), d.data(), du.data(), du2.data(), pivots.data());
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
  // Negative codes give the position of the wrong argument. A positive one, as from tptrs, is the
  // number of the diagonal element that is zero.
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

// A common slip. The kernels would exchange rows outside the matrix.
TYPED_TEST(ColumnSolves, PivotsThatCountFromZeroAreAWrongArgument) {
  using T = TypeParam;
  const int64_t n = 20, kl = 2, ku = 1, ld = 2 * kl + ku + 1, size = n * n;
  const auto a0 = random_matrix<T>(n, n, 1);
  auto a = a0, b = a0;
  std::vector<T> work(size), second(n);
  std::vector<int64_t> pivots(n);
  int64_t info = 0;
  // The storage of a also serves as band, packed and tridiagonal array: 6 * 20 = 120 and 20 * 21 /
  // 2 = 210 elements fit into its 400, and three diagonals take 20 places each.
  T* const x = a.ptr();
  const auto count_from_zero = [&] {
    EXPECT_EQ(info, 0);
    // Moves each pivot one step towards zero: 3 becomes 2, and -3, which belongs to a 2 x 2 block,
    // becomes -2.
    for (int64_t& pivot : pivots) pivot -= pivot > 0 ? 1 : -1;
  };
  const auto expect = [&](int64_t code) {
    // The exchange puts info back to 0, so the code of one refused call cannot pass for the answer
    // of the next.
    EXPECT_EQ(std::exchange(info, 0), code);
    EXPECT_EQ(b.data, a0.data);
  };
  ::testing::internal::CaptureStderr();
  for (const int64_t nrhs : {1, 3}) {
    a = a0;
    entry::getrf(&n, &n, x, &n, pivots.data(), &info), count_from_zero();
    entry::getrs("N", &n, &nrhs, x, &n, pivots.data(), b.ptr(), &n, &info), expect(-6);
    // getri and sytri work in place, so their factor is compared too: a refused call may not have
    // begun to overwrite it.
    const auto factor = a;
    entry::getri(&n, x, &n, pivots.data(), work.data(), &size, &info), expect(-4);
    EXPECT_EQ(a.data, factor.data);
    a = a0;
    entry::gbtrf(&n, &n, &kl, &ku, x, &ld, pivots.data(), &info), count_from_zero();
    entry::gbtrs("T", &n, &kl, &ku, &nrhs, x, &ld, pivots.data(), b.ptr(), &n, &info), expect(-8);
    a = a0;
    entry::gttrf(&n, x, x + n, x + 2 * n, second.data(), pivots.data(), &info), count_from_zero();
    entry::gttrs("N", &n, &nrhs, x, x + n, x + 2 * n, second.data(), pivots.data(), b.ptr(), &n, &info), expect(-8);
    for (const char* uplo : {"U", "L"}) {
      a = a0;
      entry::sptrf(uplo, &n, x, pivots.data(), &info), count_from_zero();
      entry::sptrs(uplo, &n, &nrhs, x, pivots.data(), b.ptr(), &n, &info), expect(-5);
      a = a0;
      entry::sytrf(uplo, &n, x, &n, pivots.data(), work.data(), &size, &info), count_from_zero();
      entry::sytrs(uplo, &n, &nrhs, x, &n, pivots.data(), b.ptr(), &n, &info), expect(-6);
      const auto indefinite = a;
      entry::sytri(uplo, &n, x, &n, pivots.data(), work.data(), &info), expect(-5);
      EXPECT_EQ(a.data, indefinite.data);
    }
  }
  ::testing::internal::GetCapturedStderr();
}

// The NaN is there to be seen: neither factorization nor solve may call it an error, and leave B as it was.
TYPED_TEST(ColumnSolves, BandsWithNaNOrOverflowGiveNaN) {
  using T = TypeParam;
  const int64_t n = 300, kl = 130, ku = 40, nrhs = 2;
  for (const real_t<T> element : {std::numeric_limits<real_t<T>>::quiet_NaN(), std::numeric_limits<real_t<T>>::max()})
    for (const int threads : {1, 4}) {
      const Threads use(threads);
      auto a = random_banded<T>(n, n, kl, ku, 1);
      for (int64_t i = n / 2; i < n / 2 + 3; ++i) a(i, n / 2) = a(i, n / 2 + 1) = element;
      auto ab = banded(a, kl, ku, 2 * kl + ku + 1);
      auto b = random_matrix<T>(n, nrhs, 2);
      std::vector<int64_t> pivots(n);
      int64_t info = 7;
      entry::gbtrf(&n, &n, &kl, &ku, ab.ptr(), &ab.ld, pivots.data(), &info);
      EXPECT_EQ(info, 0);
      // Pivots count from 1 and reach at most kl rows down: 1 to 131 for i = 0, 251 to 300 for i =
      // 250. NaN in the search for the largest element must not lead out of that range.
      for (int64_t i = 0; i < n; ++i) EXPECT_TRUE(pivots[i] > i && pivots[i] <= std::min(n, i + 1 + kl)) << i;
      entry::gbtrs("N", &n, &kl, &ku, &nrhs, ab.ptr(), &ab.ld, pivots.data(), b.ptr(), &n, &info);
      EXPECT_EQ(info, 0);
      // Row 0 lies far above the spoiled rows 150 to 152, so what is not finite reaches it only
      // through the backward substitution.
      EXPECT_FALSE(std::isfinite(std::abs(b(0, 0))));
    }
}

TYPED_TEST(ColumnSolves, TakePivotsOfTallMatricesAndThoseMadeByHandAndTrianglesWithoutAny) {
  using T = TypeParam;
  const int64_t n = 3, one = 1, none = 0, pivots[] = {2, 3, 1};
  const T identity[] = {1, 0, 0, 0, 1, 0, 0, 0, 1};
  T x[] = {1, 2, 3};
  int64_t info = 7;
  // The factor is the identity, so the solve only exchanges rows: 1, 2, 3 becomes 2, 1, 3, then 2,
  // 3, 1, then 1, 3, 2. The last pivot points upwards, which getrf never yields but a caller may
  // write.
  entry::getrs("N", &n, &one, identity, &n, pivots, x, &n, &info);
  EXPECT_EQ(info, 0);
  EXPECT_EQ((std::vector<T>(x, x + n)), (std::vector<T>{1, 3, 2}));

  // The order is 2 but the pivots name row 3, as after factoring a matrix with more rows than
  // columns. The column 1, 2, 3 becomes 3, 2, 1 and then 3, 1, 2.
  const int64_t columns = 2, nrhs = 2, in_third_row[] = {3, 3};
  T tall[] = {1, 2, 3, 4, 5, 6};
  entry::getrs("N", &columns, &nrhs, identity, &n, in_third_row, tall, &n, &info);
  EXPECT_EQ(info, 0);
  EXPECT_EQ((std::vector<T>(tall, tall + 6)), (std::vector<T>{3, 1, 2, 6, 4, 5}));
  // Here ldb = 2 is smaller than the pivot, which does no harm with a single column: 3, 1, 2
  // becomes 2, 3, 1, and the other three numbers stay.
  entry::getrs("N", &columns, &one, identity, &n, in_third_row, tall, &columns, &info);
  EXPECT_EQ(info, 0);
  EXPECT_EQ((std::vector<T>(tall, tall + 6)), (std::vector<T>{2, 3, 1, 6, 4, 5}));

  // The smallest denormal divided by itself gives 1, whereas its reciprocal overflows to infinity.
  // With kl = 0 there is no L and nothing to exchange, so the pivots may be null.
  const T tiny = std::numeric_limits<real_t<T>>::denorm_min(), diagonal[] = {1, tiny, 1};
  T b[] = {1, tiny, 3};
  entry::gbtrs("N", &n, &none, &none, &one, diagonal, &one, nullptr, b, &n, &info);
  EXPECT_EQ(info, 0);
  EXPECT_EQ((std::vector<T>(b, b + n)), (std::vector<T>{1, 1, 3}));
}

TYPED_TEST(ColumnSolves, AnEmptySystemNeedsNoArrays) {
  using T = TypeParam;
  const int64_t n = 0, nrhs = 3, ld = 1;
  // With n = 0 there is no element to read, so null arrays are accepted, and info must still
  // change from 7 to 0.
  T* const none = nullptr;
  int64_t info = 7;
  entry::sytrs("U", &n, &nrhs, none, &ld, nullptr, none, &ld, &info);
  EXPECT_EQ(info, 0);
}

}  // namespace
}  // namespace ozr::test
