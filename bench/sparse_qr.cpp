// The phases of the sparse QR on one thread and on all, for gradients on grids; and one dense front of about the size
// of their largest, beside geqrf. Times are the best of several.
//
//   bench_sparse_qr [side of the square] [side of the cube] [seconds a line]
#include "support/sparse_qr.h"

#include "bench/beside_package.h"
#include "ozr/lapack.h"

namespace {

using namespace ozr;
using Qr = test::SparseQr<double, int32_t>;
using Stored = test::Stored<double, int32_t>;

void grid(int side, int dimensions, double budget) {
  const auto matrix = test::grid_gradient<double, int32_t>(side, dimensions, 0.1);
  const Stored a({}, matrix);
  std::vector<double> b = test::random_vector<double>(matrix.rows), x(matrix.columns);
  for (const int count : {1, bench::all_cores()}) {
    const bench::Threads threads(count);
    const auto best = bench::best_in_turns<3>(
        {[&] { Qr::reorder(a.handle, test::general); }, [&] { Qr::factorize(a.handle, nullptr); },
         [&] { Qr::solve(OZR_SPARSE_PLAIN, a.handle, nullptr, OZR_SPARSE_BY_COLUMNS, 1, x.data(), 0, b.data(), 0); }},
        budget);
    std::printf("%4d^%d, %2d threads: reorder %7.1f ms  factorize %7.1f ms  solve %6.1f ms\n", side, dimensions, count,
                best[0] * 1e3, best[1] * 1e3, best[2] * 1e3);
  }
}

void dense_front(int64_t m, int64_t n, double budget) {
  const auto matrix = test::random_sparse<double, int32_t>(m, n, 1.0);
  const Stored a({}, matrix);
  Qr::reorder(a.handle, test::general);
  const test::Dense<double> dense = matrix.dense();
  std::vector<double> copy, tau(n), work(m * n);
  const auto geqrf = [&] {
    int64_t room = work.size(), info = 0;
    copy = dense.data;
    ozr_lapack_dgeqrf(&m, &n, copy.data(), &m, tau.data(), work.data(), &room, &info);
  };
  const double operations = 2e-9 * n * n * (m - n / 3.0);
  for (const int count : {1, bench::all_cores()}) {
    const bench::Threads threads(count);
    const auto best = bench::best_in_turns<2>({[&] { Qr::factorize(a.handle, nullptr); }, geqrf}, budget);
    std::printf("front of %d x %d, %2d threads: %6.1f Gflop/s with assembly and storing, geqrf %6.1f\n", int(m), int(n),
                count, operations / best[0], operations / best[1]);
  }
}

}  // namespace

int main(int argc, char** argv) {
  const int square = argc > 1 ? std::atoi(argv[1]) : 500, cube = argc > 2 ? std::atoi(argv[2]) : 36;
  const double budget = argc > 3 ? std::atof(argv[3]) : 1;
  grid(square, 2, budget);
  grid(cube, 3, budget);
  dense_front(2 * cube * cube, cube * cube, budget);
}
