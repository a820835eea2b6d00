// Tridiagonal systems along x, whose steps vary, for each mode of y and z. Data are single precision, lines are worked
// through in double. With H the reciprocals of the steps left and right of a point:
//   -e u[x-1] + (e + g + q + lambda) u[x] - g u[x+1] = f[x],  e = H- t, g = H+ t, t = 2 H- H+ / (H- + H+)
#include <algorithm>

#include "core/lapack/kernels.h"
#include "pde/indefinite.h"

namespace ozr::pde {
namespace {

struct Coupling {
  double before, after;
  Coupling(float left, float right) {
    const float t = 2 * left * right / (left + right);
    before = left * static_cast<double>(t);
    after = right * static_cast<double>(t);
  }
};

// What the lines of a block have in common.
struct Mesh {
  Pair pair;
  const float* steps;   // reciprocals
  Coupling* couplings;  // of the points first .. last, which have two neighbours
  int64_t n, shift, first, last;
  float sign;  // of the stored solution
  double* work;

  Mesh(const pdepl_params& b, Pair ends)
      : pair(ends),
        steps(b.real_params.s + b.int_params[int_param_mesh]),
        couplings(work_array<Coupling>(b, 2)),
        n(b.nx),
        shift(pair == Pair::nn ? 0 : b.shift),
        first(neumann_start(pair) ? 1
              : pair == Pair::pp  ? 0
                                  : 1 - shift),
        last(neumann_end(pair) ? n - 1 : n - 1 + shift),
        sign(b.int_params[int_param_sign] != 0 ? -1 : 1),
        work(work_array<double>(b, 1)) {
    for (int64_t x = first; x <= last; ++x) {
      if (pair != Pair::pp) couplings[x - first] = {steps[x - first], steps[x - first + 1]};
      else couplings[x] = {steps[x == 0 ? last : x - 1], steps[x]};
    }
  }
};

// Neighbouring lines, one a vector lane.
template <int G>
struct Group {
  using V = Lanes<double, G>;
  const Mesh& mesh;
  float* f;
  V diagonal;      // q + lambda
  int zero_modes;  // 1: the first line has no unique solution, and any will do

  V right(int64_t x) const {
    V v;
    for (int l = 0; l < G; ++l) v[l] = f[x + l * (mesh.n + 1)];
    return v;
  }
  void set(int64_t x, V u) const {
    for (int l = 0; l < G; ++l) f[x + l * (mesh.n + 1)] = static_cast<float>(mesh.sign * u[l]);
  }
};

// The equations over t, or over the step at an end with a derivative, are symmetric.
template <int G>
struct OscillatingGroup {
  using V = Lanes<double, G>;
  const Group<G>& lines;
  const float* steps;  // the one after point k is steps[k + 1]
  bool start, end;

