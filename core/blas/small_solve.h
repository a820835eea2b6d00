// Solves one small triangular system for many right-hand sides, a vector lane each, or multiplies them with the
// triangle. The triangle's other half counts as not there: it could turn numbers into NaN even as zeros.
#pragma once

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "common/builds.h"
#include "common/vectors.h"
#include "core/blas/complex_lanes.h"
#include "core/blas/pivot.h"
#include "core/blas/squares.h"

namespace ozr::core {

template <class T>
inline constexpr int64_t most_unknowns = sizeof(T) > 8 ? 32 : 64;  // the coefficients lie on the stack

// In the order of solving: coefficient (i, k), k <= i, of the triangle, and unknown i of right-hand side l.
template <class T>
struct SmallSystem {
  int64_t unknowns, sides;
  const T* triangle;
  int64_t row_step, column_step;
  bool conjugated;
  bool unit;  // the diagonal counts as 1
  T* values;
  int64_t unknown_step, side_step;

  T coefficient(int64_t i, int64_t k) const {
    const T c = triangle[i * row_step + k * column_step];
    return conjugated ? conjugate(c) : c;
  }
};

// For triangles with a subnormal pivot: its reciprocal, which the other solves multiply by, leaves the range.
template <class T>
void solve_by_division(const SmallSystem<T>& s, T alpha) {
  for (int64_t l = 0; l < s.sides; ++l)
    for (int64_t i = 0; i < s.unknowns; ++i) {
      const auto value = [&](int64_t k) -> T& { return s.values[k * s.unknown_step + l * s.side_step]; };
      T sum = alpha * value(i);
      for (int64_t k = 0; k < i; ++k) sum -= s.coefficient(i, k) * value(k);
      divide_by_pivot(1, s.coefficient(i, i), &sum);
      value(i) = sum;
    }
}

// The coefficients as the kernel reads them: from the caller's triangle, or copied to rows of a known length.
template <class T>
struct Coefficients {
  const T* below;     // the diagonal
  const T* diagonal;  // reciprocals for a solve
  int64_t row_step, column_step;

  Coefficients from(int64_t i) const { return {below + i * row_step, diagonal + i, row_step, column_step}; }
};

// Right-hand sides that are worked on together: line i holds unknown i of them all. Each sum runs in the order of the
// unknowns, however they are grouped.
template <class T, int bytes, int vectors>
struct SideGroup {
  using R = real_t<T>;
  using Vector = simd::Vector<R, bytes>;
  static constexpr int parts = sizeof(T) / sizeof(R), lanes = bytes / sizeof(R);
  static constexpr int64_t sides = vectors * bytes / sizeof(T);
  static constexpr int sums = vectors * parts, registers = vector_registers<bytes>;  // for a row
  // Old processors get by with few.
  static constexpr int most_rows = bytes == 16 ? 2 : 16 * sums <= registers ? 8 : 5 * sums <= registers ? 4 : 2;

  R* lines;
  int64_t step;
  R* solved = lines;  // a solve can keep another copy, if its lines drive each other out of the cache
  int64_t solved_step = step;

  void solve(int64_t n, const Coefficients<T>& c) const {
    int64_t i = 0;
    for (; i + most_rows <= n; i += most_rows) solve_rows<most_rows>(i, c.from(i));
    if (most_rows > 4 && (n & 4)) solve_rows<4>(i, c.from(i)), i += 4;
    if (most_rows > 2 && (n & 2)) solve_rows<2>(i, c.from(i)), i += 2;
    if (n & 1) solve_rows<1>(i, c.from(i));
  }

  // The opposite: lines := alpha * triangle * lines, from the last ones on, which no other needs.
  void multiply(int64_t n, const Coefficients<T>& c, T alpha) const {
    int64_t i = n;
    if (n & 1) i -= 1, multiply_rows<1>(i, c.from(i), alpha);
    if (most_rows > 2 && (n & 2)) i -= 2, multiply_rows<2>(i, c.from(i), alpha);
    if (most_rows > 4 && (n & 4)) i -= 4, multiply_rows<4>(i, c.from(i), alpha);
    while ((i -= most_rows) >= 0) multiply_rows<most_rows>(i, c.from(i), alpha);
  }

  void scale(int64_t n, T factor) const {
    for (int64_t i = 0; i < n; ++i)
      for (int q = 0; q < vectors; ++q) vector_at<bytes>(place(i, q)) = times(at(i, q), factor);
  }

 private:
  R* place(int64_t i, int q) const { return lines + i * step + q * lanes; }
  Vector at(int64_t i, int q) const { return vector_at<bytes>(place(i, q)); }
  // Groups of several vectors need the registers that unknown steps would take.
  static const R* coefficient(const Coefficients<T>& c, int64_t i, int64_t k) {
    const int64_t place = vectors > 1 ? i * most_unknowns<T> + k : i * c.row_step + k * c.column_step;
    return reinterpret_cast<const R*>(c.below + place);
  }

