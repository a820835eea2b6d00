// Reductions of matrices in full and packed storage.
#include "core/lapack/kernels.h"
#include "core/lapack/tuning.h"
#include "similarity.h"
#include "support/last_page.h"
#include "support/widths.h"

namespace ozr::test {
namespace {

// Small matrices take the threaded roads too.
template <class T>
struct ToTridiagonal : ::testing::Test {
  ToTridiagonal() {
    // Joining the parts gives names such as SYTRD, HETD2 and HPTRD. The numbers are the block size
    // and the crossover, so full matrices of order 40 or more in these tests lie above the
    // crossover of 24.
    for (const auto& [routine, block, crossover] : {std::tuple{"TRD", 16, 24}, {"TD2", 1, 8}, {"PTRD", 8, 0}})
      for (const char* kind : {"SY", "HE", "S", "H"}) {
        ozr_core_set_tuning(query::block_size, (std::string(kind) + routine).c_str(), block);
        ozr_core_set_tuning(query::crossover, (std::string(kind) + routine).c_str(), crossover);
      }
  }
  // The tuning outlives a single test, so it is cleared here before other tests can meet it.
  ~ToTridiagonal() { ozr_core_clear_tuning(); }
};
TYPED_TEST_SUITE(ToTridiagonal, Elements);

// The diagonal belongs to both triangles.
bool stored(const char* uplo, int64_t i, int64_t j) { return *uplo == 'L' ? i >= j : i <= j; }

// The imaginary parts of the diagonal count as zero.
template <class T>
void spoil_diagonal(Dense<T>& a) {
  if constexpr (is_complex<T>)
    for (int64_t j = 0; j < a.columns; ++j) a(j, j).imag(std::numeric_limits<real_t<T>>::quiet_NaN());
}

// Reduces and compares. `columns` is the workspace in columns of the matrix.
template <class T>
void reduce_full(const char* uplo, int64_t n, int64_t columns, const char* expected_road) {
  const Road road(expected_road);
  const auto a = random_symmetric<T>(n, n);
  auto f = a;
  spoil_diagonal(f);
  // The triangle that must not be read is filled with NaN, which would spread into the results if
  // it were used. The untouched copy in a serves for the comparison.
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = 0; i < n; ++i)
      if (!stored(uplo, i, j)) f(i, j) = std::numeric_limits<real_t<T>>::quiet_NaN();
  Tridiagonal<T> t(n);
  // Lwork tells the routine how much it may use, though the array itself is larger. With columns =
  // 1 it must manage with n elements; orgtr later gets the full 64 * n.
  const int64_t lwork = columns * n;
  std::vector<T> work(64 * n);
  int64_t info = 1;
  entry::sytrd(uplo, &n, f.ptr(), &f.ld, t.d.data(), t.e.data(), t.tau.data(), work.data(), &lwork, &info);
  ASSERT_EQ(info, 0);
  EXPECT_GT(road.runs(), 0);
  const int64_t enough = 64 * n;
  entry::orgtr(uplo, &n, f.ptr(), &f.ld, t.tau.data(), work.data(), &enough, &info);
  expect_similar(a, f, t);
}

template <class T>
void reduce_packed(const char* uplo, int64_t n, bool threaded = true) {
  const Road road("lapack.sptrd");
  const auto a = random_symmetric<T>(n, n);
  auto spoilt = a;
  spoil_diagonal(spoilt);
  std::vector<T> ap, work(n);
  // Going down each column in turn gives the packed layout: for n = 3 and the lower triangle,
  // elements (0,0), (1,0), (2,0), (1,1), (2,1), (2,2).
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = 0; i < n; ++i)
      if (stored(uplo, i, j)) ap.push_back(spoilt(i, j));
  Tridiagonal<T> t(n);
  int64_t info = 1;
  entry::sptrd(uplo, &n, ap.data(), t.d.data(), t.e.data(), t.tau.data(), &info);
  ASSERT_EQ(info, 0);
  // The flag compares as 1 or 0, so a threaded reduction must take the road exactly once.
  EXPECT_EQ(road.runs(), threaded);
  Dense<T> q(n, n);
  entry::opgtr(uplo, &n, ap.data(), t.tau.data(), q.ptr(), &q.ld, work.data(), &info);
  expect_similar(a, q, t);
}

