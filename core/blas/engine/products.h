// Packing and multiplying whole blocks with the strip kernels, for one thread.
//
//   multiply(sizes, alpha, rows, columns, beta, c)  walks C in blocks: columns of op(B) are packed for the outer loop,
//   rows of op(A) for the inner one, and packed_product runs tile by tile. What the operands are (general, symmetric,
//   packed before by a team) is the business of the two sources it is given.
#pragma once

#include <algorithm>

#include "common/splits.h"
#include "common/switches.h"
#include "core/blas/complex_lanes.h"
#include "core/blas/engine/matrix.h"
#include "core/blas/engine/strips.h"
#include "core/service/service.h"

namespace ozr::core {

using blas::blas_matrix;
namespace flag = blas::flag;

constexpr int64_t round_up(int64_t x, int64_t unit) { return (x + unit - 1) / unit * unit; }

// Rows and columns packed at a time, and their depth. A block of rows stays in the second-level cache, a strip of
// columns in the first.
struct Blocks {
  int64_t rows, columns, depth;
};
template <class T>
Blocks blocks() {
  constexpr int64_t side = 1536 / sizeof(T), depth = 336;  // multiples of every strip and of two
  const int64_t forced = ozr_core_switches()->block_size.load(std::memory_order_relaxed);
  if (forced <= 0) return {side, side, depth};
  const auto& k = strip_kernels<T>();
  return {round_up(forced, k.rows), round_up(forced, 2 * k.columns), std::min(forced, depth)};
}
// Columns that `multiply` packs at once: as many as the threads' share of the third-level cache holds.
template <class T>
int64_t widest_panel() {
  return 4 * blocks<T>().columns;
}

// Restricts a product to one triangle of C; the elements (i, i + diagonal) lie on C's diagonal.
struct Triangle {
  bool lower;
  int64_t diagonal;
  bool hermitian;  // the diagonal is real: imaginary parts are ignored and cleared

  bool keeps(int64_t i, int64_t j) const { return lower ? j <= i + diagonal : j >= i + diagonal; }
  bool keeps_all(int64_t i, int64_t h, int64_t j, int64_t w) const {  // not the diagonal, which can want care
    return lower ? j + w - 1 < i + diagonal : j > i + h - 1 + diagonal;
  }
  bool keeps_none(int64_t i, int64_t h, int64_t j, int64_t w) const {
    return lower ? j > i + h - 1 + diagonal : j + w - 1 < i + diagonal;
  }
};

template <class T>
struct Target {
  T* c;
  int64_t ld;
  const Triangle* part = nullptr;  // null: all of C

  // Those of rows i .. i+h-1 that belong to the product in column j.
  Range rows(int64_t i, int64_t h, int64_t j) const {
    if (!part) return {i, h};
    const int64_t diagonal = j - part->diagonal;
    const int64_t first = part->lower ? std::clamp(diagonal, i, i + h) : i;
    return {first, (part->lower ? i + h : std::clamp(diagonal + 1, i, i + h)) - first};
  }
  void clear_imaginary(Range rows, int64_t j) const {
    if (!part || !part->hermitian) return;
    const int64_t i = j - part->diagonal;
    if (i >= rows.first && i < rows.end()) c[i + j * ld] = T(std::real(c[i + j * ld]));
  }

