// Sparse products and solves on one core and on all, in bytes a second, with the rate of plain memory traffic beside.
#include "ozr/spblas.h"

#include "bench/support.h"
#include "support/sparse.h"

namespace {

using ozr::test::Csr;

struct Problem {
  Csr<double> a;
  std::vector<double> x, y;
  explicit Problem(Csr<double> matrix) : a(std::move(matrix)), x(a.columns, 1.0), y(a.rows, 0.0) {}
  int64_t bytes() const { return 16 * a.count() + 8 * a.rows + 8 * (a.rows + a.columns); }
};

// About ten million entries each.
Problem& grid() {
  static Problem p(ozr::test::grid_laplacian<double, int64_t>(1420, 1420));
  return p;
}
Problem& random() {
  static Problem p([] {
    const int64_t n = 500000, each = 20;
    Csr<double> a{n, n, 0, {0}, {}, {}};
    std::mt19937_64 generator(7);
    for (int64_t i = 0; i < n; ++i) {
      for (int64_t e = 0; e < each; ++e) a.index.push_back((e * n + generator() % n) / each);
      a.value.resize(a.index.size(), 0.5);
      a.start.push_back(a.index.size());
    }
    return a;
  }());
  return p;
}

void vector_product(benchmark::State& state, Problem& (*problem)(), const char* transa, const char* descr) {
  Problem& p = problem();
  const double alpha = 1, beta = 0;
  static const double triad = ozr::bench::triad_rate();
  const ozr::bench::Threads use(static_cast<int>(state.range(0)));
  for (auto _ : state)
    ozr::entry::csrmv(transa, &p.a.rows, &p.a.columns, &alpha, descr, p.a.value.data(), p.a.index.data(),
                      p.a.start.data(), p.a.start.data() + 1, p.x.data(), &beta, p.y.data());
  state.SetBytesProcessed(state.iterations() * p.bytes());
  state.counters["of_triad"] =
      benchmark::Counter(state.iterations() * p.bytes() / triad, benchmark::Counter::kIsRate);
}
#define VECTOR(matrix, name, transa, descr) \
  BENCHMARK_CAPTURE(vector_product, matrix##_##name, matrix, transa, descr)->Apply(ozr::bench::one_and_all);
VECTOR(grid, general, "N", "GLNC")
VECTOR(grid, transposed, "T", "GLNC")
VECTOR(grid, symmetric, "N", "SLNC")
VECTOR(grid, triangular, "N", "TLNC")
VECTOR(random, general, "N", "GLNC")
VECTOR(random, transposed, "T", "GLNC")
VECTOR(random, symmetric, "N", "SLNC")

}  // namespace

BENCHMARK_MAIN();
