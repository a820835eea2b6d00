// The library's main jobs through its public entries, on one core and on all of them.
#include <chrono>
#include <cmath>
#include <complex>
#include <cstdio>
#include <vector>

#include "ozr/blas.h"
#include "ozr/fft.h"
#include "ozr/pde.h"
#include "ozr/serv.h"

namespace {

template <class Job>
double seconds(Job job) {
  double best = 1e30;
  for (int run = 0; run < 3; ++run) {
    const auto start = std::chrono::steady_clock::now();
    job();
    best = std::min(best, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
  }
  return best;
}

template <class Job>
void show(const char* name, const char* result, double value, Job job) {
  const int all = ozr_serv_get_max_threads();
  job();
  ozr_serv_set_num_threads(1);
  const double one = seconds(job);
  ozr_serv_set_num_threads(all);
  const double many = seconds(job);
  std::printf("%-34s %10.1f ms %10.1f ms %7.1fx   %s %.1e\n", name, one * 1e3, many * 1e3, one / many, result, value);
}

}  // namespace

int main() {
  std::printf("%-34s %13s %10d cores %8s\n", "", "1 core", ozr_serv_get_max_threads(), "speed-up");
  const int64_t n = 20'000'000, one = 1;
  const double half = 0.5;
  std::vector<double> x(n, 1.0), y(n, 2.0);
  ozr_blas_daxpy(&n, &half, x.data(), &one, y.data(), &one);
  const double error = std::abs(y[n - 1] - 2.5);
  show("vector update, 20 million", "error", error, [&] { ozr_blas_daxpy(&n, &half, x.data(), &one, y.data(), &one); });

  const int64_t m = 2000;
  const double unit = 1, zero = 0;
  std::vector<double> a(m * m), b(m * m, 0.0), c(m * m);
  for (int64_t i = 0; i < m * m; ++i) a[i] = std::sin(static_cast<double>(i));
  for (int64_t i = 0; i < m; ++i) b[i + i * m] = 2;
  const auto product = [&] {
    ozr_blas_dgemm("N", "N", &m, &m, &m, &unit, a.data(), &m, b.data(), &m, &zero, c.data(), &m);
  };
  product();
  double off = 0;
  for (int64_t i = 0; i < m * m; ++i) off = std::max(off, std::abs(c[i] - 2 * a[i]));
  show("matrix product, 2000 x 2000", "error", off, product);

  const int64_t sides[] = {2048, 1024}, points = sides[0] * sides[1];
  std::vector<std::complex<double>> wave(points, 1.0);
  wave[5] = 3;
  ozr_fft* fft = nullptr;
  ozr_fft_create(&fft, OZR_FFT_COMPLEX, OZR_FFT_DOUBLE, 2, sides);
  ozr_fft_set_scale(fft, 1, 1.0 / points);
  ozr_fft_commit(fft);
  const auto there_and_back = [&] {
    ozr_fft_forward(fft, wave.data(), wave.data());
    ozr_fft_backward(fft, wave.data(), wave.data());
  };
  there_and_back();
  show("Fourier transforms, 2048 x 1024", "error", std::abs(wave[5] - 3.0), there_and_back);
  ozr_fft_free(fft);

  // -Laplace(u) = f with u = x (1 - x) y (1 - y), zero on all sides, where central differences make no error.
  const int64_t intervals[] = {1500, 1500}, line = 1501;
  const double lower[] = {0, 0}, upper[] = {1, 1};
  std::vector<double> grid(line * line);
  const auto bump = [](int64_t i) { return i / 1500.0 * (1 - i / 1500.0); };
  for (int64_t i = 0; i < line * line; ++i) grid[i] = 2 * (bump(i % line) + bump(i / line));
  ozr_pde* pde = nullptr;
  ozr_pde_create(&pde, OZR_PDE_DOUBLE, 2, intervals, lower, upper, "dddd");
  ozr_pde_commit(pde);
  ozr_pde_solve(pde, grid.data(), nullptr);
  const double middle = std::abs(grid[line * line / 2] - 1.0 / 16);
  show("Poisson problem, 1500 x 1500", "error", middle, [&] { ozr_pde_solve(pde, grid.data(), nullptr); });
  ozr_pde_free(pde);
}
