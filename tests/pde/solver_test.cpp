// Solutions of whole problems. On boxes the right side is made from a random grid function by the same differences, so
// that the solver must find this function again.
#include <cmath>

#include "ozr/pde.h"
#include "support/matrices.h"
#include "support/run.h"
#include "support/widths.h"

namespace ozr::test {
namespace {

template <class T>
constexpr int32_t precision = sizeof(T) == 8 ? OZR_PDE_DOUBLE : OZR_PDE_SINGLE;

// A grid function u of random values with the right side f that -Laplace(u) + q u gives for it.
// The constructor fills u, then the sides, then f, since f at a free end needs the slope given
// there. error() hands f to a solver and measures how far the answer is from u.
template <class T>
struct Box {
  int rank;
  // Two letters for each dimension, lower end first: at 'd' the value is given, at 'n' the slope
  // outwards, and 'p' stands at both ends of a period. So "ddnn" fixes u at both ends of x and its
  // slope at both ends of y.
  std::string boundary;
  double q;
  // Intervals, not points: a dimension holds n + 1 points. A zero for z leaves one layer and makes
  // the box a plane.
  std::vector<int64_t> n;
  std::vector<double> axis[3];  // points
  std::vector<T> u, f;
  // Slot 2 d belongs to the lower end of dimension d and slot 2 d + 1 to the upper one. A plane
  // leaves the last two empty.
  std::vector<T> side[6];

  Box(int64_t nx, int64_t ny, int64_t nz, const std::string& ends, double coefficient, bool mesh = false)
      : rank(nz ? 3 : 2), boundary(ends), q(coefficient), n{nx, ny, nz} {
    int64_t size = 1;
    for (int d = 0; d < 3; ++d) {
      // The sine moves neighbouring points of a mesh by at most 0.06 sin(1), about 0.05, against
      // each other, so steps stay between 0.049 and 0.151 and the points keep rising.
      for (int64_t i = 0; i <= n[d]; ++i) axis[d].push_back(0.1 * i + (mesh && d == 0 ? 0.03 * std::sin(2.0 * i) : 0));
      size *= n[d] + 1;
    }
    u = random_vector<T>(size, 5);
    each([&](int64_t at, const int64_t(&i)[3]) {
      // The last point of a period is the first one again and must hold the same value. All
      // periodic dimensions are stepped back at once, so the corner (n, n) of "pppp" copies (0,
      // 0), which itself stays as it was.
      int64_t original = at;
      for (int d = 0; d < rank; ++d)
        if (i[d] == n[d] && periodic(d)) original -= n[d] * step(d);
      u[at] = u[original];
    });
    // These are slopes for the free ends to begin with. Each side gets as many values as the whole
    // grid, more than it has points, and ends with given values overwrite theirs below.
    for (int s = 0; s < 2 * rank; ++s) side[s] = random_vector<T>(size, 10 + s);
    f.resize(size);
    each([&](int64_t at, const int64_t(&i)[3]) {
      double sum = q * u[at];
      for (int d = 0; d < rank; ++d) sum -= second_difference(at, i, d);
      f[at] = sum;
      // A corner can lie on several sides with given values, and each of them gets the value. The
      // large f is written after the sum, so that a solver which reads f at such a point misses u
      // clearly.
      for (int d = 0; d < rank; ++d)
        for (const int end : {0, 1})
          if (i[d] == end * n[d] && boundary[2 * d + end] == 'd') {
            side[2 * d + end][on_side(i, d)] = u[at];
            f[at] = 1e3;  // not used
          }
    });
  }

  bool periodic(int d) const { return boundary[2 * d] == 'p'; }
  // Without q and without any given value, u + c solves the problem as well as u does.
  bool singular() const { return q == 0 && boundary.find('d') == std::string::npos; }
  // Distance in memory between neighbours along d; x runs fastest.
  int64_t step(int d) const { return d == 0 ? 1 : d == 1 ? n[0] + 1 : (n[0] + 1) * (n[1] + 1); }
  // Place of a point among the values of a side across d: the two other dimensions, the lower one
  // running faster. For d = 1 that is i[0] + (n[0] + 1) i[2].
  int64_t on_side(const int64_t (&i)[3], int d) const {
    return d == 0 ? i[1] + (n[1] + 1) * i[2] : i[0] + (n[0] + 1) * i[d == 1 ? 2 : 1];
  }
  template <class Visit>
  void each(Visit visit) {
    int64_t at = 0, i[3];
    for (i[2] = 0; i[2] <= n[2]; ++i[2])
      for (i[1] = 0; i[1] <= n[1]; ++i[1])
        for (i[0] = 0; i[0] <= n[0]; ++i[0]) visit(at++, i);
  }

