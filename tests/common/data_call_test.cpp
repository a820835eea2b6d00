// Whether calls find out where their data lie.
#include "core/service/data_call.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <string_view>
#include <vector>

#include "common/team.h"
#include "core/service/regions.h"
#include "support/last_page.h"

namespace ozr::core {
namespace {

TEST(DataCall, StaysWhereItsDataWereWritten) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "a checked read takes as long as one from another cache";
#endif
  const int32_t kept = ozr_core_whole_teams()->exchange(0);  // tests take all threads otherwise
  std::vector<double> x(100'000);
  const auto threads = [&] { return DataCall(8, {Elements::vector(std::ssize(x), x.data(), 1)}).threads(); };
  // One hit in 1000 tries is enough, so this shows that an answer can be reached, not that it
  // comes steadily.
  const auto comes = [](int64_t expected, auto answer) {  // others may disturb some tries
    for (int tries = 0; tries < 1000; ++tries)
      if (answer() == expected) return true;
    return false;
  };
  EXPECT_TRUE(comes(1, [&] {
    // The writes belong to the try: all 800 kB must have been written by this thread again just
    // before it asks.
    for (double& value : x) value += 1;
    return threads();
  }));
  EXPECT_TRUE(comes(8, threads)) << "calls in a row";
  *ozr_core_whole_teams() = kept;
  // The same writes led to 1 above. With the old setting back they must no longer sway the count.
  for (double& value : x) value += 1;
  EXPECT_EQ(threads(), 8) << "fixed counts";
}

TEST(DataCall, ReadsNothingBehindItsData) {
  const int32_t kept = ozr_core_whole_teams()->exchange(0);
  const auto call_often = [](const Elements& elements) {
    std::vector<double> other(20'000);
    for (int i = 0; i < 500; ++i) {
      {
        // The guard ends with this block, so it is gone before the call below asks for its
        // threads.
        const WholeTeams awake;
        run_team(2, [](Team) {});
      }
      for (double& value : other) value += 1;  // it looks at the data only after other work
      // Any count will do here. What matters is which memory the call reads to find it.
      EXPECT_GE(DataCall(8, {elements}).threads(), 1);
    }
  };
  test::LastPage memory;
  const Elements shapes[] = {{nullptr, 8, 4096, 1, 1, 0},    {nullptr, 4, 9000, 1, 1, 0},
                             {nullptr, 16, 2100, 1, 1, 0},   {nullptr, 16, 600, 1, 7, 0},
                             {nullptr, 8, 520, 1, 120, 0},   {nullptr, 8, 274, 15, 1, 274},
                             {nullptr, 4, 5000, 2, 1, 5001}, {nullptr, 16, 3, 800, 1, 40},
                             {nullptr, 8, 1000, 9, 3, 3500}, {nullptr, 8, 40, 120, 130, 1}};
  for (Elements e : shapes) {
    // Index of the last element, counted from the first. For 1000 rows 3 apart and 9 columns 3500
    // apart it is 999 * 3 + 8 * 3500 = 30997, so the copy has 30998 elements and no gap after the
    // last.
    const int64_t last = (e.rows - 1) * e.row_step + (e.columns - 1) * e.column_step;
    e.first = memory.hold(std::vector<char>((last + 1) * e.size));
    call_often(e);
  }
  const std::vector<double> x(10'000);
  // With step -1 the vector starts at the last element of x and runs down to its first.
  call_often(Elements::vector_from(std::ssize(x), memory.hold(x) + x.size() - 1, -1));
  *ozr_core_whole_teams() = kept;
}

TEST(DataCall, TakesTheTeamForLongWorkOnAnyData) {
  const int32_t kept = ozr_core_whole_teams()->exchange(0);
  std::vector<double> x(100'000, 1.0);
  // This thread has just filled x, which by itself speaks for staying alone. The 1000 must
  // outweigh that.
  EXPECT_EQ(DataCall(8, {Elements::vector(std::ssize(x), x.data(), 1)}, 1000).threads(), 8);
  *ozr_core_whole_teams() = kept;
}

TEST(DataCall, WakesThreadsOnlyForManyCalls) {
  const int32_t kept = ozr_core_whole_teams()->exchange(0);
  const char* const policy = std::getenv("OMP_WAIT_POLICY");
  const bool doze_off = !policy || std::string_view(policy).empty();  // otherwise callers know what they do
  const double x[100] = {};
  const auto threads = [&] { return DataCall(8, {Elements::vector(100, x, 1)}, 50).threads(); };
  run_team(2, [](Team) {});
  // Lets the threads of the team above idle for 20 ms before the first call.
  usleep(20'000);
  EXPECT_EQ(threads(), doze_off ? 1 : 8);
  // The answers on the way are left open; by the eighth call in a row it must be 8.
  for (int i = 0; i < 6; ++i) threads();
  EXPECT_EQ(threads(), 8);
  *ozr_core_whole_teams() = kept;
}

}  // namespace
}  // namespace ozr::core
