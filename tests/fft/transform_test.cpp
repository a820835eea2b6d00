// Transforms of every kind against the definition, through the public functions.
#include "problem.h"
#include "support/run.h"

namespace ozr::test {
namespace {

struct Case {
  Shape shape;
  const char* road = nullptr;  // taken with four threads
};

constexpr auto C = OZR_FFT_COMPLEX, R = OZR_FFT_REAL, P = OZR_FFT_PACKED;
constexpr auto dense = Layout::dense, gaps = Layout::gaps, interleaved = Layout::interleaved;

const Case cases[] = {
    {{C, {1}}},
    {{C, {13}}},
    {{C, {360}, 1, true, gaps}},
    {{C, {997}}},                                    // prime
    {{C, {2048}}, "fft.four_step"},
    {{C, {3000}, 1, true}, "fft.four_step"},
    {{C, {2 * 1511}}},                               // long, with a large prime factor
    {{C, {100}, 20}, "fft.complex.batch"},
    {{C, {77}, 21, true, interleaved}, "fft.complex.batch"},
    {{C, {30, 14}}, "fft.complex.inside_2d"},
    {{C, {9, 20}, 1, true, gaps}, "fft.complex.inside_2d"},
    {{C, {19, 1}, 40}, "fft.complex.batch"},
    {{C, {256, 256}, 2}, "fft.complex.inside_2d"},
    {{C, {8, 7, 6}}, "fft.complex.inside_nd"},
    {{C, {5, 4, 3, 6}, 1, true}, "fft.complex.inside_nd"},
    {{C, {5, 4, 3, 6}, 9, true, interleaved}, "fft.complex.batch"},
    {{C, {2, 3, 2, 3, 1, 2, 3}}, "fft.complex.inside_nd"},
    {{R, {1}}},
    {{R, {60}}},
    {{R, {101}, 7, true, gaps}, "fft.real.batch"},
    {{R, {24, 10}}, "fft.real.forward_2d"},
    {{R, {25, 11}, 1, true}, "fft.real.backward_2d"},
    {{R, {16, 9}, 1, true, gaps}, "fft.real.backward_2d"},
    {{R, {2, 8}, 9}, "fft.real.batch"},
    {{R, {1, 5}, 1, true}, "fft.real.backward_2d"},
    {{R, {256, 200}, 5}, "fft.real.forward_2d"},     // the fifth is shared out inside
    {{R, {8, 7, 6}}, "fft.real.forward_nd"},
    {{R, {9, 7, 6}, 1, true}, "fft.real.backward_nd"},
    {{R, {5, 4, 3, 6}, 1, true, gaps}, "fft.real.backward_nd"},
    {{R, {4, 4, 3, 5}}, "fft.real.backward_nd"},
    {{R, {2, 3, 2, 3, 1, 2, 3}, 1, true}, "fft.real.backward_nd"},
    {{P, {50}, 1, true, dense, OZR_FFT_PACK_IN_ORDER}},
    {{P, {51}, 6, false, dense, OZR_FFT_PACK_COMPLEX}, "fft.packed.batch"},
    {{P, {12, 10}, 1, false, dense, OZR_FFT_PACK_COMPLEX}, "fft.packed.inside_2d"},
    {{P, {6, 5}, 1, true, dense, OZR_FFT_PACK_COMPLEX}, "fft.packed.inside_2d"},
    {{P, {7, 8}, 1, true, gaps, OZR_FFT_PACK_COMPLEX}, "fft.packed.inside_2d"},
    {{P, {12, 9}, 1, false, dense, OZR_FFT_PACK_IN_ORDER}, "fft.packed.inside_2d"},
    {{P, {13, 10}, 1, true, gaps, OZR_FFT_PACK_IN_ORDER}, "fft.packed.inside_2d"},
    {{P, {12, 10}}, "fft.packed.inside_2d"},
    {{P, {11, 6}, 1, true}, "fft.packed.inside_2d"},
    {{P, {6, 1}, 1, true}, "fft.packed.inside_2d"},
    {{P, {1, 6}}, "fft.packed.inside_2d"},
    {{P, {6, 5, 4}, 3, true, dense, OZR_FFT_PACK_COMPLEX}, "fft.packed.batch"},
    {{P, {6, 5, 4}, 1, false, dense, OZR_FFT_PACK_IN_ORDER}},  // one after the other inside
};

std::string name(const Shape& s, int threads) {
  std::string text = "kind " + std::to_string(s.kind) + ", lengths";
  for (int64_t n : s.lengths) text += " " + std::to_string(n);
  return text + ", count " + std::to_string(s.count) + (s.out_of_place ? ", out of place" : ", in place") +
         ", layout " + std::to_string(int(s.layout)) + ", packing " + std::to_string(s.packing) + ", threads " +
         std::to_string(threads);
}

template <class T> struct Fft : testing::Test {};
using Precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(Fft, Precisions);

TYPED_TEST(Fft, BothDirectionsFollowTheDefinition) {
  for (const Case& c : cases) {
    const Problem<TypeParam> problem(c.shape);
    for (const int threads : {1, 2, 4, 7}) {
      SCOPED_TRACE(name(c.shape, threads));
      const Threads use(threads);
      const Road road(c.road ? c.road : "none");
      ozr_fft* fft = problem.committed();
      ASSERT_NE(fft, nullptr);
      EXPECT_LT(problem.error(fft, false), tolerance<TypeParam>(4));
      EXPECT_LT(problem.error(fft, true), tolerance<TypeParam>(4));
      if (threads == 4 && c.road) {
        EXPECT_GT(road.runs(), 0) << c.road;
      }
      ozr_fft_free(fft);
    }
  }
}

}  // namespace
}  // namespace ozr::test