  // The h x w corner of a tile that begins at (i, j).
  void load(int64_t i, int64_t h, int64_t j, int64_t w, T* tile, int64_t tile_ld) const {
    for (int64_t y = 0; y < w; ++y) std::copy_n(c + i + (j + y) * ld, h, tile + y * tile_ld);
  }
  void store(int64_t i, int64_t h, int64_t j, int64_t w, const T* tile, int64_t tile_ld) const {
    for (int64_t y = 0; y < w; ++y) {
      const Range kept = rows(i, h, j + y);
      std::copy_n(tile + kept.first - i + y * tile_ld, kept.count, c + kept.first + (j + y) * ld);
      clear_imaginary(kept, j + y);
    }
  }
};

template <class R>
OZR_HOT void multiply_reals(int64_t m, int64_t n, R factor, R* x, int64_t ld) {
  for (; n > 0; --n, x += ld)
    for (int64_t i = 0; i < m; ++i) x[i] *= factor;
}

template <class T>
void scale(int64_t m, int64_t n, T beta, const Target<T>& to) {
  using R = real_t<T>;
  constexpr int64_t parts = sizeof(T) / sizeof(R);
  if (beta == T(1)) return;
  if (!to.part && to.ld == m) m *= n, n = 1;
  const bool real = beta != T(0) && T(std::real(beta)) == beta;
  if (real && !to.part)
    return multiply_reals<R>(m * parts, n, std::real(beta), reinterpret_cast<R*>(to.c), to.ld * parts);
  for (int64_t j = 0; j < n; ++j) {
    const Range kept = to.rows(0, m, j);
    T* const column = to.c + kept.first + j * to.ld;
    if (beta == T(0)) std::fill_n(column, kept.count, T(0));
    else if (real) multiply_reals<R>(kept.count * parts, 1, std::real(beta), reinterpret_cast<R*>(column), 0);
    else if constexpr (is_complex<T>) scale_complex(kept.count, beta, column);
    else
      for (int64_t i = 0; i < kept.count; ++i) column[i] *= beta;
    to.clear_imaginary(kept, j);
  }
}

// C := alpha*A*B, or C + alpha*A*B, from packed strips.
template <class T>
void packed_product(int64_t m, int64_t n, int64_t depth, T alpha, const T* a, const T* b, bool add,
                    const Target<T>& to) {
  using R = real_t<T>;
  const auto& k = strip_kernels<T>();
  const auto tile = [&](int64_t i, int64_t rows, int64_t j, T* to_c, int64_t ld) {
    k.multiply_rows(rows)(depth, reinterpret_cast<const R*>(a + i * depth), reinterpret_cast<const R*>(b + j * depth),
                          reinterpret_cast<const R*>(&alpha), reinterpret_cast<R*>(to_c), ld, add);
  };
  const int64_t cached_rows = blocks<T>().rows;
  for (int64_t first = 0; first < m; first += cached_rows)
    for (int64_t j = 0; j < n; j += k.columns)
      for (int64_t i = first, end = std::min(m, first + cached_rows); i < end; i += k.rows) {
        const int64_t h = std::min(k.rows, m - i), w = std::min(k.columns, n - j);
        const bool whole_tile = h == k.rows && w == k.columns;
        if (to.part && to.part->keeps_none(i, h, j, w)) continue;
        if (whole_tile && (!to.part || to.part->keeps_all(i, h, j, w))) {
          tile(i, h, j, to.c + i + j * to.ld, to.ld);
          continue;
        }
        // A part of C goes through memory, so that all sums are the kernel's own. Complex numbers would begin as zeros.
        alignas(64) R memory[largest_tile * sizeof(T) / sizeof(R)];
        T* const local = reinterpret_cast<T*>(memory);
        if (add) to.load(i, h, j, w, local, k.rows);
        tile(i, h, j, local, k.rows);
        to.store(i, h, j, w, local, k.rows);
      }
}

// One operand while it is packed: its lines are rows of op(A) or columns of op(B).
template <class T>
struct Lines {
  const T* data;
  int64_t line_step, depth_step;
  bool conjugated;

