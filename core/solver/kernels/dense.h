// The dense pieces under the factor kernels. Large ones run on the strip kernels of the matrix multiply, small ones on
// loops of their own: most supernodes are so small that a call of BLAS would cost more than their arithmetic.
#pragma once

#include <algorithm>
#include <cstdint>
#include <utility>

#include "common/builds.h"
#include "core/solver/prepare/sizes.h"

namespace ozr::solver {

template <class T>
T conjugate_if(bool wanted, T x) {
  return is_complex<T> && wanted ? conjugate(x) : x;
}

// A matrix by columns.
template <class T>
struct Block {
  T* data = nullptr;
  int64_t ld = 0;

  T& operator()(int64_t i, int64_t j) const { return data[i + j * ld]; }
  T* column(int64_t j) const { return data + j * ld; }
  Block from(int64_t i, int64_t j) const { return {data + i + j * ld, ld}; }
};

// Deals out a thread's work space. It is passed by value, so that what a function took is free again after it.
class Scratch {
 public:
  static constexpr int64_t alignment = 64;

  explicit Scratch(void* memory) : next_(reinterpret_cast<uintptr_t>(memory)) {}
  template <class T>
  T* take(int64_t count) {
    const uintptr_t first = (next_ + alignment - 1) / alignment * alignment;
    next_ = first + count * sizeof(T);
    return reinterpret_cast<T*>(first);
  }

 private:
  uintptr_t next_;
};

// A D B^T, or A D B^H.
template <class T>
struct Product {
  int64_t rows, columns, depth;
  Block<T> a, b;  // rows x depth, columns x depth
  bool hermitian = false;
  const T* diagonal = nullptr;     // of D; null without D
  const T* subdiagonal = nullptr;  // not zero in the first column of a 2 x 2 pivot
};

// Element (i, j) of a product belongs to c(rows[i], columns[j]). Both lists ascend.
template <class T>
struct Destination {
  Block<T> c;
  const int32_t* rows;
  const int32_t* columns;
  bool lower;  // elements with i < j are not wanted: their places may be left with anything
};

template <class T>
void subtract_product(const Product<T>& product, const Destination<T>& to, Scratch scratch);

// An upper triangle that lies in a diagonal block, as it stands or as the (conjugate) transpose of the lower one.
template <class T>
struct UpperTriangle {
  int64_t order;
  Block<T> block;
  bool mirrored, conjugated, unit;

  T operator()(int64_t i, int64_t j) const { return conjugate_if(conjugated, mirrored ? block(j, i) : block(i, j)); }
};

// X := X triangle^-1. Gives the largest real or imaginary part of X, or infinity after a NaN, unless nobody needs it.
template <class T>
double solve_from_right(int64_t rows, Block<T> x, const UpperTriangle<T>& triangle, Scratch scratch,
                        bool measures = true);

// Elements of scratch that either of the two takes at most, with so many columns and such a depth.
template <class T>
int64_t dense_scratch_size(int64_t widest);

// y := y - A x. Inlined, so that it is compiled for the instruction set of its caller.
template <class T>
[[gnu::always_inline]] inline void subtract_columns(int64_t rows, int64_t count, Block<T> a, const T* x,
                                                    T* __restrict y) {
  int64_t k = 0;
  for (; k + 4 <= count; k += 4) {
    const T x0 = x[k], x1 = x[k + 1], x2 = x[k + 2], x3 = x[k + 3];
    const T *a0 = a.column(k), *a1 = a.column(k + 1), *a2 = a.column(k + 2), *a3 = a.column(k + 3);
#pragma GCC ivdep
    for (int64_t i = 0; i < rows; ++i) y[i] = y[i] - a0[i] * x0 - a1[i] * x1 - a2[i] * x2 - a3[i] * x3;
  }
  for (; k < count; ++k) {
    const T x0 = x[k];
    const T* a0 = a.column(k);
#pragma GCC ivdep
    for (int64_t i = 0; i < rows; ++i) y[i] -= a0[i] * x0;
  }
}

template <class T>
[[gnu::always_inline]] inline SizeBits<T> largest_part(int64_t rows, int64_t columns, Block<T> x) {
  SizeBits<T> largest = 0;
  if (x.ld == rows) rows *= std::exchange(columns, 1);
  for (int64_t j = 0; j < columns; ++j) {
    const auto* const parts = reinterpret_cast<const real_t<T>*>(x.column(j));
    for (int64_t i = 0; i < rows * (is_complex<T> ? 2 : 1); ++i) largest = std::max(largest, size_bits(parts[i]));
  }
  return largest;
}

// x := factor x. Gives the largest part; in one pass where it can, as most columns are short.
template <class T>
[[gnu::always_inline]] inline SizeBits<T> scale_and_measure(int64_t count, T factor, T* x) {
  if constexpr (is_complex<T>) {
    if (factor != T(1))
      for (int64_t i = 0; i < count; ++i) x[i] *= factor;
    return largest_part(count, 1, Block<T>{x, count});
  } else {
    SizeBits<T> largest = 0;
    for (int64_t i = 0; i < count; ++i) largest = std::max(largest, size_bits(x[i] *= factor));
    return largest;
  }
}

}  // namespace ozr::solver
