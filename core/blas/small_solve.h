// Solves one small real triangular system for many right-hand sides, a vector lane each, or multiplies them with the
// triangle.
#pragma once

#include <algorithm>
#include <cstdlib>

#include "common/builds.h"
#include "common/vectors.h"
#include "core/blas/pivot.h"

namespace ozr::core {

inline constexpr int64_t most_unknowns = 64;

// In the order of solving: coefficient (i, k), k <= i, of the triangle, and unknown i of right-hand side l.
template <class R>
struct SmallSystem {
  int64_t unknowns, sides;
  const R* triangle;
  int64_t row_step, column_step;
  bool unit;  // the diagonal counts as 1
  R* values;
  int64_t unknown_step, side_step;
};

// For triangles with a subnormal pivot: its reciprocal, which the other solves multiply by, leaves the range.
template <class T>
void solve_by_division(const SmallSystem<T>& s, bool conjugated, T alpha) {
  for (int64_t l = 0; l < s.sides; ++l)
    for (int64_t i = 0; i < s.unknowns; ++i) {
      const auto coefficient = [&](int64_t k) {
        const T c = s.triangle[i * s.row_step + k * s.column_step];
        return conjugated ? conjugate(c) : c;
      };
      const auto value = [&](int64_t k) -> T& { return s.values[k * s.unknown_step + l * s.side_step]; };
      T sum = alpha * value(i);
      for (int64_t k = 0; k < i; ++k) sum -= coefficient(k) * value(k);
      divide_by_pivot(1, coefficient(i), &sum);
      value(i) = sum;
    }
}

// Right-hand sides that are solved together: line i holds unknown i of them all.
template <class R, int bytes, int vectors>
struct SideGroup {
  using Vector = simd::Vector<R, bytes>;
  static constexpr int lanes = bytes / sizeof(R);
  static constexpr int64_t sides = vectors * lanes;

  alignas(bytes) R lines[most_unknowns][sides];

  // `factors` holds the coefficients by rows, with reciprocals on the diagonal; n is a multiple of 4.
  void solve(int64_t n, const R* factors) {
    for (int64_t i = 0; i < n; i += 4) {
      const R* const f = factors + i * most_unknowns;
      Vector s[4][vectors];
      for (int r = 0; r < 4; ++r)
        for (int q = 0; q < vectors; ++q) s[r][q] = at(i + r, q);
      for (int64_t k = 0; k < i; ++k)
        for (int r = 0; r < 4; ++r)
          for (int q = 0; q < vectors; ++q) s[r][q] -= f[r * most_unknowns + k] * at(k, q);
#pragma GCC unroll 4
      for (int r = 0; r < 4; ++r)
#pragma GCC unroll 4
        for (int q = 0; q < vectors; ++q) {
          for (int p = 0; p < r; ++p) s[r][q] -= f[r * most_unknowns + i + p] * s[p][q];
          vector_at<bytes>(lines[i + r] + q * lanes) = s[r][q] *= f[r * most_unknowns + i + r];
        }
    }
  }

  // The opposite: lines := triangle * lines, from the last ones on, which no other needs.
  void multiply(int64_t n, const R* factors) {
    for (int64_t i = n - 4; i >= 0; i -= 4) {
      const R* const f = factors + i * most_unknowns;
      Vector s[4][vectors] = {};
      for (int64_t k = 0; k < i; ++k)
        for (int r = 0; r < 4; ++r)
          for (int q = 0; q < vectors; ++q) s[r][q] += f[r * most_unknowns + k] * at(k, q);
#pragma GCC unroll 4
      for (int r = 3; r >= 0; --r)
#pragma GCC unroll 4
        for (int q = 0; q < vectors; ++q) {
          for (int p = 0; p <= r; ++p) s[r][q] += f[r * most_unknowns + i + p] * at(i + p, q);
          vector_at<bytes>(lines[i + r] + q * lanes) = s[r][q];
        }
    }
  }

