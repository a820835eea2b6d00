// Batches in compact storage: each matrix is checked against its own factors.
#include "core/common/compact.h"

#include <functional>

#include "ozr/lapack.h"
#include "support/matrices.h"
#include "support/run.h"
#include "support/widths.h"

namespace ozr::test {
namespace {

template <class T>
class CompactBatches : public ::testing::Test {};
TYPED_TEST_SUITE(CompactBatches, Elements);

constexpr int32_t row_major = 101, column_major = 102, upper = 121, lower = 122;

// Each op becomes a template that is called with T written out, as in getrfnp<T>(...), since T
// can't be deduced from the arguments. The conditions depend on T, so the branches of the other
// precisions are discarded and their pointer types needn't fit.
#define BY_PRECISION(op)                                                      \
  template <class T, class... A>                                              \
  void op(A... arguments) {                                                   \
    if constexpr (letter<T> == 's') ozr_lapack_s##op##_compact(arguments...); \
    if constexpr (letter<T> == 'd') ozr_lapack_d##op##_compact(arguments...); \
    if constexpr (letter<T> == 'c') ozr_lapack_c##op##_compact(arguments...); \
    if constexpr (letter<T> == 'z') ozr_lapack_z##op##_compact(arguments...); \
  }
BY_PRECISION(getrfnp)
BY_PRECISION(getrinp)
BY_PRECISION(potrf)
BY_PRECISION(geqrf)

// `count` matrices of m x n in packs; the unused places of the last pack hold NaN.
template <class T>
struct Batch {
  using R = real_t<T>;
  int32_t layout, format;
  // Members are initialized in the order they are declared, so layout, m, n and format have to
  // precede ld and width, and data has to follow both. The default ld is one more than a line
  // needs: an 11 x 17 matrix gets 12 by columns and 18 by rows.
  int64_t m, n, count, ld = (layout == column_major ? m : n) + 1, width = core::pack_width<T>(format);
  // The count is rounded up to whole packs. With 203 matrices and a width of 8 that makes 26 packs
  // or 208 places, 5 of them unused. The gap that ld leaves at the end of a line keeps its NaN
  // too, because set() writes just the m x n entries.
  std::vector<R> data = std::vector<R>(
      (count + width - 1) / width * width * ld * (layout == column_major ? n : m) * (is_complex<T> ? 2 : 1),
      std::numeric_limits<R>::quiet_NaN());

  // Points to the real part of entry (i, j) of matrix k; the imaginary part follows `width`
  // numbers later. Equal entries of one pack lie side by side. For a real 2 x 2 batch by columns
  // with ld 3 and width 8, entry (1, 1) of matrix 9 is element 4 of pack 1, so the index is (1 * 2
  // * 3 + 4) * 8 + 1 = 81.
  R* at(int64_t k, int64_t i, int64_t j) {
    const int64_t lines = layout == column_major ? n : m, parts = is_complex<T> ? 2 : 1;
    const int64_t element = layout == column_major ? i + j * ld : j + i * ld;
    return &data[(k / width * lines * ld + element) * parts * width + k % width];
  }
  void set(int64_t k, const Dense<T>& a) {
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < m; ++i) {
        *at(k, i, j) = std::real(a(i, j));
        if constexpr (is_complex<T>) at(k, i, j)[width] = std::imag(a(i, j));
      }
  }
  Dense<T> get(int64_t k) {
    Dense<T> a(m, n);
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < m; ++i) {
        if constexpr (is_complex<T>) a(i, j) = T(*at(k, i, j), at(k, i, j)[width]);
        else a(i, j) = *at(k, i, j);
      }
    return a;
  }
};

