// The reflectors that kd successive chasing sweeps leave behind, and their product with a matrix Q from the
// right.
//
// Reflector q = 0, 1, ... acts on columns q ... q+length(q)-1 of Q. It has its vector in rows q ... of column
// q mod kd of the store. Those of one chase stage, kd neighbours, make one block reflector; later stages come
// first.
#pragma once

#include <algorithm>

#include "common/splits.h"
#include "core/lapack/serial.h"

namespace ozr::kernel {

template <class T>
struct SweepReflectors {
  int64_t m, kd;  // columns of Q in reach, reflectors in a stage
  const T* tau;
  const T* v;
  int64_t ldv;

  // Real reflectors of length 1 are no reflectors; complex ones turn a number real.
  int64_t count() const { return is_complex<T> ? m : kd > 1 ? m - 1 : 0; }
  int64_t length(int64_t q) const { return std::min(m - q, kd); }
  const T* vector(int64_t q) const { return v + q + q % kd * ldv; }
  int64_t stages() const { return std::max<int64_t>((count() + kd - 1) / kd, 0); }
  Range stage(int64_t s) const { return {s * kd, std::min(kd, count() - s * kd)}; }
  int64_t span(int64_t s) const { return std::min(2 * kd - 1, m - s * kd); }

  // One after the other, on some rows of Q. The scratch has as many elements.
  void apply(int64_t rows, T* q, int64_t ldq, T* scratch) const {
    for (int64_t s = stages(); s-- > 0;)
      for (int64_t i = stage(s).first; i < stage(s).end(); ++i) {
        T* const columns = q + i * ldq;
        serial::gemv('N', rows, length(i), T(1), columns, ldq, vector(i), 1, T(0), scratch);
        serial::ger(rows, length(i), -tau[i], scratch, 1, vector(i), 1, columns, ldq);
      }
  }

  // The block reflector I + W*V^H of a stage; both are span x kd with leading dimension 2*kd, `products` has
  // kd elements.
  void build(int64_t s, T* w, T* vs, T* products) const {
    const int64_t ld = 2 * kd, first = stage(s).first;
    std::fill_n(w, ld * kd, T(0));
    std::fill_n(vs, ld * kd, T(0));
    for (int64_t k = 0; k < stage(s).count; ++k) {
      const int64_t q = first + k, rows = length(q);
      T *const u = vs + k + k * ld, *const column = w + k * ld;
      std::copy_n(vector(q), rows, u);
      for (int64_t r = 0; r < rows; ++r) column[k + r] = -tau[q] * u[r];
      if (k == 0) continue;
      serial::gemv('C', rows, k, -tau[q], vs + k, ld, u, 1, T(0), products);
      serial::gemv('N', k + rows, k, T(1), w, ld, products, 1, T(1), column);
    }
  }

  // Q := Q*(I + W*V^H) on some rows; y has room for rows x kd.
  void apply_stage(int64_t s, const T* w, const T* vs, int64_t rows, T* q, int64_t ldq, T* y) const {
    const int64_t ld = 2 * kd, count = stage(s).count, wide = span(s);
    T* const columns = q + stage(s).first * ldq;
    serial::gemm('N', 'N', rows, count, wide, T(1), columns, ldq, w, ld, T(0), y, rows);
    serial::gemm('N', 'C', rows, wide, count, T(1), y, rows, vs, ld, T(1), columns, ldq);
  }
};

}  // namespace ozr::kernel
