// The innermost loops of all level-3 products: strips of packed operands and the tile of C that two strips give.
//
// A strip holds `rows` rows of op(A), or `columns` columns of op(B), element by element along the depth. Its width
// depends on the processor, so it is known at run time only.
#pragma once

#include <cstdint>

#include "common/builds.h"

namespace ozr::core {

template <class R>  // the real type; complex numbers are pairs. Integers: several small ones, see add_product
struct StripKernels {
  int64_t rows, columns;
  // C := alpha*A*B or C + alpha*A*B; integers leave alpha out. For up to 1, 2 or 3 times `rows_a_vector` rows, the last
  // one for whole tiles.
  int64_t rows_a_vector;
  using Tile = void (*)(int64_t depth, const R* a, const R* b, const R* alpha, R* c, int64_t ldc, bool add);
  Tile multiply_tile[3];
  Tile multiply_rows(int64_t count) const { return multiply_tile[(count - 1) / rows_a_vector]; }
  using Fill = void (*)(const R* source, int64_t line_step, int64_t depth_step, int64_t filled, int64_t depth,
                        R* strip);
  Fill fill_rows, fill_columns;
};

// The kernels of this processor for the elements of type T.
template <class T>
const StripKernels<real_t<T>>& strip_kernels();

// What the kernels' own sums do: those of integers are exact modulo 2^32, signed ones as well.
template <class T>
T sum_of(T a, T b) {
  if constexpr (std::is_same_v<T, int32_t>) return static_cast<uint32_t>(a) + static_cast<uint32_t>(b);
  else return a + b;
}

constexpr int64_t largest_tile = 1024;  // elements
constexpr int64_t widest_strip = 64;    // lines

}  // namespace ozr::core
