// Squares of numbers in vectors, which keep more cache lines under way than single numbers do.
#pragma once

#include "common/vectors.h"

namespace ozr::core {

// Transposes a square, a vector each row. Complex numbers are pairs of lanes.
template <int block = 1, class Vector, int side>
[[gnu::always_inline]] inline void transpose_square(Vector (&rows)[side]) {
  constexpr int parts = sizeof(Vector) / sizeof rows[0][0] / side;
  if constexpr (block < side) {
#pragma GCC unroll 16
    for (int i = 0; i < side; ++i) {
      if (i & block) continue;
      const Vector a = rows[i], b = rows[i + block];
      rows[i] = simd::shuffle(a, b, [](int l) { return l / parts & block ? parts * (side - block) + l : l; });
      rows[i + block] =
          simd::shuffle(a, b, [](int l) { return l / parts & block ? parts * side + l : l + parts * block; });
    }
    transpose_square<2 * block>(rows);
  }
}

}  // namespace ozr::core