// The part of a that lies on or below (above, if not `below`) the diagonal, with ones on it where asked.
template <class T>
Dense<T> triangle(const Dense<T>& a, bool below, bool unit) {
  // The lower part is rows x order and the upper part order x columns, so their product has the
  // shape of a again. For 11 x 17 that is 11 x 11 times 11 x 17, for 17 x 11 it is 17 x 11 times
  // 11 x 11.
  const int64_t order = std::min(a.rows, a.columns);
  Dense<T> t(below ? a.rows : order, below ? order : a.columns);
  for (int64_t j = 0; j < t.columns; ++j)
    for (int64_t i = 0; i < t.rows; ++i)
      if (i == j) t(i, j) = unit ? T(1) : a(i, j);
      else if (below == (i > j)) t(i, j) = a(i, j);
  return t;
}

template <class T>
void each_setup(const std::function<void(int32_t layout, int32_t format, int threads)>& check) {
  for (int32_t layout : {row_major, column_major})
    for (int32_t format : {181, 182, 183})
      for (int threads : {1, 2, 7}) {
        const Threads use(threads);
        // Seven threads are combined with a team limit of 3, the other counts run with 0 here.
        // Like the road below, this object has to live until the checks are done.
        const Switch limit(&core::Switches::team_limit, threads == 7 ? 3 : 0);
        const Road road("lapack.compact.packs");
        if (threads == 2) for_each_width([&] { check(layout, format, threads); });
        else check(layout, format, threads);
        // The road is made before the checks, so it counts what they run. One thread must not take
        // it, and more than one must take it at least once.
        EXPECT_EQ(road.runs() > 0, threads > 1) << layout << " " << format;
      }
}

TYPED_TEST(CompactBatches, LuAndInverse) {
  using T = TypeParam;
  // An odd count leaves the last pack partly filled for every even pack width, for example 3 of 8
  // places or 11 of 16.
  const int64_t count = 203;
  each_setup<T>([&](int32_t layout, int32_t format, int threads) {
    // The routines have to overwrite this value, so a call that forgets to report shows up as -77
    // rather than as success.
    int64_t info = -77;
    for (const auto& [m, n] : {std::pair<int64_t, int64_t>{13, 13}, {11, 17}, {17, 11}}) {
      Batch<T> batch{layout, format, m, n, count};
      std::vector<Dense<T>> a;
      for (int64_t k = 0; k < count; ++k) {
        a.push_back(random_matrix<T>(m, n, k));
        // The factorization gets no pivot array and can't report exchanges, so the diagonal is
        // raised to keep the pivots away from zero.
        for (int64_t i = 0; i < std::min(m, n); ++i) a[k](i, i) += real_t<T>(20);
        batch.set(k, a[k]);
      }
      getrfnp<T>(layout, m, n, batch.data.data(), batch.ld, &info, format, count);
      EXPECT_EQ(info, 0);
      for (int64_t k = 0; k < count; ++k) {
        const auto lu = batch.get(k);
        ASSERT_LE(difference(test::multiply(triangle(lu, true, true), triangle(lu, false, false)), a[k]),
                  tolerance<T>(4))
            << k << " of " << m << "x" << n << " on " << threads;
      }
      if (m != n) continue;
      real_t<T> size;
      // A work length of -1 asks for the size, which comes back in the first work element as a
      // real number. The batch still holds the factors afterwards, and the second call inverts
      // those.
      getrinp<T>(layout, n, batch.data.data(), batch.ld, &size, int64_t{-1}, &info, format, count);
      EXPECT_EQ(info, 0);
      const auto needed = static_cast<int64_t>(size);
      // The extra last element holds 5 and lies beyond the length passed on, so a write past the
      // stated work memory is noticed.
      std::vector<real_t<T>> work(needed + 1, 5);
      getrinp<T>(layout, n, batch.data.data(), batch.ld, work.data(), needed, &info, format, count);
      EXPECT_EQ(info, 0);
      EXPECT_EQ(work[needed], 5);
      Dense<T> identity(n, n);
      for (int64_t i = 0; i < n; ++i) identity(i, i) = 1;
      for (int64_t k = 0; k < count; ++k)
        ASSERT_LE(difference(test::multiply(a[k], batch.get(k)), identity), tolerance<T>(20)) << k << " on " << threads;
    }
  });
}

