// Tridiagonal systems along x, whose steps vary, for each mode of y and z. Data are single precision, lines are worked
// through in double. With H the reciprocals of the steps left and right of a point:
//   -e u[x-1] + (e + g + q + lambda) u[x] - g u[x+1] = f[x],  e = H- t, g = H+ t, t = 2 H- H+ / (H- + H+)
#include <algorithm>
#include <cmath>
#include <limits>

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
  double sum() const { return before + after; }
};

struct System {
  float* f;
  const float* steps;  // reciprocals
  double diagonal;     // q + lambda
  float sign;          // of the stored solution
  int64_t n, shift;
  bool zero_mode;  // no unique solution, and any will do
  const pdepl_params& block;

  // Rounding leaves a little of the zero that a singular system ends with.
  bool is_zero(double pivot, double size) const {
    return pivot == 0 || (zero_mode && std::abs(pivot) <= 4 * n * std::numeric_limits<float>::epsilon() * size);
  }
};

// The equations over t, or over the step at an end with a derivative, are symmetric.
struct OscillatingLine {
  using V = Lanes<double, 1>;
  const System& line;
  const float* steps;  // the one after point k is steps[k + 1]
  bool start, end;

  bool at_end(int64_t k) const { return (start && k == 0) || (end && k == line.n); }
  double scale(int64_t k) const {
    if (at_end(k)) return k == 0 ? steps[1] : steps[k];
    return 2.0 * steps[k] * steps[k + 1] / (steps[k] + steps[k + 1]);
  }
  double coupling(int64_t k) const { return (start && k < 0) || (end && k == line.n) ? 0 : steps[k + 1]; }
  V own(int64_t k) const { return V{line.diagonal / (at_end(k) ? 2 : 1) / scale(k)}; }
  V right(int64_t k) const { return V{line.f[k] / scale(k)}; }
  void set(int64_t k, V u) const { line.f[k] = static_cast<float>(u[0]); }
};

template <Pair pair>
int64_t solve_line(const System& line) {
  struct Point {
    float a, s;
  };
  auto* const points = work_array<Point>(line.block, 1);
  const int64_t n = line.n, shift = pair == Pair::nn ? 0 : line.shift;
  int64_t result = 0;
  const auto neumann = [&](float h) { return static_cast<double>(h * h); };

  double a = 0, s = 0;
  const int64_t first = neumann_start(pair) ? 1 : 1 - shift, last = neumann_end(pair) ? n - 1 : n - 1 + shift;
  if (line.diagonal < 0) {
    constexpr bool start = neumann_start(pair), end = neumann_end(pair);
    const OscillatingLine chain{line, line.steps - first, start, end};
    const int64_t from = start ? 0 : first, to = end ? n : last;
    const bool solved = solve_indefinite<OscillatingLine::V>(chain, from, to, points);
    for (int64_t x = from; x <= to; ++x) line.f[x] *= line.sign;
    return solved ? 0 : -1;
  }
  if (neumann_start(pair)) {
    const double coupling = neumann(line.steps[0]), pivot = coupling + line.diagonal / 2;
    if (pivot == 0) a = s = 1, result = -1;
    else a = coupling / pivot, s = line.f[0] / pivot;
    points[0] = {static_cast<float>(a), static_cast<float>(s)};
  }
  for (int64_t x = first; x <= last; ++x) {
    const Coupling c(line.steps[x - first], line.steps[x - first + 1]);
    const double pivot = c.sum() + line.diagonal - c.before * a;
    if (pivot == 0) a = s = 1, result = -1;
    else a = c.after / pivot, s = (s * c.before + line.f[x]) / pivot;
    points[x] = {static_cast<float>(a), static_cast<float>(s)};
  }

  double u = 0;
  if (neumann_end(pair)) {
    const double coupling = neumann(line.steps[n - 1 + shift]), right = coupling * s + line.f[n];
    const double pivot = coupling + line.diagonal / 2 - coupling * a;
    if (!line.is_zero(pivot, coupling)) u = right / pivot;
    else if (right != 0 && !line.zero_mode) result = -1;
    line.f[n] = static_cast<float>(line.sign * u);
  }
  for (int64_t x = last; x >= (neumann_start(pair) ? 0 : first); --x) {
    u = points[x].a * u + points[x].s;
    line.f[x] = static_cast<float>(line.sign * u);
  }
  return result;
}

