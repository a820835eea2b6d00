// The life of a descriptor: settings, commits, shortage of memory, calls from several threads.
#include <thread>

#include "common/team.h"
#include "problem.h"
#include "support/run.h"

namespace ozr::test {
namespace {

// Checks the public descriptor functions from outside, by the statuses they return and the results
// they give. Most tests take a Problem, whose committed() creates, sets up and commits a
// descriptor and whose error() runs it in one direction against a naive reference. The tests then
// change the surroundings: settings after a commit, an allocation that fails, callers in other
// threads or a smaller team. A descriptor needs a commit before it computes, and the test that got
// it frees it.
TEST(Descriptor, TellsWhatIsWrong) {
  const int64_t n[] = {8, 0, 2, 2, 2, 2, 2, 2};
  cdouble unset;
  // A stale, non-null handle, so that the null after the refused call proves that create cleared
  // it.
  ozr_fft* fft = reinterpret_cast<ozr_fft*>(&unset);
  EXPECT_EQ(ozr_fft_create(&fft, OZR_FFT_COMPLEX, OZR_FFT_DOUBLE, 2, nullptr), OZR_FFT_NULL_ADDRESS);
  EXPECT_EQ(fft, nullptr);
  EXPECT_EQ(ozr_fft_create(&fft, OZR_FFT_COMPLEX, OZR_FFT_DOUBLE, 2, n), OZR_FFT_INVALID_VALUE);  // length 0
  EXPECT_EQ(ozr_fft_create(&fft, OZR_FFT_COMPLEX, OZR_FFT_DOUBLE, 8, n), OZR_FFT_INVALID_VALUE);
  EXPECT_EQ(ozr_fft_create(&fft, 3, OZR_FFT_DOUBLE, 1, n), OZR_FFT_INVALID_VALUE);
  ASSERT_EQ(ozr_fft_create(&fft, OZR_FFT_COMPLEX, OZR_FFT_DOUBLE, 1, n), OZR_FFT_SUCCESS);
  cdouble x[8] = {}, y[8];
  EXPECT_EQ(ozr_fft_forward(fft, x, x), OZR_FFT_NOT_COMMITTED);
  ASSERT_EQ(ozr_fft_commit(fft), OZR_FFT_SUCCESS);
  EXPECT_EQ(ozr_fft_forward(fft, x, nullptr), OZR_FFT_NULL_ADDRESS);
  EXPECT_EQ(ozr_fft_forward(fft, x, y), OZR_FFT_INVALID_VALUE);  // committed for one array
  EXPECT_EQ(ozr_fft_forward(fft, x, x), OZR_FFT_SUCCESS);
  EXPECT_EQ(ozr_fft_set_batch(fft, 0, 0, 0), OZR_FFT_INVALID_VALUE);
  EXPECT_EQ(ozr_fft_forward(fft, x, x), OZR_FFT_SUCCESS);  // a refused setting changes nothing
  ozr_fft_free(fft);
}

TEST(Descriptor, CommitRefusesWhatNoArrayCanBe) {
  // With big = 2^32 the first case has 2^64 points, the second a batch of 2^62 grids of 64 points,
  // and neither fits 64 bits. A stride of 0 is refused for a length of 8 but allowed for a length
  // of 1, which never takes a step. The last case asks for 2^44 points, a number that can be
  // counted but not stored.
  constexpr int64_t big = int64_t{1} << 32;
  const struct {
    int64_t n[2], strides[2], count;
    int32_t status;
  } cases[] = {{{big, big}, {}, 1, OZR_FFT_INVALID_VALUE}, {{8, 8}, {}, big << 30, OZR_FFT_INVALID_VALUE},
               {{8, 8}, {1, 0}, 1, OZR_FFT_INVALID_VALUE}, {{8, 8}, {1, big << 30}, 1, OZR_FFT_INVALID_VALUE},
               {{8, 1}, {1, 0}, 1, OZR_FFT_SUCCESS},       {{big << 12, 1}, {}, 1, OZR_FFT_NO_MEMORY}};  // at once
  for (const auto& c : cases) {
    ozr_fft* fft = nullptr;
    ASSERT_EQ(ozr_fft_create(&fft, OZR_FFT_COMPLEX, OZR_FFT_DOUBLE, 2, c.n), OZR_FFT_SUCCESS);
    ozr_fft_set_batch(fft, c.count, 0, 0);
    // A first stride of 0 marks a case that keeps the default strides.
    if (c.strides[0]) ozr_fft_set_strides(fft, c.strides, c.strides);
    EXPECT_EQ(ozr_fft_commit(fft), c.status) << "case " << &c - cases;
    ozr_fft_free(fft);
  }
}

TEST(Descriptor, SmallTransformsStayOnOneThread) {
  const Threads use(4);
  const Road team("fft.four_step");
  const Problem<double> line({OZR_FFT_COMPLEX, {8192}});
  ozr_fft* fft = line.committed();
  EXPECT_LT(line.error(fft, false), 1e-14);
  // The same length takes this road in transform_test.cpp, where AllThreads is in force; without
  // it four allowed threads must not be enough.
  EXPECT_EQ(team.runs(), 0);
  ozr_fft_free(fft);
}

TEST(Descriptor, CommitsAgainWithOtherSettings) {
  const Threads use(4);
  const AllThreads all;
  const Problem<double> lines({OZR_FFT_COMPLEX, {8192}}), apart({OZR_FFT_COMPLEX, {8192}, 1, true});
  ozr_fft* fft = lines.committed();
  EXPECT_LT(lines.error(fft, false), 1e-14);
  ozr_fft_set_out_of_place(fft, 1);
  EXPECT_EQ(ozr_fft_commit(fft), OZR_FFT_SUCCESS);
  EXPECT_EQ(ozr_fft_commit(fft), OZR_FFT_SUCCESS);
  EXPECT_LT(apart.error(fft, false), 1e-14);
  EXPECT_LT(apart.error(fft, true), 1e-14);
  ozr_fft_free(fft);
}

// Whichever allocation fails, the answer is right or the shortage is reported, and nothing is lost.
TEST(Descriptor, SurvivesEveryFailingAllocation) {
  const Threads use(3);
  const AllThreads all;
  auto& switches = *ozr_core_switches();
  for (const Shape& shape :
       {Shape{OZR_FFT_COMPLEX, {8192}, 1, true}, Shape{OZR_FFT_COMPLEX, {4096}}, Shape{OZR_FFT_COMPLEX, {9000}},
        Shape{OZR_FFT_REAL, {1500, 6}, 1, true}, Shape{OZR_FFT_REAL, {1500, 3, 3}, 1, true},
        Shape{OZR_FFT_PACKED, {1511, 4}}, Shape{OZR_FFT_REAL, {2 * 1511}}, Shape{OZR_FFT_COMPLEX, {1500}, 6},
        Shape{OZR_FFT_REAL, {1500, 3, 3}, 4}, Shape{OZR_FFT_REAL, {200, 6}, 4, false, Layout::interleaved},
        Shape{OZR_FFT_REAL, {6, 1000}}}) {
    const Problem<double> problem(shape);
    const int64_t before = switches.live_blocks;
    int reported = 0, right = 0;
    for (int64_t nth = 1;; ++nth) {
      switches.fail_allocation = nth;
      ozr_fft* fft = problem.committed();
      // A commit that failed gives null and counts as reported; a NaN from error(), for data
      // changed before a failure, passes neither check below.
      const double error = fft ? problem.error(fft, true) : INFINITY;
      // A number left in the switch means that the run made fewer than nth allocations, so none
      // failed and the loop has tried them all.
      const bool all_passed = switches.fail_allocation.exchange(0) > 0;
      EXPECT_TRUE(error < 1e-13 || error == INFINITY) << nth;
      (error == INFINITY ? reported : right) += 1;
      ozr_fft_free(fft);
      EXPECT_EQ(switches.live_blocks, before) << nth;
      if (all_passed) break;
    }
    EXPECT_GT(reported, 0);
    EXPECT_GT(right, 0);
  }
}

// One descriptor for several threads at once, also from inside a region, and with fewer threads than asked for.
TEST(Descriptor, ServesManyCallers) {
  const AllThreads all;
  for (const Shape& shape : {Shape{OZR_FFT_COMPLEX, {8192}}, Shape{OZR_FFT_REAL, {40, 60}},
                             Shape{OZR_FFT_COMPLEX, {5, 6, 7}, 11}, Shape{OZR_FFT_REAL, {2100}}}) {
    const Threads use(4);
    const Problem<double> problem(shape);
    ozr_fft* fft = problem.committed();
    std::atomic<int> wrong{0};
    // The comparisons are negated as a whole so that NaN counts as wrong, too.
    const auto compute = [&] { wrong += !(problem.error(fft, false) < 1e-14 && problem.error(fft, true) < 1e-14); };
    std::vector<std::thread> callers;
    for (int i = 0; i < 4; ++i)
      callers.emplace_back([&] {
        const Threads own(2);
        for (int k = 0; k < 20; ++k) compute();
      });
    for (auto& caller : callers) caller.join();
    run_team(4, [&](Team) { compute(); });
    const Switch granted(&core::Switches::team_limit, 3);
    compute();
    EXPECT_EQ(wrong, 0);
    ozr_fft_free(fft);
  }
}

}  // namespace
}  // namespace ozr::test
