// Sweeps of rotations on threads, beside the serial kernel.
#include "core/lapack/kernels.h"
#include "core/lapack/tuning.h"
#include "support/matrices.h"
#include "support/run.h"

namespace ozr::test {
namespace {

template <class T>
struct RotationSweeps : ::testing::Test {
  RotationSweeps() {
    for (const char* user : {"STEQR", "BDSQR"}) ozr_core_set_tuning(query::crossover, user, 4);
  }
  ~RotationSweeps() { ozr_core_clear_tuning(); }
};
using Reals = ::testing::Types<float, double>;
TYPED_TEST_SUITE(RotationSweeps, Reals);

TYPED_TEST(RotationSweeps, LikeTheSerialKernel) {
  using T = TypeParam;
  struct Case {
    int64_t length, k;
  };
  for (const char* side : {"L", "R"})
    for (const char* direct : {"F", "B"})
      for (const auto& [length, k] :
           {Case{2, 3}, {9, 5}, {40, 7}, {5, 9}, {9, 9}, {17, 8}, {18, 9}, {28, 9}, {133, 10}})
        for (const auto& [threads, granted] : {std::pair{2, 0}, {7, 0}, {7, 3}}) {
          SCOPED_TRACE(testing::Message()
                       << side << direct << ", " << k << " sweeps of " << length - 1 << ", " << threads << " threads");
          const Threads use(threads);
          const Switch limit(&core::Switches::team_limit, granted);
          const Road road(k < 8 ? "lapack.lasr3" : "lapack.lasr3_products");
          const bool left = *side == 'L';
          const auto a = left ? random_matrix<T>(length, 150, 3, 1) : random_matrix<T>(150, length, 3, 1);
          auto cs = random_matrix<T>(length, 2 * k, 4);
          for (int64_t j = 0; j < k; ++j)
            for (int64_t p = 0; p < length; ++p) {
              const T norm = std::hypot(cs(p, 2 * j), cs(p, 2 * j + 1));
              cs(p, 2 * j) /= norm;
              cs(p, 2 * j + 1) /= norm;
            }
          auto found = a, expected = a;
          kernel::lasr3(side, "V", direct, &a.rows, &a.columns, &k, cs.ptr(), &cs.ld, expected.ptr(), &a.ld, nullptr,
                        nullptr, nullptr);
          entry::lasr3(side, "V", direct, &a.rows, &a.columns, &k, cs.ptr(), &cs.ld, found.ptr(), &a.ld, nullptr,
                       nullptr, nullptr);
          EXPECT_EQ(road.runs(), 1);
          EXPECT_LT(difference(found, expected), tolerance<T>(k));
          EXPECT_EQ(found.data.back(), a.data.back());  // padding
        }
}

TYPED_TEST(RotationSweeps, OtherPivotsGoToTheSerialKernel) {
  using T = TypeParam;
  const Threads use(4);
  const int64_t k = 9;
  const auto a = random_matrix<T>(30, 30), cs = random_matrix<T>(30, 2 * k, 2);
  for (const char* pivot : {"T", "B"}) {
    auto found = a, expected = a;
    entry::lasr3("R", pivot, "F", &a.rows, &a.columns, &k, cs.ptr(), &cs.ld, found.ptr(), &a.ld, nullptr, nullptr,
                 nullptr);
    for (int64_t j = 0; j < k; ++j)
      kernel::lasr("R", pivot, "F", &a.rows, &a.columns, &cs(0, 2 * j), &cs(0, 2 * j + 1), expected.ptr(), &a.ld);
    EXPECT_EQ(found.data, expected.data);
    EXPECT_NE(found.data, a.data);
  }
}

}  // namespace
}  // namespace ozr::test
