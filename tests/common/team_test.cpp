// What every threaded routine stands on: teams, splits and the spin barrier.
#include "common/team.h"

#include <cfenv>
#include <mutex>
#include <set>
#include <thread>
#include <tuple>

#include "common/barrier.h"
#include "common/splits.h"
#include "support/run.h"

namespace ozr::test {
namespace {

// As a forked child would for a thread of its parent.
TEST(SharedWord, IsFoundWhileAnotherThreadStillAsks) {
  static constinit SharedWord<int> word;
  std::atomic<int> found{7};
  const auto& first = word.found_by([&] { return &word.found_by([&] { return &found; }); });
  EXPECT_EQ(&first, &found);
}

TEST(Splits, CoverEveryItemOnceInOrder) {
  using Split = Range (*)(int64_t, int64_t, int64_t);
  const Split in_blocks = [](int64_t n, int64_t t, int64_t k) { return block_split(n, t, k, 16); };
  const Split upper = [](int64_t n, int64_t t, int64_t k) { return triangle_split(n, t, k, true); };
  const Split lower = [](int64_t n, int64_t t, int64_t k) { return triangle_split(n, t, k, false); };
  for (Split split : {Split(block_split), last_takes_rest, ceil_chunks, even_cuts, in_blocks, upper, lower})
    for (int64_t n : {0, 1, 5, 10001})
      for (int64_t t : {1, 3, 8}) {
        int64_t next = 0;
        for (int64_t k = 0; k < t; ++k) {
          const Range r = split(n, t, k);
          if (!r.empty()) {
            EXPECT_EQ(r.first, next);
          }
          next += r.count;
        }
        EXPECT_EQ(next, n);
      }
}

// By itself a thread keeps the mode of whoever started it.
TEST(Team, ComputesAsItsCallerDoes) {
  volatile double one = 1, tiny = 1e-30, subnormal = 1e-310;
  volatile long double wide_one = 1;
  const auto results = [&] { return std::tuple(one + tiny, wide_one + tiny, subnormal * one); };
  constexpr uint32_t subnormals_are_zero = 0x8040;
  const uint32_t usual = __builtin_ia32_stmxcsr();
  for (const auto& [rounding, setting] : {std::pair(FE_UPWARD, 0U), std::pair(FE_TONEAREST, 0U),
                                          std::pair(FE_TONEAREST, subnormals_are_zero), std::pair(FE_TONEAREST, 0U)}) {
    std::atomic<int> same = 0;
    __builtin_ia32_ldmxcsr(usual | setting);
    std::fesetround(rounding);
    const auto due = results();
    const int size = run_team(12, [&](Team) { same += results() == due; });
    std::fesetround(FE_TONEAREST);
    __builtin_ia32_ldmxcsr(usual);
    EXPECT_EQ(same, size) << rounding << ' ' << setting;
  }
}

// With more threads than cores, arrivals come in any order.
TEST(Barrier, ServesEpisodeAfterEpisode) {
  ozr_barrier barrier;
  constexpr int episodes = 200;
  std::atomic<int> counter = 0, wrong = 0;
  const int size = run_team(12, [&](Team team) {
    for (int e = 1; e <= episodes; ++e) {
      ++counter;
      ozr_barrier_wait(&barrier, team.rank, team.size);
      if (counter < e * team.size) ++wrong;
      ozr_barrier_wait(&barrier, team.rank, team.size);
    }
  });
  EXPECT_EQ(size, 12);
  EXPECT_EQ(wrong, 0);
  EXPECT_EQ(barrier.arrived, 2u * episodes * (size - 1));
  EXPECT_EQ(barrier.released, barrier.arrived);
}

// Starting threads costs more than many a call, so changing sizes must not do it.
TEST(Team, KeepsItsThreadsWhenSizesChange) {
  std::mutex mutex;
  std::set<std::thread::id> threads;
  for (int i = 0; i < 40; ++i) {
    const int wanted = i % 2 ? 2 : 5;
    std::atomic<int> met = 0;
    const int ran = run_team(wanted, [&](Team team) {
      EXPECT_EQ(team.size, wanted);
      ++met;
      team.barrier();
      EXPECT_EQ(met, wanted);
      const std::lock_guard guard(mutex);
      threads.insert(std::this_thread::get_id());
    });
    EXPECT_EQ(ran, wanted);
  }
  EXPECT_EQ(threads.size(), 5u);
}

// A team of one inside another region must not wait at that region's barrier.
TEST(Team, OfOneInsideARegion) {
  std::atomic<int> done = 0;
  run_team(3, [&](Team outer) {
    if (outer.rank == 1)
      run_team(1, [&](Team inner) {
        inner.barrier();
        ++done;
      });
  });
  EXPECT_EQ(done, 1);
}

TEST(Team, OrderedTurnsKeepTheOrder) {
  OrderedTurns turns;
  std::vector<int64_t> seen;
  run_team(4, [&](Team team) {
    for (int64_t i = team.rank; i < 100; i += team.size) turns.take(i, [&] { seen.push_back(i); });
  });
  for (int64_t i = 0; i < 100; ++i) EXPECT_EQ(seen[i], i);
}

}  // namespace
}  // namespace ozr::test
