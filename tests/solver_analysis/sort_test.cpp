// The sort of the value map, at a length for each of its methods.
#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "core/solver/threaded/analysis.h"

namespace ozr::test {
namespace {

TEST(SolverSort, MovesCompanionsWithTheirKeys) {
  for (const int64_t n : {30, 130, 500}) {
    const auto key_of = [](int64_t i) { return i * 37 % 101; };
    std::vector<int64_t> keys(n), companions(n), places(n), work(n);
    for (int64_t i = 0; i < n; ++i) keys[i] = key_of(i), companions[i] = i;
    const std::vector<int64_t> all = companions;
    solver::threaded::ozr_qbx_kgiqsort_quorbex(&n, keys.data(), companions.data(), places.data(), work.data());
    EXPECT_TRUE(std::ranges::is_sorted(keys)) << n;
    EXPECT_TRUE(std::ranges::equal(keys, companions, {}, {}, key_of)) << n;
    EXPECT_TRUE(std::ranges::is_permutation(companions, all)) << n;
  }
}

}  // namespace
}  // namespace ozr::test
