// Products of small blocks with vectors, inside substitutions, and solves with one.
// `Size` is the block size, or 0 if it is not a constant.
#pragma once

#include <cstdint>
#include <type_traits>
#include <utility>

#include "common/vectors.h"

namespace ozr::sparse {

// Calls f(std::integral_constant<int, Size>).
template <int Size = 8, class F>
void with_constant_size(int64_t block_size, F f) {
  if constexpr (Size == 0) f(std::integral_constant<int, 0>());
  else if (block_size == Size) f(std::integral_constant<int, Size>());
  else with_constant_size<Size - 1>(block_size, f);
}

// y -= block x
template <int Size, class T>
OZR_INLINE void subtract_block(int64_t block_size, bool by_rows, const T* block, const T* x, T* y) {
  const int64_t size = Size ? Size : block_size;
  if (by_rows && Size != 1) {
    for (int64_t r = 0; r < size; ++r) {
      T sum = block[r * size] * x[0];
      for (int64_t c = 1; c < size; ++c) sum += block[r * size + c] * x[c];
      y[r] -= sum;
    }
  } else {
    for (int64_t c = 0; c < size; ++c)
      for (int64_t r = 0; r < size; ++r) y[r] -= block[r + c * size] * x[c];
  }
}

// Lets update(T*) change a block of y; a copy of it where that can stay in registers.
template <int Size, class T, class Update>
OZR_INLINE void update_block(T* y, Update update) {
  if constexpr (Size == 0) {
    update(y);
  } else {
    T local[Size];
    for (int r = 0; r < Size; ++r) local[r] = y[r];
    update(local);
    for (int r = 0; r < Size; ++r) y[r] = local[r];
  }
}

// Solves with a block that getrf has factored. It divides by the pivots, as reciprocals of tiny ones overflow.
template <class T>
void divide_by_factors(int64_t size, const T* lu, const int64_t* pivots, T* y) {
  for (int64_t r = 0; r < size; ++r) std::swap(y[r], y[pivots[r] - 1]);
  for (int64_t c = 0; c < size; ++c)
    for (int64_t r = c + 1; r < size; ++r) y[r] -= lu[r + c * size] * y[c];
  for (int64_t c = size - 1; c >= 0; --c) {
    y[c] /= lu[c + c * size];
    for (int64_t r = 0; r < c; ++r) y[r] -= lu[r + c * size] * y[c];
  }
}

}  // namespace ozr::sparse
