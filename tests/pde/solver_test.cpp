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

template <class T>
struct Box {
  int rank;
  std::string boundary;
  double q;
  std::vector<int64_t> n;
  std::vector<double> axis[3];  // points
  std::vector<T> u, f;
  std::vector<T> side[6];

  Box(int64_t nx, int64_t ny, int64_t nz, const std::string& ends, double coefficient, bool mesh = false)
      : rank(nz ? 3 : 2), boundary(ends), q(coefficient), n{nx, ny, nz} {
    int64_t size = 1;
    for (int d = 0; d < 3; ++d) {
      for (int64_t i = 0; i <= n[d]; ++i) axis[d].push_back(0.1 * i + (mesh && d == 0 ? 0.03 * std::sin(2.0 * i) : 0));
      size *= n[d] + 1;
    }
    u = random_vector<T>(size, 5);
    each([&](int64_t at, const int64_t(&i)[3]) {
      int64_t original = at;
      for (int d = 0; d < rank; ++d)
        if (i[d] == n[d] && periodic(d)) original -= n[d] * step(d);
      u[at] = u[original];
    });
    for (int s = 0; s < 2 * rank; ++s) side[s] = random_vector<T>(size, 10 + s);
    f.resize(size);
    each([&](int64_t at, const int64_t(&i)[3]) {
      double sum = q * u[at];
      for (int d = 0; d < rank; ++d) sum -= second_difference(at, i, d);
      f[at] = sum;
      for (int d = 0; d < rank; ++d)
        for (const int end : {0, 1})
          if (i[d] == end * n[d] && boundary[2 * d + end] == 'd') {
            side[2 * d + end][on_side(i, d)] = u[at];
            f[at] = 1e3;  // not used
          }
    });
  }

  bool periodic(int d) const { return boundary[2 * d] == 'p'; }
  bool singular() const { return q == 0 && boundary.find('d') == std::string::npos; }
  int64_t step(int d) const { return d == 0 ? 1 : d == 1 ? n[0] + 1 : (n[0] + 1) * (n[1] + 1); }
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

  double second_difference(int64_t at, const int64_t (&i)[3], int d) const {
    const int64_t k = i[d], last = n[d], s = step(d);
    const auto width = [&](int64_t j) { return axis[d][j + 1] - axis[d][j]; };
    const bool wraps = periodic(d);
    double left = width(k > 0 ? k - 1 : wraps ? last - 1 : 0), right = width(k < last ? k : wraps ? 0 : last - 1);
    double before, after;
    if (k > 0) before = u[at - s];
    else before = wraps ? u[at + (last - 1) * s] : u[at + s] + 2 * left * side[2 * d][on_side(i, d)];
    if (k < last) after = u[at + s];
    else after = wraps ? u[at - (last - 1) * s] : u[at - s] + 2 * right * side[2 * d + 1][on_side(i, d)];
    return 2 / (left + right) * ((after - u[at]) / right - (u[at] - before) / left);
  }

  double error(ozr_pde* pde) {
    const void* sides[6];
    for (int s = 0; s < 6; ++s) sides[s] = side[s].data();
    std::vector<T> found = f;
    if (ozr_pde_solve(pde, found.data(), sides) != OZR_PDE_SUCCESS) return std::numeric_limits<double>::infinity();
    if (singular()) {
      const T constant = found[0] - u[0];
      for (T& x : found) x -= constant;
    }
    return difference(found, u);
  }
};

template <class T>
void all_conditions(int64_t nx, int64_t ny, int64_t nz, bool mesh) {
  const std::string pairs[] = {"dd", "dn", "nd", "nn", "pp"};
  const double lower[] = {0, 0, 0}, upper[] = {0.1 * nx, 0.1 * ny, 0.1 * nz};
  for (const auto& x : pairs)
    for (const auto& y : pairs)
      for (const auto& z : pairs)
        for (const double q : {0.0, 0.7}) {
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
TYPED_TEST_SUITE(PdeSolver, Precisions);

TYPED_TEST(PdeSolver, Plane) {
  for_each_width([&] {
    const Road team("pde.team");
    all_conditions<TypeParam>(22, 18, 0, false);
    EXPECT_GT(team.runs(), 0);
  });
}
TYPED_TEST(PdeSolver, Space) { all_conditions<TypeParam>(6, 14, 12, false); }
TEST(PdeSolver, SpaceWithVaryingSteps) { all_conditions<float>(8, 6, 12, true); }

// u = cos(latitude angle) + sin(latitude angle) cos(longitude), with -Laplace(u) = 2 u.
template <class T>
double sphere_error(int64_t n, bool whole, double q) {
  const int64_t intervals[] = {n, n + 1};
  const double part_lower[] = {0.3, 0.5}, part_upper[] = {2.5, 2.0};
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
      f.push_back((2 + q) * value);
      if (i == 0) side[0].push_back(value);
      if (i == n) side[1].push_back(value);
      if (j == 0) side[2].push_back(value);
      if (j == n + 1) side[3].push_back(value);
    }
  const void* const sides[] = {side[0].data(), side[1].data(), side[2].data(), side[3].data()};
  EXPECT_EQ(ozr_pde_solve(pde, f.data(), whole ? nullptr : sides), 0);
  ozr_pde_free(pde);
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
          EXPECT_LT(fine, coarse / 6) << whole << q;
        }
  });
}