  // Second difference of u along d over steps that may differ. Beyond an end it takes the
  // neighbour across the period, or the point mirrored at the end and raised by the given slope.
  double second_difference(int64_t at, const int64_t (&i)[3], int d) const {
    const int64_t k = i[d], last = n[d], s = step(d);
    const auto width = [&](int64_t j) { return axis[d][j + 1] - axis[d][j]; };
    const bool wraps = periodic(d);
    // At the ends of a period the step outside is the one at the other end. At other ends it
    // repeats the nearest step, as the mirrored point needs.
    double left = width(k > 0 ? k - 1 : wraps ? last - 1 : 0), right = width(k < last ? k : wraps ? 0 : last - 1);
    double before, after;
    // In a period point `last` equals point 0, so the one before 0 is last - 1. At a free end
    // (before - u[at + s]) / (2 left) is the slope outwards, solved here for the value beyond the
    // end.
    if (k > 0) before = u[at - s];
    else before = wraps ? u[at + (last - 1) * s] : u[at + s] + 2 * left * side[2 * d][on_side(i, d)];
    if (k < last) after = u[at + s];
    else after = wraps ? u[at - (last - 1) * s] : u[at - s] + 2 * right * side[2 * d + 1][on_side(i, d)];
    // With equal steps h this is (after - 2 u + before) / h^2.
    return 2 / (left + right) * ((after - u[at]) / right - (u[at] - before) / left);
  }

