// Pairs of complex matrices to Hessenberg-triangular and to Schur form, on orders that threads take.
#include "core/lapack/kernels.h"
#include "core/lapack/tuning.h"
#include "support/matrices.h"
#include "support/run.h"
#include "support/widths.h"

namespace ozr::test {
namespace {

// Draws random complex pairs, reduces them to Hessenberg-triangular form with entry::gghrd,
// iterates them to Schur form with entry::hgeqz, and checks the zeros, the eigenvalues and the
// matrices multiplied back together. Pair holds the matrices together with the outputs and work
// space of both routines, so a copy made before a call serves as the original that expect_rebuilds
// compares with. The typed tests repeat this for several thread counts and team limits, and Road
// counters tell whether the expected code paths ran.
template <class T>
Dense<T> product(const Dense<T>& a, const char* op, const Dense<T>& b) {
  // gemm gets b.columns as the width of the result even for op "C", where b.rows would be right;
  // equal orders make the two the same.
  Dense<T> c(a.rows, b.rows);  // all are square
  const T one = 1, zero = 0;
  kernel::gemm("N", op, &c.rows, &c.columns, &a.columns, &one, a.ptr(), &a.ld, b.ptr(), &b.ld, &zero, c.ptr(), &c.ld);
  return c;
}
template <class T>
Dense<T> identity(int64_t n) {
  Dense<T> a(n, n);
  for (int64_t i = 0; i < n; ++i) a(i, i) = 1;
  return a;
}
// Rows more than `below` under the diagonal are exactly zero.
template <class T>
bool cleared(const Dense<T>& a, int64_t below) {
  // The comparison is exact, so the routines have to store zeros and not rounding remains. With
  // below = 1, column 0 is checked from row 2, which leaves the subdiagonal of a Hessenberg matrix
  // alone; with below = 0 it is checked from row 1. A NaN counts as not cleared.
  for (int64_t j = 0; j < a.columns; ++j)
    for (int64_t i = j + below + 1; i < a.rows; ++i)
      if (a(i, j) != T(0)) return false;
  return true;
}

// A and triangular B, reduced already outside the given rows.
template <class T>
struct Pair {
  // The range lo to hi counts from 1, as LAPACK does, and hi = 0 stands for n.
  explicit Pair(int64_t n, int64_t lo = 1, int64_t hi = 0)
      : n(n),
        ilo(lo),
        ihi(hi ? hi : n),
        a(random_matrix<T>(n, n, 1, 3)),
        b(random_matrix<T>(n, n, 2, 1)),
        q(identity<T>(n)),
        z(identity<T>(n)),
        alpha(n),
        beta(n),
        work(n),
        rwork(n) {
    for (int64_t j = 0; j < n; ++j) {
      // Adds about 42.5 for n = 451, to hold the diagonal away from zero: triangular matrices with
      // plain random entries tend to be very badly conditioned.
      b(j, j) += real_t<T>(2 * std::sqrt(n));
      for (int64_t i = j + 1; i < n; ++i) {
        b(i, j) = 0;
        // gghrd relies on a being triangular outside the range. With 100 and 250 this clears
        // columns 0 to 98 below the diagonal and rows 250 and up left of it.
        if (j + 1 < ilo || i + 1 > ihi) a(i, j) = 0;
      }
    }
  }
  // "I" makes the routine start from an identity of its own and "V" multiplies into the matrix
  // given. As q and z begin as identities, both must lead to the same kind of result; "N" leaves
  // them as they are.
  int64_t reduce(const char* compq, const char* compz) {
    entry::gghrd(compq, compz, &n, &ilo, &ihi, a.ptr(), &a.ld, b.ptr(), &b.ld, q.ptr(), &q.ld, z.ptr(), &z.ld, &info);
    return info;
  }
  int64_t iterate(const char* job, const char* compq, const char* compz) {
    const int64_t lwork = n;
    entry::hgeqz(job, compq, compz, &n, &ilo, &ihi, a.ptr(), &a.ld, b.ptr(), &b.ld, alpha.data(), beta.data(), q.ptr(),
                 &q.ld, z.ptr(), &z.ld, work.data(), &lwork, rwork.data(), &info);
    return info;
  }
  // Q and Z are unitary and lead back to the original pair.
  void expect_rebuilds(const Pair& original) const {
    const double enough = tolerance<T>(n);
    // The reduced pair is Q^H A Z, so the original comes back as Q A Z^H.
    EXPECT_LT(difference(product(product(q, "N", a), "C", z), original.a), enough);
    EXPECT_LT(difference(product(product(q, "N", b), "C", z), original.b), enough);
    EXPECT_LT(difference(product(q, "C", q), identity<T>(n)), enough);
    EXPECT_LT(difference(product(z, "C", z), identity<T>(n)), enough);
  }

