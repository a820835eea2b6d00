// Symmetric and Hermitian indefinite factorizations on all cores, beside the published package with its own
// threads, in one process.
//
//   bench_lapack_indefinite --benchmark_filter='full_lower.*/2000'
#include <functional>

#include "bench/support.h"
#include "ozr/lapack.h"
#include "tests/support/matrices.h"

namespace {

using ozr::cdouble;

// Holds real and complex problems alike in arrays of doubles; a complex one gets twice as many.
// Order 500 takes 250,000 doubles for a real matrix and 500,000 for a complex one.
struct Problem {
  explicit Problem(int64_t order, bool complex)
      : n(order),
        lwork(256 * n),
        input(ozr::test::random_vector<double>(n * n * (complex ? 2 : 1))),
        a(input),
        work(lwork * (complex ? 2 : 1)),
        pivots(n) {}
  // The standard lays out a complex number as its real part followed by its imaginary part, which
  // allows this view of an array of doubles.
  cdouble* za() { return reinterpret_cast<cdouble*>(a.data()); }
  cdouble* zwork() { return reinterpret_cast<cdouble*>(work.data()); }
  // n and lwork stay ahead of the vectors: members are initialized in the order of declaration,
  // and the sizes of the vectors depend on these two.
  int64_t n, lwork, info = 0;
  std::vector<double> input, a, work;
  std::vector<int64_t> pivots;
};

struct Case {
  const char* name;
  bool complex;
  std::function<void(Problem&)> ours, theirs;
};

// Expands to two callables with a comma between them, which fill `ours` and `theirs` of a Case in
// that order. The arguments are written in terms of the parameter p. The published symbol is
// looked up once, at the first call, and gets the length of its letter at the end.
#define BOTH(routine, ...)                                                 \
  [](Problem& p) { ozr_lapack_##routine(__VA_ARGS__); }, [](Problem& p) {  \
    static auto* const f = ozr::bench::published<void(...)>(#routine "_"); \
    f(__VA_ARGS__, size_t{1});                                             \
  }
#define FULL(uplo) uplo, &p.n, p.a.data(), &p.n, p.pivots.data(), p.work.data(), &p.lwork, &p.info
#define COMPLEX(uplo) uplo, &p.n, p.za(), &p.n, p.pivots.data(), p.zwork(), &p.lwork, &p.info
// The packed cases use only the first n (n + 1) / 2 elements of the square array.
const Case cases[] = {
    {"full_lower", false, BOTH(dsytrf, FULL("L"))},
    {"full_upper", false, BOTH(dsytrf, FULL("U"))},
    {"packed_lower", false, BOTH(dsptrf, "L", &p.n, p.a.data(), p.pivots.data(), &p.info)},
    {"packed_upper", false, BOTH(dsptrf, "U", &p.n, p.a.data(), p.pivots.data(), &p.info)},
    {"complex_lower", true, BOTH(zsytrf, COMPLEX("L"))},
    {"hermitian_lower", true, BOTH(zhetrf, COMPLEX("L"))},
};

void run(benchmark::State& state, const Case& which, bool ours) {
  Problem problem(state.range(0), which.complex);
  const ozr::bench::Threads use(ozr::bench::all_cores());
  const auto n = static_cast<double>(problem.n);
  // The factorization overwrites the matrix, and factoring the result again would be another
  // problem.
  const auto restore = [&] { problem.a = problem.input; };
  // Counts n^3 / 3 operations, four times as many for complex matrices: 0.33 * 10^9 and 1.33 *
  // 10^9 for n = 1000.
  ozr::bench::time_best(state, (which.complex ? 4 : 1) * n * n * n / 3, restore,
                        [&] { (ours ? which.ours : which.theirs)(problem); });
}

}  // namespace

int main(int argc, char** argv) {
  for (const Case& which : cases)
    for (const int64_t n : {500, 1000, 2000, 4000, 6000}) ozr::bench::register_both(which, {n}, run);
  ozr::bench::run_registered(argc, argv);
}
