// Bands in full storage to bidiagonal form.
#include "core/lapack/kernels.h"
#include "core/lapack/tuning.h"
#include "support/matrices.h"
#include "support/run.h"

namespace ozr::test {
namespace {

// Reduces band matrices to upper bidiagonal form with gbbrdm and checks the result without a
// reference for the form itself. Where no transformations are kept, the singular values must
// survive; where they are, multiplying them back must give the band. One call object holds all
// arguments, so a test changes just what it is about. The fixture clears the tuning after each
// test, since a value set there would otherwise reach the next one.
template <class T>
struct BandToBidiagonal : ::testing::Test {
  ~BandToBidiagonal() { ozr_core_clear_tuning(); }
};
TYPED_TEST_SUITE(BandToBidiagonal, Elements);

template <class T>
struct Call {
  // Both transformation matrices start as identities, so a run that applies to them what it does
  // leaves the transformations themselves.
  Call(const Dense<T>& band, int64_t below, int64_t above)
      : m(band.rows), n(band.columns), ncc(m), kl(below), ku(above), ab(band), q(m, m), pt(n, n) {
    for (int64_t i = 0; i < m; ++i) q(i, i) = 1;
    for (int64_t i = 0; i < n; ++i) pt(i, i) = 1;
  }
  // A length of -1 asks for the workspace size, and the answer needs one element to be written to,
  // hence the lower limit on the resize. `info` starts at 1, so a routine that never sets it does
  // not pass for a success.
  int64_t run(const char* vect, int64_t job, int64_t lwork) {
    work.resize(std::max<int64_t>(lwork, 1));
    entry::gbbrdm(vect, &job, &m, &n, &ncc, &kl, &ku, ab.ptr(), &ab.ld, q.ptr(), &q.ld, pt.ptr(), &pt.ld, &unused, &one,
                  work.data(), &lwork, &info);
    return info;
  }
  // The workspace returns the diagonal from element 0 and the superdiagonal from element n. With m
  // < n the last row also has an entry to the right of the diagonal: 50 x 90 gives 50 of each, 50
  // x 50 would give 50 and 49.
  Dense<T> bidiagonal() const {
    Dense<T> b(m, n);
    for (int64_t i = 0; i < std::min(m, n); ++i) {
      b(i, i) = work[i];
      if (i + 1 < n) b(i, i + 1) = work[n + i];
    }
    return b;
  }
  int64_t m, n, ncc, kl, ku, one = 1, info = 1;
  Dense<T> ab, q, pt;
  T unused{};
  std::vector<T> work;
};

struct Shape {
  int64_t m, n, kl, ku;
};
// Includes single-sided bands, a band that is already diagonal, and bands wider than the matrix,
// such as 40 + 40 in 30 x 29.
const Shape shapes[] = {{1, 1, 2, 1},   {5, 4, 0, 0},   {20, 20, 1, 0}, {20, 20, 0, 1}, {30, 30, 0, 5},  {40, 40, 3, 0},
                        {60, 60, 7, 4}, {90, 50, 5, 3}, {50, 90, 3, 6}, {50, 57, 9, 1}, {30, 29, 40, 40}};

TYPED_TEST(BandToBidiagonal, KeepsSingularValues) {
  using T = TypeParam;
  using R = real_t<T>;
  for (const auto& [m, n, kl, ku] : shapes)
    for (const auto& [threads, granted] : {std::pair{1, 0}, {2, 0}, {7, 0}, {7, 3}}) {
      SCOPED_TRACE(testing::Message() << m << " x " << n << ", " << kl << " + " << ku << ", " << threads << " threads");
      const Threads use(threads);
      const Switch limit(&core::Switches::team_limit, granted);
      const auto a = random_banded<T>(m, n, kl, ku, m + kl);
      Call<T> call(a, kl, ku);
      // The size query must leave the band alone, because the next call reduces the same object.
      ASSERT_EQ(call.run("N", 0, -1), 0);
      ASSERT_EQ(call.run("N", 0, static_cast<int64_t>(std::real(call.work[0]))), 0);

      // Takes its matrix by value, as gesvd destroys its input. Orthogonal transformations from
      // both sides do not change singular values, so the band and its bidiagonal form must agree
      // in them.
      const auto values = [](Dense<T> matrix) {
        const int64_t lwork = 64 * (matrix.rows + matrix.columns), one = 1;
        std::vector<T> work(lwork);
        std::vector<R> found(std::min(matrix.rows, matrix.columns)), rwork(lwork);
        T unused[1];
        int64_t info = 1;
        if constexpr (is_complex<T>)
          kernel::gesvd("N", "N", &matrix.rows, &matrix.columns, matrix.ptr(), &matrix.ld, found.data(), unused, &one,
                        unused, &one, work.data(), &lwork, rwork.data(), &info);
        else
          kernel::gesvd("N", "N", &matrix.rows, &matrix.columns, matrix.ptr(), &matrix.ld, found.data(), unused, &one,
                        unused, &one, work.data(), &lwork, &info);
        EXPECT_EQ(info, 0);
        return found;
      };
      EXPECT_LT(difference(values(call.bidiagonal()), values(a)), tolerance<T>(std::max(m, n)));
      for (const T x : call.work) ASSERT_TRUE(std::isfinite(std::abs(x)));
      // The n diagonal and n - 1 superdiagonal elements fill places 0 to 2n - 2. They must be real
      // for complex matrices too.
      for (int64_t i = 0; i < 2 * n - 1; ++i) EXPECT_LT(std::abs(std::imag(call.work[i])), tolerance<T>());
    }
}

// Only real types are used here, so a plain transpose inverts the transformations below.
template <class T>
struct BandTransforms : BandToBidiagonal<T> {};
using Reals = ::testing::Types<float, double>;
TYPED_TEST_SUITE(BandTransforms, Reals);

TYPED_TEST(BandTransforms, RebuildTheBand) {
  using T = TypeParam;
  ozr_core_set_tuning(query::least_block_size, "GBBRDM", 5);
  for (const auto& [m, n, kl, ku] : shapes)
    for (const int threads : {1, 2, 7}) {
      SCOPED_TRACE(testing::Message() << m << " x " << n << ", " << kl << " + " << ku << ", " << threads << " threads");
      const Threads use(threads);
      const auto a = random_banded<T>(m, n, kl, ku, m + kl);
      const double enough = tolerance<T>(m + n);
      Call<T> formed(a, kl, ku), applied(a, kl, ku);
      ASSERT_EQ(formed.run("B", 1, 4000), 0);
      EXPECT_LT(difference(multiply(formed.q, multiply(formed.bidiagonal(), formed.pt)), a), enough);
      // A fresh call object supplies the identity that the transpose of Q times Q is compared
      // with.
      EXPECT_LT(difference(multiply(apply('T', formed.q), formed.q), Call<T>(a, kl, ku).q), enough);

      const auto left = random_matrix<T>(m, m, 2), right = random_matrix<T>(n, n, 3);
      applied.q = left;
      applied.pt = right;
      // With job 0 the transformations go into what the two matrices already hold: `left` is
      // multiplied by the transpose of Q from the left, `right` by P from the right. The
      // explicitly formed matrices of the first run give the expected products.
      ASSERT_EQ(applied.run("B", 0, 4000), 0);
      EXPECT_LT(difference(applied.q, multiply(apply('T', formed.q), left)), enough);
      EXPECT_LT(difference(applied.pt, multiply(right, apply('T', formed.pt))), enough);
    }
}

TYPED_TEST(BandToBidiagonal, RefusesBadArgumentsAndFailedAllocations) {
  using T = TypeParam;
  const Threads use(2);
  const auto a = random_banded<T>(20, 20, 2, 2);
  // Changes one field after construction, so the arrays still have the sizes for 20 x 20.
  const auto with = [&](int64_t Call<T>::*field, int64_t value) {
    Call<T> call(a, 2, 2);
    call.*field = value;
    return call.run("B", 1, 1000);
  };
  EXPECT_EQ(Call<T>(a, 2, 2).run("X", 1, 1000), -1);
  EXPECT_EQ(with(&Call<T>::m, -1), -2);
  EXPECT_EQ(with(&Call<T>::kl, -1), -5);
  // A leading dimension of 20 is too small for 21 rows. The answer names the argument by its
  // place, and `job` is not counted: m is 2, kl is 5, the leading dimension of the band is 8.
  EXPECT_EQ(with(&Call<T>::m, 21), -8);
  EXPECT_EQ(Call<T>(a, 2, 2).run("N", 1, 47), -16);
  Call<T> call(a, 2, 2);
  const Switch failing(&core::Switches::fail_allocation, 1);
  EXPECT_EQ(call.run("B", 1, 1000), -100);
  // The band must be untouched after the failure, so the allocation has to come before the first
  // write to it.
  EXPECT_EQ(call.ab.data, a.data);
}

}  // namespace
}  // namespace ozr::test
