// Sums of products of a matrix of small elements and a vector.
#pragma once

#include <bit>
#include <cstring>

#include "common/builds.h"
#include "common/vectors.h"

namespace ozr::core {

// A bfloat16 is the upper half of a float, so the shift is exact: 0x3F80 becomes 0x3F800000, which
// is 1.
inline float widened(uint16_t x) { return std::bit_cast<float>(uint32_t{x} << 16); }  // bfloat16
template <class E>
int32_t widened(E x) {
  return x;
}

// Does the same for `count` values at once. The copy by memcpy lets them lie at any address.
template <int count>
OZR_INLINE auto widened_line(const uint16_t* x) {
  simd::Vector<uint16_t, 2 * count> small;
  std::memcpy(&small, x, sizeof small);
  return (simd::Vector<float, 4 * count>)(__builtin_convertvector(small, simd::Vector<uint32_t, 4 * count>) << 16);
}

// For matrices whose lines are contiguous along the depth: sums[i] := line i * x.
template <class C, class E, class X>
OZR_HOT void multiply_lines(const E* matrix, int64_t ld, const X* x, int64_t count, int64_t depth, C* sums) {
  for (int64_t i = 0; i < count; ++i) {
    const E* line = matrix + i * ld;
    if constexpr (std::is_same_v<C, float>) {
      constexpr int64_t lanes = 32;  // separate sums, since those of floats may not change their order
      C sum[lanes] = {}, rest = 0;
      int64_t l = 0;
      for (; l + lanes <= depth; l += lanes)
        for (int64_t y = 0; y < lanes; ++y) sum[y] += widened(line[l + y]) * widened(x[l + y]);
      simd::Vector<float, 64> one = vector_at<64>(sum), other = vector_at<64>(sum + 16);
      simd::Vector<float, 16> few = {};
      // Fewer than 32 elements remain, so sixteen fit at most once, then up to three fours and up
      // to three singles. A depth of 55 goes as 32 + 16 + 4 + 3.
      if (l + 16 <= depth) one += widened_line<16>(line + l) * widened_line<16>(x + l), l += 16;
      for (; l + 4 <= depth; l += 4) few += widened_line<4>(line + l) * widened_line<4>(x + l);
      for (; l < depth; ++l) rest += widened(line[l]) * widened(x[l]);
      one += other;
      // Sixteen lanes become eight, then four, then one. The order of these additions decides how
      // the result is rounded, so another order can change its last bits.
      const auto eight = __builtin_shufflevector(one, one, 0, 1, 2, 3, 4, 5, 6, 7) +
                         __builtin_shufflevector(one, one, 8, 9, 10, 11, 12, 13, 14, 15);
      few += __builtin_shufflevector(eight, eight, 0, 1, 2, 3) + __builtin_shufflevector(eight, eight, 4, 5, 6, 7);
      sums[i] = ((few[0] + few[2]) + (few[1] + few[3])) + rest;
    } else {
      uint32_t all = 0;  // may run over
      // Unsigned sums wrap modulo 2^32, where signed ones that run over would be undefined.
      for (int64_t l = 0; l < depth; ++l) all += widened(line[l]) * widened(x[l]);
      sums[i] = all;
    }
  }
}

// For those whose elements along the depth lie `ld` apart.
template <class C, class E, class X>
OZR_HOT void multiply_across(const E* matrix, int64_t ld, const X* x, int64_t count, int64_t depth, C* sums) {
  using Sum = std::conditional_t<std::is_same_v<C, float>, float, uint32_t>;  // may run over
  // With a depth of 0 these zeros are the result.
  for (int64_t i = 0; i < count; ++i) sums[i] = 0;
  int64_t l = 0;
  // A pass over four lines loads and stores each sum once for four products. They are added from
  // left to right, in the same order as one line at a time. A depth of 10 takes two passes and two
  // single lines.
  for (; l + 4 <= depth; l += 4) {
    const E *const a = matrix + l * ld, *const b = a + ld, *const c = b + ld, *const d = c + ld;
    const auto p = widened(x[l]), q = widened(x[l + 1]), r = widened(x[l + 2]), s = widened(x[l + 3]);
    for (int64_t i = 0; i < count; ++i)
      sums[i] = Sum(sums[i]) + Sum(widened(a[i]) * p) + Sum(widened(b[i]) * q) + Sum(widened(c[i]) * r) +
                Sum(widened(d[i]) * s);
  }
  for (; l < depth; ++l) {
    const auto factor = widened(x[l]);
    for (int64_t i = 0; i < count; ++i) sums[i] = Sum(sums[i]) + Sum(widened(matrix[i + l * ld]) * factor);
  }
}

}  // namespace ozr::core
