// Bands to tridiagonal form, and the product of Q with the reflectors of chasing sweeps.
#include <array>

#include "similarity.h"

namespace ozr::test {
namespace {

// Reduces symmetric or Hermitian bands to tridiagonal form and checks the result either through Q
// or, when Q is not formed, through the eigenvalues. A full band matrix is made first and kept for
// the comparison, while store_band packs one triangle of it for the routine to overwrite, so it
// must be packed afresh before another reduction. A further test applies reflectors laid out as
// chasing sweeps leave them and compares with a direct loop. Thread counts vary, and failed
// allocations are provoked to reach the fallback roads.
template <class T>
struct BandToTridiagonal : ::testing::Test {};
TYPED_TEST_SUITE(BandToTridiagonal, Elements);

template <class T>
Dense<T> random_band(int64_t n, int64_t kd) {
  auto a = random_symmetric<T>(n, 10 * n + kd);
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = 0; i < n; ++i)
      if (std::abs(i - j) > kd) a(i, j) = 0;
  return a;
}

// One triangle with room for the bulges, which holds rubbish.
template <class T>
Dense<T> store_band(const Dense<T>& a, int64_t kd, bool upper) {
  // With kd = 3 there are 6 rows. The lower form has the diagonal in row 0 and its band down to
  // row 3, leaving rows 4 and 5 for bulges. The upper form has the diagonal in row 5 and its band
  // up to row 2, leaving rows 0 and 1. For kd = 0 one row remains.
  Dense<T> ab(std::max<int64_t>(1, 2 * kd), a.columns, 1);
  std::fill(ab.data.begin(), ab.data.end(), T(1e30));
  for (int64_t j = 0; j < a.columns; ++j)
    for (int64_t k = 0; k <= kd; ++k)
      if (upper ? j >= k : j + k < a.rows)
        ab(upper ? std::max<int64_t>(2 * kd - 1, 0) - k : k, j) = a(upper ? j - k : j + k, j);
  return ab;
}

// Pairs of order and number of off-diagonals. They include a single element, bands wider than the
// matrix, a purely diagonal matrix and one that is tridiagonal already.
const std::pair<int64_t, int64_t> shapes[] = {{1, 3}, {2, 3},   {3, 2},  {7, 2},  {9, 0},
                                              {9, 1}, {20, 25}, {90, 7}, {97, 32}};

TYPED_TEST(BandToTridiagonal, WithQ) {
  using T = TypeParam;
  for (const int threads : {1, 4, 7})
    for (const auto& [n, kd] : shapes) {
      SCOPED_TRACE(testing::Message() << n << ", " << kd << " diagonals, " << threads << " threads");
      const Threads use(threads);
      const auto a = random_band<T>(n, kd);
      Tridiagonal<T> t(n);
      Dense<T> q(n, n);
      std::vector<T> work(n);
      int64_t info = 1;
      auto ab = store_band(a, kd, false);
      entry::sbrdbm("V", "L", &n, &kd, ab.ptr(), &ab.ld, t.d.data(), t.e.data(), q.ptr(), &q.ld, work.data(), &n,
                    &info);
      ASSERT_EQ(info, 0);
      expect_similar(a, q, t);

      // With a matrix of the caller's, and all the work memory that it asks for.
      const auto x = random_matrix<T>(n, n);
      auto xq = x;
      // The first call leaves the size it would like in work[0], which must be read before the
      // array is resized and used again.
      const auto lwork = static_cast<int64_t>(std::real(work[0]));
      work.resize(lwork);
      ab = store_band(a, kd, false);
      entry::sbrdbm("U", "L", &n, &kd, ab.ptr(), &ab.ld, t.d.data(), t.e.data(), xq.ptr(), &xq.ld, work.data(), &lwork,
                    &info);
      ASSERT_EQ(info, 0);
      // X went in where the result comes out, so it must have been multiplied by the same Q that
      // the first call formed from the same band.
      EXPECT_LT(difference(xq, multiply(x, q)), 4 * tolerance<T>(n));
    }
}

TYPED_TEST(BandToTridiagonal, WithoutQ) {
  using T = TypeParam;
  for (const int threads : {2, 7})
    for (const bool upper : {false, true})
      for (const auto& [n, kd] : shapes) {
        SCOPED_TRACE(testing::Message() << n << ", " << kd << " diagonals, " << upper << ", " << threads << " threads");
        const Threads use(threads);
        const auto a = random_band<T>(n, kd);
        auto ab = store_band(a, kd, upper);
        Tridiagonal<T> t(n);
        int64_t lwork = -1, info = 1;
        std::vector<T> work(1);
        // Runs the reduction twice: with lwork = -1 it only reports the best size, then it works
        // with that much. The callable must fetch work.data() anew in each call, because the
        // resize may move the array.
        const auto with_best_work = [&](auto reduce) {
          lwork = -1;
          reduce();
          ASSERT_EQ(info, 0);
          lwork = static_cast<int64_t>(std::real(work[0]));
          work.resize(lwork);
          reduce();
          ASSERT_EQ(info, 0);
          expect_same_spectrum(a, t);
        };
        with_best_work([&] {
          entry::sbrdbn(upper ? "U" : "L", &n, &kd, ab.ptr(), &ab.ld, t.d.data(), t.e.data(), work.data(), &lwork,
                        &info);
        });
        if (upper) continue;

        ab = store_band(a, kd, false);
        with_best_work([&] {  // the routine that could form Q
          entry::sbrdbm("N", "L", &n, &kd, ab.ptr(), &ab.ld, t.d.data(), t.e.data(), work.data(), &n, work.data(),
                        &lwork, &info);
        });
      }
}

TYPED_TEST(BandToTridiagonal, RefusesBadArgumentsAndSurvivesFailedAllocations) {
  using T = TypeParam;
  const Threads use(2);
  // Each bad value misses its limit by little: narrow is 2 * kd - 1 where 2 * kd rows are needed,
  // and little is one less than n.
  const int64_t n = 40, kd = 4, minus = -1, narrow = 7, little = 39, full = 3000;
  const auto a = random_band<T>(n, kd);
  const auto band = store_band(a, kd, false);
  auto ab = band;
  Tridiagonal<T> t(n);
  Dense<T> q(n, n);
  std::vector<T> work(full);
  int64_t info = 1;
  const auto with_q = [&](const char* vect, const char* uplo, ozr_in order, ozr_in ldab, ozr_in ldq, ozr_in lwork) {
    entry::sbrdbm(vect, uplo, order, &kd, ab.ptr(), ldab, t.d.data(), t.e.data(), q.ptr(), ldq, work.data(), lwork,
                  &info);
    return info;
  };
  EXPECT_EQ(with_q("X", "L", &n, &ab.ld, &n, &n), -1);
  EXPECT_EQ(with_q("V", "X", &n, &ab.ld, &n, &n), -2);
  EXPECT_EQ(with_q("V", "L", &minus, &ab.ld, &n, &n), -3);
  EXPECT_EQ(with_q("V", "L", &n, &narrow, &n, &n), -6);
  EXPECT_EQ(with_q("V", "L", &n, &ab.ld, &little, &n), -10);
  EXPECT_EQ(with_q("V", "L", &n, &ab.ld, &n, &little), -12);
  const int64_t too_little = 2 * kd - 1;
  entry::sbrdbn("L", &n, &kd, ab.ptr(), &ab.ld, t.d.data(), t.e.data(), work.data(), &too_little, &info);
  EXPECT_EQ(info, -9);
  // Refused calls must leave the band as it was, which also lets the next call start from it
  // without a refill.
  EXPECT_EQ(ab.data, band.data);

  const Switch failing(&core::Switches::fail_allocation,
                       1);  // work memory: the serial routine needs none of it
  EXPECT_EQ(with_q("V", "L", &n, &ab.ld, &n, &n), 0);
  expect_similar(a, q, t);
  ab = band;
  // The switch is set again because the previous call has already met its failure. This time there
  // is no fallback: the call reports -100 and must not have touched the band.
  ozr_core_switches()->fail_allocation = 1;
  EXPECT_EQ(with_q("N", "L", &n, &ab.ld, &n, &n), -100);
  EXPECT_EQ(ab.data, band.data);
}

TYPED_TEST(BandToTridiagonal, SweepReflectorsTimesQ) {
  using T = TypeParam;
  for (const auto& [n, m, kd] :
       {std::array<int64_t, 3>{40, 1, 1}, {40, 6, 1}, {3, 2, 5}, {300, 23, 5}, {150, 40, 40}, {31, 30, 7}}) {
    const auto v = random_matrix<T>(m, kd, 2);
    const auto q = random_matrix<T>(n, m, 3, 1);
    std::vector<T> tau(m), work(n);
    auto expected = q;
    // The last reflector has length 1. For complex elements it still counts, while for real ones
    // it is left out.
    const int64_t count = is_complex<T> ? m : m - 1;
    // Stages of kd reflectors are taken from last to first, but forwards within a stage. With m =
    // 23 and kd = 5, stage 4 starts at reflector 20, which has length 3. Reflector r lies in
    // column r % kd of v and starts at row r, so the order and layout must match those of laeh2.
    for (int64_t stage = (m - 1) / kd; stage >= 0; --stage)
      for (int64_t r = stage * kd; r < std::min(count, (stage + 1) * kd); ++r) {
        const int64_t length = std::min(m - r, kd);
        real_t<T> norm = 0;
        for (int64_t i = 0; i < length; ++i) norm += std::norm(v(r + i, r % kd));
        // A factor of 2 would give a unitary reflector; 1.5 multiplies the component along v by
        // -0.5. Tau is set even for the real reflectors of length 1 that are skipped next, so
        // applying one of those by mistake would show.
        tau[r] = real_t<T>(1.5) / norm;
        if (!is_complex<T> && length == 1) continue;
        for (int64_t row = 0; row < n; ++row) {
          T sum = 0;
          for (int64_t i = 0; i < length; ++i) sum += expected(row, r + i) * v(r + i, r % kd);
          for (int64_t i = 0; i < length; ++i) expected(row, r + i) -= tau[r] * sum * conjugate(v(r + i, r % kd));
        }
      }
    for (const int threads : {1, 2, 7})
      for (const bool blocks : {true, false}) {
        SCOPED_TRACE(testing::Message() << n << ", " << m << ", " << kd << ", " << threads << " threads, " << blocks);
        const Threads use(threads);
        // Failing the first allocation sends laeh2 down the road that works by rows, while 0
        // leaves allocation alone and the blocks are used. Both must give the same product.
        const Switch fail(&core::Switches::fail_allocation, blocks ? 0 : 1);
        const Road road(blocks ? "lapack.laeh2_blocks" : "lapack.laeh2_rows");
        auto found = q;
        entry::laeh2(&n, &m, &kd, tau.data(), v.ptr(), &v.ld, found.ptr(), &found.ld, work.data());
        EXPECT_EQ(road.runs(), threads > 1);
        EXPECT_LT(difference(found, expected), 4 * tolerance<T>(m));
      }
  }
}

}  // namespace
}  // namespace ozr::test
