// Sums over the lanes of a vector, what is left of long ones, and hints for very long ones.
#pragma once

#include <algorithm>
#include <array>

#include "common/vectors.h"

namespace ozr::core {

// Elements that the nearest caches can't hold come sooner if they are asked for.
template <class R>
bool lie_far(const R*, int64_t n) {
  return n * sizeof(R) > 128 << 10;
}
template <class R>
[[gnu::always_inline]] inline void fetch_ahead(const R* x) {
  __builtin_prefetch(x + 2048 / sizeof(R));
}

// Adds the upper half of the lanes to the lower one.
template <int bytes, class R>
[[gnu::always_inline]] inline simd::Vector<R, bytes / 2> folded(const simd::Vector<R, bytes>& v) {
  constexpr int half = bytes / sizeof(R) / 2;
  return [&]<int... l>(std::integer_sequence<int, l...>) {
    return __builtin_shufflevector(v, v, l...) + __builtin_shufflevector(v, v, half + l...);
  }
  (std::make_integer_sequence<int, half>{});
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
