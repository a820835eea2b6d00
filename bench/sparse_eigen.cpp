// The 20 largest eigenvalues of a 3-D grid by Krylov-Schur, and of a smaller one by the contour road, with the share of
// the time that goes into sparse products.
//
//   bench_sparse_eigen [side of the grid] [side for the contour road]
#include "bench/beside_package.h"
#include "support/handles.h"

namespace {

using namespace ozr;
constexpr int wanted = 20;

// Another weight in each direction, so that no eigenvalue is multiple.
test::Csr<double, int32_t> grid(int side) {
  auto a = test::grid_laplacian<double, int32_t>(side, side, side);
  for (int i = 0; i < a.rows; ++i)
    for (int p = a.start[i]; p < a.start[i + 1]; ++p) {
      const int apart = std::abs(a.index[p] - i);
      a.value[p] *= apart == 0 ? 1.3436 : apart == 1 ? 1 : apart == side ? 1.3137 : 1.7171;
    }
  return a;
}

void measure(const char* name, int side, int method, bool singular) {
  const test::Stored<double, int32_t> a({}, grid(side));
  std::vector<double> e(wanted), res(wanted), x(size_t{wanted} * side * side * side), y(x.size() / wanted);
  int32_t pm[OZR_EIGEN_WORDS] = {0, 9, method, 3 * wanted, 0, 0, 1, 0, 0}, k = 0;
  std::atomic<int64_t>& steps = *ozr_core_road("eigen.step");
  steps = 0;
  int status;
  const double seconds = bench::seconds([&] {
    status = singular
                 ? ozr_sparse_d_svd_i4("L", "R", pm, a.handle, test::general, wanted, &k, e.data(), nullptr, x.data(),
                                       res.data())
                 : ozr_sparse_d_ev_i4("L", pm, a.handle, test::general, wanted, &k, e.data(), x.data(), res.data());
  });
  std::printf("%-20s %3d^3 %8.3f s  status %d  %2d pairs  residual %.1e", name, side, seconds, status, k,
              *std::max_element(res.begin(), res.end()));
  if (method == OZR_EIGEN_KRYLOV_SCHUR) {
    const auto [product] = bench::best_in_turns<1>(
        {[&] { ozr_sparse_d_mv_i4(OZR_SPARSE_PLAIN, 1, a.handle, test::general, x.data(), 0, y.data()); }}, 0);
    std::printf("  %ld products, %.0f %% of the time", steps.load(), 100 * steps.load() * product / seconds);
  }
  std::printf("\n");
}

}  // namespace

int main(int argc, char** argv) {
  const int side = argc > 1 ? std::atoi(argv[1]) : 50, small = argc > 2 ? std::atoi(argv[2]) : 20;
  for (const int threads : {bench::all_cores(), 1}) {
    const bench::Threads team(threads);
    std::printf("threads: %d\n", threads);
    measure("Krylov-Schur", side, OZR_EIGEN_KRYLOV_SCHUR, false);
    measure("contour", small, OZR_EIGEN_CONTOUR, false);
    measure("polynomial filter", small, OZR_EIGEN_CONTOUR, true);
  }
}