TYPED_TEST(CompactBatches, LuWithSubnormalPivots) {
  using T = TypeParam;
  using R = real_t<T>;
  Batch<T> batch{column_major, 183, 2, 2, 20};
  // The reciprocal of min / 1024 overflows, so multiplying by it would give infinity where the
  // quotient is finite. Every third matrix has such a pivot and shares its pack with ordinary
  // ones.
  const auto unit = [](int64_t k) { return k % 3 == 1 ? std::numeric_limits<R>::min() / 1024 : R(1); };
  const auto matrix = [](R a, R b, R c, R d) {
    Dense<T> m(2, 2);
    m(0, 0) = a, m(0, 1) = b, m(1, 0) = c, m(1, 1) = d;
    return m;
  };
  for (int64_t k = 0; k < batch.count; ++k) batch.set(k, matrix(unit(k), 2 * unit(k), 3 * unit(k), 11 * unit(k)));
  int64_t info = 1;
  getrfnp<T>(column_major, 2, 2, batch.data.data(), batch.ld, &info, 183, batch.count);
  EXPECT_EQ(info, 0);
  // By hand, the multiplier is 3u / u = 3 and the last pivot 11u - 3 * 2u = 5u. No step rounds,
  // hence the comparison for equality.
  for (int64_t k = 0; k < batch.count; ++k)
    EXPECT_EQ(batch.get(k).data, matrix(unit(k), 2 * unit(k), 3, 5 * unit(k)).data) << k;
}

TYPED_TEST(CompactBatches, Cholesky) {
  using T = TypeParam;
  const int64_t n = 18, count = 203;
  each_setup<T>([&](int32_t layout, int32_t format, int threads) {
    for (int32_t uplo : {upper, lower}) {
      Batch<T> batch{layout, format, n, n, count};
      for (int64_t k = 0; k < count; ++k) batch.set(k, random_definite<T>(n, k));
      int64_t info = -77;
      potrf<T>(layout, uplo, n, batch.data.data(), batch.ld, &info, format, count);
      EXPECT_EQ(info, 0);
      for (int64_t k = 0; k < count; ++k) {
        auto l = triangle(batch.get(k), uplo == lower, false);
        // The upper factor U gives U^H U, so it is turned into the lower form first and one
        // product serves both cases. The other triangle still holds input and was dropped by
        // triangle().
        if (uplo == upper) l = test::apply('C', l);
        ASSERT_LE(difference(test::multiply(l, test::apply('C', l)), random_definite<T>(n, k)), tolerance<T>(4))
            << k << " on " << threads;
      }
    }
  });
}

TYPED_TEST(CompactBatches, QrGivesTheReflectorsOfSingleMatrices) {
  using T = TypeParam;
  const int64_t count = 203;
  each_setup<T>([&](int32_t layout, int32_t format, int threads) {
    for (const auto& [m, n] : {std::pair<int64_t, int64_t>{17, 11}, {11, 17}}) {
      const int64_t order = std::min(m, n), room = 1;
      // The scalars are a batch of order x 1 by columns, whatever the layout of the matrices, and
      // their ld is given as exactly `order`, without the extra place.
      Batch<T> batch{layout, format, m, n, count}, scalars{column_major, format, order, 1, count, order};
      const auto matrix = [&](int64_t k) {
        auto a = random_matrix<T>(m, n, k);
        // Squares of entries near max / 100 overflow, so the odd matrices need a scaled norm.
        // Matrix 10 gets a zero on top of a tiny first column, and matrix 8 has zeros from the
        // fifth row on in two columns. The function is called again for the expected result and
        // must give the same matrix.
        for (T& x : a.data) x *= k % 2 ? std::numeric_limits<real_t<T>>::max() / 100 : real_t<T>(1);
        for (int64_t i = 4; i < m && k == 8; ++i) a(i, 4) = a(i, 0) = 0;
        for (int64_t i = 0; i < m && k == 10; ++i) a(i, 0) *= i == 0 ? 0 : std::numeric_limits<real_t<T>>::min() / 64;
        return a;
      };
      for (int64_t k = 0; k < count; ++k) batch.set(k, matrix(k));
      int64_t info = -77;
      real_t<T> work;
      geqrf<T>(layout, m, n, batch.data.data(), batch.ld, scalars.data.data(), &work, room, &info, format, count);
      EXPECT_EQ(info, 0);
      for (int64_t k = 0; k < count; ++k) {
        auto expected = matrix(k);
        Dense<T> tau(order, 1);
        std::vector<T> own_work(n);
        entry::geqr2(&m, &n, expected.ptr(), &m, tau.ptr(), own_work.data(), &info);
        ASSERT_LE(difference(batch.get(k), expected), tolerance<T>(20)) << k << " on " << threads;
        ASSERT_LE(difference(scalars.get(k), tau), tolerance<T>(20)) << k << " on " << threads;
      }
    }
  });
}

