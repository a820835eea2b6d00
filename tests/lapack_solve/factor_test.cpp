// Triangular inverse, packed Cholesky and band LU against the published kernels.
#include "core/lapack/kernels.h"
#include "core/lapack/tuning.h"
#include "support/matrices.h"
#include "support/run.h"

namespace {
// Global to the program and atomic, because the function below may read it from a thread other
// than the one that sets it.
std::atomic<int32_t> stop_at{0};  // the step at which this program stops a factorization, 0: none
}
// Returns nonzero to ask for a stop. With stop_at 40, steps up to 39 go on, and a step that jumps
// past 40 stops as well. While stop_at is 0 the other tests run undisturbed.
int32_t ozr_serv_progress(const int32_t*, const int32_t* step, const char*, size_t) {
  return stop_at > 0 && *step >= stop_at;
}

namespace ozr::test {
namespace {

template <class T>
class SplitFactors : public ::testing::Test {};
TYPED_TEST_SUITE(SplitFactors, Elements);

constexpr int team_sizes[] = {1, 2, 4, 7};

TYPED_TEST(SplitFactors, TriangularInverseMatchesTheKernel) {
  using T = TypeParam;
  int64_t info;
  for (int64_t block : {1, 20, 64}) {
    // Fixes the block size for TRTRI while this object lives, so it has to enclose the calls under
    // test.
    const core::TuningAnswer answer(query::block_size, "TRTRI", block);
    for (int64_t n : {203, 421})
      for (const char* uplo : {"U", "l"})
        for (const char* diag : {"N", "u"}) {
          auto a = random_matrix<T>(n, n, 1, 3);
          // Scaling and the 2 added to the diagonal keep the inverse moderate for both kinds of
          // diagonal, so that a tolerance of 8 can hold at order 421.
          for (T& x : a.data) x /= real_t<T>(n);
          for (int64_t j = 0; j < n; ++j) a(j, j) += real_t<T>(2);
          auto expected = a;
          kernel::trtri(uplo, diag, &n, expected.ptr(), &a.ld, &info);
          for (int threads : team_sizes) {
            const Threads use(threads);
            const Switch limit(&core::Switches::team_limit, threads == 7 ? 3 : 0);
            const Road road("lapack.trtri.levels");
            auto b = a;
            entry::trtri(uplo, diag, &n, b.ptr(), &b.ld, &info);
            EXPECT_EQ(info, 0);
            EXPECT_LE(difference(b, expected), tolerance<T>(8)) << uplo << diag << n << " on " << threads;
            // Counted for one thread too: this road is taken whatever the size of the team.
            EXPECT_EQ(road.runs(), 1);
          }
        }
  }
}

TYPED_TEST(SplitFactors, InversesMatchTheKernels) {
  using T = TypeParam;
  int64_t info;
  for (const int64_t n : {300, 421}) {
    auto factors = random_matrix<T>(n, n, 1, 3);
    std::vector<int64_t> pivots(n);
    entry::getrf(&n, &n, factors.ptr(), &factors.ld, pivots.data(), &info);
    std::vector<T> work(n);
    // Runs the given inversion on a fresh copy of the same factors, so kernel and entry point
    // differ in nothing else. work[0] is cleared first, which shows that the call itself put a
    // size of at least n there.
    const auto general = [&](auto invert) {
      auto a = factors;
      work[0] = 0;
      invert(&n, a.ptr(), &a.ld, pivots.data(), work.data(), &n, &info);
      EXPECT_EQ(info, 0);
      EXPECT_GE(std::real(work[0]), n);
      return a;
    };
    const auto expected = general([](auto... a) { kernel::getri(a...); });
    for (const int threads : team_sizes) {
      const Threads use(threads);
      const Road by_blocks("lapack.getri.blocks"), by_halves("lapack.lauum.halves");
      EXPECT_LE(difference(general([](auto... a) { entry::getri(a...); }), expected), tolerance<T>(n)) << threads;
      for (const char* uplo : {"U", "l"}) {
        // The factor comes from the kernel for both inversions, so a difference can only stem from
        // potri.
        const auto definite = [&](auto invert) {
          auto a = random_definite<T>(n, 1);
          kernel::potrf(uplo, &n, a.ptr(), &a.ld, &info);
          invert(uplo, &n, a.ptr(), &a.ld, &info);
          EXPECT_EQ(info, 0);
          return a;
        };
        EXPECT_LE(difference(definite([](auto... a) { entry::potri(a...); }),
                             definite([](auto... a) { kernel::potri(a...); })),
                  tolerance<T>(8))
            << uplo << threads;
        const auto packed = [&](auto invert) {
          auto a = random_definite<T>(n, 1);
          std::vector<T> ap;
          for (int64_t j = 0; j < n; ++j)
            for (int64_t i = *uplo == 'U' ? 0 : j; i < (*uplo == 'U' ? j + 1 : n); ++i) ap.push_back(a(i, j));
          entry::pptrf(uplo, &n, ap.data(), &info);
          invert(uplo, &n, ap.data(), &info);
          EXPECT_EQ(info, 0);
          return ap;
        };
        EXPECT_LE(
            difference(packed([](auto... a) { entry::pptri(a...); }), packed([](auto... a) { kernel::pptri(a...); })),
            tolerance<T>(8));
      }
      EXPECT_EQ(by_blocks.runs(), 1);
      // Two triangles, each with one potri and one pptri through the entry points, make 4 runs.
      // The kernels' own calls aren't counted, and one thread doesn't take this road.
      EXPECT_EQ(by_halves.runs(), threads > 1 ? 4 : 0);
    }
  }
}

TYPED_TEST(SplitFactors, UnitDiagonalIsNotRead) {
  using T = TypeParam;
  const int64_t n = 7;
  for (const char* uplo : {"U", "L"}) {
    auto a = random_matrix<T>(n, n), b = a;
    for (int64_t j = 0; j < n; ++j) b(j, j) = std::nan("");
    int64_t info;
    for (auto* x : {&a, &b}) entry::trtri(uplo, "U", &n, x->ptr(), &n, &info);
    // A NaN is unequal to itself, so the diagonals are levelled before the whole matrices are
    // compared. Had a NaN been read, it would have spread to other entries.
    for (int64_t j = 0; j < n; ++j) a(j, j) = b(j, j) = 0;
    EXPECT_EQ(a.data, b.data) << uplo;
  }
}

TYPED_TEST(SplitFactors, SingularTriangleStaysAsItWas) {
  using T = TypeParam;
  const int64_t n = 350, small = n - 1;
  auto a = random_definite<T>(n, 1);
  // Index 170 is reported as 171. The singular call and the one with a leading dimension of 349
  // both have to return before they write, as one copy from before serves to check the two.
  a(170, 170) = 0;
  const auto before = a;
  const Threads use(4);
  int64_t info;
  entry::trtri("L", "N", &n, a.ptr(), &n, &info);
  EXPECT_EQ(info, 171);
  ::testing::internal::CaptureStderr();
  entry::trtri("L", "N", &n, a.ptr(), &small, &info);
  ::testing::internal::GetCapturedStderr();
  EXPECT_EQ(info, -5);
  EXPECT_EQ(a.data, before.data);
}

// The stored triangle of a definite matrix; `bad` makes the leading minor of that order the first one not definite.
template <class T>
std::vector<T> packed_definite(int64_t n, char uplo, int64_t bad = 0) {
  auto a = random_definite<T>(n, 5);
  // The leading minors of smaller order don't contain this entry and stay definite. A negative
  // diagonal entry rules out the minor of order `bad`.
  if (bad > 0) a(bad - 1, bad - 1) = -1;
  std::vector<T> ap;
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = uplo == 'U' ? 0 : j; i < (uplo == 'U' ? j + 1 : n); ++i) ap.push_back(a(i, j));
  return ap;
}

// A pivot that is no number isn't positive. The one NaN below the diagonal reaches that of its row.
TYPED_TEST(SplitFactors, CholeskyReportsANaN) {
  using T = TypeParam;
  const Threads use(4);
  for (const int64_t n : {20, 150, 900}) {
    // For n = 20 the NaN is in row 17 and column 15, two places from the diagonal and so inside
    // the band of 5. Pivots 16 and 17 don't meet it; pivot 18 does, and bad + 1 = 18 is expected.
    const int64_t one = 1, bad = n - 3, band = 5, ldab = band + 1;
    auto a = random_definite<T>(n, 1);
    a(bad, bad - 2) = std::numeric_limits<real_t<T>>::quiet_NaN();
    std::vector<T> packed, banded(ldab * n), right(n);
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = j; i < n; ++i) {
        packed.push_back(a(i, j));
        if (i <= j + band) banded[i - j + ldab * j] = a(i, j);
      }
    int64_t info[5];
    // These copies have to be made before posv, which factors a in place.
    auto b = a, c = a;
    entry::potrf("L", &n, b.ptr(), &n, &info[0]);
    entry::potf2("L", &n, c.ptr(), &n, &info[1]);
    entry::posv("L", &n, &one, a.ptr(), &n, right.data(), &n, &info[2]);
    entry::pptrf("L", &n, packed.data(), &info[3]);
    entry::pbtrf("L", &n, &band, banded.data(), &ldab, &info[4]);
    for (const int64_t found : info) EXPECT_EQ(found, bad + 1) << n;
  }
}

