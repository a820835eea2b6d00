// The matrix multiply on all cores, beside one thread of its kernel and the published package with its own threads, all
// in one process and in turns: the machine may be shared, so the best of all runs counts.
//
//   bench_gemm [precisions] [milliseconds a shape] [processor class]        as in: bench_gemm sd 500
#include <cstring>

#include "bench/support.h"
#include "core/testing/switches.h"
#include "ozr/blas.h"
#include "tests/support/matrices.h"

namespace {

struct Shape {
  const char* what;
  int64_t m, n, k;
};
const Shape shapes[] = {
    {"square", 500, 500, 500},      {"square", 1000, 1000, 1000},  {"square", 2000, 2000, 2000},
    {"square", 3000, 3000, 3000},   {"square", 5000, 5000, 5000},  {"tall", 100000, 64, 64},
    {"tall", 20000, 200, 500},      {"tall", 5000, 100, 5000},     {"flat", 64, 100000, 64},
    {"flat", 200, 20000, 500},      {"flat", 100, 5000, 5000},     {"long k", 50, 50, 200000},
    {"long k", 400, 400, 20000},    {"rank k", 4000, 4000, 100},   {"small", 100, 100, 100},
    {"small", 200, 200, 200}};

template <class T>
void compare(const Shape& s, double budget) {
  const auto a = ozr::test::random_matrix<T>(s.m, s.k, 1, 1), b = ozr::test::random_matrix<T>(s.k, s.n, 2, 1);
  auto c = ozr::test::random_matrix<T>(s.m, s.n, 3, 1);
  const T one = 1;
  const std::string name = std::string(1, ozr::letter<T>) + "gemm_";
  const auto run = [&](auto gemm) {
    gemm("N", "N", &s.m, &s.n, &s.k, &one, a.ptr(), &a.ld, b.ptr(), &b.ld, &one, c.ptr(), &c.ld);
  };
  const std::function<void()> ways[] = {
      [&] { run([](auto... x) { ozr::entry::gemm(x...); }); },
      [&] {
        const ozr::bench::Threads alone(1);
        run([](auto... x) { ozr::entry::gemm(x...); });
      },
      [&] {
        static auto* const theirs = ozr::bench::published<void(...)>(name.c_str());
        run([](auto... x) { theirs(x..., size_t{1}, size_t{1}); });
      }};
  const auto best = ozr::bench::best_in_turns(ways, budget);
  const double work = (ozr::is_complex<T> ? 8e-9 : 2e-9) * s.m * s.n * s.k;
  std::printf("%cgemm %-6s %6ld %6ld %6ld  %8.1f %8.1f %8.1f Gflop/s  %5.2f of one thread  %5.2f of the package\n",
              ozr::letter<T>, s.what, s.m, s.n, s.k, work / best[0], work / best[1], work / best[2],
              best[1] / best[0], best[2] / best[0]);
  std::fflush(stdout);
}

}  // namespace

int main(int argc, char** argv) {
  const char* precisions = argc > 1 ? argv[1] : "sdcz";
  const double budget = argc > 2 ? std::atof(argv[2]) / 1e3 : 1;
  if (argc > 3) ozr_core_switches()->cpu_class = std::atoi(argv[3]);
  const ozr::bench::Threads all(ozr::bench::all_cores());
  std::printf("                                     ours  1 thread  package\n");
#define COMPARE(p, T) \
  if (std::strchr(precisions, #p[0])) \
    for (const Shape& s : shapes) compare<T>(s, budget);
  OZR_FOR_ELEMENTS(COMPARE)
}
