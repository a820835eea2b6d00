// Runs of plane rotations along neighbouring columns or rows of a complex matrix, as reductions of matrix pairs
// make them by the thousand. One line is carried from rotation to rotation and never leaves the registers:
//   line = c*carried + s*next,  carried = c*next - conj(s)*carried
// Written as crot(x, y, c, s), that is a run that carries x; one that carries y has -conj(s) for s.
#pragma once

#include <algorithm>

#include "common/builds.h"
#include "common/vectors.h"
#include "core/lapack/kernels.h"

namespace ozr::kernel {

// How a run reads its sines: as they are or conjugated, for a carried x or y.
struct Reading {
  int re, im;
  Reading conjugated() const { return {re, -im}; }
};
inline constexpr Reading carries_x{1, 1}, carries_y{-1, 1};

// `count` rotations with rising or falling index; c and s point to the first one.
template <class T>
struct Run {
  const real_t<T>* c;
  const T* s;
  int64_t count;
  int64_t step;  // 1 or -1, for lines as for rotations
  Reading reading;

  Run part(int64_t first, int64_t length) const { return {c + first * step, s + first * step, length, step, reading}; }
};

template <class T>
struct Rotation {
  real_t<T> c;
  T s;
};

// The rotation that takes (f, g) to (r, 0); r replaces f.
template <class T>
Rotation<T> annihilate(T& f, T g) {
  using R = real_t<T>;
  constexpr R low = sizeof(R) == 8 ? R(1e-140) : R(1e-16), high = 1 / low;
  const R ff = std::norm(f), all = ff + std::norm(g);
  Rotation<T> found;
  if (ff > low && all < high) {  // no square or product leaves the range
    const R inverse = 1 / std::sqrt(ff * all);
    const T unit = f * inverse;
    found = {ff * inverse, conjugate(g) * unit};
    f = unit * all;
  } else {
    const T before = f;
    lartg(&before, &g, &found.c, &found.s, &f);
  }
  return found;
}

// crot(x, y, c, s) on a few elements
template <class T>
void rotate(int64_t count, T* x, int64_t incx, T* y, int64_t incy, Rotation<T> by) {
  const T back = conjugate(by.s);
  for (int64_t i = 0; i < count; ++i, x += incx, y += incy) {
    const T before = *x;
    *x = by.c * before + by.s * *y;
    *y = by.c * *y - back * before;
  }
}

// A run on `strips` times `bytes` of consecutive rows.
template <class T, int bytes, int strips>
[[gnu::always_inline]] inline void turn_strips(const Run<T>& run, T* line, int64_t next) {
  using R = real_t<T>;
  using Int = std::conditional_t<sizeof(R) == 8, int64_t, int32_t>;
  constexpr int numbers = bytes / sizeof(R), lanes = bytes / sizeof(T);
  typedef R Pack __attribute__((vector_size(bytes), aligned(alignof(R)), may_alias));
  typedef Int Order __attribute__((vector_size(bytes)));
  Order swapped;
  Pack signs;
  for (int i = 0; i < numbers; ++i) swapped[i] = i ^ 1, signs[i] = i % 2 ? 1 : -1;
  const auto at = [](T* p, int strip) -> Pack& { return *reinterpret_cast<Pack*>(p + strip * lanes); };

  // Variables, no array: the compiler would keep it in memory.
  Pack x0 = at(line, 0), x1 = {}, x2 = {}, x3 = {};
  if constexpr (strips == 4) x1 = at(line, 1), x2 = at(line, 2), x3 = at(line, 3);
  const R re_sign = run.reading.re, im_sign = run.reading.im;
  for (int64_t k = 0; k < run.count; ++k, line += next) {
    const R c = run.c[k * run.step], re = re_sign * run.s[k * run.step].real();
    const Pack im = signs * (im_sign * run.s[k * run.step].imag());
    const auto turn = [&](Pack & x, int strip) __attribute__((always_inline)) {
      const Pack y = at(line + next, strip);
      at(line, strip) = c * x + re * y + im * __builtin_shuffle(y, swapped);
      x = c * y - re * x + im * __builtin_shuffle(x, swapped);
    };
    turn(x0, 0);
    if constexpr (strips == 4) turn(x1, 1), turn(x2, 2), turn(x3, 3);
  }
  at(line, 0) = x0;
  if constexpr (strips == 4) at(line, 1) = x1, at(line, 2) = x2, at(line, 3) = x3;
}

// A run on columns: `carried` is the first one, from the first of `rows` rows on.
template <class T>
void turn_columns(const Run<T>& run, int64_t rows, T* carried, int64_t ld) {
  with_vectors([&]<int widest> {
    constexpr int bytes = std::min(widest, 32);  // four strips are a tile's width
    constexpr int64_t lanes = bytes / sizeof(T);
    const int64_t next = run.step * ld;
    int64_t r = 0;
    for (; r + 4 * lanes <= rows; r += 4 * lanes) turn_strips<T, bytes, 4>(run, carried + r, next);
    for (; r + lanes <= rows; r += lanes) turn_strips<T, bytes, 1>(run, carried + r, next);
    for (; r < rows; ++r) turn_strips<T, sizeof(T), 1>(run, carried + r, next);
  });
}

// Columns or rows that one pass takes together.
template <class T>
inline constexpr int64_t tile_width = 128 / sizeof(T);

// A run on rows: `carried` is the first one, from the first of `columns` columns on. Small transposed copies let
// it work on columns as well.
template <class T>
void turn_rows(const Run<T>& run, int64_t columns, T* carried, int64_t ld) {
  constexpr int64_t width = tile_width<T>, longest = 64;
  alignas(64) real_t<T> memory[2 * width * (longest + 1)];
  T* const tile = reinterpret_cast<T*>(memory);
  for (int64_t column = 0; column < columns; column += width) {
    const int64_t wide = std::min(width, columns - column);
    for (int64_t first = 0; first < run.count; first += longest) {
      const Run<T> part = run.part(first, std::min(longest, run.count - first));
      T* const corner = carried + first * run.step + column * ld;
      for (int64_t j = 0; j < wide; ++j)
        for (int64_t i = 0; i <= part.count; ++i) tile[i * width + j] = corner[i * run.step + j * ld];
      turn_columns(part, wide, tile, run.step * width);  // the tile's lines always rise
      for (int64_t j = 0; j < wide; ++j)
        for (int64_t i = 0; i <= part.count; ++i) corner[i * run.step + j * ld] = tile[i * width + j];
    }
  }
}

}  // namespace ozr::kernel
