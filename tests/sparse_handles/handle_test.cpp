// Making handles, their requests, and sorting.
#include "core/sparse/conversions.h"
#include "support/handles.h"
#include "support/run.h"

namespace ozr::test {
namespace {

using S = Sparse<double, int32_t>;
using Ints = std::vector<int32_t>;

TEST(Creators, CheckEverything) {
  S::Matrix* a = nullptr;
  double values[16] = {};
  // The vectors are taken by value and so live through the call. An empty list is how a case
  // leaves an array out: its data() is null in the usual libraries, and that is answered with 1,
  // not 3.
  const auto csr = [&](int base, int rows, Ints start, Ints end, Ints index) {
    return S::create_csr(&a, base, rows, 3, start.data(), end.data(), index.data(), values);
  };
  // Row i runs from start[i] to start[i + 1], so start and start + 1 serve as the two bounds. The
  // entries lie in columns 0 and 2, which is why two columns are refused. For COO the first two
  // numbers of start are row numbers, 0 and 1, and a single row cannot hold them.
  int32_t start[] = {0, 1, 2}, index[] = {0, 2};
  // The calls run while the table is filled, and each pair holds the status got and the status
  // wanted. Among the bad bounds, {1, 1} with {0, 2} lets row 0 end before it starts, and {0, 1}
  // with {2, 2} lets both rows claim entry 1.
  const std::pair<int, int> cases[] = {
      {S::create_csr(nullptr, 0, 2, 3, start, start + 1, index, values), 1},
      {csr(0, 2, {}, {1, 2}, {0, 1}), 1},
      {csr(0, 2, {0, 1}, {1, 2}, {}), 1},
      {csr(2, 2, {2, 3}, {3, 4}, {2, 3}), 3},
      {csr(0, -1, {0}, {0}, {0}), 3},
      {csr(1, 2, {0, 1}, {1, 2}, {1, 1}), 3},
      {csr(0, 2, {1, 1}, {0, 2}, {0, 1}), 3},
      {csr(0, 2, {0, 1}, {2, 2}, {0, 1}), 3},
      {csr(0, 2, {0, 1}, {1, 2}, {0, 3}), 3},
      {csr(1, 2, {1, 2}, {2, 3}, {0, 1}), 3},
      {S::create_csr(&a, 0, 2, 2, start, start + 1, index, values), 3},
      {S::create_csc(&a, 0, 2, 2, start, start + 1, index, values), 3},
      {S::create_bsr(&a, 0, 0, 2, 3, 2, start, start + 1, index, values), 3},
      {S::create_bsr(&a, 0, OZR_SPARSE_BY_ROWS, 2, 3, 0, start, start + 1, index, values), 3},
      {S::create_coo(&a, 0, 3, 3, 2, nullptr, index, values), 1},
      {S::create_coo(&a, 0, 3, 3, -1, start, index, values), 3},
      {S::create_coo(&a, 0, 1, 3, 2, start, index, values), 3},
      {S::create_coo(&a, 0, 3, 2, 2, start, index, values), 3},
  };
  for (const auto& c : cases) EXPECT_EQ(c.first, c.second) << "case " << &c - cases;
  // A refused call must leave the caller's pointer as it was.
  EXPECT_EQ(a, nullptr);

  EXPECT_EQ(S::destroy(nullptr), 0);
  // With no rows there is nothing to point at, so null arrays pass.
  ASSERT_EQ(S::create_csr(&a, 1, 0, 3, nullptr, nullptr, nullptr, nullptr), 0);
  EXPECT_EQ(S::destroy(a), 0);
}

TEST(Requests, AreCheckedAndDroppedWhereNothingCanBeDone) {
  const int64_t live = ozr_core_switches()->live_blocks;
  {
    // The inner scope destroys the handle before the blocks are counted again, so a request that
    // was not yet carried out has to go with it.
    Stored<double, int32_t> a({OZR_SPARSE_COO}, 4, 4);
    S::Arrays arrays;
    // Braces evaluate from left to right, so the accepted hints and optimize calls take effect in
    // the order written. Layout 0 is refused for TRSM, though TRSV takes it in a later test.
    const std::pair<int, int> cases[] = {
        {S::request(nullptr, OZR_SPARSE_MV, 10, general, 0, 1), 1},
        {S::request(a.handle, 7, 10, general, 0, 1), 3},
        {S::request(a.handle, OZR_SPARSE_TRSM, 10, general, 0, 1), 3},
        {S::set_mv_hint(a.handle, 9, general, 1), 3},
        {S::set_mv_hint(a.handle, 10, {23, 0, 50}, 1), 3},
        {S::set_mv_hint(a.handle, 10, general, -1), 3},
        {S::set_mm_hint(a.handle, 10, general, OZR_SPARSE_BY_ROWS, -1, 1), 3},
        {S::set_memory_hint(a.handle, 82), 3},
        {S::set_mv_hint(a.handle, 11, general, 100), 0},
        {S::optimize(a.handle), 0},
        {S::set_mm_hint(a.handle, 10, general, OZR_SPARSE_BY_ROWS, 4, 1), 0},  // still waits at the end
        {S::optimize(nullptr), 1},
        {S::view(a.handle, &arrays), 6},
        {S::order(a.handle), 6},
    };
    for (const auto& c : cases) EXPECT_EQ(c.first, c.second) << "case " << &c - cases;
  }
  EXPECT_EQ(ozr_core_switches()->live_blocks, live);
}

TEST(Order, SortsInPlaceAndAPrivateCopySparesTheCaller) {
  const AllThreads all;
  const Threads threads(3);
  for (const int format : {OZR_SPARSE_CSR, OZR_SPARSE_CSC, OZR_SPARSE_BSR})
    for (const bool copy : {false, true}) {
      Stored<cfloat, int64_t> a({format, 1, format == OZR_SPARSE_BSR ? 3 : 1, true}, 30, 50, 0.6);
      const auto before = a.index;
      ASSERT_EQ(copy ? ozr_sparse_copy_sparse_matrix_i8(a.handle) : 0, 0);
      ASSERT_EQ(ozr_sparse_order_i8(a.handle), 0);
      EXPECT_EQ(a.index == before, copy);
      const auto v = a.arrays();
      for (size_t i = 0; i < a.end.size(); ++i)
        EXPECT_TRUE(std::is_sorted(v.index + v.start[i] - 1, v.index + v.end[i] - 1));
      EXPECT_EQ(difference(a.viewed(), a.dense), 0);
    }
}

TEST(Order, ReachesTheCallersArraysBehindACopy) {
  Stored<double, int32_t> a({.untidy = true}, 30, 30, 0.6);
  const ozr_sparse_descriptor lower{OZR_SPARSE_TRIANGULAR, OZR_SPARSE_LOWER, OZR_SPARSE_NON_UNIT};
  ASSERT_EQ(ozr_sparse_request_i4(a.handle, OZR_SPARSE_TRSV, OZR_SPARSE_PLAIN, lower, 0, 1), 0);
  ASSERT_EQ(ozr_sparse_optimize_i4(a.handle), 0);
  ASSERT_EQ(ozr_sparse_order_i4(a.handle), 0);
  // Reads the caller's arrays directly, since a view could show a sorted copy instead.
  for (size_t i = 0; i < a.end.size(); ++i)
    EXPECT_TRUE(std::is_sorted(&a.index[a.start[i]], a.index.data() + a.end[i])) << i;
}

TEST(Order, ForgetsConjugatesOfTheOldOrder) {
  Stored<cdouble, int32_t> a({OZR_SPARSE_CSC, 0, 1, true}, 9, 9, 0.6);
  // Whatever the first conversion leaves on the handle has the order from before the sort, and the
  // second round fails if it is used again.
  for (int round = 0; round < 2; ++round) {
    Owner<cdouble, int32_t> c;
    ASSERT_EQ(ozr_sparse_convert_csr_i4(a.handle, OZR_SPARSE_CONJUGATE_TRANSPOSE, &c.handle), 0);
    EXPECT_EQ(difference(c.viewed(), test::apply('C', a.dense)), 0);
    ASSERT_EQ(ozr_sparse_order_i4(a.handle), 0);
  }
}

TEST(Optimize, ForgetsConjugatesOfOldValues) {
  Stored<cdouble, int32_t> a({OZR_SPARSE_CSC}, 9, 9, 0.6);
  for (int round = 0; round < 2; ++round) {
    Owner<cdouble, int32_t> c;
    ASSERT_EQ(ozr_sparse_convert_csr_i4(a.handle, OZR_SPARSE_CONJUGATE_TRANSPOSE, &c.handle), 0);
    // The expected result comes from a.viewed(), which follows the doubled values, while a.dense
    // keeps the first ones.
    EXPECT_EQ(difference(c.viewed(), test::apply('C', a.viewed())), 0);
    for (cdouble& v : a.values) v *= 2;
    ASSERT_EQ(ozr_sparse_optimize_i4(a.handle), 0);
  }
}

}  // namespace
}  // namespace ozr::test
