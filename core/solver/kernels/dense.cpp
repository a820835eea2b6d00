// Products that are scattered into a panel, and triangular solves on the rows below a diagonal block.
#include "core/solver/kernels/dense.h"

#include <algorithm>

#include "core/blas/engine/products.h"

namespace ozr::solver {
namespace {

using core::round_up;
using core::strip_kernels;

// Rows of A that are packed at a time: a multiple of every strip, and with B within the second-level cache.
template <class T>
constexpr int64_t packed_rows = 768 / sizeof(T);

// Turns lines of B, `lanes` of them side by side, into those of -D B^T or -D B^H.
template <class T>
[[gnu::always_inline]] inline void weigh(const Product<T>& p, int64_t lanes, T* b) {
  if (!p.diagonal) {
    for (int64_t x = 0; x < lanes * p.depth; ++x) b[x] = -conjugate_if(p.hermitian, b[x]);
    return;
  }
  for (int64_t k = 0; k < p.depth; ++k, b += lanes) {
    const T first = -p.diagonal[k], below = -p.subdiagonal[k];
    if (below == T(0)) {
      for (int64_t x = 0; x < lanes; ++x) b[x] = first * conjugate_if(p.hermitian, b[x]);
      continue;
    }
    const T above = conjugate_if(p.hermitian, below), second = -p.diagonal[++k];
    for (int64_t x = 0; x < lanes; ++x) {
      const T one = conjugate_if(p.hermitian, b[x]), other = conjugate_if(p.hermitian, b[x + lanes]);
      b[x] = first * one + above * other;
      b[x + lanes] = below * one + second * other;
    }
    b += lanes;
  }
}

template <int depth, class T>
[[gnu::always_inline]] inline void add_thin_product(const Product<T>& p, Block<T> a, const T* b,
                                                    const Destination<T>& to) {
  for (int64_t j = 0; j < p.columns; ++j) {
    T factor[depth];
    for (int k = 0; k < depth; ++k) factor[k] = b[j + k * p.columns];
    T* const c = to.c.column(to.columns[j]);
    for (int64_t i = to.lower ? j : 0; i < p.rows; ++i) {
      T sum = c[to.rows[i]];
      for (int k = 0; k < depth; ++k) sum += a(i, k) * factor[k];
      c[to.rows[i]] = sum;
    }
  }
}

template <class T>
OZR_HOT void subtract_by_loops(const Product<T>& p, const Destination<T>& to, T* b) {
  for (int64_t j = 0; j < p.columns; ++j)
    for (int64_t k = 0; k < p.depth; ++k) b[j + k * p.columns] = p.b(j, k);
  weigh(p, p.columns, b);
  for (int64_t k = 0; k < p.depth; k += 4, b += 4 * p.columns) {
    const Block<T> a = p.a.from(0, k);
    if (p.depth - k >= 4) add_thin_product<4>(p, a, b, to);
    else if (p.depth - k == 3) add_thin_product<3>(p, a, b, to);
    else if (p.depth - k == 2) add_thin_product<2>(p, a, b, to);
    else add_thin_product<1>(p, a, b, to);
  }
}

template <class T>
void multiply_tile(int64_t rows, int64_t depth, const T* a, const T* b, T* c, int64_t ld, bool add) {
  using R = real_t<T>;
  strip_kernels<T>().multiply_rows(rows)(depth, reinterpret_cast<const R*>(a), reinterpret_cast<const R*>(b),
                                         reinterpret_cast<R*>(c), ld, add);
}

// A few columns at a time, each along its whole length: that is a pattern which the processor fetches ahead.
template <class T>
void pack_rows(int64_t rows, int64_t depth, Block<T> a, T* strips) {
  constexpr int64_t columns_at_a_time = 16;
  const int64_t lanes = strip_kernels<T>().rows;
  for (int64_t k = 0; k < depth; k += columns_at_a_time)
    for (int64_t i = 0; i < rows; i += lanes)
      core::fill<T>({&a(i, k), 1, a.ld, false}, true, std::min(lanes, rows - i), std::min(columns_at_a_time, depth - k),
                    strips + i * depth + k * lanes);
}

inline bool consecutive(const int32_t* places, int64_t count) { return places[count - 1] - places[0] == count - 1; }

// Adds the product of packed strips for rows first .. end - 1.
template <class T>
OZR_HOT void add_tiles(const Product<T>& p, int64_t first, int64_t end, const T* a, const T* b,
                       const Destination<T>& to) {
  const int64_t tall = strip_kernels<T>().rows, wide = strip_kernels<T>().columns;
  alignas(64) T tile[core::largest_tile];
  for (int64_t j = 0; j < p.columns; j += wide) {
    const int64_t w = std::min(wide, p.columns - j);
    const bool whole_columns = w == wide && consecutive(to.columns + j, w);
    for (int64_t i = first; i < end; i += tall) {
      const int64_t h = std::min(tall, end - i);
      if (to.lower && i + h <= j) continue;
      const int32_t* const rows = to.rows + i;
      const bool run = consecutive(rows, h), in_place = run && whole_columns && h == tall;
      T* const result = in_place ? &to.c(rows[0], to.columns[j]) : tile;
      multiply_tile(h, p.depth, a + (i - first) * p.depth, b + j * p.depth, result, in_place ? to.c.ld : tall,
                    in_place);
      if (in_place) continue;
      for (int64_t y = 0; y < w; ++y) {
        T* __restrict const c = to.c.column(to.columns[j + y]);
        const T* const sums = tile + y * tall;
        if (run)
          for (int64_t x = 0, top = rows[0]; x < h; ++x) c[top + x] += sums[x];
        else
          for (int64_t x = 0; x < h; ++x) c[rows[x]] += sums[x];
      }
    }
  }
}

template <class T>
OZR_HOT void pack_columns(const Product<T>& p, T* strips) {
  const int64_t lanes = strip_kernels<T>().columns;
  for (int64_t j = 0; j < p.columns; j += lanes, strips += lanes * p.depth) {
    core::fill<T>({&p.b(j, 0), 1, p.b.ld, false}, false, std::min(lanes, p.columns - j), p.depth, strips);
    weigh(p, lanes, strips);
  }
}

// Columns of a triangle that are solved with by plain loops.
constexpr int64_t narrow_triangle = 16;

// `triangle` has the entries above the diagonal, and on it the reciprocals.
template <class T>
OZR_HOT void substitute(int64_t rows, int64_t order, Block<T> x, Block<T> triangle) {
  for (int64_t j = 0; j < order; ++j) {
    T* const column = x.column(j);
    subtract_columns(rows, j, x, triangle.column(j), column);
    if (const T factor = triangle(j, j); factor != T(1))
      for (int64_t i = 0; i < rows; ++i) column[i] *= factor;
  }
}

template <class T>
void copy_for_substitution(const UpperTriangle<T>& triangle, int64_t first, int64_t order, Block<T> to) {
  for (int64_t j = 0; j < order; ++j) {
    for (int64_t i = 0; i < j; ++i) to(i, j) = triangle(first + i, first + j);
    to(j, j) = triangle.unit ? T(1) : T(1) / triangle(first + j, first + j);
  }
}

// A packed strip of rows is a matrix by columns as well: it is solved where it lies, a tile at a time.
template <class T>
void solve_by_strips(int64_t rows, Block<T> x, const UpperTriangle<T>& triangle, Scratch scratch) {
  const int64_t tall = strip_kernels<T>().rows, wide = strip_kernels<T>().columns;
  const int64_t n = triangle.order, padded = round_up(n, wide), ld = triangle.block.ld;
  T* const above = scratch.take<T>(padded * n);
  const Block<T> corners{scratch.take<T>(wide * padded), wide};
  // The last tile of a strip may be narrower, and the kernel then adds zeros to what follows it.
  T* const strips = scratch.take<T>(packed_rows<T> * n + tall * wide);
  const core::Lines<T> columns{triangle.block.data, triangle.mirrored ? 1 : ld, triangle.mirrored ? ld : 1,
                               triangle.conjugated};
  for (int64_t j = 0; j < n; j += wide) {
    core::pack(columns.from(j, 0), false, std::min(wide, n - j), j, T(-1), above + j * n);
    copy_for_substitution(triangle, j, std::min(wide, n - j), corners.from(0, j));
  }
  for (int64_t first = 0; first < rows; first += packed_rows<T>) {
    const int64_t count = std::min(packed_rows<T>, rows - first);
    pack_rows(count, n, x.from(first, 0), strips);
    for (int64_t i = 0; i < count; i += tall) {
      const Block<T> strip{strips + i * n, tall};
      const int64_t h = std::min(tall, count - i);
      for (int64_t j = 0; j < n; j += wide) {
        if (j > 0) multiply_tile(h, j, strip.data, above + j * n, strip.column(j), tall, true);
        substitute(tall, std::min(wide, n - j), strip.from(0, j), corners.from(0, j));
      }
      for (int64_t j = 0; j < n; ++j) std::copy_n(strip.column(j), h, &x(first + i, j));
    }
  }
}

}  // namespace

template <class T>
void subtract_product(const Product<T>& p, const Destination<T>& to, Scratch scratch) {
  if (p.rows <= 0 || p.columns <= 0 || p.depth <= 0) return;
  if (p.depth <= 4 || p.columns == 1 || p.rows * p.columns <= 32)
    return subtract_by_loops(p, to, scratch.take<T>(p.columns * p.depth));
  T* const b = scratch.take<T>(round_up(p.columns, strip_kernels<T>().columns) * p.depth);
  T* const a = scratch.take<T>(packed_rows<T> * p.depth);
  pack_columns(p, b);
  for (int64_t first = 0; first < p.rows; first += packed_rows<T>) {
    const int64_t end = std::min(p.rows, first + packed_rows<T>);
    pack_rows(end - first, p.depth, p.a.from(first, 0), a);
    add_tiles(p, first, end, a, b, to);
  }
}

template <class T>
void solve_from_right(int64_t rows, Block<T> x, const UpperTriangle<T>& triangle, Scratch scratch) {
  const int64_t n = triangle.order;
  if (rows <= 0) return;
  if (n > narrow_triangle) return solve_by_strips(rows, x, triangle, scratch);
  const Block<T> copy{scratch.take<T>(n * n), n};
  copy_for_substitution(triangle, 0, n, copy);
  substitute(rows, n, x, copy);
}

template <class T>
int64_t dense_scratch_size(int64_t widest) {
  const int64_t wide = strip_kernels<T>().columns, padded = round_up(widest, wide);
  return padded * (widest + wide + packed_rows<T>)+core::largest_tile + 3 * Scratch::alignment;
}

#define INSTANTIATE(p, T)                                                              \
  template void subtract_product(const Product<T>&, const Destination<T>&, Scratch);   \
  template void solve_from_right(int64_t, Block<T>, const UpperTriangle<T>&, Scratch); \
  template int64_t dense_scratch_size<T>(int64_t);
OZR_FOR_ELEMENTS(INSTANTIATE)

}  // namespace ozr::solver
