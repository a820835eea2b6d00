// Dense loops of a solve with few right sides. They run at the speed of memory, and cost little on tiny blocks.
#pragma once

#include <cstdint>

#include "common/builds.h"
#include "common/splits.h"
#include "core/solver/kernels/solve.h"

namespace ozr::solver {

// Values of a factor by columns, to be read as they are or conjugated.
template <class T>
struct SolveBlock {
  const T* values = nullptr;
  int64_t rows = 0, columns = 0, ld = 0;
  bool conjugated = false;

  T operator()(int64_t i, int64_t j) const { return conjugated ? conjugate(values[i + j * ld]) : values[i + j * ld]; }
  SolveBlock part(Range r, Range c) const {
    return {values + r.first + c.first * ld, r.count, c.count, ld, conjugated};
  }
};

struct SolveTriangle {
  bool lower = true;
  bool transposed = false;
  bool unit = false;
};

template <class T>
Columns<T> from_row(const Columns<T>& x, int64_t row) {
  return {x.x + row, x.count, x.ld, x.shared_count};
}

// y -= A x
template <class T>
void subtract_product(const SolveBlock<T>& a, const Columns<T>& x, const Columns<T>& y);
// y -= A^T x
template <class T>
void subtract_transposed_product(const SolveBlock<T>& a, const Columns<T>& x, const Columns<T>& y);
template <class T>
void solve_triangle(const SolveBlock<T>& a, SolveTriangle shape, const Columns<T>& x);
// x := triangle x. Real types only.
template <class T>
void multiply_triangle(const SolveBlock<T>& a, SolveTriangle shape, const Columns<T>& x);

}  // namespace ozr::solver
