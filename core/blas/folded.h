// Sums over the lanes of a vector, and what is left of long ones.
#pragma once

#include <algorithm>
#include <array>

#include "common/vectors.h"

namespace ozr::core {

// Adds the upper half of the lanes to the lower one.
template <int bytes, class R>
[[gnu::always_inline]] inline simd::Vector<R, bytes / 2> folded(const simd::Vector<R, bytes>& v) {
  constexpr int half = bytes / sizeof(R) / 2;
  return [&]<int... l>(std::integer_sequence<int, l...>) {
    return __builtin_shufflevector(v, v, l...) + __builtin_shufflevector(v, v, half + l...);
  }
  (std::make_integer_sequence<int, half>{});
}

// The sums of neighbouring lanes, those of v first.
template <class V>
[[gnu::always_inline]] inline V add_neighbours(const V& v, const V& w) {
  return simd::shuffle(v, w, [](int l) { return 2 * l; }) + simd::shuffle(v, w, [](int l) { return 2 * l + 1; });
}

// Lane r of the result is the sum of the lanes of v[r]. Folding comes first: shuffles of wide vectors keep their
// patterns in registers, which the loops over long columns need.
template <int bytes, class R, int rows>
[[gnu::always_inline]] inline simd::Vector<R, rows * sizeof(R)> lane_sums(const simd::Vector<R, bytes> (&v)[rows]) {
  if constexpr (bytes > rows * sizeof(R)) {
    simd::Vector<R, bytes / 2> half[rows];
#pragma GCC unroll 4
    for (int r = 0; r < rows; ++r) half[r] = folded<bytes, R>(v[r]);
    return lane_sums<bytes / 2, R>(half);
  } else if constexpr (rows == 4) {
    return add_neighbours(add_neighbours(v[0], v[1]), add_neighbours(v[2], v[3]));
  } else {
    return add_neighbours(v[0], v[1]);
  }
}

template <class R>
inline constexpr auto no_bits_then_all = [] {
  std::array<std::conditional_t<sizeof(R) == 8, int64_t, int32_t>, 2 * widest_vector / sizeof(R)> bits = {};
  std::fill(bits.begin() + bits.size() / 2, bits.end(), -1);
  return bits;
}();

// The vector that ends at `end`, with zeros but for the last `count` lanes: the others are summed already.
template <int bytes, class R>
[[gnu::always_inline]] inline simd::Vector<R, bytes> last_lanes(const R* end, int64_t count) {
  using Bits = simd::Indices<R, bytes>;
  constexpr int lanes = bytes / sizeof(R);
  const Bits kept = vector_at<bytes>(no_bits_then_all<R>.data() + no_bits_then_all<R>.size() / 2 - lanes + count);
  return (simd::Vector<R, bytes>)((Bits)vector_at<bytes>(end - lanes) & kept);
}

}  // namespace ozr::core
