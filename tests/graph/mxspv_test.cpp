// Matrix times sparse vector through the public entries: every semiring and operand type, with and without masks.
#include "core/graph/mxspv.h"

#include <atomic>
#include <cmath>
#include <thread>

#include "graph/support.h"
#include "support/run.h"

namespace ozr::test {
namespace {

using Values = std::map<int64_t, int64_t>;

// The list that every_member goes through. It holds the semirings served for a sparse x.
// Plus-second, which the dense test passes as code 5, is not here: RefusesWithoutTouchingTheResult
// below expects status 5 for it.
constexpr int32_t semirings[] = {OZR_GRAPH_PLUS_TIMES_FP32, OZR_GRAPH_PLUS_TIMES_INT32, OZR_GRAPH_MIN_PLUS_INT32,
                                 OZR_GRAPH_ANY_SECOND_FP32, OZR_GRAPH_ANY_SECOND_INT32, OZR_GRAPH_ANY_PAIR_BOOL};

// Plain loops in the order that the results promise: by the entries of x, then down the column.
Values expected(const Entries& a, const Values& x, int32_t semiring, bool structure_only) {
  // An ordered map, so read(y) can be compared with it directly. A row is in it as soon as one
  // term reaches it, even when the value is 0, so a product that dropped zero results would fail
  // the comparison.
  Values y;
  // The test for `sum` leans on the numbering of the semiring codes: of those in `semirings`, the
  // two plus-times ones are not above OZR_GRAPH_PLUS_TIMES_INT32. A semiring added to the list
  // needs a look at this line.
  const bool least = semiring == OZR_GRAPH_MIN_PLUS_INT32, sum = semiring <= OZR_GRAPH_PLUS_TIMES_INT32;
  // The order of the loops matters for the "any" semirings, where the first term of a row stays.
  // With x = {2: 4, 11: 7} and a row holding 3 in column 2 and 2 in column 11, plus-times gives 3
  // * 4 + 2 * 7 = 26, min-plus min(7, 9) = 7, any-second 4 and any-pair 1.
  for (const auto& [column, value] : x)
    for (const Entry& e : a.list) {
      if (e.column != column) continue;
      // By structure, the matrix values drop out but the way of combining stays: plus-times then
      // adds up the x values of a row, and min-plus takes the least of them.
      const bool by_value = !structure_only && (least || sum);
      const int64_t term = semiring == OZR_GRAPH_ANY_PAIR_BOOL ? 1
                           : !by_value                         ? value
                           : least                             ? e.value + value
                                                               : e.value * value;
      // insert leaves a present row alone and reports it through `first`. So the "any" semirings
      // need no branch of their own, and the other two combine only from the second term on.
      const auto [found, first] = y.insert({e.row, term});
      if (!first && sum) found->second += term;
      if (!first && least) found->second = std::min(found->second, term);
    }
  return y;
}

// The arrays of a sparse vector, or of a dense one when there is an entry for each place.
template <class V, class I>
struct SparseVector {
  Vector vector;
  std::vector<I> indices;
  std::vector<V> values;

