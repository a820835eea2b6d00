// Solves one small real triangular system for many right-hand sides, a vector lane each.
#pragma once

#include <algorithm>

#include "common/builds.h"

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

template <class R>
inline constexpr int64_t lanes = 256 / sizeof(R);  // four of the widest vectors

// `factors` holds the coefficients by rows, with reciprocals on the diagonal; n is a multiple of 4.
template <class R>
OZR_HOT void solve_lines(int64_t n, const R* factors, R* lines) {
  typedef R Vector __attribute__((vector_size(64)));
  auto* const x = reinterpret_cast<Vector*>(lines);
  for (int64_t i = 0; i < n; i += 4) {
    const R* const f = factors + i * most_unknowns;
    Vector s[4][4];
    for (int r = 0; r < 4; ++r)
      for (int q = 0; q < 4; ++q) s[r][q] = x[(i + r) * 4 + q];
    for (int64_t k = 0; k < i; ++k)
      for (int r = 0; r < 4; ++r)
        for (int q = 0; q < 4; ++q) s[r][q] -= f[r * most_unknowns + k] * x[k * 4 + q];
    for (int r = 0; r < 4; ++r)
      for (int q = 0; q < 4; ++q) {
        for (int p = 0; p < r; ++p) s[r][q] -= f[r * most_unknowns + i + p] * s[p][q];
        x[(i + r) * 4 + q] = s[r][q] *= f[r * most_unknowns + i + r];
      }
  }
}

// Visits values and their places in the lines, along the memory of the values.
template <class R, class Body>
void for_all(const SmallSystem<R>& s, int64_t first, int64_t count, R* lines, Body&& body) {
  R* const values = s.values + first * s.side_step;
  if (s.side_step == 1)
    for (int64_t i = 0; i < s.unknowns; ++i)
      for (int64_t l = 0; l < count; ++l) body(lines[i * lanes<R> + l], values[i * s.unknown_step + l]);
  else
    for (int64_t l = 0; l < count; ++l)
      for (int64_t i = 0; i < s.unknowns; ++i)
        body(lines[i * lanes<R> + l], values[i * s.unknown_step + l * s.side_step]);
}

template <class R>
void solve_small(const SmallSystem<R>& s, R alpha) {
  alignas(64) R factors[most_unknowns * most_unknowns] = {}, lines[most_unknowns * lanes<R>] = {};
  for (int64_t i = 0; i < s.unknowns; ++i) {
    const R* const row = s.triangle + i * s.row_step;
    for (int64_t k = 0; k < i; ++k) factors[i * most_unknowns + k] = row[k * s.column_step];
    factors[i * most_unknowns + i] = s.unit ? R(1) : R(1) / row[i * s.column_step];
  }
  for (int64_t first = 0; first < s.sides; first += lanes<R>) {
    const int64_t count = std::min(lanes<R>, s.sides - first);
    for_all(s, first, count, lines, [&](R& line, R& value) { line = alpha * value; });
    solve_lines((s.unknowns + 3) / 4 * 4, factors, lines);
    for_all(s, first, count, lines, [&](R& line, R& value) { value = line; });
  }
}

}  // namespace ozr::core