  // Complex: the products with the real and the imaginary parts of the coefficients are summed apart.
  static Vector joined(const Vector (&s)[parts]) {
    if constexpr (is_complex<T>) return s[0] + times_i(s[1], R(1));
    else return s[0];
  }

  template <int rows>
  void solve_rows(int64_t i, const Coefficients<T> c) const {
    Vector s[rows][vectors][parts] = {};
    for (int r = 0; r < rows; ++r)
      for (int q = 0; q < vectors; ++q) {
        s[r][q][0] = at(i + r, q);
        __builtin_prefetch(place(i + r, q) + vectors * lanes);  // for the next group
      }
    for (int64_t k = 0; k < i; ++k)
      for (int r = 0; r < rows; ++r)
        for (int q = 0; q < vectors; ++q)
          for (int part = 0; part < parts; ++part)
            s[r][q][part] -= coefficient(c, r, k)[part] * vector_at<bytes>(solved + k * solved_step + q * lanes);
    Vector result[rows][vectors];
#pragma GCC unroll 8
    for (int r = 0; r < rows; ++r)
#pragma GCC unroll 4
      for (int q = 0; q < vectors; ++q) {
        for (int p = 0; p < r; ++p)
          for (int part = 0; part < parts; ++part) s[r][q][part] -= coefficient(c, r, i + p)[part] * result[p][q];
        result[r][q] = times(joined(s[r][q]), c.diagonal[r]);
        vector_at<bytes>(place(i + r, q)) = result[r][q];
        if (solved != lines) vector_at<bytes>(solved + (i + r) * solved_step + q * lanes) = result[r][q];
      }
  }

  template <int rows>
  void multiply_rows(int64_t i, const Coefficients<T> c, T alpha) const {
    Vector s[rows][vectors][parts] = {};
    for (int64_t k = 0; k < i; ++k)
      for (int r = 0; r < rows; ++r)
        for (int q = 0; q < vectors; ++q)
          for (int part = 0; part < parts; ++part) s[r][q][part] += coefficient(c, r, k)[part] * at(k, q);
#pragma GCC unroll 8
    for (int p = 0; p < rows; ++p)
#pragma GCC unroll 4
      for (int q = 0; q < vectors; ++q) {
        const Vector old = at(i + p, q);
        for (int part = 0; part < parts; ++part) {
          s[p][q][part] += reinterpret_cast<const R*>(c.diagonal + p)[part] * old;
          for (int r = p + 1; r < rows; ++r) s[r][q][part] += coefficient(c, r, i + p)[part] * old;
        }
      }
#pragma GCC unroll 8
    for (int r = 0; r < rows; ++r)
#pragma GCC unroll 4
      for (int q = 0; q < vectors; ++q) vector_at<bytes>(place(i + r, q)) = times(joined(s[r][q]), alpha);
  }
};

// Lines with room for a group, to which some right-hand sides are copied.
template <class T, int bytes, int vectors>
struct SideCopy {
  using Group = SideGroup<T, bytes, vectors>;

  alignas(bytes) real_t<T> memory[most_unknowns<T> * Group::sides * Group::parts];

  void clear(int64_t unknowns) { std::fill_n(memory, unknowns * Group::sides * Group::parts, real_t<T>(0)); }
  Group group() { return {memory, Group::sides * Group::parts}; }

  // `count` right-hand sides from `first` on, to the lines or back.
  template <bool fetch>
  void move(const SmallSystem<T> s, int64_t first, int64_t count) {
    T *const values = s.values + first * s.side_step, *const lines = reinterpret_cast<T*>(memory);
    if constexpr (bytes > 16)
      if (moved_vectors<fetch, bytes>(s, count, values, lines)) return;
    const auto move_line = [](T* value, int64_t value_step, T* copy, int64_t copy_step, int64_t length) {
#pragma GCC unroll 4
      for (int64_t i = 0; i < length; ++i) {  // a complex number in one go
        if constexpr (fetch) std::memcpy(static_cast<void*>(copy + i * copy_step), value + i * value_step, sizeof(T));
        else std::memcpy(static_cast<void*>(value + i * value_step), copy + i * copy_step, sizeof(T));
      }
    };
    const bool crowding = s.side_step * sizeof(T) % 1024 == 0;  // each side's cache lines are best touched once
    if (count > s.unknowns && !crowding)
      for (int64_t i = 0; i < s.unknowns; ++i)
        move_line(values + i * s.unknown_step, s.side_step, lines + i * Group::sides, 1, count);
    else
      for (int64_t l = 0; l < count; ++l)
        move_line(values + l * s.side_step, s.unknown_step, lines + l, Group::sides, s.unknowns);
  }

