// Sums of products of a matrix of small elements and a vector.
#pragma once

#include <bit>

#include "common/builds.h"

namespace ozr::core {

inline float widened(uint16_t x) { return std::bit_cast<float>(uint32_t{x} << 16); }  // bfloat16
template <class E>
int32_t widened(E x) {
  return x;
}

// For matrices whose lines are contiguous along the depth: sums[i] := line i * x.
template <class C, class E, class X>
OZR_HOT void multiply_lines(const E* matrix, int64_t ld, const X* x, int64_t count, int64_t depth, C* sums) {
  constexpr int64_t lanes = 32;  // separate sums, since those of floats may not change their order
  for (int64_t i = 0; i < count; ++i) {
    const E* line = matrix + i * ld;
    C sum[lanes] = {}, all = 0;
    int64_t l = 0;
    for (; l + lanes <= depth; l += lanes)
      for (int64_t y = 0; y < lanes; ++y) sum[y] += widened(line[l + y]) * widened(x[l + y]);
    for (; l < depth; ++l) all += widened(line[l]) * widened(x[l]);
    for (const C s : sum) all += s;
    sums[i] = all;
  }
}

// For those whose elements along the depth lie `ld` apart.
template <class C, class E, class X>
OZR_HOT void multiply_across(const E* matrix, int64_t ld, const X* x, int64_t count, int64_t depth, C* sums) {
  for (int64_t i = 0; i < count; ++i) sums[i] = 0;
  for (int64_t l = 0; l < depth; ++l) {
    const auto factor = widened(x[l]);
    for (int64_t i = 0; i < count; ++i) sums[i] += widened(matrix[i + l * ld]) * factor;
  }
}

}  // namespace ozr::core
