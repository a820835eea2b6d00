// Transforms of all grid lines along one direction. A line is gathered into a work array in the order that its
// boundary conditions ask for, transformed there and scattered back.
#include "common/builds.h"
#include "core/pde/trig.h"
#include "pde/step.h"

namespace ozr::pde {
namespace {

// Transforms grid lines in place, forward or inverse. Each exported function fixes axis, ends and
// direction as template arguments of step, which sizes the work arrays and runs transform_lines
// over chunks of rows or planes. Lines turns the axis into strides, a plan handle and parameter
// positions. transform_lines then picks the route: transform_line for lines with two ends,
// transform_periodic for cycles split into two halves, or transform_periods for cycles that the
// plan takes whole, straight from the grid and without work arrays.
enum class Axis { plane_x, x, y, z };
struct Way {
  Axis axis;
  Pair pair;
  bool inverse;
};

template <class T>
struct Line {
  T* at;
  int64_t stride, n;  // points 0 .. n
  T& operator()(int64_t i) const { return at[i * stride]; }
};

// All lines of one step: `inner` of them for each iteration of the loop.
template <class T>
struct Lines {
  Line<T> first;
  int64_t outer_distance, inner_distance, inner;
  void* const* handle;
  Instances instances{};

  Lines(const pdepl_params& b, Axis axis) {
    const int64_t row = b.nx + 1, plane = row * (b.ny + 1);
    T* const f = b.f.get<T>();
    // plane_x and z iterate over rows, x and y over planes; step must count its iterations to
    // match. With nx = 4 and ny = 2, row is 5 and plane 15: along z, line i of iteration j starts
    // at 5 j + i and advances by 15.
    switch (axis) {
      case Axis::plane_x: *this = {{f, 1, b.nx}, row, 0, 1, &b.handle_2d, instances_x}; break;
      case Axis::x: *this = {{f, 1, b.nx}, plane, row, b.ny + 1, &b.handle_3d_1, instances_x}; break;
      case Axis::y: *this = {{f, row, b.ny}, plane, 1, b.nx + 1, &b.handle_3d_2, instances_y}; break;
      case Axis::z: *this = {{f, plane, b.nz}, row, 1, b.nx + 1, &b.handle_3d_1, instances_z}; break;
    }
  }

