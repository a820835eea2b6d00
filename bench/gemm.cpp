// The matrix multiply beside one thread and the published package; see bench/beside_package.h for the arguments.
#include "bench/beside_package.h"
#include "ozr/blas.h"
#include "tests/support/matrices.h"

namespace {

struct Shape {
  const char* what;
  // The result is m x n, and k is the length that the two factors share.
  int64_t m, n, k;
  const char* ops = "NN";  // of A and of B
};
const Shape shapes[] = {{"square", 500, 500, 500},    {"square", 1000, 1000, 1000}, {"square", 2000, 2000, 2000},
                        {"square", 3000, 3000, 3000}, {"square", 5000, 5000, 5000}, {"tall", 100000, 64, 64},
                        {"tall", 20000, 200, 500},    {"tall", 5000, 100, 5000},    {"flat", 64, 100000, 64},
                        {"flat", 200, 20000, 500},    {"flat", 100, 5000, 5000},    {"long k", 50, 50, 200000},
                        {"long k", 400, 400, 20000},  {"rank k", 4000, 4000, 100},  {"small", 100, 100, 100},
                        {"small", 200, 200, 200}};
// A wrong choice among the ways of small products shows only in their time.
const Shape small_shapes[] = {{"tiny", 8, 8, 8, "NN"},          {"tiny", 24, 24, 24, "NN"},
                              {"dots", 6, 6, 1000, "TN"},       {"points", 3, 3, 5000, "NT"},
                              {"few rows", 5, 400, 40, "NN"},   {"few rows", 5, 400, 40, "NT"},
                              {"few columns", 400, 5, 40, "TN"}};

template <class T>
void compare(const Shape& s, double budget) {
  // Rows and columns are those of the operand as the product sees it. For any letter but N the
  // stored matrix has them swapped: "dots" with "TN" takes A as 6 x 1000 and stores it as 1000 x
  // 6.
  const auto operand = [](char op, int64_t rows, int64_t columns, uint64_t seed) {
    if (op != 'N') std::swap(rows, columns);
    return ozr::test::random_matrix<T>(rows, columns, seed, 1);
  };
  const auto a = operand(s.ops[0], s.m, s.k, 1), b = operand(s.ops[1], s.k, s.n, 2);
  auto c = ozr::test::random_matrix<T>(s.m, s.n, 3, 1);
  const T one = 1;
  // The argument list is written once, so that both sides get the same call. The factor of C is
  // one as well, so each call adds the product to C. C is not restored between runs; its values
  // grow only by the same amount each time.
  const auto run = [&](auto gemm) {
    gemm(s.ops, s.ops + 1, &s.m, &s.n, &s.k, &one, a.ptr(), &a.ld, b.ptr(), &b.ld, &one, c.ptr(), &c.ld);
  };
  // The letter of the precision and the trailing underscore make the published symbol, such as
  // dgemm_.
  const std::string name = ozr::letter<T> + std::string("gemm");
  auto* const theirs = ozr::bench::published<void(...)>((name + "_").c_str());
  // Work is in 10^9 operations: 2 for each of the m n k steps, or 8 with complex numbers. "square"
  // 500 gives 0.25 in real and 1 in complex arithmetic. The published routine also gets the
  // lengths of its two letter arguments, at the end as Fortran passes them; our entry takes none.
  ozr::bench::compare(
      budget, (ozr::is_complex<T> ? 8e-9 : 2e-9) * s.m * s.n * s.k,
      [&] { run([](auto... x) { ozr::entry::gemm(x...); }); },
      [&] { run([&](auto... x) { theirs(x..., size_t{1}, size_t{1}); }); }, name, s.what, s.ops, s.m, s.n, s.k);
}

}  // namespace

int main(int argc, char** argv) {
  ozr::bench::for_precisions(argc, argv, []<class T>(double budget) {
    for (const Shape& s : shapes) compare<T>(s, budget);
    for (const Shape& s : small_shapes) compare<T>(s, budget);
  });
}
