// Triangles of a few rows along the diagonal of a factor.
#pragma once

#include <limits>

#include "core/solver/kernels/solve_loops.h"

namespace ozr::solver {

// A conjugated factor is applied as it is to conjugated vectors.
template <class T>
[[gnu::always_inline]] inline T turned(T x, bool conjugated) {
  return conjugated ? conjugate(x) : x;
}

// A triangle of at most `Width` rows, unrolled: the ends of such short loops are never foreseen. It is solved from its
// first row down, or from its last row up.
template <int Width, class T>
class Corner {
 public:
  [[gnu::always_inline]] Corner(const SolveBlock<T>& a, SolveTriangle shape, bool downwards)
      : start_(downwards ? 0 : a.rows - 1),
        along_(downwards ? 1 : -1),
        down_(shape.transposed ? along_ * a.ld : along_),
        across_(shape.transposed ? along_ : along_ * a.ld),
        values_(a.values + start_ * (a.ld + 1)),
        unit_(shape.unit),
        conjugated_(is_complex<T> && a.conjugated) {}

  // Each step waits for the one before, so it had better not divide. False if an inverse comes near to an overflow or
  // underflow; then the steps do divide.
  [[gnu::always_inline]] bool invert(int64_t rows = Width) {
    inverted_ = true;
#pragma GCC unroll 8
    for (int i = 0; i < Width; ++i) {
      if (unit_ || i == rows) break;
      inverse_[i] = T(1) / at(i, i);
      inverted_ &= is_normal(inverse_[i]);
    }
    return inverted_;
  }

  // `found` gets the entries of x in the order of the steps.
  [[gnu::always_inline]] void solve(T* x, T (&found)[Width], int64_t rows = Width) const {
    x += start_;
#pragma GCC unroll 8
    for (int i = 0; i < Width; ++i) {
      if (i == rows) break;
      T sum = turned(x[i * along_], conjugated_);
#pragma GCC unroll 8
      for (int j = 0; j < i; ++j) sum -= at(i, j) * found[j];
      found[i] = unit_ ? sum : inverted_ ? sum * inverse_[i] : sum / at(i, i);
      x[i * along_] = turned(found[i], conjugated_);
    }
  }

 private:
  [[gnu::always_inline]] T at(int i, int j) const { return values_[i * down_ + j * across_]; }
  [[gnu::always_inline]] static bool is_normal(T x) {
    using Limits = std::numeric_limits<real_t<T>>;
    real_t<T> size = std::abs(std::real(x));
    if constexpr (is_complex<T>) size += std::abs(std::imag(x));
    return size >= Limits::min() && size <= Limits::max();
  }

  int64_t start_, along_, down_, across_;
  const T* values_;
  bool unit_, conjugated_, inverted_ = false;
  T inverse_[Width] = {};
};

}  // namespace ozr::solver
