// Products of numbers near the ends of the range, whose results lie well inside: alpha must not leave the range with
// one of the operands, whatever road a call takes.
#include "ozr/blas.h"
#include "ozr/blas_batch.h"
#include "support/matrices.h"
#include "support/run.h"

namespace ozr::test {
namespace {

// Multiplies operands scaled by powers of two and compares with the unscaled product, for a table
// of routines brought to one signature. The typed test takes a reference with factors of ordinary
// size, then moves A and B by opposite powers, moves alpha too, and scales the result back. Powers
// of two change only exponents, so both results should agree up to rounding. The reference comes
// from the same routine, so an error common to both runs would not show. `LongSums` checks the
// accuracy of one long gemv instead.
template <class T>
class Scales : public ::testing::Test {};
TYPED_TEST_SUITE(Scales, Elements);

template <class T>
using Multiply = void (*)(int64_t n, T alpha, const T* a, const T* b, T* c);

// Square operands; what isn't written of C stays zero.
template <class T>
const std::pair<const char*, Multiply<T>> multiplies[] = {
    {"gemm",
     [](int64_t n, T alpha, const T* a, const T* b, T* c) {
       const T zero = 0;
       entry::gemm("N", "T", &n, &n, &n, &alpha, a, &n, b, &n, &zero, c, &n);
     }},
    {"gemm, one column",
     [](int64_t n, T alpha, const T* a, const T* b, T* c) {
       const T zero = 0;
       const int64_t one = 1;
       entry::gemm("N", "N", &n, &one, &n, &alpha, a, &n, b, &n, &zero, c, &n);
     }},
    {"gemm, depth one",
     [](int64_t n, T alpha, const T* a, const T* b, T* c) {
       const T zero = 0;
       const int64_t one = 1;
       // With depth one B is a single row, so its leading dimension is 1 and only its first n
       // elements are read.
       entry::gemm("N", "N", &n, &n, &one, &alpha, a, &n, b, &one, &zero, c, &n);
     }},
    {"symm",
     [](int64_t n, T alpha, const T* a, const T* b, T* c) {
       const T zero = 0;
       entry::symm("L", "U", &n, &n, &alpha, a, &n, b, &n, &zero, c, &n);
     }},
    {"syr2k",
     [](int64_t n, T alpha, const T* a, const T* b, T* c) {
       const T zero = 0;
       // alpha multiplies both A B^T and B A^T here.
       entry::syr2k("U", "N", &n, &n, &alpha, a, &n, b, &n, &zero, c, &n);
     }},
    {"gemmt",
     [](int64_t n, T alpha, const T* a, const T* b, T* c) {
       const T zero = 0;
       entry::gemmt("L", "N", "N", &n, &n, &alpha, a, &n, b, &n, &zero, c, &n);
     }},
    {"trmm, left",
     [](int64_t n, T alpha, const T* a, const T* b, T* c) {
       // trmm overwrites its operand, so B is copied to where the result is expected.
       std::copy_n(b, n * n, c);
       entry::trmm("L", "U", "N", "N", &n, &n, &alpha, a, &n, c, &n);
     }},
    {"trmm, right", [](int64_t n, T alpha, const T* a, const T* b, T* c) {
       std::copy_n(b, n * n, c);
       entry::trmm("R", "L", "T", "N", &n, &n, &alpha, a, &n, c, &n);
     }}};

TYPED_TEST(Scales, AlphaMeetsTheSumsOnly) {
  using T = TypeParam;
  using R = real_t<T>;
  // For float, max_exponent is 128, so 0.55 gives 2^70 and 0.6 gives 2^76. The conversion to int
  // cuts toward zero, which makes power(-p) the exact inverse of power(p).
  const auto power = [](double part) { return std::ldexp(R(1), int(part * std::numeric_limits<R>::max_exponent)); };
  const auto times = [](std::vector<T> x, R factor) {
    for (T& value : x) value *= factor;
    return x;
  };
  for (const int threads : {1, 4})
    for (const int64_t n : {20, 130, 300})
      for (const auto& [name, multiply] : multiplies<T>) {
        const Threads use(threads);
        const auto a = random_vector<T>(n * n, 1), b = random_vector<T>(n * n, 2);
        std::vector<T> expected(n * n);
        multiply(n, T(1.5), a.data(), b.data(), expected.data());
        for (const double alpha : {-0.55, 0.55})
          for (const double scale : {-0.6, 0.6}) {
            std::vector<T> c(n * n);
            // In float, alpha near 2^70 times A near 2^76 would overflow at 2^146, though the
            // whole product stays near 2^70. With both signs turned, alpha * A falls to 2^-146,
            // below the normal numbers, and loses digits. The two mixed sign pairs do the same to
            // alpha * B.
            multiply(n, T(1.5) * power(alpha), times(a, power(scale)).data(), times(b, power(-scale)).data(), c.data());
            EXPECT_LE(difference(times(c, power(-alpha)), expected), tolerance<T>(std::sqrt(n)))
                << name << " n=" << n << " threads=" << threads << " alpha 2^" << alpha << " A 2^" << scale;
          }
      }
}

// One sum over a long row would lose what is small beside it.
TEST(LongSums, StayExact) {
  // The sums reach 100000, where neighbouring floats lie 2^-7 = 0.0078 apart. Adding 0.1 there can
  // be off by nearly 4% of the term, far too much over a million additions for the 1e-5 allowed.
  const int64_t m = 4, n = 1'000'000, one = 1;
  const std::vector<float> a(m * n, 0.1f), x(n, 1);
  const float alpha = 1, beta = 0;
  // Needs no initial values, since beta is zero.
  float y[m];
  const Threads use(1);
  entry::gemv("N", &m, &n, &alpha, a.data(), &m, x.data(), &one, &beta, y, &one);
  for (const float sum : y) EXPECT_NEAR(sum / (0.1f * double(n)), 1, 1e-5);
}

}  // namespace
}  // namespace ozr::test
