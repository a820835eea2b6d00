// Eigenvectors of tridiagonal matrices: divide and conquer, and inverse iteration.
#include <algorithm>
#include <array>
#include <numeric>

#include "core/lapack/kernels.h"
#include "core/lapack/tuning.h"
#include "support/last_page.h"
#include "support/matrices.h"
#include "support/run.h"

namespace ozr::test {
namespace {

// Solves symmetric tridiagonal eigenproblems through several routines and measures the answers.
// Tridiagonal builds an input of one of these kinds and judges eigenpairs by their residual and
// their orthogonality; solve wraps stedc for real and complex vectors. The solvers overwrite the
// diagonal and the couplings, so tests work on a copy and check against the untouched input.
// Inverse iteration instead takes its eigenvalues from stebz or sterf first and reads the matrix
// again. Small fixed matrices cover grading, NaNs, infinities, workspace queries and wrong
// arguments.
enum class Spectrum { spread, clustered, blocks };

template <class R>
struct Tridiagonal {
  // e gets n elements although n - 1 of them couple rows; expect_solved doesn't read the last one.
  Tridiagonal(int64_t order, Spectrum kind) : n(order), d(random_vector<R>(n, 5)), e(random_vector<R>(n, 6)) {
    if (kind == Spectrum::clustered)  // glued copies of one matrix: its eigenvalues come in clusters
      for (int64_t i = 0; i < n; ++i) {
        // The diagonal runs 10, 9, ..., 0, ..., 9, 10 in each copy, with couplings of 1 inside and
        // 1e-4 between copies. Order 450 holds 21 full copies and 9 rows of another.
        d[i] = std::abs(static_cast<R>(i % 21) - 10);
        e[i] = i % 21 == 20 ? R(1e-4) : R(1);
      }
    // A zero coupling splits the matrix. Order 450 falls into blocks of 1, 1, 1, 147, 150 and 150
    // rows, so blocks of a single row are covered as well.
    if (kind == Spectrum::blocks)
      for (int64_t i = 0; i < n; ++i)
        if (i % 150 == 149 || i < 3) e[i] = 0;
  }

  // The largest element of T*V - V*diag(values) and the largest deviation of V^H*V from the identity.
  template <class T>
  void expect_solved(const std::vector<R>& values, const Dense<T>& v, double enough) const {
    // Works from the columns of v, which may be fewer than the values: inverse iteration passes n
    // values and at most 400 vectors. The first and last rows have one neighbour, hence the two
    // conditions in the loop. The residual may be 20 times larger than the deviation from
    // orthogonality.
    double residual = 0;
    for (int64_t j = 0; j < v.columns; ++j)
      for (int64_t i = 0; i < n; ++i) {
        T sum = (d[i] - values[j]) * v(i, j);
        if (i > 0) sum += e[i - 1] * v(i - 1, j);
        if (i + 1 < n) sum += e[i] * v(i + 1, j);
        residual = std::max<double>(residual, std::abs(sum));
      }
    EXPECT_LT(residual, 20 * enough);
    expect_orthogonal(v, enough);
  }
  template <class T>
  static void expect_orthogonal(const Dense<T>& v, double enough) {
    Dense<T> product(v.columns, v.columns), identity(v.columns, v.columns);
    const T one = 1, zero = 0;
    for (int64_t i = 0; i < v.columns; ++i) identity(i, i) = 1;
    // Multiplies with the library's own gemm, where "C" is a plain transpose for real types. The
    // product is columns x columns, so v needn't be square.
    entry::gemm("C", "N", &v.columns, &v.columns, &v.rows, &one, v.ptr(), &v.ld, v.ptr(), &v.ld, &zero, product.ptr(),
                &product.ld);
    EXPECT_LT(difference(product, identity), enough);
  }

