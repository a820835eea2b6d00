// The driver for singular values: U*S*V^H gives the matrix again, with orthogonal factors, on every team.
#include "core/lapack/tuning.h"
#include "ozr/lapack.h"
#include "support/matrices.h"
#include "support/run.h"

namespace ozr::test {
namespace {

template <class T>
class SingularValues : public ::testing::Test {};
TYPED_TEST_SUITE(SingularValues, Elements);

template <class T>
struct Found {
  Dense<T> u, vt;
  std::vector<real_t<T>> s;
  int64_t info = 7;

  Found(const char* jobs, Dense<T> a, bool tight = false)
      : u(a.rows, jobs[0] == 'A' ? a.rows : std::min(a.rows, a.columns)),
        vt(jobs[1] == 'A' ? a.columns : std::min(a.rows, a.columns), a.columns),
        s(std::min(a.rows, a.columns)) {
    const int64_t k = s.size(), longer = std::max(a.rows, a.columns);
    const int64_t lwork = tight ? std::max(3 * k + longer, 5 * k) : 70 * longer;
    std::vector<T> work(lwork);
    std::vector<real_t<T>> rwork(5 * k);
    const auto call = [&](auto... rest) {
      entry::gesvd(jobs, jobs + 1, &a.rows, &a.columns, a.ptr(), &a.ld, s.data(), u.ptr(), &u.ld, vt.ptr(), &vt.ld,
                   work.data(), &lwork, rest..., &info);
    };
    if constexpr (is_complex<T>) call(rwork.data());
    else call();
  }
};

template <class T>
void expect_identity(const Dense<T>& product) {
  Dense<T> identity(product.rows, product.columns);
  for (int64_t i = 0; i < product.rows; ++i) identity(i, i) = 1;
  EXPECT_LT(difference(product, identity), tolerance<T>(product.rows));
}

TYPED_TEST(SingularValues, RebuildTheMatrix) {
  using T = TypeParam;
  ozr_core_set_tuning(query::block_size, "GEBRD", 8);
  ozr_core_set_tuning(query::crossover, "GEBRD", 12);
  for (const auto& [m, n] : {std::pair<int64_t, int64_t>{40, 40}, {50, 36}, {36, 50}, {70, 20}})
    for (const auto& [threads, granted] : {std::pair{1, 0}, {4, 3}})
      for (const char* jobs : {"SS", "AA", "SN", "NA"})
        for (const double scale : {1.0, letter<real_t<T>> == 's' ? 1e-30 : 1e-200}) {
          SCOPED_TRACE(testing::Message()
                       << m << " x " << n << ' ' << jobs << ", " << threads << " threads, " << scale);
          const Threads use(threads);
          const Switch limit(&core::Switches::team_limit, granted);
          auto a = random_matrix<T>(m, n, 7);
          for (T& x : a.data) x *= static_cast<real_t<T>>(scale);
          const Found<T> values("NN", a), found(jobs, a, threads == 4);
          ASSERT_EQ(found.info, 0);
          EXPECT_LT(difference(found.s, values.s), tolerance<T>(n));
          if (jobs[0] != 'N') expect_identity(multiply(apply('C', found.u), found.u));
          if (jobs[1] != 'N') expect_identity(multiply(found.vt, apply('C', found.vt)));
          if (jobs[0] == 'N' || jobs[1] == 'N') continue;
          Dense<T> scaled(m, n), rows(n, n);
          for (int64_t i = 0; i < std::min(m, n); ++i) {
            for (int64_t r = 0; r < m; ++r) scaled(r, i) = found.u(r, i) * found.s[i];
            for (int64_t c = 0; c < n; ++c) rows(i, c) = found.vt(i, c);
          }
          EXPECT_LT(difference(multiply(scaled, rows), a), tolerance<T>(n));
        }
  ozr_core_clear_tuning();
}

TYPED_TEST(SingularValues, EndForAnInfiniteElement) {
  auto a = random_matrix<TypeParam>(5, 5);
  a(0, 0) = std::numeric_limits<real_t<TypeParam>>::infinity();
  for (const char* jobs : {"AA", "NN"}) EXPECT_GT(Found<TypeParam>(jobs, a).info, 0);
}

}  // namespace
}  // namespace ozr::test
