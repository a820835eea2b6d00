// Whether calls find out where their data lie.
#include "core/service/data_call.h"

#include <gtest/gtest.h>

#include <vector>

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

}  // namespace
}  // namespace ozr::core