  // Must stay declared before d and e: members are initialised in this order, and both vectors
  // take their length from n.
  int64_t n;
  std::vector<R> d, e;
};

template <class T>
struct DivideAndConquer : ::testing::Test {
  // Clears the leaf size that a test may have set, also when an assertion ends that test early.
  ~DivideAndConquer() { ozr_core_clear_tuning(); }
};
TYPED_TEST_SUITE(DivideAndConquer, Elements);

template <class T>
int64_t solve(const char* compz, Tridiagonal<real_t<T>>& t, Dense<T>& z) {
  // The absolute value is for the test that passes an order of -1: a negative length would turn
  // into a huge one in the vectors below, and stedc would not be reached to refuse it.
  const int64_t n = t.n, lwork = 6 * n * n + 100 * std::abs(n), liwork = 6 + 80 * std::abs(n);
  std::vector<T> work(lwork);
  // The complex routine takes a real workspace as well, here with the same length as the complex
  // one; the real routine has no such argument.
  std::vector<real_t<T>> rwork(is_complex<T> ? lwork : 0);
  std::vector<int64_t> iwork(liwork);
  int64_t info = 1;
  if constexpr (is_complex<T>)
    entry::stedc(compz, &n, t.d.data(), t.e.data(), z.ptr(), &z.ld, work.data(), &lwork, rwork.data(), &lwork,
                 iwork.data(), &liwork, &info);
  else
    entry::stedc(compz, &n, t.d.data(), t.e.data(), z.ptr(), &z.ld, work.data(), &lwork, iwork.data(), &liwork, &info);
  return info;
}

TYPED_TEST(DivideAndConquer, SolvesTridiagonalMatrices) {
  using T = TypeParam;
  using R = real_t<T>;
  ozr_core_set_tuning(query::leaf_size, "LAED0", 60);
  for (const Spectrum kind : {Spectrum::spread, Spectrum::clustered, Spectrum::blocks})
    for (const auto& [threads, granted] : {std::pair{1, 0}, {2, 0}, {7, 0}, {4, 2}}) {
      const int64_t n = threads == 2 ? 1205 : 450;  // merges one by one, and side by side
      SCOPED_TRACE(testing::Message() << n << ", kind " << static_cast<int>(kind) << ", " << threads << " threads");
      const Threads use(threads);
      const Switch limit(&core::Switches::team_limit, granted);
      const Road laed0("lapack.laed0");
      const Tridiagonal<R> input(n, kind);
      auto t = input;
      Dense<T> z(n, n, 1);
      ASSERT_EQ(solve("I", t, z), 0);
      EXPECT_TRUE(std::is_sorted(t.d.begin(), t.d.end()));
      input.expect_solved(t.d, z, 4 * tolerance<T>(std::sqrt(n)));
      // One thread must not take this road, and more than one must, also where the team limit is
      // set to 2.
      EXPECT_EQ(laed0.runs() > 0, threads > 1);
      // The check with a given basis below runs for order 450 only.
      if (n > 450) continue;

      const auto basis = z;  // any unitary matrix will do
      auto product = basis;
      // The first call replaced the diagonal by the eigenvalues, so the input has to be restored
      // before the second one.
      t = input;
      ASSERT_EQ(solve("V", t, product), 0);
      const T one = 1, zero = 0;
      // With "V" the driver returns basis * V. Multiplying by basis^H from the left gives V back,
      // which can be checked against the tridiagonal matrix. The extra product is allowed twice
      // the error.
      entry::gemm("C", "N", &n, &n, &n, &one, basis.ptr(), &basis.ld, product.ptr(), &product.ld, &zero, z.ptr(),
                  &z.ld);
      input.expect_solved(t.d, z, 8 * tolerance<T>(std::sqrt(n)));
    }
}

// What the published driver gets wrong.
TYPED_TEST(DivideAndConquer, KeepsToItsRowsAndReportsNans) {
  using T = TypeParam;
  using R = real_t<T>;
  const int64_t n = 60;
  const Tridiagonal<R> input(n, Spectrum::spread);
  Dense<T> z(n, n, 2);
  // Fills the padding below each column too. The identity then goes into the n x n part alone, so
  // "V" must return the vectors of the tridiagonal matrix itself.
  std::fill(z.data.begin(), z.data.end(), T(7));
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = 0; i < n; ++i) z(i, j) = i == j ? 1 : 0;
  auto t = input;
  ASSERT_EQ(solve("V", t, z), 0);
  input.expect_solved(t.d, z, 4 * tolerance<T>(std::sqrt(n)));
  // Element n of a column is the first one below the matrix; it must still hold the 7.
  for (int64_t j = 0; j < n; ++j) EXPECT_EQ(z.data[n + j * z.ld], T(7));

