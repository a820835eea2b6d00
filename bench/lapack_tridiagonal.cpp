// Reductions to tridiagonal form on all cores, beside the published package with its own threads, in one
// process.
//
//   bench_lapack_tridiagonal --benchmark_filter='band_q.*/2000'
// On a busy machine set OMP_WAIT_POLICY=passive: threads that wait for work then leave the processor to
// others.
#include <functional>

#include "bench/support.h"
#include "ozr/lapack.h"
#include "tests/support/matrices.h"

namespace {

using ozr::cdouble;
using ozr::bench::published;

// Holds the input, working copy, outputs and workspace for one order n. A Case's ours and theirs
// run on the same buffers, so neither side's time includes allocating them. Members are
// initialised in the order they are declared: n has to stay first, because lwork and the vector
// sizes are computed from it.
struct Problem {
  explicit Problem(int64_t order, bool complex)
      : n(order), input(complex ? 0 : n * n), zinput(complex ? n * n : 0), d(n), e(n), tau(n), work(64 * n), q(n * n) {
    // Only the matrix of the wanted kind is filled. The other stays empty, so a Case whose complex
    // flag does not fit its routine would hand that routine an empty array.
    if (complex) zinput = ozr::test::random_vector<cdouble>(n * n);
    else input = ozr::test::random_vector<double>(n * n);
    ztau.resize(n);
    zwork.resize(64 * n);
  }
  // A reduction overwrites its matrix, so the untouched input is copied back. Once a and za have
  // their size, the assignment reuses their storage.
  void restore() {
    a = input;
    za = zinput;
  }
  int64_t n, lwork = 64 * n, info = 0;
  std::vector<double> input, a;
  std::vector<cdouble> zinput, za;
  std::vector<double> d, e, tau, work, q;
  std::vector<cdouble> ztau, zwork;
};

struct Case {
  const char* name;
  bool complex;
  std::function<void(Problem&)> ours, theirs;
};

// The static pointer lives in the lambda of one expansion, so the symbol is looked up once, on the
// first call. For dsytrd the name becomes "dsytrd_".
#define THEIRS(routine, ...)                                   \
  [](Problem& p) {                                             \
    static auto* const f = published<void(...)>(#routine "_"); \
    f(__VA_ARGS__);                                            \
  }
// Expands to two initialisers, for ours and theirs. The size_t{1} is the hidden length that
// Fortran expects after the arguments for a character argument; dsbtrd has two such arguments and
// so gets two.
#define BOTH(routine, ...) \
  [](Problem& p) { ozr_lapack_##routine(__VA_ARGS__); }, THEIRS(routine, __VA_ARGS__, size_t{1})

// Any n x n array is a band of this many diagonals with room for the bulges.
const int64_t kd = 64, ldab = 2 * kd;

// The packed and band cases read the same n x n array in another layout. With n = 1000 it has
// 1,000,000 values, of which packed storage uses 500,500 and the band ldab * n = 128,000. An order
// below 128 would be too small for the band.
const Case cases[] = {
    {"full_upper", false,
     BOTH(dsytrd, "U", &p.n, p.a.data(), &p.n, p.d.data(), p.e.data(), p.tau.data(), p.work.data(), &p.lwork, &p.info)},
    {"full_lower", false,
     BOTH(dsytrd, "L", &p.n, p.a.data(), &p.n, p.d.data(), p.e.data(), p.tau.data(), p.work.data(), &p.lwork, &p.info)},
    {"hermitian", true,
     BOTH(zhetrd, "L", &p.n, p.za.data(), &p.n, p.d.data(), p.e.data(), p.ztau.data(), p.zwork.data(), &p.lwork,
          &p.info)},
    {"packed_upper", false, BOTH(dsptrd, "U", &p.n, p.a.data(), p.d.data(), p.e.data(), p.tau.data(), &p.info)},
    {"packed_lower", false, BOTH(dsptrd, "L", &p.n, p.a.data(), p.d.data(), p.e.data(), p.tau.data(), &p.info)},
    {"band", false,
     [](Problem& p) {
       ozr_lapack_dsbrdbn("L", &p.n, &kd, p.a.data(), &ldab, p.d.data(), p.e.data(), p.work.data(), &p.lwork, &p.info);
     },
     THEIRS(dsbtrd, "N", "L", &p.n, &kd, p.a.data(), &ldab, p.d.data(), p.e.data(), p.q.data(), &p.n, p.work.data(),
            &p.info, size_t{1}, size_t{1})},
    {"band_q", false,
     [](Problem& p) {
       ozr_lapack_dsbrdbm("V", "L", &p.n, &kd, p.a.data(), &ldab, p.d.data(), p.e.data(), p.q.data(), &p.n,
                          p.work.data(), &p.lwork, &p.info);
     },
     THEIRS(dsbtrd, "V", "L", &p.n, &kd, p.a.data(), &ldab, p.d.data(), p.e.data(), p.q.data(), &p.n, p.work.data(),
            &p.info, size_t{1}, size_t{1})},
};

void run(benchmark::State& state, const Case& which, bool ours) {
  Problem problem(state.range(0), which.complex);
  const ozr::bench::Threads use(ozr::bench::all_cores());
  const auto restore = [&] { problem.restore(); };
  ozr::bench::time_best(state, 0, restore, [&] { (ours ? which.ours : which.theirs)(problem); });
  // info is what the last call left there.
  if (problem.info) state.SkipWithError("the reduction failed");
}

}  // namespace

int main(int argc, char** argv) {
  for (const Case& which : cases)
    for (const int64_t n : {1000, 2000, 4000}) ozr::bench::register_both(which, {n}, run);
  ozr::bench::run_registered(argc, argv);
}
