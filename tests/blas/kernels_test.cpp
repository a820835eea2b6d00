// Our own serial kernels against their definition.
#include "core/blas/kernels.h"

#include "support/last_page.h"
#include "support/matrices.h"
#include "support/run.h"
#include "support/widths.h"

namespace ozr::test {
namespace {

// Compares the serial kernels with simple loops that spell out their definitions, or with
// properties that the result must have. The cases lean towards what fast code gets wrong: negative
// and wide increments, short heights, numbers near the ends of the range, values that must not be
// read, and vectors at the end of memory. Many tests repeat for each width or element type.
// Vectors with increments are mostly compared whole, so the places between their elements count as
// well.
template <class T>
class VectorKernels : public ::testing::Test {};
TYPED_TEST_SUITE(VectorKernels, Elements);

// A negative increment starts at the far end, as in BLAS. For n = 3 and an increment of -2,
// element 0 is at index 4 and element 2 at index 0.
template <class T>
T& element(std::vector<T>& v, int64_t n, int64_t increment, int64_t i) {
  return v[increment > 0 ? i * increment : (i - n + 1) * increment];
}

TYPED_TEST(VectorKernels, MatrixTimesVector) {
  for_each_width([&] {
    using T = TypeParam;
    const T alpha = T(real_t<T>(1.5)), nan = std::numeric_limits<real_t<T>>::quiet_NaN();
    struct Shape {
      int64_t m, n, incx, incy;
    };
    for (const Shape& s : {Shape{1, 1, 1, 1},
                           {37, 21, 1, 1},
                           {1100, 11, -2, 3},
                           {5, 40, 3, -1},
                           {13, 29, 1, 2},
                           {2, 600, 1, 1},
                           {1, 30, 2, -3}})
      for (char trans : {'N', 'T', 'C'})
        for (T beta : {T(0), T(1), T(-2)}) {
          auto a = random_matrix<T>(s.m, s.n, 1, s.m == 1 ? 0 : 2);  // a row without gaps is a column
          // A transposed matrix takes a vector of m elements and gives one of n.
          const int64_t in = trans == 'N' ? s.n : s.m, out = trans == 'N' ? s.m : s.n;
          auto x = random_vector<T>(in * std::abs(s.incx), 2), y = random_vector<T>(out * std::abs(s.incy), 3);
          auto expected = y;
          const auto op = test::apply(trans, a);
          for (int64_t i = 0; i < out; ++i) {
            T sum = 0;
            for (int64_t j = 0; j < in; ++j) sum += op(i, j) * element(x, in, s.incx, j);
            T& to = element(expected, out, s.incy, i);
            // Worked out from the finite value of y before that is spoiled below.
            to = beta * to + alpha * sum;
            // With a beta of zero the kernel must overwrite y without reading it. Zero times this
            // NaN would otherwise show.
            if (beta == T(0)) element(y, out, s.incy, i) = nan;
          }
          kernel::gemv(&trans, &s.m, &s.n, &alpha, a.ptr(), &a.ld, x.data(), &s.incx, &beta, y.data(), &s.incy);
          // The tolerance follows the square root of the number of terms in a sum.
          EXPECT_LE(difference(y, expected), tolerance<T>(std::sqrt(in))) << trans << " " << s.m << "x" << s.n;
        }
  });
}

TYPED_TEST(VectorKernels, RotationsOfAnySize) {
  using T = TypeParam;
  using R = real_t<T>;
  // A part is a fraction of the largest exponent. For float, 0.7 gives 2^89, whose square
  // overflows, and -0.7 gives 2^-89, whose square vanishes.
  for (const double part : {0.0, 0.7, -0.7, 0.95}) {
    const R size = std::ldexp(R(1), int(part * std::numeric_limits<R>::max_exponent));
    // The sides 3 and 4 make a length of 5, a cosine of 0.6 and a sine of 0.8 at every scale.
    T a = 3 * size, b = 4 * size, sine;
    R cosine;
    kernel::rotg(&a, &b, &cosine, &sine);
    // Only magnitudes are compared, which leaves the choice of signs to the kernel.
    EXPECT_NEAR(std::abs(a) / size, 5, 1e-5) << part;
    EXPECT_NEAR(std::abs(cosine), 0.6, 1e-6) << part;
    EXPECT_NEAR(std::abs(sine), 0.8, 1e-6) << part;
  }
}

// Lengths near both ends of the range, also side by side.
TYPED_TEST(VectorKernels, RotationsOfUnequalNumbers) {
  using T = TypeParam;
  using R = real_t<T>;
  const auto power = [](double part) { return std::ldexp(R(1), int(part * std::numeric_limits<R>::max_exponent)); };
  // For complex types this gives a a phase of its own, so a mistake in conjugation shows.
  const T direction = random_vector<T>(1, 3)[0];
  for (const double first : {-0.97, -0.6, 0.0, 0.9})
    for (const double second : {-0.97, -0.6, 0.0, 0.9}) {
      const T a = direction * power(first), b = R(0.7) * power(second);
      T r = a, z = b, sine;
      R cosine;
      kernel::rotg(&r, &z, &cosine, &sine);
      const R length = std::hypot(std::abs(a), std::abs(b)), close = 100 * std::numeric_limits<R>::epsilon();
      // First the length of r, then the two rows of the rotation: the first has to give r, the
      // second zero. All are divided by the length, so one bound fits every scale.
      EXPECT_NEAR(std::abs(r) / length, 1, close) << first << " " << second;
      EXPECT_LE(std::abs((cosine * a + sine * b) / length - r / length), close) << first << " " << second;
      EXPECT_LE(std::abs((cosine * b - conjugate(sine) * a) / length), close) << first << " " << second;
    }
}

// H takes the second component away, and the weighted length stays, even where weights or their products overflow.
TEST(ModifiedRotations, OfAnySize) {
  struct Case {
    float d1, d2, x, y;
  };
  // Either side may weigh more: 2 * 25 against 3 * 1, then 2 * 1 against 3 * 25. The others have a
  // negative second weight, or weights very far apart, very large or very small.
  for (const Case& v : {Case{2, 3, 5, 1}, Case{2, 3, 1, 5}, Case{2, -1, 5, 1}, Case{1e-9f, 3e9f, 5, 1},
                        Case{1e20f, 2, 1e20f, 3}, Case{3e38f, 3e38f, 2, 1e-30f}, Case{1e-30f, 1e-30f, 1, 2}}) {
    float d1 = v.d1, d2 = v.d2, x = v.x, param[5];
    kernel::rotmg(&d1, &d2, &x, &v.y, param);
    // A flag of 1 means that h12 is 1 and h21 is -1, and a flag of 0 that the diagonal is ones.
    // Such entries are filled in here and not taken from param.
    const bool ones_beside = param[0] == 1, ones_on_diagonal = param[0] == 0;
    const double h11 = ones_on_diagonal ? 1 : param[1], h21 = ones_beside ? -1 : param[2];
    const double h12 = ones_beside ? 1 : param[3], h22 = ones_on_diagonal ? 1 : param[4];
    // In double, because a product such as 1e20 * 1e20 * 1e20 is beyond float.
    const double length = double(v.d1) * v.x * v.x + double(v.d2) * v.y * v.y;
    EXPECT_NEAR((h11 * v.x + h12 * v.y) / x, 1, 1e-5) << v.d1 << " " << v.x;
    // The two terms cancel, so the error is measured against their sizes and not against the zero
    // they should give.
    EXPECT_NEAR(h21 * v.x + h22 * v.y, 0, 1e-5 * (std::abs(h21 * v.x) + std::abs(h22 * v.y))) << v.d1 << " " << v.x;
    // With the second component gone, the first alone has to carry the whole weighted length.
    EXPECT_NEAR(double(d1) * x * x / length, 1, 1e-5) << v.d1 << " " << v.x;
  }
  float none = -1, d2 = 3, x = 5, y = 1, param[5];  // weights that no rotation keeps
  kernel::rotmg(&none, &d2, &x, &y, param);
  // A negative first weight gives the flag -1 and a matrix of zeros.
  EXPECT_EQ(std::vector(param, param + 5), std::vector<float>({-1, 0, 0, 0, 0}));
}

// What a form says to be one is never read.
TEST(ModifiedRotations, OfVectors) {
  // If the kernel used one of these entries, the NaN would spread into the vectors and fail the
  // comparison.
  const double unread = NAN;
  struct Case {
    double param[5], h11, h21, h12, h22;
  };
  // The four flags in turn. After the flag the entries go by columns: h11, h21, h12, h22.
  for (const Case& v : {Case{{-2, unread, unread, unread, unread}, 1, 0, 0, 1}, Case{{-1, 2, 3, 5, 7}, 2, 3, 5, 7},
                        Case{{0, unread, 3, 5, unread}, 1, 3, 5, 1}, Case{{1, 2, unread, unread, 7}, 2, -1, 1, 7}})
    for (const auto& [incx, incy] : {std::pair<int64_t, int64_t>{1, 1}, {2, -3}}) {
      const int64_t n = 19;
      std::vector<double> x(2 * n), y(3 * n);
      // Small whole numbers keep every product and sum exact, so the results can be compared for
      // equality.
      std::iota(x.begin(), x.end(), 1), std::iota(y.begin(), y.end(), 100);
      auto expected_x = x, expected_y = y;
      for (int64_t i = 0; i < n; ++i) {
        double &a = element(expected_x, n, incx, i), &b = element(expected_y, n, incy, i);
        // The second line needs the value of a from before the first one replaced it.
        const double old = std::exchange(a, v.h11 * a + v.h12 * b);
        b = v.h21 * old + v.h22 * b;
      }
      kernel::rotm(&n, x.data(), &incx, y.data(), &incy, v.param);
      EXPECT_EQ(x, expected_x) << v.param[0] << " " << incx;
      EXPECT_EQ(y, expected_y) << v.param[0] << " " << incx;
    }
}

// Multiplies a vector by the triangle, checks that against a plain product, then solves with the
// same triangle and expects the first vector back.
TYPED_TEST(VectorKernels, TriangleTimesVectorAndBack) {
  using T = TypeParam;
  const int64_t one = 1, two = 2;
  for (const int64_t n : {20, 75})
    for (const char* uplo : {"U", "L"})
      for (const char* trans : {"N", "T", "C"})
        for (const char* diag : {"U", "N"}) {
          auto stored = random_matrix<T>(n, n, 1, 3);
          for (T& element : stored.data) element /= real_t<T>(n);
          // The diagonal outweighs the scaled elements beside it, which keeps the solve accurate.
          // For a unit diagonal the kernels must not use this 2.
          for (int64_t i = 0; i < n; ++i) stored(i, i) = 2;
          auto triangle = stored;
          // Clears the half that the kernels must not read, and puts ones on the diagonal if it is
          // said to be unit.
          for (int64_t j = 0; j < n; ++j)
            for (int64_t i = 0; i < n; ++i)
              if (i == j ? *diag == 'U' : (*uplo == 'U') == (i > j)) triangle(i, j) = i == j ? 1 : 0;
          Dense<T> x(n, 1);
          x.data = random_vector<T>(n, 2);
          const auto given = x, expected = multiply(test::apply(*trans, triangle), x);
          // The multiplication runs with an increment of 2 and the solve with 1, so both ways
          // through a vector are covered.
          std::vector<T> found(2 * n);
          kernel::copy(&n, x.ptr(), &one, found.data(), &two);
          kernel::trmv(uplo, trans, diag, &n, stored.ptr(), &stored.ld, found.data(), &two);
          kernel::copy(&n, found.data(), &two, x.ptr(), &one);
          EXPECT_LE(difference(x, expected), tolerance<T>(10)) << uplo << trans << diag;
          kernel::trsv(uplo, trans, diag, &n, stored.ptr(), &stored.ld, x.ptr(), &one);
          EXPECT_LE(difference(x, given), tolerance<T>(10)) << uplo << trans << diag;
        }
}

TYPED_TEST(VectorKernels, RankOneUpdate) {
  using T = TypeParam;
  const int64_t m = 30, n = 7, incx = -2, incy = 3;
  const T alpha = 2;
  auto x = random_vector<T>(2 * m, 1), y = random_vector<T>(3 * n, 2);
  const auto before = random_matrix<T>(m, n, 3, 2);
  const auto compare = [&](bool conjugated, auto ger) {
    auto a = before, expected = before;
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < m; ++i) {
        const T yj = element(y, n, incy, j);
        // Of the three kernels only gerc conjugates y.
        expected(i, j) += alpha * element(x, m, incx, i) * (conjugated ? conjugate(yj) : yj);
      }
    ger(&m, &n, &alpha, x.data(), &incx, y.data(), &incy, a.ptr(), &a.ld);
    EXPECT_LE(difference(a.data, expected.data), tolerance<T>());
  };
  if constexpr (is_complex<T>) {
    compare(false, [](auto... v) { kernel::geru(v...); });
    compare(true, [](auto... v) { kernel::gerc(v...); });
  } else {
    compare(false, [](auto... v) { kernel::ger(v...); });
  }
}

TYPED_TEST(VectorKernels, ColumnsOfAnyShortHeight) {
  for_each_width([&] {
    using T = TypeParam;
    const int64_t n = 531, one = 1;
    const T alpha = 1, beta = -2;
    // Heights 1 to 34 each run with columns that touch and with columns one element apart.
    for (int64_t m = 1; m < 35; ++m)
      for (int64_t gap : {0, 1}) {
        auto a = random_matrix<T>(m, n, 1, gap);
        const auto x = random_vector<T>(m, 2), y = random_vector<T>(n, 3);
        auto product = y, expected = y;
        auto updated = a, outer = a;
        for (int64_t j = 0; j < n; ++j) {
          expected[j] *= beta;
          for (int64_t i = 0; i < m; ++i) {
            expected[j] += a(i, j) * x[i];
            outer(i, j) += x[i] * y[j];
          }
        }
        // Also for complex elements this is the plain transpose, matching the sum above, which
        // conjugates nothing.
        kernel::gemv("T", &m, &n, &alpha, a.ptr(), &a.ld, x.data(), &one, &beta, product.data(), &one);
        EXPECT_LE(difference(product, expected), tolerance<T>(6)) << m;
        if constexpr (is_complex<T>) kernel::geru(&m, &n, &alpha, x.data(), &one, y.data(), &one, updated.ptr(), &a.ld);
        else kernel::ger(&m, &n, &alpha, x.data(), &one, y.data(), &one, updated.ptr(), &a.ld);
        EXPECT_LE(difference(updated.data, outer.data), tolerance<T>()) << m;
      }
  });
}

TYPED_TEST(VectorKernels, NormInEveryRange) {
  for_each_width([&] {
    using T = TypeParam;
    using R = real_t<T>;
    const int64_t n = 101, one = 1, two = 2;
    // Squares of the second scale overflow and those of the third vanish, so a plain sum of
    // squares would fail.
    for (R scale : {R(1), std::numeric_limits<R>::max() / 100, std::numeric_limits<R>::min() * 4, R(0)}) {
      std::vector<T> x(2 * n, T(0));
      // Indices 0, 5, ..., 100 are 21 elements. An increment of 2 meets only the multiples of 10
      // among them, which are 11. Hence the two square roots below.
      for (int64_t i = 0; i < n; i += 5) x[i] = scale;
      // For a scale of zero the divisor is 1, as zero over zero would be NaN.
      EXPECT_NEAR(kernel::nrm2(&n, x.data(), &one) / (scale ? scale : 1), scale ? std::sqrt(21.0) : 0, 1e-5);
      EXPECT_NEAR(kernel::nrm2(&n, x.data(), &two) / (scale ? scale : 1), scale ? std::sqrt(11.0) : 0, 1e-5);
    }
  });
}

TEST(MixedDot, AddsUpInDoublePrecision) {
  const int64_t n = 100, one = 1, two = 2;
  std::vector<float> x(2 * n, 1), y(2 * n, 1);
  x[0] = 1 << 30;  // the next single-precision number is 128 away
  // In single precision each added 1 would be lost beside 2^30.
  const double expected = (1 << 30) + 99.0;
  const float shift = -(1 << 30);
  EXPECT_EQ(kernel::dsdot(&n, x.data(), &one, y.data(), &one), expected);
  EXPECT_EQ(kernel::dsdot(&n, x.data(), &two, y.data(), &one), expected);
  // The shift cancels 2^30. Had the sum been rounded to float before that, 2^30 + 99 would have
  // become 2^30 + 128 and left 128.
  EXPECT_EQ(kernel::sdsdot(&n, &shift, x.data(), &one, y.data(), &one), 99);
}

TYPED_TEST(VectorKernels, ComplexVectorsAtTheEndOfMemory) {
  using T = TypeParam;
  if constexpr (is_complex<T>) {
    const int64_t one = 1, two = 2;
    const T alpha = 2, beta = 3;
    LastPage place_x, place_y;
    // Every length up to 70, so that each possible remainder after full vector registers occurs.
    for (int64_t n = 1; n <= 70; ++n) {
      const auto a = random_matrix<T>(n, n, 1);
      auto x = random_vector<T>(n, 2), y = random_vector<T>(n, 3);
      T *const last_x = place_x.hold(x), *const last_y = place_y.hold(y);
      // Runs the same calls on either pair of vectors. Each call feeds the next: hemv writes y,
      // trsv replaces x, and dotc reads both.
      const auto run = [&](T* x, T* y) {
        kernel::hemv("U", &n, &alpha, a.ptr(), &a.ld, x, &one, &beta, y, &one);
        kernel::trsv("U", "N", "U", &n, a.ptr(), &a.ld, x, &one);
        // For n = 7 this is four elements at 0, 2, 4 and 6, the last of which ends the vector.
        // With an even n the last element would not be reached, so the product is left out.
        const int64_t half = (n + 1) / 2;
        return n % 2 ? kernel::dotc(&half, x, &two, y, &two) : T(0);
      };
      // Gives the ordinary copies spare room behind them, unlike the held ones. Their pointers are
      // taken only afterwards, as reserve may move the elements.
      x.reserve(n + 8);
      y.reserve(n + 8);
      // Equality is exact: where a vector lies in memory must not change a single bit.
      EXPECT_EQ(run(last_x, last_y), run(x.data(), y.data())) << n;
      EXPECT_TRUE(std::equal(x.begin(), x.end(), last_x) && std::equal(y.begin(), y.end(), last_y)) << n;
    }
  }
}

TYPED_TEST(VectorKernels, OneVectorBackwards) {
  using T = TypeParam;
  using R = real_t<T>;
  const Threads use(3);
  for (const int64_t n : {1, 7, 18, 200'000})
    for (const int64_t increment : {-1, -2}) {
      // The increments are negative, so the length comes out as n times their size.
      auto x = random_vector<T>(-n * increment), scaled = x;
      double sum = 0, squares = 0;
      for (int64_t i = 0; i < n; ++i) {
        T& e = element(scaled, n, increment, i);
        // The sum that asum defines for complex numbers: both parts by magnitude, not the modulus.
        sum += std::abs(std::real(e)) + std::abs(std::imag(e));
        squares += std::norm(e);
        e *= R(4);
      }
      EXPECT_NEAR(entry::asum(&n, x.data(), &increment) / sum, 1, 2e-6);
      EXPECT_NEAR(entry::nrm2(&n, x.data(), &increment) / std::sqrt(squares), 1, 1e-3);
      const T two = 2;
      const R real_two = 2;
      entry::scal(&n, &two, x.data(), &increment);
      // Once by a factor of the element type and once by a real one, which makes 4 together.
      // Powers of two scale without rounding, so equality can be asked for, including the skipped
      // places.
      entry::scal(&n, &real_two, x.data(), &increment);
      EXPECT_TRUE(x == scaled) << n << " by " << increment;
    }
}

}  // namespace
}  // namespace ozr::test
