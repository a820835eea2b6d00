// The way of a solution: given values move to the right side, threaded steps transform, solve and transform back.
#include "core/pde/solver.h"

#include <algorithm>
#include <cmath>

#include "common/splits.h"
#include "common/team.h"
#include "core/service/regions.h"
#include "ozr/pde.h"
#include "ozr/serv.h"

namespace ozr::pde {

// The ends of a whole sphere are marked Dirichlet but are poles, so they do not count as given
// values.
bool Problem::given_nowhere() const {
  for (int d = 0; d < rank; ++d)
    for (const End end : ends[d])
      if (end == End::dirichlet && !whole_sphere()) return false;
  return true;
}

double Problem::circle(int64_t k) const { return std::sin(lower[1] + static_cast<double>(k) * step(1, 0)); }

namespace {

using Step = void (*)(pdepl_params*);
using ByPair = Step[5];  // dd, dn, nd, nn, pp

// The order of the five entries is the numbering of pair_number; both must change together.
#define PAIRS(p, step)                                                                     \
  {                                                                                        \
    ozr_pdepl_##p##_##step##_dd, ozr_pdepl_##p##_##step##_dn, ozr_pdepl_##p##_##step##_nd, \
        ozr_pdepl_##p##_##step##_nn, ozr_pdepl_##p##_##step##_pp                           \
  }
// Entry 0 is the forward transform and entry 1 the inverse, because transform() uses its bool as
// the index.
#define BOTH_WAYS(p, axis) \
  { PAIRS(p, ft_##axis), PAIRS(p, inv_ft_##axis) }

template <class R>
struct Steps;
template <>
struct Steps<double> {
  // There is no z transform and no mesh solve in double: direction 2 is transformed only if the
  // problem has a mesh, and ozr_pde_set_mesh takes single precision alone.
  static constexpr ByPair plane_x[2] = BOTH_WAYS(d, 2d), space[2][2] = {BOTH_WAYS(d, 3d_x), BOTH_WAYS(d, 3d_y)};
  static constexpr ByPair solve_plane = PAIRS(d, lu_2d), solve_space = PAIRS(d, lu_3d);
  static constexpr Step solve_sphere = ozr_pdepl_d_lu_sph_2d_dd, solve_whole_sphere = ozr_pdepl_d_lu_sph_2d_pp;
};
template <>
struct Steps<float> {
  static constexpr ByPair plane_x[2] = BOTH_WAYS(s, 2d);
  static constexpr ByPair space[3][2] = {BOTH_WAYS(s, 3d_x), BOTH_WAYS(s, 3d_y), BOTH_WAYS(s, 3d_z)};
  static constexpr ByPair solve_plane = PAIRS(s, lu_2d), solve_space = PAIRS(s, lu_3d);
  static constexpr ByPair solve_mesh = PAIRS(s, lu_nonuniform_3d);
  static constexpr Step solve_sphere = ozr_pdepl_s_lu_sph_2d_dd, solve_whole_sphere = ozr_pdepl_s_lu_sph_2d_pp;
};

int pair_number(const End (&ends)[2]) {
  // Gives dd 0, dn 1, nd 2, nn 3 and pp 4. Looking at one end is enough for a period, since
  // valid() demands both or neither.
  return ends[0] == End::periodic ? 4 : 2 * (ends[0] == End::neumann) + (ends[1] == End::neumann);
}

// The reciprocal steps follow the four fixed reals that prepare() puts first, the last of which is
// q.
constexpr int first_mesh_real = real_param_coefficient + 1;
// Lengths are counted in a unit, 1 as a rule: where the square of a step would leave the range of R, a power of two
// near the step.
template <class R>
double unit_of(const Problem& p) {
  // For float the limit is 128 / 4 = 32: a step of 1.5 * 2^-40 gives the unit 2^-40 and becomes
  // 1.5, while a step of 2^-20 keeps the unit 1. With a mesh, its first interval decides.
  const int exponent = std::ilogb(p.step(p.mesh.empty() ? p.rank - 1 : 0, 0));
  return p.sphere || std::abs(exponent) < std::numeric_limits<R>::max_exponent / 4 ? 1 : std::ldexp(1.0, exponent);
}
Problem in_units(Problem p, double unit) {
  if (unit == 1) return p;
  for (int d = 0; d < p.rank; ++d) p.lower[d] /= unit, p.upper[d] /= unit;
  for (double& x : p.mesh) x /= unit;
  p.q = p.q * unit * unit;  // the square alone can leave the range
  return p;
}

template <class R>
class GridSolver final : public Solver {
 public:
  // p_ is built from unit_, so unit_ must stay declared before it.
  explicit GridSolver(const Problem& problem) : unit_(unit_of<R>(problem)), p_(in_units(problem, unit_)) {
    const bool mesh = !p_.mesh.empty();
    // The systems run along the last direction, or along direction 0 if its steps vary, because
    // the transforms need uniform steps. Then directions 2 and 1 are transformed instead of 0 and
    // 1.
    solved_ = mesh ? 0 : p_.rank - 1;
    transformed_[0] = mesh ? 2 : 0;
    transformed_[1] = 1;
  }

  bool prepare() {
    // The systems along a uniform direction are scaled by the square of its step, the right side on its way through
    // the first transform.
    const double scale = p_.mesh.empty() ? p_.step(solved_, 0) * p_.step(solved_, 0) : 1;
    // Transform t takes its factor from entry t, so the first one multiplies the right side by the
    // scale and the second by 1.
    reals_ = {static_cast<R>(scale), R(1), R(0), static_cast<R>(p_.q)};
    for (int64_t i = 0; !p_.mesh.empty() && i < p_.n[0]; ++i) reals_.push_back(static_cast<R>(1 / p_.step(0, i)));
    integers_[int_param_mesh] = first_mesh_real;
    for (int t = 0; t < p_.rank - 1; ++t)
      if (!prepare_transform(t, scale)) return false;
    sphere_scale_ = static_cast<R>(p_.q * scale);
    for (int64_t k = 0; p_.sphere && k <= p_.n[1]; ++k) circles_.push_back(static_cast<R>(p_.circle(k)));
    return true;
  }

  // The member is const and the block and its work memory are local, so calls on one solver share
  // only what prepare() made. The sequence matters: find the workspace, complete the right side,
  // transform, solve, transform back, write the given sides.
  int32_t solve(void* grid, const void* const* sides) const override {
    R* const f = static_cast<R*>(grid);
    const auto side = [&](int d, int end) { return sides ? static_cast<const R*>(sides[2 * d + end]) : nullptr; };

    pdepl_params block = parameters(f);
    SolversMemory memory;  // while it has none, the steps only tell how much they need
    memory.give_to(block);
    // A rehearsal without memory: each step raises memory.bytes to its need. The one allocation
    // that follows comes before the grid is touched, so OZR_PDE_NO_MEMORY leaves the caller's
    // values as they were.
    for (int t = 0; t < p_.rank - 1; ++t) transform(block, t, false);
    solve_modes(block);
    const WorkArray<char> work(memory.bytes, 64);
    if (!work) return OZR_PDE_NO_MEMORY;
    // The block holds a pointer to `memory`, so the steps see the array from here on.
    memory.data = work.data();

    if (unit_ != 1) multiply_by_square(f);
    // Neumann terms are added at full size, 2 / h, and must come before the halving, which makes
    // them 1 / h. Periods are closed after that, so that the copies have the final values.
    for (int d = 0; d < p_.rank; ++d)
      for (int end = 0; end < 2; ++end) move_to_right_side(f, d, end, side(d, end));
    halve_free_ends(f);
    close_periods(f);
    if (p_.sphere) weigh_circles(f);

    for (int t = 0; t < p_.rank - 1; ++t) transform(block, t, false);
    // Both corrections work on modes, hence after the forward transforms and before the systems
    // are solved.
    if (p_.whole_sphere()) clear_pole_modes(f);
    if (p_.singular()) balance(f);
    solve_modes(block);
    // The transforms are undone in reverse order.
    for (int t = p_.rank - 2; t >= 0; --t) transform(block, t, true);

    // The given values are stored last, since the steps have used the end layers for their own
    // purposes; a side that is null becomes zero.
    for (int d = 0; d < p_.rank; ++d)
      for (int end = 0; end < 2; ++end)
        if (given(d, end)) set_side(f, d, end, side(d, end));
    return block.status < 0 ? OZR_PDE_FAILED : OZR_PDE_SUCCESS;
  }

 private:
  bool on_box() const { return !p_.sphere && p_.mesh.empty(); }
  bool given(int d, int end) const { return p_.ends[d][end] == End::dirichlet && !p_.whole_sphere(); }

  bool prepare_transform(int t, double scale) {
    const int d = transformed_[t];
    const int64_t n = p_.n[d];
    const bool periodic = p_.periodic(d), half = !periodic && p_.ends[d][0] != p_.ends[d][1];
    // A plan of n / 2 transforms periods of n points. Ends of different kinds need the
    // half-shifted waves, which is what `half` asks for.
    plans_[t] = TrigPlan<R>::create(periodic ? n / 2 : n, half);
    if (!plans_[t]) return false;

    const Instances& instances = t == 0 ? instances_x : instances_y;
    const Trig kind = half ? Trig::half_cosine : p_.ends[d][0] == End::neumann ? Trig::cosine : Trig::sine;
    integers_[instances.first.integers] = static_cast<int64_t>(kind);
    integers_[instances.second.integers] = static_cast<int64_t>(Trig::period);
    // These places count from 1, so t + 1 names entry t of reals_.
    integers_[instances.first.reals] = integers_[instances.second.reals] = t + 1;

    terms_[t].resize(n + 1);
    const double ratio = scale / (p_.step(d, 0) * p_.step(d, 0));
    // The systems of points without a mode are solved as well and must not fail, whatever q is.
    const double harmless = scale * (4 / (p_.step(solved_, 0) * p_.step(solved_, 0)) + std::abs(p_.q));
    for (int64_t i = 0; i <= n; ++i) {
      // A sine has no mode at either end, and the last point of a period or of a half-shifted line
      // holds none either.
      const bool unused = (i == 0 && p_.ends[d][0] == End::dirichlet && !half) || (i == n && !(kind == Trig::cosine));
      // A period stores its constant first and then two entries a wave, so for n = 4 the entries 0
      // to 3 belong to the waves 0, 1, 1, 2.
      const int64_t wave = periodic ? (i + 1) / 2 : i;
      const double turns = (wave + (half ? 0.5 : 0)) / static_cast<double>(periodic ? n : 2 * n);
      const double s = std::sin(M_PI * turns);
      // The eigenvalue of the second difference, times the scale. With n = 4 and ratio 1, entry 1
      // of a period has 1/4 turn and gives 4 * 0.5 = 2, entry 3 has 1/2 turn and gives 4.
      double term = unused ? harmless : 4 * ratio * s * s;
      // The terms of both directions belong to one diagonal, so q goes into the first alone.
      // Spheres and meshes get q through sph_scale and real_params.
      if (t == 0 && on_box()) term += p_.q * scale;
      terms_[t][i] = static_cast<R>(std::min<double>(term, largest_term));
    }
    return true;
  }

  // The block points into this object and into the caller's grid and owns nothing. What is not set
  // here starts as zero, `status` and `shift` included.
  pdepl_params parameters(R* f) const {
    pdepl_params b{};
    b.f.template set<R>(f);
    b.real_params.template set<R>(reals_.data());
    b.eig.template set<R>(terms_[0].data());
    b.eig1.template set<R>(terms_[0].data());
    b.eig2.template set<R>(terms_[1].data());
    b.int_params = integers_;
    b.sph_weights.template set<R>(circles_.data());
    b.sph_scale.template set<R>(sphere_scale_);
    b.nx = p_.n[0], b.ny = p_.n[1], b.nz = p_.rank == 3 ? p_.n[2] : 0;
    // The two flags occupy different bits, so their sum keeps both.
    b.zero_mode_flag = p_.singular() + (on_box() ? eigenvalues_alone : 0);
    b.handle_2d = b.handle_3d_1 = plans_[0].get();
    b.handle_3d_2 = plans_[1].get();
    return b;
  }

  void transform(pdepl_params& block, int t, bool inverse) const {
    const int d = transformed_[t], pair = pair_number(p_.ends[d]);
    (p_.rank == 2 ? Steps<R>::plane_x : Steps<R>::space[d])[inverse][pair](&block);
  }

  void solve_modes(pdepl_params& block) const {
    const int pair = pair_number(p_.ends[solved_]);
    if (p_.sphere) return (p_.periodic(0) ? Steps<R>::solve_whole_sphere : Steps<R>::solve_sphere)(&block);
    // Steps<double> has no solve_mesh, so this branch must not even be compiled for double.
    if constexpr (std::is_same_v<R, float>)
      if (!p_.mesh.empty()) return Steps<R>::solve_mesh[pair](&block);
    (p_.rank == 2 ? Steps<R>::solve_plane : Steps<R>::solve_space)[pair](&block);
  }

  // visit(point, number on the side) for all points of a layer across direction d.
  template <class Visit>
  void on_layer(R* f, int d, int64_t layer, Visit visit) const {
    // The two other directions in rising order, the first running fastest. This fixes the layout
    // of the sides: each row has n + 1 values, edges included, and a plane grid has a single row.
    const int a = d == 0 ? 1 : 0, b = d == 2 ? 1 : 2;
    const int64_t rows = p_.rank == 3 ? p_.n[b] + 1 : 1;
    R* const first = f + layer * p_.distance(d);
    for (int64_t j = 0, number = 0; j < rows; ++j)
      for (int64_t i = 0; i <= p_.n[a]; ++i, ++number) visit(first[i * p_.distance(a) + j * p_.distance(b)], number);
  }

  // What a given value of u contributes to the equation of the point beside it; `number` is its place on the side.
  double coupling(int d, int end, int64_t number) const {
    const int64_t n = p_.n[d];
    // With equal steps this is 1 / h^2; with h = 1 and next = 3 it is 2 / (1 * 4) = 0.5.
    const double h = p_.step(d, end ? n - 1 : 0), next = p_.step(d, end ? n - 2 : 1), plain = 2 / (h * (h + next));
    if (!p_.sphere) return plain;
    // Across longitude the number on the side is the circle itself. weigh_circles later multiplies
    // by its sine once, so one power of the divisor remains.
    if (d == 0) return plain / (p_.circle(number) * p_.circle(number));
    const double beside = p_.circle(end ? n - 1 : 1);
    // Along a meridian the coupling takes the mean weight of the two circles, divided by the
    // weight of the inner one, which weigh_circles multiplies back.
    return plain * (p_.circle(end ? n : 0) + beside) / (2 * beside);
  }

  void move_to_right_side(R* f, int d, int end, const R* values) const {
    const int64_t n = p_.n[d];
    if (!values || p_.periodic(d) || p_.whole_sphere()) return;
    if (p_.ends[d][end] == End::neumann) {
      // The given derivatives are per length of the user, so they need one factor of the unit.
      // They are added with one sign at both ends, which makes them derivatives outwards.
      const R factor = static_cast<R>(2 * unit_ / p_.step(d, end ? n - 1 : 0));
      on_layer(f, d, end ? n : 0, [&](R& point, int64_t i) { point += factor * values[i]; });
    } else {
      on_layer(f, d, end ? n - 1 : 1,
               [&](R& point, int64_t i) { point += static_cast<R>(coupling(d, end, i)) * values[i]; });
    }
  }

  void multiply_by_square(R* f) const {  // of the unit, which need not be in range itself
    const R unit = static_cast<R>(unit_);
    const int64_t last = p_.rank - 1, points = p_.distance(last) * (p_.n[last] + 1);
    for (int64_t i = 0; i < points; ++i) f[i] = f[i] * unit * unit;
  }

  // The equation of a Neumann end is halved to keep the systems symmetric. A point on two such
  // ends is halved twice, to a quarter.
  void halve_free_ends(R* f) const {
    for (int d = 0; d < p_.rank; ++d)
      for (int end = 0; end < 2; ++end)
        if (p_.ends[d][end] == End::neumann)
          on_layer(f, d, end ? p_.n[d] : 0, [](R& point, int64_t) { point *= R(0.5); });
  }

  // The last point of a period is the first one again, whatever the caller has there.
  void close_periods(R* f) const {
    for (int d = 0; d < p_.rank; ++d) {
      const int64_t period = p_.n[d] * p_.distance(d);
      // The point n steps back along d is in layer 0. Directions go one after another, so a corner
      // of two periods ends with the value of the first corner.
      if (p_.periodic(d)) on_layer(f, d, p_.n[d], [&](R& point, int64_t) { point = *(&point - period); });
    }
  }

  void set_side(R* f, int d, int end, const R* values) const {
    on_layer(f, d, end ? p_.n[d] : 0, [&](R& point, int64_t i) { point = values ? values[i] : R(0); });
  }

  // The poles are one point each, and their equations have no weight.
  void weigh_circles(R* f) const {
    const int64_t row = p_.n[0] + 1, rows = p_.n[1] + 1;
    const double microseconds = 0.0005 * static_cast<double>(row * rows);
    run_team(core::useful_threads(ozr_serv_get_max_threads(), microseconds, {.late = 7}), [&](Team team) {
      const Range mine = block_split(rows, team.size, team.rank);
      for (int64_t k = mine.first; k < mine.end(); ++k) {
        R* const circle = f + k * row;
        // A pole fills a whole row of the grid; its first value counts and replaces the others.
        // Its weight would be zero and wipe out the equation.
        if (p_.whole_sphere() && (k == 0 || k == rows - 1)) std::fill_n(circle, row, circle[0]);
        else
          for (int64_t i = 0; i < row; ++i) circle[i] *= circles_[k];
      }
    });
  }
  void clear_pole_modes(R* f) const {
    // A pole is one point, so nothing there can vary with longitude. Entry 0 and its copy at n[0]
    // stay, the n[0] - 1 between them are cleared.
    for (const int64_t k : {int64_t{0}, p_.n[1]}) std::fill_n(f + k * p_.distance(1) + 1, p_.n[0] - 1, R(0));
  }

  // Makes the equations of the constant mode agree with each other: their sum, weighted so that u drops out, must be
  // zero. Takes the same amount off f everywhere.
  void balance(R* f) const {
    const int64_t n = p_.n[solved_], distance = p_.distance(solved_);
    // The copy at the end of a period is no equation of its own and must not be summed twice.
    const int64_t count = p_.periodic(solved_) ? n : n + 1;
    const auto at_end = [&](int64_t k) { return !p_.periodic(solved_) && (k == 0 || k == n); };
    const auto weight = [&](int64_t k) {
      if (p_.sphere) return at_end(k) ? (p_.circle(k) + p_.circle(k == 0 ? 1 : n - 1)) / 8 : 1.0;
      if (at_end(k)) return p_.step(solved_, k == 0 ? 0 : n - 1);
      // The remainder makes the last interval the left neighbour of point 0 in a period.
      return (p_.step(solved_, (k + n - 1) % n) + p_.step(solved_, k)) / 2;
    };
    const auto share = [&](int64_t k) {  // of a constant f in equation k
      if (p_.sphere) return at_end(k) ? 1.0 : p_.circle(k);
      return at_end(k) ? 0.5 : 1.0;
    };
    double sum = 0, shares = 0;
    for (int64_t k = 0; k < count; ++k) sum += weight(k) * f[k * distance], shares += weight(k) * share(k);
    // With three points, Neumann ends and step h, all weights are h and the shares 0.5, 1, 0.5.
    // For f = 1, 1, 1 the quotient is 3h / 2h = 1.5, leaving 0.25, -0.5, 0.25, whose sum is zero.
    for (int64_t k = 0; k < count; ++k) f[k * distance] -= static_cast<R>(sum / shares * share(k));
    if (p_.whole_sphere())  // the constant mode has two copies
      for (int64_t k = 0; k <= n; ++k) f[p_.n[0] + k * distance] = f[k * distance];
  }

  static constexpr R largest_term = 1 / (4 * std::numeric_limits<R>::min());  // still has a reciprocal

  const double unit_;
  const Problem p_;
  int solved_, transformed_[2];
  std::unique_ptr<TrigPlan<R>> plans_[2];
  std::vector<R> terms_[2], reals_, circles_;
  R sphere_scale_ = 0;
  int64_t integers_[int_param_mesh + 1] = {};
};

}  // namespace

template <class R>
std::unique_ptr<Solver> make_solver(const Problem& problem) {
  // The vectors may throw std::bad_alloc here; ozr_pde_commit catches it and treats it like the
  // null of a failed plan.
  auto solver = std::make_unique<GridSolver<R>>(problem);
  if (!solver->prepare()) return nullptr;
  return solver;
}
template std::unique_ptr<Solver> make_solver<float>(const Problem&);
template std::unique_ptr<Solver> make_solver<double>(const Problem&);

}  // namespace ozr::pde
