// A factor that isn't a number shows in every element of the result, whatever the routine, precision and team.
#include <functional>

#include "core/blas/kernels.h"
#include "ozr/blas.h"
#include "support/matrices.h"
#include "support/run.h"

namespace ozr::test {
namespace {

// Checks how BLAS routines treat special factors, for each element type. A NaN beta, or a NaN
// factor of scal, must reach every element of the result, yet must not keep a wrong argument from
// being reported. A zero alpha must leave the matrix alone even if the vectors hold NaN. The first
// and last tests repeat their calls on one and on four threads.
template <class T>
struct Factors : ::testing::Test {};
TYPED_TEST_SUITE(Factors, Elements);

TYPED_TEST(Factors, ThatAreNoNumbersShow) {
  using T = TypeParam;
  // The rank none makes syrk and syr2k add no product at all, so scaling by beta is the only thing
  // left that can bring the NaN in.
  const int64_t n = 70, none = 0, one = 1, two = 2, three = 3;
  // For complex types only the real part is NaN, and the count below looks at real parts.
  const T nan = real_t<T>(std::nan("")), plain = 1;
  // The band routines read the same array with leading dimensions of 2 and 3, which its 4900
  // elements easily hold.
  const std::vector<T> a(n * n, T(1)), x(n, T(1));
  const struct {
    const char* name;
    std::function<void(T*)> run;
    bool matrix = false;  // the upper triangle of one, not a vector with an increment of two
  } routines[] = {
      {"scal", [&](T* y) { entry::scal(&n, &nan, y, &two); }},
      {"gemv", [&](T* y) { entry::gemv("T", &n, &n, &plain, a.data(), &n, x.data(), &one, &nan, y, &two); }},
      {"gbmv",
       [&](T* y) { entry::gbmv("N", &n, &n, &one, &one, &plain, a.data(), &three, x.data(), &one, &nan, y, &two); }},
      {"sbmv",
       [&](T* y) {
         // For complex elements the band routine is the Hermitian one.
         if constexpr (is_complex<T>) entry::hbmv("U", &n, &one, &plain, a.data(), &two, x.data(), &one, &nan, y, &two);
         else entry::sbmv("U", &n, &one, &plain, a.data(), &two, x.data(), &one, &nan, y, &two);
       }},
      {"symv", [&](T* y) { entry::symv("U", &n, &plain, a.data(), &n, x.data(), &one, &nan, y, &two); }},
      {"spmv", [&](T* y) { entry::spmv("L", &n, &plain, a.data(), x.data(), &one, &nan, y, &two); }},
      {"syrk", [&](T* c) { entry::syrk("U", "N", &n, &none, &plain, a.data(), &n, &nan, c, &n); }, true},
      {"syr2k", [&](T* c) { entry::syr2k("U", "N", &n, &none, &plain, a.data(), &n, a.data(), &n, &nan, c, &n); },
       true},
  };
  for (const int threads : {1, 4}) {
    const Threads use(threads);
    for (const auto& routine : routines) {
      // Fresh for every routine, as NaN left by the one before would pass for a result. The size
      // suits a whole matrix, while a vector spans only 139 elements of it.
      std::vector<T> y(n * n, T(1));
      routine.run(y.data());
      int64_t numbers = 0;
      // A matrix is counted over rows 0 to j of each column, 2485 elements for n = 70. A vector is
      // one pass over every second element.
      for (int64_t j = 0; j < (routine.matrix ? n : 1); ++j)
        for (int64_t i = 0; i < (routine.matrix ? j + 1 : n); ++i)
          numbers += !std::isnan(std::real(y[routine.matrix ? i + j * n : 2 * i]));
      EXPECT_EQ(numbers, 0) << routine.name << " on " << threads << " threads";
    }
  }
}

// Spoils one argument at a time and expects the report to name its position, with the output left
// as it was.
TYPED_TEST(Factors, ThatAreNoNumbersHideNoWrongArgument) {
  using T = TypeParam;
  const T nan = real_t<T>(std::nan("")), plain = 1;
  const std::vector<T> a(9, T(1)), x(3, T(1));
  // Sizes, of which the last two are increments, and the positions of their arguments.
  const auto spoil_each = [&](const char* name, const std::vector<int64_t>& sound, const std::vector<int>& positions,
                              auto run) {
    for (size_t i = 0; i < sound.size(); ++i) {
      auto sizes = sound;
      // A size of 0 and a negative increment are both legal, so sizes become -1 and increments 0.
      // Of the seven values for gbmv, the first five get -1 and the last two 0.
      sizes[i] = i + 2 < sound.size() ? -1 : 0;
      std::vector<T> y(3, T(1));
      ::testing::internal::CaptureStderr();
      run(sizes.data(), y.data());
      const std::string report = ::testing::internal::GetCapturedStderr();
      // The space after the number keeps a search for 1 from matching 10 or 13.
      EXPECT_NE(report.find("Parameter " + std::to_string(positions[i]) + " "), std::string::npos)
          << name << " " << positions[i] << ": " << report;
      // Both vectors were filled with three ones, so x shows what y held before the call.
      EXPECT_EQ(y, x) << name << " " << positions[i];
    }
  };
  // The leading dimension of 3 is the least that fits one diagonal below, the main one and one
  // above.
  spoil_each("gbmv", {3, 3, 1, 1, 3, 1, 1}, {2, 3, 4, 5, 8, 10, 13}, [&](const int64_t* s, T* y) {
    entry::gbmv("N", s, s + 1, s + 2, s + 3, &plain, a.data(), s + 4, x.data(), s + 5, &nan, y, s + 6);
  });
  spoil_each("sbmv", {3, 1, 2, 1, 1}, {2, 3, 6, 8, 11}, [&](const int64_t* s, T* y) {
    if constexpr (is_complex<T>) entry::hbmv("U", s, s + 1, &plain, a.data(), s + 2, x.data(), s + 3, &nan, y, s + 4);
    else entry::sbmv("U", s, s + 1, &plain, a.data(), s + 2, x.data(), s + 3, &nan, y, s + 4);
  });
  spoil_each("symv", {3, 3, 1, 1}, {2, 5, 7, 10}, [&](const int64_t* s, T* y) {
    kernel::symv("U", s, &plain, a.data(), s + 1, x.data(), s + 2, &nan, y, s + 3);  // its real entries ignore n < 1
  });
}

// Zero times NaN is NaN, so the update has to be skipped and not merely multiplied by zero.
TYPED_TEST(Factors, OfZeroLeaveTheMatrixWhateverTheVectorHolds) {
  using T = TypeParam;
  const int64_t n = 70, one = 1;
  const T zero = 0;
  const std::vector<T> x(n, T(real_t<T>(std::nan(""))));
  for (const int threads : {1, 4}) {
    const Threads use(threads);
    std::vector<T> a(n * n, T(1));
    if constexpr (is_complex<T>) entry::geru(&n, &n, &zero, x.data(), &one, x.data(), &one, a.data(), &n);
    else entry::ger(&n, &n, &zero, x.data(), &one, x.data(), &one, a.data(), &n);
    // Works on the matrix that the call before has to have left intact, so one comparison covers
    // both.
    entry::syr("U", &n, &zero, x.data(), &one, a.data(), &n);
    EXPECT_EQ(a, std::vector<T>(n * n, T(1))) << threads << " threads";
  }
}

}  // namespace
}  // namespace ozr::test