  // info starts as 1, so a first call that never sets it can't pass for a success.
  int64_t n, ilo, ihi, info = 1;
  Dense<T> a, b, q, z;
  std::vector<T> alpha, beta, work;
  std::vector<real_t<T>> rwork;
};

// Element type, threads and the most that a team gets (0: all).
template <class T, int wanted, int most>
struct Case {
  using Element = T;
  static constexpr int threads = wanted, limit = most;
};
using Cases = ::testing::Types<Case<cfloat, 1, 0>, Case<cfloat, 2, 0>, Case<cfloat, 7, 3>, Case<cdouble, 4, 0>,
                               Case<cdouble, 7, 0>, Case<cdouble, 7, 1>>;
template <class C>
struct GeneralizedPair : ::testing::Test {
  const Threads use{C::threads};
  const Switch<int32_t> most{&core::Switches::team_limit, C::limit};
};
TYPED_TEST_SUITE(GeneralizedPair, Cases);

TYPED_TEST(GeneralizedPair, BecomesHessenbergAndTriangular) {
  using T = typename TypeParam::Element;
  // The first pair is reduced over its whole order, the second only in rows 100 to 250, with
  // triangular parts on both sides.
  for (const Pair<T>& original : {Pair<T>(451), Pair<T>(470, 100, 250)}) {
    const Road road("lapack.gghrd"), later("lapack.applycr");
    Pair<T> pair = original;
    ASSERT_EQ(pair.reduce("I", "V"), 0);
    EXPECT_EQ(road.runs(), 1);
    // Goes by the threads asked for, not by the team limit: the case with 7 threads and a limit of
    // 1 has to take this road too.
    EXPECT_EQ(later.runs() > 0, TypeParam::threads > 1);
    EXPECT_TRUE(cleared(pair.a, 1));
    EXPECT_TRUE(cleared(pair.b, 0));
    pair.expect_rebuilds(original);
  }
}

// Zeros on T's diagonal are infinite eigenvalues, which the iteration splits off in ways of their own.
TYPED_TEST(GeneralizedPair, BecomesTriangularWithItsEigenvalues) {
  using T = typename TypeParam::Element;
  using R = real_t<T>;
  Pair<T> start(454, 3, 452);
  // With "N" the rotations aren't collected, so q and z stay identities and the reduced pair
  // itself is the original for what follows.
  ASSERT_EQ(start.reduce("N", "N"), 0);
  // Counted from 1 these are rows 3, 201 and 452: the first of the active range, one inside and
  // the last.
  for (const int64_t zero : {2, 200, 451}) start.b(zero, zero) = 0;
  auto serial = start, schur = start, values = start;
  const Road road("lapack.hgeqz");
  ASSERT_EQ(schur.iterate("S", "V", "I"), 0);
  ASSERT_EQ(values.iterate("E", "N", "N"), 0);
  EXPECT_EQ(road.runs(), 2);
  EXPECT_TRUE(cleared(schur.a, 0));
  EXPECT_TRUE(cleared(schur.b, 0));
  schur.expect_rebuilds(start);

  const int64_t lwork = serial.n;
  kernel::hgeqz("E", "N", "N", &serial.n, &serial.ilo, &serial.ihi, serial.a.ptr(), &serial.a.ld, serial.b.ptr(),
                &serial.b.ld, serial.alpha.data(), serial.beta.data(), serial.q.ptr(), &serial.q.ld, serial.z.ptr(),
                &serial.z.ld, serial.work.data(), &lwork, serial.rwork.data(), &serial.info);
  ASSERT_EQ(serial.info, 0);
  for (const auto* found : {&schur, &values})
    for (int64_t i = 0; i < start.n; ++i) {
      const T alpha = found->alpha[i], beta = found->beta[i];
      EXPECT_TRUE(beta.imag() == 0 && beta.real() >= 0);
      // Comparing cross products avoids dividing by a beta of zero. (2, 1) against (4, 2) gives
      // |2*2 - 1*4| = 0, while the infinite (1, 0) against (0, 1) gives 1, the largest value
      // possible. The order of the eigenvalues may differ, hence the search through all of them. A
      // NaN never replaces nearest in std::min, so it stays 1 and fails.
      R nearest = 1;  // angle between (alpha, beta) and a pair of the serial kernel
      for (int64_t j = 0; j < start.n; ++j)
        nearest = std::min(nearest, std::abs(alpha * serial.beta[j] - beta * serial.alpha[j]) /
                                        std::sqrt((std::norm(alpha) + std::norm(beta)) *
                                                  (std::norm(serial.alpha[j]) + std::norm(serial.beta[j]))));
      ASSERT_LT(nearest, tolerance<T>(10 * start.n)) << i;
    }
}

TEST(GeneralizedWidths, RunsOfRotationsOnEveryWidth) {
  const Threads team(2);
  const Pair<cfloat> original(451);
  for_each_width([&] {
    Pair<cfloat> pair = original;
    ASSERT_EQ(pair.reduce("I", "V"), 0);
    pair.expect_rebuilds(original);
  });
}

TEST(GeneralizedNan, EndsTheIteration) {
  for (const int threads : {1, 2}) {
    const Threads use(threads);
    Pair<cdouble> pair(1000);
    pair.a(500, 500) = std::numeric_limits<double>::quiet_NaN();
    // For info from 1 to n, only eigenvalues after position info are valid, so n says that none
    // is.
    EXPECT_EQ(pair.iterate("S", "N", "N"), 1000);
    EXPECT_TRUE(std::isnan(pair.alpha[0].real()) && std::isnan(pair.beta[999].real()));
  }
}

}  // namespace
}  // namespace ozr::test
