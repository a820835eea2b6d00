// Graph objects: who owns which array, what a setter makes stale, and the answers to wrong arguments.
#include "graph/support.h"
#include "support/run.h"

namespace ozr::test {
namespace {

// Checks the C interface of graph matrices and vectors: arrays go in through the setters, then the
// getters build or return a form, and the test compares contents or bare addresses. An address
// equal to the caller's shows that its array is held and not copied. Several tests note the count
// of live blocks, let their objects die in an inner scope or loop, and compare the count again, so
// both a leak and a wrongly freed block show. Status codes are mostly written as plain numbers,
// with 0 for success.
int64_t live_blocks() { return ozr_core_switches()->live_blocks; }

TEST(GraphObjects, BuildsTheOtherFormAndFreesOnlyItsOwn) {
  const int64_t before = live_blocks();
  std::vector<int32_t> start = {0, 2, 2, 5}, column = {1, 3, 0, 1, 2};
  std::vector<float> value = {1, 2, 3, 4, 5};
  {
    // The matrix lives in this inner scope so that its destructor has run before the blocks are
    // counted again at the end of the test.
    const Matrix a;
    ASSERT_EQ(0, ozr_graph_matrix_set_csr_internal(a, 3, 4, start.data(), 1, column.data(), 1, value.data(), 3));
    int64_t nrows, ncols;
    void *ptr, *idx, *values;
    int32_t ptr_type, idx_type, value_type;
    void* pattern = nullptr;
    // Only the column pointers are asked for here, so the pattern is handed out before the values
    // are. The second call asks for the values too and must not rebuild what the caller already
    // holds.
    ASSERT_EQ(0, ozr_graph_matrix_get_csc_internal(a, nullptr, nullptr, &pattern, nullptr, nullptr, nullptr, nullptr,
                                                   nullptr));
    ASSERT_EQ(0, ozr_graph_matrix_get_csc_internal(a, &nrows, &ncols, &ptr, &ptr_type, &idx, &idx_type, &values,
                                                   &value_type));
    EXPECT_EQ(pattern, ptr) << "taken arrays live on when values join them";
    // Row 0 holds 1 and 2 in columns 1 and 3, row 1 is empty, row 2 holds 3, 4, 5 in columns 0 to
    // 2. By columns that is one entry, two, one, one, hence 0, 1, 3, 4, 5, and the values come in
    // the order 3, 1, 4, 5, 2.
    EXPECT_EQ(std::vector<int32_t>({0, 1, 3, 4, 5}), copy_of<int32_t>(ptr, 5));
    EXPECT_EQ(std::vector<int32_t>({2, 0, 2, 2, 0}), copy_of<int32_t>(idx, 5));
    EXPECT_EQ(std::vector<float>({3, 1, 4, 5, 2}), copy_of<float>(values, 5));
    EXPECT_EQ(3, value_type);

    // New values make the columns that were built from the old ones stale.
    std::vector<float> doubled = {2, 4, 6, 8, 10};
    // Null pointers for the row starts and the columns keep the arrays given before, so only the
    // values change. The transposed pattern would still fit, but its values must follow: 3, 1, 4,
    // 5, 2 become 6, 2, 8, 10, 4.
    ASSERT_EQ(0, ozr_graph_matrix_set_csr_internal(a, 3, 4, nullptr, 0, nullptr, 0, doubled.data(), 3));
    ASSERT_EQ(0, ozr_graph_matrix_get_csc_internal(a, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, &values,
                                                   nullptr));
    EXPECT_EQ(std::vector<float>({6, 2, 8, 10, 4}), copy_of<float>(values, 5));

    // Twice, and across a transposition: old parts and copies must go, the caller's arrays stay.
    for (int i = 0; i < 2; ++i) ASSERT_EQ(0, ozr_graph_optimize_mxv_internal(a));
    // Output and input are the same matrix. The rows of the caller become the columns without a
    // copy, which is why the column pointers below have the address of `start` and the sizes read
    // 4 x 3.
    ASSERT_EQ(0, ozr_graph_transpose_internal(a, nullptr, 0, a, nullptr));
    ASSERT_EQ(0,
              ozr_graph_matrix_get_csc_internal(a, &nrows, &ncols, &ptr, nullptr, nullptr, nullptr, nullptr, nullptr));
    EXPECT_EQ(4, nrows);
    EXPECT_EQ(3, ncols);
    EXPECT_EQ(start.data(), ptr);
  }
  EXPECT_EQ(before, live_blocks());
}

// Both forms describe the same diagonal matrix, but their values lie in two different vectors, so
// the address tells which form was returned. Setting the columns must not push out the rows, and
// the swap must exchange the two without copying.
TEST(GraphObjects, KeepsBothFormsOfTheUser) {
  std::vector<int64_t> start = {0, 1, 2}, index = {0, 1};
  std::vector<double> rows = {1, 2}, columns = {1, 2};
  const Matrix a;
  ASSERT_EQ(0, ozr_graph_matrix_set_csr_internal(a, 2, 2, start.data(), 2, index.data(), 2, rows.data(), 4));
  ASSERT_EQ(0, ozr_graph_matrix_set_csc_internal(a, 2, 2, start.data(), 2, index.data(), 2, columns.data(), 4));
  void* values = nullptr;
  ASSERT_EQ(
      0, ozr_graph_matrix_get_csr_internal(a, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, &values, nullptr));
  EXPECT_EQ(rows.data(), values);
  ASSERT_EQ(0, ozr_graph_swap_with_transpose_thr(a));
  ASSERT_EQ(
      0, ozr_graph_matrix_get_csr_internal(a, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, &values, nullptr));
  EXPECT_EQ(columns.data(), values);
}

// Users refill their arrays, and memory that was freed comes back at the same address.
TEST(GraphObjects, ReadsArraysAgainWhenTheyAreGivenAgain) {
  std::vector<int32_t> start = {0, 1, 2}, column = {1, 1};
  std::vector<float> value = {1, 2};
  const Matrix a;
  // Hands over the same three addresses each time. A setter that compared pointers to find out
  // whether something changed would miss the new contents.
  const auto give = [&] {
    return ozr_graph_matrix_set_csr_internal(a, 2, 2, start.data(), 1, column.data(), 1, value.data(), 3);
  };
  // Reads the values by columns, which makes the matrix build that form if it has none. `count`
  // must not exceed the entries now stored, because the copy trusts it.
  const auto column_values = [&](int64_t count) {
    void* values;
    EXPECT_EQ(0, ozr_graph_matrix_get_csc_internal(a, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, &values,
                                                   nullptr));
    return copy_of<float>(values, count);
  };
  ASSERT_EQ(0, give());
  EXPECT_EQ((std::vector<float>{1, 2}), column_values(2));
  // The second entry moves from place (1, 1) to (1, 0). Column 0 now holds 2 and column 1 holds 1,
  // so the order by columns turns from 1, 2 into 2, 1.
  column[1] = 0;
  ASSERT_EQ(0, give());
  EXPECT_EQ((std::vector<float>{2, 1}), column_values(2));
  // A transposition has left the rows of the user as columns.
  ASSERT_EQ(0, ozr_graph_transpose_internal(a, nullptr, 0, a, nullptr));
  // If the setter kept the columns left by the transposition, the values would come back in the
  // order of the rows, 1, 2, instead of 2, 1.
  ASSERT_EQ(0, give());
  EXPECT_EQ((std::vector<float>{2, 1}), column_values(2));
  // Row 1 becomes empty through the pointers alone. The entry count has to be taken from them
  // again: one entry is left, with value 1.
  start[2] = 1;
  ASSERT_EQ(0, give());
  EXPECT_EQ((std::vector<float>{1}), column_values(1));

  const Vector v;
  int32_t type;
  // The address and length stay the same and only the type differs, so the vector must take over
  // the type on each call. The values themselves are not looked at.
  for (const int32_t given : {OZR_GRAPH_FP32, OZR_GRAPH_INT32}) {
    ASSERT_EQ(0, ozr_graph_vector_set_dense_internal(v, 2, value.data(), given));
    ASSERT_EQ(0, ozr_graph_vector_get_dense_internal(v, nullptr, nullptr, &type));
    EXPECT_EQ(given, type);
  }
}

// The columns were given for a 1 x 1 matrix and cannot belong to the 3 x 3 rows that follow. The
// new matrix is diagonal, so its column pointers equal its row pointers; the old array has just 2
// elements where 4 are read.
TEST(GraphObjects, DropsColumnsOfAnotherMatrix) {
  std::vector<int32_t> small = {0, 1}, large = {0, 1, 2, 3}, index = {0, 1, 2};
  std::vector<float> value = {1, 2, 3};
  const Matrix a;
  ASSERT_EQ(0, ozr_graph_matrix_set_csc_internal(a, 1, 1, small.data(), 1, index.data(), 1, value.data(), 3));
  ASSERT_EQ(0, ozr_graph_matrix_set_csr_internal(a, 3, 3, large.data(), 1, index.data(), 1, value.data(), 3));
  void* ptr = nullptr;
  ASSERT_EQ(0,
            ozr_graph_matrix_get_csc_internal(a, nullptr, nullptr, &ptr, nullptr, nullptr, nullptr, nullptr, nullptr));
  EXPECT_EQ(large, copy_of<int32_t>(ptr, 4));
}

// Narrow copies serve vectors only: the forms of one matrix must still meet in a product.
TEST(GraphObjects, PreparedMatrixKeepsItsWideIndices) {
  std::vector<int64_t> start = {0, 1, 2}, column = {1, 0};
  std::vector<int32_t> value = {2, 3}, index = {0};
  const Matrix a, c;
  const Vector x, y;
  // The matrix has 64-bit indices and the vector below 32-bit ones. Its entries are 2 at (0, 1)
  // and 3 at (1, 0); with x holding 2 at place 0 the product has the single entry 3 * 2 = 6 at
  // place 1.
  ASSERT_EQ(0, ozr_graph_matrix_set_csr_internal(a, 2, 2, start.data(), 2, column.data(), 2, value.data(), 1));
  ASSERT_EQ(0, ozr_graph_vector_set_sparse_internal(x, 2, 1, index.data(), 1, value.data(), 1));
  ASSERT_EQ(0, ozr_graph_optimize_mxv_internal(a));
  EXPECT_EQ(0, ozr_graph_mxv_internal(y, nullptr, 0, OZR_GRAPH_PLUS_TIMES_INT32, a, x, nullptr, 0, 0));
  EXPECT_EQ((std::map<int64_t, int64_t>{{1, 6}}), read(y));
  // After this the rows and columns have changed places, so the product of the matrix with itself
  // meets whatever form the preparation has left behind.
  ASSERT_EQ(0, ozr_graph_transpose_internal(a, nullptr, 0, a, nullptr));
  EXPECT_EQ(0, ozr_graph_mxm_internal(c, a, 0, OZR_GRAPH_PLUS_TIMES_INT32, a, a, nullptr, 0, 0));
}

// Rows may be cut out of a larger matrix, whose pointers go on, and have no entries and so no arrays.
TEST(GraphObjects, EmptyRowsFromTheMidstOfAMatrixNeedNoArrays) {
  // Four equal pointers of 16777216 make three empty rows. The number of entries is the last
  // pointer minus the first, here 0; the last pointer alone would promise millions of entries
  // behind null arrays.
  std::vector<int64_t> start(4, 1 << 24);
  std::vector<float> ones(3, 1);
  const Matrix a;
  const Vector x, y;
  ASSERT_EQ(0, ozr_graph_matrix_set_csr_internal(a, 3, 3, start.data(), 2, nullptr, 2, nullptr, 3));
  ASSERT_EQ(0, ozr_graph_vector_set_dense_internal(x, 3, ones.data(), 3));
  EXPECT_EQ(0, ozr_graph_optimize_mxv_internal(a));
  EXPECT_EQ(0, ozr_graph_mxv_internal(y, nullptr, 0, OZR_GRAPH_PLUS_TIMES_FP32, a, x, nullptr, 0, 0));
  EXPECT_TRUE(read(y).empty());
}

// A matrix given by columns only gets answer 5 from the block conversion and from the preparation
// for matrix products, while the preparation for vector products accepts it.
TEST(GraphObjects, BlockCopiesNeedRowsWithValues) {
  const int64_t before = live_blocks();
  {
    std::vector<int64_t> start = {0, 1, 2}, index = {0, 1};
    std::vector<double> value = {1, 2};
    const Matrix by_rows, by_columns;
    ozr_graph_matrix_set_csr_internal(by_rows, 2, 2, start.data(), 2, index.data(), 2, value.data(), 4);
    ozr_graph_matrix_set_csc_internal(by_columns, 2, 2, start.data(), 2, index.data(), 2, value.data(), 4);
    // The second conversion meets the block copy made by the first. Whichever of them is kept, the
    // other must be freed, or the count at the end is off.
    for (int i = 0; i < 2; ++i) EXPECT_EQ(0, ozr_graph_convert_to_vbsr_thr(by_rows));
    EXPECT_EQ(5, ozr_graph_convert_to_vbsr_thr(by_columns));
    EXPECT_EQ(5, ozr_graph_optimize_mxm_thr(by_columns));
    EXPECT_EQ(0, ozr_graph_optimize_mxv_thr(by_columns));
    graph_vbsr_matrix* blocks = nullptr;
    ASSERT_EQ(0, ozr_graph_internal_vbsr_create_internal(&blocks));
    EXPECT_EQ(0, ozr_graph_internal_vbsr_destroy_internal(&blocks));
    // The first call has destroyed the object and cleared the handle, so the second finds a null
    // handle and answers 1 instead of freeing again.
    EXPECT_EQ(1, ozr_graph_internal_vbsr_destroy_internal(&blocks));
  }
  EXPECT_EQ(before, live_blocks());
}

TEST(GraphObjects, AnswersWrongArguments) {
  const Matrix a;
  const Vector v;
  const Descriptor d;
  int64_t size;
  uint8_t flag;
  std::vector<int32_t> some(4);
  void* p = some.data();
  // A null handle at a valid address and a null address are different mistakes, answered by 1 and
  // 3 in the first two cases.
  graph_matrix_handle* gone = nullptr;
  // The calls run while the table is filled, from top to bottom, and share `a`, `v` and `d`. A
  // refused setter must therefore leave nothing that a later row could find: the dense getter
  // answers 5 after the dense setter was given null values.
  const struct {
    int32_t expected, got;
  } cases[] = {
      {1, ozr_graph_matrix_destroy_internal(&gone)},
      {3, ozr_graph_matrix_destroy_internal(nullptr)},
      {1, ozr_graph_matrix_set_csr_internal(nullptr, 1, 1, p, 1, p, 1, p, 1)},
      {3, ozr_graph_matrix_set_csr_internal(a, 0, 1, p, 1, p, 1, p, 1)},
      {3, ozr_graph_matrix_set_csr_internal(a, 1, 1, p, 7, p, 1, p, 1)},
      {5, ozr_graph_matrix_get_property_internal(a, OZR_GRAPH_IS_DENSE, &flag)},
      {3, ozr_graph_matrix_get_property_internal(a, OZR_GRAPH_NNZ, nullptr)},
      {3, ozr_graph_vector_set_dense_internal(v, 4, nullptr, 1)},
      {5, ozr_graph_vector_get_dense_internal(v, &size, nullptr, nullptr)},
      {3, ozr_graph_vector_set_sparse_internal(v, 4, 5, p, 1, p, 1)},
      {3, ozr_graph_vector_set_sparse_internal(v, 4, 2, nullptr, 1, p, 1)},
      {5, ozr_graph_descriptor_set_field_internal(d, OZR_GRAPH_SECOND_INPUT, OZR_GRAPH_STRUCTURE_ONLY)},
      {0, ozr_graph_descriptor_set_field_internal(d, OZR_GRAPH_OUTPUT, OZR_GRAPH_KEEP_MASK_STRUCTURE)},
  };
  // The position in the table, counted from 0, names the failing case.
  for (const auto& c : cases) EXPECT_EQ(c.expected, c.got) << "case " << &c - cases;
}

TEST(GraphObjects, VectorsKnowTheirProperties) {
  std::vector<float> values(5, 1);
  std::vector<int32_t> indices = {0, 2, 3};
  const Vector v;
  // Sizes are written as 64-bit numbers and flags as single bytes, hence two helpers. Each starts
  // from a value that no right answer has, -1 or 9, so a call that writes nothing is noticed.
  const auto size = [&](int32_t property) {
    int64_t answer = -1;
    EXPECT_EQ(0, ozr_graph_vector_get_property_internal(v, property, &answer));
    return answer;
  };
  const auto flag = [&](int32_t property) {
    uint8_t answer = 9;
    EXPECT_EQ(0, ozr_graph_vector_get_property_internal(v, property, &answer));
    return answer;
  };
  // A vector that was given nothing still answers, with no entries.
  EXPECT_EQ(0, size(OZR_GRAPH_NNZ));
  ozr_graph_vector_set_dense_internal(v, 5, values.data(), OZR_GRAPH_FP32);
  EXPECT_EQ(5, size(OZR_GRAPH_NNZ));
  EXPECT_EQ(1, flag(OZR_GRAPH_IS_DENSE));
  ozr_graph_vector_set_sparse_internal(v, 8, 3, indices.data(), 1, values.data(), OZR_GRAPH_FP32);
  EXPECT_EQ(8, size(OZR_GRAPH_NROWS));
  EXPECT_EQ(3, size(OZR_GRAPH_NNZ));
  EXPECT_EQ(0, flag(OZR_GRAPH_IS_DENSE));
  EXPECT_EQ(1, flag(OZR_GRAPH_IS_SPARSE));
  // A length without values: the old ones must not be read at the new length.
  ozr_graph_vector_set_dense_internal(v, 5, values.data(), OZR_GRAPH_FP32);
  // The refused call also drops the values held before, so the getter that follows has nothing to
  // return. Keeping 5 values under a length of 50 would let a reader run far past their end.
  EXPECT_EQ(3, ozr_graph_vector_set_dense_internal(v, 50, nullptr, OZR_GRAPH_FP32));
  EXPECT_EQ(5, ozr_graph_vector_get_dense_internal(v, nullptr, nullptr, nullptr));
  ozr_graph_vector_set_sparse_internal(v, 8, 3, indices.data(), 1, values.data(), OZR_GRAPH_FP32);
  // A dense setter that fails takes the sparse form away as well, even though the length of 8 is
  // unchanged.
  EXPECT_EQ(3, ozr_graph_vector_set_dense_internal(v, 8, nullptr, OZR_GRAPH_FP32));
  EXPECT_EQ(5, ozr_graph_vector_get_sparse_internal(v, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr));
}

TEST(GraphObjects, CutsRowsIntoParts) {
  std::vector<int64_t> start(101), bounds(9);
  for (int64_t i = 0; i <= 100; ++i) start[i] = i < 50 ? 0 : (i - 49) * 20;  // all work in the upper half
  // Rows 0 to 48 are empty and rows 49 to 99 have 20 entries each, 1020 in all. That gives the 49
  // empty rows expected below.
  int64_t empty = -1;
  ASSERT_EQ(0, ozr_graph_create_balancing_thr(100, 8, start.data(), 2, bounds.data(), &empty));
  EXPECT_EQ(49, empty);
  EXPECT_EQ(0, bounds[0]);
  EXPECT_EQ(100, bounds[8]);
  // A part may exceed the even share of 1020 / 8 = 127 by one row of 20, since rows are not split:
  // 7 full rows make 140 and pass the limit of 147, 8 make 160 and fail.
  for (int p = 0; p < 8; ++p) EXPECT_LE(start[bounds[p + 1]] - start[bounds[p]], 1020 / 8 + 20) << p;
  const Switch other_maker(&core::Switches::maker, 0);
  ASSERT_EQ(0, ozr_graph_create_balancing_thr(100, 8, start.data(), 2, bounds.data(), &empty));
  // With this switch the work is ignored and the rows are counted out: 100 / 8 gives 12 for each
  // part, and the last one takes the remainder as well, from 84 to 100.
  EXPECT_EQ((std::vector<int64_t>{0, 12, 24, 36, 48, 60, 72, 84, 100}), bounds);
  EXPECT_EQ(49, empty);
  EXPECT_EQ(-1, ozr_graph_create_balancing_thr(100, 8, start.data(), 3, bounds.data(), &empty));
}

TEST(GraphObjects, SurvivesFailingAllocations) {
  std::vector<int32_t> start = {0, 1, 2}, column = {1, 0};
  std::vector<float> value = {1, 2};
  const int64_t before = live_blocks();
  // Each round lets another allocation fail, from the first to the fifth, and expects answer 2.
  // The matrix is made anew and filled before the switch is set, so a round does not depend on
  // what the last one left.
  for (int64_t which = 1; which <= 5; ++which) {
    const Matrix a;
    ASSERT_EQ(0, ozr_graph_matrix_set_csr_internal(a, 2, 2, start.data(), 1, column.data(), 1, value.data(), 3));
    const Switch fail(&core::Switches::fail_allocation, which);
    EXPECT_EQ(2, ozr_graph_create_transposed_format_thr(a, 0, 0, 0)) << which;
  }
  // What was allocated before the failing step must have been given back, whichever step it was.
  EXPECT_EQ(before, live_blocks());
}

TEST(GraphObjects, ItsOwnColumnsCanBecomeItsRows) {
  const int64_t before = live_blocks();
  std::vector<int32_t> start = {0, 2, 3}, column = {0, 2, 1};
  std::vector<float> value = {1, 2, 3};
  {
    const Matrix a;
    ASSERT_EQ(0, ozr_graph_matrix_set_csr_internal(a, 2, 3, start.data(), 1, column.data(), 1, value.data(), 3));
    void *ptr, *idx, *values;
    ASSERT_EQ(0,
              ozr_graph_matrix_get_csc_internal(a, nullptr, nullptr, &ptr, nullptr, &idx, nullptr, &values, nullptr));
    const int64_t with_columns = live_blocks();
    // The arrays passed in belong to the matrix itself, as columns it has built. They become the
    // rows of the 3 x 2 transpose, so the setter must not free them while dropping the old
    // columns. The count stays the same.
    ASSERT_EQ(0, ozr_graph_matrix_set_csr_internal(a, 3, 2, ptr, 1, idx, 1, values, 3));
    ASSERT_EQ(with_columns, live_blocks());
    ASSERT_EQ(
        0, ozr_graph_matrix_get_csc_internal(a, nullptr, nullptr, nullptr, nullptr, &idx, nullptr, &values, nullptr));
    // Transposing the transpose gives the first arrays back, columns 0, 2, 1 and values 1, 2, 3.
    // Rows that had been freed too early would spoil this.
    EXPECT_EQ(column, copy_of<int32_t>(idx, 3));
    EXPECT_EQ(value, copy_of<float>(values, 3));
  }
  EXPECT_EQ(before, live_blocks());
}

// After the transposition the caller's rows serve as columns. Giving rows and then columns again
// must end with both forms belonging to the caller, and the address of `rows` shows that the
// second setter left the first one's arrays in place.
TEST(GraphObjects, KeepsBothFormsSetAfterATransposition) {
  std::vector<int64_t> start = {0, 1, 2}, index = {0, 1};
  std::vector<double> rows = {1, 2}, columns = {1, 2};
  const Matrix a;
  ASSERT_EQ(0, ozr_graph_matrix_set_csr_internal(a, 2, 2, start.data(), 2, index.data(), 2, rows.data(), 4));
  ASSERT_EQ(0, ozr_graph_transpose_internal(a, nullptr, 0, a, nullptr));
  ASSERT_EQ(0, ozr_graph_matrix_set_csr_internal(a, 2, 2, start.data(), 2, index.data(), 2, rows.data(), 4));
  ASSERT_EQ(0, ozr_graph_matrix_set_csc_internal(a, 2, 2, start.data(), 2, index.data(), 2, columns.data(), 4));
  void* values = nullptr;
  ozr_graph_matrix_get_csr_internal(a, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, &values, nullptr);
  EXPECT_EQ(rows.data(), values);
}

TEST(GraphObjects, PointersOfARefusedTypeAreNotRead) {
  std::vector<int64_t> start = {0, 1, 2}, index = {0, 1};
  std::vector<double> value = {1, 2};
  // Three 32-bit numbers take 12 bytes. Read with the 64-bit type of the earlier, accepted call
  // they would be taken for 24.
  std::vector<int32_t> narrow = {0, 1, 2};
  const Matrix a;
  ASSERT_EQ(0, ozr_graph_matrix_set_csr_internal(a, 2, 2, start.data(), 2, index.data(), 2, value.data(), 4));
  ASSERT_EQ(OZR_GRAPH_INVALID_VALUE,
            ozr_graph_matrix_set_csr_internal(a, 2, 2, narrow.data(), 7, nullptr, 0, nullptr, 0));
  // The refused call leaves the matrix unusable instead of falling back to the arrays it had
  // before, so both preparations answer with an error.
  EXPECT_EQ(OZR_GRAPH_INTERNAL_ERROR, ozr_graph_optimize_mxm_internal(a));
  EXPECT_EQ(OZR_GRAPH_INTERNAL_ERROR, ozr_graph_optimize_mxv_internal(a));
}

}  // namespace
}  // namespace ozr::test