 private:
  // The widest that fit, where the caller's elements are neighbours; the last ones overlap others. False: none fits, or
  // only some that save nothing.
  template <bool fetch, int width>
  static bool moved_vectors(const SmallSystem<T>& s, int64_t count, T* values, T* lines) {
    using Part = Square<T, width>;
    constexpr int64_t order = Part::order;
    if (s.side_step == 1 && count >= order) {
      for (int64_t i = 0; i < s.unknowns; ++i)
        for (int64_t next = 0; next < count; next += order) {
          const int64_t l = std::min(next, count - order);
          T *const value = values + i * s.unknown_step + l, *const line = lines + i * Group::sides + l;
          if constexpr (fetch) Part::copy_vector(value, line);
          else Part::copy_vector(line, value);
        }
      return true;
    }
    if (std::abs(s.unknown_step) == 1 && std::min(s.unknowns, count) >= order) {
      for (int64_t next_side = 0; next_side < count; next_side += order)
        for (int64_t next = 0; next < s.unknowns; next += order) {
          const int64_t l = std::min(next_side, count - order), i = std::min(next, s.unknowns - order);
          const int64_t lowest = s.unknown_step > 0 ? i : i + order - 1;  // in memory
          T* const value = values + lowest * s.unknown_step + l * s.side_step;
          T* const line = lines + lowest * Group::sides + l;
          if constexpr (fetch) Part::copy_transposed(value, s.side_step, line, s.unknown_step * Group::sides);
          else Part::copy_transposed(line, s.unknown_step * Group::sides, value, s.side_step);
        }
      return true;
    }
    if constexpr (order > (sizeof(T) > 8 ? 2 : 4)) return moved_vectors<fetch, width / 2>(s, count, values, lines);
    return false;
  }
};

template <bool solves, class T>
struct SmallRun {
  SmallSystem<T> s;
  Coefficients<T> c;
  T alpha;

  void run() const {
    with_vectors([own = *this]<int bytes> {
      const auto& [s, c, alpha] = own;
      const bool known_steps = c.row_step == most_unknowns<T> && c.column_step == 1;
      int64_t done = 0;
      if constexpr (bytes > 16)
        // More sides than the nearest cache holds of them are fetched again to be written.
        if (known_steps && s.side_step * sizeof(T) % 4096 != 0) {
          if (s.unknowns <= 4) done = own.template groups<bytes, 4>(0);
          done = own.template groups<bytes, 2>(done);
        }
      own.template groups<bytes, 1>(done);
    });
  }

 private:
  template <class Group>
  void run_group(const Group& group) const {
    if constexpr (solves) {
      if (alpha != T(1)) group.scale(s.unknowns, alpha);
      group.solve(s.unknowns, c);
    } else {
      group.multiply(s.unknowns, c, alpha);
    }
  }

  // Groups with a side in every vector; gives the first side that is left. Whole ones stay where they are, except for
  // products whose lines drive each other out of the cache.
  template <int bytes, int vectors>
  int64_t groups(int64_t first) const {
    using Group = SideGroup<T, bytes, vectors>;
    constexpr int64_t sides = Group::sides, least = sides - bytes / sizeof(T) + 1;
    if (s.sides - first < least) return first;
    const bool crowding = s.unknowns > 8 && s.unknown_step * sizeof(T) % 1024 == 0;
    const bool in_place = s.side_step == 1 && (solves || !crowding);
    SideCopy<T, bytes, vectors> copy;
    for (; s.sides - first >= least; first += sides) {
      const int64_t count = std::min(sides, s.sides - first);
      const bool copies = !in_place || count < sides;
      Group group{reinterpret_cast<real_t<T>*>(s.values + first), s.unknown_step * Group::parts};
      if (copies) {
        if (count < sides) copy.clear(s.unknowns);
        copy.template move<true>(s, first, count);
        group = copy.group();
      } else if (crowding) {
        group.solved = copy.memory, group.solved_step = Group::sides * Group::parts;
      }
      run_group(group);
      if (copies) copy.template move<false>(s, first, count);
    }
    return first;
  }
};

// values := the solutions for alpha * values, or alpha * triangle * values.
template <bool solves, class T>
void run_small(const SmallSystem<T>& s, T alpha) {
  using R = real_t<T>;
  constexpr int64_t row = most_unknowns<T>, parts = sizeof(T) / sizeof(R);
  alignas(widest_vector) R memory[row * (row + 1) * parts];
  T *const diagonal = reinterpret_cast<T*>(memory), *const copied = diagonal + row;
  for (int64_t i = 0; i < s.unknowns; ++i) {
    const T c = s.unit ? T(1) : s.coefficient(i, i);
    diagonal[i] = solves ? T(1) / c : c;
  }
  Coefficients<T> c{s.triangle, diagonal, s.row_step, s.column_step};
  if (s.conjugated || s.sides > 16) {  // otherwise a copy would hardly be used again
    for (int64_t i = 0; i < s.unknowns; ++i)
      for (int64_t k = 0; k < i; ++k) copied[i * row + k] = s.coefficient(i, k);
    c = {copied, diagonal, row, 1};
  }
  SmallRun<solves, T>{s, c, alpha}.run();
}

}  // namespace ozr::core
