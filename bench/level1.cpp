// Vector operations on one core and on all. Large vectors: the share of what plain memory traffic reaches on all cores.
// Short ones: around the sizes where threads begin to pay, so that both thread counts should be equally fast.
#include "bench/support.h"
#include "common/builds.h"
#include "ozr/blas.h"

namespace {

using ozr::bench::Threads;
const int64_t one = 1, largest = 1 << 24;

template <class T>
struct Vectors {
  int64_t n = largest;
  std::vector<T> x = std::vector<T>(largest, T(1)), y = std::vector<T>(largest, T(2));
};

// `passes`: vectors read and written.
template <class T, class Operation>
void run(benchmark::State& state, T, Operation operation, int passes) {
  static Vectors<T> v;
  v.n = state.range(0);
  const Threads use(static_cast<int>(state.range(1)));
  ozr::bench::time_traffic(state, static_cast<double>(v.n) * passes * sizeof(T), [&] { operation(v); });
}

void sizes(benchmark::internal::Benchmark* b) {
  b->ArgsProduct({{1 << 14, 1 << 15, 1 << 16, largest}, {1, ozr::bench::all_cores()}})->UseRealTime();
}

#define BENCH(T, name, passes, ...)                               \
  BENCHMARK_CAPTURE(                                              \
      run, name, T(), [](Vectors<T>& v) { __VA_ARGS__; }, passes) \
      ->Apply(sizes)

const double half = 0.5;
const ozr::cdouble half_complex = 0.5;
BENCH(double, axpy, 3, ozr::entry::axpy(&v.n, &half, v.x.data(), &one, v.y.data(), &one));
BENCH(ozr::cdouble, complex_axpy, 3, ozr::entry::axpy(&v.n, &half_complex, v.x.data(), &one, v.y.data(), &one));
BENCH(double, copy, 2, ozr::entry::copy(&v.n, v.x.data(), &one, v.y.data(), &one));
BENCH(double, swap, 4, ozr::entry::swap(&v.n, v.x.data(), &one, v.y.data(), &one));
BENCH(double, scal, 2, ozr::entry::scal(&v.n, &half, v.x.data(), &one));
BENCH(double, rot, 4, ozr::entry::rot(&v.n, v.x.data(), &one, v.y.data(), &one, &half, &half));
BENCH(double, dot, 2, benchmark::DoNotOptimize(ozr::entry::dot(&v.n, v.x.data(), &one, v.y.data(), &one)));
BENCH(double, asum, 1, benchmark::DoNotOptimize(ozr::entry::asum(&v.n, v.x.data(), &one)));
BENCH(double, nrm2, 1, benchmark::DoNotOptimize(ozr::entry::nrm2(&v.n, v.x.data(), &one)));
BENCH(float, single_nrm2, 1, benchmark::DoNotOptimize(ozr::entry::nrm2(&v.n, v.x.data(), &one)));
BENCH(double, iamax, 1, benchmark::DoNotOptimize(ozr::entry::iamax(&v.n, v.x.data(), &one)));

}  // namespace

BENCHMARK_MAIN();
