// Whether calls find out where their data lie.
#include "core/service/data_call.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <string_view>
#include <vector>

#include "common/team.h"
#include "core/service/regions.h"

namespace ozr::core {
namespace {

TEST(DataCall, StaysWhereItsDataWereWritten) {
  const int32_t kept = ozr_core_whole_teams()->exchange(0);  // tests take all threads otherwise
  std::vector<double> x(100'000);
  const auto threads = [&] { return DataCall(8, {Elements::vector(std::ssize(x), x.data(), 1)}).threads(); };
  const auto comes = [](int64_t expected, auto answer) {  // others may disturb some tries
    for (int tries = 0; tries < 1000; ++tries)
      if (answer() == expected) return true;
    return false;
  };
  EXPECT_TRUE(comes(1, [&] {
    for (double& value : x) value += 1;
    return threads();
  }));
  EXPECT_TRUE(comes(8, threads)) << "calls in a row";
  *ozr_core_whole_teams() = kept;
  for (double& value : x) value += 1;
  EXPECT_EQ(threads(), 8) << "fixed counts";
}

TEST(DataCall, LearnsWhoIsDoneSooner) {
  const int32_t kept = ozr_core_whole_teams()->exchange(0);
  std::vector<double> x(100'000);
  const auto mostly = [&](bool team_is_faster) {  // on one side or the other, at the end of many calls
    int shared = 0;
    for (int i = 0; i < 300; ++i) {
      for (double& value : x) value += 1;
      const DataCall call(8, {Elements::vector(std::ssize(x), x.data(), 1)});
      const bool team = call.threads() == 8;
      usleep(team == team_is_faster ? 1 : 500);
      if (i >= 200) shared += team;
    }
    return shared > 50;
  };
  const auto comes = [&](bool expected) {  // others may disturb some tries
    for (int tries = 0; tries < 50; ++tries)
      if (mostly(expected) == expected) return true;
    return false;
  };
  EXPECT_TRUE(comes(true));
  EXPECT_TRUE(comes(false));
  *ozr_core_whole_teams() = kept;
}

TEST(DataCall, TakesTheTeamForLongWorkOnAnyData) {
  const int32_t kept = ozr_core_whole_teams()->exchange(0);
  std::vector<double> x(100'000, 1.0);
  EXPECT_EQ(DataCall(8, {Elements::vector(std::ssize(x), x.data(), 1)}, false, 1000).threads(), 8);
  *ozr_core_whole_teams() = kept;
}

TEST(DataCall, WakesThreadsOnlyForManyCalls) {
  const int32_t kept = ozr_core_whole_teams()->exchange(0);
  const char* const policy = std::getenv("OMP_WAIT_POLICY");
  const bool doze_off = !policy || std::string_view(policy).empty();  // otherwise callers know what they do
  const double x[100] = {};
  const auto threads = [&] { return DataCall(8, {Elements::vector(100, x, 1)}, false, 50).threads(); };
  run_team(2, [](Team) {});
  usleep(20'000);
  EXPECT_EQ(threads(), doze_off ? 1 : 8);
  for (int i = 0; i < 6; ++i) threads();
  EXPECT_EQ(threads(), 8);
  *ozr_core_whole_teams() = kept;
}

}  // namespace
}  // namespace ozr::core
