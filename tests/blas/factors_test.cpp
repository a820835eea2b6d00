// A factor that isn't a number shows in every element of the result, whatever the routine, precision and team.
#include <functional>

#include "ozr/blas.h"
#include "support/matrices.h"
#include "support/run.h"

namespace ozr::test {
namespace {

template <class T>
struct Factors : ::testing::Test {};
TYPED_TEST_SUITE(Factors, Elements);

TYPED_TEST(Factors, ThatAreNoNumbersShow) {
  using T = TypeParam;
  const int64_t n = 70, none = 0, one = 1, two = 2, three = 3;
  const T nan = real_t<T>(std::nan("")), plain = 1;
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
      std::vector<T> y(n * n, T(1));
      routine.run(y.data());
      int64_t numbers = 0;
      for (int64_t j = 0; j < (routine.matrix ? n : 1); ++j)
        for (int64_t i = 0; i < (routine.matrix ? j + 1 : n); ++i)
          numbers += !std::isnan(std::real(y[routine.matrix ? i + j * n : 2 * i]));
      EXPECT_EQ(numbers, 0) << routine.name << " on " << threads << " threads";
    }
  }
}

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
    entry::syr("U", &n, &zero, x.data(), &one, a.data(), &n);
    EXPECT_EQ(a, std::vector<T>(n * n, T(1))) << threads << " threads";
  }
}

}  // namespace
}  // namespace ozr::test
