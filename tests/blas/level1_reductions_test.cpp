// Reductions, index searches and batches of vectors on teams of several sizes.
#include "core/blas/kernels.h"
#include "support/matrices.h"
#include "support/run.h"
#include "support/widths.h"

namespace ozr::test {
namespace {

// Compares threaded sums, norms, index searches and batched updates with the serial kernels, or
// with results worked out in the test. A Threads object sets the team for its scope, and a Road
// opened before the call tells through runs() whether the named threaded path was taken. Switch
// changes a core setting for a scope, such as making allocation fail. Since these objects act by
// scope, they have to exist before the call they are meant to affect.
template <class T>
class Reductions : public ::testing::Test {};
TYPED_TEST_SUITE(Reductions, Elements);

TYPED_TEST(Reductions, MatchTheKernel) {
  using T = TypeParam;
  struct Shape {
    int64_t n, incx, incy;
    bool threaded;
  };
  for (const Shape& v :
       {Shape{200001, 1, 1, true}, {200001, -1, 2, true}, {200001, 2, -3, true}, {100, 1, -1, false}}) {
    const auto x = random_vector<T>(v.n * std::abs(v.incx), 1), y = random_vector<T>(v.n * std::abs(v.incy), 2);
    const auto compare = [&](const char* what, auto threaded, auto serial) {
      const auto expected = serial();
      for (int threads : {1, 2, 4, 7}) {
        const Threads use(threads);
        const Road road("blas.level1.reduce");
        EXPECT_LE(std::abs(threaded() - expected), tolerance<T>(1000) * std::max<double>(1, std::abs(expected)))
            << what << " n=" << v.n << " threads=" << threads;
        // The bool counts as 0 or 1: a long vector takes the path exactly once on two or more
        // threads, and one thread does not take it.
        EXPECT_EQ(road.runs(), v.threaded && threads > 1) << what;
      }
    };
    const int64_t *n = &v.n, *ix = &v.incx, *iy = &v.incy;
// One argument list serves both namespaces, so this fits operations whose entry point and kernel
// share a signature. dotc and dotu are spelled out because their entry points store the result
// through a first argument.
#define COMPARE(op, ...) \
  compare(               \
      #op, [&] { return entry::op(__VA_ARGS__); }, [&] { return kernel::op(__VA_ARGS__); })
    COMPARE(asum, n, x.data(), ix);
    COMPARE(nrm2, n, x.data(), ix);
    if constexpr (is_complex<T>) {
      // Turns a result stored through a pointer into a returned one. Starting at 7 keeps an entry
      // point that stores nothing from passing as a zero.
      const auto stored = [&](auto dot) {
        T r = 7;
        dot(&r);
        return r;
      };
      compare(
          "dotc", [&] { return stored([&](T* r) { entry::dotc(r, n, x.data(), ix, y.data(), iy); }); },
          [&] { return kernel::dotc(n, x.data(), ix, y.data(), iy); });
      compare(
          "dotu", [&] { return stored([&](T* r) { entry::dotu(r, n, x.data(), ix, y.data(), iy); }); },
          [&] { return kernel::dotu(n, x.data(), ix, y.data(), iy); });
    } else {
      COMPARE(dot, n, x.data(), ix, y.data(), iy);
    }
    if constexpr (std::is_same_v<T, float>) {
      const float shift = 100;  // must enter once
      COMPARE(dsdot, n, x.data(), ix, y.data(), iy);
      COMPARE(sdsdot, n, &shift, x.data(), ix, y.data(), iy);
    }
#undef COMPARE
  }
}

TEST(MixedProducts, AreRoundedOnce) {
  const int64_t n = 400000, one = 1;
  const float shift = 1;
  const std::vector<float> x(n, 1);
  std::vector<float> y(n, 1000);
  std::fill(y.begin() + n / 2, y.end(), -1000);
  y[5] += 0.75f;  // lost in single precision beside a half of the sum
  for (const int threads : {1, 4}) {
    const Threads use(threads);
    // The halves sum to 2e8 and -2e8, so the 0.75 from y[5] plus the shift of 1 leaves 1.75.
    // Floats near 2e8 lie 16 apart, so the sum has to be held in higher precision, also between
    // threads, until one final rounding.
    EXPECT_EQ(entry::sdsdot(&n, &shift, x.data(), &one, y.data(), &one), 1.75f) << threads;
  }
}

TYPED_TEST(Reductions, NormDoesNotOverflowInTheMerge) {
  using T = TypeParam;
  using R = real_t<T>;
  const int64_t n = 200000, one = 1;
  const R largest = std::numeric_limits<R>::max();
  std::vector<T> x(n, T(0));
  // The two large elements sit at opposite ends, so different slices find them and the merge has
  // to combine two norms of largest / 2. Squaring either overflows, yet the true norm, sqrt(1/4 +
  // 1/4) = 0.707 times largest, still fits.
  x[0] = x[n - 1] = largest / 2;
  const Threads use(4);
  EXPECT_NEAR(entry::nrm2(&n, x.data(), &one) / largest, std::sqrt(0.5), 1e-3);
}

TYPED_TEST(Reductions, HaveTheSameBitsWhereverAVectorBegins) {
  using T = TypeParam;
  const int64_t one = 1;
  for (const int64_t n : {107, 2003})
    for_each_width([&] {
      const auto x = random_vector<T>(n, 1);
      std::vector<T> room(n + 64 / sizeof(T));
      const auto sums_at = [&](int64_t offset) {
        T* const place = room.data() + offset;
        std::copy(x.begin(), x.end(), place);
        return std::pair(entry::asum(&n, place, &one), entry::nrm2(&n, place, &one));
      };
      // Exact equality, not a tolerance: the elements are the same, only their place relative to a
      // 64-byte boundary moves, and the way they are grouped into partial sums must not follow it.
      for (int64_t offset = 1; offset * sizeof(T) < 64; ++offset) EXPECT_EQ(sums_at(offset), sums_at(0)) << n;
    });
}

TYPED_TEST(Reductions, EmptyVectors) {
  using T = TypeParam;
  const int64_t n = 0, one = 1;
  // Reading the element in spite of n = 0 would give 5 or 25, and leaving the result unwritten
  // would give 7.
  T x = 5, result = 7;
  EXPECT_EQ(entry::asum(&n, &x, &one), 0);
  if constexpr (is_complex<T>) entry::dotc(&result, &n, &x, &one, &x, &one);
  else result = entry::dot(&n, &x, &one, &x, &one);
  EXPECT_EQ(result, T(0));
}

TYPED_TEST(Reductions, IndexSearch) {
  using T = TypeParam;
  using R = real_t<T>;
  const R nan = std::numeric_limits<R>::quiet_NaN();
  struct Change {
    int64_t at;
    R value;
  };
  struct Case {
    const char* what;
    int64_t n, incx;
    std::vector<Change> changes;
    // What iamax and iamin must return, counted from 1, with 0 for an empty vector or a stride
    // below 1. The first NaN wins both searches, so {7, -3}, {9, nan}, {11, 0} gives 9 twice.
    int64_t largest, smallest;
  };
  // All other elements are 1. Positions count from 1.
  const Case cases[] = {
      {"last slice", 200000, 1, {{199999, -3}, {70000, R(0.5)}}, 199999, 70000},
      {"ties go to the first", 200000, 2, {{9000, 3}, {100000, -3}, {12000, 0}, {120000, 0}}, 9000, 12000},
      {"serial", 1000, 3, {{700, 3}, {300, 0}}, 700, 300},
      {"inline, no number", 20, 1, {{7, -3}, {9, nan}, {11, 0}}, 9, 9},
      {"two that are no numbers", 200000, 1, {{7, -3}, {150000, nan}, {170000, nan}}, 150000, 150000},
      {"inline, first no number", 20, 1, {{1, nan}, {7, -3}}, 1, 1},
      {"one element", 1, 1, {{1, nan}}, 1, 1},
      {"empty", 0, 1, {}, 0, 0},
      {"no stride", 200000, 0, {}, 0, 0},
      {"backwards", 200000, -1, {}, 0, 0},
  };
  for (const Case& c : cases) {
    std::vector<T> x(std::max<int64_t>(1, c.n * std::abs(c.incx)), T(1));
    for (const Change& change : c.changes) x[(change.at - 1) * c.incx] = change.value;
    for (int threads : {1, 2, 4, 7}) {
      const Threads use(threads);
      EXPECT_EQ(entry::iamax(&c.n, x.data(), &c.incx), c.largest) << c.what << " threads=" << threads;
      EXPECT_EQ(entry::iamin(&c.n, x.data(), &c.incx), c.smallest) << c.what << " threads=" << threads;
    }
  }
  const int64_t one = 1;
  // A single element is position 1 whatever it holds, so the vector must not be read; a read
  // through the null pointer would crash.
  EXPECT_EQ(entry::iamax(&one, static_cast<const T*>(nullptr), &one), 1);
  EXPECT_EQ(entry::iamin(&one, static_cast<const T*>(nullptr), &one), 1);
  if constexpr (is_complex<T>) {
    const int64_t n = 2;
    const T x[] = {T(5, 0), T(3, -4)};  // sums of parts count, not moduli
    // Both moduli are 5, which would tie and give 1. The sums are 5 and 3 + 4 = 7, so the second
    // element wins.
    EXPECT_EQ(entry::iamax(&n, x, &one), 2);
  }
}

// Many ties, and a NaN now and then: neighbours and strided elements are searched in different ways.
TYPED_TEST(Reductions, IndexSearchAtAllLengths) {
  using T = TypeParam;
  using R = real_t<T>;
  const int64_t one = 1, three = 3;
  std::mt19937_64 draw(1);
  for_each_width([&] {
    for (int64_t n = 1; n < 5000; n += 1 + n / 16) {
      std::vector<T> x(n), spread(3 * n);
      // Whole numbers from -25 to 24 with no imaginary part, so std::abs below agrees with the sum
      // of parts that the search uses for complex elements.
      for (T& value : x) value = T(R(draw() % 50) - 25);
      if (n % 3 == 0) {
        x[draw() % n] = -std::numeric_limits<R>::quiet_NaN();
        x[draw() % n] = R(std::nan("0x4000000000000"));  // with larger bits
      }
      x[draw() % n] = std::numeric_limits<R>::infinity();
      int64_t largest = 0, smallest = 0;
      for (int64_t i = 0; i < n; ++i) {
        spread[3 * i] = x[i];
        // Taken before either index moves, since it serves both. The first NaN captures the two
        // positions together and keeps them, because later comparisons with a NaN are false and
        // x[largest] no longer equals itself. For 3, NaN, -7 both end at 1 and the answer is 2.
        const bool first_nan = x[i] != x[i] && x[largest] == x[largest];
        if (first_nan || std::abs(x[i]) > std::abs(x[largest])) largest = i;
        if (first_nan || std::abs(x[i]) < std::abs(x[smallest])) smallest = i;
      }
      for (const auto& [values, step] : {std::pair{&x, &one}, std::pair{&spread, &three}}) {
        ASSERT_EQ(entry::iamax(&n, values->data(), step), largest + 1) << n << " elements, step " << *step;
        ASSERT_EQ(entry::iamin(&n, values->data(), step), smallest + 1) << n << " elements, step " << *step;
      }
    }
  });
}

// Only teams of more than 512 need memory for their partial results.
TEST(ReductionsWithoutMemory, RunSerially) {
  const int64_t n = 513 * 4096, one = 1;
  std::vector<double> x(n, 1.0);
  // The dot product is n - 1 ones plus 4, hence n + 3. Index n - 5 from zero is position n - 4
  // from one.
  x[n - 5] = -2;
  const Threads use(1000);
  const Road road("blas.level1.reduce"), search("blas.level1.search");
  const auto starved = [](auto call) {
    const Switch fail(&core::Switches::fail_allocation, 1);
    return call();
  };
  EXPECT_EQ(starved([&] { return entry::dot(&n, x.data(), &one, x.data(), &one); }), n + 3.0);
  EXPECT_EQ(starved([&] { return entry::iamax(&n, x.data(), &one); }), n - 4);
  EXPECT_EQ(road.runs() + search.runs(), 0);
}

TYPED_TEST(Reductions, AxpyBatches) {
  using T = TypeParam;
  // A group for many threads, one of long vectors, an empty one, and one whose alpha is zero.
  const std::vector<int64_t> n = {5000, 100000, 50, 70}, incx = {1, 2, 1, 1}, incy = {2, 1, 1, -1},
                             size = {20, 2, 0, 3};
  const std::vector<T> alpha = {2, -1, 3, 0};
  const std::vector<int32_t> n32(n.begin(), n.end()), incx32(incx.begin(), incx.end()),
      incy32(incy.begin(), incy.end()), size32(size.begin(), size.end());
  const int64_t groups = 4, room = 400000;
  const int32_t groups32 = 4;
  const auto xs = random_vector<T>(room, 1), y0 = random_vector<T>(room, 2);
  auto expected = y0, y = y0;
  std::vector<const T*> x_of;
  std::vector<T*> y_of;
  for (int64_t g = 0, at = 0; g < groups; ++g)
    for (int64_t k = 0; k < size[g]; ++k, at += n[g] * std::abs(incy[g])) {
      // The x vectors overlap, 100 elements apart, as they are only read. The y vectors get
      // separate stretches through at, since threads may write them at the same time.
      x_of.push_back(xs.data() + 100 * k);
      y_of.push_back(y.data() + at);
      kernel::axpy(&n[g], &alpha[g], x_of.back(), &incx[g], expected.data() + at, &incy[g]);
    }
  const auto as64 = [](const std::vector<int32_t>& v) { return reinterpret_cast<const int64_t*>(v.data()); };
  for (int threads : {1, 4, 7}) {
    const Threads use(threads);
    // y_of points into y. Assigning a vector of equal length reuses the storage, so those pointers
    // stay good; replacing y by a move or swap would break them.
    y = y0;
    entry::axpy_batch(n.data(), alpha.data(), x_of.data(), incx.data(), y_of.data(), incy.data(), &groups, size.data(),
                      0);
    EXPECT_LE(difference(y, expected), tolerance<T>());
    y = y0;
    entry::axpy_batch(as64(n32), alpha.data(), x_of.data(), as64(incx32), y_of.data(), as64(incy32),
                      reinterpret_cast<const int64_t*>(&groups32), as64(size32), 1);
    EXPECT_LE(difference(y, expected), tolerance<T>()) << "32-bit integers";

    auto strided = y0, one_by_one = y0;
    // With incy 2 a y vector covers 9999 places, more than the stride of 8001. The odd stride puts
    // neighbours on even and odd places in turn, so they interleave without sharing an element.
    const int64_t stridex = 1000, stridey = 8001, count = 20;
    entry::axpy_batch_strided(&n[0], &alpha[0], xs.data(), &incx[0], &stridex, strided.data(), &incy[0], &stridey,
                              &count);
    for (int64_t i = 0; i < count; ++i)
      entry::axpy_direct(&n[0], &alpha[0], xs.data() + i * stridex, &incx[0], one_by_one.data() + i * stridey,
                         &incy[0]);
    EXPECT_EQ(strided, one_by_one);
  }
}

// Added up one after the other, a million floats that are alike end up four digits off.
TEST(LongVectors, OfFloatsKeepTheirDigits) {
  const Threads use(1);
  const int64_t n = 1'000'000;
  const std::vector<cfloat> x(2 * n, {0.1f, 0.1f});
  const auto* const parts = reinterpret_cast<const float*>(x.data());
  for (const int64_t step : {1, 2}) {
    cfloat product;
    entry::dotu(&product, &n, x.data(), &step, x.data(), &step);
    // Four means that should be 1: (0.1 + 0.1i) squared is 0.02i, a product of parts is 0.01, a
    // complex element adds 0.2 and a float 0.1.
    for (const double mean : {product.imag() / 0.02 / n, entry::dot(&n, parts, &step, parts, &step) / 0.01 / n,
                              entry::asum(&n, x.data(), &step) / 0.2 / n, entry::asum(&n, parts, &step) / 0.1 / n})
      EXPECT_NEAR(mean, 1, 3e-5) << step;
  }
}

}  // namespace
}  // namespace ozr::test
