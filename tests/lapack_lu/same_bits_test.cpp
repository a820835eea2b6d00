// Whoever of a team takes which panels, a factorization gives the same bits each time.
#include <functional>

#include "ozr/lapack.h"
#include "support/matrices.h"
#include "support/run.h"

namespace ozr::test {
namespace {

template <class T>
struct SameBits : ::testing::Test {};
TYPED_TEST_SUITE(SameBits, Elements);

TYPED_TEST(SameBits, FromCallToCall) {
  using T = TypeParam;
  // The wide matrices have 300 rows and 700 columns, so 300 pivots or reflectors are enough. The
  // work memory holds 64 elements for each column, 44800 in all.
  const int64_t m = 300, wide = 700, length = 64 * wide;
  std::vector<T> tau(m), work(length);
  std::vector<int64_t> pivots(m);
  int64_t info;
  const struct {
    const char* name;
    Dense<T> a;
    // The functions capture info, tau, pivots and work by reference and share them, so they must
    // be called one at a time.
    std::function<void(T*)> factor;
  } routines[] = {
      {"potrf L", random_definite<T>(m), [&](T* a) { entry::potrf("L", &m, a, &m, &info); }},
      {"potrf U", random_definite<T>(m), [&](T* a) { entry::potrf("U", &m, a, &m, &info); }},
      {"getrf", random_matrix<T>(m, wide), [&](T* a) { entry::getrf(&m, &wide, a, &m, pivots.data(), &info); }},
      {"geqrf", random_matrix<T>(m, wide),
       [&](T* a) { entry::geqrf(&m, &wide, a, &m, tau.data(), work.data(), &length, &info); }},
  };
  const AllThreads all;
  for (const int threads : {3, 4}) {
    const Threads use(threads);
    for (const auto& routine : routines) {
      std::vector<T> first;
      for (int run = 0; run < 8; ++run) {
        // The factorization overwrites its matrix, so each run starts from a new copy of the same
        // numbers.
        auto a = routine.a.data;
        routine.factor(a.data());
        ASSERT_EQ(info, 0);
        // Each number of threads has its own reference: bits are compared between runs on 3
        // threads, or between runs on 4, but never across the two.
        if (run == 0) first = a;
        ASSERT_EQ(a, first) << routine.name << " on " << threads << " threads, run " << run;
      }
    }
  }
}

}  // namespace
}  // namespace ozr::test