  // lines := alpha * values, or values := alpha * lines, for `count` right-hand sides from `first` on.
  template <bool fetch>
  void move(const SmallSystem<R> s, int64_t first, int64_t count, R alpha) {
    R* const values = s.values + first * s.side_step;
    const auto one = [&](int64_t i, int64_t l, R& value) {
      if constexpr (fetch) lines[i][l] = alpha * value;
      else value = alpha * lines[i][l];
    };
    if (s.side_step == 1) {
      for (int64_t i = 0; i < s.unknowns; ++i)
        for (int64_t l = 0; l < count; ++l) one(i, l, values[i * s.unknown_step + l]);
      return;
    }
    if (std::abs(s.unknown_step) == 1 && std::min(s.unknowns, count) >= lanes) {
      for (int64_t l = 0; l < count; l += lanes)
        for (int64_t i = 0; i < s.unknowns; i += lanes)  // the last squares overlap others
          move_square<fetch>(s, std::min(i, s.unknowns - lanes), std::min(l, count - lanes), values, alpha);
      return;
    }
    for (int64_t l = 0; l < count; ++l)
      for (int64_t i = 0; i < s.unknowns; ++i) one(i, l, values[i * s.unknown_step + l * s.side_step]);
  }

 private:
  Vector at(int64_t i, int q) const { return vector_at<bytes>(lines[i] + q * lanes); }

  template <bool fetch>
  void move_square(const SmallSystem<R>& s, int64_t i, int64_t l, R* values, R alpha) {
    const int64_t lowest = s.unknown_step > 0 ? i : i + lanes - 1;  // in memory
    R *const value = values + lowest * s.unknown_step + l * s.side_step, *const line = lines[lowest] + l;
    if constexpr (fetch) copy_square(value, s.side_step, line, s.unknown_step * sides, alpha);
    else copy_square(line, s.unknown_step * sides, value, s.side_step, alpha);
  }

  static void copy_square(const R* from, int64_t from_step, R* to, int64_t to_step, R factor) {  // transposed
    Vector square[lanes];
#pragma GCC unroll 16
    for (int r = 0; r < lanes; ++r) square[r] = factor * vector_at<bytes>(from + r * from_step);
    simd::transpose(square);
#pragma GCC unroll 16
    for (int r = 0; r < lanes; ++r) vector_at<bytes>(to + r * to_step) = square[r];
  }
};

template <bool solves, int bytes, int vectors, class R>
void run_groups(const SmallSystem<R>& s, int64_t n, const R* factors, R alpha) {
  SideGroup<R, bytes, vectors> group;
  for (int64_t i = 0; i < n; ++i) std::fill_n(group.lines[i], group.sides, R(0));
  for (int64_t first = 0; first < s.sides; first += group.sides) {
    const int64_t count = std::min(group.sides, s.sides - first);
    group.template move<true>(s, first, count, solves ? alpha : R(1));
    if constexpr (solves) group.solve(n, factors);
    else group.multiply(n, factors);
    group.template move<false>(s, first, count, solves ? R(1) : alpha);
  }
}

// values := the solutions for alpha * values, or alpha * triangle * values.
template <bool solves, class R>
void run_small(const SmallSystem<R>& s, R alpha) {
  const int64_t n = (s.unknowns + 3) / 4 * 4;
  alignas(widest_vector) R factors[most_unknowns * most_unknowns];
  for (int64_t i = 0; i < s.unknowns; ++i) {
    const R* const row = s.triangle + i * s.row_step;
    for (int64_t k = 0; k < i; ++k) factors[i * most_unknowns + k] = row[k * s.column_step];
    const R diagonal = s.unit ? R(1) : row[i * s.column_step];
    factors[i * most_unknowns + i] = solves ? R(1) / diagonal : diagonal;
  }
  std::fill(factors + s.unknowns * most_unknowns, factors + n * most_unknowns, R(0));
  with_vectors([&]<int bytes> {
    constexpr int few = 2, many = vector_registers<bytes> == 32 ? 4 : 3;
    if (s.sides * sizeof(R) <= few * bytes) run_groups<solves, bytes, few>(s, n, factors, alpha);
    else run_groups<solves, bytes, many>(s, n, factors, alpha);
  });
}

}  // namespace ozr::core
