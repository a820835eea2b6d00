// Kernels get the width that was chosen, and vectors may lie anywhere.
#include <numeric>
#include <utility>
#include <vector>

#include "support/widths.h"

namespace ozr::test {
namespace {

TEST(Vectors, EachWidthWorksOnUnalignedElements) {
  for_each_width([] {
    std::vector<double> x(32);
    std::iota(x.begin(), x.end(), 0);
    const int width = with_vectors([&]<int bytes> {
      const simd::Vector<double, bytes> v = vector_at<bytes>(std::as_const(x).data() + 1);
      vector_at<bytes>(x.data() + 1) += v;
      return bytes;
    });
    EXPECT_EQ(width, vector_bytes());
    for (int i = 0; i < 32; ++i) EXPECT_EQ(x[i], i <= width / 8 ? 2 * i : i);
  });
}

}  // namespace
}  // namespace ozr::test