TYPED_TEST(SplitFactors, PackedCholeskyMatchesTheKernel) {
  using T = TypeParam;
  const int64_t n = 211;
  int64_t info;
  for (int64_t block : {16, 50, 300})
    for (const char* uplo : {"U", "l"}) {
      const core::TuningAnswer answer(query::block_size, "PPTRF", block);
      // Clearing bit 32 turns 'l' into 'L', since packed_definite tests for a capital 'U'.
      const auto a = packed_definite<T>(n, *uplo & ~32);
      auto expected = a;
      kernel::pptrf(uplo, &n, expected.data(), &info);
      for (int threads : team_sizes)
        for (int64_t failure : {0, 1}) {
          const Threads use(threads);
          const Switch limit(&core::Switches::team_limit, threads == 7 ? 3 : 0);
          // With the allocation made to fail, the routine has to fall back to working in place.
          // The road counts exactly that: 0 runs with memory, 1 without.
          const Switch no_memory(&core::Switches::fail_allocation, failure);
          const Road in_place("lapack.pptrf.in_place");
          auto b = a;
          entry::pptrf(uplo, &n, b.data(), &info);
          EXPECT_EQ(info, 0);
          EXPECT_EQ(in_place.runs(), failure);
          EXPECT_LE(difference(b, expected), tolerance<T>(8)) << uplo << block << " on " << threads;
        }
    }
}

