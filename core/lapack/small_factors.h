// LU and QR factorizations of small matrices. Right-hand sides can come along: then the systems are solved,
// too.
#pragma once

#include <algorithm>
#include <cstdint>

#include "common/builds.h"

namespace ozr::core {

inline constexpr int64_t most_small_rows = 64, most_small = 32;  // columns, and so the order of a square matrix
inline constexpr int64_t most_small_reflectors = 64;             // columns for QR
inline constexpr int64_t most_small_sides = 4;  // more of them are solved faster by the ordinary kernels

template <class T>
struct SmallSides {  // as many rows as the matrix, which is square
  int64_t count = 0;
  T* b = nullptr;
  int64_t ldb = 0;
};

// A = P*L*U. Gives the first column with a zero pivot, or 0; the right-hand sides stay as they are if there is one.
template <class T>
int64_t factor_small(int64_t m, int64_t n, T* a, int64_t lda, int64_t* pivots, const SmallSides<T>& sides = {});

// A = Q*R, with the reflectors below R.
template <class T>
void factor_small_orthogonal(int64_t m, int64_t n, T* a, int64_t lda, T* tau);

}  // namespace ozr::core