// With q < 0 pivots are sought. Taken from both ends in turn, the unknowns of a cycle have neighbours at most two
// places away.
int64_t solve_oscillating_cycle(const System& line, int64_t count) {
  const int64_t width = 2, ld = 3 * width + 1, one = 1;
  double *const band = work_array<double>(line.block, 1), *const right = band + ld * count;
  int64_t* const pivots = reinterpret_cast<int64_t*>(right + count);
  const auto place = [&](int64_t r) { return 2 * r < count ? 2 * r : 2 * (count - 1 - r) + 1; };

  std::fill_n(band, ld * count, 0.0);
  for (int64_t r = 0; r < count; ++r) {
    const int64_t before = (r + count - 1) % count, row = place(r);
    const Coupling c(line.steps[before], line.steps[r]);
    const auto add = [&](int64_t unknown, double factor) {
      const int64_t column = place(unknown);
      band[2 * width + row - column + ld * column] += factor / c.sum();
    };
    add(before, -c.before);
    add(r, c.sum() + line.diagonal);
    add((r + 1) % count, -c.after);
    right[row] = line.f[r] / c.sum();
  }
  int64_t info = 0;
  kernel::gbtf2(&count, &count, &width, &width, band, &ld, pivots, &info);
  if (info != 0) return -1;
  kernel::gbtrs("N", &count, &width, &width, &one, band, &ld, pivots, right, &count, &info);
  for (int64_t r = 0; r < count; ++r) line.f[r] = static_cast<float>(line.sign * right[place(r)]);
  if (line.shift == 0) line.f[line.n] = line.f[0];
  return 0;
}

// A cycle as a chain and a correction of rank one, which couples its ends.
int64_t solve_cycle(const System& line) {
  struct Point {
    double a, s, c;
  };
  auto* const points = work_array<Point>(line.block, 1);
  const int64_t count = line.n + line.shift;
  if (count < 2) return -1;
  if (line.diagonal < 0) return solve_oscillating_cycle(line, count);
  int64_t result = 0;

  const Coupling ends(line.steps[count - 1], line.steps[0]);
  const double diagonal_0 = ends.sum() + line.diagonal;
  if (diagonal_0 == 0) return -1;
  Point p{-ends.after / (2 * diagonal_0), line.f[0] / (2 * diagonal_0), -0.5};
  points[0] = p;
  const double ratio = ends.before / diagonal_0;
  for (int64_t r = 1; r < count; ++r) {
    const bool last = r == count - 1;
    const Coupling c(line.steps[r - 1], line.steps[r]);
    const double pivot = c.sum() + line.diagonal + (last ? c.after * ratio : 0) + c.before * p.a;
    if (pivot == 0) p = {1, 1, 1}, result = -1;
    else p = {-c.after / pivot, (p.s * c.before + line.f[r]) / pivot, (p.c * c.before - (last ? c.after : 0)) / pivot};
    points[r] = p;
  }
  for (int64_t r = count - 2; r >= 0; --r) {
    points[r].s -= points[r].a * points[r + 1].s;
    points[r].c -= points[r].a * points[r + 1].c;
  }

  const Point &start = points[0], &end = points[count - 1];
  const double divisor = ratio * end.c + start.c + 1;
  double factor = 0;
  if (!line.is_zero(divisor, 1)) factor = (start.s + ratio * end.s) / divisor;
  else if (!line.zero_mode) result = -1;
  for (int64_t r = 0; r < count; ++r) line.f[r] = static_cast<float>(line.sign * (points[r].s - factor * points[r].c));
  if (line.shift == 0) line.f[line.n] = line.f[0];
  return result;
}

template <Pair pair>
int64_t solve_lines(const pdepl_params* b, int64_t first, int64_t last) {
  const float* const reals = b->real_params.s;
  int64_t result = 0;
  for (int64_t k = first; k <= last; ++k)
    for (int64_t j = 0; j <= b->ny; ++j) {
      const float lambda = b->eig2.s[j] + b->eig1.s[k];
      const System line{b->f.s + (b->nx + 1) * (j + (b->ny + 1) * k),
                        reals + b->int_params[int_param_mesh],
                        static_cast<double>(reals[real_param_coefficient]) + lambda,
                        b->int_params[int_param_sign] != 0 ? -1.0f : 1.0f,
                        b->nx,
                        b->shift,
                        b->zero_mode_flag == 1 && j == 0 && k == 0,
                        *b};
      result |= pair == Pair::pp ? solve_cycle(line) : solve_line<pair>(line);
    }
  return result;
}

template <Pair pair>
void step(pdepl_params* b) {
  constexpr int64_t doubles_a_point = pair == Pair::pp ? 9 : 3;
  run_step<float>(b, solve_lines<pair>, b->nz + 1, {{1, 2 * doubles_a_point * (b->nx + 2)}});
}

}  // namespace

#define EXPORT(p, name, pair) \
  extern "C" void ozr_pdepl_s_lu_nonuniform_3d_##pair(pdepl_params* block) { step<Pair::pair>(block); }
OZR_PDE_PAIRS(EXPORT, s, nonuniform_3d)

}  // namespace ozr::pde
