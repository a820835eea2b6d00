// Reduction to bidiagonal form and eigenvectors of tridiagonal matrices on all cores, beside the published
// package with its own threads, in one process. Ways of one line run in turns; the last figure is how many
// times faster ours is.
//
//   bench_lapack_bidiagonal [seconds for each line] [order ...]
#include <cmath>
#include <numeric>
#include <string>

#include "bench/beside_package.h"
#include "core/lapack/kernels.h"
#include "ozr/lapack.h"
#include "tests/support/matrices.h"

namespace {

using namespace ozr;
using bench::published;

// Seconds for one line of the report, unless the first argument of the program replaces it.
double budget = 1;

// Both callables must restore their own input, because they are run many times and in turns. Times
// come in seconds and are printed in milliseconds.
void report(const char* name, int64_t n, std::function<void()> ours, std::function<void()> theirs) {
  const auto best = bench::best_in_turns<2>({std::move(ours), std::move(theirs)}, budget);
  std::printf("%-28s n = %5ld  %9.1f ms  %9.1f ms  %6.2f\n", name, static_cast<long>(n), 1e3 * best[0], 1e3 * best[1],
              best[1] / best[0]);
  std::fflush(stdout);
}

// Times one reduction of an m x n matrix. Both sides share the matrix, the workspace and the
// outputs, which is possible because they never run at the same time.
template <class T>
void reduction(const char* name, int64_t m, int64_t n,
               void (*ours)(ozr_in, ozr_in, T*, ozr_in, real_t<T>*, real_t<T>*, T*, T*, T*, ozr_in, int64_t*),
               const char* theirs) {
  const auto input = test::random_vector<T>(m * n);
  auto a = input;
  const int64_t lwork = 64 * (m + n);
  std::vector<real_t<T>> d(m + n), e(m + n);
  std::vector<T> tauq(m + n), taup(m + n), work(lwork);
  int64_t info;
  const auto call = [&, m, n](auto* routine) {
    // The reduction overwrites its matrix. This copy is part of the time on both sides, so it
    // draws the ratio slightly towards 1.
    a = input;
    routine(&m, &n, a.data(), &m, d.data(), e.data(), tauq.data(), taup.data(), work.data(), &lwork, &info);
  };
  report(
      name, n, [&] { call(ours); },
      [&] {
        call(published<void(ozr_in, ozr_in, T*, ozr_in, real_t<T>*, real_t<T>*, T*, T*, T*, ozr_in, int64_t*)>(theirs));
      });
}

void tridiagonal(int64_t n) {
  // Like what comes from a full random matrix: with even couplings half of the eigenvalues would drop out at
  // once.
  const auto d0 = test::random_vector<double>(n);
  std::vector<double> e0(n);
  // The couplings fall from sqrt(n / 2) to sqrt(1 / 2), for n = 1000 from 22.4 to 0.71. The matrix
  // has only n - 1 of them; the last element is spare.
  for (int64_t i = 0; i < n; ++i) e0[i] = std::sqrt(static_cast<double>(n - i) / 2);
  auto d = d0, e = e0;
  // Room for the variant with the most need, "V". The 80 n integers cover the 6 + 6 n + 5 n log2 n
  // that dstedc asks for, with the logarithm rounded up, as far as n = 16384.
  const int64_t lwork = 5 * n * n + 100 * n, liwork = 6 + 80 * n;
  std::vector<double> z(n * n), work(lwork);
  std::vector<int64_t> iwork(liwork);
  int64_t info;
  for (const char* compz : {"I", "V"}) {
    // `length` is empty for our entry and holds the length of the letter for the published
    // routine.
    const auto call = [&](auto* routine, auto... length) {
      // The routine leaves eigenvalues in d and destroys e, so both are set anew. z is not: "V"
      // multiplies into whatever z holds, which is the orthogonal matrix of the run before, and
      // the result is orthogonal again.
      d = d0, e = e0;
      routine(compz, &n, d.data(), e.data(), z.data(), &n, work.data(), &lwork, iwork.data(), &liwork, &info,
              length...);
    };
    using Published = void(ozr_letter, ozr_in, double*, double*, double*, ozr_in, double*, ozr_in, int64_t*, ozr_in,
                           int64_t*, size_t);
    report(
        *compz == 'I' ? "divide and conquer" : "  with a full matrix", n, [&] { call(ozr_lapack_dstedc); },
        [&] { call(published<Published>("dstedc_"), size_t{1}); });
  }

  // Eigenvectors alone, for the eigenvalues that are there now.
  std::vector<int64_t> block(n, 1), split(n, n), failed(n);
  // The last run above left the eigenvalues in d, in ascending order as dstein needs them. The
  // lines above must therefore come first. The matrix itself is still intact in d0 and e0.
  const auto w = d;
  const auto call = [&](auto* routine) {
    routine(&n, d0.data(), e0.data(), &n, w.data(), block.data(), split.data(), z.data(), &n, work.data(), iwork.data(),
            failed.data(), &info);
  };
  report(
      "inverse iteration", n, [&] { call(ozr_lapack_dstein); },
      [&] {
        call(published<void(ozr_in, const double*, const double*, ozr_in, const double*, ozr_in, ozr_in, double*,
                            ozr_in, double*, int64_t*, int64_t*, int64_t*)>("dstein_"));
      });
}

// Our routine works on a full n x n array that holds a band, the published one on band storage.
// Each side has its own random values and restores its own input.
void band(int64_t n) {
  // Band storage has a row for each diagonal: 32 below, 32 above and the main one make ld = 65.
  const int64_t k = 32, one = 1, none = 0, ld = 2 * k + 1, lwork = 3000 + 4 * n;
  const auto input = test::random_banded<double>(n, n, k, k);
  const auto packed = test::random_vector<double>(ld * n);
  auto a = input;
  auto ab = packed;
  std::vector<double> q(n * n), pt(n * n), work(lwork), d(n), e(n);
  int64_t info;
  for (const char* vect : {"N", "B"})
    report(
        *vect == 'N' ? "band" : "  with Q and P", n,
        [&] {
          a.data = input.data;
          ozr_lapack_dgbbrdm(vect, &one, &n, &n, &none, &k, &k, a.ptr(), &n, q.data(), &n, pt.data(), &n, &work[0],
                             &one, work.data(), &lwork, &info);
        },
        [&] {
          ab = packed;
          // `none` says that there are no columns of a further matrix to update, so the workspace
          // merely stands in for that argument.
          published<void(ozr_letter, ozr_in, ozr_in, ozr_in, ozr_in, ozr_in, double*, ozr_in, double*, double*, double*,
                         ozr_in, double*, ozr_in, double*, ozr_in, double*, int64_t*, size_t)>("dgbbrd_")(
              vect, &n, &n, &none, &k, &k, ab.data(), &ld, d.data(), e.data(), q.data(), &n, pt.data(), &n, work.data(),
              &one, work.data(), &info, size_t{1});
        });
}

// Beside the serial kernel: the package has no such routine.
void rotations(int64_t n) {
  std::vector<double> a(n * n);
  for (const int64_t k : {4, 64}) {
    std::vector<double> cs(2 * k * n);
    // Columns of length n hold 0.8 and 0.6 by turns. Their squares add up to 1, so each pair is a
    // true rotation. The matrix is all zeros and stays so, and needs no restoring.
    for (size_t i = 0; i < cs.size(); ++i) cs[i] = i / n % 2 ? 0.6 : 0.8;
    for (const char* side : {"L", "R"}) {
      const auto call = [&](auto* routine) {
        routine(side, "V", "F", &n, &n, &k, cs.data(), &n, a.data(), &n, nullptr, nullptr, nullptr);
      };
      const std::string name = std::to_string(k) + " rotation sweeps, " + side;
      report(
          name.c_str(), n, [&] { call(ozr_lapack_dlasr3); }, [&] { call(ozr_lapack_xdlasr3); });
    }
  }
}

}  // namespace

// Each order prints twelve lines: three reductions, three for tridiagonal matrices, two for bands
// and four for rotations. The three default orders thus take 36 times the budget or more.
int main(int argc, char** argv) {
  if (argc > 1) budget = std::atof(argv[1]);
  std::vector<int64_t> orders;
  for (int i = 2; i < argc; ++i) orders.push_back(std::atoll(argv[i]));
  if (orders.empty()) orders = {1000, 2000, 4000};
  const bench::Threads use(bench::all_cores());
  std::printf("%45s  %12s  %12s\n", "ours", "published", "ratio");
  for (const int64_t n : orders) {
    reduction<double>("full", n, n, ozr_lapack_dgebrd, "dgebrd_");
    // With fewer rows than columns the result is lower bidiagonal, another path than that of the
    // square case. The line shows only n, the number of columns.
    reduction<double>("full, wide", n / 2, n, ozr_lapack_dgebrd, "dgebrd_");
    reduction<cdouble>("full, complex", n, n, ozr_lapack_zgebrd, "zgebrd_");
    tridiagonal(n);
    band(n);
    rotations(n);
  }
}