// The earliest bad pivot of the whole batch is reported, and the other matrices are finished all the same.
TYPED_TEST(CompactBatches, ReportsOfAllThreadsAreMerged) {
  using T = TypeParam;
  const int64_t n = 18, count = 203;
  const Threads use(4);
  int64_t info;
  Batch<T> batch{column_major, 182, n, n, count};
  const auto fill = [&](T replacement) {
    for (int64_t k = 0; k < count; ++k) {
      auto a = random_definite<T>(n, k);
      // Matrix 20 fails at its tenth pivot and matrix 180 at its sixth. The report has to be 6,
      // the smallest order, though the matrix with 10 comes first.
      const int64_t bad = k == 20 ? 9 : k == 180 ? 5 : -1;
      // Clearing the row and column beside the diagonal keeps elimination from changing this
      // pivot, so it is exactly the replacement when its turn comes.
      for (int64_t i = 0; bad >= 0 && i < n; ++i) a(i, bad) = a(bad, i) = i == bad ? replacement : T(0);
      batch.set(k, a);
    }
  };
  fill(T(-1));
  potrf<T>(column_major, lower, n, batch.data.data(), batch.ld, &info, 182, count);
  EXPECT_EQ(info, 6);
  fill(T(0));
  getrfnp<T>(column_major, n, n, batch.data.data(), batch.ld, &info, 182, count);
  EXPECT_EQ(info, 6);
  // Work for two threads only.
  std::vector<real_t<T>> work(2 * n * batch.width * (is_complex<T> ? 2 : 1));
  getrinp<T>(column_major, n, batch.data.data(), batch.ld, work.data(), int64_t(work.size()), &info, 182, count);
  EXPECT_EQ(info, 6);
  // Matrix 21 is next to the failing matrix 20, in the same pack for every even width, and must
  // still be inverted.
  const auto product = test::multiply(batch.get(21), random_definite<T>(n, 21));
  EXPECT_NEAR(std::abs(product(3, 3)), 1, tolerance<T>(10));
  // Each of the calls below has one wrong argument and reports its position as a negative number,
  // such as -6 for the work length. The copy shows that matrix 7 wasn't touched by them.
  const auto before = batch.get(7);
  getrinp<T>(column_major, n, batch.data.data(), batch.ld, work.data(), int64_t{3}, &info, 182, count);
  EXPECT_EQ(info, -6);
  potrf<T>(column_major, 7, n, batch.data.data(), batch.ld, &info, 182, count);
  EXPECT_EQ(info, -2);
  getrfnp<T>(column_major, n, n, batch.data.data(), n - 1, &info, 182, count);
  EXPECT_EQ(info, -5);
  getrfnp<T>(column_major, n, n, batch.data.data(), n, &info, 184, count);
  EXPECT_EQ(info, -7);
  EXPECT_EQ(batch.get(7).data, before.data);
}

}  // namespace
}  // namespace ozr::test
