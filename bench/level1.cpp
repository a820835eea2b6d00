// Vector operations on one core and on all, in bytes a second.
#include "bench/support.h"
#include "common/builds.h"
#include "ozr/blas.h"

namespace {

template <class T>
void axpy(benchmark::State& state) {
  const int64_t n = 1 << 22, one = 1;
  const T alpha = 0.5;
  std::vector<T> x(n, T(1)), y(n, T(2));
  const ozr::bench::Threads use(static_cast<int>(state.range(0)));
  for (auto _ : state) ozr::entry::axpy(&n, &alpha, x.data(), &one, y.data(), &one);
  state.SetBytesProcessed(state.iterations() * n * 3 * sizeof(T));
}
BENCHMARK(axpy<float>)->Apply(ozr::bench::one_and_all);
BENCHMARK(axpy<double>)->Apply(ozr::bench::one_and_all);
BENCHMARK(axpy<ozr::cfloat>)->Apply(ozr::bench::one_and_all);
BENCHMARK(axpy<ozr::cdouble>)->Apply(ozr::bench::one_and_all);

}  // namespace

BENCHMARK_MAIN();
