// The driver for singular values: U*S*V^H gives the matrix again, with orthogonal factors, on every team.
#include <string_view>

#include "core/lapack/tuning.h"
#include "ozr/lapack.h"
#include "support/matrices.h"
#include "support/run.h"

namespace ozr::test {
namespace {

// Decomposes matrices with entry::gesvd and checks the factors by their own properties. Found
// makes the call: it sizes the arrays from the two job letters and moves vectors that were
// returned in the matrix itself into u and vt. expect_decomposed computes the values alone and
// then with the wanted vectors, compares the two sets, tests the factors for orthogonality and
// multiplies them together again. The tests vary shape, scale, threads, workspace and failing
// allocations around these two helpers.
template <class T>
class SingularValues : public ::testing::Test {};
TYPED_TEST_SUITE(SingularValues, Elements);

template <class T>
struct Found {
  Dense<T> u, vt;
  std::vector<real_t<T>> s;
  // Starts at a value that no test accepts as success, so a call that leaves it alone is noticed.
  int64_t info = 7;

  // The matrix is taken by value because gesvd overwrites it. Job 'A' needs a square factor; for
  // the other letters min(rows, columns) vectors are enough room.
  Found(const char* jobs, Dense<T> a, bool tight = false)
      : u(a.rows, jobs[0] == 'A' ? a.rows : std::min(a.rows, a.columns)),
        vt(jobs[1] == 'A' ? a.columns : std::min(a.rows, a.columns), a.columns),
        s(std::min(a.rows, a.columns)) {
    const int64_t k = s.size(), longer = std::max(a.rows, a.columns);
    // The index picks the letter for the longer side: the first for a tall matrix, the second for
    // a wide one. If that side wants no vectors, less workspace will do. For 70 x 20 with "NA" the
    // tight size is 5 * 20 = 100 instead of max(3 * 20 + 70, 100) = 130.
    const bool triangle_is_enough = longer > 2 * k && jobs[a.rows < a.columns] == 'N';
    const int64_t lwork = !tight ? 70 * longer : triangle_is_enough ? 5 * k : std::max(3 * k + longer, 5 * k);
    std::vector<T> work(lwork);
    std::vector<real_t<T>> rwork(5 * k);
    // The complex routines take one more array, rwork, just before info; the pack lets one call
    // serve both signatures.
    const auto call = [&](auto... rest) {
      entry::gesvd(jobs, jobs + 1, &a.rows, &a.columns, a.ptr(), &a.ld, s.data(), u.ptr(), &u.ld, vt.ptr(), &vt.ld,
                   work.data(), &lwork, rest..., &info);
    };
    if constexpr (is_complex<T>) call(rwork.data());
    else call();
    // Job 'O' returns the first k vectors in the matrix: columns for U, rows for V^H. Copying them
    // out lets the checks treat 'O' like 'S'.
    for (int64_t i = 0; i < k; ++i) {
      for (int64_t r = 0; r < a.rows && jobs[0] == 'O'; ++r) u(r, i) = a(r, i);
      for (int64_t c = 0; c < a.columns && jobs[1] == 'O'; ++c) vt(i, c) = a(i, c);
    }
  }
};

template <class T>
void expect_identity(const Dense<T>& product) {
  Dense<T> identity(product.rows, product.columns);
  // Sets the diagonal alone and so relies on Dense starting out as zeros, as the padded factors in
  // expect_decomposed do too.
  for (int64_t i = 0; i < product.rows; ++i) identity(i, i) = 1;
  EXPECT_LT(difference(product, identity), tolerance<T>(product.rows));
}

template <class T>
void expect_decomposed(const char* jobs, const Dense<T>& a, bool tight) {
  const int64_t m = a.rows, n = a.columns;
  const Found<T> values("NN", a), found(jobs, a, tight);
  ASSERT_EQ(found.info, 0);
  EXPECT_LT(difference(found.s, values.s), tolerance<T>(n));
  if (jobs[0] != 'N') expect_identity(multiply(apply('C', found.u), found.u));
  if (jobs[1] != 'N') expect_identity(multiply(found.vt, apply('C', found.vt)));
  // Rebuilding takes both factors, so jobs such as "SN" end with the values and one orthogonality
  // check.
  if (jobs[0] == 'N' || jobs[1] == 'N') return;
  // Both are sized for a plain m x n product. For 36 x 50, 36 columns of U*S and 36 rows of V^H
  // are filled, and the zeros in the rest add nothing.
  Dense<T> scaled(m, n), rows(n, n);
  for (int64_t i = 0; i < std::min(m, n); ++i) {
    for (int64_t r = 0; r < m; ++r) scaled(r, i) = found.u(r, i) * found.s[i];
    for (int64_t c = 0; c < n; ++c) rows(i, c) = found.vt(i, c);
  }
  EXPECT_LT(difference(multiply(scaled, rows), a), tolerance<T>(n));
}

// Small matrices take the roads of large ones.
struct LargeRoads {
  LargeRoads() {
    ozr_core_set_tuning(query::block_size, "GEBRD", 8);
    ozr_core_set_tuning(query::crossover, "GEBRD", 12);
    ozr_core_set_tuning(query::crossover, "GESVD", 1);
  }
  ~LargeRoads() { ozr_core_clear_tuning(); }
};

TYPED_TEST(SingularValues, RebuildTheMatrix) {
  using T = TypeParam;
  const LargeRoads large;
  for (const auto& [m, n] : {std::pair<int64_t, int64_t>{40, 40}, {50, 36}, {36, 50}, {70, 20}, {20, 70}, {30, 1}})
    for (const auto& [threads, granted] : {std::pair{1, 0}, {4, 3}})
      for (const char* jobs : {"SS", "AA", "SN", "NA", "OS", "AO", "NN"})
        for (const double scale : {1.0, letter<real_t<T>> == 's' ? 1e-30 : 1e-200}) {
          SCOPED_TRACE(testing::Message()
                       << m << " x " << n << ' ' << jobs << ", " << threads << " threads, " << scale);
          const Threads use(threads);
          const Switch limit(&core::Switches::team_limit, granted);
          auto a = random_matrix<T>(m, n, 7);
          // At the small scale squares underflow to zero: 1e-60 in float, 1e-400 in double. A norm
          // taken from plain squares would lose the matrix.
          for (T& x : a.data) x *= static_cast<real_t<T>>(scale);
          // The run on four threads also gets the smallest workspace, so threads can't count on
          // spare room from the caller.
          expect_decomposed(jobs, a, threads == 4);
        }
}

// Leaves the tuning alone, unlike the test above, so these shapes go by the library's own
// thresholds.
TYPED_TEST(SingularValues, IterateForFewVectors) {
  for (const auto& [m, n] : {std::pair<int64_t, int64_t>{20, 20}, {60, 12}, {12, 60}})
    for (const char* jobs : {"SS", "SN", "NA", "AO"}) {
      SCOPED_TRACE(testing::Message() << m << " x " << n << ' ' << jobs);
      expect_decomposed(jobs, random_matrix<TypeParam>(m, n, 7), false);
    }
}

TYPED_TEST(SingularValues, NeedNoMemory) {
  const LargeRoads large;
  for (const auto& [m, n] : {std::pair<int64_t, int64_t>{40, 40}, {70, 20}, {20, 70}})
    for (int failure = 1; failure <= 3; ++failure) {
      SCOPED_TRACE(testing::Message() << m << " x " << n << ", allocation " << failure);
      const auto a = random_matrix<TypeParam>(m, n, 7);
      const Switch failing(&core::Switches::fail_allocation, failure);
      // Asks for the tight workspace too, so neither the heap nor the caller has room to spare,
      // and still info must be 0.
      expect_decomposed("SS", a, true);
    }
}

// Blocks with the same values, coupled unevenly: their vectors are orthogonal only if each value's distances from its
// neighbours are exact.
TYPED_TEST(SingularValues, OfNearlyEqualBlocks) {
  using R = real_t<TypeParam>;
  const std::string_view couplings = "54514144245444";
  const int64_t block = 4, n = block * (couplings.size() + 1);
  Dense<TypeParam> a(n, n);
  for (int64_t i = 0; i < n; ++i) {
    // Each block has the diagonal 1, 0.1, 0.01, 0.001, with the same value above each diagonal
    // element inside the block. Between blocks stands a digit of the string over 100: a(3, 4) is
    // 0.05 and a(7, 8) is 0.04. Fourteen digits join fifteen blocks, n = 60.
    a(i, i) = std::pow(R(10), static_cast<R>(-(i % block)));
    if (i > 0) a(i - 1, i) = i % block ? a(i, i) : TypeParam(R(couplings[i / block - 1] - '0') / 100);
  }
  expect_decomposed("SS", a, false);
}

TYPED_TEST(SingularValues, OfColumnsInOtherUnits) {
  using R = real_t<TypeParam>;
  auto a = random_matrix<TypeParam>(60, 40, 7);
  // Column c shrinks by 10^(-0.75c), down to about 10^-29 for the last one, so the singular values
  // cover a wide range.
  for (int64_t c = 0; c < a.columns; ++c)
    for (int64_t r = 0; r < a.rows; ++r) a(r, c) *= std::pow(R(10), static_cast<R>(-c) * R(0.75));
  const Found<TypeParam> found("SS", a);
  const auto images = multiply(a, apply('C', found.vt));
  for (int64_t i = 0; i < a.columns; ++i)
    for (int64_t r = 0; r < a.rows; ++r)
      EXPECT_LT(std::abs(images(r, i) / found.s[i] - found.u(r, i)), 10 * tolerance<TypeParam>(a.rows)) << i;
}

TYPED_TEST(SingularValues, EndForAnInfiniteElement) {
  auto a = random_matrix<TypeParam>(5, 5);
  a(0, 0) = std::numeric_limits<real_t<TypeParam>>::infinity();
  for (const char* jobs : {"AA", "NN"}) EXPECT_GT(Found<TypeParam>(jobs, a).info, 0);
}

}  // namespace
}  // namespace ozr::test
