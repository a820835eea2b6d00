// Cluster transforms against the ordinary ones.
#include "ozr/cluster_fft.h"

#include <omp.h>

#include "common/team.h"
#include "core/cluster_fft/records.h"
#include "ozr/fft.h"
#include "support/matrices.h"
#include "support/run.h"

namespace ozr::test {
namespace {

// Compares in-place cluster transforms with the ordinary transform, or with values worked out by
// hand. The two overloads of cluster choose the entry by element type, which lets one typed test
// body serve both precisions. The remaining tests use double precision and look at failing
// allocations, lengths that differ between threads, calls from inside a parallel region, and the
// hand-over to a fallback method.
int32_t cluster(int64_t n, cdouble* x, int32_t direction) { return ozr_cfft_ztransform(n, x, direction, nullptr); }
int32_t cluster(int64_t n, cfloat* x, int32_t direction) { return ozr_cfft_ctransform(n, x, direction, nullptr); }

template <class T>
class ClusterFft : public ::testing::Test {};
using Complex = ::testing::Types<cfloat, cdouble>;
TYPED_TEST_SUITE(ClusterFft, Complex);

TYPED_TEST(ClusterFft, EqualsTheOrdinaryTransform) {
  using T = TypeParam;
  for (int64_t n : {1, 8, 60, 1009, 30030, 65536}) {
    const auto x = random_vector<T>(n);
    auto expected = x, found = x;
    ozr_fft* fft;
    ozr_fft_create(&fft, OZR_FFT_COMPLEX, sizeof(T) == 16 ? OZR_FFT_DOUBLE : OZR_FFT_SINGLE, 1, &n);
    ozr_fft_commit(fft);
    ozr_fft_forward(fft, expected.data(), expected.data());
    EXPECT_EQ(cluster(n, found.data(), 1), 0);
    EXPECT_LE(difference(found, expected), tolerance<T>(10)) << "n=" << n;
    // Both sides go back from their own forward result, so the errors of two transforms add up and
    // the tolerance doubles.
    ozr_fft_backward(fft, expected.data(), expected.data());
    EXPECT_EQ(cluster(n, found.data(), -1), 0);
    EXPECT_LE(difference(found, expected), tolerance<T>(20)) << "n=" << n;
    ozr_fft_free(fft);
  }
}

TEST(ClusterFftSteps, WithoutScratchMemoryNothingChanges) {
  for (const int64_t n : {4096, 300000}) {  // the longer one is prepared anew each time
    const auto x = random_vector<cdouble>(n);
    auto y = x;
    // Memory that is kept between calls must exist before the live blocks are counted, or it would
    // look like a leak below.
    ASSERT_EQ(ozr_cfft_ztransform(n, y.data(), 1, nullptr), 0);
    const int64_t live = ozr_core_switches()->live_blocks;
    int failures = 0;
    bool unused = false;
    // Fails the first allocation, then the second, and so on. A switch that is still positive
    // after the call was never reached, which ends the loop.
    for (int which = 1; !unused; ++which) {
      const Switch fail(&core::Switches::fail_allocation, which);
      y = x;
      if (ozr_cfft_ztransform(n, y.data(), 1, nullptr) != 0) {
        ++failures;
        ASSERT_EQ(y, x) << "allocation " << which;
      }
      unused = ozr_core_switches()->fail_allocation > 0;
    }
    EXPECT_GT(failures, 0) << n;
    EXPECT_EQ(ozr_core_switches()->live_blocks, live) << n;
  }
}

// More of them than wait for next calls, each with another spectrum of its line 1, 0, 0 ... , 0, 1.
TEST(ClusterFftSteps, ThreadsWithChangingLengths) {
  run_team(4, [](Team team) {
    for (int i = 0; i < 1000; ++i) {
      // Lengths run from 2 to 13, the size of x. At i = 0 the four threads take 2, 7, 12 and 5.
      const int64_t n = 2 + (i * 7 + team.rank * 5) % 12;
      cdouble x[13] = {1};
      x[n - 1] += 1;
      ASSERT_EQ(ozr_cfft_ztransform(n, x, i % 2 ? 1 : -1, nullptr), 0);
      // The last point turns by -(n - 1)/n of a circle, which equals +1/n. Forward with n = 4 this
      // gives 1 + i.
      EXPECT_LT(std::abs(x[1] - (1.0 + std::polar(1.0, (i % 2 ? 2 : -2) * M_PI / n))), 1e-14) << n;
    }
  });
}

// Each thread of a region transforms for itself, with a team of its own.
TEST(ClusterFftSteps, InsideALargerRegion) {
  const int64_t n = 30030;
  const int before = omp_get_max_threads();
  omp_set_num_threads(1);
  const auto x = random_vector<cdouble>(n);
  auto expected = x;
  ozr_cfft_ztransform(n, expected.data(), 1, nullptr);
  run_team(4, [&](Team) {
    auto found = x;
    ozr_cfft_ztransform(n, found.data(), 1, nullptr);
    EXPECT_EQ(found, expected);
  });
  omp_set_num_threads(before);
}

// Lengths that the processes can't share evenly go to the other method, whose answer is handed on.
TEST(ClusterFftSteps, FallbackForUnevenLengths) {
  // The stub adds the direction to 40, so 42 shows that direction 2 went in and the status came
  // back unchanged.
  const cfft_methods methods = {
      nullptr, [](cfft_descriptor*, void*, void*, int64_t direction) {
    return static_cast<int32_t>(40 + direction); },
      nullptr, nullptr,
      nullptr, nullptr,
      nullptr};
  cfft_cluster_info info{3, nullptr, 36, nullptr, nullptr, nullptr, 0};
  cfft_descriptor descriptor{nullptr, 0, nullptr, nullptr, 8, 8, 8, &methods, &info};
  EXPECT_EQ(ozr_cfft_compute_1d_c2c_9step_double(&descriptor, nullptr, nullptr, 2), 42);
  EXPECT_EQ(ozr_cfft_dsoi_create_par(), 1001);
}

}  // namespace
}  // namespace ozr::test