TYPED_TEST(ToTridiagonal, KeepsTheMatrix) {
  for_each_width([&] {
    using T = TypeParam;
    for (const char* uplo : {"L", "U"})
      for (const int threads : {2, 4, 7}) {
        SCOPED_TRACE(testing::Message() << uplo << ", " << threads << " threads");
        const Threads use(threads);
        reduce_full<T>(uplo, 65 + threads, 40, "lapack.latrd");
        reduce_full<T>(uplo, 40, 1, "lapack.sytd3");  // room for one column: no panels
        reduce_packed<T>(uplo, 8 * threads + 17);
      }
  });
}

TYPED_TEST(ToTridiagonal, WithLessThanItAskedFor) {
  using T = TypeParam;
  const Threads use(4);
  {
    // The limit of 3 lies below the 4 threads in use, and it is confined to this block so that the
    // failures below are tried without it.
    const Switch team(&core::Switches::team_limit, 3);
    reduce_full<T>("L", 80, 40, "lapack.latrd");
    reduce_packed<T>("U", 50);
  }
  const Switch failing(&core::Switches::fail_allocation, 1);
  reduce_packed<T>("L", 50);  // a smaller team finds its memory
  // The packed reduction has used up the failure, so it is set once more. With no memory for its
  // threads, the full reduction is expected on the road named lapack.sytrd.
  ozr_core_switches()->fail_allocation = 1;
  reduce_full<T>("L", 40, 1, "lapack.sytrd");
}

TYPED_TEST(ToTridiagonal, ServesTheEigenvalueDriver) {
  using T = TypeParam;
  const Threads use(4);
  // This is the most that the divide and conquer drivers require for real elements with vectors, 1
  // + 6n + 2n^2 or 10221 for n = 70. It is used for the other arrays too, which need no more.
  const int64_t n = 70, size = 2 * n * n + 6 * n + 1;
  // The second scale brings the elements near the overflow limit, where squares of them would
  // overflow unless the driver scales the matrix first.
  for (const real_t<T> scale : {real_t<T>(1), std::numeric_limits<real_t<T>>::max() / 1000})
    for (const char* jobz : {"V", "N"}) {
      const Road road("lapack.latrd");
      const auto a = random_symmetric<T>(n, 5);
      auto z = a;
      for (T& x : z.data) x *= scale;
      // The drivers fill only d. The off-diagonal e stays zero, so t stands for the diagonal
      // matrix of eigenvalues and the usual checks fit.
      Tridiagonal<T> t(n);
      std::vector<T> work(size);
      std::vector<real_t<T>> rwork(size);
      std::vector<int64_t> iwork(size);
      int64_t info = 1;
      auto y = z;
      if constexpr (is_complex<T>)
        entry::heevd(jobz, "U", &n, z.ptr(), &n, t.d.data(), work.data(), &size, rwork.data(), &size, iwork.data(),
                     &size, &info);
      else entry::syevd(jobz, "U", &n, z.ptr(), &n, t.d.data(), work.data(), &size, iwork.data(), &size, &info);
      ASSERT_EQ(info, 0);
      // The drivers with little work memory are the same road.
      std::vector<real_t<T>> w(n);
      const int64_t little = 3 * n;
      if constexpr (is_complex<T>)
        entry::heev(jobz, "U", &n, y.ptr(), &n, w.data(), work.data(), &little, rwork.data(), &info);
      else entry::syev(jobz, "U", &n, y.ptr(), &n, w.data(), work.data(), &little, &info);
      ASSERT_EQ(info, 0);
      // Equality is exact, not within a tolerance, because both drivers should go through the same
      // steps.
      EXPECT_EQ(w, t.d);
      if (*jobz == 'V') {
        EXPECT_EQ(y.data, z.data);
      }
      EXPECT_GT(road.runs(), 0);
      // Dividing by the scale brings the eigenvalues back to those of a, which was never scaled.
      // The vectors need no such change.
      for (auto& value : t.d) value /= scale;
      if (*jobz == 'V') expect_similar(a, z, t);
      else expect_same_spectrum(a, t);
    }
}

