// The matrix multiply beside one thread and the published package; see bench/beside_package.h for the arguments.
#include "bench/beside_package.h"
#include "ozr/blas.h"
#include "tests/support/matrices.h"

namespace {

struct Shape {
  const char* what;
  int64_t m, n, k;
};
const Shape shapes[] = {{"square", 500, 500, 500},    {"square", 1000, 1000, 1000}, {"square", 2000, 2000, 2000},
                        {"square", 3000, 3000, 3000}, {"square", 5000, 5000, 5000}, {"tall", 100000, 64, 64},
                        {"tall", 20000, 200, 500},    {"tall", 5000, 100, 5000},    {"flat", 64, 100000, 64},
                        {"flat", 200, 20000, 500},    {"flat", 100, 5000, 5000},    {"long k", 50, 50, 200000},
                        {"long k", 400, 400, 20000},  {"rank k", 4000, 4000, 100},  {"small", 100, 100, 100},
                        {"small", 200, 200, 200}};

template <class T>
void compare(const Shape& s, double budget) {
  const auto a = ozr::test::random_matrix<T>(s.m, s.k, 1, 1), b = ozr::test::random_matrix<T>(s.k, s.n, 2, 1);
  auto c = ozr::test::random_matrix<T>(s.m, s.n, 3, 1);
  const T one = 1;
  const auto run = [&](auto gemm) {
    gemm("N", "N", &s.m, &s.n, &s.k, &one, a.ptr(), &a.ld, b.ptr(), &b.ld, &one, c.ptr(), &c.ld);
  };
  const std::string name = ozr::letter<T> + std::string("gemm");
  auto* const theirs = ozr::bench::published<void(...)>((name + "_").c_str());
  ozr::bench::compare(
      budget, (ozr::is_complex<T> ? 8e-9 : 2e-9) * s.m * s.n * s.k,
      [&] { run([](auto... x) { ozr::entry::gemm(x...); }); },
      [&] { run([&](auto... x) { theirs(x..., size_t{1}, size_t{1}); }); }, name, s.what, s.m, s.n, s.k);
}

}  // namespace

int main(int argc, char** argv) {
  ozr::bench::for_precisions(argc, argv, []<class T>(double budget) {
    for (const Shape& s : shapes) compare<T>(s, budget);
  });
}
