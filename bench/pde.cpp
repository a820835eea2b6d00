// Poisson problems on one core and on all, in grid points a second.
#include "ozr/pde.h"

#include "bench/support.h"

namespace {

// Only the first rank entries of intervals count. boundary has two letters for each dimension, so
// "ddnnpp" goes with rank 3.
struct Shape {
  const char* name;
  int32_t rank;
  int64_t intervals[3];
  const char* boundary;
};

void solve(benchmark::State& state, const Shape& shape) {
  const ozr::bench::Threads use(static_cast<int>(state.range(0)));
  const double lower[] = {0, 0, 0}, upper[] = {1, 1, 1};
  ozr_pde* pde;
  ozr_pde_create(&pde, OZR_PDE_DOUBLE, shape.rank, shape.intervals, lower, upper, shape.boundary);
  if (ozr_pde_commit(pde) != OZR_PDE_SUCCESS) return state.SkipWithError("commit failed");
  int64_t points = 1;
  // A dimension with n intervals has n + 1 grid points, both ends included: 1024 x 1024 intervals
  // make 1025 * 1025 = 1,050,625 points, which size the grid and the reported rate.
  for (int d = 0; d < shape.rank; ++d) points *= shape.intervals[d] + 1;
  std::vector<double> grid(points);  // zeros stay zeros
  for (auto _ : state) ozr_pde_solve(pde, grid.data(), nullptr);
  state.SetItemsProcessed(state.iterations() * points);
  ozr_pde_free(pde);
}

const Shape shapes[] = {
    {"1024 x 1024", 2, {1024, 1024}, "dddd"},
    {"128 x 128 x 128", 3, {128, 128, 128}, "ddnnpp"},
};

}  // namespace

int main(int count, char** arguments) { ozr::bench::run_all(count, arguments, shapes, solve); }
