// Matrix-vector operations on one core and on all, in bytes of the matrix a second and as a share of what plain memory
// traffic reaches.
#include <string>

#include "bench/support.h"
#include "ozr/blas.h"

namespace {

struct Data {
  explicit Data(int64_t size) : n(size), a(n * n, 0.5), x(n, 1.0), y(n, 1.0) {}
  int64_t n;
  std::vector<double> a, x, y;
};
const int64_t one = 1;
const double alpha = 1e-3, beta = 0.5;

using Operation = void (*)(Data&);
// `passes`: the share of the matrix that is read or written.
void run(benchmark::State& state, Operation operation, double passes) {
  Data data(state.range(0));
  const ozr::bench::Threads use(static_cast<int>(state.range(1)));
  ozr::bench::time_traffic(state, passes * data.n * data.n * sizeof(double), [&] { operation(data); });
}

void sizes(benchmark::internal::Benchmark* b) {
  b->ArgsProduct({{500, 2000, 8000}, {1, ozr::bench::all_cores()}})->UseRealTime();
}

void gemv(Data& d, const char* trans) {
  ozr_blas_dgemv(trans, &d.n, &d.n, &alpha, d.a.data(), &d.n, d.x.data(), &one, &beta, d.y.data(), &one);
}
BENCHMARK_CAPTURE(
    run, gemv_n, [](Data& d) { gemv(d, "N"); }, 1)
    ->Apply(sizes);
BENCHMARK_CAPTURE(
    run, gemv_t, [](Data& d) { gemv(d, "T"); }, 1)
    ->Apply(sizes);
BENCHMARK_CAPTURE(
    run, symv,
    [](Data& d) { ozr_blas_dsymv("L", &d.n, &alpha, d.a.data(), &d.n, d.x.data(), &one, &beta, d.y.data(), &one); },
    0.5)
    ->Apply(sizes);
BENCHMARK_CAPTURE(
    run, ger, [](Data& d) { ozr_blas_dger(&d.n, &d.n, &alpha, d.x.data(), &one, d.y.data(), &one, d.a.data(), &d.n); },
    2)
    ->Apply(sizes);
BENCHMARK_CAPTURE(
    run, syr2, [](Data& d) { ozr_blas_dsyr2("L", &d.n, &alpha, d.x.data(), &one, d.y.data(), &one, d.a.data(), &d.n); },
    1)
    ->Apply(sizes);
BENCHMARK_CAPTURE(
    run, trmv, [](Data& d) { ozr_blas_dtrmv("U", "N", "U", &d.n, d.a.data(), &d.n, d.x.data(), &one); }, 0.5)
    ->Apply(sizes);

}  // namespace

BENCHMARK_MAIN();
