// QR factorization, Q applied and Q formed on all cores, beside the published package with its own threads, in one
// process: square matrices and tall ones.
//
//   bench_lapack_orthogonal --benchmark_filter=geqrf             both; the rate counts the usual operations
//   bench_lapack_orthogonal --benchmark_filter='orgqr.*/3000/'
#include <functional>

#include "bench/support.h"
#include "ozr/lapack.h"
#include "tests/support/matrices.h"

namespace {

using ozr::bench::published;
using ozr::test::Dense;

struct Problem {
  Problem(int64_t rows, int64_t columns)
      : m(rows),
        n(columns),
        input(ozr::test::random_matrix<double>(m, n)),
        a(input),
        c(input),
        tau(n),
        work(std::max(m, n) * 256),
        lwork(std::max(m, n) * 256) {}
  int64_t m, n;
  Dense<double> input, a, c;
  std::vector<double> tau, work;
  int64_t lwork, info = 0;

  void factor() { ozr_lapack_dgeqrf(&m, &n, a.ptr(), &m, tau.data(), work.data(), &lwork, &info); }
};

struct Routine {
  const char* name;
  bool factored;  // works on a finished factorization
  std::function<double(double m, double n)> operations;
  std::function<void(Problem&, bool ours)> run;
};

// Calls our entry or the published routine. That one gets the lengths of two letters, which it may ignore.
#define CALL(routine, ...)                                          \
  [](Problem& p, bool ours) {                                       \
    static auto* const theirs = published<void(...)>(#routine "_"); \
    if (ours) ozr_lapack_##routine(__VA_ARGS__);                    \
    else theirs(__VA_ARGS__, size_t{1}, size_t{1});                 \
  }
const Routine routines[] = {
    {"geqrf", false, [](double m, double n) { return 2 * n * n * (m - n / 3); },
     CALL(dgeqrf, &p.m, &p.n, p.a.ptr(), &p.m, p.tau.data(), p.work.data(), &p.lwork, &p.info)},
    {"ormqr", true, [](double m, double n) { return 4 * n * n * (m - n / 2); },
     CALL(dormqr, "L", "T", &p.m, &p.n, &p.n, p.a.ptr(), &p.m, p.tau.data(), p.c.ptr(), &p.m, p.work.data(), &p.lwork,
          &p.info)},
    {"orgqr", true, [](double m, double n) { return 2 * n * n * (m - n / 3); },
     CALL(dorgqr, &p.m, &p.n, &p.n, p.a.ptr(), &p.m, p.tau.data(), p.work.data(), &p.lwork, &p.info)},
};

void run(benchmark::State& state, const Routine& routine, bool ours) {
  const ozr::bench::Threads use(ozr::bench::all_cores());
  Problem problem(state.range(0), state.range(1));
  if (routine.factored) {
    problem.factor();
    problem.input.data = problem.a.data;
  }
  const auto restore = [&] { problem.a.data = problem.input.data; };
  ozr::bench::time_best(state, routine.operations(problem.m, problem.n), restore, [&] { routine.run(problem, ours); });
  if (problem.info) state.SkipWithError("the call failed");
}

}  // namespace

int main(int argc, char** argv) {
  const std::pair<int64_t, int64_t> shapes[] = {{1000, 1000}, {2000, 2000}, {3000, 3000},  {4000, 4000}, {6000, 6000},
                                                {10000, 50},  {100000, 50}, {100000, 200}, {20000, 1000}};
  for (const Routine& routine : routines)
    for (const auto& [m, n] : shapes) ozr::bench::register_both(routine, {m, n}, run);
  ozr::bench::run_registered(argc, argv);
}
