// Tridiagonal systems of a spherical grid, along the meridians. With w the weight of a circle of latitude, w- and w+
// the weights halfway to its neighbours, and lambda the term of the mode:
//   -w w- u[k-1] + (w (w- + w+ + c w) + lambda) u[k] - w w+ u[k+1] = w f[k]
#include "pde/indefinite.h"

namespace ozr::pde {
namespace {

// Solves one tridiagonal system for each mode, overwriting the right side in f with the solution.
// step sizes the work array and runs solve_modes on chunks of modes, which sends the constant mode
// of pp to solve_through_poles and the others, in groups of G neighbouring columns, to
// solve_between. Both eliminate from circle 0 upwards, keep a and s of u[k] = a u[k+1] + s in the
// work array, and substitute back. A negative scale goes to solve_indefinite instead, which reads
// the equations through the Oscillating types.
template <class T>
struct Meridians {
  T* f;  // the first point of mode 0
  int64_t stride, n;
  const T *eig, *weights;
  T scale, *work;

  explicit Meridians(const pdepl_params& b)
      : f(b.f.get<T>()),
        stride(b.nx + 1),
        n(b.ny),
        eig(b.eig.get<T>()),
        weights(b.sph_weights.get<T>()),
        scale(b.sph_scale.get<T>()),
        work(work_array<T>(b, 1)) {}

  T halfway(int64_t k) const { return (weights[k] + weights[k + 1]) * T(0.5); }  // from circle k to the next
};

// The formula divided by w: circles k and k + 1 then share the one coupling halfway(k), so the
// matrix is symmetric and f serves unchanged.
template <class T, int G>
struct Oscillating {
  using V = Lanes<T, G>;
  const Meridians<T>& m;
  T* f;
  V lambda;

  T coupling(int64_t k) const { return m.halfway(k); }
  // What the diagonal holds beyond its two couplings: with scale -3, weight 0.5 and lambda 1 it is
  // -1.5 + 2 = 0.5. No circle of zero weight may be in the range.
  V own(int64_t k) const { return m.scale * m.weights[k] + lambda / m.weights[k]; }
  V right(int64_t k) const { return load<V>(f + k * m.stride); }
  void set(int64_t k, V u) const { store(u, f + k * m.stride); }
};

// Lines whose ends are held at zero, from mode i on.
template <class T, int G>
int64_t solve_between(const Meridians<T>& m, int64_t i) {
  using V = Lanes<T, G>;
  if (m.scale < 0)
    return solve_indefinite<V>(Oscillating<T, G>{m, m.f + i, load<V>(m.eig + i)}, 1, m.n - 1, m.work) ? 0 : -1;
  struct Point {
    V a, s;
  };
  auto* const points = reinterpret_cast<Point*>(m.work);
  const V lambda = load<V>(m.eig + i);
  Failed<T, G> failed{};
  // Zero a and s stand for u[0] = 0, hence rest starts at 1; rows 0 and n are never touched here.
  Point p{};
  V rest = V{} + 1;  // 1 - a, never had by subtraction (see Pivot in tridiagonal.cpp)
  for (int64_t k = 1; k < m.n; ++k) {
    const T w = m.weights[k], before = m.halfway(k - 1), after = m.halfway(k);
    // The diagonal after elimination, less w * after. With all weights 1, scale 0 and lambda 1, k
    // = 1 gives own 2, a 1/3, rest 2/3; k = 2 gives own 5/3, a 3/8, rest 5/8.
    const V own = w * (m.scale * w + rest * before) + lambda;
    const V inverse = guarded_quotient(V{} + 1, w * after + own, failed), factor = w * inverse;
    rest = own * inverse;
    p.a = factor * after;
    p.s = factor * (p.s * before + load<V>(m.f + i + k * m.stride));
    points[k] = p;
  }
  V u{};
  for (int64_t k = m.n - 1; k >= 1; --k) {
    u = points[k].a * u + points[k].s;
    store(u, m.f + i + k * m.stride);
  }
  return any(failed) ? -1 : 0;
}

// The constant mode of a whole sphere, from pole to pole.
template <class T>
struct OscillatingThroughPoles {
  using V = Lanes<double, 1>;
  const Meridians<T>& m;
  int64_t column;

