// The harness of all benchmarks: a thread count for a scope, ways of timing, and what to compare with: the published
// package at its best, and the rate of plain memory traffic. The best of several runs counts, for the machine may be
// shared.
#pragma once

#include <benchmark/benchmark.h>
#include <dlfcn.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <string>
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

// The package's name for the fastest kernels that this processor can run; null leaves the choice to it.
inline const char* best_published_kernels() {
  if (__builtin_cpu_supports("avx512bf16")) return "Cooperlake";
  if (__builtin_cpu_supports("avx512vl")) return "SkylakeX";
  return __builtin_cpu_supports("avx2") ? "Haswell" : nullptr;
}

// Left alone it would follow the caller's environment, or take a processor that it doesn't know for an old one.
inline void* open_published() {
  if (const char* kernels = best_published_kernels()) setenv("OPENBLAS_CORETYPE", kernels, 1);
  void* const package = dlopen("libopenblas64.so.0", RTLD_NOW | RTLD_LOCAL | RTLD_DEEPBIND);
  if (!package) {
    std::fprintf(stderr, "%s\n", dlerror());
    std::exit(1);
  }
  reinterpret_cast<void (*)(int)>(dlsym(package, "openblas_set_num_threads"))(all_cores());
  std::fprintf(stderr, "The published package runs its %s kernels on %d threads.\n",
               reinterpret_cast<char* (*)()>(dlsym(package, "openblas_get_corename"))(),
               reinterpret_cast<int (*)()>(dlsym(package, "openblas_get_num_threads"))());
  return package;
}

inline void* published_package() {
  static void* const package = open_published();
  return package;
}

// A routine of the published package, which runs on all cores here. It lives in a name space of its own, so that its
// threads and ours don't meet.
template <class F>
F* published(const char* name) {
  return reinterpret_cast<F*>(dlsym(published_package(), name));
}

template <class Run>
double seconds(Run&& run) {
  const auto start = std::chrono::steady_clock::now();
  run();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// As `seconds`, and keeps the best time.
template <class Run>
double timed(Run&& run, double& best) {
  const double took = seconds(run);
  best = std::min(best, took);
  return took;
}

// After their work the threads of either side spin for a while, and would be in the other's way.
inline void let_threads_rest() { std::this_thread::sleep_for(std::chrono::milliseconds(150)); }

// The best time in seconds of each way of doing the same work, which run in turns for about `budget` seconds.
template <size_t count>
std::array<double, count> best_in_turns(const std::function<void()> (&ways)[count], double budget) {
  std::array<double, count> best;
  best.fill(1e300);
  const auto turns = [&] {
    for (size_t w = 0; w < count; ++w) {
      let_threads_rest();
      double spent = 0;
      for (int repeat = 0; repeat < 3 || spent < 0.01; ++repeat) {
        spent += timed(ways[w], best[w]);
        if (best[w] > 0.1) break;
      }
    }
  };
  for (int round = 0; round < 3 || budget > 0; ++round) budget -= seconds(turns);
  return best;
}

// Times `run` alone, after `restore`, for benchmarks with manual time. Gives a rate where `operations` are counted.
template <class Restore, class Run>
void time_best(benchmark::State& state, double operations, Restore restore, Run run) {
  let_threads_rest();
  double best = 1e300;
  for (auto _ : state) {
    restore();
    state.SetIterationTime(timed(run, best));
  }
  state.counters["best_ms"] = 1e3 * best;
  if (operations > 0) state.counters["gflops"] = 1e-9 * operations / best;
}

// Registers run(state, routine, ours) with manual time, for our side and then for the published package.
template <class Routine>
void register_both(const Routine& routine, const std::vector<int64_t>& arguments,
                   void (*run)(benchmark::State&, const Routine&, bool ours)) {
  for (const bool ours : {true, false})
    benchmark::RegisterBenchmark((std::string(routine.name) + (ours ? "/ours" : "/published")).c_str(),
                                 [=, &routine](benchmark::State& state) { run(state, routine, ours); })
        ->Args(arguments)
        ->UseManualTime()
        ->Unit(benchmark::kMillisecond);
}

inline void run_registered(int argc, char** argv) {
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
  benchmark::Shutdown();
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
  run_registered(argc, argv);
}

// a := b + s*c on all cores: what the memory gives, in bytes a second.
inline double triad_rate(int64_t n = 1 << 24) {
  std::vector<double> a(n), b(n, 1.0), c(n, 2.0);
  const auto triad = [&](Team team) {
    const Range r = block_split(n, team.size, team.rank);
    double *x = a.data(), *y = b.data(), *z = c.data();
    for (int64_t i = r.first; i < r.end(); ++i) x[i] = y[i] + 3.0 * z[i];
  };
  double best = 1e300;
  for (int run = 0; run < 30; ++run) timed([&] { run_team(all_cores(), triad); }, best);
  benchmark::DoNotOptimize(a.data());
  return 3.0 * 8 * n / best;
}

inline double memory_rate() {
  static const double rate = triad_rate();
  return rate;
}

// Times an operation that moves `bytes`, and compares its mean rate with the memory's.
template <class Run>
void time_traffic(benchmark::State& state, double bytes, Run run) {
  const double memory = memory_rate();
  run();
  const double took = seconds([&] {
    for (auto _ : state) run();
  });
  bytes *= static_cast<double>(state.iterations());
  state.SetBytesProcessed(static_cast<int64_t>(bytes));
  state.counters["of_triad"] = bytes / took / memory;
}

}  // namespace ozr::bench