  static Lines of_a(const blas_matrix& a) {
    const bool t = a.is_transposed();
    return {reinterpret_cast<const T*>(a.data), t ? a.ld : 1, t ? 1 : a.ld, (a.flags & flag::conjugated) != 0};
  }
  static Lines of_b(const blas_matrix& b) {
    const Lines l = of_a(b);
    return {l.data, l.depth_step, l.line_step, l.conjugated};
  }
  Lines from(int64_t line, int64_t deep) const {
    return {data + line * line_step + deep * depth_step, line_step, depth_step, conjugated};
  }
  Lines mirrored(bool hermitian) const { return {data, depth_step, line_step, hermitian}; }
};

template <class T>
void finish_strip(T* strip, int64_t count, T alpha, bool conjugated) {
  if (is_complex<T> && conjugated)
    for (int64_t x = 0; x < count; ++x) strip[x] = conjugate(strip[x]);
  if (alpha == T(1)) return;
  using R = real_t<T>;
  constexpr int64_t parts = sizeof(T) / sizeof(R);
  if (T(std::real(alpha)) == alpha)
    return multiply_reals<R>(count * parts, 1, std::real(alpha), reinterpret_cast<R*>(strip), 0);
  for (int64_t x = 0; x < count; ++x) strip[x] *= alpha;
}

template <class T>
void fill(const Lines<T>& source, bool rows, int64_t filled, int64_t depth, T* strip) {
  using R = real_t<T>;
  const auto& k = strip_kernels<T>();
  (rows ? k.fill_rows : k.fill_columns)(reinterpret_cast<const R*>(source.data), source.line_step, source.depth_step,
                                        filled, depth, reinterpret_cast<R*>(strip));
}

// Packs `count` lines as strips of rows or of columns.
template <class T>
void pack(const Lines<T>& source, bool rows, int64_t count, int64_t depth, T alpha, T* strips) {
  const int64_t width = rows ? strip_kernels<T>().rows : strip_kernels<T>().columns;
  for (int64_t e = 0; e < count; e += width) {
    T* strip = strips + e * depth;
    fill(source.from(e, 0), rows, std::min(width, count - e), depth, strip);
    finish_strip(strip, width * depth, alpha, source.conjugated);
  }
}

// The same for a symmetric or Hermitian matrix of which one triangle is stored. `first` and `deep` place the block.
template <class T>
void pack_symmetric(const Lines<T>& matrix, bool direct_before, bool hermitian, bool rows, int64_t first, int64_t count,
                    int64_t deep, int64_t depth, T* strips) {
  const int64_t width = rows ? strip_kernels<T>().rows : strip_kernels<T>().columns;
  const Lines<T> mirror = matrix.mirrored(hermitian);
  for (int64_t e = 0; e < count; e += width) {
    const int64_t filled = std::min(width, count - e), line = first + e;
    T* strip = strips + e * depth;
    // Before `line` one side of the diagonal, from its last line on the other; between them it is crossed.
    const int64_t before = std::clamp<int64_t>(line - deep, 0, depth);
    const int64_t after = std::clamp<int64_t>(line + filled - deep, 0, depth);
    const auto run = [&](int64_t from, int64_t to, bool direct) {
      if (from >= to) return;
      const Lines<T>& side = direct ? matrix : mirror;
      fill(side.from(line, deep + from), rows, filled, to - from, strip + from * width);
      finish_strip(strip + from * width, width * (to - from), T(1), side.conjugated);
    };
    run(0, before, direct_before);
    run(after, depth, !direct_before);
    for (int64_t l = before; l < after; ++l)
      for (int64_t x = 0; x < width; ++x) {
        T& to = strip[l * width + x];
        const int64_t i = line + x, p = deep + l;
        if (x >= filled) to = T(0);
        else if (i == p) to = hermitian ? T(std::real(*matrix.from(i, p).data)) : *matrix.from(i, p).data;
        else if ((p < i) == direct_before) to = *matrix.from(i, p).data;
        else to = hermitian ? conjugate(*mirror.from(i, p).data) : *mirror.from(i, p).data;
      }
  }
}

// Sources for `multiply`: panel(first, count, deep, depth, memory) gives packed strips.
template <class T>
struct General {
  Lines<T> lines;
  bool rows;
  const T* panel(int64_t first, int64_t count, int64_t deep, int64_t depth, T* memory) const {
    pack(lines.from(first, deep), rows, count, depth, T(1), memory);
    return memory;
  }
};
template <class T>
struct Symmetric {
  Lines<T> lines;
  bool lower, hermitian, rows;
  const T* panel(int64_t first, int64_t count, int64_t deep, int64_t depth, T* memory) const {
    // Rows find their stored elements before the diagonal in a lower triangle, columns in an upper one.
    pack_symmetric(lines, lower == rows, hermitian, rows, first, count, deep, depth, memory);
    return memory;
  }
};
template <class T>
struct Packed {  // all rows of one depth block, packed before
  const T* strips;
  const T* panel(int64_t first, int64_t, int64_t, int64_t depth, T*) const { return strips + first * depth; }
};

// C := alpha * rows * columns + beta*C. `memory` has room for `room.rows` rows and `room.columns` columns of depth
// room.depth.
template <class T, class Rows, class Columns>
void multiply_in(const Blocks& room, T* memory, int64_t m, int64_t n, int64_t depth, T alpha, const Rows& rows,
                 const Columns& columns, T beta, const Target<T>& to) {
  T* const row_memory = memory + room.columns * room.depth;
  for (int64_t j = 0; j < n; j += room.columns) {
    const int64_t w = std::min(room.columns, n - j);
    for (int64_t p = 0; p < depth; p += room.depth) {
      const int64_t d = std::min(room.depth, depth - p);
      const T* b = columns.panel(j, w, p, d, memory);
      for (int64_t i = 0; i < m; i += room.rows) {
        const int64_t h = std::min(room.rows, m - i);
        Triangle part;
        Target<T> block{to.c + i + j * to.ld, to.ld};
        if (to.part) {
          part = {to.part->lower, to.part->diagonal + i - j, to.part->hermitian};
          block.part = &part;
          if (part.keeps_none(0, h, 0, w)) continue;
        }
        if (p == 0 && beta != T(0)) scale(h, w, beta, block);
        packed_product(h, w, d, alpha, rows.panel(i, h, p, d, row_memory), b, p > 0 || beta != T(0), block);
      }
    }
  }
}

// Strip by strip: slower, the same sums. Not inlined, or every multiply would reserve this much of the stack.
template <class T, class Rows, class Columns>
[[gnu::noinline, gnu::cold]] void multiply_on_stack(int64_t m, int64_t n, int64_t depth, T alpha, const Rows& rows,
                                                    const Columns& columns, T beta, const Target<T>& to) {
  const auto& k = strip_kernels<T>();
  alignas(64) char stack[128 << 10];
  multiply_in({k.rows, k.columns, blocks<T>().depth}, reinterpret_cast<T*>(stack), m, n, depth, alpha, rows, columns,
              beta, to);
}

// The same with its own work memory, or on the stack when there is none left.
template <class T, class Rows, class Columns>
void multiply(int64_t m, int64_t n, int64_t depth, T alpha, const Rows& rows, const Columns& columns, T beta,
              const Target<T>& to) {
  if (m < 1 || n < 1) return;
  if (depth < 1 || alpha == T(0)) return scale(m, n, beta, to);
  const auto& k = strip_kernels<T>();
  const Blocks most = blocks<T>();
  const Blocks room{std::min(most.rows, round_up(m, k.rows)), std::min(widest_panel<T>(), round_up(n, k.columns)),
                    std::min(most.depth, depth)};
  const size_t bytes = sizeof(T) * (room.rows + room.columns) * room.depth;
  if (auto* memory = static_cast<T*>(ozr_serv_allocate(bytes, 4096))) {
    multiply_in(room, memory, m, n, depth, alpha, rows, columns, beta, to);
    ozr_serv_deallocate(memory);
    return;
  }
  multiply_on_stack(m, n, depth, alpha, rows, columns, beta, to);
}

}  // namespace ozr::core