TYPED_TEST(SplitFactors, PackedCholeskyNamesTheFailingMinor) {
  using T = TypeParam;
  // The columns before the failing one hold 1 + 2 + ... + 99 = 4950 entries in upper packed
  // storage. They lie at the front, so cutting both arrays to this length compares just the
  // finished part.
  const int64_t n = 211, bad = 100, before = bad * (bad - 1) / 2;
  const core::TuningAnswer answer(query::block_size, "PPTRF", 16);
  const Threads use(4);
  for (const char* uplo : {"U", "L"})
    for (int64_t failure : {0, 1}) {
      const Switch no_memory(&core::Switches::fail_allocation, failure);
      auto a = packed_definite<T>(n, *uplo, bad);
      int64_t info;
      entry::pptrf(uplo, &n, a.data(), &info);
      EXPECT_EQ(info, bad);
      if (*uplo == 'U') {  // the columns before are done
        auto expected = packed_definite<T>(n, *uplo, bad);
        kernel::pptrf(uplo, &n, expected.data(), &info);
        a.resize(before), expected.resize(before);
        EXPECT_LE(difference(a, expected), tolerance<T>(n));
      }
      a = packed_definite<T>(n, *uplo);
      a[0] = std::numeric_limits<real_t<T>>::quiet_NaN();
      entry::pptrf(uplo, &n, a.data(), &info);
      EXPECT_EQ(info, 1);
    }
}

// Band storage with room for the fill, which holds rubbish.
template <class T>
Dense<T> random_band(int64_t m, int64_t n, int64_t kl, int64_t ku) {
  auto ab = random_matrix<T>(2 * kl + ku + 1, n, 7, 2);
  for (int64_t j = 0; j < n; ++j) {
    // The first kl rows are room for fill-in. Their large values would show in the factors if the
    // routine took them for matrix entries.
    for (int64_t r = 0; r < kl; ++r) ab(r, j) = real_t<T>(1e6);
    // Clears the places below row m - 1. The test on i - j skips rows above the band, which occur
    // far to the right of a wide matrix: with m = 300, ku = 40 and j = 400, the rows 300 to 359.
    for (int64_t i = m; i <= j + kl; ++i)
      if (i - j >= -ku) ab(kl + ku + i - j, j) = 0;
  }
  return ab;
}

