// Wrong arguments, questions and missing memory; rotations that were put off; the driver on top.
#include "core/lapack/kernels.h"
#include "core/lapack/tuning.h"
#include "support/matrices.h"
#include "support/run.h"

namespace ozr::test {
namespace {

// Exercises the complex generalized eigenproblem from its parts up to its driver: gghrd reduces a
// pair, hgeqz iterates on it, and ggev runs both and returns eigenvectors. The two applycr entries
// carry out stored sequences of rotations, which are compared with a plain loop in the same order.
// The remaining tests feed in NaNs and infinities, also through the real Schur drivers, or let
// allocations fail and require the result of the serial kernel. Roads count whether the threaded
// code was taken.
template <class T>
struct GeneralizedCalls : ::testing::Test {};
using Complexes = ::testing::Types<cfloat, cdouble>;
TYPED_TEST_SUITE(GeneralizedCalls, Complexes);

TYPED_TEST(GeneralizedCalls, NameTheWrongArgument) {
  using T = TypeParam;
  const Threads use(2);
  // One element stands in for all matrices of order 500. That works because the calls must return
  // before they touch an element, and x keeping its 5 at the end shows it.
  T x = 5, work = 0;
  real_t<T> rwork;
  struct Arguments {
    // The defaults form a valid call, so a case that sets one field has one thing wrong. ldz = 1
    // is enough while compz is "N"; with "I" it becomes the error.
    const char *job = "S", *compq = "V", *compz = "N";
    int64_t n = 500, ilo = 1, ihi = 500, ldh = 500, ldt = 500, ldq = 500, ldz = 1, lwork = 500;
  };
  const auto reduce = [&](const Arguments& a) {
    int64_t info = 1;
    entry::gghrd(a.compq, a.compz, &a.n, &a.ilo, &a.ihi, &x, &a.ldh, &x, &a.ldt, &x, &a.ldq, &x, &a.ldz, &info);
    return info;
  };
  const auto iterate = [&](const Arguments& a) {
    int64_t info = 1;
    entry::hgeqz(a.job, a.compq, a.compz, &a.n, &a.ilo, &a.ihi, &x, &a.ldh, &x, &a.ldt, &x, &x, &x, &a.ldq, &x, &a.ldz,
                 &work, &a.lwork, &rwork, &info);
    return info;
  };
  EXPECT_EQ(iterate({.job = "X"}), -1);
  const struct {
    Arguments arguments;
    // The same mistake has two positions, as hgeqz takes job in front and alpha and beta before q.
    // ldq, for example, is argument 11 of gghrd and 11 + 1 + 2 = 14 of hgeqz.
    int64_t reduction, iteration;
  } cases[] = {{{.compq = "X"}, -1, -2}, {{.compz = "X"}, -2, -3}, {{.ilo = 0}, -4, -5},
               {{.ihi = 501}, -5, -6},   {{.ldh = 499}, -7, -8},   {{.ldt = 499}, -9, -10},
               {{.ldq = 499}, -11, -14}, {{.ldz = 0}, -13, -16},   {{.compz = "I"}, -13, -16}};
  for (const auto& [arguments, reduction, iteration] : cases) {
    EXPECT_EQ(reduce(arguments), reduction);
    EXPECT_EQ(iterate(arguments), iteration);
  }
  EXPECT_EQ(iterate({.lwork = 499}), -18);
  // A length of -1 is a question: the answer, n = 500, comes back in work, and nothing else
  // happens.
  EXPECT_EQ(iterate({.lwork = -1}), 0);
  EXPECT_EQ(work, T(500));
  EXPECT_EQ(x, T(5));
}

// Each rotation by itself, in the order of the two callers.
TYPED_TEST(GeneralizedCalls, PutOffRotationsKeepTheirOrder) {
  using T = TypeParam;
  using R = real_t<T>;
  const int64_t n = 600, sequences = 4;
  // Columns count from one, and sequence j has end - begin rotations: 597, 529, none and 1.
  const int64_t begin[] = {3, 1, 20, 9}, end[] = {600, 530, 19, 10};  // the third one only scales
  const auto sq = random_vector<T>(n * sequences, 3), sz = random_vector<T>(n * sequences, 4);
  const auto cq = random_vector<R>(n * sequences, 5), cz = random_vector<R>(n * sequences, 6);
  const auto q0 = random_matrix<T>(n, n, 7, 2), z0 = random_matrix<T>(n, n, 8);
  const std::vector<T> scales = {T(1), T(1), T(0, 1), T(-1)};

  for (const bool rising : {false, true}) {
    auto q = q0, z = z0;
    const auto rotate = [n](Dense<T>& m, int64_t x, int64_t y, R c, T s) {
      for (int64_t i = 0; i < n; ++i) {
        // Both new columns need the old value of the first one, which the next line overwrites.
        const T before = m(i, x - 1);
        m(i, x - 1) = c * before + s * m(i, y - 1);
        m(i, y - 1) = c * m(i, y - 1) - std::conj(s) * before;
      }
    };
    for (int64_t j = 0; j < sequences; ++j) {
      // The factor of a sequence goes to its last column of z before any of its rotations; the
      // other order would give a different matrix.
      for (int64_t i = 0; i < n; ++i) z(i, end[j] - 1) *= scales[j];
      for (int64_t k = 0; k < end[j] - begin[j]; ++k) {
        // Falling sequences index a rotation by the upper of its two columns, rising ones by the
        // lower. The last sequence joins columns 9 and 10 either way, but reads its numbers at i =
        // 10 when falling and at i = 9 when rising.
        const int64_t i = rising ? begin[j] + k : end[j] - k, at = i - 1 + j * n, low = rising ? i : i - 1;
        // q takes the conjugate sine with the lower column first; z takes the sine as stored with
        // the columns swapped.
        rotate(q, low, low + 1, cq[at], std::conj(sq[at]));
        rotate(z, low + 1, low, cz[at], sz[at]);
      }
    }
    for (const int threads : {1, 2, 7}) {
      const Threads use(threads);
      auto found_q = q0, found_z = z0;
      // The call changes count and factors, so each run gets fresh ones. Afterwards count must be
      // 0 and the factors 1, which leaves nothing to be applied a second time.
      auto factors = scales;
      int64_t count = sequences;
      const int64_t yes = -1;
      const auto apply = [rising](auto... all) {
        if (rising) entry::hgeqz_applycr(all...);
        else entry::gghrd_applycr(all...);
      };
      apply(&count, &n, &yes, found_q.ptr(), &found_q.ld, &yes, found_z.ptr(), &found_z.ld, begin, end, cq.data(),
            cz.data(), sq.data(), sz.data(), factors.data());
      EXPECT_LT(difference(found_q, q), tolerance<T>(n));
      EXPECT_LT(difference(found_z, z), tolerance<T>(n));
      EXPECT_EQ(count, 0);
      EXPECT_EQ(factors, std::vector<T>(sequences, T(1)));
    }
  }
}

// Eigenvectors from both sides; the steps below run on threads.
TYPED_TEST(GeneralizedCalls, EigenvectorsOfAPair) {
  using T = TypeParam;
  using R = real_t<T>;
  const Threads use(4);
  const int64_t n = 452, lwork = 4 * n;
  const auto a0 = random_matrix<T>(n, n, 1), b0 = random_matrix<T>(n, n, 2);
  auto a = a0, b = b0, left = a0, right = a0;
  std::vector<T> alpha(n), beta(n), work(lwork);
  std::vector<R> rwork(8 * n);
  int64_t info = 1;
  const Road reductions("lapack.gghrd"), iterations("lapack.hgeqz");
  entry::ggev("V", "V", &n, a.ptr(), &n, b.ptr(), &n, alpha.data(), beta.data(), left.ptr(), &n, right.ptr(), &n,
              work.data(), &lwork, rwork.data(), &info);
  ASSERT_EQ(info, 0);
  // Correct vectors alone would not tell whether the threaded reduction and iteration ran; each
  // must be counted once.
  EXPECT_EQ(reductions.runs(), 1);
  EXPECT_EQ(iterations.runs(), 1);

  // beta*A*x = alpha*B*x and beta*y^H*A = alpha*y^H*B
  const auto expect_vectors = [&](const char* op, const Dense<T>& v) {
    Dense<T> av(n, n), bv(n, n);
    const T one = 1, zero = 0;
    // For left vectors the equation is used in its conjugate transposed form, A^H*y and B^H*y. So
    // alpha is conjugated below, while beta is not, which fits only a real beta.
    kernel::gemm(op, "N", &n, &n, &n, &one, a0.ptr(), &n, v.ptr(), &n, &zero, av.ptr(), &n);
    kernel::gemm(op, "N", &n, &n, &n, &one, b0.ptr(), &n, v.ptr(), &n, &zero, bv.ptr(), &n);
    for (int64_t j = 0; j < n; ++j) {
      // Dividing by the sum keeps both factors at most 1 in size and avoids alpha / beta, which
      // breaks down where beta is zero. For alpha = 3 and beta = 1 they are 0.75 and 0.25.
      const R size = std::abs(alpha[j]) + std::abs(beta[j]);
      const T x = (*op == 'N' ? alpha[j] : std::conj(alpha[j])) / size, y = beta[j] / size;
      R largest = 0, length = 0;
      for (int64_t i = 0; i < n; ++i) {
        largest = std::max(largest, std::abs(y * av(i, j) - x * bv(i, j)));
        // Vectors are scaled so that the largest |real| + |imaginary| is 1; this also rules out a
        // zero vector, which would pass the residual check.
        length = std::max(length, std::abs(v(i, j).real()) + std::abs(v(i, j).imag()));
      }
      ASSERT_LT(largest, tolerance<T>(10 * n)) << op << j;
      ASSERT_NEAR(length, 1, tolerance<T>());
    }
  };
  expect_vectors("N", right);
  expect_vectors("C", left);
}

// The published iteration would take half a minute for this.
TYPED_TEST(GeneralizedCalls, SmallPairsThatAreNotFiniteEndAtOnce) {
  using T = TypeParam;
  const int64_t n = 400, lwork = 4 * n, one = 1;
  auto a = random_matrix<T>(n, n), b = random_matrix<T>(n, n, 2);
  b(n / 2, n / 3) = std::numeric_limits<real_t<T>>::quiet_NaN();
  std::vector<T> alpha(n), beta(n), work(lwork);
  std::vector<real_t<T>> rwork(8 * n);
  // No vectors are wanted, so one element with a leading dimension of 1 serves for both sides.
  T unused;
  int64_t info = 0;
  entry::ggev("N", "N", &n, a.ptr(), &n, b.ptr(), &n, alpha.data(), beta.data(), &unused, &one, &unused, &one,
              work.data(), &lwork, rwork.data(), &info);
  EXPECT_EQ(info, n);
  EXPECT_TRUE(std::isnan(alpha[0].real()));
}

// In triangular pairs no row is left to iterate on.
TYPED_TEST(GeneralizedCalls, TriangularPairsThatAreNotFiniteAreNotSolved) {
  using T = TypeParam;
  const Threads use(2);
  for (const int64_t n : {3, 500}) {
    auto a = random_banded<T>(n, n, 0, n), b = random_banded<T>(n, n, 0, n, 2);
    // The NaN sits in the upper corner, where it leaves the pair triangular. Both orders must
    // report all n eigenvalues as not found.
    a(0, n - 1) = std::numeric_limits<real_t<T>>::quiet_NaN();
    Dense<T> left(n, n), right(n, n);
    std::vector<T> alpha(n), beta(n), work(4 * n);
    const int64_t lwork = 4 * n;
    std::vector<real_t<T>> rwork(8 * n);
    int64_t info = 0;
    entry::ggev("V", "V", &n, a.ptr(), &n, b.ptr(), &n, alpha.data(), beta.data(), left.ptr(), &n, right.ptr(), &n,
                work.data(), &lwork, rwork.data(), &info);
    EXPECT_EQ(info, n);
  }
}

// The published routines take minutes for the one, and write beyond the vectors of the other.
TEST(RealSchurForms, OfWhatIsNotFiniteEndAtOnce) {
  const int64_t n = 300, two = 2, lwork = 10 * n;
  auto a = random_matrix<double>(n, n);
  a(0, 0) = std::numeric_limits<double>::quiet_NaN();
  std::vector<double> real(n), imaginary(n), beta(n), vectors(n * n), work(lwork);
  int64_t info = 0, chosen;
  ozr_lapack_dgees("V", "N", nullptr, &n, a.ptr(), &n, &chosen, real.data(), imaginary.data(), vectors.data(), &n,
                   work.data(), &lwork, nullptr, &info);
  EXPECT_EQ(info, n);

  // The vectors of a pair of order 2 take 4 elements on each side; the other 4 are there to show
  // writes beyond them.
  std::vector<double> pair(4, std::numeric_limits<double>::infinity()), left(8, 7), right(8, 7);
  double b[] = {1, 2, 3, 4};
  ozr_lapack_dggev("V", "V", &two, pair.data(), &two, b, &two, real.data(), imaginary.data(), beta.data(), left.data(),
                   &two, right.data(), &two, work.data(), &lwork, &info);
  EXPECT_EQ(info, two);
  // Four untouched sevens add up to 28.
  EXPECT_EQ(left[4] + left[5] + right[4] + right[5], 28);

  // The eigenvalue 5 stands alone, and counts as found only if it is handed out.
  const int64_t three = 3;
  // Stored by columns: the NaN shares the leading 2 x 2 block with 1, 1 and 2, and the 5 is cut
  // off by zeros. The expected info is 3, not 2, so the third eigenvalue isn't reported as found
  // either.
  double apart[] = {std::numeric_limits<double>::quiet_NaN(), 1, 0, 1, 2, 0, 0, 0, 5};
  ozr_lapack_dgees("N", "N", nullptr, &three, apart, &three, &chosen, real.data(), imaginary.data(), vectors.data(),
                   &three, work.data(), &lwork, nullptr, &info);
  EXPECT_EQ(info, three);
}

TYPED_TEST(GeneralizedCalls, WithoutMemoryGiveTheSerialResult) {
  using T = TypeParam;
  const Threads use(2);
  const int64_t n = 450, lo = 200, hi = 210, one = 1;
  auto a = random_banded<T>(n, n, 0, n), b = random_banded<T>(n, n, 0, n, 2);
  // Fills the last row of the window from 200 to 210 left of its diagonal, counting from one.
  // Outside the window the pair stays triangular, as gghrd requires, and inside there is something
  // to reduce.
  for (int64_t j = lo; j < hi; ++j) a(hi - 1, j - 1) = 1;
  auto expected_a = a, expected_b = b;
  T unused;
  int64_t info = 1;
  kernel::gghrd("N", "N", &n, &lo, &hi, expected_a.ptr(), &n, expected_b.ptr(), &n, &unused, &one, &unused, &one,
                &info);
  for (int allocation = 1; allocation <= 5; ++allocation) {
    const Road road("lapack.gghrd");
    const Switch failing(&core::Switches::fail_allocation, allocation);
    auto found_a = a, found_b = b;
    entry::gghrd("N", "N", &n, &lo, &hi, found_a.ptr(), &n, found_b.ptr(), &n, &unused, &one, &unused, &one, &info);
    EXPECT_EQ(info, 0);
    // With any of these five allocations refused, the threaded road must not be counted.
    EXPECT_EQ(road.runs(), 0);
    // Exact equality is asked for, not a tolerance: the matrices must come out as the serial
    // kernel leaves them, with no trace of a half finished attempt.
    EXPECT_EQ(difference(found_a, expected_a) + difference(found_b, expected_b), 0);
  }
}

}  // namespace
}  // namespace ozr::test