  bool at_end(int64_t k) const { return (start && k == 0) || (end && k == lines.mesh.n); }
  double scale(int64_t k) const {
    if (at_end(k)) return k == 0 ? steps[1] : steps[k];
    return 2.0 * steps[k] * steps[k + 1] / (steps[k] + steps[k + 1]);
  }
  double coupling(int64_t k) const { return (start && k < 0) || (end && k == lines.mesh.n) ? 0 : steps[k + 1]; }
  V own(int64_t k) const { return lines.diagonal / ((at_end(k) ? 2 : 1) * scale(k)); }
  V right(int64_t k) const { return lines.right(k) / scale(k); }
  void set(int64_t k, V u) const { lines.set(k, u); }
};

// Of the elimination u[x] = a u[x+1] + s: `rest` is 1 - a, never had by subtraction (see Pivot in tridiagonal.cpp).
template <int G>
struct Pivot {
  using V = Lanes<double, G>;
  V a{}, rest = V{} + 1;
  Failed<double, G> failed{};
  // Gives 1 / pivot of an equation that keeps `own` for itself and `after` for the next point.
  [[gnu::always_inline]] V next(V own, double after) {
    const V inverse = guarded_quotient(V{} + 1, own + after, failed);
    a = after * inverse, rest = own * inverse;
    return inverse;
  }
};

// right / pivot in each lane. A zero mode takes any value, and so does a chain whose right side is zero too.
template <int G>
Lanes<double, G> last_unknown(Lanes<double, G> right, Lanes<double, G> pivot, int zero_modes, bool chain,
                              bool& failed) {
  Lanes<double, G> u{};
  for (int l = 0; l < G; ++l)
    if (pivot[l] != 0) u[l] = right[l] / pivot[l];
    else if (l >= zero_modes && !(chain && right[l] == 0)) failed = true;
  return u;
}

template <int G>
int64_t solve_chains(const Group<G>& lines, bool oscillates) {
  using V = Lanes<double, G>;
  struct Point {
    V a, s;
  };
  const Mesh& mesh = lines.mesh;
  const bool start = neumann_start(mesh.pair), end = neumann_end(mesh.pair);
  auto* const points = reinterpret_cast<Point*>(mesh.work);
  const int64_t n = mesh.n, first = mesh.first, last = mesh.last;
  if (oscillates) {
    const OscillatingGroup<G> chain{lines, mesh.steps - first, start, end};
    return solve_indefinite<V>(chain, start ? 0 : first, end ? n : last, points) ? 0 : -1;
  }
  const auto neumann = [&](float h) { return static_cast<double>(h * h); };
  Pivot<G> p;
  V s{};
  if (start) {
    s = lines.right(0) * p.next(lines.diagonal / 2, neumann(mesh.steps[0]));
    points[0] = {p.a, s};
  }
  for (int64_t x = first; x <= last; ++x) {
    const Coupling c = mesh.couplings[x - first];
    const V right = s * c.before + lines.right(x);
    s = right * p.next(c.before * p.rest + lines.diagonal, c.after);
    points[x] = {p.a, s};
  }

  V u{};
  bool failed = any(p.failed);
  if (end) {
    const double coupling = neumann(mesh.steps[n - 1 + mesh.shift]);
    u = last_unknown<G>(coupling * s + lines.right(n), coupling * p.rest + lines.diagonal / 2, lines.zero_modes, true,
                        failed);
    lines.set(n, u);
  }
  for (int64_t x = last; x >= (start ? 0 : first); --x) lines.set(x, u = points[x].a * u + points[x].s);
  return failed ? -1 : 0;
}

constexpr int64_t doubles_of_cycle = 9;  // a point; of the line that solve_oscillating_cycle works on

// With q < 0 pivots are sought. Taken from both ends in turn, the unknowns of a cycle have neighbours at most two
// places away.
int64_t solve_oscillating_cycle(const Mesh& mesh, float* f, double diagonal) {
  const int64_t count = mesh.last + 1, width = 2, ld = 3 * width + 1, one = 1;
  double *const band = mesh.work, *const right = band + ld * count;
  int64_t* const pivots = reinterpret_cast<int64_t*>(right + count);
  const auto place = [&](int64_t r) { return 2 * r < count ? 2 * r : 2 * (count - 1 - r) + 1; };

  std::fill_n(band, ld * count, 0.0);
  for (int64_t r = 0; r < count; ++r) {
    const int64_t row = place(r);
    const Coupling c = mesh.couplings[r];
    const double sum = c.before + c.after;
    const auto add = [&](int64_t unknown, double factor) {
      const int64_t column = place(unknown);
      band[2 * width + row - column + ld * column] += factor / sum;
    };
    add((r + count - 1) % count, -c.before);
    add(r, sum + diagonal);
    add((r + 1) % count, -c.after);
    right[row] = f[r] / sum;
  }
  int64_t info = 0;
  kernel::gbtf2(&count, &count, &width, &width, band, &ld, pivots, &info);
  if (info != 0) return -1;
  kernel::gbtrs("N", &count, &width, &width, &one, band, &ld, pivots, right, &count, &info);
  for (int64_t r = 0; r < count; ++r) f[r] = static_cast<float>(mesh.sign * right[place(r)]);
  return 0;
}

// Each unknown is expressed by its right neighbour first, and then by the last unknown.
template <int G>
int64_t solve_cycles(const Group<G>& lines) {
  using V = Lanes<double, G>;
  struct Point {
    V a, s, gap;
  };  // u[r] = a u[r+1] + s + (1 - a - gap) u[last], later u[r] = s + (1 - gap) u[last]
  auto* const points = reinterpret_cast<Point*>(lines.mesh.work);
  const int64_t last = lines.mesh.last;
  Pivot<G> p;
  V s{}, gap{};
  for (int64_t r = 0; r <= last; ++r) {
    const Coupling c = lines.mesh.couplings[r];
    const V inverse = p.next(c.before * p.rest + lines.diagonal, c.after);
    s = (s * c.before + lines.right(r)) * inverse;
    gap = (gap * c.before + lines.diagonal) * inverse;
    points[r] = {p.a, s, gap};
  }
  for (int64_t r = last - 2; r >= 0; --r) {
    points[r].s += points[r].a * points[r + 1].s;
    points[r].gap += points[r].a * points[r + 1].gap;
  }

  bool failed = any(p.failed);
  const V u = last_unknown<G>(s + p.a * points[0].s, gap + p.a * points[0].gap, lines.zero_modes, false, failed);
  for (int64_t r = 0; r < last; ++r) lines.set(r, u - points[r].gap * u + points[r].s);
  lines.set(last, u);
  return failed ? -1 : 0;
}

template <int G>
int64_t solve(const Group<G>& lines) {
  bool oscillates = false;
  for (int l = 0; l < G; ++l) oscillates |= lines.diagonal[l] < 0;
  const Mesh& mesh = lines.mesh;
  if (mesh.pair != Pair::pp) return with_lanes<double, G>([&] { return solve_chains<G>(lines, oscillates); });
  const int64_t row = mesh.n + 1;
  if (mesh.last < 1) return -1;
  int64_t result = 0;
  if (!oscillates) result = with_lanes<double, G>([&] { return solve_cycles<G>(lines); });
  else
    for (int l = 0; l < G; ++l) result |= solve_oscillating_cycle(mesh, lines.f + l * row, lines.diagonal[l]);
  for (int l = 0; l < G && mesh.shift == 0; ++l) lines.f[mesh.n + l * row] = lines.f[l * row];
  return result;
}

int64_t solve_lines(const pdepl_params* b, int64_t first, int64_t last, Pair pair) {
  const Mesh mesh(*b, pair);
  const int64_t row = mesh.n + 1;
  int64_t result = 0;
  for (int64_t k = first; k <= last; ++k)
    in_groups<double>(0, b->ny + 1, [&]<int G>(int64_t j) {
      Group<G> lines{mesh, b->f.s + row * (j + (b->ny + 1) * k), {}, b->zero_mode_flag == 1 && j == 0 && k == 0};
      for (int l = 0; l < G; ++l) {
        const float lambda = b->eig2.s[j + l] + b->eig1.s[k];
        lines.diagonal[l] = static_cast<double>(b->real_params.s[real_param_coefficient]) + lambda;
      }
      result |= solve<G>(lines);
    });
  return result;
}

template <Pair pair>
void step(pdepl_params* b) {
  constexpr int64_t floats_a_double = 2;
  const int64_t lanes = widest_group<double>(b->ny + 1);
  const int64_t doubles_a_point = pair == Pair::pp ? std::max(3 * lanes, doubles_of_cycle) : 2 * lanes;
  const auto body = [](const pdepl_params* part, int64_t first, int64_t last) {
    return solve_lines(part, first, last, pair);
  };
  run_step<float>(b, body, b->nz + 1,
                  {{1, floats_a_double * doubles_a_point * (b->nx + 2)}, {2, floats_a_double * 2 * (b->nx + 2)}});
}

}  // namespace

#define EXPORT(p, name, pair) \
  extern "C" void ozr_pdepl_s_lu_nonuniform_3d_##pair(pdepl_params* block) { step<Pair::pair>(block); }
OZR_PDE_PAIRS(EXPORT, s, nonuniform_3d)

}  // namespace ozr::pde
