// Rank-k updates and symmetric multiplies on all cores, beside one thread and the published package with its own
// threads. See bench/beside_package.h for the arguments.
#include "bench/beside_package.h"
#include "ozr/blas.h"
#include "tests/support/matrices.h"

namespace {

// The routines take each option as a pointer to one character, so options and options + 1 serve as
// the two arguments without being split. For updates C is n x n and k is the other side of A.
struct Shape {
  const char* options;  // uplo and trans, or side and uplo
  int64_t n, k;
};
const Shape updates[] = {{"LN", 500, 500},   {"LT", 500, 500},   {"LN", 1000, 1000}, {"UT", 1000, 1000},
                         {"LN", 2000, 2000}, {"LN", 5000, 5000}, {"LN", 5000, 100},  {"UT", 5000, 100},
                         {"LN", 100, 50000}, {"LT", 100, 50000}, {"LT", 400, 20000}};
const Shape multiplies[] = {{"LL", 500, 500},   {"RU", 500, 500},   {"LL", 1000, 1000},
                            {"RL", 1000, 1000}, {"LL", 2000, 2000}, {"LL", 5000, 5000},
                            {"LL", 100, 20000}, {"LL", 5000, 50},   {"RL", 50, 5000}};

// `call` runs the operation with the routine it is given.
template <class T, class Ours, class Call>
void compare(const char* operation, const Shape& s, double flops, double budget, Ours ours, Call call) {
  // The name is put together from the letter of the type and the operation: "d" and "syrk" give
  // "dsyrk", and "dsyrk_" is the symbol looked up.
  const std::string name = ozr::letter<T> + std::string(operation);
  auto* const theirs = ozr::bench::published<void(...)>((name + "_").c_str());
  // A complex multiplication and addition cost 8 real operations against 2, hence 4e-9 against
  // 1e-9. The published routine gets the same arguments through call, followed by the lengths of
  // its two character options.
  ozr::bench::compare(
      budget, (ozr::is_complex<T> ? 4e-9 : 1e-9) * flops, [&] { call(ours); },
      [&] { call([&](auto... x) { theirs(x..., size_t{1}, size_t{1}); }); }, name, s.options, s.n, s.k);
}

template <class T>
void compare_update(const Shape& s, double budget) {
  // With 'N' A is n x k, otherwise k x n; the product has order n both ways.
  const bool plain = s.options[1] == 'N';
  const auto a = ozr::test::random_matrix<T>(plain ? s.n : s.k, plain ? s.k : s.n, 1, 1);
  auto c = ozr::test::random_matrix<T>(s.n, s.n, 2, 1);
  const T one = 1;
  // Only one triangle of C is computed, so the count is n * n * k, half of a full multiply. The
  // generic lambda lets the argument types choose the entry for T.
  compare<T>(
      "syrk", s, 1.0 * s.n * s.n * s.k, budget, [](auto... x) { ozr::entry::syrk(x...); },
      [&](auto routine) { routine(s.options, s.options + 1, &s.n, &s.k, &one, a.ptr(), &a.ld, &one, c.ptr(), &c.ld); });
}

// C has s.n rows and s.k columns.
template <class T>
void compare_multiply(const Shape& s, double budget) {
  // A stands on the side named by the first option, and its order has to match that side of C.
  // "RL" with 50 and 5000 takes a 5000 x 5000 A and 2 * 50 * 5000 * 5000 = 2.5e9 operations.
  const int64_t order = s.options[0] == 'L' ? s.n : s.k;
  const auto a = ozr::test::random_matrix<T>(order, order, 1, 1), b = ozr::test::random_matrix<T>(s.n, s.k, 2, 1);
  auto c = ozr::test::random_matrix<T>(s.n, s.k, 3, 1);
  const T one = 1;
  compare<T>(
      "symm", s, 2.0 * s.n * s.k * order, budget, [](auto... x) { ozr::entry::symm(x...); },
      [&](auto routine) {
        routine(s.options, s.options + 1, &s.n, &s.k, &one, a.ptr(), &a.ld, b.ptr(), &b.ld, &one, c.ptr(), &c.ld);
      });
}

}  // namespace

int main(int argc, char** argv) {
  ozr::bench::for_precisions(argc, argv, []<class T>(double budget) {
    for (const Shape& s : updates) compare_update<T>(s, budget);
    for (const Shape& s : multiplies) compare_multiply<T>(s, budget);
  });
}
