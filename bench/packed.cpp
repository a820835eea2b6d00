// Products with packed operands beside the ordinary multiply, in turns: the best of all runs counts.
//
//   bench_packed [milliseconds a shape] [threads]
#include <chrono>
#include <functional>

#include "bench/support.h"
#include "ozr/gemm.h"
#include "tests/support/matrices.h"

namespace {

struct Shape {
  int64_t m, n, k;
};
const Shape shapes[] = {{256, 256, 256}, {1000, 1000, 1000}, {2000, 2000, 2000}, {4000, 64, 4000}, {64, 4000, 4000}};

using Clock = std::chrono::steady_clock;

std::vector<double> best_times(const std::vector<std::function<void()>>& ways, double budget) {
  std::vector<double> best(ways.size(), 1e300);
  const auto end = Clock::now() + std::chrono::duration<double>(budget);
  for (int round = 0; round < 3 || Clock::now() < end; ++round)
    for (size_t w = 0; w < ways.size(); ++w) {
      const auto start = Clock::now();
      ways[w]();
      best[w] = std::min(best[w], std::chrono::duration<double>(Clock::now() - start).count());
    }
  return best;
}

template <class T>
void compare_packed(const Shape& s, double budget) {
  using namespace ozr;
  const auto a = test::random_matrix<T>(s.m, s.k, 1), b = test::random_matrix<T>(s.k, s.n, 2);
  auto c = test::random_matrix<T>(s.m, s.n, 3);
  const T one = 1;
  const auto packed = [&](const char* which, const test::Dense<T>& x) {
    std::vector<T> to((ozr_blas_dgemm_pack_get_size(which, &s.m, &s.n, &s.k)) / sizeof(T) + 1);
    entry::gemm_pack(which, "N", &s.m, &s.n, &s.k, &one, x.ptr(), &x.ld, to.data());
    return to;
  };
  const auto pa = packed("A", a), pb = packed("B", b);
  const auto compute = [&](const char* ta, const T* x, const char* tb, const T* y) {
    return [&, ta, x, tb, y] {
      entry::gemm_compute(ta, tb, &s.m, &s.n, &s.k, x, &a.ld, y, &b.ld, &one, c.ptr(), &c.ld);
    };
  };
  const auto t = best_times(
      {[&] { entry::gemm("N", "N", &s.m, &s.n, &s.k, &one, a.ptr(), &a.ld, b.ptr(), &b.ld, &one, c.ptr(), &c.ld); },
       compute("P", pa.data(), "N", b.ptr()), compute("N", a.ptr(), "P", pb.data()), compute("P", pa.data(), "P", pb.data())},
      budget);
  const double work = 2e-9 * s.m * s.n * s.k;
  std::printf("%cgemm %5ld %5ld %5ld %8.1f Gflop/s   A packed %5.2f   B packed %5.2f   both %5.2f of its speed\n",
              letter<T>, s.m, s.n, s.k, work / t[0], t[0] / t[1], t[0] / t[2], t[0] / t[3]);
  std::fflush(stdout);
}

}  // namespace

int main(int argc, char** argv) {
  const double budget = argc > 1 ? std::atof(argv[1]) / 1e3 : 1;
  const ozr::bench::Threads threads(argc > 2 ? std::atoi(argv[2]) : ozr::bench::all_cores());
  for (const Shape& s : shapes) compare_packed<float>(s, budget);
  for (const Shape& s : shapes) compare_packed<double>(s, budget);
}