TYPED_TEST(ToTridiagonal, AppliesQFromBothSides) {
  using T = TypeParam;
  const Threads use(4);
  const int64_t m = 90, n = 75, size = 100 * 64;
  for (const char* uplo : {"L", "U"})
    for (const char* side : {"L", "R"})
      for (const char* trans : {"N", is_complex<T> ? "C" : "T"}) {
        SCOPED_TRACE(testing::Message() << uplo << side << trans);
        // Q has as many rows as the dimension of C that it multiplies, 90 from the left and 75
        // from the right.
        const int64_t order = *side == 'L' ? m : n;
        auto a = random_symmetric<T>(order, 3);
        Tridiagonal<T> t(order);
        std::vector<T> work(size);
        int64_t info = 1;
        entry::sytrd(uplo, &order, a.ptr(), &a.ld, t.d.data(), t.e.data(), t.tau.data(), work.data(), &size, &info);
        auto c = random_matrix<T>(m, n, 4), expected = c;
        // The kernel's routine gives the reference from the same reflectors, so what is tested is
        // agreement between the two and not the reduction.
        kernel::ormtr(side, uplo, trans, &m, &n, a.ptr(), &a.ld, t.tau.data(), expected.ptr(), &expected.ld,
                      work.data(), &size, &info);
        entry::ormtr(side, uplo, trans, &m, &n, a.ptr(), &a.ld, t.tau.data(), c.ptr(), &c.ld, work.data(), &size,
                     &info);
        EXPECT_EQ(info, 0);
        EXPECT_LT(difference(c, expected), tolerance<T>(order));
      }
}

TYPED_TEST(ToTridiagonal, RejectsArguments) {
  using T = TypeParam;
  const Threads use(2);
  const int64_t n = 100, minus = -1, small = 99, one = 1;
  // One element stands where a matrix of order 100 is announced, so the arguments must be checked
  // before any data is touched. The value 7 shows at the end that nothing was written.
  T a = 7, work = 0;
  real_t<T> d = 7, e = 7;
  int64_t info;
  const auto full = [&](const char* uplo, ozr_in order, ozr_in lda, ozr_in lwork) {
    entry::sytrd(uplo, order, &a, lda, &d, &e, &a, &work, lwork, &info);
    return info;
  };
  EXPECT_EQ(full("X", &n, &n, &one), -1);
  EXPECT_EQ(full("L", &n, &small, &one), -4);
  const int64_t zero = 0;
  EXPECT_EQ(full("L", &n, &n, &zero), -9);
  // A size of -1 is a question and not an error, whereas 0 is refused above. The answer in work
  // must be at least n.
  EXPECT_EQ(full("L", &n, &n, &minus), 0);
  EXPECT_GE(std::real(work), 100);
  entry::sptrd("X", &n, &a, &d, &e, &a, &info);
  EXPECT_EQ(info, -1);
  entry::sptrd("U", &minus, &a, &d, &e, &a, &info);
  EXPECT_EQ(info, -2);
  EXPECT_EQ(a, T(7));
  EXPECT_EQ(d, 7);
}

TYPED_TEST(ToTridiagonal, ReflectorsEndWithTheirMemory) {
  using T = TypeParam;
  LastPage page;
  for (const char* uplo : {"L", "U"})
    for (int64_t n = 2; n < 12; ++n) {
      auto a = random_symmetric<T>(n, n);
      Tridiagonal<T> t(n);
      // Tau has exactly n - 1 elements and is held at the end of its memory, so touching an n-th
      // one would fault. Starting at n = 2 keeps it from being empty.
      T* const tau = page.hold(std::vector<T>(n - 1));
      std::vector<T> work(n);
      int64_t info = 1;
      entry::sytrd(uplo, &n, a.ptr(), &a.ld, t.d.data(), t.e.data(), tau, work.data(), &n, &info);
      EXPECT_EQ(info, 0);
    }
}

}  // namespace
}  // namespace ozr::test