 private:
  Lines(Line<T> line, int64_t outer, int64_t distance, int64_t count, void* const* h, Instances i)
      : first(line), outer_distance(outer), inner_distance(distance), inner(count), handle(h), instances(i) {}
};

template <class T>
int64_t transform(T* line, const pdepl_params& b, const Lines<T>& lines, Instance instance, bool inverse) {
  // instance.integers is a position in int_params, but instance.reals is the place of an entry
  // there which in turn gives a position in real_params, counted from 1.
  const int64_t* const integers = b.int_params + instance.integers;
  const T* const reals = b.real_params.get<T>() + b.int_params[instance.reals] - 1;
  int64_t status = 0;
  if constexpr (std::is_same_v<T, double>)
    (inverse ? ozr_pdett_d_backward_trig_transform : ozr_pdett_d_forward_trig_transform)(line, lines.handle, integers,
                                                                                         reals, &status);
  else
    (inverse ? ozr_pdett_s_backward_trig_transform : ozr_pdett_s_forward_trig_transform)(line, lines.handle, integers,
                                                                                         reals, &status);
  return status;
}

// Single precision in space may count Dirichlet ends among the unknowns.
template <class T>
constexpr bool has_shift(Axis axis) {
  return std::is_same_v<T, float> && axis != Axis::plane_x;
}

// Coefficients lie from point 0 upwards, whichever end the transform starts from.
template <class T>
int64_t transform_line(Line<T> f, const pdepl_params& b, const Lines<T>& lines, const Way& way) {
  const auto [axis, pair, inverse] = way;
  T* const w = work_array<T>(b, 1);
  const int64_t shift = has_shift<T>(axis) ? b.shift : 0;
  // Points first .. last of the line go to w[first + offset] and on.
  const int64_t first = pair == Pair::dd ? 1 - shift : 0, offset = pair == Pair::dd ? shift : 0;
  // A held end is left out unless shift counts it in. For dd and n = 8, points 1 .. 7 go to w[1 ..
  // 7]; with shift 1, points 0 .. 8 go to w[1 .. 9].
  const int64_t last = pair == Pair::nn ? f.n : f.n - 1 + shift;
  const bool reversed = pair == Pair::dn;  // the transform starts from the Neumann end

  // A dn line is turned round on the side of the grid values only: forward reads f(n - i), inverse
  // writes it, and the coefficients stay in order.
  for (int64_t i = first; i <= last; ++i) w[i + offset] = f(reversed && !inverse ? f.n - i : i);
  // At a Neumann end the right side belongs to half an equation, as in tridiagonal.cpp, and
  // doubling makes it whole. For dn, w[0] is point n. The inverse yields solution values, which
  // need no such factor.
  if (!inverse && pair != Pair::dd) w[0] *= 2;
  if (!inverse && pair == Pair::nn) w[f.n] *= 2;
  const int64_t status = transform(w, b, lines, lines.instances.first, inverse);
  for (int64_t i = first; i <= last; ++i) f(reversed && inverse ? f.n - i : i) = w[i + offset];
  // The loop wrote points n .. 1, so point 0 would otherwise keep a coefficient.
  if (reversed && inverse && !has_shift<T>(axis)) f(0) = 0;
  return status;
}

// The symmetric half of the line goes to points 0 .. period/2, the antisymmetric one follows in reverse order.
template <class T>
int64_t transform_periodic(Line<T> f, const pdepl_params& b, const Lines<T>& lines, const Way& way) {
  const auto [axis, pair, inverse] = way;
  T *const even = work_array<T>(b, 1), *const odd = work_array<T>(b, 2);
  // With shift 1 all n + 1 points are distinct; without it point n repeats point 0. The split
  // needs an even period: for 8, the even half takes points 0 .. 4 and the odd one, t = 1 .. 3,
  // points 7, 6 and 5.
  const int64_t shift = has_shift<T>(axis) ? b.shift : 0, period = f.n + shift, half = period / 2;
  odd[0] = odd[half] = 0;
  if (inverse) {
    for (int64_t t = 0; t <= half; ++t) even[t] = f(t);
    for (int64_t t = 1; t < half; ++t) odd[t] = f(period - t);
  } else {
    // Point 0 is added to its repetition at n, or to itself where all points count as distinct.
    // The factor 0.5 after the transform undoes this doubling.
    even[0] = has_shift<T>(axis) ? 2 * f(0) : f(0) + f(f.n);
    for (int64_t t = 1; t <= half; ++t) even[t] = f(t) + f(period - t);
    for (int64_t t = 1; t < half; ++t) odd[t] = f(t) - f(period - t);
  }
  int64_t status = transform(even, b, lines, lines.instances.second, inverse);
  status |= transform(odd, b, lines, lines.instances.first, inverse);
  if (inverse) {
    // With shift 1, t = 0 would write f(n + 1), past the line, so point 0 is set separately.
    // Without shift, t = 0 also fills point n.
    for (int64_t t = shift; t <= half; ++t) f(t) = even[t] + odd[t], f(period - t) = even[t] - odd[t];
    if (shift) f(0) = even[0];
  } else {
    for (int64_t t = 0; t <= half; ++t) f(t) = T(0.5) * even[t];
    for (int64_t t = 1; t < half; ++t) f(period - t) = T(0.5) * odd[t];
    if (!has_shift<T>(axis)) f(f.n) = f(0);
  }
  return status;
}

// Whole periods. Wherever chunks meet, the lines of a group stay together, so that each keeps its company, and its
// bits, on any number of threads.
template <class T>
void transform_periods(const pdepl_params& b, const Lines<T>& lines, int64_t first, int64_t last, bool inverse) {
  const auto& plan = *static_cast<const TrigPlan<T>*>(*lines.handle);
  const T factor = b.real_params.get<T>()[b.int_params[lines.instances.second.reals] - 1];
  const bool alone = lines.inner == 1;
  const int64_t group = alone ? 64 / sizeof(T) : 1;
  const auto cut = [&](int64_t i) { return i >= b.loop_count ? b.loop_count : i / group * group; };
  for (int64_t o = cut(first), end = cut(last + 1); o < end; o += group) {
    T* const at = lines.first.at + o * lines.outer_distance;
    const int64_t stride = lines.first.stride, count = alone ? std::min(group, end - o) : lines.inner;
    const int64_t distance = alone ? lines.outer_distance : lines.inner_distance;
    if (inverse) plan.backward_periods(at, stride, distance, count);
    else plan.forward_periods(at, stride, distance, count, factor);
  }
}

template <class T>
int64_t transform_lines(const pdepl_params* block, int64_t first, int64_t last, Way way) {
  const Lines<T> lines(*block, way.axis);
  const bool periodic = way.pair == Pair::pp;
  if (periodic && block->int_params[lines.instances.second.integers] == static_cast<int64_t>(Trig::period)) {
    transform_periods<T>(*block, lines, first, last, way.inverse);
    return 0;
  }
  int64_t result = 0;
  for (int64_t o = first; o <= last; ++o)
    for (int64_t i = 0; i < lines.inner; ++i) {
      Line<T> line = lines.first;
      line.at += o * lines.outer_distance + i * lines.inner_distance;
      const int64_t status =
          periodic ? transform_periodic(line, *block, lines, way) : transform_line(line, *block, lines, way);
      // A failed line does not stop the others; any nonzero status is reported as -1.
      if (status != 0) result = -1;
    }
  return result;
}

template <class T, Axis axis, Pair pair, bool inverse>
void step(pdepl_params* block) {
  const int64_t iterations = (axis == Axis::x || axis == Axis::y ? block->nz : block->ny) + 1;
  const int64_t n = axis == Axis::y ? block->ny : axis == Axis::z ? block->nz : block->nx;
  const StepBody body = [](const pdepl_params* part, int64_t first, int64_t last) {
    return transform_lines<T>(part, first, last, {axis, pair, inverse});
  };
  // With shift 1 a dd line reaches w[n + 1], and half a cycle reaches index (n + 1) / 2; both fit.
  if (pair == Pair::pp) run_step<T>(block, body, iterations, {{1, n / 2 + 4}, {2, n / 2 + 4}});
  else run_step<T>(block, body, iterations, {{1, n + 3}});
}

template <char>
struct ElementOf {
  using type = double;
};
template <>
struct ElementOf<'s'> {
  using type = float;
};
// EXPORT pastes axis_ before its name argument, so these constants must match the names listed in
// OZR_PDE_TRANSFORMS.
constexpr Axis axis_2d = Axis::plane_x, axis_3d_x = Axis::x, axis_3d_y = Axis::y, axis_3d_z = Axis::z;

}  // namespace

#define EXPORT(p, name, pair)                                                   \
  extern "C" void ozr_pdepl_##p##_ft_##name##_##pair(pdepl_params* block) {     \
    step<ElementOf<#p[0]>::type, axis_##name, Pair::pair, false>(block);        \
  }                                                                             \
  extern "C" void ozr_pdepl_##p##_inv_ft_##name##_##pair(pdepl_params* block) { \
    step<ElementOf<#p[0]>::type, axis_##name, Pair::pair, true>(block);         \
  }
OZR_PDE_TRANSFORMS(EXPORT)

}  // namespace ozr::pde
