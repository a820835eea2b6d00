// The rules that cut matrices for teams.
#include "blas/engine/splits.h"

#include <gtest/gtest.h>

#include <vector>

namespace ozr::test {
namespace {

using namespace ozr::blas;

// Asks each split rule for the pieces of a length, one per thread, and compares their sizes with a
// table. It also checks that the pieces follow each other without gaps and add up to the length.
// Rules that need more arguments are wrapped in lambdas without captures, which convert to the
// plain function pointer that Case holds.
TEST(MatrixSplits, GiveTheseChunks) {
  struct Case {
    Range (*split)(int64_t, int64_t, int64_t);
    int64_t n, threads;
    std::vector<int64_t> chunks;
  };
  // In the two long cases at the end the lambda splits n into two lengths, 20000 and 30000 for the
  // first, and the expected pieces add up to their sum, 50000.
  const Case cases[] = {
      {near_even_split, 10, 4, {3, 3, 3, 1}},
      {near_even_split, 11, 8, {2, 2, 2, 2, 2, 1, 0, 0}},
      {[](int64_t n, int64_t t, int64_t k) { return granular_split(n, t, k, 8); }, 100, 3, {40, 40, 20}},
      {[](int64_t n, int64_t t, int64_t k) { return granular_split(n, t, k, 8); }, 10, 4, {8, 2, 0, 0}},
      {[](int64_t n, int64_t t, int64_t k) { return register_block_split(n, t, k, 8); }, 100, 4, {28, 24, 24, 24}},
      {[](int64_t n, int64_t t, int64_t k) { return register_block_split(n, t, k, 8); }, 125, 4, {32, 32, 37, 24}},
      {[](int64_t n, int64_t t, int64_t k) { return register_block_split(n, t, k, 8); }, 20, 4, {8, 12, 0, 0}},
      {depth_slice, 10, 4, {2, 2, 2, 4}},
      {depth_slice, 14, 4, {4, 4, 4, 2}},
      {[](int64_t n, int64_t t, int64_t k) { return equal_area_split(n, 0, false, t, k); }, 10, 4, {4, 2, 2, 2}},
      {[](int64_t n, int64_t t, int64_t k) { return equal_area_split(n, 0, true, t, k); }, 10, 4, {2, 2, 2, 4}},
      {[](int64_t n, int64_t t, int64_t k) { return equal_area_split(20000, n - 20000, false, t, k); },
       50000,
       4,
       {19999, 10001, 10000, 10000}},
      {[](int64_t n, int64_t t, int64_t k) { return equal_area_split(10000, n - 10000, true, t, k); },
       50000,
       4,
       {11250, 11250, 11250, 16250}}};
  for (const Case& c : cases) {
    int64_t next = 0;
    for (int64_t k = 0; k < c.threads; ++k) {
      const Range r = c.split(c.n, c.threads, k);
      EXPECT_EQ(r.count, c.chunks[k]) << c.n << '/' << c.threads << " piece " << k;
      // A short length leaves threads without work, as 11 over 8 does for the last two. Only the
      // count of such a piece matters, so its start is not compared.
      if (!r.empty()) {
        EXPECT_EQ(r.first, next);
      }
      next += r.count;
    }
    EXPECT_EQ(next, c.n);
  }
}

}  // namespace
}  // namespace ozr::test
