// Factorizations by column panels, on teams of every kind, against the matrix they came from.
#include "core/lapack/tuning.h"
#include "ozr/lapack.h"
#include "support/matrices.h"
#include "support/run.h"

namespace ozr::test {
namespace {

template <class T>
struct Lu : ::testing::Test {};
TYPED_TEST_SUITE(Lu, Elements);

// P*L*U from the factors, rows as in the matrix they came from.
template <class T>
Dense<T> rebuild(const Dense<T>& f, const std::vector<int64_t>& pivots) {
  const int64_t k = std::min(f.rows, f.columns);
  Dense<T> l(f.rows, k), u(k, f.columns);
  for (int64_t j = 0; j < f.columns; ++j)
    for (int64_t i = 0; i < f.rows; ++i)
      if (i > j) l(i, j) = f(i, j);
      else u(i, j) = f(i, j);
  for (int64_t j = 0; j < k; ++j) l(j, j) = 1;
  auto a = multiply(l, u);
  for (int64_t i = k - 1; i >= 0; --i)
    for (int64_t j = 0; j < f.columns; ++j) std::swap(a(i, j), a(pivots[i] - 1, j));
  return a;
}

TYPED_TEST(Lu, RebuildsTheMatrix) {
  using T = TypeParam;
  ozr_core_set_tuning(1, "GETRF", 12);
  for (const int threads : {2, 4, 7})
    for (const int lead : {1, 2, 4})
      for (const auto& [m, n] : {std::pair<int64_t, int64_t>{150, 150}, {90, 161}, {161, 90}}) {
        SCOPED_TRACE(testing::Message() << threads << " threads, crew " << lead << ", " << m << " x " << n);
        ozr_core_set_tuning(7, "GETRF", lead);
        const Threads use(threads);
        const Road team("getrf.team");
        const auto a = random_matrix<T>(m, n, 3, 2);
        auto f = a;
        std::vector<int64_t> pivots(std::min(m, n));
        int64_t info = 1;
        entry::getrf(&m, &n, f.ptr(), &f.ld, pivots.data(), &info);
        EXPECT_EQ(info, 0);
        EXPECT_EQ(team.runs(), 1);
        EXPECT_LT(difference(rebuild(f, pivots), a), tolerance<T>(n));
      }
  ozr_core_clear_tuning();
}

}  // namespace
}  // namespace ozr::test
