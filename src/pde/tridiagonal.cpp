// One tridiagonal system for each mode of the transformed directions, along the last direction of the grid:
//   -u[k-1] + d u[k] - u[k+1] = f[k],  and half of it at a Neumann end
#include <algorithm>

#include "pde/indefinite.h"

namespace ozr::pde {
namespace {

// Neighbouring lines with eigenvalues of their own: the diagonal without its 2.
template <class T>
struct System {
  T* f;  // point 0 of the first line
  int64_t stride, n;
  const T* eigenvalues;
  T* work;
};

// When the last equation of a mode has a zero pivot, any value solves it if the right side fits.
struct SingularRule {
  bool exact_right_side;  // accept a right side of exactly zero
  int64_t zero_modes;     // 1: accept the first line, the constant mode
};

// The next u[k] = a u[k+1] + ... of an elimination. Of a long wave `a` is nearly 1, and the solution rests on what is
// missing: `rest`, 1 - a, is never had by subtraction, so that it keeps all its digits.
template <class V>
struct Pivot {
  V lambda, diagonal = 1 + lambda;  // the latter without the 1 that `rest` is taken from
  V a{}, rest = V{} + 1;

  template <class Mask>
  [[gnu::always_inline]] void next(Mask& failed) {
    a = guarded_quotient(V{} + 1, diagonal + rest, failed);
    rest = (lambda + rest) * a;
  }
};

// The systems of waves for which q < 0 outweighs the differences.
template <class T, int G>
struct Oscillating {
  using V = Lanes<T, G>;
  T* f;
  int64_t stride, n;
  bool start, end;  // a derivative is given there
  V lambda;

