// What the benchmarks share: a thread count for a scope, and what to compare with: the published package with its own
// threads, and the rate of plain memory traffic.
#pragma once

#include <benchmark/benchmark.h>
#include <dlfcn.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <thread>
#include <vector>

#include "common/splits.h"
#include "common/team.h"
#include "ozr/serv.h"

namespace ozr::bench {

class Threads {
 public:
  explicit Threads(int count) : before_(ozr_serv_set_num_threads_local(count)) {}
  ~Threads() { ozr_serv_set_num_threads_local(before_); }

 private:
  int before_;
};

inline int all_cores() { return platform::available_processors(); }

// A routine of the published package, which runs on all cores here. It lives in a name space of its own, so that its
// threads and ours don't meet.
template <class F>
F* published(const char* name) {
  static void* const package = [] {
    void* const handle = dlopen("libopenblas64.so.0", RTLD_NOW | RTLD_LOCAL | RTLD_DEEPBIND);
    if (!handle) {
      std::fprintf(stderr, "%s\n", dlerror());
      std::exit(1);
    }
    reinterpret_cast<void (*)(int)>(dlsym(handle, "openblas_set_num_threads"))(all_cores());
    return handle;
  }();
  return reinterpret_cast<F*>(dlsym(package, name));
}

// Times `run` alone, after `restore`, for benchmarks with manual time. Counts `operations` and the best of all runs,
// for the machine may be shared.
template <class Restore, class Run>
void time_best(benchmark::State& state, double operations, Restore restore, Run run) {
  std::this_thread::sleep_for(std::chrono::milliseconds(300));  // the other package's threads stop spinning
  double best = 1e300;
  for (auto _ : state) {
    restore();
    const auto start = std::chrono::steady_clock::now();
    run();
    const std::chrono::duration<double> took = std::chrono::steady_clock::now() - start;
    state.SetIterationTime(took.count());
    best = std::min(best, took.count());
  }
  state.counters["best_ms"] = 1e3 * best;
  state.counters["gflops"] = 1e-9 * operations / best;
}

// Benchmarks take the thread count as their last argument: 1 and all cores.
inline void one_and_all(benchmark::internal::Benchmark* b) { b->Arg(1)->Arg(all_cores())->UseRealTime(); }

// A main program that runs each shape of a table, which names itself.
template <class Shape, size_t count>
void run_all(int argc, char** argv, const Shape (&shapes)[count], void (*run)(benchmark::State&, const Shape&)) {
  for (const Shape& shape : shapes)
    benchmark::RegisterBenchmark(shape.name, [run, &shape](benchmark::State& state) {
      run(state, shape);
    })->Apply(one_and_all);
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
}

// a := b + s*c on all cores: what the memory gives, in bytes a second.
inline double triad_rate(int64_t n = 1 << 24) {
  std::vector<double> a(n), b(n, 1.0), c(n, 2.0);
  double best = 0;
  for (int run = 0; run < 30; ++run) {
    const auto start = std::chrono::steady_clock::now();
    run_team(all_cores(), [&](Team team) {
      const Range r = block_split(n, team.size, team.rank);
      double *x = a.data(), *y = b.data(), *z = c.data();
      for (int64_t i = r.first; i < r.end(); ++i) x[i] = y[i] + 3.0 * z[i];
    });
    const std::chrono::duration<double> took = std::chrono::steady_clock::now() - start;
    best = std::max(best, 3.0 * 8 * n / took.count());
  }
  benchmark::DoNotOptimize(a.data());
  return best;
}

}  // namespace ozr::bench
