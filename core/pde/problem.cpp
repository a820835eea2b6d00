// The functions of users: they check settings and keep them.
#include <algorithm>
#include <cmath>
#include <new>

#include "core/fft/stages.h"
#include "core/pde/solver.h"
#include "core/service/local_threads.h"
#include "core/service/regions.h"
#include "core/service/waking.h"
#include "ozr/pde.h"
#include "ozr/serv.h"

// The solver stays null until a commit succeeds, and each setter drops it again, so its presence
// alone tells ozr_pde_solve that it fits the problem beside it.
struct ozr_pde {
  ozr::pde::Problem problem;
  std::unique_ptr<ozr::pde::Solver> solver;
};

namespace ozr::pde {
namespace {

// Multiplied as doubles, since the interval counts are not yet checked when valid() calls this and
// an integer product could overflow.
double points(const Problem& p) {
  double all = 1;
  for (int d = 0; d < p.rank; ++d) all *= static_cast<double>(p.n[d]) + 1;
  return all;
}

// What one thread takes, as measured: within a factor of 1.3 for most.
double microseconds(const Problem& p) {
  // A line costs a fixed part plus a part for its length, shared among its n + 1 points. In single
  // precision a 64 by 64 Dirichlet grid, if large_factor is at most 1, takes 0.8 + 2 * (65 + 64) /
  // 65 = 4.77 ns a point, about 20 microseconds for 65 * 65 points.
  const double size = p.precision == OZR_PDE_DOUBLE ? 1.5 : 1;
  double a_point = 0.8 * size;  // nanoseconds of the tridiagonal systems
  for (int d = 0; d < p.rank - 1; ++d) {
    const auto n = static_cast<double>(p.n[d]);
    const double line = p.periodic(d) ? 15 + 0.35 * size * n : 65 + size * n;
    a_point += (fft::large_factor(p.n[d]) > 1 ? 4 : 2) * line / (n + 1);  // there and back
  }
  return 1e-3 * a_point * points(p);
}

// Threads exchange the whole grid before the systems and after them, so that fewer are sooner done with a small one.
int64_t useful_threads(const Problem& p, double microseconds) {
  constexpr int64_t least_each = 6;  // planes or lines
  // That is rank - 1 transforms, one solve and rank - 1 transforms back, with the weighing of the
  // circles added on a sphere: 5 in space, 4 on a sphere.
  const double steps = 2 * p.rank - 1 + p.sphere;
  const int64_t threads = ozr_serv_get_max_threads();
  if (threads == 1 || !ozr_serv_get_dynamic()) return threads;
  return core::useful_threads(std::min(threads, std::max<int64_t>((p.n[p.rank - 1] + 1) / least_each, 1)), microseconds,
                              {.late = 18 + 3 * steps, .regions = steps});
}

bool valid(const Problem& p) {
  if (p.precision != OZR_PDE_SINGLE && p.precision != OZR_PDE_DOUBLE) return false;
  constexpr double most_points = 0x1p56;  // more than any memory holds; sizes in bytes stay far from overflow
  for (int d = 0; d < p.rank; ++d) {
    for (const End end : p.ends[d])
      if (end != End::dirichlet && end != End::neumann && end != End::periodic) return false;
    if ((p.ends[d][0] == End::periodic) != (p.ends[d][1] == End::periodic)) return false;
    // The solver reads two intervals next to an end, and a period gets a plan of n / 2, which
    // would lose a point if n were odd.
    if (p.n[d] < 2 || (p.periodic(d) && p.n[d] % 2 != 0)) return false;
    // The negated comparison also turns away NaN. The difference is tested because it can overflow
    // while both bounds are finite.
    if (!(p.lower[d] < p.upper[d]) || !std::isfinite(p.upper[d] - p.lower[d])) return false;
  }
  return points(p) <= most_points;
}

int32_t create(ozr_pde** pde, const Problem& problem) {
  if (!valid(problem)) return OZR_PDE_INVALID_VALUE;
  *pde = new (std::nothrow) ozr_pde{problem, nullptr};
  return *pde ? OZR_PDE_SUCCESS : OZR_PDE_NO_MEMORY;
}

}  // namespace
}  // namespace ozr::pde

using namespace ozr::pde;