  T coupling(int64_t k) const { return (k < 0 && start) || (k == n && end) ? 0 : 1; }
  V own(int64_t k) const { return (k == 0 && start) || (k == n && end) ? lambda / 2 : lambda; }
  V right(int64_t k) const { return load<V>(f + k * stride); }
  void set(int64_t k, V u) const { store(u, f + k * stride); }
};

template <class T, int G>
int64_t solve_oscillating(const System<T>& system, Pair pair, int64_t shift) {
  using V = Lanes<T, G>;
  const bool start = neumann_start(pair), end = neumann_end(pair);
  const Oscillating<T, G> chain{system.f, system.stride, system.n, start, end, load<V>(system.eigenvalues)};
  const int64_t first = start ? 0 : 1 - shift, last = end ? system.n : system.n - 1 + shift;
  return solve_indefinite<V>(chain, first, last, system.work) ? 0 : -1;
}

// A cycle falls apart into its even and its odd part, on half the points each: derivatives of zero, and values of zero.
template <class T, int G>
int64_t solve_oscillating_cycle(const System<T>& system) {
  using V = Lanes<T, G>;
  const int64_t n = system.n, half = n / 2;
  const auto at = [&](int64_t k) { return system.f + k * system.stride; };
  const auto split = [&](T factor) {
    for (int64_t k = 1; k < half; ++k) {
      const V a = load<V>(at(k)), b = load<V>(at(n - k));
      store<V>((a + b) * factor, at(k));
      store<V>((a - b) * factor, at(n - k));
    }
  };
  split(T(0.5));
  store<V>(load<V>(at(0)) / 2, at(0));
  store<V>(load<V>(at(half)) / 2, at(half));
  System<T> part = system;
  part.n = half;
  int64_t result = 0;
  for (const Pair pair : {Pair::nn, Pair::dd}) {
    part.f = at(pair == Pair::nn ? 0 : half);
    result |= solve_oscillating<T, G>(part, pair, 0);
  }
  split(T(1));
  store(load<V>(at(0)), at(n));
  return result;
}

template <class T, int G>
int64_t solve_group(const System<T>& system, Pair pair, int64_t shift, SingularRule rule) {
  using V = Lanes<T, G>;
  struct Point {
    V a, s;
  };  // u[k] = a u[k+1] + s
  auto* const points = reinterpret_cast<Point*>(system.work);
  T* const f = system.f;
  const int64_t n = system.n, stride = system.stride;
  Pivot<V> p{load<V>(system.eigenvalues)};
  Failed<T, G> failed{};

  V s{};
  int64_t first = 1 - shift;
  if (neumann_start(pair)) {
    p.a = guarded_quotient(V{} + 2, p.lambda + 2, failed);
    p.rest = p.lambda * p.a / 2;
    s = p.a * load<V>(f);
    points[0] = {p.a, s};
    first = 1;
  }
  const int64_t last = neumann_end(pair) ? n - 1 : n - 1 + shift;
  for (int64_t k = first; k <= last; ++k) {
    p.next(failed);
    s = (s + load<V>(f + k * stride)) * p.a;
    points[k] = {p.a, s};
  }

  V u{};
  bool unsolvable = false;
  if (neumann_end(pair)) {
    const V right = s + load<V>(f + n * stride);
    for (int l = 0; l < G; ++l) {
      const double pivot = 0.5 * p.lambda[l] + p.rest[l];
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
int64_t solve_periodic_group(const System<T>& system, SingularRule rule) {
  using V = Lanes<T, G>;
  struct Point {
    V a, s, gap;
  };  // u[k] = a u[k+1] + s + (1 - a - gap) u[n-1], later u[k] = s + (1 - gap) u[n-1]
  auto* const points = reinterpret_cast<Point*>(system.work);
  T* const f = system.f;
  const int64_t n = system.n, stride = system.stride;
  if (n < 2) return -1;
  Pivot<V> p{load<V>(system.eigenvalues)};
  Failed<T, G> failed{};

  V s{}, gap{};
  for (int64_t k = 0; k < n; ++k) {
    p.next(failed);
    s = (s + load<V>(f + k * stride)) * p.a;
    gap = (p.lambda + gap) * p.a;
    points[k] = {p.a, s, gap};
  }
  for (int64_t k = n - 3; k >= 0; --k) {
    points[k].s += points[k].a * points[k + 1].s;
    points[k].gap += points[k].a * points[k + 1].gap;
  }

  V u{};
  bool unsolvable = false;
  for (int l = 0; l < G; ++l) {
    const double pivot = gap[l] + double{p.a[l]} * points[0].gap[l];
    if (pivot != 0) u[l] = static_cast<T>((p.a[l] * points[0].s[l] + s[l]) / pivot);
    else if (l >= rule.zero_modes) unsolvable = true;
  }
  store(u, f + (n - 1) * stride);
  for (int64_t k = 0; k < n - 1; ++k) store(u - points[k].gap * u + points[k].s, f + k * stride);
  store(load<V>(f), f + n * stride);
  return unsolvable || any(failed) ? -1 : 0;
}

template <class T, int G>
int64_t solve(const System<T>& system, Pair pair, int64_t shift, SingularRule rule) {
  const bool oscillates = *std::min_element(system.eigenvalues, system.eigenvalues + G) < 0;
  return with_lanes<T, G>([&]() -> int64_t {
    if (oscillates && pair != Pair::pp) return solve_oscillating<T, G>(system, pair, shift);
    if (oscillates && system.n % 2 == 0) return solve_oscillating_cycle<T, G>(system);
    return pair == Pair::pp ? solve_periodic_group<T, G>(system, rule) : solve_group<T, G>(system, pair, shift, rule);
  });
}

// What the block says of its diagonals and of a problem without a unique solution.
struct Terms {
  bool alone, any_solution;
  explicit Terms(const pdepl_params& b)
      : alone(b.zero_mode_flag == eigenvalues_alone || b.zero_mode_flag == eigenvalues_alone + 1),
        any_solution(b.zero_mode_flag == 1 || b.zero_mode_flag == eigenvalues_alone + 1) {}
  template <class T>
  T eigenvalue(T term) const {
    return alone ? term : term - 2;
  }
};

template <class T>
int64_t solve_plane(const pdepl_params* b, int64_t first, int64_t last, Pair pair) {
  const Terms terms(*b);
  int64_t result = 0;
  in_groups_of_chunk<T>(first, last, 0, b->loop_count, [&]<int G>(int64_t i) {
    T eigenvalues[G];
    for (int l = 0; l < G; ++l) eigenvalues[l] = terms.eigenvalue(b->eig.get<T>()[i + l]);
    const System<T> system{b->f.get<T>() + i, b->nx + 1, b->ny, eigenvalues, work_array<T>(*b, 1)};
    const SingularRule rule{pair == Pair::dn, i == 0 && terms.any_solution};
    result |= solve<T, G>(system, pair, 0, rule);
  });
  return result;
}

template <class T>
int64_t solve_space(const pdepl_params* b, int64_t first, int64_t last, Pair pair) {
  const Terms terms(*b);
  const int64_t row = b->nx + 1, shift = std::is_same_v<T, float> ? b->shift : 0;
  int64_t result = 0;
  for (int64_t j = first; j <= last; ++j)
    in_groups<T>(0, row, [&]<int G>(int64_t i) {
      T eigenvalues[G];
      for (int l = 0; l < G; ++l) eigenvalues[l] = terms.eigenvalue(b->eig2.get<T>()[j] + b->eig1.get<T>()[i + l]);
      const System<T> system{b->f.get<T>() + i + row * j, row * (b->ny + 1), b->nz, eigenvalues, work_array<T>(*b, 1)};
      const SingularRule rule{pair != Pair::pp, i == 0 && (j == 0 || pair == Pair::pp) && terms.any_solution};
      result |= solve<T, G>(system, pair, shift, rule);
    });
  return result;
}

template <Pair pair>
constexpr int vectors_a_point = pair == Pair::pp ? 3 : 2;

template <class T, Pair pair>
void plane_step(pdepl_params* b) {
  const auto body = [](const pdepl_params* part, int64_t first, int64_t last) {
    return solve_plane<T>(part, first, last, pair);
  };
  run_step<T>(b, body, b->nx + 1, {{1, vectors_a_point<pair> * widest_group<T>(b->nx + 1) * (b->ny + 1)}});
}
template <class T, Pair pair>
void space_step(pdepl_params* b) {
  const auto body = [](const pdepl_params* part, int64_t first, int64_t last) {
    return solve_space<T>(part, first, last, pair);
  };
  run_step<T>(b, body, b->ny + 1, {{1, vectors_a_point<pair> * widest_group<T>(b->nx + 1) * (b->nz + 1)}});
}

}  // namespace

#define EXPORT(p, T, pair)                                                                                \
  extern "C" void ozr_pdepl_##p##_lu_2d_##pair(pdepl_params* block) { plane_step<T, Pair::pair>(block); } \
  extern "C" void ozr_pdepl_##p##_lu_3d_##pair(pdepl_params* block) { space_step<T, Pair::pair>(block); }
OZR_PDE_PAIRS(EXPORT, d, double)
OZR_PDE_PAIRS(EXPORT, s, float)

}  // namespace ozr::pde
