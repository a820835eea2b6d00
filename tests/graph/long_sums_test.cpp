// One sum over a long row in single precision would lose what is small beside it. No road does that.
#include <numeric>

#include "graph/support.h"

namespace ozr::test {
namespace {

// The dense form is asked for first, the sparse one if that is refused. If neither gives an array,
// values stays null and the 0 returned fails the check.
float only_value(const graph_vector_handle* y) {
  void* values = nullptr;
  if (ozr_graph_vector_get_dense_internal(y, nullptr, &values, nullptr) != 0)
    ozr_graph_vector_get_sparse_internal(y, nullptr, nullptr, nullptr, nullptr, &values, nullptr);
  return values ? *static_cast<float*>(values) : 0;
}

TEST(Graph, LongSumsKeepTheirDigits) {
  // Near 100000 single-precision numbers lie 1/128 apart, so adding 0.1 one at a time would really
  // add 13/128, about 0.1016. That is 1.6 percent too much, where check allows 1e-4.
  const int32_t n = 1'000'000;
  std::vector<float> tenths(n, 0.1F), ones(n, 1);
  // count serves twice: its first n numbers are the columns of the long row, and all n + 1 are
  // pointers that give every row or column one entry.
  std::vector<int32_t> ends = {0, n}, count(n + 1), zeros(n);
  std::iota(count.begin(), count.end(), 0);
  // The product is taken in double, so it carries the rounding of 0.1F itself but none from the
  // size of the sum.
  const auto check = [&](float sum) { EXPECT_NEAR(1, sum / (0.1F * double(n)), 1e-4); };

  const Matrix rows, columns, ones_below;  // a row of tenths, twice, and a column of ones
  ozr_graph_matrix_set_csr_internal(rows, 1, n, ends.data(), 1, count.data(), 1, tenths.data(), 3);
  ozr_graph_matrix_set_csc_internal(columns, 1, n, count.data(), 1, zeros.data(), 1, tenths.data(), 3);
  ozr_graph_matrix_set_csr_internal(ones_below, n, 1, count.data(), 1, zeros.data(), 1, ones.data(), 3);
  const Vector dense, sparse;
  ozr_graph_vector_set_dense_internal(dense, n, ones.data(), 3);
  ozr_graph_vector_set_sparse_internal(sparse, n, n, count.data(), 1, ones.data(), 3);
  for (graph_matrix_handle* a : {+rows, +columns})
    for (graph_vector_handle* x : {+dense, +sparse}) {
      const Vector y;
      ASSERT_EQ(0, ozr_graph_mxv_internal(y, nullptr, 0, OZR_GRAPH_PLUS_TIMES_FP32, a, x, nullptr, 0, 0));
      check(only_value(y));
    }

  const Matrix place, c;
  ozr_graph_matrix_set_csr_internal(place, 1, 1, count.data(), 1, zeros.data(), 1, ones.data(), 3);
  // place holds a 1 at the only place of the 1 by 1 product, so the masked run must give the same
  // sum.
  for (graph_matrix_handle* mask : {static_cast<graph_matrix_handle*>(nullptr), +place}) {
    ASSERT_EQ(0, ozr_graph_mxm_internal(c, mask, 0, OZR_GRAPH_PLUS_TIMES_FP32, rows, ones_below, nullptr, 0, 0));
    void* values = nullptr;
    ASSERT_EQ(0, ozr_graph_matrix_get_csr_internal(c, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, &values,
                                                   nullptr));
    check(*static_cast<float*>(values));
  }
}

}  // namespace
}  // namespace ozr::test