extern "C" int32_t ozr_pde_create(ozr_pde** pde, int32_t precision, int32_t rank, const int64_t* intervals,
                                  const double* lower, const double* upper, const char* boundary) {
  if (pde) *pde = nullptr;  // callers may release it after any error
  if (!pde || !intervals || !lower || !upper || !boundary) return OZR_PDE_NULL_ADDRESS;
  if (rank < 2 || rank > 3) return OZR_PDE_INVALID_VALUE;
  Problem p{precision, rank};
  std::copy_n(intervals, rank, p.n);
  std::copy_n(lower, rank, p.lower);
  std::copy_n(upper, rank, p.upper);
  // Two letters a direction, lower end first: "ppdn" makes direction 0 periodic and direction 1
  // Dirichlet below, Neumann above. The terminator of a short string ends the loop before anything
  // behind it is read; a letter left over fails after the loop.
  for (int e = 0; e < 2 * rank; ++e, ++boundary) {
    if (!*boundary) return OZR_PDE_INVALID_VALUE;
    p.ends[e / 2][e % 2] = static_cast<End>(*boundary);
  }
  return *boundary ? OZR_PDE_INVALID_VALUE : create(pde, p);
}

extern "C" int32_t ozr_pde_create_sphere(ozr_pde** pde, int32_t precision, const int64_t* intervals,
                                         const double* lower, const double* upper) {
  if (pde) *pde = nullptr;
  if (!pde || !intervals || !lower != !upper) return OZR_PDE_NULL_ADDRESS;
  Problem p{precision, 2, true};
  std::copy_n(intervals, 2, p.n);
  std::fill_n(&p.ends[0][0], 4, End::dirichlet);
  if (lower) {
    // The circles must stay off the poles, where the sine is zero and the solver would divide by
    // its square. NaN fails here too; that lower is below upper is left to valid().
    if (!(lower[1] > 0 && upper[1] < M_PI && upper[0] - lower[0] <= 2 * M_PI)) return OZR_PDE_INVALID_VALUE;
    std::copy_n(lower, 2, p.lower);
    std::copy_n(upper, 2, p.upper);
  } else {
    // Direction 1 keeps its Dirichlet ends, but whole_sphere() now holds and the solver takes them
    // for poles without given values.
    p.upper[0] = 2 * M_PI, p.upper[1] = M_PI;
    p.ends[0][0] = p.ends[0][1] = End::periodic;
  }
  return create(pde, p);
}

extern "C" void ozr_pde_free(ozr_pde* pde) { delete pde; }

extern "C" int32_t ozr_pde_set_coefficient(ozr_pde* pde, double q) {
  if (!pde) return OZR_PDE_NULL_ADDRESS;
  if (!std::isfinite(q)) return OZR_PDE_INVALID_VALUE;
  pde->solver.reset();
  pde->problem.q = q;
  return OZR_PDE_SUCCESS;
}

extern "C" int32_t ozr_pde_set_mesh(ozr_pde* pde, const double* points) {
  if (!pde || !points) return OZR_PDE_NULL_ADDRESS;
  Problem& p = pde->problem;
  const double* const end = points + p.n[0] + 1;
  // Looks for a neighbouring pair that does not rise strictly, so equal points and NaN are refused
  // as well.
  const bool rising = std::adjacent_find(points, end, [](double a, double b) { return !(a < b); }) == end;
  if (p.rank != 3 || p.precision != OZR_PDE_SINGLE || !rising || !std::isfinite(end[-1] - points[0]))
    return OZR_PDE_INVALID_VALUE;
  // Dropped before the copy: if memory runs out below, the handle needs a new commit.
  pde->solver.reset();
  try {
    p.mesh.assign(points, end);
  } catch (const std::bad_alloc&) {
    return OZR_PDE_NO_MEMORY;
  }
  return OZR_PDE_SUCCESS;
}

extern "C" int32_t ozr_pde_commit(ozr_pde* pde) {
  if (!pde) return OZR_PDE_NULL_ADDRESS;
  pde->solver.reset();
  try {
    const Problem& p = pde->problem;
    // A null result and std::bad_alloc both leave the solver null, which the return below reports;
    // the exception must not pass through the C interface.
    pde->solver = p.precision == OZR_PDE_DOUBLE ? make_solver<double>(p) : make_solver<float>(p);
  } catch (const std::bad_alloc&) {
  }
  return pde->solver ? OZR_PDE_SUCCESS : OZR_PDE_NO_MEMORY;
}

extern "C" int32_t ozr_pde_solve(const ozr_pde* pde, void* grid, const void* const* sides) {
  if (!pde || !grid) return OZR_PDE_NULL_ADDRESS;
  if (!pde->solver) return OZR_PDE_NOT_COMMITTED;
  const double alone = microseconds(pde->problem);
  const int64_t threads = useful_threads(pde->problem, alone);
  const ozr::LocalThreads team(threads);
  const ozr::core::AloneAfterPause pause(threads, alone);
  return pde->solver->solve(grid, sides);
}
