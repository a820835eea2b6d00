// Products with sparse matrices of about ten million entries, on one core and on all. Every round also runs plain
// memory traffic and the general product of one vector, so that the counters compare what the machine gave at the same
// time, best round with best round:
//   of_triad     bytes a second, next to plain memory traffic
//   of_general   vectors a second, next to the general product of the same matrix; a symmetric one is stored by half
#include "ozr/spblas.h"

#include "bench/support.h"
#include "support/sparse.h"

namespace {

using ozr::test::Csr;

struct Problem {
  Csr<double> a, lower;
  explicit Problem(Csr<double> matrix) : a(std::move(matrix)), lower{a.rows, a.columns, 0, {0}, {}, {}} {
    for (int64_t i = 0; i < a.rows; ++i) {
      for (int64_t p = a.start[i]; p < a.start[i + 1] && a.index[p] <= i; ++p) {
        lower.index.push_back(a.index[p]);
        lower.value.push_back(a.value[p]);
      }
      lower.start.push_back(lower.index.size());
    }
  }
};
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

// y := op(A)*x for `columns` vectors, in bytes: the matrix once, x and y once.
class Product {
 public:
  Product(const Csr<double>& a, const char* transa, const char* descr, int64_t columns = 1)
      : a_(a), transa_(transa), descr_(descr), columns_(columns), x_(a.columns * columns, 1.0), y_(a.rows * columns) {}
  int64_t bytes() const { return 16 * a_.count() + 8 * a_.rows + 16 * a_.rows * columns_; }
  void operator()() {
    const double alpha = 1, beta = 0;
    const double* val = a_.value.data();
    const int64_t *indx = a_.index.data(), *start = a_.start.data(), *ld = descr_[3] == 'C' ? &columns_ : &a_.rows;
    if (columns_ == 1)
      ozr::entry::csrmv(transa_, &a_.rows, &a_.columns, &alpha, descr_, val, indx, start, start + 1, x_.data(), &beta,
                        y_.data());
    else
      ozr::entry::csrmm(transa_, &a_.rows, &columns_, &a_.columns, &alpha, descr_, val, indx, start, start + 1,
                        x_.data(), ld, &beta, y_.data(), ld);
  }

 private:
  const Csr<double>& a_;
  const char *transa_, *descr_;
  int64_t columns_;
  std::vector<double> x_, y_;
};

struct Triad {
  static constexpr int64_t n = 1 << 23;
  std::vector<double> a = std::vector<double>(n), b = a, c = a;
  int64_t bytes() const { return 24 * n; }
  void operator()() {
    ozr::run_team(ozr_serv_get_max_threads(), [&](ozr::Team team) {
      const ozr::Range r = ozr::block_split(n, team.size, team.rank);
      double *x = a.data(), *y = b.data(), *z = c.data();
      for (int64_t i = r.first; i < r.end(); ++i) x[i] = y[i] + 3.0 * z[i];
    });
    benchmark::DoNotOptimize(a.data());
  }
};

void product(benchmark::State& state, Problem& (*problem)(), const char* transa, const char* descr,
             int64_t columns = 1) {
  using ozr::bench::timed;
  static Triad triad;
  Problem& p = problem();
  Product general(p.a, "N", "GLNC"), work(descr[0] == 'S' ? p.lower : p.a, transa, descr, columns);
  const ozr::bench::Threads use(static_cast<int>(state.range(0)));
  double triad_time = 1e9, general_time = 1e9, time = 1e9;
  for (auto _ : state) {
    timed(triad, triad_time);
    timed(general, general_time);
    state.SetIterationTime(timed(work, time));
  }
  state.counters["GB/s"] = work.bytes() / time / 1e9;
  state.counters["of_triad"] = work.bytes() / time / (triad.bytes() / triad_time);
  state.counters["of_general"] = columns * general_time / time;
}
void rounds(benchmark::internal::Benchmark* b) {
  b->Arg(1)->Arg(ozr::bench::all_cores())->UseManualTime()->Unit(benchmark::kMillisecond);
}
#define PRODUCT(matrix, name, ...) BENCHMARK_CAPTURE(product, matrix##_##name, matrix, __VA_ARGS__)->Apply(rounds);
#define PRODUCTS(matrix)                       \
  PRODUCT(matrix, general, "N", "GLNC")        \
  PRODUCT(matrix, transposed, "T", "GLNC")     \
  PRODUCT(matrix, symmetric, "N", "SLNC")      \
  PRODUCT(matrix, 16_by_rows, "N", "GLNC", 16) \
  PRODUCT(matrix, 16_transposed, "T", "GLNC", 16)
PRODUCTS(grid)
PRODUCTS(random)

}  // namespace

BENCHMARK_MAIN();
