// One tridiagonal system for each mode of the transformed directions, along the last direction of the grid:
//   -u[k-1] + d u[k] - u[k+1] = f[k],  and half of it at a Neumann end
#include <cmath>
#include <limits>

#include "pde/lanes.h"

namespace ozr::pde {
namespace {

// Neighbouring lines with diagonals of their own.
template <class T>
struct System {
  T* f;  // point 0 of the first line
  int64_t stride, n;
  const T* diagonals;
  T* work;
};

// When the last equation of a mode has a zero pivot, any value solves it if the right side fits.
struct SingularRule {
  bool exact_right_side;  // accept a right side of exactly zero
  int64_t zero_modes;     // 1: accept the first line, the constant mode
};

template <class T, int G>
OZR_HOT int64_t solve_group(const System<T>& system, Pair pair, int64_t shift, SingularRule rule) {
  using V = Lanes<T, G>;
  struct Point {
    V a, s;
  };  // u[k] = a u[k+1] + s
  auto* const points = reinterpret_cast<Point*>(system.work);
  T* const f = system.f;
  const int64_t n = system.n, stride = system.stride;
  const V d = load<V>(system.diagonals);
  Failed<T, G> failed{};

  Point p{};
  int64_t first = 1 - shift;
  if (neumann_start(pair)) {
    p.a = guarded_quotient(V{} + 2, d, failed);
    p.s = p.a * load<V>(f);
    points[0] = p;
    first = 1;
  }
  const int64_t last = neumann_end(pair) ? n - 1 : n - 1 + shift;
  for (int64_t k = first; k <= last; ++k) {
    p.a = guarded_quotient(V{} + 1, d - p.a, failed);
    p.s = (p.s + load<V>(f + k * stride)) * p.a;
    points[k] = p;
  }

  V u{};
  bool unsolvable = false;
  if (neumann_end(pair)) {
    const V right = p.s + load<V>(f + n * stride);
    for (int l = 0; l < G; ++l) {
      const double pivot = 0.5 * d[l] - p.a[l];
      if (pivot != 0) u[l] = static_cast<T>(right[l] / pivot);
      else if (!(rule.exact_right_side && right[l] == 0) && l >= rule.zero_modes) unsolvable = true;
    }
    store(u, f + n * stride);
  }
  for (int64_t k = last; k >= (neumann_start(pair) ? 0 : first); --k) {
    u = points[k].a * u + points[k].s;
    store(u, f + k * stride);
  }
  return unsolvable || any(failed) ? -1 : 0;
}

// Unknowns 0 .. n-1; each is expressed by its right neighbour first, and then by the last unknown.
template <class T, int G>
OZR_HOT int64_t solve_periodic_group(const System<T>& system, SingularRule rule) {
  using V = Lanes<T, G>;
  struct Point {
    V a, s, c;
  };  // u[k] = a u[k+1] + s + c u[n-1], later u[k] = s + c u[n-1]
  auto* const points = reinterpret_cast<Point*>(system.work);
  T* const f = system.f;
  const int64_t n = system.n, stride = system.stride;
  if (n < 2) return -1;
  const V d = load<V>(system.diagonals);
  Failed<T, G> failed{};

  Point p{V{}, V{}, V{} + 1};
  for (int64_t k = 0; k < n; ++k) {
    p.a = guarded_quotient(V{} + 1, d - p.a, failed);
    p.s = (p.s + load<V>(f + k * stride)) * p.a;
    p.c = p.c * p.a;
    points[k] = p;
  }
  points[n - 2].c += points[n - 2].a;
  for (int64_t k = n - 3; k >= 0; --k) {
    points[k].s += points[k].a * points[k + 1].s;
    points[k].c += points[k].a * points[k + 1].c;
  }

  V u{};
  bool unsolvable = false;
  // Rounding leaves a little of the zero that a singular system ends with.
  const double rounding = 4.0 * n * std::numeric_limits<T>::epsilon();
  for (int l = 0; l < G; ++l) {
    const double pivot = 1.0 - p.a[l] * points[0].c[l] - p.c[l];
    const bool zero_mode = l < rule.zero_modes;
    if (zero_mode && std::abs(pivot) <= rounding) continue;
    if (pivot != 0) u[l] = static_cast<T>((p.a[l] * points[0].s[l] + p.s[l]) / pivot);
    else unsolvable = true;
  }
  store(u, f + (n - 1) * stride);
  for (int64_t k = 0; k < n - 1; ++k) store(points[k].c * u + points[k].s, f + k * stride);
  store(load<V>(f), f + n * stride);
  return unsolvable || any(failed) ? -1 : 0;
}

template <class T, int G>
int64_t solve(const System<T>& system, Pair pair, int64_t shift, SingularRule rule) {
  return pair == Pair::pp ? solve_periodic_group<T, G>(system, rule) : solve_group<T, G>(system, pair, shift, rule);
}

template <class T, Pair pair>
int64_t solve_plane(const pdepl_params* b, int64_t first, int64_t last) {
  int64_t result = 0;
  in_groups<T>(first, last - first + 1, [&]<int G>(int64_t i) {
    const System<T> system{b->f.get<T>() + i, b->nx + 1, b->ny, b->eig.get<T>() + i, work_array<T>(*b, 1)};
    const SingularRule rule{pair == Pair::dn, i == 0 && b->zero_mode_flag == 1};
    result |= solve<T, G>(system, pair, 0, rule);
  });
  return result;
}

template <class T, Pair pair>
int64_t solve_space(const pdepl_params* b, int64_t first, int64_t last) {
  const int64_t row = b->nx + 1, shift = std::is_same_v<T, float> ? b->shift : 0;
  int64_t result = 0;
  for (int64_t j = first; j <= last; ++j)
    in_groups<T>(0, row, [&]<int G>(int64_t i) {
      T diagonals[G];
      for (int l = 0; l < G; ++l) diagonals[l] = b->eig2.get<T>()[j] + b->eig1.get<T>()[i + l];
      const System<T> system{b->f.get<T>() + i + row * j, row * (b->ny + 1), b->nz, diagonals, work_array<T>(*b, 1)};
      const SingularRule rule{pair != Pair::pp, i == 0 && (j == 0 || pair == Pair::pp) && b->zero_mode_flag == 1};
      result |= solve<T, G>(system, pair, shift, rule);
    });
  return result;
}

template <class T, Pair pair>
void plane_step(pdepl_params* b) {
  run_step<T>(b, solve_plane<T, pair>, b->nx + 1, {{1, 3 * most_lanes * (b->ny + 1)}});
}
template <class T, Pair pair>
void space_step(pdepl_params* b) {
  run_step<T>(b, solve_space<T, pair>, b->ny + 1, {{1, 3 * most_lanes * (b->nz + 1)}});
}

}  // namespace

#define EXPORT(p, T, pair)                                                                                \
  extern "C" void ozr_pdepl_##p##_lu_2d_##pair(pdepl_params* block) { plane_step<T, Pair::pair>(block); } \
  extern "C" void ozr_pdepl_##p##_lu_3d_##pair(pdepl_params* block) { space_step<T, Pair::pair>(block); }
OZR_PDE_PAIRS(EXPORT, d, double)
OZR_PDE_PAIRS(EXPORT, s, float)

}  // namespace ozr::pde