  t = input;
  // A single NaN among the couplings must give a positive info and show in the values, not pass as
  // a solution.
  t.e[20] = std::numeric_limits<R>::quiet_NaN();
  EXPECT_GT(solve("I", t, z), 0);
  EXPECT_TRUE(std::isnan(t.d[0]));
  t.n = -1;
  // The order is the second argument of stedc, hence -2.
  EXPECT_EQ(solve("I", t, z), -2);
}

TYPED_TEST(DivideAndConquer, SmallSymmetricMatricesReportNans) {
  using T = TypeParam;
  using R = real_t<T>;
  for (const int64_t n : {2, 30})
    for (const char* jobz : {"N", "V"}) {
      SCOPED_TRACE(testing::Message() << n << jobz);
      auto a = random_matrix<T>(n, n);
      // The corner lies in the lower triangle, the one "L" tells the driver to read. For n = 2 it
      // is the single element off the diagonal.
      a(n - 1, 0) = std::numeric_limits<R>::quiet_NaN();
      const int64_t room = 5 * n * n + 10 * n;
      std::vector<T> work(room);
      std::vector<R> w(n), rwork(room);
      std::vector<int64_t> iwork(room);
      int64_t info = 0;
      if constexpr (is_complex<T>)
        entry::heevd(jobz, "L", &n, a.ptr(), &n, w.data(), work.data(), &room, rwork.data(), &room, iwork.data(), &room,
                     &info);
      else entry::syevd(jobz, "L", &n, a.ptr(), &n, w.data(), work.data(), &room, iwork.data(), &room, &info);
      EXPECT_GT(info, 0);
    }
}

// A float holds whole numbers up to 2^24.
TEST(EigenvalueDrivers, AskForEnoughWorkInSinglePrecision) {
  const int64_t ask = -1;
  // For n = 2895 the real driver needs 1 + 17370 + 16762050 = 16779421 elements. Floats are 2
  // apart there, and the nearest even choice is 16779420, one too few, so the answer has to be
  // rounded up.
  for (const int64_t n : {2895, 2896, 8193}) {
    float w, work, rwork;
    cfloat complex_work;
    int64_t iwork, info;
    // A length of -1 asks for sizes, so scalars can stand in for the matrix and the arrays.
    entry::syevd("V", "L", &n, &work, &n, &w, &work, &ask, &iwork, &ask, &info);
    EXPECT_GE(static_cast<int64_t>(work), 1 + 6 * n + 2 * n * n);
    entry::heevd("V", "L", &n, &complex_work, &n, &w, &complex_work, &ask, &rwork, &ask, &iwork, &ask, &info);
    // For n = 8193 the bound is 16386 + 67125249 = 67141635. Floats are 8 apart at that size, and
    // rounding to the nearest would lose 3.
    EXPECT_GE(static_cast<int64_t>(complex_work.real()), 2 * n + n * n);
    EXPECT_GE(static_cast<int64_t>(rwork), 1 + 5 * n + 2 * n * n);
  }
}

TEST(EigenvaluesAlone, NeedNoArraysForAnEmptyMatrix) {
  const int64_t zero = 0;
  const float bound = 0;
  // found and info start at 1, so both zeros must have been written by the call.
  int64_t found = 1, blocks, info = 1;
  entry::stebz("A", "B", &zero, &bound, &bound, &zero, &zero, &bound, nullptr, nullptr, &found, &blocks, nullptr,
               nullptr, nullptr, nullptr, nullptr, &info);
  EXPECT_EQ(found, 0);
  EXPECT_EQ(info, 0);
}

// The published iteration finds 4.0019.
TEST(EigenvaluesAlone, KeepTheirDigitsInAGradedMatrix) {
  const int64_t n = 5;
  for (const float scale : {1.0f, 0x1p-120f}) {
    // Up to the tiny elements, the last three rows are {0, 2, 0}, {2, 2, 2}, {0, 2, 0} with
    // eigenvalues 0 and the roots of x*x - 2x - 8, which are -2 and 4. These are the smallest and
    // the largest of the five, so they end up in d[0] and d[4].
    float d[] = {0, 1e-7f, 2e-7f, 2, 0}, e[] = {1e-14f, -1e-7f, 2, 2};
    for (float& x : d) x *= scale;
    // At the scale 2^-120 the element 1e-14 underflows to zero and those near 1e-7 become
    // subnormal, while the 2s stay normal numbers. The two outer eigenvalues must survive that.
    for (float& x : e) x *= scale;
    int64_t info = 1;
    entry::sterf(&n, d, e, &info);
    EXPECT_EQ(info, 0);
    EXPECT_NEAR(d[0] / scale, -2, 1e-6);
    EXPECT_NEAR(d[4] / scale, 4, 2e-6);
  }
}

// The published iterations call NaNs eigenvalues. An infinity on the diagonal stands apart.
TEST(EigenvaluesAlone, SayWhereAnInfinityLeavesNone) {
  const int64_t n = 3;
  for (const bool on_diagonal : {false, true}) {
    double d[] = {1, 2, 3}, e[] = {1, 1}, z[n * n], work[2 * n];
    (on_diagonal ? d : e)[0] = std::numeric_limits<double>::infinity();
    // Copied after the infinity went in and before sterf overwrites both arrays, so steqr sees the
    // same matrix.
    double d2[] = {d[0], d[1], d[2]}, e2[] = {e[0], e[1]};
    int64_t info = 1, info2 = 1;
    entry::sterf(&n, d, e, &info);
    entry::steqr("N", &n, d2, e2, z, &n, work, &info2);
    // An infinite coupling leaves nothing to solve, and info counts both couplings, n - 1 = 2. An
    // infinite diagonal element is no failure.
    EXPECT_EQ(info, on_diagonal ? 0 : n - 1);
    EXPECT_EQ(info2, info);
    if (!on_diagonal) continue;
    // With row 0 set apart, {2, 1}, {1, 3} remains. Its eigenvalues are (5 - sqrt(5)) / 2, about
    // 1.38, and (5 + sqrt(5)) / 2, and the smaller one sorts first.
    EXPECT_NEAR(d[0], (5 - std::sqrt(5)) / 2, 1e-14);
    EXPECT_NEAR(d2[0], d[0], 1e-14);
  }
}

// The published iteration gives up.
TEST(Iteration, ConvergesForAStronglyGradedMatrix) {
  const int64_t n = 5;
  float d[] = {9.78476e30f, -14.7578f, -7.99959e-32f, -1.07708e31f, 0};
  float e[] = {0, -0.00392595f, -2.04351e-5f, -3.04937e-17f}, z[n * n], work[2 * n];
  int64_t info = 1;
  entry::steqr("I", &n, d, e, z, &n, work, &info);
  EXPECT_EQ(info, 0);
  // Beside such a diagonal the couplings are negligible: the smallest eigenvalue is d[3] itself,
  // and its vector is the unit vector of row 3. z[3] is that row in the first column; its sign is
  // free, hence the absolute value.
  EXPECT_FLOAT_EQ(d[0], -1.07708e31f);
  EXPECT_FLOAT_EQ(std::abs(z[3]), 1);
}

TYPED_TEST(DivideAndConquer, SurvivesFailedAllocations) {
  using T = TypeParam;
  const Threads use(2);
  const int64_t n = 450;
  const Tridiagonal<real_t<T>> input(n, Spectrum::clustered);
  for (const int64_t which : {1, 2, 4, 5}) {
    SCOPED_TRACE(testing::Message() << "allocation " << which);
    const Switch failing(&core::Switches::fail_allocation, which);
    auto t = input;
    Dense<T> z(n, n);
    // A refused allocation may change the road taken but not the outcome: info stays 0, and the
    // limits for the residual and orthogonality are those of an undisturbed run.
    ASSERT_EQ(solve("I", t, z), 0);
    input.expect_solved(t.d, z, 4 * tolerance<T>(std::sqrt(n)));
  }
}

// Otherwise eigenvectors of neighbours are not orthogonal.
TEST(SecularEquation, RootKeepsItsDistancesFromPolesInACluster) {
  // Counts from one: the root asked for belongs to poles[2].
  const int64_t n = 4, third = 3;
  const double poles[] = {2.3e-11, 3.3e-11, 3.6e-11, 0.87}, weights[] = {4e-4, -7e-5, 2e-5, 1}, rho = 0.2;
  double distances[n], root = 0;
  int64_t info = 1;
  kernel::laed4(&n, &third, poles, weights, distances, &rho, &root, &info);
  EXPECT_EQ(info, 0);
  for (int i = 0; i < 2; ++i)
    EXPECT_NEAR((distances[2] - distances[i]) / (poles[2] - poles[i]), 1, 1e-9) << "pole " << i;
}

// The routine under stedc, with the eigenvectors of the full matrix.
TEST(Deflation, OrderEndsWithItsMemory) {
  const int64_t n = 4, half = 2;
  // from orders each half by itself and counts from one: 1, 2 in the first half and 1, 2 again in
  // the second.
  int64_t kept = 0, info = 1, from[] = {1, 2, 1, 2}, packed[4], places[4], kinds[4];
  double d[] = {1, 2, 1.5, 2.5}, z[] = {1, 1, 1, 1}, rho = 0.5, q[16] = {}, q2[16], poles[4], weights[4];
  LastPage page;
  // The held vector has exactly n elements, so touching element n would leave the array.
  entry::laed2(&kept, &n, &half, d, q, &n, from, &rho, z, poles, weights, q2, page.hold(std::vector<int64_t>(n)),
               packed, places, kinds, &info);
  EXPECT_EQ(info, 0);
  // Four different values with equal weights leave nothing to deflate. The halves {1, 2} and {1.5,
  // 2.5} must then come out merged as 1, 1.5, 2, 2.5. The vectors in q are zeros and are not
  // examined.
  EXPECT_EQ(kept, n);
  EXPECT_TRUE(std::ranges::equal(poles, std::array{1.0, 1.5, 2.0, 2.5}));
}

TYPED_TEST(DivideAndConquer, UpdatesTheVectorsOfAFullMatrix) {
  using T = TypeParam;
  using R = real_t<T>;
  for (const Spectrum kind : {Spectrum::spread, Spectrum::clustered})
    for (const auto& [n, threads, granted] :
         {std::tuple<int64_t, int, int>{60, 2, 0}, {130, 7, 0}, {400, 2, 0}, {420, 7, 0}, {420, 7, 3}}) {
      SCOPED_TRACE(testing::Message() << n << ", kind " << static_cast<int>(kind) << ", " << threads << " threads");
      const Threads use(threads);
      const Switch limit(&core::Switches::team_limit, granted);
      const Tridiagonal<R> input(n, kind);
      auto t = input;
      Dense<T> q(n, n, 3), store(n, n, 5);  // starts as the identity: the vectors of the tridiagonal matrix come out
      for (int64_t i = 0; i < n; ++i) q(i, i) = 1;
      const int64_t full = 1;
      std::vector<R> work(4 * n * n + 100 * n);
      std::vector<int64_t> iwork(6 + 80 * n);
      int64_t info = 1;
      // The real routine has a leading argument that chooses the kind of problem, which the
      // complex one lacks. Both then take the number of rows of q and the order, here the same n.
      if constexpr (is_complex<T>)
        entry::laed0(&n, &n, t.d.data(), t.e.data(), q.ptr(), &q.ld, store.ptr(), &store.ld, work.data(), iwork.data(),
                     &info);
      else
        entry::laed0(&full, &n, &n, t.d.data(), t.e.data(), q.ptr(), &q.ld, store.ptr(), &store.ld, work.data(),
                     iwork.data(), &info);
      ASSERT_EQ(info, 0);
      input.expect_solved(t.d, q, 4 * tolerance<T>(std::sqrt(n)));
    }
}

template <class T>
struct InverseIteration : ::testing::Test {};
TYPED_TEST_SUITE(InverseIteration, Elements);

TYPED_TEST(InverseIteration, FindsOrthogonalVectors) {
  using T = TypeParam;
  using R = real_t<T>;
  for (const Spectrum kind : {Spectrum::spread, Spectrum::clustered, Spectrum::blocks})
    for (const auto& [n, threads, granted] :
         {std::tuple<int64_t, int, int>{1, 2, 0}, {300, 4, 0}, {1050, 1, 0}, {1050, 7, 0}, {1050, 7, 3}}) {
      SCOPED_TRACE(testing::Message() << n << ", kind " << static_cast<int>(kind) << ", " << threads << " threads");
      const Threads use(threads);
      const Switch limit(&core::Switches::team_limit, granted);
      const Tridiagonal<R> t(n, kind);
      const R unused = 0, exact = 0;
      const int64_t none = 0;
      std::vector<R> w(n), work(5 * n);
      std::vector<int64_t> block(n), split(n), iwork(3 * n), failed(n);
      int64_t m = 0, blocks = 0, info = 1;
      // "A" asks for all values, so the bounds and indices are not used. "B" groups the values by
      // block, the order in which stein expects them together with block and split.
      kernel::stebz("A", "B", &n, &unused, &unused, &none, &none, &exact, t.d.data(), t.e.data(), &m, &blocks, w.data(),
                    block.data(), split.data(), work.data(), iwork.data(), &info);
      ASSERT_EQ(info, 0);
      // At most 400 vectors are computed, so for order 1050 they belong to the first 400 values in
      // block order.
      m = std::min<int64_t>(m, 400);
      Dense<T> z(n, m, 2);
      // A vector is zero outside the block of its eigenvalue, and stein has to write those zeros
      // itself. Starting from 7 shows any that it leaves out; starting from zeros would hide them.
      std::fill(z.data.begin(), z.data.end(), T(7));
      entry::stein(&n, t.d.data(), t.e.data(), &m, w.data(), block.data(), split.data(), z.ptr(), &z.ld, work.data(),
                   iwork.data(), failed.data(), &info);
      EXPECT_EQ(info, 0);
      t.expect_solved(w, z, 40 * tolerance<T>(std::sqrt(n)));
    }
}

TYPED_TEST(InverseIteration, VectorsAreTheSameAtAnyScale) {
  using T = TypeParam;
  using R = real_t<T>;
  const int64_t n = 60;
  const auto vectors = [&](int exponent) {
    Tridiagonal<R> t(n, Spectrum::spread);
    auto w = t.d, off = t.e;
    int64_t info = 1;
    // The values are found once at the plain scale and then scaled with the matrix. Finding them
    // again for each exponent could round differently and blur what is tested here.
    entry::sterf(&n, w.data(), off.data(), &info);
    for (auto* part : {&t.d, &t.e, &w})
      for (R& x : *part) x = std::scalbn(x, exponent);
    // Declares the matrix a single block that ends at row n.
    const std::vector<int64_t> block(n, 1), split(n, n);
    std::vector<R> work(5 * n);
    std::vector<int64_t> iwork(n), failed(n);
    Dense<T> z(n, n);
    entry::stein(&n, t.d.data(), t.e.data(), &n, w.data(), block.data(), split.data(), z.ptr(), &n, work.data(),
                 iwork.data(), failed.data(), &info);
    EXPECT_EQ(info, 0);
    return z.data;
  };
  const auto plain = vectors(0);
  const int most = std::numeric_limits<R>::max_exponent;
  // Multiplying by a power of two changes no digits as long as nothing overflows or becomes
  // subnormal, so the vectors must agree bit for bit. For float the exponents are 64, 108, -64 and
  // -88.
  for (const int exponent : {most / 2, most - 20, -most / 2, 40 - most})
    EXPECT_EQ(vectors(exponent), plain) << exponent;
}

TEST(InverseIteration, TinyEigenvaluesHaveOrthogonalVectors) {
  const int64_t n = 10;
  std::vector<double> d(n), e(n), work(5 * n);
  // The diagonal falls from 1 to 1e-180, and each coupling is half the element before it. The
  // first two rows give eigenvalues near 1.21 and -0.21; the other eight crowd around zero when
  // measured against the norm, though they differ by many orders of magnitude among themselves.
  for (int64_t i = 0; i < n; ++i) d[i] = std::pow(10, -20 * i), e[i] = d[i] / 2;
  auto w = d, off = e;
  const std::vector<int64_t> block(n, 1), split(n, n);
  std::vector<int64_t> iwork(n), failed(n);
  int64_t info = 1;
  entry::sterf(&n, w.data(), off.data(), &info);
  Dense<double> z(n, n);
  entry::stein(&n, d.data(), e.data(), &n, w.data(), block.data(), split.data(), z.ptr(), &n, work.data(), iwork.data(),
               failed.data(), &info);
  EXPECT_EQ(info, 0);
  for (int64_t j = 1; j < n; ++j)
    for (int64_t k = 0; k < j; ++k)
      EXPECT_NEAR(std::inner_product(&z(0, j), &z(0, j) + n, &z(0, k), 0.0), 0, 1e-14) << j << " " << k;
}

// The published routines call plain numbers a success.
TYPED_TEST(InverseIteration, FindsNothingInAMatrixThatIsNotFinite) {
  using T = TypeParam;
  using R = real_t<T>;
  const int64_t n = 3;
  const R unused = 0;
  for (const R odd : {std::numeric_limits<R>::quiet_NaN(), std::numeric_limits<R>::infinity()}) {
    // The guesses rise within one block and so pass the argument checks; the refusal must come
    // from the matrix itself.
    const R d[] = {1, odd, 3}, e[] = {1, 1}, guess[] = {1, 2, 3};
    R w[n], work[5 * n];
    int64_t m = 1, blocks, block[] = {1, 1, 1}, split[] = {n, n, n}, iwork[3 * n], failed[n], info = 0;
    T z[n * n];
    entry::stein(&n, d, e, &n, guess, block, split, z, &n, work, iwork, failed, &info);
    // stein reports all n vectors as failed. stebz below must give 1 and reset m, which starts at
    // 1, to 0.
    EXPECT_EQ(info, n);
    entry::stebz("A", "B", &n, &unused, &unused, &n, &n, &unused, d, e, &m, &blocks, w, block, split, work, iwork,
                 &info);
    EXPECT_EQ(info, 1);
    EXPECT_EQ(m, 0);
  }
}

TYPED_TEST(InverseIteration, RefusesBadArguments) {
  using T = TypeParam;
  using R = real_t<T>;
  const int64_t n = 3, m = 3, too_many = 4, little = 2;
  const std::vector<R> d{1, 2, 3}, e{0, 0, 0}, w{1, 2, 3}, descending{2, 1, 3};
  const std::vector<int64_t> block{1, 1, 1}, mixed{1, 2, 1}, none{0, 1, 1}, split{3, 3, 3};
  std::vector<T> z(16);
  std::vector<R> work(20);
  std::vector<int64_t> iwork(4), failed(4);
  // Passes on the arguments that the cases vary and keeps the others valid. The result starts at
  // 1, so an untouched info can't be taken for an answer.
  const auto info = [&](ozr_in count, const std::vector<R>& values, const std::vector<int64_t>& blocks, ozr_in ldz) {
    int64_t result = 1;
    entry::stein(&n, d.data(), e.data(), count, values.data(), blocks.data(), split.data(), z.data(), ldz, work.data(),
                 iwork.data(), failed.data(), &result);
    return result;
  };
  // The negative number is the position of the bad argument: count is the fourth, the values the
  // fifth, the blocks the sixth and ldz the ninth. The values must not fall within a block, and
  // block numbers start at 1 and must not fall either.
  EXPECT_EQ(info(&too_many, w, block, &n), -4);
  EXPECT_EQ(info(&m, w, block, &little), -9);
  EXPECT_EQ(info(&m, descending, block, &n), -5);
  EXPECT_EQ(info(&m, w, mixed, &n), -6);
  EXPECT_EQ(info(&m, w, none, &n), -6);
  // Every call above was refused, so no element of the vectors may have been written.
  EXPECT_EQ(z, std::vector<T>(16));
}

}  // namespace
}  // namespace ozr::test
