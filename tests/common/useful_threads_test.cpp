// How many threads a routine takes, by the time that one would need.
#include <gtest/gtest.h>

#include "core/service/regions.h"
#include "core/service/waking.h"

namespace ozr::core {
namespace {

TEST(UsefulThreads, AreThoseThatAreDoneSoonest) {
  const int32_t kept = ozr_core_whole_teams()->exchange(0);  // tests take all otherwise
  struct Case {
    int64_t threads;
    double microseconds;
    TeamCost cost;
    int64_t useful;
  };
  const Case cases[] = {
      {8, 5, {.late = 7}, 1},              // would begin too late
      {8, 1e6, {.late = 7}, 8},            //
      {8, 30000, {.a_thread = 6000}, 2},   // more would cost more than they save
      {3, 30000, {.a_thread = 6000}, 2},   //
      {8, 30000, {.a_thread = 20000}, 1},  //
      {1, 1e6, {}, 1},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(useful_threads(c.threads, c.microseconds, c.cost), c.useful) << c.threads << ' ' << c.microseconds;
  }
  *ozr_core_whole_teams() = kept;
  EXPECT_EQ(useful_threads(8, 1), 8);
}

TEST(WakingTime, GrowsWithTheThreads) {
  EXPECT_NEAR(waking_time(8, 4), 446, 1) << "as measured";
  EXPECT_LT(waking_time(64, 4), 10 * waking_time(8, 4));
}

}  // namespace
}  // namespace ozr::core