  // Solves in place on a copy of f, so that one box can serve many runs. A failed solve counts as
  // an infinite error, which no tolerance admits.
  double error(ozr_pde* pde) {
    const void* sides[6];
    for (int s = 0; s < 6; ++s) sides[s] = side[s].data();
    std::vector<T> found = f;
    if (ozr_pde_solve(pde, found.data(), sides) != OZR_PDE_SUCCESS) return std::numeric_limits<double>::infinity();
    // The free constant is read off at the first point and taken away everywhere before the
    // comparison.
    if (singular()) {
      const T constant = found[0] - u[0];
      for (T& x : found) x -= constant;
    }
    return difference(found, u);
  }
};

// Tries every choice of ends with and without q: 5 * 5 * 2 = 50 planes or 5 * 5 * 5 * 2 = 250
// boxes, each committed once and then solved with four numbers of threads.
template <class T>
void all_conditions(int64_t nx, int64_t ny, int64_t nz, bool mesh) {
  const std::string pairs[] = {"dd", "dn", "nd", "nn", "pp"};
  const double lower[] = {0, 0, 0}, upper[] = {0.1 * nx, 0.1 * ny, 0.1 * nz};
  for (const auto& x : pairs)
    for (const auto& y : pairs)
      for (const auto& z : pairs)
        for (const double q : {0.0, 0.7}) {
          // A plane has no ends in z, so one of the five passes is enough; the others would repeat
          // it.
          if (nz == 0 && z != "dd") continue;
          Box<T> box(nx, ny, nz, nz ? x + y + z : x + y, q, mesh);
          ozr_pde* pde = nullptr;
          ASSERT_EQ(ozr_pde_create(&pde, precision<T>, box.rank, box.n.data(), lower, upper, box.boundary.c_str()), 0);
          ozr_pde_set_coefficient(pde, q);
          if (mesh) {
            ASSERT_EQ(ozr_pde_set_mesh(pde, box.axis[0].data()), 0);
          }
          ASSERT_EQ(ozr_pde_commit(pde), 0);
          for (const int threads : {1, 2, 4, 7}) {
            const Threads use(threads);
            const Switch limit(&core::Switches::team_limit, threads == 7 ? 3 : 0);
            EXPECT_LT(box.error(pde), tolerance<T>(200)) << box.boundary << " q " << q << " threads " << threads;
          }
          ozr_pde_free(pde);
        }
}

template <class T>
struct PdeSolver : ::testing::Test {};
using Precisions = ::testing::Types<float, double>;
// Typed tests run as the suites PdeSolver/0 for float and PdeSolver/1 for double. The plain TESTs
// below form a suite PdeSolver of their own.
TYPED_TEST_SUITE(PdeSolver, Precisions);

TYPED_TEST(PdeSolver, Plane) {
  for_each_width([&] {
    // The count must rise at every width. If grids of this size no longer went to a team, the
    // solutions alone would not show it.
    const Road team("pde.team");
    all_conditions<TypeParam>(22, 18, 0, false);
    EXPECT_GT(team.runs(), 0);
  });
}
TYPED_TEST(PdeSolver, Space) { all_conditions<TypeParam>(6, 14, 12, false); }
// Meshes are solved in single precision alone, here and in the tests below.
TEST(PdeSolver, SpaceWithVaryingSteps) { all_conditions<float>(8, 6, 12, true); }

// u = cos(latitude angle) + sin(latitude angle) cos(longitude), with -Laplace(u) = 2 u.
template <class T>
double sphere_error(int64_t n, bool whole, double q) {
  const int64_t intervals[] = {n, n + 1};
  const double part_lower[] = {0.3, 0.5}, part_upper[] = {2.5, 2.0};
  // The same bounds for the test's own points. Null bounds ask for the whole sphere: longitude
  // from 0 to 2 pi and the angle from pole to pole, 0 to pi.
  const double lower[] = {whole ? 0 : 0.3, whole ? 0 : 0.5}, upper[] = {whole ? 2 * M_PI : 2.5, whole ? M_PI : 2.0};
  ozr_pde* pde = nullptr;
  EXPECT_EQ(
      ozr_pde_create_sphere(&pde, precision<T>, intervals, whole ? nullptr : part_lower, whole ? nullptr : part_upper),
      0);
  ozr_pde_set_coefficient(pde, q);
  EXPECT_EQ(ozr_pde_commit(pde), 0);
  const int64_t row = n + 1, rows = n + 2;
  std::vector<T> u(row * rows), f, side[4];
  for (int64_t j = 0; j < rows; ++j)
    for (int64_t i = 0; i < row; ++i) {
      const double longitude = lower[0] + i * (upper[0] - lower[0]) / n;
      const double angle = lower[1] + j * (upper[1] - lower[1]) / (n + 1);
      const T value = u[i + row * j] = std::cos(angle) + std::sin(angle) * std::cos(longitude);
      // Since -Laplace(u) = 2 u, the operator with q gives (2 + q) u, for q = 1.5 that is 3.5 u.
      f.push_back((2 + q) * value);
      // Longitude runs faster, so each side fills in the order of its own coordinate. Corners go
      // to both of their sides.
      if (i == 0) side[0].push_back(value);
      if (i == n) side[1].push_back(value);
      if (j == 0) side[2].push_back(value);
      if (j == n + 1) side[3].push_back(value);
    }
  const void* const sides[] = {side[0].data(), side[1].data(), side[2].data(), side[3].data()};
  EXPECT_EQ(ozr_pde_solve(pde, f.data(), whole ? nullptr : sides), 0);
  ozr_pde_free(pde);
  // The whole sphere has no ends to fix u, so with q = 0 a constant is free.
  const T constant = whole && q == 0 ? f[0] - u[0] : T(0);
  for (T& x : f) x -= constant;
  return difference(f, u);
}

TYPED_TEST(PdeSolver, SphereWithSecondOrder) {
  for_each_width([&] {
    for (const int threads : {1, 4, 7})
      for (const bool whole : {false, true})
        for (const double q : {0.0, 1.5}) {
          const Threads use(threads);
          const double coarse = sphere_error<TypeParam>(12, whole, q), fine = sphere_error<TypeParam>(36, whole, q);
          EXPECT_LT(coarse, 0.05) << whole << q;
          // From 12 to 36 intervals the step shrinks 3 times along the longitude and 37 / 13 = 2.8
          // times along the angle, so an error of second order falls 8 to 9 times. Asking for 6
          // leaves some room, while an error of first order would fall about 3 times and fail.
          EXPECT_LT(fine, coarse / 6) << whole << q;
        }
  });
}

// With q < 0 the system of a mode may have singular leading parts, and yet a good solution.
TYPED_TEST(PdeSolver, SingularPartsOfSolvableSystems) {
  using T = TypeParam;
  const double lower[] = {0, 0, 0};
  // What -Laplace makes of a wave that turns by `angle` from point to point, with steps of 0.1: 4
  // / 0.1^2 sin^2(angle / 2). wave(pi / 3) is 100 and wave(pi / 6) about 26.8.
  const auto wave = [](double angle) { return 400 * std::sin(angle / 2) * std::sin(angle / 2); };
  for (const std::string along : {"dd", "dn", "nd", "nn", "pp"})
    for (const bool mesh : {false, true}) {
      if (mesh && sizeof(T) == 8) continue;
      const bool start = along[0] != 'd';
      // With a free start the k-th leading determinant goes as cos(k angle), zero for k = 3 at pi
      // / 6. With a fixed one it goes as sin((k + 1) angle), zero for k = 2 at pi / 3. The 14
      // intervals fit no such wave, so the whole system can still be solved.
      const double angle = start ? M_PI / 6 : M_PI / 3;  // the first three or two equations lose it
      // The other directions have 6 intervals and fixed ends, so their longest wave turns by pi /
      // 6 a step. q takes away its value, once in a plane and twice in space, and then that of
      // `angle`: about -126.8 for "dd" in a plane.
      const double q = -wave(angle) - wave(M_PI / 6) - (mesh ? wave(M_PI / 6) : 0);
      // Box is not asked for varying steps: set_mesh below gets equal ones, so that the formula
      // for the waves holds there too.
      Box<T> box(mesh ? 14 : 6, mesh ? 6 : 14, mesh ? 6 : 0, mesh ? along + "dddd" : "dd" + along, q);
      const double end[] = {0.1 * box.n[0], 0.1 * box.n[1], 0.1 * box.n[2]};
      ozr_pde* pde = nullptr;
      ozr_pde_create(&pde, precision<T>, box.rank, box.n.data(), lower, end, box.boundary.c_str());
      ozr_pde_set_coefficient(pde, q);
      if (mesh) ozr_pde_set_mesh(pde, box.axis[0].data());
      ASSERT_EQ(ozr_pde_commit(pde), 0);
      EXPECT_LT(box.error(pde), tolerance<T>(1000)) << along << mesh;
      ozr_pde_free(pde);
    }
}

// The same for the constant mode: its first equation loses the diagonal.
TYPED_TEST(PdeSolver, SingularPartsOfTheConstantMode) {
  using T = TypeParam;
  const int64_t n[] = {6, 5, 5};
  const double lower[] = {0, 0, 0}, upper[] = {6, 5, 5}, mesh[] = {0, 1, 2, 3, 4, 5, 6};
  for (const bool sphere : {true, false}) {
    if (!sphere && sizeof(T) == 8) continue;
    // With unit steps the constant mode has 1 + 1 + q = 0 on its diagonal. On the sphere the angle
    // has 5 steps of h = pi / 5, and q is -4 / h^2, which does the same at the pole.
    const double q = sphere ? -100 / (M_PI * M_PI) : -2;
    ozr_pde* pde = nullptr;
    if (sphere) ozr_pde_create_sphere(&pde, precision<T>, n, nullptr, nullptr);
    else ozr_pde_create(&pde, precision<T>, 3, n, lower, upper, "ppnnnn");
    if (!sphere) ozr_pde_set_mesh(pde, mesh);
    ozr_pde_set_coefficient(pde, q);
    ASSERT_EQ(ozr_pde_commit(pde), 0);
    // A constant has no differences, so f = q must give u = 1. Free ends without sides have slope
    // zero.
    std::vector<T> grid(7 * 6 * (sphere ? 1 : 6), static_cast<T>(q));
    EXPECT_EQ(ozr_pde_solve(pde, grid.data(), nullptr), 0) << sphere;
    EXPECT_LT(difference(grid, std::vector<T>(grid.size(), 1)), tolerance<T>(100)) << sphere;
    ozr_pde_free(pde);
  }
}

// The points without a mode have systems too, which q must not make singular.
TYPED_TEST(PdeSolver, SingularSystemsWithoutAMode) {
  using T = TypeParam;
  const int64_t n[] = {3, 3};
  const double lower[2] = {}, upper[] = {3, 3};
  ozr_pde* pde = nullptr;
  ozr_pde_create(&pde, precision<T>, 2, n, lower, upper, "dddd");
  // Unit steps and zeros at all ends leave 2 by 2 unknowns, equal by symmetry: (4 - 5) u - 2 u = 3
  // gives u = -1.
  ozr_pde_set_coefficient(pde, -5);
  ozr_pde_commit(pde);
  std::vector<T> grid(16, 3);  // each of the four unknowns has two of them beside it
  EXPECT_EQ(ozr_pde_solve(pde, grid.data(), nullptr), 0);
  for (const int inner : {5, 6, 9, 10}) EXPECT_NEAR(grid[inner], -1, tolerance<T>(10));
  ozr_pde_free(pde);
}

// One problem has one answer, on any number of threads to the last bit.
TYPED_TEST(PdeSolver, NeitherThreadsNorUnitsMatter) {
  using T = TypeParam;
  const struct {
    const char* boundary;
    double q;
    bool mesh;
  } cases[] = {{"ppdn", -32, false},  {"dnnd", 3, false},      {"sphere", 1, false},
               {"ddndnn", -9, false}, {"ppddnd", 0, true},     {"nnnddd", 0, true},
               {"ddppnn", -5, true},  {"nnppnn", 1e-17, true}, {"ppppnn", 1e-17, true}};
  for (const auto& c : cases) {
    const std::string boundary = c.boundary;
    const bool sphere = boundary == "sphere";
    const int rank = sphere ? 2 : static_cast<int>(boundary.size()) / 2;
    if (c.mesh && sizeof(T) == 8) continue;
    const int64_t n[] = {rank == 2 ? 50 : 12, 18, 14};
    const int64_t points = (n[0] + 1) * (n[1] + 1) * (rank == 2 ? 1 : n[2] + 1);
    // Solves a box whose lengths are multiplied by `unit`. With the same f and with q / unit^2 the
    // solution grows by unit^2, which is divided out at the end, so that every unit should give
    // the same numbers.
    const auto solve = [&](int threads, double unit) {
      const Threads use(threads);
      const double lower[3] = {}, upper[] = {1.7 * unit, unit, unit};
      std::vector<double> mesh;
      // Steps are at least 1 - 0.6 sin(0.5) = 0.71 units, so the points rise.
      for (int64_t i = 0; i <= n[0]; ++i) mesh.push_back(unit * (i + 0.3 * std::sin(static_cast<double>(i))));
      std::vector<T> grid;
      // Rough values between 1 and 3 that are the same at every call, as a comparison to the last
      // bit needs.
      for (int64_t i = 0; i < points; ++i) grid.push_back(std::sin(T(i * i % 1009)) + 2);
      ozr_pde* pde = nullptr;
      if (sphere) ozr_pde_create_sphere(&pde, precision<T>, n, nullptr, nullptr);
      else ozr_pde_create(&pde, precision<T>, rank, n, lower, upper, c.boundary);
      if (c.mesh) ozr_pde_set_mesh(pde, mesh.data());
      ozr_pde_set_coefficient(pde, c.q / unit / unit);
      ozr_pde_commit(pde);
      EXPECT_EQ(ozr_pde_solve(pde, grid.data(), nullptr), 0) << c.boundary << unit;
      ozr_pde_free(pde);
      for (T& u : grid) u = static_cast<T>(u / unit / unit);
      return grid;
    };
    const std::vector<T> expected = solve(1, 1);
    // Equality, not a tolerance: a sum split up by the number of threads could already fail here.
    for (const int threads : {2, 3, 7}) EXPECT_EQ(solve(threads, 1), expected) << c.boundary << threads;
    // A sphere has no lengths to scale.
    if (sphere) continue;
    EXPECT_LT(difference(solve(1, 0x1p-30), expected), tolerance<T>(10)) << c.boundary << c.q;
  }
}

// Where u is given nowhere its mean is that of f / q.
TYPED_TEST(PdeSolver, SmallCoefficients) {
  using T = TypeParam;
  // With steps of 0.01 the largest value of a wave in one direction is 4 / 0.01^2 = 40000. Added
  // to that, q is rounded away in either precision, so a solver that sees q only through such sums
  // loses the mean.
  const T q = sizeof(T) == 4 ? T(0.001) : T(1e-13);
  const int64_t n[] = {100, 100, 10};
  const double lower[] = {0, 0, 0}, upper[] = {1, 1, 0.1};
  for (const char* boundary : {"nnnn", "nnpp", "ppppnn", "whole sphere"}) {
    ozr_pde* pde = nullptr;
    // Half the letters is the rank. The 12 letters of "whole sphere" give 6, which no box has, and
    // so select the sphere.
    const int rank = std::string(boundary).size() / 2;
    if (rank <= 3) ozr_pde_create(&pde, precision<T>, rank, n, lower, upper, boundary);
    else ozr_pde_create_sphere(&pde, precision<T>, n, nullptr, nullptr);
    ozr_pde_set_coefficient(pde, q);
    ASSERT_EQ(ozr_pde_commit(pde), 0);
    std::vector<T> grid(101 * 101 * (rank == 3 ? 11 : 1), q);
    EXPECT_EQ(ozr_pde_solve(pde, grid.data(), nullptr), 0) << boundary;
    EXPECT_LT(difference(grid, std::vector<T>(grid.size(), 1)), tolerance<T>(10)) << boundary;
    ozr_pde_free(pde);
  }
}

// No coefficient is set and no value is given, so only a right side of mean zero has a solution.
// The solver must report success and return zeros, not some other constant.
TEST(PdeSolver, UnbalancedRightSideIsBalanced) {
  const int64_t n[] = {8, 9};
  const double lower[] = {0, 0}, upper[] = {1, 1};
  for (const char* boundary : {"nnnn", "ppnn"}) {
    ozr_pde* pde = nullptr;
    ozr_pde_create(&pde, OZR_PDE_DOUBLE, 2, n, lower, upper, boundary);
    ozr_pde_commit(pde);
    std::vector<double> grid(90, 5.0);  // no solution as it stands; without its mean it is zero
    EXPECT_EQ(ozr_pde_solve(pde, grid.data(), nullptr), 0);
    for (const double x : grid) EXPECT_NEAR(x, 0, 1e-13);
    ozr_pde_free(pde);
  }
}

TEST(PdeSolver, Refusals) {
  const int64_t n[] = {8, 8}, odd[] = {7, 8}, one[] = {8, 1}, endless[] = {int64_t{1} << 62, 8};
  const double lower[] = {0, 0}, upper[] = {1, 1};
  ozr_pde* pde = nullptr;
  const auto create = [&](const int64_t* intervals, const double* end, const char* boundary) {
    return ozr_pde_create(&pde, OZR_PDE_DOUBLE, 2, intervals, lower, end, boundary);
  };
  // One letter too few, one too many, a period with only one end, and an unknown letter.
  for (const char* boundary : {"ddd", "ddddd", "pddd", "ddxd"})
    EXPECT_EQ(create(n, upper, boundary), OZR_PDE_INVALID_VALUE);
  EXPECT_EQ(create(odd, upper, "ppdd"), OZR_PDE_INVALID_VALUE);
  EXPECT_EQ(create(one, upper, "dddd"), OZR_PDE_INVALID_VALUE);
  // 2^62 intervals fit the type, but the number of points, over 9 * 2^62, does not.
  EXPECT_EQ(create(endless, upper, "dddd"), OZR_PDE_INVALID_VALUE);
  EXPECT_EQ(create(n, lower, "dddd"), OZR_PDE_INVALID_VALUE);
  // Any address but null will do: a create that fails has to overwrite it with null.
  pde = reinterpret_cast<ozr_pde*>(&pde);
  EXPECT_EQ(create(n, nullptr, "dddd"), OZR_PDE_NULL_ADDRESS);
  EXPECT_EQ(pde, nullptr);

  ASSERT_EQ(create(n, upper, "dddd"), 0);
  std::vector<double> grid(81, 1.0);
  EXPECT_EQ(ozr_pde_set_mesh(pde, grid.data()), OZR_PDE_INVALID_VALUE);
  EXPECT_EQ(ozr_pde_solve(pde, grid.data(), nullptr), OZR_PDE_NOT_COMMITTED);
  const int64_t blocks = ozr_core_switches()->live_blocks;
  ASSERT_EQ(ozr_pde_commit(pde), 0);
  // A new coefficient takes back the commit: the next solve is refused, and the blocks of the
  // commit are gone, as the count shows.
  ozr_pde_set_coefficient(pde, 1);
  EXPECT_EQ(ozr_pde_solve(pde, grid.data(), nullptr), OZR_PDE_NOT_COMMITTED);
  EXPECT_EQ(ozr_core_switches()->live_blocks, blocks);
  const Switch fail(&core::Switches::fail_allocation, 1);
  EXPECT_EQ(ozr_pde_commit(pde), OZR_PDE_NO_MEMORY);
  ozr_pde_free(pde);
}

// Whichever thread finds none.
TEST(PdeSolver, LeavesTheGridAloneWithoutMemory) {
  const Threads use(3);
  // Planes leave the third number zero, which also selects rank 2 below. 600 intervals in x mark
  // the case with a mesh.
  const struct {
    const char* boundary;
    int64_t n[3];
  } cases[] = {{"ddnn", {20, 600}}, {"sphere", {20, 600}}, {"ppnddd", {20, 12, 600}}, {"ddppnn", {600, 12, 20}}};
  for (const auto& c : cases) {
    const std::string boundary = c.boundary;
    const double lower[3] = {}, upper[] = {1, 1, 1};
    std::vector<double> mesh;
    for (int64_t i = 0; i <= c.n[0]; ++i) mesh.push_back(1.0 * i);
    const auto before = random_vector<float>((c.n[0] + 1) * (c.n[1] + 1) * (c.n[2] + 1), 1);
    // Solves with a fresh pde and lets allocation number `failing` after the commit fail; 0 lets
    // all pass. The counter runs down, so if it is still positive at the end, the solve never came
    // to that allocation. The pair is built while `fail` is in scope and the counter can still be
    // read.
    const auto solve = [&](int64_t failing, std::vector<float>& grid) {
      ozr_pde* pde = nullptr;
      if (boundary == "sphere") ozr_pde_create_sphere(&pde, OZR_PDE_SINGLE, c.n, nullptr, nullptr);
      else ozr_pde_create(&pde, OZR_PDE_SINGLE, c.n[2] ? 3 : 2, c.n, lower, upper, c.boundary);
      if (c.n[0] == 600) ozr_pde_set_mesh(pde, mesh.data());
      EXPECT_EQ(ozr_pde_commit(pde), 0);
      const Switch fail(&core::Switches::fail_allocation, failing);
      const int32_t status = ozr_pde_solve(pde, grid.data(), nullptr);
      ozr_pde_free(pde);
      return std::pair(status, ozr_core_switches()->fail_allocation > 0);
    };
    auto due = before;
    ASSERT_EQ(solve(0, due).first, 0);
    int refused = 0, solved = 0;
    // Each pass fails the next allocation, 1, 2, 3 and so on, until a solve ends before it reaches
    // the chosen one.
    for (bool all_passed = false; !all_passed;) {
      auto grid = before;
      const auto [status, passed] = solve(refused + solved + 1, grid);
      EXPECT_EQ(status, status ? OZR_PDE_NO_MEMORY : 0) << c.boundary;
      // No half-done grid is allowed: it is the input bit for bit after a refusal, else the very
      // answer of the run with all its memory.
      EXPECT_EQ(grid, status ? before : due) << c.boundary;
      status ? ++refused : ++solved;
      all_passed = passed;
    }
    EXPECT_GT(refused, 0) << c.boundary;
    // The last pass, in which nothing failed, is among the solved ones, so at least three others
    // must succeed although an allocation failed.
    EXPECT_GT(solved, 3) << c.boundary << ": threads can do with the memory of others";
  }
}

// The long waves along the wide sides differ from a constant by less than the precision can tell beside 2. Turned by a
// right angle, where another direction is solved for them, the box has the same solution.
TYPED_TEST(PdeSolver, FlatBoxes) {
  using T = TypeParam;
  // In single precision, sides of 100 and 1 with 256 intervals each give the longest wave along x
  // the value 4 sin^2(pi / 512) / 100^2 = 1.5e-8 in units of the y steps, and 2 + 1.5e-8 rounds to
  // 2.
  const double flat = sizeof(T) == 4 ? 100 : 1e5;
  const struct {
    std::string boundary;
    int64_t n[2];
    double wide;
  } cases[] = {{"ddpp", {256, 256}, flat},
               {"ddnn", {256, 256}, flat},
               {"ddpp", {256, 256}, 10},
               {"dnnn", {256, 256}, flat},
               {"dndd", {64, 1000}, 1}};
  const Threads use(3);
  for (const auto& c : cases) {
    const int64_t nx = c.n[0], ny = c.n[1];
    // `turned` exchanges the intervals, the lengths and the pairs of ends and fills the grid
    // transposed, so that both calls state one problem. The answer is transposed back for the
    // comparison.
    const auto solve = [&](bool turned) {
      const int64_t n[] = {turned ? ny : nx, turned ? nx : ny};
      const double lower[2] = {}, upper[] = {turned ? 1 : c.wide, turned ? c.wide : 1};
      const std::string ends = turned ? c.boundary.substr(2) + c.boundary.substr(0, 2) : c.boundary;
      Dense<T> grid(n[0] + 1, n[1] + 1);
      for (int64_t j = 0; j <= ny; ++j)
        for (int64_t i = 0; i <= nx; ++i) (turned ? grid(j, i) : grid(i, j)) = std::sin(3.0 * i / nx - 1);
      ozr_pde* pde = nullptr;
      ozr_pde_create(&pde, precision<T>, 2, n, lower, upper, ends.c_str());
      ozr_pde_commit(pde);
      EXPECT_EQ(ozr_pde_solve(pde, grid.ptr(), nullptr), 0) << ends;
      ozr_pde_free(pde);
      return turned ? apply('T', grid) : grid;
    };
    EXPECT_LT(difference(solve(false), solve(true)), tolerance<T>(300)) << c.boundary << c.wide;
  }
}

// The longest wave of a fine grid: its own value is a tiny part of the largest one.
TEST(PdeSolver, LongPeriodsKeepTheirDigits) {
  const int64_t n[] = {50000, 2};
  // root^2 = 4 n^2 sin^2(pi / n) belongs to one full wave along x: about 39.5, beside a largest
  // value of 4 n^2 = 1e10. With q = 1 the answer is f / (root^2 + 1).
  const double lower[2] = {}, upper[] = {1, 1}, root = 2 * n[0] * std::sin(M_PI / n[0]);
  std::vector<double> grid, expected;
  // Three equal rows, so that y with its free ends adds nothing.
  for (int64_t i = 0; i < 3 * (n[0] + 1); ++i) grid.push_back(std::sin(2 * M_PI * (i % (n[0] + 1)) / n[0]));
  for (const double f : grid) expected.push_back(f / (root * root + 1));
  ozr_pde* pde = nullptr;
  ozr_pde_create(&pde, OZR_PDE_DOUBLE, 2, n, lower, upper, "ppnn");
  ozr_pde_set_coefficient(pde, 1);
  ozr_pde_commit(pde);
  EXPECT_EQ(ozr_pde_solve(pde, grid.data(), nullptr), 0);
  EXPECT_LT(difference(grid, expected), 1e-14);
  ozr_pde_free(pde);
}

// The square of a step need not be in range. Lengths, u and 1 / f are scaled alike.
TYPED_TEST(PdeSolver, BoxesOfAnySize) {
  using T = TypeParam;
  // With f = 1 / size, the given value `size` and the slope 1, u is `size` times the answer for
  // the unit box. Dividing by it makes all exponents comparable.
  const auto solve = [](int exponent) {
    const int64_t n[] = {32, 32};
    const double lower[2] = {}, size = std::ldexp(1, exponent), upper[] = {size, size};
    std::vector<T> grid(33 * 33, T(1 / size)), side(33, T(size)), slope(33, 1);
    const void* const sides[] = {side.data(), slope.data(), nullptr, nullptr};
    ozr_pde* pde = nullptr;
    ozr_pde_create(&pde, precision<T>, 2, n, lower, upper, "dndd");
    ozr_pde_commit(pde);
    EXPECT_EQ(ozr_pde_solve(pde, grid.data(), sides), 0);
    ozr_pde_free(pde);
    for (T& u : grid) u /= T(size);
    return grid;
  };
  // This is 76 in single precision: 2^76 is in range, but its square 2^152 and the inverse of that
  // are not.
  const int far = std::numeric_limits<T>::max_exponent * 6 / 10;
  for (const int exponent : {far, -far}) EXPECT_LT(difference(solve(exponent), solve(0)), tolerance<T>()) << exponent;
}

}  // namespace
}  // namespace ozr::test
