// Triangular solves and multiplies on all cores, beside one thread of their kernels and the published package with its
// own threads; and batches of small matrices, beside a loop over the package. See bench/gemm.cpp for the arguments.
#include <cstring>

#include "bench/support.h"
#include "core/testing/switches.h"
#include "ozr/blas.h"
#include "tests/support/matrices.h"

namespace {

struct Shape {
  const char *side, *uplo, *trans;
  int64_t m, n;
};
const Shape shapes[] = {
    {"L", "L", "N", 100, 100},   {"L", "L", "N", 500, 500},   {"R", "L", "T", 500, 500},   {"L", "L", "N", 1000, 1000},
    {"L", "U", "T", 1000, 1000}, {"R", "U", "N", 1000, 1000}, {"L", "L", "N", 2000, 2000}, {"R", "L", "T", 2000, 2000},
    {"L", "L", "N", 5000, 5000}, {"R", "L", "T", 5000, 5000}, {"L", "L", "N", 100, 20000}, {"R", "L", "T", 20000, 100},
    {"L", "L", "N", 5000, 50},   {"R", "L", "T", 50, 5000}};

template <class T, class Routine>
void compare(const char* operation, Routine routine, const Shape& s, double budget) {
  const int64_t order = *s.side == 'L' ? s.m : s.n;
  auto a = ozr::test::random_matrix<T>(order, order, 1, 1);
  for (T& x : a.data) x /= ozr::real_t<T>(order);
  for (int64_t j = 0; j < order; ++j) a(j, j) = 1;  // B keeps its size from run to run
  auto b = ozr::test::random_matrix<T>(s.m, s.n, 2, 1);
  const T one = 1;
  const std::string name = ozr::letter<T> + std::string(operation) + "_";
  const auto run = [&](auto f) {
    f(s.side, s.uplo, s.trans, "N", &s.m, &s.n, &one, a.ptr(), &a.ld, b.ptr(), &b.ld);
  };
  const std::function<void()> ways[] = {
      [&] { run(routine); },
      [&] {
        const ozr::bench::Threads alone(1);
        run(routine);
      },
      [&] {
        auto* const theirs = ozr::bench::published<void(...)>(name.c_str());
        run([&](auto... x) { theirs(x..., size_t{1}, size_t{1}, size_t{1}, size_t{1}); });
      }};
  const auto best = ozr::bench::best_in_turns(ways, budget);
  const double work = (ozr::is_complex<T> ? 4e-9 : 1e-9) * s.m * s.n * order;
  std::printf("%c%s %s%s%s %6ld %6ld  %8.1f %8.1f %8.1f Gflop/s  %5.2f of one thread  %5.2f of the package\n",
              ozr::letter<T>, operation, s.side, s.uplo, s.trans, s.m, s.n, work / best[0], work / best[1],
              work / best[2], best[1] / best[0], best[2] / best[0]);
  std::fflush(stdout);
}

}  // namespace

int main(int argc, char** argv) {
  const char* precisions = argc > 1 ? argv[1] : "sdcz";
  const double budget = argc > 2 ? std::atof(argv[2]) / 1e3 : 1;
  if (argc > 3) ozr_core_switches()->cpu_class = std::atoi(argv[3]);
  const ozr::bench::Threads all(ozr::bench::all_cores());
  std::printf("                                ours  1 thread  package\n");
#define COMPARE(p, T)                                                                                \
  if (std::strchr(precisions, #p[0]))                                                                \
    for (const Shape& s : shapes) {                                                                  \
      compare<T>("trsm", [](auto... x) { ozr::entry::trsm(x...); }, s, budget);                      \
      compare<T>("trmm", [](auto... x) { ozr::entry::trmm(x...); }, s, budget);                      \
    }
  OZR_FOR_ELEMENTS(COMPARE)
}
