// Triangular solves and multiplies, and batches of small matrices, beside one thread and the published package, which
// takes the matrices of a batch one by one. See bench/beside_package.h for the arguments.
#include "bench/beside_package.h"
#include "ozr/blas_batch.h"
#include "tests/support/matrices.h"

namespace {

// The letters go to the routines as they are, and m by n is the size of B. The order of the
// triangle follows from `side`.
struct Shape {
  const char *side, *uplo, *trans;
  int64_t m, n;
};
// The last four are the lopsided ones: a triangle of order 100 with a long B, then one of order
// 5000 with a thin B.
const Shape shapes[] = {{"L", "L", "N", 100, 100},   {"L", "L", "N", 500, 500},   {"R", "L", "T", 500, 500},
                        {"L", "L", "N", 1000, 1000}, {"L", "U", "T", 1000, 1000}, {"R", "U", "N", 1000, 1000},
                        {"L", "L", "N", 2000, 2000}, {"R", "L", "T", 2000, 2000}, {"L", "L", "N", 5000, 5000},
                        {"R", "L", "T", 5000, 5000}, {"L", "L", "N", 100, 20000}, {"R", "L", "T", 20000, 100},
                        {"L", "L", "N", 5000, 50},   {"R", "L", "T", 50, 5000}};

template <class T, class Routine>
void compare(const char* operation, Routine routine, const Shape& s, double budget) {
  // A multiplies B from the left or the right, so its order is that of the matching side: "R" with
  // 20000 x 100 gives 100.
  const int64_t order = *s.side == 'L' ? s.m : s.n;
  auto a = ozr::test::random_matrix<T>(order, order, 1, 1);
  // Each run overwrites B and nothing restores it, so growth would pile up over the repeats.
  // Dividing by the order keeps the off-diagonal sum of a row from growing with the matrix.
  for (T& x : a.data) x /= ozr::real_t<T>(order);
  for (int64_t j = 0; j < order; ++j) a(j, j) = 1;  // B keeps its size from run to run
  auto b = ozr::test::random_matrix<T>(s.m, s.n, 2, 1);
  const T one = 1;
  const auto run = [&](auto f) { f(s.side, s.uplo, s.trans, "N", &s.m, &s.n, &one, a.ptr(), &a.ld, b.ptr(), &b.ld); };
  const std::string name = ozr::letter<T> + std::string(operation);
  auto* const theirs = ozr::bench::published<void(...)>((name + "_").c_str());
  // Both sides get the same pointers. The published routine also takes four lengths by value at
  // the end, one for each letter argument, as Fortran compilers pass them; gemm below has two.
  ozr::bench::compare(
      budget, (ozr::is_complex<T> ? 4e-9 : 1e-9) * s.m * s.n * order, [&] { run(routine); },
      [&] { run([&](auto... x) { theirs(x..., size_t{1}, size_t{1}, size_t{1}, size_t{1}); }); }, name, s.side, s.uplo,
      s.trans, s.m, s.n);
}

template <class T>
void compare_batches(int64_t n, double budget) {
  // Keeps the work of small sizes about equal: 62564 matrices for n = 4, and still 68 for n = 100.
  // They lie without gaps, n * n apart.
  const int64_t count = 4000000 / (n * n * n) + 64, distance = n * n;
  const auto a = ozr::test::random_vector<T>(count * distance, 1), b = ozr::test::random_vector<T>(count * distance, 2);
  // Only the size of c matters, since beta is zero.
  auto c = a;
  const T one = 1, zero = 0;
  const std::string name = ozr::letter<T> + std::string("gemm");
  auto* const theirs = ozr::bench::published<void(...)>((name + "_").c_str());
  ozr::bench::compare(
      budget, (ozr::is_complex<T> ? 8e-9 : 2e-9) * n * n * n * count,
      [&] {
        ozr::entry::gemm_batch_strided("N", "N", &n, &n, &n, &one, a.data(), &n, &distance, b.data(), &n, &distance,
                                       &zero, c.data(), &n, &distance, &count);
      },
      [&] {
        for (int64_t i = 0; i < count; ++i)
          theirs("N", "N", &n, &n, &n, &one, &a[i * distance], &n, &b[i * distance], &n, &zero, &c[i * distance], &n,
                 size_t{1}, size_t{1});
      },
      name, "batch", count, 'x', n);
}

}  // namespace

int main(int argc, char** argv) {
  ozr::bench::for_precisions(argc, argv, []<class T>(double budget) {
    for (const int64_t n : {4, 8, 16, 50, 100}) compare_batches<T>(n, budget);
    for (const Shape& s : shapes) {
      // A name that covers several types can't be passed as an argument by itself. The generic
      // lambda leaves the choice to the call in compare, where T is known.
      compare<T>(
          "trsm", [](auto... x) { ozr::entry::trsm(x...); }, s, budget);
      compare<T>(
          "trmm", [](auto... x) { ozr::entry::trmm(x...); }, s, budget);
    }
  });
}