TYPED_TEST(SplitFactors, BandLuMatchesTheKernel) {
  using T = TypeParam;
  struct Band {
    int64_t m, n, kl, ku;
  };
  int64_t info;
  // The shapes cover square, wide and tall matrices, a band that fills the whole matrix (259 on
  // both sides of order 260) and one without upper diagonals.
  for (int64_t block : {8, 10})
    for (const Band& c : {Band{331, 331, 61, 40},
                          {331, 331, 33, 90},
                          {300, 421, 61, 40},
                          {421, 300, 61, 75},
                          {260, 260, 259, 259},
                          {600, 300, 80, 0}}) {
      const core::TuningAnswer answer(query::block_size, "GBTRF", block);
      const auto ab = random_band<T>(c.m, c.n, c.kl, c.ku);
      std::vector<int64_t> pivots(std::min(c.m, c.n)), expected_pivots = pivots;
      auto expected = ab;
      kernel::gbtrf(&c.m, &c.n, &c.kl, &c.ku, expected.ptr(), &ab.ld, expected_pivots.data(), &info);
      for (int threads : team_sizes) {
        const Threads use(threads);
        const Switch limit(&core::Switches::team_limit, threads == 7 ? 3 : 0);
        const Road road("lapack.gbtrf.panels");
        auto b = ab;
        entry::gbtrf(&c.m, &c.n, &c.kl, &c.ku, b.ptr(), &b.ld, pivots.data(), &info);
        EXPECT_EQ(info, 0);
        EXPECT_EQ(road.runs(), threads > 1);
        // The factors are comparable only if the same rows were exchanged, so a difference in the
        // pivots ends the test here.
        ASSERT_EQ(pivots, expected_pivots) << c.m << "x" << c.n << " " << c.kl << "+" << c.ku << " on " << threads;
        // Row r of column j holds matrix row j + r - kl - ku, so with 61 and 40 the diagonal is at
        // r = 101. Places outside the matrix are set to 0 on both sides before comparing.
        for (int64_t j = 0; j < c.n; ++j)  // places outside the matrix don't count
          for (int64_t r = 0; r < ab.rows; ++r)
            if (const int64_t i = j + r - c.kl - c.ku; i < 0 || i >= c.m) b(r, j) = expected(r, j) = 0;
        EXPECT_LE(difference(b, expected), tolerance<T>(500)) << c.m << "x" << c.n << " on " << threads;
      }
    }
}

TYPED_TEST(SplitFactors, BandLuNamesTheFirstZeroPivotAndGoesOn) {
  using T = TypeParam;
  // One less than the 2 * kl + ku + 1 = 163 rows the storage needs, which the last call must
  // refuse as its sixth argument.
  const int64_t n = 331, kl = 61, ku = 40, small = 2 * kl + ku;
  const core::TuningAnswer answer(query::block_size, "GBTRF", 8);
  auto ab = random_band<T>(n, n, kl, ku);
  // A column of zeros stays zero during elimination, so pivots 103 and 251 vanish and the first is
  // reported.
  for (int64_t column : {102, 250})
    for (int64_t r = 0; r < ab.rows; ++r) ab(r, column) = 0;
  std::vector<int64_t> pivots(n);
  int64_t info;
  const Threads use(4);
  auto b = ab;
  entry::gbtrf(&n, &n, &kl, &ku, b.ptr(), &b.ld, pivots.data(), &info);
  EXPECT_EQ(info, 103);
  // The last diagonal entry has changed, so the elimination went on past both zero pivots.
  EXPECT_NE(b(kl + ku, n - 1), ab(kl + ku, n - 1));
  b = ab;
  ::testing::internal::CaptureStderr();
  entry::gbtrf(&n, &n, &kl, &ku, b.ptr(), &small, pivots.data(), &info);
  ::testing::internal::GetCapturedStderr();
  EXPECT_EQ(info, -6);
  EXPECT_EQ(b.data, ab.data);
}

TYPED_TEST(SplitFactors, ProgramStopsAFactorization) {
  using T = TypeParam;
  const core::TuningAnswer answer(query::block_size, "PPTRF", 16);
  const int64_t n = 331, kl = 300, ku = 250;
  std::vector<int64_t> pivots(n);
  int64_t info;
  const Threads use(4);
  // Must be set back to 0 at the end, or later factorizations in this program would be stopped
  // too.
  stop_at = 40;
  for (int64_t failure : {0, 1}) {
    const Switch no_memory(&core::Switches::fail_allocation, failure);
    auto ap = packed_definite<T>(n, 'U');
    // The last pivot is the final entry to be finished. That it still has its input value shows
    // that the work ended early, with the extra memory and without it.
    const T last = ap.back();
    entry::pptrf("U", &n, ap.data(), &info);
    EXPECT_EQ(info, -1002);
    EXPECT_EQ(ap.back(), last);
  }
  auto ab = random_band<T>(n, n, kl, ku);
  entry::gbtrf(&n, &n, &kl, &ku, ab.ptr(), &ab.ld, pivots.data(), &info);
  EXPECT_EQ(info, -1002);
  stop_at = 0;
}

}  // namespace
}  // namespace ozr::test