  bool at_pole(int64_t k) const { return k == 0 || k == m.n; }
  // A pole's equation is (4 + c) u - 4 u' = f. Times a quarter of the halfway weight, its coupling
  // equals the neighbour's: for 0.2 the factor is 0.05, and 4 * 0.05 = 0.2.
  double share(int64_t k) const {
    return at_pole(k) ? 0.25 * m.halfway(k == 0 ? 0 : m.n - 1) : 1;
  }  // makes it symmetric
  double coupling(int64_t k) const { return k < 0 || k == m.n ? 0 : m.halfway(k); }
  V own(int64_t k) const { return V{m.scale * (at_pole(k) ? share(k) : m.weights[k])}; }
  V right(int64_t k) const { return V{share(k) * m.f[column + k * m.stride]}; }
  void set(int64_t k, V u) const { m.f[column + k * m.stride] = static_cast<T>(u[0]); }
};

template <class T>
int64_t solve_through_poles(const Meridians<T>& m, int64_t column, bool any_solution) {
  if (m.scale < 0) {
    using Chain = OscillatingThroughPoles<T>;
    return solve_indefinite<typename Chain::V>(Chain{m, column}, 0, m.n, m.work) ? 0 : -1;
  }
  const auto f = [&](int64_t k) -> T& { return m.f[column + k * m.stride]; };
  struct Point {
    double a, s;
  };
  auto* const points = reinterpret_cast<Point*>(m.work);
  // From the pole's equation a is 4 / pole, and rest, again 1 - a, is scale / pole: for scale 4
  // both are 0.5.
  const double scale = m.scale, pole = 4 + scale;
  Point p{4 / pole, f(0) / pole};
  double rest = scale / pole;
  points[0] = p;
  for (int64_t k = 1; k < m.n; ++k) {
    const double before = m.halfway(k - 1), after = m.halfway(k);
    const double own = scale * m.weights[k] + rest * before, pivot = own + after;
    rest = own / pivot;
    p = {after / pivot, (before * p.s + f(k)) / pivot};
    points[k] = p;
  }
  // A quarter of the last pole's equation, with u[n-1] replaced by a u[n] + s. For scale 0 every
  // rest is exactly 0, so comparing with zero is reliable.
  const double pivot = 0.25 * scale + rest;
  // The column is still unwritten at this return. With any_solution, u[n] = 0 is chosen without
  // testing whether the right side fits.
  if (pivot == 0 && !any_solution) return -1;
  double u = pivot == 0 ? 0 : (0.25 * f(m.n) + p.s) / pivot;
  f(m.n) = static_cast<T>(u);
  for (int64_t k = m.n - 1; k >= 0; --k) f(k) = static_cast<T>(u = points[k].a * u + points[k].s);
  return 0;
}

template <class T>
int64_t solve_modes(const pdepl_params* b, int64_t first, int64_t last, Pair pair) {
  const Meridians<T> meridians(*b);
  int64_t result = 0;
  if (pair == Pair::pp && first == 0 && last >= 0) {
    // pp loops over nx modes, so column nx belongs to no iteration; the chunk that starts at 0
    // solves it too.
    for (const int64_t column : {int64_t{0}, b->nx})
      result |= solve_through_poles(meridians, column, b->zero_mode_flag == 1);
  }
  in_groups_of_chunk<T>(first, last, pair == Pair::pp, b->loop_count, [&]<int G>(int64_t i) {
    result |= with_lanes<T, G>([&] { return solve_between<T, G>(meridians, i); });
  });
  return result;
}

template <class T, Pair pair>
void step(pdepl_params* b) {
  const int64_t modes = pair == Pair::pp ? b->nx : b->nx + 1;
  const auto body = [](const pdepl_params* part, int64_t first, int64_t last) {
    return solve_modes<T>(part, first, last, pair);
  };
  // Two doubles a point take the room of four floats, so single precision needs at least two lanes
  // even where the groups are narrower.
  constexpr int lanes_of_double = sizeof(double) / sizeof(T);  // for solve_through_poles
  const int lanes = std::max(lanes_of_double, widest_group<T>(modes - (pair == Pair::pp)));
  run_step<T>(b, body, modes, {{1, 2 * lanes * (b->ny + 1)}});
}

}  // namespace

extern "C" void ozr_pdepl_d_lu_sph_2d_dd(pdepl_params* block) { step<double, Pair::dd>(block); }
extern "C" void ozr_pdepl_d_lu_sph_2d_pp(pdepl_params* block) { step<double, Pair::pp>(block); }
extern "C" void ozr_pdepl_s_lu_sph_2d_dd(pdepl_params* block) { step<float, Pair::dd>(block); }
extern "C" void ozr_pdepl_s_lu_sph_2d_pp(pdepl_params* block) { step<float, Pair::pp>(block); }

}  // namespace ozr::pde
