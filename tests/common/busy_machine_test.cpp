// Teams get smaller while others need the processors, and only then.
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <fstream>
#include <thread>
#include <vector>

#include "common/team.h"
#include "core/service/regions.h"
#include "core/service/team_limit.h"
#include "support/run.h"

namespace ozr::test {
namespace {

using core::TeamLimit;

// Looks at a machine of 8 cores where others keep `busy` of them.
int after(TeamLimit& limit, int looks, int busy) {
  for (int i = 0; i < looks; ++i) {
    const int team = std::min(limit.most(), 8);
    const double waiting = std::max(team + busy - 8, 0) * 0.7;
    limit.judge(team, waiting, 10 * waiting);
  }
  return limit.most();
}

TEST(TeamLimit, FollowsTheFreeProcessors) {
  TeamLimit limit;
  EXPECT_EQ(after(limit, 50, 0), TeamLimit::none);
  for (int hiccup = 0; hiccup < 5; ++hiccup) {
    EXPECT_EQ(after(limit, 3, 2), TeamLimit::none);
    EXPECT_EQ(after(limit, 1, 0), TeamLimit::none);
  }
  EXPECT_LE(after(limit, 10, 3), 6);
  int total = 0;
  for (int i = 0; i < 200; ++i) total += std::min(after(limit, 1, 3), 8);
  EXPECT_NEAR(total / 200.0, 5, 0.3) << "one thread more is tried seldom";
  EXPECT_EQ(after(limit, 60, 0), TeamLimit::none) << "they are gone";
}

TEST(TeamLimit, BeginsWithTheFreeProcessors) {
  const auto first = [](int used) {
    TeamLimit limit;
    limit.begin(used, 8);
    return limit.most();
  };
  EXPECT_EQ(first(3), TeamLimit::none);
  EXPECT_EQ(first(5), 3);
  EXPECT_EQ(first(30), 1);
  TeamLimit limit;
  limit.begin(30, 8);
  EXPECT_EQ(after(limit, 60, 0), TeamLimit::none) << "they are gone";
}

TEST(Team, IsSmallFromTheStartBesideBusyPrograms) {
  const int wanted = static_cast<int>(std::thread::hardware_concurrency());
  if (!std::ifstream("/proc/loadavg") || wanted < 2) GTEST_SKIP() << "this system doesn't show busy programs";
  std::vector<pid_t> others(wanted);
  for (pid_t& other : others)
    if (other = fork(); other == 0)
      for (alarm(10);;) __builtin_ia32_pause();
  const int32_t kept = ozr_core_whole_teams()->exchange(0);
  int size = 0;
  std::thread([&] { size = run_team(wanted, [](Team) {}); }).join();
  *ozr_core_whole_teams() = kept;
  for (const pid_t other : others) {
    kill(other, SIGKILL);
    waitpid(other, nullptr, 0);
  }
  EXPECT_LT(size, wanted);
}

// The program's own threads count as others, too.
TEST(Team, ShrinksBesideBusyThreads) {
  if (!std::ifstream("/proc/thread-self/schedstat")) GTEST_SKIP() << "this system doesn't count lost processors";
  std::atomic<bool> stop = false;
  std::vector<std::jthread> busy;
  for (unsigned i = 0; i < std::thread::hardware_concurrency(); ++i)
    busy.emplace_back([&] {
      while (!stop) __builtin_ia32_pause();
    });
  const int wanted = static_cast<int>(busy.size()) + 2;
  const auto smallest = [&] {
    int size = wanted;
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(1);
    while (size == wanted && std::chrono::steady_clock::now() < end)
      size = run_team(wanted, [](Team team) { team.barrier(); });
    return size;
  };
  EXPECT_EQ(smallest(), wanted) << "tests keep them whole";
  const int32_t kept = ozr_core_whole_teams()->exchange(0);
  EXPECT_LT(smallest(), wanted);
  *ozr_core_whole_teams() = kept;
  stop = true;
}

}  // namespace
}  // namespace ozr::test
