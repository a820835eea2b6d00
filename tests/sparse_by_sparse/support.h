// What the tests of sums and products share.
#pragma once

#include <set>

#include "support/handles.h"
#include "support/run.h"

namespace ozr::test {

template <class B>
class BySparse : public ::testing::Test {
  AllThreads all_;
};
TYPED_TEST_SUITE(BySparse, SparseBuilds);

// Two operands that go together: bases, gaps and block layouts in all mixtures that take different roads.
struct Pair {
  Storage a, b;
  int threads;
};
inline const Pair pairs[] = {
    {{OZR_SPARSE_CSR, 0}, {OZR_SPARSE_CSR, 0}, 1},
    {{OZR_SPARSE_CSR, 1}, {OZR_SPARSE_CSR, 0, 1, true}, 3},
    {{OZR_SPARSE_CSR, 0, 1, true}, {OZR_SPARSE_CSR, 1}, 8},
    {{OZR_SPARSE_CSR, 1, 1, true}, {OZR_SPARSE_CSR, 1, 1, true}, 3},
    {{OZR_SPARSE_BSR, 1, 1}, {OZR_SPARSE_BSR, 0, 1}, 1},
    {{OZR_SPARSE_BSR, 0, 2, true}, {OZR_SPARSE_BSR, 0, 2}, 8},
    {{OZR_SPARSE_BSR, 1, 3}, {OZR_SPARSE_BSR, 1, 3, true}, 3},
    {{OZR_SPARSE_BSR, 1, 2, true}, {OZR_SPARSE_BSR, 0, 2}, 1},
    {{OZR_SPARSE_BSR, 0, 3}, {OZR_SPARSE_BSR, 1, 3}, 3},
    {{OZR_SPARSE_BSR, 0, 4, false, true}, {OZR_SPARSE_BSR, 1, 4}, 1},
    {{OZR_SPARSE_BSR, 0, 9}, {OZR_SPARSE_BSR, 0, 9}, 1},
};

template <class T>
T some_factor(double real, double imaginary) {
  if constexpr (is_complex<T>) return T(real, imaginary);
  else return real;
}

template <class T>
Dense<T> x_of(int op, const Dense<T>& a) {
  return op == OZR_SPARSE_PLAIN ? a : test::apply('C', a);
}

template <class Arrays>
bool no_column_twice(const Arrays& v) {
  for (int64_t i = 0; i < v.rows; ++i)
    if (std::ssize(std::set(v.index + v.start[i] - v.base, v.index + v.end[i] - v.base)) != v.end[i] - v.start[i])
      return false;
  return true;
}

// Repeats attempt(failing), where failing(call) makes the first, second, ... allocation of the call fail, until none is
// left to fail. No attempt may leave memory behind.
template <class Attempt>
void fail_each_allocation(Attempt attempt) {
  auto& switches = *ozr_core_switches();
  for (int64_t step = 1, reached = true; reached; ++step) {
    SCOPED_TRACE(step);
    const int64_t live = switches.live_blocks;
    reached = false;
    attempt([&](auto call) {
      switches.fail_allocation = step;
      const int status = call();
      reached = switches.fail_allocation.exchange(0) == 0;
      return status;
    });
    EXPECT_EQ(switches.live_blocks, live);
  }
}

}  // namespace ozr::test
