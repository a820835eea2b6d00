// Products and triangular solves with a few vectors. The build lets the compiler reorder the sums of this file: that is
// what turns the dot products into vector code.
#include "core/solver/kernels/solve_loops.h"

#include <algorithm>

namespace ozr::solver {
namespace {

// Columns read side by side: so many streams keep the memory busy.
constexpr int strip = 8;

template <int Width, bool Transposed, bool Conjugated, class T>
[[gnu::always_inline]] inline void subtract_strip(const T* __restrict a, int64_t rows, int64_t ld,
                                                  const T* __restrict x, T* __restrict y) {
  T held[Width];
  for (int j = 0; j < Width; ++j) held[j] = Transposed ? T(0) : x[j];
  for (int64_t i = 0; i < rows; ++i) {
    T sum(0);
    for (int j = 0; j < Width; ++j) {
      const T value = Conjugated ? conjugate(a[i + j * ld]) : a[i + j * ld];
      if constexpr (Transposed) held[j] += value * x[i];
      else sum += value * held[j];
    }
    if constexpr (!Transposed) y[i] -= sum;
  }
  if constexpr (Transposed)
    for (int j = 0; j < Width; ++j) y[j] -= held[j];
}

// The columns from j on, in strips of this width and then of narrower ones.
template <int Width, bool Transposed, bool Conjugated, class T>
[[gnu::always_inline]] inline void subtract_strips(const SolveBlock<T>& a, int64_t j, const Columns<T>& x,
                                                   const Columns<T>& y) {
  for (; j + Width <= a.columns; j += Width)
    for (int64_t c = 0; c < x.count; ++c)  // all but the first find the strip in the cache
      subtract_strip<Width, Transposed, Conjugated>(a.values + j * a.ld, a.rows, a.ld,
                                                    x.x + c * x.ld + (Transposed ? 0 : j),
                                                    y.x + c * y.ld + (Transposed ? j : 0));
  if constexpr (Width > 1) subtract_strips<Width / 2, Transposed, Conjugated>(a, j, x, y);
}

template <bool Transposed, class T>
OZR_HOT void subtract(const SolveBlock<T> a, const Columns<T> x, const Columns<T> y) {
  constexpr int width = is_complex<T> ? strip / 2 : strip;
  if (is_complex<T> && a.conjugated) subtract_strips<width, Transposed, is_complex<T>>(a, 0, x, y);
  else subtract_strips<width, Transposed, false>(a, 0, x, y);
}

template <class T>
void solve_corner(const SolveBlock<T>& a, SolveTriangle shape, T* x) {
  const int64_t n = a.rows;
  const bool ascending = shape.lower != shape.transposed;
  for (int64_t step = 0; step < n; ++step) {
    const int64_t i = ascending ? step : n - 1 - step;
    T sum = x[i];
    for (int64_t earlier = 0; earlier < step; ++earlier) {
      const int64_t j = ascending ? earlier : n - 1 - earlier;
      sum -= (shape.transposed ? a(j, i) : a(i, j)) * x[j];
    }
    x[i] = shape.unit ? sum : sum / a(i, i);
  }
}

}  // namespace

template <class T>
void subtract_product(const SolveBlock<T>& a, const Columns<T>& x, const Columns<T>& y) {
  if (a.rows > 0) subtract<false>(a, x, y);
}

template <class T>
void subtract_transposed_product(const SolveBlock<T>& a, const Columns<T>& x, const Columns<T>& y) {
  if (a.rows > 0) subtract<true>(a, x, y);
}

template <class T>
void solve_triangle(const SolveBlock<T>& a, SolveTriangle shape, const Columns<T>& x) {
  const int64_t n = a.rows;
  for (int64_t done = 0; done < n; done += strip) {
    const int64_t width = std::min<int64_t>(strip, n - done);
    const Range own{shape.lower != shape.transposed ? done : n - done - width, width};
    const Range rest = shape.lower ? Range{own.end(), n - own.end()} : Range{0, own.first};
    if (shape.transposed)
      subtract_transposed_product(a.part(rest, own), from_row(x, rest.first), from_row(x, own.first));
    for (int64_t c = 0; c < x.count; ++c) solve_corner(a.part(own, own), shape, x.x + own.first + c * x.ld);
    if (!shape.transposed) subtract_product(a.part(rest, own), from_row(x, own.first), from_row(x, rest.first));
  }
}

#define INSTANTIATE(p, T)                                                                                \
  template void subtract_product(const SolveBlock<T>&, const Columns<T>&, const Columns<T>&);            \
  template void subtract_transposed_product(const SolveBlock<T>&, const Columns<T>&, const Columns<T>&); \
  template void solve_triangle(const SolveBlock<T>&, SolveTriangle, const Columns<T>&);
OZR_FOR_ELEMENTS(INSTANTIATE)

}  // namespace ozr::solver
