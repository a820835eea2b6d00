// Sums over the lanes of a vector.
#pragma once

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

}  // namespace ozr::core
