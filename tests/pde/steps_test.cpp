// What only callers of the steps can ask for: Dirichlet ends among the unknowns, negated solutions, failing systems.
#include "core/pde/steps.h"

#include <cmath>

#include "core/pde/trig.h"
#include "support/matrices.h"
#include "support/run.h"
#include "support/widths.h"

namespace ozr::test {
namespace {

using namespace pde;
using Step = void (*)(pdepl_params*);

constexpr int64_t nx = 7, ny = 15, nz = 13, row = nx + 1, plane = row * (ny + 1);

// A grid of random values in single precision with all that the steps read.
struct Grid {
  // `before` is copied from f as first filled, so f has to stay declared ahead of it.
  std::vector<float> f = random_vector<float>(plane * (nz + 1), 3), before = f;
  std::vector<float> terms = std::vector<float>(32, 1.3f), reals = std::vector<float>(64, 1.0f);
  int64_t integers[int_param_mesh + 1] = {};
  pdepl_params block{};

  // The block points into this object's own array and vectors, so a Grid must not be copied or
  // moved, and a vector that is replaced or grown has to be given to the block again. The three
  // eigenvalue pointers share one array, so a mode in space gets 1.3 twice.
  explicit Grid(int64_t shift) {
    block.f.s = f.data();
    block.eig.s = block.eig1.s = block.eig2.s = terms.data();
    block.real_params.s = reals.data();
    block.int_params = integers;
    block.nx = nx, block.ny = ny, block.nz = nz, block.shift = shift;
    for (const Instances& i : {instances_x, instances_y}) integers[i.first.reals] = integers[i.second.reals] = 1;
    // The mesh begins at reals[4], where the reciprocals of 16 steps follow: 1, 1.1, 1.2 and so on
    // in turn.
    integers[int_param_mesh] = 4;
    for (int i = 0; i < 16; ++i) reals[4 + i] = 1 + 0.1f * (i % 3);
  }
};

TEST(PdeSteps, TransformsWithDirichletEndsAsUnknowns) {
#define PAIR(axis, pair) \
  { ozr_pdepl_s_ft_3d_##axis##_##pair, ozr_pdepl_s_inv_ft_3d_##axis##_##pair }
#define PAIRS(axis) \
  { PAIR(axis, dd), PAIR(axis, dn), PAIR(axis, nd), PAIR(axis, nn), PAIR(axis, pp) }
  // Of the two steps in each entry the first transforms and the second goes back. Pairs stand in
  // the order of `names`.
  const Step steps[3][5][2] = {PAIRS(x), PAIRS(y), PAIRS(z)};
#undef PAIRS
#undef PAIR
  const char* const names[] = {"dd", "dn", "nd", "nn", "pp"};
  const int64_t lengths[] = {nx, ny, nz}, distances[] = {1, row, plane};
  for (int axis = 0; axis < 3; ++axis)
    for (int pair = 0; pair < 5; ++pair) {
      Grid grid(1);
      const int64_t n = lengths[axis];  // odd, so that a period of n + 1 points has two halves
      const Trig kind = pair == 0 || pair == 4 ? Trig::sine : pair == 3 ? Trig::cosine : Trig::half_cosine;
      // Zeros lie one step beyond a Dirichlet end that is itself an unknown, which adds an
      // interval for each such end: along x, n = 7 gives 9 for "dd", 8 for "dn" and "nd", and 7
      // for "nn". A period of 8 points is done by halves of 4.
      const auto plan = TrigPlan<float>::create(pair == 0   ? n + 2
                                                : pair == 3 ? n
                                                : pair == 4 ? (n + 1) / 2
                                                            : n + 1,
                                                kind == Trig::half_cosine);
      // The steps along z share the places and the handle of those along x.
      const Instances& instances = axis == 1 ? instances_y : instances_x;
      grid.integers[instances.first.integers] = static_cast<int64_t>(kind);
      grid.integers[instances.second.integers] = static_cast<int64_t>(Trig::cosine);
      (axis == 1 ? grid.block.handle_3d_2 : grid.block.handle_3d_1) = plan.get();
      for (const Step step : steps[axis][pair]) step(&grid.block);
      EXPECT_EQ(grid.block.status, 0);
      for (size_t i = 0; i < grid.f.size(); ++i) {  // the way there doubles the values at free ends
        // Coordinate along the axis; for y it is i / 8 % 16.
        const int64_t at = i / distances[axis] % (n + 1);
        if ((at == 0 && pair >= 2 && pair <= 3) || (at == n && (pair == 1 || pair == 3))) grid.before[i] *= 2;
      }
      EXPECT_LT(difference(grid.f, grid.before), tolerance<float>(4)) << names[pair] << " axis " << axis;
    }
}

struct Solve {
  const char* pair;
  Step uniform, varying;
};
const Solve solves[] = {{"dd", ozr_pdepl_s_lu_3d_dd, ozr_pdepl_s_lu_nonuniform_3d_dd},
                        {"dn", ozr_pdepl_s_lu_3d_dn, ozr_pdepl_s_lu_nonuniform_3d_dn},
                        {"nd", ozr_pdepl_s_lu_3d_nd, ozr_pdepl_s_lu_nonuniform_3d_nd},
                        {"nn", ozr_pdepl_s_lu_3d_nn, ozr_pdepl_s_lu_nonuniform_3d_nn},
                        {"pp", nullptr, ozr_pdepl_s_lu_nonuniform_3d_pp}};

// The equations of every line, with zeros beyond its unknowns.
TEST(PdeSteps, SystemsWithDirichletEndsAsUnknowns) {
  // Each solution is put back into its equations. Varying steps are solved along x, equal ones
  // along z.
  for (const bool varying : {false, true})
    for (const Solve& solve : solves)
      for (const int64_t shift : {0, 1}) {
        if (!varying && !solve.uniform) continue;
        Grid grid(shift);
        const float sign = varying && shift ? -1 : 1;
        // The solution is asked for with its sign changed when steps vary and the shift is 1; u()
        // below turns it back.
        grid.integers[int_param_sign] = sign < 0;
        (varying ? solve.varying : solve.uniform)(&grid.block);
        EXPECT_EQ(grid.block.status, 0);

        const int64_t n = varying ? nx : nz, distance = varying ? 1 : plane;
        const bool cycle = solve.pair[0] == 'p';
        // A fixed end counts among the unknowns only with shift 1. For a period this gives n
        // points with shift 0 and n + 1 with shift 1.
        const int64_t first = solve.pair[0] == 'd' ? 1 - shift : 0, last = solve.pair[1] == 'n' ? n : n - 1 + shift;
        const float* const steps = grid.reals.data() + 4;   // reciprocals
        const double diagonal = varying ? 1.0 + 2.6 : 0.6;  // without the neighbours' part
        double worst = 0;
        for (int64_t line = 0; line < (varying ? plane * (nz + 1) : plane); line += varying ? row : 1)
          for (int64_t k = first; k <= last; ++k) {
            const auto u = [&](int64_t i) {
              if (cycle) i = (i + last + 1) % (last + 1);
              return i < first || i > last ? 0.0 : sign * grid.f[line + i * distance];
            };
            double before = 1, after = 1, half = 1;
            if (varying) {
              // With a fixed start, steps[0] lies before the first unknown; with a free start it
              // lies after it.
              const int64_t m = solve.pair[0] == 'n' ? k - 1 : k - first;
              const double left = steps[cycle ? (k + last) % (last + 1) : std::max<int64_t>(m, 0)];
              // For the reciprocals of two steps, t is 2 / (left step + right step), so that left
              // * t and right * t are the weights of the second difference. Two steps of 1 give 1
              // and 1.
              const double right = steps[cycle ? k : m + 1], t = 2 * left * right / (left + right);
              before = left * t, after = right * t;
              // At a free end the neighbour is mirrored, so both steps are the same.
              if (k == n && solve.pair[1] == 'n') before = after = left * left;
              if (k == 0 && solve.pair[0] == 'n') before = after = steps[0] * steps[0];
            }
            // The diagonal needs both weights as they are here, before the next two lines change
            // them.
            double value = (before + after + diagonal) * u(k);
            // A free end has its one neighbour twice, and its equation is halved, which keeps the
            // matrix symmetric. With equal steps that is 0.5 (2.6 u(0) - 2 u(1)) = 1.3 u(0) -
            // u(1).
            if (k == 0 && solve.pair[0] == 'n') half = 0.5, before = 0, after *= 2;
            if (k == n && solve.pair[1] == 'n') half = 0.5, after = 0, before *= 2;
            value = half * (value - before * u(k - 1) - after * u(k + 1));
            worst = std::max(worst, std::abs(value - grid.before[line + k * distance]));
          }
        EXPECT_LT(worst, 1e-5) << solve.pair << " shift " << shift << " varying " << varying;
      }
}

TEST(PdeSteps, FailuresAreReportedAndLast) {
  Grid grid(0);
  // 1 is 2 cos(pi / 3), and the determinant for the 14 unknowns goes as sin(15 pi / 3) = 0.
  grid.terms[3] = 1;  // a singular system, by its last pivot
  ozr_pdepl_s_lu_2d_dd(&grid.block);
  EXPECT_EQ(grid.block.status, -1);
  EXPECT_NE(grid.f[4 + row], grid.before[4 + row]);  // other modes are solved all the same
  const std::vector<float> left = grid.f;
  // The system could be solved now, but a block that has failed keeps its status, and further
  // steps leave the grid as it is.
  grid.terms[3] = 1.3f;
  ozr_pdepl_s_lu_2d_dd(&grid.block);
  EXPECT_EQ(grid.block.status, -1);
  EXPECT_EQ(grid.f, left);

  // Only the first mode may be singular here: the term 3 of the others outweighs their two
  // neighbours, while 2 between free or periodic ends lets every constant pass as a solution of
  // the zero system. `any_solution` says whether such a mode is accepted.
  const auto status_of = [](Step step, float term, float scale, int64_t any_solution) {
    Grid g(0);
    g.terms.assign(32, 3.0f);
    g.terms[0] = term;
    const std::vector<float> weights(ny + 1, 1.0f);
    g.block.sph_weights.s = weights.data();
    g.block.sph_scale.s = scale;
    g.block.zero_mode_flag = any_solution;
    step(&g.block);
    return g.block.status;
  };
  EXPECT_EQ(status_of(ozr_pdepl_s_lu_2d_nn, 2, 0, 0), -1);
  EXPECT_EQ(status_of(ozr_pdepl_s_lu_2d_nn, 2, 0, 1), 0);
  EXPECT_EQ(status_of(ozr_pdepl_s_lu_2d_pp, 2, 0, 1), 0);
  EXPECT_EQ(status_of(ozr_pdepl_s_lu_sph_2d_pp, 2, 0, 0), -1);  // the constant mode through the poles
  EXPECT_EQ(status_of(ozr_pdepl_s_lu_sph_2d_pp, 2, 0, 1), 0);
  EXPECT_EQ(status_of(ozr_pdepl_s_lu_sph_2d_pp, 2, -4, 0), -1);
}

// On long, thin grids all lines go in a narrower group.
TEST(PdeSteps, SystemsStayInTheMemoryThatTheyAskFor) {
  enum Kind { plane_grid, space_grid, sphere, varying };
#define PAIRS(name, kind) \
  {ozr_pdepl_s_##name##_dd, kind}, {ozr_pdepl_s_##name##_nd, kind}, { ozr_pdepl_s_##name##_pp, kind }
  const struct {
    Step step;
    Kind kind;
  } steps[] = {PAIRS(lu_2d, plane_grid),
               PAIRS(lu_3d, space_grid),
               PAIRS(lu_nonuniform_3d, varying),
               {ozr_pdepl_s_lu_sph_2d_dd, sphere},
               {ozr_pdepl_s_lu_sph_2d_pp, sphere}};
#undef PAIRS
  const Threads use(1);
  constexpr int64_t n = 100, guard = 4096;
  const std::vector<float> weights(n + 1, 1.0f);
  for_each_width([&] {
    for (const auto& s : steps)
      for (const int64_t lines : {3, 4, 5, 9})
        for (const float term : {3.0f, -1.7f}) {  // the latter oscillates
          Grid grid(0);
          // In space two of these add up to `term`.
          grid.terms.assign(32, term / 2);
          grid.reals.assign(4 + n + 2, 1.0f);
          pdepl_params& b = grid.block;
          b.zero_mode_flag = eigenvalues_alone;
          b.sph_weights.s = weights.data();
          b.sph_scale.s = term;
          // The solved direction gets n intervals and the one across it `lines` points. Lines run
          // along x for varying steps, along z in space and along y otherwise.
          b.nx = s.kind == varying ? n : lines - 1;
          b.ny = s.kind == varying ? lines - 1 : s.kind == space_grid ? 2 : n;
          b.nz = s.kind == varying ? 2 : s.kind == space_grid ? n : 0;
          grid.f = random_vector<float>((b.nx + 1) * (b.ny + 1) * (b.nz + 1), 3);
          // Both vectors have been replaced or grown, so the block needs their new addresses.
          b.f.s = grid.f.data(), b.real_params.s = grid.reals.data();

          SolversMemory memory;
          memory.give_to(b);
          // This call comes before any memory is given and is made for the number of bytes it
          // leaves in `memory`. The second call then works in a block of that size.
          s.step(&b);
          const int64_t bytes = memory.bytes;
          // What is asked for must stay in proportion to the grid, even with three lines.
          EXPECT_LT(bytes, 3.5 * grid.f.size() * sizeof(float)) << lines;
          const WorkArray<char> work(bytes + guard, 64);
          // The guard behind the bytes asked for is filled too, so that a write past the end shows
          // as a missing 'x'.
          std::fill_n(work.data(), bytes + guard, 'x');
          memory.data = work.data();
          s.step(&b);
          EXPECT_EQ(b.status, 0) << lines << ' ' << term;
          EXPECT_EQ(std::count(work.data() + bytes, work.data() + bytes + guard, 'x'), guard) << lines << ' ' << term;
        }
  });
}

}  // namespace
}  // namespace ozr::test
