// The large LAPACK factorizations on all cores, beside the published package with its own threads, in one process.
//
//   bench_lapack --benchmark_filter=getrf            both, n = 1000 to 6000; the rate counts the usual operations
//   bench_lapack --benchmark_filter='potrf.*/3000'
#include "ozr/lapack.h"

#include <functional>

#include "bench/support.h"
#include "tests/support/matrices.h"

namespace {

using ozr::bench::published;
using ozr::test::Dense;

// What one call works on; the matrix is restored before each run.
struct Problem {
  explicit Problem(int64_t order)
      : n(order),
        input(ozr::test::random_definite<double>(n)),
        a(input),
        pivots(n),
        d(n),
        e(n),
        tau(n),
        tau2(n),
        work(n * 256),
        lwork(n * 256) {}
  int64_t n;
  Dense<double> input, a;
  std::vector<int64_t> pivots;
  std::vector<double> d, e, tau, tau2, work;
  int64_t lwork, info = 0;
};

struct Routine {
  const char* name;
  double operations;  // times n^3
  std::function<void(Problem&, bool ours)> run;
};

// Calls our entry or the published routine. It gets a letter's length, which the others ignore.
#define CALL(routine, ...)                                          \
  [](Problem& p, bool ours) {                                       \
    static auto* const theirs = published<void(...)>(#routine "_"); \
    if (ours) ozr_lapack_##routine(__VA_ARGS__);                    \
    else theirs(__VA_ARGS__, size_t{1});                            \
  }
const Routine routines[] = {
    {"getrf", 2 / 3.0, CALL(dgetrf, &p.n, &p.n, p.a.ptr(), &p.n, p.pivots.data(), &p.info)},
    {"potrf", 1 / 3.0, CALL(dpotrf, "L", &p.n, p.a.ptr(), &p.n, &p.info)},
    {"potrf_upper", 1 / 3.0, CALL(dpotrf, "U", &p.n, p.a.ptr(), &p.n, &p.info)},
    {"geqrf", 4 / 3.0, CALL(dgeqrf, &p.n, &p.n, p.a.ptr(), &p.n, p.tau.data(), p.work.data(), &p.lwork, &p.info)},
    {"sytrf", 1 / 3.0, CALL(dsytrf, "L", &p.n, p.a.ptr(), &p.n, p.pivots.data(), p.work.data(), &p.lwork, &p.info)},
    {"sytrd", 4 / 3.0,
     CALL(dsytrd, "L", &p.n, p.a.ptr(), &p.n, p.d.data(), p.e.data(), p.tau.data(), p.work.data(), &p.lwork, &p.info)},
    {"gebrd", 8 / 3.0,
     CALL(dgebrd, &p.n, &p.n, p.a.ptr(), &p.n, p.d.data(), p.e.data(), p.tau.data(), p.tau2.data(), p.work.data(),
          &p.lwork, &p.info)},
};

void run(benchmark::State& state, const Routine& routine, bool ours) {
  Problem problem(state.range(0));
  const ozr::bench::Threads use(ozr::bench::all_cores());
  const auto n = static_cast<double>(problem.n);
  const auto restore = [&] { problem.a.data = problem.input.data; };
  ozr::bench::time_best(state, routine.operations * n * n * n, restore, [&] { routine.run(problem, ours); });
  if (problem.info) state.SkipWithError("the call failed");
}

}  // namespace

int main(int argc, char** argv) {
  for (const Routine& routine : routines)
    for (const int64_t n : {1000, 2000, 3000, 4000, 6000}) ozr::bench::register_both(routine, {n}, run);
  ozr::bench::run_registered(argc, argv);
}
