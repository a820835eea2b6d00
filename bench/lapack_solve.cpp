// LAPACK steps that split their work, on one core and on all, beside the published kernels on one core.
// Runs of a few milliseconds: the best of many shows what the threads bring even on a busy machine.
#include <cmath>
#include <random>

#include "bench/support.h"
#include "core/lapack/compact.h"
#include "core/lapack/kernels.h"

namespace {

using ozr::bench::Threads;

// The fixed seed gives the kernel and the entry the same numbers on every thread count.
std::vector<double> random_values(int64_t n) {
  std::mt19937_64 generator(1);
  std::uniform_real_distribution<double> part(-1, 1);
  std::vector<double> v(n);
  for (double& x : v) x = part(generator);
  return v;
}
std::vector<double> definite(int64_t n) {
  auto a = random_values(n * n);
  // The other elements of a row add up to less than n in magnitude, while the diagonal is at least
  // 2 n - 1. The matrix is therefore far from singular, and either triangle, read as a symmetric
  // matrix, is positive definite. The full array itself is not symmetric.
  for (int64_t j = 0; j < n; ++j) a[j + j * n] += 2 * n;
  return a;
}

// Registers `name` on 1 thread, on all, and with 0 the published kernel.
template <class Body>
void measure(const std::string& name, Body body, bool has_kernel = true) {
  for (int threads : {0, 1, ozr::bench::all_cores()}) {
    if (threads == 0 && !has_kernel) continue;
    const std::string label = name + "/" + (threads ? std::to_string(threads) : std::string("kernel"));
    // Captures by value, because the benchmark runs only after measure has returned.
    benchmark::RegisterBenchmark(label.c_str(),
                                 [=](benchmark::State& state) {
                                   // The count 0 merely marks the kernel, which runs with one
                                   // thread.
                                   const Threads use(std::max(threads, 1));
                                   body(state, threads == 0);
                                 })
        ->UseRealTime()
        ->Unit(benchmark::kMillisecond);
  }
}

// Runs the entry or the kernel on a fresh copy of the data each time.
template <class Run>
void repeat(benchmark::State& state, const std::vector<double>& original, Run run) {
  auto data = original;
  for (auto _ : state) {
    // The copy stays out of the time. It has the size of the vector it replaces, so no new memory
    // is needed.
    state.PauseTiming();
    data = original;
    state.ResumeTiming();
    run(data.data());
  }
}
// Needs a bool named `kernel` where it is used. Entry and kernel take the same arguments, so one
// list serves both.
#define ENTRY_OR_KERNEL(op, ...) (kernel ? ozr::kernel::op(__VA_ARGS__) : ozr::entry::op(__VA_ARGS__))

void interchanges(benchmark::State& state, bool kernel) {
  const int64_t n = 3000, one = 1, steps = 256;
  auto a = random_values(n * n);
  std::vector<int64_t> pivots(steps);
  // Pivots count from 1 and are spread over all rows: i = 1 gives 1 + 7919 % 3000 = 1920.
  // Interchanges only move values, so the matrix needs no restoring between runs.
  for (int64_t i = 0; i < steps; ++i) pivots[i] = 1 + (i * 7919) % n;
  for (auto _ : state) ENTRY_OR_KERNEL(laswp, &n, a.data(), &n, &one, &steps, pivots.data(), &one);
}

void norm(benchmark::State& state, const char* which, bool kernel) {
  const int64_t n = 3000;
  const auto a = random_values(n * n);
  std::vector<double> work(n);
  // The matrix is only read, so runs need no fresh copy. Without a use of the result the compiler
  // might drop the call.
  for (auto _ : state) benchmark::DoNotOptimize(ENTRY_OR_KERNEL(lange, which, &n, &n, a.data(), &n, work.data()));
}

void solve_general(benchmark::State& state, bool kernel) {
  const int64_t n = 700, nrhs = 500;
  auto a = definite(n);
  std::vector<int64_t> pivots(n);
  int64_t info;
  // Factored once and by the kernel in both cases, so that entry and kernel solve with identical
  // factors. Only the right-hand sides change and are restored.
  ozr::kernel::getrf(&n, &n, a.data(), &n, pivots.data(), &info);
  repeat(state, random_values(n * nrhs),
         [&](double* b) { ENTRY_OR_KERNEL(getrs, "N", &n, &nrhs, a.data(), &n, pivots.data(), b, &n, &info); });
}
void solve_definite(benchmark::State& state, bool kernel) {
  const int64_t n = 700, nrhs = 500;
  auto a = definite(n);
  int64_t info;
  // Reads and writes the lower triangle only, so it does not matter that the array is not
  // symmetric. The solves must name the same triangle.
  ozr::kernel::potrf("L", &n, a.data(), &n, &info);
  repeat(state, random_values(n * nrhs),
         [&](double* b) { ENTRY_OR_KERNEL(potrs, "L", &n, &nrhs, a.data(), &n, b, &n, &info); });
}
void solve_packed(benchmark::State& state, bool kernel) {
  const int64_t n = 700, nrhs = 500;
  auto a = definite(n), packed = std::vector<double>();
  // Packs the lower triangle by columns, each from its diagonal to the last row: n - j values for
  // column j and 245,350 in all for n = 700.
  for (int64_t j = 0; j < n; ++j) packed.insert(packed.end(), &a[j + j * n], &a[j * n] + n);
  int64_t info;
  ozr::kernel::pptrf("L", &n, packed.data(), &info);
  repeat(state, random_values(n * nrhs),
         [&](double* b) { ENTRY_OR_KERNEL(pptrs, "L", &n, &nrhs, packed.data(), b, &n, &info); });
}

void invert_triangle(benchmark::State& state, bool kernel) {
  const int64_t n = 1200;
  int64_t info;
  // Only the upper triangle takes part. Its large diagonal keeps it invertible.
  repeat(state, definite(n), [&](double* a) { ENTRY_OR_KERNEL(trtri, "U", "N", &n, a, &n, &info); });
}

void factor_packed(benchmark::State& state, const char* uplo, bool kernel) {
  const int64_t n = 1200;
  int64_t info;
  auto a = definite(n), packed = std::vector<double>();
  // A column of the lower triangle runs from the diagonal down, one of the upper from the top to
  // the diagonal. For n = 3 the columns have 3, 2 and 1 values or 1, 2 and 3.
  for (int64_t j = 0; j < n; ++j)
    if (*uplo == 'L') packed.insert(packed.end(), &a[j + j * n], &a[j * n] + n);
    else packed.insert(packed.end(), &a[j * n], &a[j * n] + j + 1);
  repeat(state, packed, [&](double* ap) { ENTRY_OR_KERNEL(pptrf, uplo, &n, ap, &info); });
}

void factor_batch(benchmark::State& state, bool kernel) {
  const int64_t n = 16, count = 10000;
  const int32_t layout = 102, lower = 122, format = 182;
  int64_t info;
  auto batch = random_values(n * n * count);
  // Four matrices are interleaved: each element is stored four times in a row, once for each
  // matrix. The loop sets all four diagonals to 2 n = 32, more than the 15 other elements of a row
  // can add up to, so each matrix is positive definite. For k = 4 and i = 1 the place is (256 +
  // 17) * 4 = 1092.
  for (int64_t k = 0; k < count; k += 4)
    for (int64_t i = 0; i < n; ++i) std::fill_n(&batch[(k / 4 * n * n + i * (n + 1)) * 4], 4, 2.0 * n);
  repeat(state, batch, [&](double* ap) {
    // The two calls are written out because the kernel takes its arguments by pointer and the
    // entry takes them by value.
    if (kernel) ozr_lapack_ps_dpotrf_compact_ps(&layout, &lower, &n, ap, &n, &info, &format, &count);
    else ozr_lapack_dpotrf_compact(layout, lower, n, ap, n, &info, format, count);
  });
}

// The flag has no name because there is no kernel to choose; main registers this one without it.
void solve_shifted(benchmark::State& state, bool) {
  using T = std::complex<double>;
  const int64_t n = 500;
  std::vector<T> a(n * n, 0.01), shifts(n), x(n * n, 1.0);
  std::vector<double> bounds(n, 10.0), scale(n);
  const double smin = 1e-300, one = 1;
  // Diagonal elements are at least 20 in magnitude, while the others in a column add up to at most
  // 499 * 0.01 = 4.99, below the bound of 10 that is passed for each column.
  for (int64_t j = 0; j < n; ++j) a[j * (n + 1)] = T(20 + j % 7, 1);
  for (auto _ : state)
    ozr_lapack_zlatrsm_uxny("N", &n, &n, a.data(), &n, x.data(), &n, scale.data(), bounds.data(), shifts.data(), &smin,
                            &one);
}

void factor_band(benchmark::State& state, int64_t width, bool kernel) {
  // The band itself takes 2 * width + 1 rows. Row interchanges can push the upper part out by
  // another `width` diagonals, which makes 301 rows for a width of 100.
  const int64_t n = 3000, rows = 3 * width + 1;
  int64_t info;
  std::vector<int64_t> pivots(n);
  repeat(state, random_values(n * rows),
         [&](double* ab) { ENTRY_OR_KERNEL(gbtrf, &n, &n, &width, &width, ab, &rows, pivots.data(), &info); });
}

}  // namespace

// Everything is registered first and run at the end, so the lambdas copy the letter or width of
// their loop.
int main(int argc, char** argv) {
  measure("laswp", interchanges);
  for (const char* which : {"M", "1", "I", "F"})
    measure(std::string("lange_") + which, [=](auto& state, bool kernel) { norm(state, which, kernel); });
  measure("getrs", solve_general);
  measure("potrs", solve_definite);
  measure("pptrs", solve_packed);
  measure("trtri", invert_triangle);
  for (const char* uplo : {"U", "L"})
    measure(std::string("pptrf_") + uplo, [=](auto& s, bool kernel) { factor_packed(s, uplo, kernel); });
  measure("potrf_compact", factor_batch);
  // No line for a kernel: the function ignores the flag and would time the entry under the wrong
  // label.
  measure("latrsm", solve_shifted, false);
  for (int64_t width : {100, 200, 500})
    measure("gbtrf_" + std::to_string(width), [=](auto& s, bool kernel) { factor_band(s, width, kernel); });
  benchmark::Initialize(&argc, argv);
  benchmark::RunSpecifiedBenchmarks();
}
