// Conversions between formats and block sizes.
#include "core/sparse/conversions.h"
#include "support/handles.h"
#include "support/run.h"

namespace ozr::test {
namespace {

template <class B>
class Convert : public ::testing::Test {
  AllThreads all_;
};
TYPED_TEST_SUITE(Convert, SparseBuilds);

// True if the indices rise strictly within each row, so a repeated index fails as well. Rows end
// at v.end, not at the next start, which lets it read storage with gaps.
template <class Arrays>
bool ascends(const Arrays& v) {
  for (int64_t i = 0; i < v.rows; ++i)
    for (int64_t p = v.start[i] - v.base + 1; p < v.end[i] - v.base; ++p)
      if (v.index[p - 1] >= v.index[p]) return false;
  return true;
}

TYPED_TEST(Convert, EveryFormatGivesACopyInCsr) {
  using T = TypeParam::Element;
  using I = TypeParam::Index;
  for (const int format : {OZR_SPARSE_COO, OZR_SPARSE_CSR, OZR_SPARSE_CSC, OZR_SPARSE_BSR})
    for (const int base : {0, 1})
      for (const int rows : {0, 7})
        for (const int op : operations) {
          // Base 1 goes with three threads and untidy storage, base 0 with one thread and tidy
          // storage.
          const Threads threads(base ? 3 : 1);
          Owner<T, I> c;
          Dense<T> expected;
          {
            Stored<T, I> a({format, base, format == OZR_SPARSE_BSR ? 2 : 1, base == 1}, rows, 19, 0.4);
            ASSERT_EQ((Sparse<T, I>::convert_csr(a.handle, op, &c.handle)), 0);
            // Taken before the values are overwritten and the source goes out of scope.
            expected = applied(op, a.dense);
            // If the result still used the values of the source, NaN would show up in the
            // comparison below.
            std::fill(a.values.begin(), a.values.end(), T(NAN));
          }
          const auto v = c.arrays();
          ASSERT_TRUE(v.format == OZR_SPARSE_CSR && v.base == base && v.rows == expected.rows &&
                      v.cols == expected.columns);
          // Exact equality is right here, since a conversion moves or conjugates entries and does
          // no rounding.
          EXPECT_EQ(difference(c.viewed(), expected), 0) << format << " " << op;
          // Ascending indices are asked of the COO source alone; the other formats may keep the
          // order they had.
          EXPECT_TRUE(format != OZR_SPARSE_COO || ascends(v));
        }
}

TYPED_TEST(Convert, WideMatricesGetOtherBlocks) {
  using T = TypeParam::Element;
  using I = TypeParam::Index;
  const Threads threads(8);
  const Switch limit(&core::Switches::team_limit, 3);
  // Covers equal sizes, multiples such as 2 to 6, divisors such as 6 to 2, and a source whose
  // block layout does not go with its base.
  const std::pair<Storage, int> cases[] = {{{OZR_SPARSE_CSR, 0, 1, false}, 3},      {{OZR_SPARSE_CSR, 1, 1, true}, 4},
                                           {{OZR_SPARSE_BSR, 0, 2, true}, 6},       {{OZR_SPARSE_BSR, 1, 2, false}, 4},
                                           {{OZR_SPARSE_BSR, 1, 6, true}, 2},       {{OZR_SPARSE_BSR, 0, 3, false}, 3},
                                           {{OZR_SPARSE_BSR, 0, 4, true, true}, 2}, {{OZR_SPARSE_BSR, 1, 3, true}, 1}};
  for (const auto& [how, size] : cases)
    for (const int op : operations) {
      // The matrix has 24 by 60 elements whatever the block size. Both numbers are multiples of
      // 12, so each size in the table divides them.
      Stored<T, I> a(how, 24 / how.block_size, 60 / how.block_size, 0.15);
      // Kept to show at the end that the conversion did not sort or shift the indices of the
      // source, even when they are untidy.
      const auto index = a.index;
      Owner<T, I> c;
      ASSERT_EQ((Sparse<T, I>::to_bsr(a.handle, op, size, &c.handle)), 0);
      const auto v = c.arrays();
      // Compares the product of the dimensions because a transposing op swaps them.
      ASSERT_TRUE(v.format == OZR_SPARSE_BSR && v.base == how.base && v.bs == size &&
                  v.rows * v.cols * size * size == 24 * 60);
      // The result keeps the block layout of its source: by rows for base 0 and by columns for
      // base 1, or the reverse if mismatched.
      EXPECT_EQ(v.block_layout == OZR_SPARSE_BY_ROWS, (how.base == 0) != how.mismatched);
      EXPECT_EQ(difference(c.viewed(), applied(op, a.dense)), 0) << how.block_size << " to " << size << ", " << op;
      EXPECT_TRUE(ascends(v));
      EXPECT_EQ(a.index, index);
    }
}

using S = Sparse<double, int32_t>;
using Ints = std::vector<int32_t>;
using Values = std::vector<double>;

TEST(Conversions, RepeatedTriplesAddUp) {
  const AllThreads all;
  const Threads threads(3);
  // Row 1 gets 4 + 16 = 20 in column 3 and 2 + 8 = 10 in column 6. Row 2 is empty. Row 3 gets 32
  // in column 1 and 1 - 1 = 0 in column 2, and that zero stays as an entry.
  Ints row{3, 1, 3, 1, 1, 1, 3}, col{2, 6, 2, 3, 6, 3, 1};
  Values values{1, 2, -1, 4, 8, 16, 32};
  Owner<double, int32_t> a, c;
  ASSERT_EQ(S::create_coo(&a.handle, 1, 3, 6, 7, row.data(), col.data(), values.data()), 0);
  ASSERT_EQ(S::convert_csr(a.handle, OZR_SPARSE_PLAIN, &c.handle), 0);
  const auto v = c.arrays();
  ASSERT_EQ(Ints(v.start, v.start + 4), (Ints{1, 3, 3, 5}));
  EXPECT_EQ(Ints(v.index, v.index + 4), (Ints{3, 6, 1, 2}));
  const auto* found = static_cast<const double*>(v.values);
  EXPECT_EQ(Values(found, found + 4), (Values{20, 10, 32, 0}));
}

TEST(Conversions, NoTriplesMakeNoPattern) {
  Owner<double, int32_t> a, c;
  // With no triples the arrays may be null. The converted matrix must still count as one with
  // values and be usable in a product, which here overwrites y with 0.
  ASSERT_EQ(S::create_coo(&a.handle, 0, 1, 1, 0, nullptr, nullptr, nullptr), 0);
  ASSERT_EQ(S::convert_csr(a.handle, OZR_SPARSE_PLAIN, &c.handle), 0);
  const double x = 1;
  double y = 2;
  EXPECT_EQ(S::mv(OZR_SPARSE_PLAIN, 1, c.handle, general, &x, 0, &y), 0);
  EXPECT_EQ(y, 0);
}

TEST(Conversions, WhatIsThereTwiceAddsUpInBlocks) {
  // Row 0 holds column 1 twice and row 1 holds column 0 twice, with other entries between or
  // around them out of order.
  Ints start{0, 3, 5}, index{1, 0, 1, 0, 0};
  for (const int size : {1, 2}) {
    Values values = random_vector<double>(5 * size * size);
    Owner<double, int32_t> a;
    if (size == 1) S::create_csr(&a.handle, 0, 2, 2, &start[0], &start[1], index.data(), values.data());
    else S::create_bsr(&a.handle, 0, OZR_SPARSE_BY_ROWS, 2, 2, 2, &start[0], &start[1], index.data(), values.data());
    for (const int op : operations)
      for (int other = 1; other <= 2 * size; other *= 2) {
        Owner<double, int32_t> c;
        ASSERT_EQ(S::to_bsr(a.handle, op, other, &c.handle), 0);
        // The sums may be formed in another order than in the dense view, so a small tolerance is
        // needed.
        EXPECT_LT(difference(c.viewed(), applied(op, a.viewed())), 1e-14);
        EXPECT_TRUE(ascends(c.arrays())) << "nothing is there twice";
      }
  }
}

TEST(Conversions, SingleStepsHandOutOrCloseGaps) {
  for (const int format : {OZR_SPARSE_COO, OZR_SPARSE_BSR}) {
    Stored<double, int32_t> a({format, 1, format == OZR_SPARSE_BSR ? 2 : 1, true}, 5, 7);
    int32_t *start, *index;
    double* values;
    const auto step =
        format == OZR_SPARSE_COO ? ozr_sparse_d_convert_coo_to_csr_i4 : ozr_sparse_d_convert_bsr_to_csr_i4;
    ASSERT_EQ(step(a.handle, &start, &index, &values), 0);
    Owner<double, int32_t> c;
    // Passing start + 1 as the row ends works only if the step has closed the gaps of the untidy
    // source.
    ASSERT_EQ(S::create_csr(&c.handle, 1, a.dense.rows, a.dense.columns, start, start + 1, index, values), 0);
    EXPECT_EQ(difference(c.viewed(), a.dense), 0);
    // The step allocates the three arrays and leaves them to the caller, who gives them back
    // through ozr_serv_free.
    for (void* block : std::initializer_list<void*>{start, index, values}) ozr_serv_free(block);
    if (format == OZR_SPARSE_COO) continue;
    ASSERT_EQ(ozr_sparse_d_convert_4arrays_format_i4(a.handle, 0), 0);
    // This conversion works on the handle itself. Afterwards the ends are the starts shifted by
    // one, so no row has a gap behind it.
    EXPECT_EQ(a.arrays().end, a.arrays().start + 1);
    EXPECT_EQ(difference(a.viewed(), a.dense), 0);
  }
}

TEST(Conversions, ArraysGoToPaddedBlocksAndBackWithoutZeros) {
  Ints start{0, 2, 3, 4}, index{5, 0, 1, 2}, block_start(3), block_index(3);
  Values values{1, 2, 3, 4}, blocks(15, -1);
  const auto run = [&](sparse::BlockJob<int32_t> job, int32_t rows, int32_t stride) {
    const int32_t size = 2;
    return ozr_sparse_d_csrbsr_i4(&job, &rows, &size, &stride, values.data(), index.data(), start.data(), blocks.data(),
                                  block_index.data(), block_start.data());
  };
  // A block of 2 by 2 needs a stride of at least 4, so 3 is refused and 5 leaves one element of
  // padding.
  EXPECT_EQ(run({.output = -1}, 3, 3), OZR_SPARSE_INVALID_VALUE);
  ASSERT_EQ(run({.output = -1}, 3, 5), 0);
  // The counting call puts the total of 3 blocks into the first place, where a start of 0 would
  // otherwise stand.
  ASSERT_EQ(block_start, (Ints{3, 2, 3}));
  ASSERT_EQ(run({.block_layout = 1}, 3, 5), 0);
  EXPECT_EQ(block_index, (Ints{0, 2, 1}));
  // Blocks are stored by columns: the 1 from row 0, column 5 is third in its block. The fifth
  // element of each stride keeps its -1, and the missing fourth row is filled with zeros.
  EXPECT_EQ(blocks, (Values{2, 0, 0, 3, -1, 0, 0, 1, 0, -1, 4, 0, 0, 0, -1}));
  // Two block rows of size 2 give four rows, hence five starts. The padding row comes back empty,
  // and row 0 is now in ascending order.
  start.resize(5);
  ASSERT_EQ(run({.to_csr = 1, .block_layout = 1, .drop_zeros = 1}, 2, 5), 0);
  EXPECT_EQ(start, (Ints{0, 2, 3, 4, 4}));
  EXPECT_EQ(index, (Ints{0, 5, 1, 2}));
  EXPECT_EQ(values, (Values{2, 1, 3, 4}));
}

TEST(Conversions, RefuseWhatDoesNotFit) {
  Stored<double, int32_t> csr({}, 4, 6), bsr({OZR_SPARSE_BSR, 0, 2}, 3, 3), coo({OZR_SPARSE_COO}, 4, 4);
  Ints start{0, 2, 2}, index{0, 1};
  Owner<double, int32_t> pattern;
  S::create_csr(&pattern.handle, 0, 2, 2, &start[0], &start[1], index.data(), nullptr);
  S::Matrix* c = nullptr;
  // A size of 4 does not divide 6 columns. A size of 3 divides the 6 rows of the block matrix, but
  // is neither a multiple nor a divisor of its block size 2.
  const std::pair<int, int> cases[] = {
      {S::convert_csr(nullptr, 10, &c), 1},   {S::convert_csr(csr.handle, 10, nullptr), 1},
      {S::convert_csr(csr.handle, 9, &c), 3}, {S::convert_csr(pattern.handle, 10, &c), 6},
      {S::to_bsr(csr.handle, 10, 0, &c), 3},  {S::to_bsr(csr.handle, 10, 4, &c), 3},
      {S::to_bsr(bsr.handle, 10, 3, &c), 3},  {S::to_bsr(bsr.handle, 11, 4, &c), 3},
      {S::to_bsr(coo.handle, 10, 2, &c), 6}};
  for (const auto& k : cases) EXPECT_EQ(k.first, k.second) << "case " << &k - cases;
  // Refused calls leave the output handle alone, so there is nothing to free.
  EXPECT_EQ(c, nullptr);
}

TEST(Conversions, SurviveEveryFailingAllocation) {
  using Z = Sparse<cdouble, int64_t>;
  auto& switches = *ozr_core_switches();
  for (const int format : {OZR_SPARSE_COO, OZR_SPARSE_CSR, OZR_SPARSE_CSC, OZR_SPARSE_BSR})
    for (const int size : {0, 4}) {
      if (size && format != OZR_SPARSE_CSR && format != OZR_SPARSE_BSR) continue;
      // Lets the first allocation fail, then the second, and so on, until a conversion finishes
      // before the failing one is reached.
      for (int64_t step = 1, reached = true; reached; ++step) {
        const int64_t live = switches.live_blocks;
        {
          Stored<cdouble, int64_t> a({format, 0, format == OZR_SPARSE_BSR ? 2 : 1, true}, 4, 8);
          Owner<cdouble, int64_t> c;
          const auto convert = [&] {
            return size ? Z::to_bsr(a.handle, 12, size, &c.handle) : Z::convert_csr(a.handle, 12, &c.handle);
          };
          // Armed after the source is built, so that the failure can only hit the conversion.
          switches.fail_allocation = step;
          const int status = convert();
          // The counter stands at 0 if the failure took place. The exchange also disarms it, so
          // that the second attempt below is not hit.
          reached = switches.fail_allocation.exchange(0) == 0;
          // A failed allocation may be survived, but then the result must be there. Otherwise the
          // status is out of memory and the handle stays null.
          ASSERT_EQ(status, c.handle ? 0 : OZR_SPARSE_NO_MEMORY);
          // After a failure the same source must still convert, which shows that it was not
          // damaged.
          ASSERT_EQ(c.handle ? 0 : convert(), 0);
          EXPECT_EQ(difference(c.viewed(), applied(12, a.dense)), 0);
        }
        // Checked after the inner scope has released both handles, so a block left behind by a
        // failed attempt shows up here.
        EXPECT_EQ(switches.live_blocks, live) << format << " " << step;
      }
    }
}

}  // namespace
}  // namespace ozr::test
