// Products and triangular solves with a few vectors. The build lets the compiler reorder the sums of this file: that is
// what turns the dot products into vector code.
#include "core/solver/kernels/solve_loops.h"

#include <algorithm>

#include "core/solver/kernels/corner.h"

namespace ozr::solver {
namespace {

// Columns read side by side: so many streams keep the memory busy.
constexpr int strip = 8;

// y -= A x, or y -= A^T x, for `Width` columns. The plain form copies its entries of x first and
// writes each y[i] once; the transposed form gathers one dot product per column and writes y at
// the end. x and y must not overlap. They may be different rows of one array, as in
// solve_triangle().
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
  // The rest goes through halved widths: 13 real columns are taken as 8, 4 and 1.
  if constexpr (Width > 1) subtract_strips<Width / 2, Transposed, Conjugated>(a, j, x, y);
}

template <bool Transposed, class T>
OZR_HOT void subtract(const SolveBlock<T> a, const Columns<T> x, const Columns<T> y) {
  // A complex value has two parts, so half as many columns fill the same registers.
  constexpr int width = is_complex<T> ? strip / 2 : strip;
  // The conjugation is chosen here, outside the loops. Passing is_complex<T> instead of true keeps
  // real types from getting a second copy of the code.
  if (is_complex<T> && a.conjugated) subtract_strips<width, Transposed, is_complex<T>>(a, 0, x, y);
  else subtract_strips<width, Transposed, false>(a, 0, x, y);
}

template <class T>
OZR_HOT void solve_corners(const SolveBlock<T>& a, SolveTriangle shape, const Columns<T>& x) {
  Corner<strip, T> corner(a, shape, shape.lower != shape.transposed);
  // A single complex vector gains nothing by it.
  if (!is_complex<T> || std::max(x.count, x.shared_count) > 1) (void)corner.invert(a.rows);
  for (int64_t c = 0; c < x.count; ++c) {
    T found[strip];
    corner.solve(x.x + c * x.ld, found, a.rows);
  }
}

// Columns are taken in the order in which each finds the entries of x that it needs still unchanged.
template <class T>
OZR_HOT void multiply_by_columns(const SolveBlock<T>& a, SolveTriangle shape, const Columns<T>& columns) {
  const int64_t n = a.rows;
  for (int64_t done = 0; done < n; ++done) {
    // A plain lower triangle goes from the last column to the first. For [2 0; 3 4] and x = (1,
    // 1), column 1 makes x[1] = 4, then column 0 adds 3 to it and sets x[0] = 2, giving (2, 7).
    // Upwards, x[1] would have changed before its own column read it.
    const int64_t j = shape.lower == shape.transposed ? done : n - 1 - done;
    const int64_t first = shape.lower ? j + 1 : 0, end = shape.lower ? n : j;
    const T* __restrict const column = a.values + j * a.ld;
    for (int64_t c = 0; c < columns.count; ++c) {
      T* __restrict const x = columns.x + c * columns.ld;
      const T own = x[j];
      // A unit triangle's diagonal is not read, since other values may be stored there.
      T sum = shape.unit ? own : column[j] * own;
      if (shape.transposed)
        for (int64_t i = first; i < end; ++i) sum += column[i] * x[i];
      else
        for (int64_t i = first; i < end; ++i) x[i] += column[i] * own;
      x[j] = sum;
    }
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
    // Lower plain and upper transposed triangles are solved from the top, the others from the
    // bottom. For 20 rows from the bottom the corners are rows 12 to 19, 4 to 11 and 0 to 3.
    const Range own{shape.lower != shape.transposed ? done : n - done - width, width};
    const Range rest = shape.lower ? Range{own.end(), n - own.end()} : Range{0, own.first};
    // Transposed, `rest` is already solved, and its share is subtracted before the corner. Plain,
    // `rest` is still to be solved and gets the corner's share afterwards. At the end of the
    // triangle `rest` is empty and the product does nothing.
    if (shape.transposed)
      subtract_transposed_product(a.part(rest, own), from_row(x, rest.first), from_row(x, own.first));
    solve_corners(a.part(own, own), shape, from_row(x, own.first));
    if (!shape.transposed) subtract_product(a.part(rest, own), from_row(x, own.first), from_row(x, rest.first));
  }
}

template <class T>
void multiply_triangle(const SolveBlock<T>& a, SolveTriangle shape, const Columns<T>& x) {
  multiply_by_columns(a, shape, x);
}
// Only real types are instantiated, which matches solve_own_rows(): it uses an inverse for real
// panels alone.
template void multiply_triangle(const SolveBlock<float>&, SolveTriangle, const Columns<float>&);
template void multiply_triangle(const SolveBlock<double>&, SolveTriangle, const Columns<double>&);

#define INSTANTIATE(p, T)                                                                                \
  template void subtract_product(const SolveBlock<T>&, const Columns<T>&, const Columns<T>&);            \
  template void subtract_transposed_product(const SolveBlock<T>&, const Columns<T>&, const Columns<T>&); \
  template void solve_triangle(const SolveBlock<T>&, SolveTriangle, const Columns<T>&);
OZR_FOR_ELEMENTS(INSTANTIATE)

}  // namespace ozr::solver
