// Reductions to tridiagonal form on all cores, beside the published package with its own threads, in one
// process.
//
//   bench_lapack_tridiagonal --benchmark_filter='band_q.*/2000'
// On a busy machine set OMP_WAIT_POLICY=passive: threads that wait for work then leave the processor to
// others.
#include <functional>

#include "bench/support.h"
#include "ozr/lapack.h"
#include "tests/support/matrices.h"

namespace {

using ozr::cdouble;
using ozr::bench::published;

struct Problem {
  explicit Problem(int64_t order, bool complex)
      : n(order), input(complex ? 0 : n * n), zinput(complex ? n * n : 0), d(n), e(n), tau(n), work(64 * n), q(n * n) {
    if (complex) zinput = ozr::test::random_vector<cdouble>(n * n);
    else input = ozr::test::random_vector<double>(n * n);
    ztau.resize(n);
    zwork.resize(64 * n);
  }
  void restore() {
    a = input;
    za = zinput;
  }
  int64_t n, lwork = 64 * n, info = 0;
  std::vector<double> input, a;
  std::vector<cdouble> zinput, za;
  std::vector<double> d, e, tau, work, q;
  std::vector<cdouble> ztau, zwork;
};

struct Case {
  const char* name;
  bool complex;
  std::function<void(Problem&)> ours, theirs;
};

#define THEIRS(routine, ...)                                   \
  [](Problem& p) {                                             \
    static auto* const f = published<void(...)>(#routine "_"); \
    f(__VA_ARGS__);                                            \
  }
#define BOTH(routine, ...) \
  [](Problem& p) { ozr_lapack_##routine(__VA_ARGS__); }, THEIRS(routine, __VA_ARGS__, size_t{1})

// Any n x n array is a band of this many diagonals with room for the bulges.
const int64_t kd = 64, ldab = 2 * kd;

const Case cases[] = {
    {"full_upper", false,
     BOTH(dsytrd, "U", &p.n, p.a.data(), &p.n, p.d.data(), p.e.data(), p.tau.data(), p.work.data(), &p.lwork, &p.info)},
    {"full_lower", false,
     BOTH(dsytrd, "L", &p.n, p.a.data(), &p.n, p.d.data(), p.e.data(), p.tau.data(), p.work.data(), &p.lwork, &p.info)},
    {"hermitian", true,
     BOTH(zhetrd, "L", &p.n, p.za.data(), &p.n, p.d.data(), p.e.data(), p.ztau.data(), p.zwork.data(), &p.lwork,
          &p.info)},
    {"packed_upper", false, BOTH(dsptrd, "U", &p.n, p.a.data(), p.d.data(), p.e.data(), p.tau.data(), &p.info)},
    {"packed_lower", false, BOTH(dsptrd, "L", &p.n, p.a.data(), p.d.data(), p.e.data(), p.tau.data(), &p.info)},
    {"band", false,
     [](Problem& p) {
       ozr_lapack_dsbrdbn("L", &p.n, &kd, p.a.data(), &ldab, p.d.data(), p.e.data(), p.work.data(), &p.lwork, &p.info);
     },
     THEIRS(dsbtrd, "N", "L", &p.n, &kd, p.a.data(), &ldab, p.d.data(), p.e.data(), p.q.data(), &p.n, p.work.data(),
            &p.info, size_t{1}, size_t{1})},
    {"band_q", false,
     [](Problem& p) {
       ozr_lapack_dsbrdbm("V", "L", &p.n, &kd, p.a.data(), &ldab, p.d.data(), p.e.data(), p.q.data(), &p.n,
                          p.work.data(), &p.lwork, &p.info);
     },
     THEIRS(dsbtrd, "V", "L", &p.n, &kd, p.a.data(), &ldab, p.d.data(), p.e.data(), p.q.data(), &p.n, p.work.data(),
            &p.info, size_t{1}, size_t{1})},
};

void run(benchmark::State& state, const Case& which, bool ours) {
  Problem problem(state.range(0), which.complex);
  const ozr::bench::Threads use(ozr::bench::all_cores());
  double best = 1e300;  // of all runs: the machine may be shared
  for (auto _ : state) {
    problem.restore();
    const auto start = std::chrono::steady_clock::now();
    (ours ? which.ours : which.theirs)(problem);
    const std::chrono::duration<double> took = std::chrono::steady_clock::now() - start;
    state.SetIterationTime(took.count());
    best = std::min(best, took.count());
    if (problem.info) state.SkipWithError("the reduction failed");
  }
  state.counters["best_ms"] = 1e3 * best;
}

}  // namespace

int main(int argc, char** argv) {
  for (const Case& which : cases)
    for (const int64_t n : {1000, 2000, 4000})
      for (const bool ours : {true, false})
        benchmark::RegisterBenchmark((std::string(which.name) + (ours ? "/ours" : "/published")).c_str(),
                                     [&which, ours](benchmark::State& state) { run(state, which, ours); })
            ->Arg(n)
            ->UseManualTime()
            ->Unit(benchmark::kMillisecond);
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
}
