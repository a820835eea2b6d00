// Matrix copies and Jacobian matrices on teams of several sizes.
#include "support/matrices.h"

#include <algorithm>

#include "ozr/jacobian.h"
#include "ozr/transpose.h"
#include "support/run.h"
#include "support/widths.h"

namespace ozr::test {
namespace {

// Pastes the prefix p into the names of the exported functions and gives them overloads on the
// element type, so the typed tests call one name and T picks the entry. imatcopy passes on a
// status, omatcopy2 has none to pass.
#define OVERLOAD(p, T)                                                                                     \
  void omatcopy2(char o, char t, int64_t m, int64_t n, T alpha, const T* a, int64_t lda, int64_t sa, T* b, \
                 int64_t ldb, int64_t sb) {                                                                \
    ozr_trans_ozr_##p##omatcopy2(o, t, m, n, alpha, a, lda, sa, b, ldb, sb);                               \
  }                                                                                                        \
  int32_t imatcopy(char o, char t, int64_t m, int64_t n, T alpha, T* a, int64_t lda, int64_t ldb) {        \
    return ozr_trans_ozr_##p##imatcopy(o, t, m, n, alpha, a, lda, ldb);                                    \
  }
OZR_FOR_ELEMENTS(OVERLOAD)

template <class T>
class Transposition : public ::testing::Test {};
TYPED_TEST_SUITE(Transposition, Elements);

// The result by the definition, over what `b` held before.
template <class T>
std::vector<T> expected_copy(char ordering, char trans, int64_t m, int64_t n, T alpha, const T* a, int64_t lda,
                             int64_t sa, std::vector<T> b, int64_t ldb, int64_t sb) {
  // Offset of element (i, j) with ld between lines and s between neighbours in a line. For i = 2,
  // j = 3, ld = 10, s = 2 it is 4 + 30 = 34 by columns and 20 + 6 = 26 by rows.
  const auto at = [&](int64_t i, int64_t j, int64_t ld, int64_t s) {
    return ordering == 'C' ? i * s + j * ld : i * ld + j * s;
  };
  for (int64_t i = 0; i < m; ++i)
    for (int64_t j = 0; j < n; ++j) {
      const T value = a[at(i, j, lda, sa)];
      const bool turned = trans == 'T' || trans == 'C';
      b[turned ? at(j, i, ldb, sb) : at(i, j, ldb, sb)] =
          alpha * (trans == 'R' || trans == 'C' ? conjugate(value) : value);
    }
  // b came by value and only the result's places were overwritten, so a comparison with the whole
  // vector also finds writes into the gaps between lines and elements.
  return b;
}

TYPED_TEST(Transposition, CopiesForEveryOrderAndOperation) {
  using T = TypeParam;
  struct Shape {
    int64_t m, n, sa, sb;
  };
  // Only the last shape has gaps between neighbouring elements; with the others, lines are
  // contiguous.
  for (const Shape& s : {Shape{512, 256, 1, 1}, {601, 250, 1, 1}, {2, 65536, 1, 1}, {300, 333, 2, 3}})
    for (char ordering : {'C', 'R'})
      for (char trans : {'N', 'T', 'R', 'C'}) {
        const int64_t longest = std::max(s.m, s.n), lda = (ordering == 'C' ? s.m : s.n) * s.sa + 1;
        const bool turned = trans == 'T' || trans == 'C';
        // Length of a line of the result, which has n rows when turned. For 300 x 333 by columns
        // with sb = 3, 'T' gives 333 * 3 + 2 = 1001 and 'N' gives 902; by rows the two change
        // places. The extra 2 leaves a gap after each line.
        const int64_t ldb = ((ordering == 'C') == turned ? s.n : s.m) * s.sb + 2;
        const auto a = random_vector<T>(lda * (ordering == 'C' ? s.n : s.m) + longest, 1);
        const std::vector<T> before(ldb * ((ordering == 'C') == turned ? s.m : s.n) + longest, T(7));
        // Multiplying by one or a half costs no digits, so the results can be compared for
        // equality rather than within a tolerance.
        const T alpha = trans == 'T' ? T(1) : T(real_t<T>(0.5));
        const auto expected = expected_copy(ordering, trans, s.m, s.n, alpha, a.data(), lda, s.sa, before, ldb, s.sb);
        for (int threads : {1, 4, 7, 8}) {
          const Threads use(threads);
          auto b = before;
          omatcopy2(ordering, trans, s.m, s.n, alpha, a.data(), lda, s.sa, b.data(), ldb, s.sb);
          ASSERT_EQ(b, expected) << ordering << trans << " " << s.m << "x" << s.n << " threads=" << threads;
        }
      }
  if constexpr (is_complex<T>) {
    // With alpha = 1 the value must not go through a full complex product: (1, 0) times (inf, -1)
    // has the imaginary part -1 + 0 * inf, which is NaN and would fail the comparison.
    const T infinite(std::numeric_limits<real_t<T>>::infinity(), 1);
    T turned;
    omatcopy2('C', 'R', 1, 1, T(1), &infinite, 1, 1, &turned, 1, 1);
    EXPECT_EQ(turned, conjugate(infinite));
  }
  T b = 7;
  const T a = 1;
  // An unknown ordering or operation must leave b alone. As a is 1 and b is 7, a copy made in
  // spite of it would show.
  omatcopy2('X', 'N', 1, 1, T(1), &a, 1, 1, &b, 1, 1);
  omatcopy2('C', 'X', 1, 1, T(1), &a, 1, 1, &b, 1, 1);
  EXPECT_EQ(b, T(7));
}

// Lines and squares of vectors, whose ends share some elements.
TYPED_TEST(Transposition, NarrowMatricesOnEveryProcessor) {
  using T = TypeParam;
  for_each_width([] {
    for (const int64_t m : {1, 3, 5, 8, 37})
      for (const int64_t n : {2, 4, 19, 64})
        for (const char trans : {'N', 'R', 'T', 'C'}) {
          const bool turned = trans == 'T' || trans == 'C';
          const int64_t lda = m + 3, ldb = turned ? n : m;
          const auto a = random_vector<T>(lda * n, 1);
          std::vector<T> b(ldb * (turned ? m : n), T(7));
          // Alpha is 1 for n = 19 and -2 for the other widths, so both the plain and the scaled
          // copy run for each m and operation.
          const T alpha = T(real_t<T>(n == 19 ? 1 : -2));
          const auto expected = expected_copy('C', trans, m, n, alpha, a.data(), lda, 1, b, ldb, 1);
          omatcopy2('C', trans, m, n, alpha, a.data(), lda, 1, b.data(), ldb, 1);
          ASSERT_EQ(b, expected) << trans << " " << m << "x" << n;
        }
  });
}

TYPED_TEST(Transposition, InPlace) {
  using T = TypeParam;
  struct Case {
    char trans;
    int64_t m, n, lda, ldb;
    T alpha;
  };
  const Threads use(4);
  // The last case moves columns apart within one array: column 1 goes to 95..184 while column 2 is
  // still to be read from 182 on, so copying columns in ascending order would destroy input. The
  // case before it has equal leading dimensions and only scales in place.
  for (const Case& c : {Case{'T', 640, 640, 656, 656, 1},
                        {'T', 101, 101, 101, 101, 1},
                        {'T', 130, 130, 1024, 1024, 1},  // columns of whole pages
                        {'C', 64, 64, 64, 64, 1},
                        {'T', 90, 70, 91, 75, 2},
                        {'N', 13, 70, 15, 15, 2},  // short columns, over themselves
                        {'N', 90, 70, 91, 95, 2}}) {
    // Room for the largest case, 656 columns of 656 elements, and one cache line more for moving
    // the start.
    constexpr int64_t room = 656 * 656, line = 64 / sizeof(T);
    std::vector<T> storage(room + line);
    // Skips to the next multiple of 64 bytes. A double array 16 bytes past one moves by 48 / 8 = 6
    // elements; the outer remainder makes the skip 0 when the array is aligned already.
    T* a = storage.data() +
           (64 - reinterpret_cast<uintptr_t>(storage.data()) % 64) % 64 / sizeof(T);  // starts a cache line
    const auto filling = random_vector<T>(room, 1);
    std::copy(filling.begin(), filling.end(), a);
    const std::vector<T> before(a, a + filling.size());
    const auto expected = expected_copy('C', c.trans, c.m, c.n, c.alpha, before.data(), c.lda, 1, before, c.ldb, 1);
    EXPECT_EQ(imatcopy('C', c.trans, c.m, c.n, c.alpha, a, c.lda, c.ldb), 0);
    // Compares the whole room and not only the result, so source elements that the result doesn't
    // cover must have kept their values.
    EXPECT_TRUE(std::equal(expected.begin(), expected.end(), a)) << c.trans << " " << c.m << "x" << c.n;
  }
}

// f(x) = (x0 x1, x2^2); its derivatives are linear, so central differences are exact up to rounding.
template <class T>
void function(const int64_t*, const int64_t*, const T* x, T* values) {
  values[0] = x[0] * x[1];
  values[1] = x[2] * x[2];
}

TEST(Jacobian, CentralDifferencesOnEveryTeam) {
  const int64_t n = 3, m = 2;
  // The expected Jacobian lies by columns, one for each variable: (x1, 0) = (2, 0), then (x0, 0) =
  // (0.0005, 0), then (0, 2 * x2) = (0, -8).
  const double x[] = {0.0005, 2, -4}, eps = 0.001, expected[] = {2, 0, 0.0005, 0, 0, -8};
  const float xf[] = {0.0005f, 2, -4}, epsf = 0.01f;
  for (int threads : {1, 2, 7}) {
    const Threads use(threads);
    double fjac[6];
    float fjacf[6];
    EXPECT_EQ(ozr_trs_djacobi(function<double>, &n, &m, fjac, x, &eps), OZR_TRS_SUCCESS);
    EXPECT_EQ(ozr_trs_sjacobi(function<float>, &n, &m, fjacf, xf, &epsf), OZR_TRS_SUCCESS);
    for (int i = 0; i < 6; ++i) {
      EXPECT_NEAR(fjac[i], expected[i], 1e-10);
      EXPECT_NEAR(fjacf[i], expected[i], 1e-3);
    }
  }
}

// The points at which a variable is tried: absolute steps up to eps, relative ones beyond.
TEST(Jacobian, StepsAndUserData) {
  const int64_t one = 1;
  const double eps = 0.001;
  struct Case {
    double x, above, below;
  };
  // With eps = 0.001, x = 0.0005 moves by eps itself, but 2 moves by 2 * 0.001. The step keeps the
  // sign of x, so for -4 the point tried first is -4.004, the lower one.
  for (const Case& c : {Case{0.0005, 0.0015, -0.0005}, {2, 2.002, 1.998}, {-4, -4.004, -3.996}}) {
    std::vector<double> tried;
    double slope;
    // The last argument of ozr_trs_djacobix reaches the function as its last parameter. This lets
    // a lambda without captures, which converts to a function pointer, record its calls.
    const auto f = [](const int64_t*, const int64_t*, const double* x, double* value, void* tried) {
      static_cast<std::vector<double>*>(tried)->push_back(*x);
      *value = 3 * *x;
    };
    EXPECT_EQ(ozr_trs_djacobix(f, &one, &one, &slope, &c.x, &eps, &tried), OZR_TRS_SUCCESS);
    ASSERT_EQ(tried.size(), 2u);
    EXPECT_DOUBLE_EQ(tried[0], c.above);
    EXPECT_DOUBLE_EQ(tried[1], c.below);
    EXPECT_NEAR(slope, 3, 1e-11);
  }
  // The step is relative here, about 1e-6, while floats near 0.1 lie about 7.5e-9 apart. The
  // points tried are thus not exactly one step away, and dividing by the nominal step could miss 2
  // by far more than the comparison allows.
  const float x = 0.1f, short_step = 1e-5f;  // which rounding changes by a part in a thousand
  float slope;
  const auto twice = [](const int64_t*, const int64_t*, const float* x, float* value) { *value = 2 * *x; };
  EXPECT_EQ(ozr_trs_sjacobi(twice, &one, &one, &slope, &x, &short_step), OZR_TRS_SUCCESS);
  EXPECT_FLOAT_EQ(slope, 2);
}

TEST(Jacobian, BadArgumentsAndNoMemory) {
  const int64_t n = 3, m = 2, none = 0;
  const double x[] = {1, 2, 3}, eps = 0.001;
  // The 5 is a marker: after all the failing calls below it must still be there, so a failure
  // writes no partial result.
  double fjac[6] = {5};
  const auto f = function<double>;
  EXPECT_EQ(ozr_trs_djacobi(nullptr, &n, &m, fjac, x, &eps), OZR_TRS_INVALID);
  EXPECT_EQ(ozr_trs_djacobi(f, &none, &m, fjac, x, &eps), OZR_TRS_INVALID);
  for (const double& step : {0.0, 1e-17})  // the second is lost in rounding
    EXPECT_EQ(ozr_trs_djacobi(f, &n, &m, fjac, x, &step), OZR_TRS_INVALID);
  for (int which : {1, 2, 3}) {
    // Read before the failure is arranged, so that blocks obtained ahead of the failing request
    // must have been given back when the count is compared.
    const int64_t live = ozr_core_switches()->live_blocks;
    const Switch fail(&core::Switches::fail_allocation, which);
    EXPECT_EQ(ozr_trs_djacobi(f, &n, &m, fjac, x, &eps), OZR_TRS_NO_MEMORY);
    EXPECT_EQ(ozr_core_switches()->live_blocks, live);
  }
  EXPECT_EQ(fjac[0], 5);
}

}  // namespace
}  // namespace ozr::test