  // An entry for each place turns the vector into a dense one and leaves `indices` unused. A mask
  // made with step 1 becomes dense this way. The arrays are members, so they last as long as the
  // handle that is set from them.
  SparseVector(int64_t length, const Values& entries) {
    for (const auto& [index, value] : entries) {
      indices.push_back(static_cast<I>(index));
      values.push_back(static_cast<V>(value));
    }
    const int64_t count = static_cast<int64_t>(entries.size());
    if (count == length) ozr_graph_vector_set_dense_internal(vector, length, values.data(), type_code<V>);
    else
      ozr_graph_vector_set_sparse_internal(vector, length, count, indices.data(), type_code<I>, values.data(),
                                           type_code<V>);
  }
  operator graph_vector_handle*() const { return vector; }
};

// Entries at every `step`th place, each third of them 0.
Values mask_entries(int64_t length, int64_t step) {
  // With step 2 the places 0, 2, 4, 6 get 0, 2, 2, 0, so a mask has stored zeros as well as
  // missing places. A step of 0 would never end; every_member takes 0 to mean no mask and does not
  // call this.
  Values mask;
  for (int64_t i = 0; i < length; i += step) mask[i] = i / step % 3 == 0 ? 0 : 2;
  return mask;
}
// Filters the plain result the way the mask should. A place that is missing and one that is stored
// as 0 count alike: both drop the row, or keep it under the complement. The values of the kept
// rows do not change.
Values select(const Values& y, const Values& mask, bool complement) {
  Values kept;
  for (const auto& [row, value] : y) {
    const auto found = mask.find(row);
    if ((found != mask.end() && found->second != 0) != complement) kept[row] = value;
  }
  return kept;
}

// A flag that is false leaves its field alone, so a fresh descriptor keeps its defaults there.
void set(graph_descriptor* d, bool structure_only, bool complement) {
  if (structure_only) ozr_graph_descriptor_set_field_internal(d, OZR_GRAPH_FIRST_INPUT, OZR_GRAPH_STRUCTURE_ONLY);
  if (complement) ozr_graph_descriptor_set_field_internal(d, OZR_GRAPH_MASK, OZR_GRAPH_COMPLEMENT);
}

// Runs 6 semirings, by value and by structure, with 3 kinds of mask, straight and complemented: 72
// products for one set of types, each compared with expected() and select(). The mask has a value
// type of its own, apart from that of the operands.
template <class V, class P, class I, class MaskValue>
void every_member() {
  constexpr int64_t nrows = 53, ncols = 31;
  const Entries a = random_entries(nrows, ncols, 0.1, 3, 6);
  // The columns of the matrix are the rows of its transpose, so the same layout code serves both
  // forms.
  Compressed<V, P, I> rows(a), columns(a.transposed());
  // The entry {3, 0} is stored although its value is 0. It must still bring its rows into the
  // result: as 0 for plus-times, as the matrix value itself for min-plus. Index 30 is the last
  // column.
  const Values x = {{2, 4}, {3, 0}, {11, 7}, {19, 1}, {30, 9}};
  const SparseVector<V, I> vx(ncols, x);
  for (const int32_t semiring : semirings)
    for (const bool structure_only : {false, true})
      for (const int64_t step : {0, 1, 2})  // no mask, a dense one, a sparse one
        for (const bool complement : {false, true}) {
          SCOPED_TRACE(testing::Message() << "semiring " << semiring << " structure " << structure_only << " mask "
                                          << step << " complement " << complement << " value " << type_code<V>);
          const Matrix m;
          // The rounds with a dense mask give the matrix by rows, the others by columns, so both
          // forms are covered without one more loop. The matrix is new in each round, so nothing
          // that a call may have added to it reaches the next one.
          ASSERT_EQ(0, step == 1 ? rows.give_rows(m, nrows, ncols) : columns.give_columns(m, nrows, ncols));
          const Descriptor d;
          set(d, structure_only, complement);
          const Vector y;
          Values wanted = expected(a, x, semiring, structure_only);
          // Without a mask there is nothing to complement. The descriptor may still ask for it,
          // and the whole product is expected either way.
          if (step == 0) {
            ASSERT_EQ(0, ozr_graph_mxv_internal(y, nullptr, 0, semiring, m, vx, d, 0, 0));
          } else {
            const Values mask = mask_entries(nrows, step);
            const SparseVector<MaskValue, I> vm(nrows, mask);
            wanted = select(wanted, mask, complement);
            ASSERT_EQ(0, ozr_graph_mxv_internal(y, vm, 0, semiring, m, vx, d, 0, 0));
          }
          EXPECT_EQ(wanted, read(y));
        }
}

// Both operand types pass through the four pairings of 32 and 64 bits. The index type is shared by
// matrix and x, because a product that mixes them is refused with 5.
template <class V, class MaskValue>
void every_index_type() {
  every_member<V, int32_t, int32_t, MaskValue>();
  every_member<V, int64_t, int32_t, MaskValue>();
  every_member<V, int32_t, int64_t, MaskValue>();
  every_member<V, int64_t, int64_t, MaskValue>();
}

TEST(GraphMxspv, AgreesWithPlainLoops) {
  // In each line the mask type differs from the operand type, so code that read the mask by the
  // type of the operands would be found out.
  every_index_type<int32_t, double>();
  every_index_type<int64_t, int32_t>();
  every_index_type<float, uint8_t>();
  every_index_type<double, float>();
  every_index_type<uint8_t, int64_t>();
}

// The mask decides the road, and the road must not decide the result. Rows of a column stand in no order here.
TEST(GraphMxspv, EveryRoadOfTheMaskGivesOneResult) {
  constexpr int64_t n = 4000;
  Entries a{n, n, {}};
  // 1237 and 4000 have no common factor, so no row comes twice within a column. Column 0 starts
  // with the rows 0, 1237, 2474, 3711, 948. It has 30 entries and the other two have 900 each,
  // which sets the work: 30 for x = {0: 3}, and 1800 for an x with entries in columns 1 and 2.
  for (int64_t c = 0; c < 3; ++c)
    for (int64_t k = 0; k < (c == 0 ? 30 : 900); ++k) a.list.push_back({(k * 1237 + c) % n, c, 1 + int32_t(k % 5)});
  // A stable sort, because the rows of one column must keep the scattered order in which they were
  // made.
  std::stable_sort(a.list.begin(), a.list.end(), [](const Entry& x, const Entry& y) { return x.column < y.column; });
  // Row and column are swapped by hand, entry after entry, which leaves the order of the list as
  // it is.
  Compressed<int32_t> columns(Entries{n, n, [&] {
                                        std::vector<Entry> turned;
                                        for (const Entry& e : a.list) turned.push_back({e.column, e.row, e.value});
                                        return turned;
                                      }()});
  const Matrix m;
  ASSERT_EQ(0, columns.give_columns(m, n, n));
  const Road marked("graph.mxspv.marked"), filtered("graph.mxspv.filtered");
  const struct {
    Values x;
    int64_t mask_step;
    bool marks;
  } cases[] = {{{{0, 3}}, 2, true},   // 2000 mask entries, far more than the work of 30 needs places for
               {{{0, 3}}, 1, false},  // dense
               {{{1, 3}, {2, 5}}, 40, true},
               {{{1, 3}, {2, 5}}, 2, true}};
  // Three of the four cases are to be marked, each with and without complement, so 6 runs are
  // expected.
  int64_t marks = 0;
  for (const auto& c : cases)
    for (const bool complement : {false, true}) {
      SCOPED_TRACE(testing::Message() << "case " << &c - cases << " complement " << complement);
      const Values mask = mask_entries(n, c.mask_step);
      const SparseVector<int32_t, int32_t> vx(n, c.x);
      const SparseVector<float, int64_t> vm(n, mask);  // the mask's index type is its own affair
      const Descriptor d;
      set(d, false, complement);
      const Vector y;
      ASSERT_EQ(0, ozr_graph_mxv_internal(y, vm, 0, OZR_GRAPH_PLUS_TIMES_INT32, m, vx, d, 0, 0));
      EXPECT_EQ(select(expected(a, c.x, OZR_GRAPH_PLUS_TIMES_INT32, false), mask, complement), read(y));
      marks += c.marks;
    }
  EXPECT_EQ(marks, marked.runs());

  // A mask more than a hundred times the work.
  const Entries one{n, n, {{7, 0, 1}, {8, 0, 1}, {9, 0, 1}}};
  // Column 0 alone has entries, so the work is 3 against a mask of 2000 entries.
  Compressed<int32_t> single(one.transposed());
  const Matrix small;
  single.give_columns(small, n, n);
  const SparseVector<int32_t, int32_t> x(n, {{0, 5}});
  const SparseVector<double, int32_t> mask(n, mask_entries(n, 2));
  const Vector y;
  ASSERT_EQ(0, ozr_graph_mxv_internal(y, mask, 0, OZR_GRAPH_PLUS_TIMES_INT32, small, x, nullptr, 0, 0));
  // The mask has even places only, so the rows 7 and 9 fall out. Row 8 is its entry number 4, and
  // 4 % 3 is not 0, so it holds 2 and keeps 1 * 5.
  EXPECT_EQ((Values{{8, 5}}), read(y));
  // Two runs for the dense mask, straight and complemented, and one for the product just made.
  EXPECT_EQ(3, filtered.runs());
}

TEST(GraphMxspv, ARowThatTheMaskNamesTwiceCountsByEitherValue) {
  std::vector<int32_t> ptr = {0, 4}, idx = {0, 1, 2, 3}, value = {1, 1, 1, 1}, zero = {0};
  // Row 1 is named with 0 and then 2, row 2 with 2 and then 0, row 3 with 0 twice. One value other
  // than 0 is enough, in whichever order they come, so the rows 1 and 2 stay. Row 0 is not named
  // and falls out.
  std::vector<int32_t> mask_idx = {1, 1, 2, 2, 3, 3}, mask_value = {0, 2, 2, 0, 0, 0};
  for (const int64_t nrows : {6, 10, 1000}) {  // the mask is as long as the vector, spread out, and searched
    const Matrix m;
    const Vector x, mask, y;
    ozr_graph_matrix_set_csc_internal(m, nrows, 1, ptr.data(), 1, idx.data(), 1, value.data(), 1);
    ozr_graph_vector_set_sparse_internal(x, 1, 1, zero.data(), 1, value.data(), 1);
    // Set directly, not through SparseVector: a map could not hold a row twice, and at 6 rows the
    // count equals the length while the mask must still be a sparse one.
    ozr_graph_vector_set_sparse_internal(mask, nrows, 6, mask_idx.data(), 1, mask_value.data(), 1);
    ASSERT_EQ(0, ozr_graph_mxv_internal(y, mask, 0, OZR_GRAPH_PLUS_TIMES_INT32, m, x, nullptr, 0, 0));
    EXPECT_EQ((Values{{1, 1}, {2, 1}}), read(y)) << nrows;
  }
}

TEST(GraphMxspv, MaskValuesCountByAllTheirBits) {
  std::vector<int32_t> ptr = {0, 5}, idx = {0, 1, 2, 3, 4}, zero = {0};
  std::vector<float> value = {1, 1, 1, 1, 1};
  const Matrix m;
  ozr_graph_matrix_set_csc_internal(m, 6, 1, ptr.data(), 1, idx.data(), 1, value.data(), 3);
  const Vector x;
  ozr_graph_vector_set_sparse_internal(x, 1, 1, zero.data(), 1, value.data(), 3);
  // Returns the rows that a mask with these values lets through. The matrix has a 1 in each of the
  // rows 0 to 4, so the result names exactly the mask entries that count as set.
  const auto rows = [&](auto mask_values) {
    const Vector mask, y;
    ozr_graph_vector_set_sparse_internal(mask, 6, 5, idx.data(), 1, mask_values.data(),
                                         type_code<typename decltype(mask_values)::value_type>);
    ozr_graph_vector_set_sparse_internal(x, 1, 1, zero.data(), 1, value.data(), 3);
    EXPECT_EQ(0, ozr_graph_mxv_internal(y, mask, 0, OZR_GRAPH_PLUS_TIMES_FP32, m, x, nullptr, 0, 0));
    std::vector<int64_t> found;
    for (const auto& entry : read(y)) found.push_back(entry.first);
    return found;
  };
  // NaN counts as set and so does 1e-300, which would become 0 if it were narrowed to float.
  // Negative zero does not count, although its sign bit is set.
  EXPECT_EQ((std::vector<int64_t>{1, 3}), rows(std::vector<double>{0.0, std::nan(""), -0.0, 1e-300, 0.0}));
  // The low 32 bits of 1 << 32 are all 0, so a test of half the value would lose row 0.
  EXPECT_EQ((std::vector<int64_t>{0, 4}), rows(std::vector<int64_t>{int64_t{1} << 32, 0, 0, 0, -1}));
  EXPECT_EQ((std::vector<int64_t>{2}), rows(std::vector<uint8_t>{0, 0, 128, 0, 0}));
}

TEST(GraphMxspv, ConvertsOperandsToTheOutputType) {
  std::vector<int32_t> ptr = {0, 1}, idx = {0};
  // Multiplies a matrix of one entry by a vector of one entry, each with the type of its argument.
  // `a` and `x` are parameters of the lambda and stay alive until the result has been read.
  const auto product = [&](int32_t semiring, auto a, auto x) {
    const Matrix m;
    const Vector vx, y;
    ozr_graph_matrix_set_csc_internal(m, 1, 1, ptr.data(), 1, idx.data(), 1, &a, type_code<decltype(a)>);
    ozr_graph_vector_set_sparse_internal(vx, 1, 1, idx.data(), 1, &x, type_code<decltype(x)>);
    EXPECT_EQ(0, ozr_graph_mxv_internal(y, nullptr, 0, semiring, m, vx, nullptr, 0, 0));
    return read(y).at(0);
  };
  constexpr int64_t lowest = INT32_MIN;
  // A double beyond the range of int32, and NaN in the next line, become INT32_MIN. An int64 keeps
  // its low 32 bits instead: 2^32 + 5 turns into 5, and 5 * 2 is 10.
  EXPECT_EQ(lowest, product(OZR_GRAPH_PLUS_TIMES_INT32, 3e9, 1.0));
  EXPECT_EQ(lowest, product(OZR_GRAPH_PLUS_TIMES_INT32, std::nanf(""), 1.0f));
  EXPECT_EQ(10, product(OZR_GRAPH_PLUS_TIMES_INT32, (int64_t{1} << 32) + 5, int64_t{2}));
  // The sum of min-plus stops at INT32_MAX and does not wrap to a negative number.
  EXPECT_EQ(INT32_MAX, product(OZR_GRAPH_MIN_PLUS_INT32, INT32_MAX, 1));
  // The operand is rounded before the product: 2^24 + 1 becomes 2^24 as a float, and three times
  // that is 50331648. Multiplying the integers first would give 50331651, which rounds to
  // 50331652.
  EXPECT_EQ(int64_t{3} << 24, product(OZR_GRAPH_PLUS_TIMES_FP32, (1 << 24) + 1, 3));
  // Floats near 2^60 lie 2^37 apart, so 2^36 is exactly half a step and the final 1 tips it
  // upwards. A detour through double would lose that 1, and the tie would then round down to 2^60.
  EXPECT_EQ((int64_t{1} << 60) + (int64_t{1} << 37),
            product(OZR_GRAPH_PLUS_TIMES_FP32, (int64_t{1} << 60) + (int64_t{1} << 36) + 1, int64_t{1}));
  EXPECT_EQ(4, product(OZR_GRAPH_PLUS_TIMES_FP32, uint8_t{2}, uint8_t{2}));
}

// The entries always take the matrix by structure here, so this kernel is asked directly.
TEST(GraphMxspv, AnyTimesKeepsTheFirstProduct) {
  // Column 0 brings row 5 with 2 * 3 = 6 and row 1 with 0 * 3 = 0. Column 1 brings row 1 again
  // with 7 * 5 = 35 and row 3 with 4 * 5 = 20. The 35 must be dropped: a row counts as found even
  // when its value is 0.
  const std::vector<int32_t> ptr = {0, 2, 4}, rows = {5, 1, 1, 3}, x_idx = {0, 1};
  const std::vector<int32_t> values = {2, 0, 7, 4}, x = {3, 5};
  std::vector<uint8_t> flags(6);
  std::vector<int32_t> sums(6), list(6);
  kernel::RowTable table{};
  table.rows.flags = flags.data();
  table.values = sums.data();
  table.list = list.data();
  const kernel::Found found = kernel::collect<kernel::AnyTimes, int32_t, int32_t, int32_t, true>(
      {ptr.data(), rows.data(), values.data(), 2, x_idx.data(), x.data()}, table);
  EXPECT_EQ(3, found.rows);
  // The list has the rows in the order in which they were found, not sorted, while the sums stand
  // at their row numbers.
  EXPECT_EQ((std::vector<int32_t>{5, 1, 3, 0, 0, 0}), list);
  EXPECT_EQ((std::vector<int32_t>{0, 0, 0, 20, 0, 6}), sums);
}

// No array may have a place for each row.
TEST(GraphMxspv, TakesAVectorFarLongerThanTheMatrixHasEntries) {
  // With 2^40 rows, one byte for each would already take a tebibyte.
  constexpr int64_t n = int64_t{1} << 40, far = n - 1;
  std::vector<int64_t> ptr = {0, 3, 5}, idx = {far, 7, n / 2, 7, far - 1}, x_idx = {0, 1}, mask_idx = {7, far};
  std::vector<int32_t> value = {1, 2, 3, 4, 5}, x_value = {10, 100}, mask_value = {1, 1};
  const Matrix m;
  const Vector x, mask, y;
  ozr_graph_matrix_set_csc_internal(m, n, 2, ptr.data(), 2, idx.data(), 2, value.data(), 1);
  ozr_graph_vector_set_sparse_internal(x, 2, 2, x_idx.data(), 2, x_value.data(), 1);
  ozr_graph_vector_set_sparse_internal(mask, n, 2, mask_idx.data(), 2, mask_value.data(), 1);
  ASSERT_EQ(0, ozr_graph_mxv_internal(y, nullptr, 0, OZR_GRAPH_PLUS_TIMES_INT32, m, x, nullptr, 0, 0));
  // Row 7 is in both columns: 2 * 10 + 4 * 100 = 420. The others come from one entry each, and the
  // result is in row order although `idx` is not.
  EXPECT_EQ((Values{{7, 420}, {n / 2, 30}, {far - 1, 500}, {far, 10}}), read(y));
  const Vector masked;
  ASSERT_EQ(0, ozr_graph_mxv_internal(masked, mask, 0, OZR_GRAPH_PLUS_TIMES_INT32, m, x, nullptr, 0, 0));
  EXPECT_EQ((Values{{7, 420}, {far, 10}}), read(masked));
}

// Rows are sorted in place where they nearly are, by bits where they lie close, and else digit by digit.
TEST(GraphMxspv, ListsRowsInOrderHoweverTheyAreFound) {
  constexpr int64_t n = 60000;
  for (const int64_t count : {2, 50, 5000})
    for (const int64_t step : {1, 7919, 59999}) {
      Entries a{n, 1, {}};
      // k ^ 1 swaps neighbours, and `count` is even, so no number falls outside. Step 1 gives 1,
      // 0, 3, 2, nearly in order; 59999 is -1 modulo n and gives 59999, 0, 59997, 59998, nearly
      // backwards; 7919 scatters the rows. None of the steps shares a factor with n, so no row
      // repeats.
      for (int64_t k = 0; k < count; ++k) a.list.push_back({(k ^ 1) * step % n, 0, int32_t(k % 7)});
      std::vector<int32_t> ptr = {0, int32_t(count)}, idx, value;
      for (const Entry& e : a.list) {
        idx.push_back(static_cast<int32_t>(e.row));
        value.push_back(static_cast<int32_t>(e.value));
      }
      const Matrix m;
      ozr_graph_matrix_set_csc_internal(m, n, 1, ptr.data(), 1, idx.data(), 1, value.data(), 1);
      std::vector<int32_t> zero = {0}, three = {3};
      const Vector x, y;
      ozr_graph_vector_set_sparse_internal(x, 1, 1, zero.data(), 1, three.data(), 1);
      for (int round = 0; round < 2; ++round) {  // the space of the first product is clean again
        ASSERT_EQ(0, ozr_graph_mxv_internal(y, nullptr, 0, OZR_GRAPH_PLUS_TIMES_INT32, m, x, nullptr, 0, 0));
        EXPECT_EQ(expected(a, {{0, 3}}, OZR_GRAPH_PLUS_TIMES_INT32, false), read(y)) << count << " by " << step;
      }
    }
}

// A matrix that already has the form needed is only read.
TEST(GraphMxspv, ServesSeveralThreadsWithOneMatrix) {
  constexpr int64_t n = 400;
  const Entries a = random_entries(n, n, 0.02, 5);
  Compressed<int32_t> columns(a.transposed());
  const Matrix m;
  columns.give_columns(m, n, n);
  // The threads share the matrix and the plain entries; x, y and the wanted result belong to each
  // thread. Failures are added up here and judged after the join.
  std::atomic<int> wrong = 0;
  std::vector<std::thread> threads;
  for (int t = 0; t < 3; ++t)
    threads.emplace_back([&, t] {
      const Values entries = {{t, 1}, {n / 2 + t, 2}, {n - 1 - t, 3}};
      const Values wanted = expected(a, entries, OZR_GRAPH_PLUS_TIMES_INT32, false);
      const SparseVector<int32_t, int32_t> x(n, entries);
      for (int round = 0; round < 2000; ++round) {
        const Vector y;
        wrong += ozr_graph_mxv_internal(y, nullptr, 0, OZR_GRAPH_PLUS_TIMES_INT32, m, x, nullptr, 0, 0) != 0;
        // A failed status and a wrong result are counted apart, so one bad round may add 2.
        wrong += read(y) != wanted;
      }
    });
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(0, wrong);
}

TEST(GraphMxspv, WalksAGraphUntilNothingIsNew) {
  // A ring, one way round: breadth-first search with the visited vertices as a complemented mask.
  constexpr int64_t n = 50;
  Entries ring{n, n, {}};
  for (int64_t i = 0; i < n; ++i) ring.list.push_back({i, (i + 1) % n, 1});
  Compressed<uint8_t> rows(ring);
  const Matrix m;
  rows.give_rows(m, n, n);
  std::vector<uint8_t> visited(n), yes = {1};
  std::vector<int32_t> start = {17};
  const Vector frontier, mask;
  const Descriptor d;
  set(d, false, true);
  // The mask reads `visited` itself: the places set to 1 later, from the start vertex on, are seen
  // by the next product without setting the vector again.
  ozr_graph_vector_set_dense_internal(mask, n, visited.data(), OZR_GRAPH_BOOL);
  ozr_graph_vector_set_sparse_internal(frontier, n, 1, start.data(), 1, yes.data(), OZR_GRAPH_BOOL);
  visited[17] = 1;
  int64_t levels = 0;
  // Each product finds the one next vertex, so 49 rounds find something and the one after them
  // reaches 17 again, which the mask drops. The bound stops the loop if the mask should fail, as a
  // ring could be walked for ever.
  for (; levels <= n; ++levels) {
    // The frontier is both input and output, so the new one replaces the old.
    ASSERT_EQ(0, ozr_graph_vxm_internal(frontier, mask, 0, OZR_GRAPH_ANY_PAIR_BOOL, frontier, m, d, 0, 0));
    const auto found = read(frontier);
    if (found.empty()) break;
    for (const auto& entry : found) visited[entry.first] = 1;
  }
  EXPECT_EQ(n - 1, levels);
  EXPECT_EQ(std::vector<uint8_t>(n, 1), visited);
  // Nothing selects nothing.
  EXPECT_EQ(0, ozr_graph_vxm_internal(frontier, nullptr, 0, OZR_GRAPH_ANY_PAIR_BOOL, frontier, m, nullptr, 0, 0));
  EXPECT_TRUE(read(frontier).empty());
}

TEST(GraphMxspv, RefusesWithoutTouchingTheResult) {
  constexpr int64_t n = 3000;
  const Entries a = random_entries(n, 4, 0.5, 2);
  Compressed<float> columns(a.transposed());
  const Matrix m, partly, backwards;
  columns.give_columns(m, n, 4);
  ozr_graph_matrix_set_csc_internal(partly, n, 4, columns.ptr.data(), 1, columns.idx.data(), 1, nullptr, 0);
  // Column 1 would run from 9 back to 3. The total of 9 at the end looks sound, so the fault shows
  // only between the columns.
  std::vector<int32_t> wrong_ptr = {0, 9, 3, 9, 9};
  ozr_graph_matrix_set_csc_internal(backwards, n, 4, wrong_ptr.data(), 1, columns.idx.data(), 1, columns.values.data(),
                                    3);
  const Values entries = {{0, 1}, {1, 2}, {2, 3}};
  const SparseVector<float, int32_t> x(4, entries);
  const SparseVector<float, int64_t> wide(4, entries);
  const SparseVector<int32_t, int32_t> whole(4, entries);
  const SparseVector<float, int32_t> short_mask(n - 1, entries);
  std::vector<int32_t> old_index = {6};
  std::vector<float> old_value = {9};
  const Vector y;
  ozr_graph_vector_set_sparse_internal(y, n, 1, old_index.data(), 1, old_value.data(), 3);
  const auto mxv = ozr_graph_mxv_internal;
  testing::internal::CaptureStdout();
  // The calls run while this array is being filled, in the order written, so the capture has to
  // start before it. They are refused in turn for a mask of the wrong length, indices of x wider
  // than those of the matrix, another value type, a semiring not served for a sparse x, missing
  // matrix values, and offsets that run backwards.
  const struct {
    int32_t expected, got;
  } cases[] = {
      {3, mxv(y, short_mask, 0, 0, m, x, nullptr, 0, 0)},   {5, mxv(y, nullptr, 0, 0, m, wide, nullptr, 0, 0)},
      {5, mxv(y, nullptr, 0, 0, m, whole, nullptr, 0, 0)},  {5, mxv(y, nullptr, 0, 5, m, x, nullptr, 0, 0)},
      {5, mxv(y, nullptr, 0, 0, partly, x, nullptr, 0, 0)}, {4, mxv(y, nullptr, 0, 0, backwards, x, nullptr, 0, 0)},
  };
  // The six calls together print this line exactly once.
  EXPECT_EQ("Failed to compute the balancing array \n", testing::internal::GetCapturedStdout());
  for (const auto& c : cases) EXPECT_EQ(c.expected, c.got) << "case " << &c - cases;
  EXPECT_EQ((Values{{6, 9}}), read(y));

  // Memory that ends at any point: no leak, and the old result or the new one.
  const Values product = expected(a, entries, OZR_GRAPH_PLUS_TIMES_FP32, false);
  // Taken while y is set from the caller's arrays. y is set the same way again before the second
  // count, so the result of the last round is not counted as a leak.
  const int64_t blocks = ozr_core_switches()->live_blocks;
  testing::internal::CaptureStdout();
  for (int64_t which = 1, refused = 0; which <= 12; ++which) {
    const Matrix fresh;
    ozr_graph_vector_set_sparse_internal(y, n, 1, old_index.data(), 1, old_value.data(), 3);
    columns.give_columns(fresh, n, 4);
    // Set after y and the matrix are ready, so the allocation that is refused belongs to the
    // product.
    const Switch fail(&core::Switches::fail_allocation, which);
    const int32_t status = ozr_graph_mxspv_plus_times_fp32_thr(y, nullptr, 0, fresh, x, nullptr, 0, 0);
    refused += status != 0;
    EXPECT_TRUE(status == 0 || status == 2 || status == 4) << which;
    EXPECT_EQ(status == 0 ? product : (Values{{6, 9}}), read(y)) << which;
    // The last round must succeed, which shows that 12 goes past the allocations of one product,
    // and some earlier round must have been refused, or the loop would have tested nothing.
    EXPECT_TRUE(which < 12 || (status == 0 && refused > 0));
  }
  ozr_graph_vector_set_sparse_internal(y, n, 1, old_index.data(), 1, old_value.data(), 3);
  EXPECT_EQ(blocks, ozr_core_switches()->live_blocks);
  testing::internal::GetCapturedStdout();
}

}  // namespace
}  // namespace ozr::test
