// Vector functions on several threads, with the state that they carry from thread to thread.
#include "ozr/vector_math.h"

#include <dlfcn.h>

#include <atomic>
#include <cfenv>
#include <cstring>
#include <random>

#include "ozr/threaders.h"
#include "support/child.h"
#include "support/matrices.h"
#include "support/rounding.h"
#include "support/run.h"
#include "support/widths.h"

namespace ozr::test {
namespace {

// Without dynamic adjustment short vectors are cut as well.
class Undisturbed : public ::testing::Test {
 protected:
  void SetUp() override { ozr_serv_set_dynamic(0); }
  // Sets 1 whatever was in force before SetUp, so these tests count on 1 being the setting outside
  // them.
  void TearDown() override { ozr_serv_set_dynamic(1); }
};
template <class T>
class VectorMath : public Undisturbed {};
TYPED_TEST_SUITE(VectorMath, Elements);

// call(n, contiguous results), strided(n, incx, results, incr) against expected(i).
template <class Out, class Call, class Strided, class Expected>
void compare(const char* what, Call call, Strided strided, Expected expected) {
  for (int32_t n : {3, 10003}) {
    for (int threads : {1, 4, 7}) {
      const Threads use(threads);
      const Road road("vector_math.slices");
      // Both start as zeros. The strided call writes each third element of spread, and a zero in
      // the place after it shows that the gap was left alone.
      std::vector<Out> r(n), spread(3 * n);
      call(n, r.data());
      strided(n, 2, spread.data(), 3);
      for (int32_t i = 0; i < n; ++i) {
        EXPECT_LE(std::abs(r[i] - expected(i)), tolerance<Out>(4)) << what << " " << i;
        EXPECT_LE(std::abs(spread[3 * i] - expected(2 * i)), tolerance<Out>(4)) << what << " strided " << i;
        EXPECT_EQ(spread[3 * i + 1], Out(0)) << what;
      }
      // Two runs are the contiguous and the strided call, each cut into slices once. Three
      // elements, or a single thread, must not be cut at all.
      EXPECT_EQ(road.runs(), n > 3 && threads > 1 ? 2 : 0) << what;
    }
  }
}

TYPED_TEST(VectorMath, EveryArgumentForm) {
  using T = TypeParam;
  using R = real_t<T>;
  // The strided calls read up to index 2 * 10002 = 20004, hence more than twice the longest n.
  auto a = random_vector<T>(20010, 1), b = random_vector<T>(20010, 2);
  // Makes each element of a at least 0.5, and real even for complex T, which keeps the logarithm
  // away from its pole at zero.
  for (T& v : a) v = std::abs(v) + R(0.5);
  for (T& v : b) v += R(3);
  const T *x = a.data(), *y = b.data();
  compare<T>(
      "log", [=](int n, T* r) { entry::log(n, x, r); }, [=](int n, int s, T* r, int t) { entry::log(n, x, s, r, t); },
      [=](int i) { return std::log(x[i]); });
  compare<T>(
      "multiply", [=](int n, T* r) { entry::multiply(n, x, y, r); },
      [=](int n, int s, T* r, int t) { entry::multiply(n, x, s, y, s, r, t); }, [=](int i) { return x[i] * y[i]; });
  // waves writes sines and cosines in one call; the half that isn't being compared goes here, so
  // it needs room for the longest n.
  std::vector<T> other(10003);
  compare<T>(
      "sine", [&](int n, T* r) { entry::waves(n, x, r, other.data()); },
      [&](int n, int s, T* r, int t) { entry::waves(n, x, s, r, t, other.data(), 1); },
      [=](int i) { return std::sin(x[i]); });
  compare<T>(
      "cosine", [&](int n, T* r) { entry::waves(n, x, other.data(), r); },
      [&](int n, int s, T* r, int t) { entry::waves(n, x, s, other.data(), 1, r, t); },
      [=](int i) { return std::cos(x[i]); });
  compare<T>(
      "power", [=](int n, T* r) { entry::power(n, x, T(2), r); },
      [=](int n, int s, T* r, int t) { entry::power(n, x, s, T(2), r, t); }, [=](int i) { return x[i] * x[i]; });
  if constexpr (is_complex<T>) {
    compare<R>(
        "magnitude", [=](int n, R* r) { entry::magnitude(n, y, r); },
        [=](int n, int s, R* r, int t) { entry::magnitude(n, y, s, r, t); }, [=](int i) { return std::abs(y[i]); });
  } else {
    using C = std::complex<T>;
    compare<C>(
        "phase", [=](int n, C* r) { entry::phase(n, x, r); },
        [=](int n, int s, C* r, int t) { entry::phase(n, x, s, r, t); }, [=](int i) { return std::polar(T(1), x[i]); });
    compare<T>(
        "ratio", [=](int n, T* r) { entry::ratio(n, x, y, T(2), T(1), T(3), T(4), r); },
        [=](int n, int s, T* r, int t) { entry::ratio(n, x, s, y, s, T(2), T(1), T(3), T(4), r, t); },
        [=](int i) { return (2 * x[i] + 1) / (3 * y[i] + 4); });
  }
}

// call(n, a, inca, r, incr) gives each element the same bits whatever its neighbours, its place and the threads.
template <class T, class Out, class Call>
void expect_one_answer(const char* what, Call call) {
  constexpr int n = 10003;
  using R = real_t<T>;
  auto a = random_vector<T>(n, 5);
  for (T& v : a) v *= R(20);
  const R infinite = std::numeric_limits<R>::infinity(), tiny = std::numeric_limits<R>::denorm_min();
  const R rare[] = {0, -R(0), infinite, -infinite, std::nan(""), tiny, 1, R(1e30)};
  // The positions 1000, 2001, ... 8007 leave the remainders 0 to 7 when divided by 8, so the rare
  // values meet different places within a vector register and have ordinary neighbours.
  for (int i = 0; i < 8; ++i) a[1000 + 1001 * i] = rare[i];
  // Compares bits, which tells -0 from 0, but takes any NaN for any other, whatever its sign and
  // payload.
  const auto same = [](Out x, Out y) {
    return std::memcmp(&x, &y, sizeof x) == 0 || (std::isnan(std::abs(x)) && std::isnan(std::abs(y)));
  };
  for_each_width([&] {
    std::vector<Out> alone(n), r(n), spread(3 * n), pairs(n), last(1);
    std::vector<T> copy = a;
    // The reference: each element computed by a call of its own, with no neighbours.
    for (int i = 0; i < n; ++i) call(1, &a[i], 1, &alone[i], 1);
    for (const int threads : {1, 3}) {
      const Threads use(threads);
      call(n, a.data(), 1, r.data(), 1);
      // With a negative increment the pointer names the element used first, here the last of the
      // array. The result for a[i] therefore lies at 3 * (n - 1 - i).
      call(n, &a[n - 1], -1, spread.data(), 3);
      // With a result increment of 0 all results go to one place, which must end with that of the
      // last element, even when several threads share the work.
      call(n, a.data(), 1, last.data(), 0);
      // Takes n / 2 = 5001 elements, at the even indices 0 to 10000. The odd places and index
      // 10002, which is n - 1, must still hold the initial zero.
      call(n / 2, a.data(), 2, pairs.data(), 2);
      for (int i = 0; i < n; ++i) {
        EXPECT_TRUE(same(r[i], alone[i])) << what << " of " << a[i] << ": " << r[i] << ", alone " << alone[i];
        EXPECT_TRUE(same(spread[3 * (n - 1 - i)], alone[i])) << what << " of " << a[i] << ", strided";
        EXPECT_TRUE(same(pairs[i], i % 2 || i == n - 1 ? Out() : alone[i]))
            << what << " of " << a[i] << ", every other";
      }
      EXPECT_TRUE(same(last[0], alone[n - 1])) << what << " without an increment";
    }
    if constexpr (std::is_same_v<T, Out>) {
      // Only where argument and result have one type can they share an array. The copy is made
      // afresh for each round of for_each_width, as this call overwrites it.
      call(n, copy.data(), 1, copy.data(), 1);
      for (int i = 0; i < n; ++i) EXPECT_TRUE(same(copy[i], alone[i])) << what << " of " << a[i] << ", in place";
    }
  });
}

TYPED_TEST(VectorMath, OneAnswerOnEveryRoad) {
  using T = TypeParam;
  using R = real_t<T>;
  using C = std::complex<R>;
  std::vector<T> other(10003);
  const auto check = [](const char* what, auto call) { expect_one_answer<T, T>(what, call); };
  check("log", [](int n, const T* a, int s, T* r, int t) { entry::log(n, a, s, r, t); });
  check("square", [](int n, const T* a, int s, T* r, int t) { entry::multiply(n, a, s, a, s, r, t); });
  check("sine", [&](int n, const T* a, int s, T* r, int t) { entry::waves(n, a, s, r, t, other.data(), 1); });
  check("cosine", [&](int n, const T* a, int s, T* r, int t) { entry::waves(n, a, s, other.data(), 1, r, t); });
  for (const R exponent : {R(1.7), R(-3), R(2), R(3), R(-1), R(0.5)})
    check("power", [=](int n, const T* a, int s, T* r, int t) { entry::power(n, a, s, T(exponent), r, t); });
  if constexpr (is_complex<T>) {
    expect_one_answer<T, R>("magnitude",
                            [](int n, const T* a, int s, R* r, int t) { entry::magnitude(n, a, s, r, t); });
  } else {
    expect_one_answer<T, C>("phase", [](int n, const T* a, int s, C* r, int t) { entry::phase(n, a, s, r, t); });
    // The same vector serves as numerator and denominator, so this is (0.1 a + 2) / (0.3 a + 0.7).
    check("ratio", [](int n, const T* a, int s, T* r, int t) {
      entry::ratio(n, a, s, a, s, R(0.1), R(2), R(0.3), R(0.7), r, t);
    });
  }
}

TYPED_TEST(VectorMath, StaysWithinFourUnitsInTheLastPlace) {
  using T = TypeParam;
  using R = real_t<T>;
  using Exact = std::conditional_t<is_complex<T>, std::complex<long double>, long double>;
  constexpr int n = 30000;
  auto a = random_vector<T>(n, 8);
  // Real arguments lose their sign, because the logarithm and the power -1.75 below have no real
  // value for negative ones. Elements alternate between a wide and a narrow range.
  for (int i = 0; i < n; ++i) a[i] = (is_complex<T> ? a[i] : std::abs(a[i])) * R(i % 2 ? 2 : 40);
  if constexpr (is_complex<T>)
    for (int i = 0; i < n; i += 3) a[i] /= std::abs(a[i]);  // the logarithm's real part is tiny
  std::vector<T> r(n), other(n);
  // Error in units of the last place: the distance from the size of the exact value, rounded to R,
  // to the next larger R. Near 1 a double's unit is 2^-52. Where the exact value is 0 the unit is
  // the smallest subnormal, so practically only 0 passes.
  const auto off = [](R got, long double due) {
    const R size = std::abs(static_cast<R>(due)), unit = std::nextafter(size, R(INFINITY)) - size;
    return std::abs(got - due) / unit;
  };
  const auto check = [&](const char* what, auto exact) {
    for (int i = 0; i < n; ++i) {
      const auto due = exact(Exact(a[i]));
      ASSERT_LE(off(std::real(r[i]), std::real(due)), 4) << what << " of " << a[i];
      ASSERT_LE(off(std::imag(r[i]), std::imag(due)), 4) << what << " of " << a[i];
    }
  };
  for_each_width([&] {
    entry::log(n, a.data(), r.data());
    check("log", [](Exact x) { return std::log(x); });
    // Shifts the angles by -3 to 3 times this amount, up to three million radians, where reducing
    // them to one period costs digits unless it is done with extra precision.
    for (const R turns : {0, 1000, 1000000}) {
      const auto angles = a;
      for (int i = 0; i < n; ++i) a[i] += turns * R(i % 7 - 3);
      entry::waves(n, a.data(), r.data(), other.data());
      check("sine", [](Exact x) { return std::sin(x); });
      // check reads r, so the cosines have to be swapped into it first.
      std::swap(r, other);
      check("cosine", [](Exact x) { return std::cos(x); });
      // The shifted angles may be negative; the power after the loop and the next round's
      // logarithm need the original values.
      a = angles;
    }
    if constexpr (!is_complex<T>) {
      entry::power(n, a.data(), R(-1.75), r.data());
      check("power", [](Exact x) { return std::pow(x, -1.75L); });
    }
  });
}

TYPED_TEST(VectorMath, KeepsItsDigitsHoweverTheProgramRounds) {
  using T = TypeParam;
  using R = real_t<T>;
  constexpr int n = 400;
  const Threads use(3);
  auto a = random_vector<T>(n, 8);
  if constexpr (!is_complex<T>)
    for (T& x : a) x = std::abs(x);
  const auto results = [&](int mode) {
    std::vector<std::vector<T>> all(5, std::vector<T>(n));
    // Declared after the storage and in force to the end of the lambda, so the calls, the
    // divisions below and the check of the mode all run under it.
    const Rounding rounding(mode);
    entry::log(n, a.data(), all[0].data());
    entry::waves(n, a.data(), all[1].data(), all[2].data());
    entry::power(n, a.data(), T(1.25), all[3].data());
    if constexpr (is_complex<T>) {
      std::vector<T> large = a;  // squares leave the range
      // Four times the root of the largest number: the square of an element of size 1 would be 16
      // times too large for R, though its magnitude fits. Dividing by the same unit brings the
      // sizes back for comparison.
      const R unit = std::sqrt(std::numeric_limits<R>::max()) * 4;
      for (T& x : large) x *= unit;
      std::vector<R> sizes(n);
      entry::magnitude(n, large.data(), sizes.data());
      for (int i = 0; i < n; ++i) all[4][i] = sizes[i] / unit;
    } else {
      std::vector<std::complex<T>> points(n);
      entry::phase(n, a.data(), points.data());
      // Folds both parts into one number, as each row holds one value per element.
      for (int i = 0; i < n; ++i) all[4][i] = points[i].real() - points[i].imag();
    }
    // The functions may change the rounding mode while they work, but must hand it back as the
    // caller had set it.
    EXPECT_EQ(std::fegetround(), mode);
    return all;
  };
  for_each_width([&] {
    const auto due = results(FE_TONEAREST);
    for (const int mode : other_roundings) {
      const auto got = results(mode);
      for (size_t which = 0; which < due.size(); ++which)
        for (int i = 0; i < n; ++i)
          EXPECT_LE(std::abs(got[which][i] - due[which][i]), tolerance<T>()) << which << " of " << a[i] << ", " << mode;
    }
  });
}

using ThreadState = Undisturbed;

TEST_F(ThreadState, FaultsComeBackFromEveryThread) {
  // Static because the callback is a plain function pointer and can't capture; atomic because
  // several threads may report at once.
  static std::atomic<int64_t> faults, positions;
  faults = positions = 0;
  std::vector<double> x(1000, 1.0), r(1000);
  // Two logarithms of zero far apart, so that with four threads they should fall into different
  // slices.
  x[10] = x[990] = 0;
  const Threads use(4);
  ozr_zpk_kernel_SetErrorCallBack([](int32_t status, const void* element, const void* input) {
    faults += status;
    positions += static_cast<const double*>(element) - static_cast<const double*>(input);
  });
  ozr_zpk_dlog(1000, x.data(), r.data());
  EXPECT_EQ(ozr_zpk_kernel_GetErrStatus(), 2);
  // Two faults of status 2 make 4, and their positions 10 + 990 make 1000. That sum comes out only
  // if input is the start of the caller's array and not of a thread's slice.
  EXPECT_EQ(faults, 4);
  EXPECT_EQ(positions, 1000);
  ozr_zpk_kernel_SetMode(1);
  ozr_zpk_dlog(1000, x.data(), r.data());
  EXPECT_EQ(faults, 4) << "a silent mode holds on all threads";
  // Element 10 still gives status 2 and element 990 now gives 1, so the status tells which of the
  // two was kept. The many repetitions give the threads chances to end in different orders.
  x[990] = -1;
  for (int call = 0; call < 200; ++call) {
    ozr_zpk_dlog(1000, x.data(), r.data());
    ASSERT_EQ(ozr_zpk_kernel_GetErrStatus(), 1) << "the last element's fault, whichever thread ends last";
  }
  ozr_zpk_kernel_SetMode(0);
  ozr_zpk_kernel_SetErrorCallBack(nullptr);
  x[990] = 0;
  x.resize(5000, 1.0);
  r.resize(5000);
  ozr_zpk_dmultiply(5000, x.data(), x.data(), r.data());
  // The preceding call left status 1, so a call without faults has to reset it.
  EXPECT_EQ(ozr_zpk_kernel_GetErrStatus(), 0);
  const Switch limit(&core::Switches::team_limit, 3);
  ozr_zpk_dmultiply(5000, x.data(), x.data(), r.data());
  // The vector holds only zeros and ones, which are their own squares.
  EXPECT_EQ(r, x) << "a smaller team";
}

TEST(VectorMathCallback, MayCallVectorMath) {
  static std::vector<const void*> inputs;
  const double x[] = {-1, -2};
  double r[2];
  // The callback itself computes a logarithm that succeeds. This inner call must not wipe out the
  // status of the outer one, which has to be 1 afterwards.
  ozr_zpk_kernel_SetErrorCallBack([](int32_t, const void*, const void* input) {
    inputs.push_back(input);
    const double two = 2;
    double logarithm;
    ozr_zpk_dlog(1, &two, &logarithm);
  });
  ozr_zpk_dlog(2, x, r);
  EXPECT_EQ(ozr_zpk_kernel_GetErrStatus(), 1);
  // One report for each of the two negative elements, both with the start of the array as input.
  EXPECT_EQ(inputs, std::vector<const void*>(2, x));
  ozr_zpk_kernel_SetErrorCallBack([](int32_t, const void*, const void*) { ozr_zpk_kernel_SetErrStatus(0); });
  ozr_zpk_dlog(2, x, r);
  EXPECT_EQ(ozr_zpk_kernel_GetErrStatus(), 0) << "as the callback wants it";
  ozr_zpk_kernel_SetErrorCallBack(nullptr);
}

// Of length and angle each has its own part in the size.
TEST(ComplexPowers, KeepTheirDigitsWhereOnePartOfThemIsTiny) {
  // The size is exp(30 ln|a| - 238 angle), about exp(691 - 748). An absolute error in either
  // product becomes a relative error of the result, so both the logarithm and the angle, which is
  // 1e-10 short of pi, need more digits than the result shows.
  const cdouble a(-1e10, 1), exponent(30, 238), due = std::pow(a, exponent);
  cdouble r;
  ozr_zpk_zpower(1, &a, exponent, &r);
  EXPECT_LE(std::abs(r - due), 1e-12 * std::abs(due));
}

TEST(Waves, KeepTheSignOfZeroAndStayWithinOne) {
  const auto check = []<class T>(T angle) {
    T sine, cosine;
    std::complex<T> point;
    entry::waves(1, &angle, &sine, &cosine);
    entry::phase(1, &angle, &point);
    // Equality, not closeness: phase must give the same cosine and sine as waves.
    EXPECT_EQ(point, std::complex<T>(cosine, sine)) << angle;
    EXPECT_LE(std::abs(cosine), 1) << angle;
    if (angle != 0) return;
    EXPECT_EQ(std::signbit(sine), std::signbit(angle)) << angle;
    EXPECT_EQ(std::signbit(point.imag()), std::signbit(angle)) << angle;
  };
  for_each_width([&] {
    // The third angle is just below pi, where the cosine is next to -1 and a last-place error
    // could carry it beyond. It leaves check before the sign tests, which are for the two zeros.
    for (const double angle : {-0.0, 0.0, 0x1.921fb544106e1p1}) check(angle), check(static_cast<float>(angle));
  });
}

TEST(VectorMathFaults, AreToldWhereTheResultIsNoNumber) {
  const double infinite = std::numeric_limits<double>::infinity();
  const cdouble zero = 0;
  cdouble r;
  double sine, cosine;
  // Zero to an imaginary power is undefined (1), to -1 a pole (2), and to 2 or 0 no fault. The
  // exponent 0 must stay last, since r is checked after the loop.
  for (const auto& [exponent, status] :
       {std::pair{cdouble(0, 1), 1}, {cdouble(-1), 2}, {cdouble(2), 0}, {cdouble(0), 0}}) {
    ozr_zpk_zpower(1, &zero, exponent, &r);
    EXPECT_EQ(ozr_zpk_kernel_GetErrStatus(), status) << exponent;
  }
  EXPECT_EQ(r, 1.0) << "0 to the power 0, as for real numbers";
  ozr_zpk_dwaves(1, &infinite, &sine, &cosine);
  EXPECT_EQ(ozr_zpk_kernel_GetErrStatus(), 1);
  ozr_zpk_dphase(1, &infinite, &r);
  EXPECT_EQ(ozr_zpk_kernel_GetErrStatus(), 1);
}

TEST(VectorMathFaults, OfCommonPowersAreThoseOfAllPowers) {
  const double infinite = std::numeric_limits<double>::infinity();
  for (const double exponent : {5.0, 3.0, 2.0, 1.5, 0.5, -1.0}) {
    for (const double a : {0.0, -0.0, -4.0, 0.25, infinite, -infinite, 0x1p-1060, std::nan("")}) {
      double r;
      ozr_zpk_dpower(1, &a, exponent, &r);
      const double due = std::pow(a, exponent);
      EXPECT_TRUE(r == due || std::isnan(due)) << a << " to the power " << exponent << ": " << r;
      // Needed besides the equality, since 0 == -0: pow(-0.0, 0.5) is +0, whereas a square root
      // would give -0.
      EXPECT_EQ(std::signbit(r), std::signbit(due)) << a << " to the power " << exponent;
      // The status follows the argument and not the result: 2^-1060 to the power -1 overflows to
      // infinity and still has status 0, while 0 to the power -1 has 2 and -4 to the power 1.5 has
      // 1.
      const int status = a == 0 && exponent < 0 ? 2 : a < 0 && exponent != std::floor(exponent) ? 1 : 0;
      EXPECT_EQ(ozr_zpk_kernel_GetErrStatus(), status) << a << " to the power " << exponent;
    }
  }
}

// A result may lie where only earlier arguments did; interleaved vectors don't meet, and keep their threads.
TEST_F(ThreadState, ResultsMayMoveForwardsInOneArray) {
  constexpr int n = 40000;
  const auto a = random_vector<double>(2 * n);
  std::vector<double> due(n), packed = a, woven = a;
  for (int i = 0; i < n; ++i) due[i] = a[2 * i] * a[2 * i];
  const Threads use(4);
  const Road road("vector_math.slices");
  // Result i goes to place i and its argument lies at 2i, so working forwards never overwrites an
  // unread argument. A second thread starting at i = 10000 would overwrite the argument of element
  // 5000, hence no slices.
  ozr_zpk_dpowerI(n, packed.data(), 2, 2, packed.data(), 1);
  packed.resize(n);
  EXPECT_EQ(packed, due);
  EXPECT_EQ(road.runs(), 0);
  // Arguments sit at even places and results at odd ones. Though the ranges overlap no element is
  // shared, so this call is cut, and the count goes from 0 to 1.
  ozr_zpk_dpowerI(n, woven.data(), 2, 2, woven.data() + 1, 2);
  for (int i = 0; i < n; ++i) ASSERT_EQ(woven[2 * i + 1], due[i]) << i;
  EXPECT_EQ(road.runs(), 1);
}

TEST(VectorMath, LargeComplexPowersKeepTheirDigits) {
  const cfloat a(37, 91), exponent(18);
  cfloat r;
  ozr_zpk_cpower(1, &a, exponent, &r);
  const cdouble expected = std::pow(cdouble(a), 18.0);
  EXPECT_LE(std::abs(cdouble(r) / expected - 1.0), 2e-7);

  const cdouble huge = std::ldexp(1.0, 400) * cdouble(3, 4);
  cdouble square;
  ozr_zpk_zpower(1, &huge, 2, &square);
  EXPECT_LE(std::abs(square / (huge * huge) - 1.0), 1e-15);

  constexpr double infinite = std::numeric_limits<double>::infinity();
  // The root of (-inf, 5) is (0, inf). By logarithm and exponential the real part would be
  // infinity times the cosine of pi / 2, which doesn't round to 0, and so come out infinite.
  for (const cdouble a : {cdouble(infinite, 5), cdouble(-infinite, 5), cdouble(5, -infinite)}) {
    cdouble root;
    ozr_zpk_zpower(1, &a, 0.5, &root);
    EXPECT_EQ(root, std::sqrt(a));
    ozr_zpk_zpower(1, &a, 2, &square);
    EXPECT_EQ(square, a * a);
    cdouble inverse;
    ozr_zpk_zpower(1, &a, -1, &inverse);
    EXPECT_EQ(inverse, 0.0);
  }
  // Sizes outside the range, though both parts are within it.
  for (const double part : {1.7e308, 4.94e-324}) {
    // The length is part * sqrt(2), too large for a double in the first case and between two
    // subnormals in the second. The power -1/2 is therefore taken of the two factors apart, and
    // the angle is half of -pi / 4.
    const cdouble a(part, part), expected = std::polar(std::pow(part, -0.5) * std::pow(2, -0.25), -std::atan(1) / 2);
    cdouble root;
    ozr_zpk_zpower(1, &a, -0.5, &root);
    EXPECT_LE(std::abs(root / expected - 1.0), 1e-13);
  }
}

TEST(VectorMathThreads, LoweredToWhatTheVectorKeepsBusy) {
  struct Case {
    int nodes, cores, logical, n;
    float w;
    int count;
  };
  // The first three rows show the rule: on this machine about 30000 elements times w keep one
  // thread busy, rounded down, so a million give 33, half the weight 16 and 100000 give 3. The
  // result is at least 1 and at most the 64 asked for; a single core gets 1.
  for (const Case& c : {Case{1, 4, 4, 100000, 1, 3},
                        {1, 4, 4, 1000000, 1, 33},
                        {1, 4, 4, 1000000, 0.5f, 16},
                        {1, 4, 4, 100, 1, 1},
                        {1, 8, 16, 1000000, 1, 22},
                        {2, 32, 64, 1000000, 1, 48},
                        {4, 40, 80, 1000000, 1, 64},
                        {1, 1, 1, 1000000, 1, 1}}) {
    const std::string answer = output_of({}, [&] {
      auto* machine = ozr_core_switches();
      machine->fake_nodes = c.nodes;
      machine->fake_cores = c.cores;
      machine->fake_logical = c.logical;
      int32_t count = 64;
      std::printf("%d", ozr_zpk_serv_GetMinN(&count, c.n, c.w));
    });
    EXPECT_EQ(answer, std::to_string(c.count)) << c.cores << " cores, n=" << c.n;
  }
}

TEST(VectorMathModule, MustHaveAllFunctions) {
  void* slots[7];
  const auto load = [&](void* module) {
    ozr_zpk_serv_LoadFunctions(module, slots, slots + 1, slots + 2, slots + 3, slots + 4, slots + 5, slots + 6);
  };
  // The loader ends the process, so each load runs in a child of the test. The second module is a
  // real library that lacks the wanted functions, and the message must name a missing one.
  EXPECT_EXIT(load(nullptr), ::testing::ExitedWithCode(2), "no module");
  EXPECT_EXIT(load(dlopen("libm.so.6", RTLD_LAZY)), ::testing::ExitedWithCode(2), "_zpkGetErrorCallBack");
}

}  // namespace
}  // namespace ozr::test
