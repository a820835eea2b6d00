// Short calls after a pause, while the other threads sleep.
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <functional>
#include <numeric>
#include <string_view>
#include <vector>

#include "common/team.h"
#include "core/service/regions.h"
#include "core/service/waking.h"
#include "ozr/blas.h"
#include "ozr/data.h"
#include "ozr/fft.h"
#include "ozr/lapack.h"
#include "ozr/pde.h"
#include "ozr/sparse.h"

namespace ozr::core {
namespace {

// Each call runs twice on equal copies of `a`: right after a team of 8 has worked, and after a
// pause of 20 ms. The number of threads may differ between the two, yet the results are compared
// bit for bit, so a kernel must not let the size of its team change the order of its sums.
TEST(AfterPause, ResultsOfShortCallsAreTheSame) {
  constexpr int64_t n = 150;
  constexpr double half = 0.5, one = 1;
  std::vector<double> a(n * n);
  // The diagonal of this 150 x 150 matrix lies between 4 and 5, other entries at most at 1. It
  // also serves as triangular factor, where the solves divide by the diagonal.
  for (int64_t i = 0; i < n * n; ++i) a[i] = 1.0 / static_cast<double>(i % 97 + 1) + (i % (n + 1) == 0 ? 4 : 0);
  using Result = std::vector<double>;
  constexpr int32_t rows = n * n, entries = 4 * rows;
  std::vector<int32_t> start(rows + 1), column(entries);
  // Row i has the columns i, i + 111, i + 222 and i + 333, wrapped at the end: k = 9 gives row 2
  // and column 113. With 4 entries in each row, start + 1 can serve as the list of row ends.
  for (int32_t k = 0; k < entries; ++k) column[k] = (k / 4 + k % 4 * 111) % rows;
  for (int32_t i = 0; i <= rows; ++i) start[i] = 4 * i;
  std::vector<double> value(entries);
  for (int32_t k = 0; k < entries; ++k) value[k] = a[k % rows];
  ozr_sparse_matrix_i4* sparse;
  ozr_sparse_d_create_csr_i4(&sparse, 0, rows, rows, start.data(), start.data() + 1, column.data(), value.data());
  std::vector<double> sites(n);
  std::iota(sites.begin(), sites.end(), 0.0);
  // All results fit into the n * n = 22500 doubles of c: 110 * 100 complex numbers take 22000, and
  // 149 intervals have 150 points in each direction.
  constexpr int64_t order = 120, grid[] = {110, 100}, intervals[] = {n - 1, n - 1};
  constexpr double lower[] = {0, 0}, upper[] = {1, 1};
  ozr_fft* fft;
  ozr_fft_create(&fft, OZR_FFT_COMPLEX, OZR_FFT_DOUBLE, 2, grid);
  ozr_fft_commit(fft);
  ozr_pde* pde;
  ozr_pde_create(&pde, OZR_PDE_DOUBLE, 2, intervals, lower, upper, "dddd");
  ozr_pde_commit(pde);
  struct Case {
    const char* name;
    std::function<void(Result&)> call;
  };
  const Case cases[] = {
      {"gemm",
       [&](Result& c) {
         ozr_blas_dgemm("N", "T", &order, &order, &order, &half, a.data(), &n, a.data(), &n, &one, c.data(), &n);
       }},
      {"syrk", [&](Result& c) { ozr_blas_dsyrk("L", "N", &order, &order, &half, a.data(), &n, &one, c.data(), &n); }},
      {"symm",
       [&](Result& c) {
         ozr_blas_dsymm("L", "L", &order, &order, &half, a.data(), &n, a.data(), &n, &one, c.data(), &n);
       }},
      {"solve",
       [&](Result& c) {
         int64_t info;
         ozr_lapack_dpotrs("L", &order, &n, a.data(), &n, c.data(), &n, &info);
       }},
      {"interpolate",
       [&](Result& c) { ozr_df_dinterpolate(n, sites.data(), a.data(), n * n, a.data(), c.data(), nullptr); }},
      {"convolve", [&](Result& c) { ozr_conv_dconvolve(n * n - 49, a.data(), 50, a.data(), c.data()); }},
      {"Fourier grid", [&](Result& c) { ozr_fft_forward(fft, c.data(), c.data()); }},
      {"Poisson", [&](Result& c) { ozr_pde_solve(pde, c.data(), nullptr); }},
      {"trsm",
       [&](Result& c) { ozr_blas_dtrsm("L", "L", "N", "N", &order, &order, &half, a.data(), &n, c.data(), &n); }},
      {"sparse", [&](Result& c) {
         ozr_sparse_d_mv_i4(OZR_SPARSE_PLAIN, 1, sparse, {OZR_SPARSE_GENERAL, OZR_SPARSE_FULL, OZR_SPARSE_NON_UNIT},
                            a.data(), 1, c.data());
       }}};
  const int32_t kept = ozr_core_whole_teams()->exchange(0);  // tests take all threads otherwise
  const char* const policy = std::getenv("OMP_WAIT_POLICY");
  const bool doze_off = !policy || std::string_view(policy).empty();
  for (const Case& c : cases) {
    Result awake = a, after_pause = a;
    // Wakes the threads, so that the first call finds them still waiting for work.
    run_team(8, [](Team) {});
    c.call(awake);
    usleep(20'000);
    // With no wait policy set, the threads have gone to sleep and just the caller counts as awake.
    // A policy from the environment may keep all 8 awake.
    EXPECT_EQ(awake_threads(8, 1), doze_off ? 1 : 8) << "threads that wait awake are used at once";
    c.call(after_pause);
    EXPECT_EQ(awake, after_pause) << c.name;
  }
  *ozr_core_whole_teams() = kept;
  ozr_sparse_destroy_i4(sparse);
  ozr_fft_free(fft);
  ozr_pde_free(pde);
}

}  // namespace
}  // namespace ozr::core
