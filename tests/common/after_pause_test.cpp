// Short calls after a pause, while the other threads sleep.
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <functional>
#include <string_view>
#include <vector>

#include "common/team.h"
#include "core/service/regions.h"
#include "core/service/waking.h"
#include "ozr/blas.h"
#include "ozr/sparse.h"

namespace ozr::core {
namespace {

TEST(AfterPause, ResultsOfShortCallsAreTheSame) {
  constexpr int64_t n = 150;
  constexpr double half = 0.5, one = 1;
  std::vector<double> a(n * n);
  for (int64_t i = 0; i < n * n; ++i) a[i] = 1.0 / static_cast<double>(i % 97 + 1) + (i % (n + 1) == 0 ? 4 : 0);
  using Result = std::vector<double>;
  constexpr int32_t rows = n * n, entries = 4 * rows;
  std::vector<int32_t> start(rows + 1), column(entries);
  for (int32_t k = 0; k < entries; ++k) column[k] = (k / 4 + k % 4 * 111) % rows;
  for (int32_t i = 0; i <= rows; ++i) start[i] = 4 * i;
  std::vector<double> value(entries);
  for (int32_t k = 0; k < entries; ++k) value[k] = a[k % rows];
  ozr_sparse_matrix_i4* sparse;
  ozr_sparse_d_create_csr_i4(&sparse, 0, rows, rows, start.data(), start.data() + 1, column.data(), value.data());
  struct Case {
    const char* name;
    std::function<void(Result&)> call;
  };
  const Case cases[] = {
      {"gemm",
       [&](Result& c) { ozr_blas_dgemm("N", "T", &n, &n, &n, &half, a.data(), &n, a.data(), &n, &one, c.data(), &n); }},
      {"syrk", [&](Result& c) { ozr_blas_dsyrk("L", "N", &n, &n, &half, a.data(), &n, &one, c.data(), &n); }},
      {"trsm", [&](Result& c) { ozr_blas_dtrsm("L", "L", "N", "N", &n, &n, &half, a.data(), &n, c.data(), &n); }},
      {"sparse", [&](Result& c) {
         ozr_sparse_d_mv_i4(OZR_SPARSE_PLAIN, 1, sparse, {OZR_SPARSE_GENERAL, OZR_SPARSE_FULL, OZR_SPARSE_NON_UNIT},
                            a.data(), 1, c.data());
       }}};
  const int32_t kept = ozr_core_whole_teams()->exchange(0);  // tests take all threads otherwise
  const char* const policy = std::getenv("OMP_WAIT_POLICY");
  const bool doze_off = !policy || std::string_view(policy).empty();
  for (const Case& c : cases) {
    Result awake = a, after_pause = a;
    run_team(8, [](Team) {});
    c.call(awake);
    usleep(20'000);
    EXPECT_EQ(done_before_others_wake(8, 1), doze_off) << "threads that wait awake are used at once";
    c.call(after_pause);
    EXPECT_EQ(awake, after_pause) << c.name;
  }
  *ozr_core_whole_teams() = kept;
  ozr_sparse_destroy_i4(sparse);
}

}  // namespace
}  // namespace ozr::core
