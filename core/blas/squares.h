// Squares of a matrix, copied or transposed in registers.
#pragma once

#include "common/builds.h"
#include "common/vectors.h"

namespace ozr::core {

// A square of elements, as many as a vector holds in each direction.
template <class T, int bytes>
struct Square {
  using Number = std::conditional_t<sizeof(T) == 8, double, real_t<T>>;  // an element is moved as one or two of them
  using Vector = simd::Vector<Number, bytes>;
  static constexpr int order = bytes / sizeof(T);

  static void copy_vector(const T* from, T* to) {
    vector_at<bytes>(reinterpret_cast<Number*>(to)) = vector_at<bytes>(reinterpret_cast<const Number*>(from));
  }
  static void copy_transposed(const T* from, int64_t from_step, T* to, int64_t to_step) {
    Vector rows[order];
    load(from, from_step, rows);
    simd::transpose(rows);
    store(rows, to, to_step);
  }

 private:
  static void load(const T* from, int64_t step, Vector (&rows)[order]) {
#pragma GCC unroll 16
    for (int r = 0; r < order; ++r) rows[r] = vector_at<bytes>(reinterpret_cast<const Number*>(from + r * step));
  }
  static void store(const Vector (&rows)[order], T* to, int64_t step) {
#pragma GCC unroll 16
    for (int r = 0; r < order; ++r) vector_at<bytes>(reinterpret_cast<Number*>(to + r * step)) = rows[r];
  }
};

}  // namespace ozr::core