// Where u is given nowhere its mean is that of f / q.
TEST(PdeSolver, SmallCoefficientsInSinglePrecision) {
  const int64_t n[] = {100, 100, 10};
  const double lower[] = {0, 0, 0}, upper[] = {1, 1, 0.1};
  for (const char* boundary : {"nnnn", "nnpp", "ppppnn", "whole sphere"}) {
    ozr_pde* pde = nullptr;
    const int rank = std::string(boundary).size() / 2;
    if (rank <= 3) ozr_pde_create(&pde, OZR_PDE_SINGLE, rank, n, lower, upper, boundary);
    else ozr_pde_create_sphere(&pde, OZR_PDE_SINGLE, n, nullptr, nullptr);
    ozr_pde_set_coefficient(pde, 0.001);
    ASSERT_EQ(ozr_pde_commit(pde), 0);
    std::vector<float> grid(101 * 101 * (rank == 3 ? 11 : 1), 0.001f);
    EXPECT_EQ(ozr_pde_solve(pde, grid.data(), nullptr), 0) << boundary;
    EXPECT_LT(difference(grid, std::vector<float>(grid.size(), 1)), 1e-5) << boundary;
    ozr_pde_free(pde);
  }
}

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
  for (const char* boundary : {"ddd", "ddddd", "pddd", "ddxd"})
    EXPECT_EQ(create(n, upper, boundary), OZR_PDE_INVALID_VALUE);
  EXPECT_EQ(create(odd, upper, "ppdd"), OZR_PDE_INVALID_VALUE);
  EXPECT_EQ(create(one, upper, "dddd"), OZR_PDE_INVALID_VALUE);
  EXPECT_EQ(create(endless, upper, "dddd"), OZR_PDE_INVALID_VALUE);
  EXPECT_EQ(create(n, lower, "dddd"), OZR_PDE_INVALID_VALUE);
  EXPECT_EQ(create(n, nullptr, "dddd"), OZR_PDE_NULL_ADDRESS);

  ASSERT_EQ(create(n, upper, "dddd"), 0);
  std::vector<double> grid(81, 1.0);
  EXPECT_EQ(ozr_pde_set_mesh(pde, grid.data()), OZR_PDE_INVALID_VALUE);
  EXPECT_EQ(ozr_pde_solve(pde, grid.data(), nullptr), OZR_PDE_NOT_COMMITTED);
  const int64_t blocks = ozr_core_switches()->live_blocks;
  ASSERT_EQ(ozr_pde_commit(pde), 0);
  for (int allocation = 1; allocation <= 3; ++allocation) {  // work arrays of the steps, memory of the transforms
    const Threads use(1);
    const Switch fail(&core::Switches::fail_allocation, allocation);
    EXPECT_EQ(ozr_pde_solve(pde, grid.data(), nullptr), OZR_PDE_FAILED) << allocation;
  }
  ozr_pde_set_coefficient(pde, 1);
  EXPECT_EQ(ozr_pde_solve(pde, grid.data(), nullptr), OZR_PDE_NOT_COMMITTED);
  EXPECT_EQ(ozr_core_switches()->live_blocks, blocks);
  const Switch fail(&core::Switches::fail_allocation, 1);
  EXPECT_EQ(ozr_pde_commit(pde), OZR_PDE_NO_MEMORY);
  ozr_pde_free(pde);
}

// The long waves along the wide sides differ from a constant by less than single precision can tell beside 2.
TEST(PdeSolver, FlatBoxesInSinglePrecision) {
  const struct {
    std::string boundary;
    int64_t n[3];
    double upper[3];
  } cases[] = {{"ddpp", {256, 256}, {100, 1}},       {"ddnn", {256, 256}, {100, 1}},
               {"ddpp", {256, 256}, {10, 1}},        {"ppnn", {256, 256}, {100, 1}},
               {"dndd", {64, 1000}, {1, 1}},         {"ddndpp", {32, 32, 64}, {100, 100, 1}},
               {"nnppnn", {32, 32, 64}, {100, 1, 1}}};
  const Threads use(3);
  for (const auto& c : cases) {
    const int rank = c.boundary.size() / 2;
    const double lower[3] = {};
    std::vector<double> exact((c.n[0] + 1) * (c.n[1] + 1) * (c.n[2] + 1));
    for (size_t at = 0; at < exact.size(); ++at) exact[at] = std::sin(3.0 * (at % (c.n[0] + 1)) / c.n[0] - 1);
    std::vector<float> found(exact.begin(), exact.end());
    const auto solve = [&](int32_t precision, void* grid) {
      ozr_pde* pde = nullptr;
      ozr_pde_create(&pde, precision, rank, c.n, lower, c.upper, c.boundary.c_str());
      ozr_pde_commit(pde);
      EXPECT_EQ(ozr_pde_solve(pde, grid, nullptr), 0) << c.boundary;
      ozr_pde_free(pde);
    };
    solve(OZR_PDE_DOUBLE, exact.data());
    solve(OZR_PDE_SINGLE, found.data());
    const double constant = c.boundary.find('d') == std::string::npos ? found[0] - exact[0] : 0;
    for (double& x : exact) x += constant;
    EXPECT_LT(difference(std::vector<double>(found.begin(), found.end()), exact), 3e-4) << c.boundary << c.upper[0];
  }
}

}  // namespace
}  // namespace ozr::test
