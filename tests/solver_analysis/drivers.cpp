// The threaded steps of the analysis, called directly.
#include <numeric>

#include "core/solver/threaded/analysis.h"
#include "solver_analysis/patterns.h"
#include "support/run.h"

namespace ozr::test {
namespace {

using namespace solver;
using namespace solver::threaded;

// Runs single steps of the analysis and compares their arrays with results built slowly from sets
// of columns, or written out by hand. Rows holds a pattern, both_ways mirrors it, and Compressed
// turns it into the start and entry lists that the steps use. WithGraph carries the data object
// that several steps share: its constructor makes the graph, then merge_rows joins rows into
// blocks, and the full column list comes last. The other steps take plain arrays as arguments, and
// Blocked holds those of the block conversion.
template <class I>
class Steps : public ::testing::Test {};
using Indices = ::testing::Types<int32_t, int64_t>;
TYPED_TEST_SUITE(Steps, Indices);

// Adds the mirror image of each entry to the stored form. The sets drop duplicates, so a pair
// given from both sides counts once. The diagonal goes last, because the stored form or the
// mirroring may have put it in.
Rows both_ways(const Rows& rows, bool diagonal) {
  Rows result = as_stored(rows, true);
  for (int i = 0; i < std::ssize(rows); ++i)
    for (const int j : rows[i]) result[j].insert(i);
  if (!diagonal)
    for (int i = 0; i < std::ssize(rows); ++i) result[i].erase(i);
  return result;
}

template <class I>
std::vector<I> shuffled(int n, I base) {
  std::vector<I> order(n);
  std::iota(order.begin(), order.end(), base);
  // The seed is the length, so a given n yields the same order on each run with the same library.
  std::shuffle(order.begin(), order.end(), std::mt19937(n));
  return order;
}

template <class I>
struct WithGraph : PatternData<I> {
  // The data object keeps a pointer to this member, so values written here after construction
  // reach the later steps. A copy of the object would still point at the words of the first one.
  I words[OZR_SOLVER_WORDS] = {};

  WithGraph(const Rows& rows, bool full) {
    PatternData<I>& d = *this;
    store(d, rows, full);
    d.nthreads = 5;
    d.parameters = words;
    // store must run first, since it sets the nnz_local that sizes these arrays. The -7 can't be a
    // count or an index, so a place that make_graph or a later step should fill but leaves alone
    // shows up in the comparisons.
    for (Array<I>* array : {&d.at_ptr, &d.at_ind, &d.graph_xadj, &d.graph_ptr, &d.full_ptr, &d.fill_count,
                            &d.row_block_work, &d.row_block_ranges, &d.row_block_displs})
      assign(d, *array, std::vector<I>(d.nnz_local + 1, -7));
    EXPECT_EQ(make_graph(d), 0);
  }
};

template <class I>
void expect_lists(const Array<I>& starts, const Array<I>& entries, const Rows& rows) {
  const Compressed<I> expected(rows);
  // A failed ASSERT leaves only this helper, not the calling test. It stops here because the
  // entries mean little once the starts differ.
  ASSERT_EQ(contents(starts, rows.size() + 1), expected.starts);
  EXPECT_EQ(contents(entries, expected.entries.size()), expected.entries);
}

TYPED_TEST(Steps, GraphAndFullRowsInANewOrder) {
  using I = TypeParam;
  for (const Rows& rows : {Rows(3), grid(3, 1), scattered(11000, 70000)})
    for (const bool full : {false, true}) {
      const Switch limit(&core::Switches::team_limit, 3);
      // Taken before merge_rows, which lowers d.n to the number of blocks. The permutation and the
      // full list below still go by single rows.
      const int n = rows.size();
      WithGraph<I> d(rows, full);
      expect_lists(d.graph_xadj, d.graph_adjncy, both_ways(rows, false));
      EXPECT_EQ(contents(d.graph_ptr, n + 1), contents(d.graph_xadj, n + 1));
      // Diagonal entries don't count, and half storage counts the others from both ends: 5 entries
      // in 3 rows give 2 * (5 - 3) = 4.
      EXPECT_EQ(d.graph_nnz, (full ? 1 : 2) * (d.nnz_local - n));

      d.words[OZR_SOLVER_BLOCKS] = -20;
      ASSERT_EQ(merge_rows(d), 0);
      assign(d, d.perm, shuffled<I>(n, 0));
      if constexpr (sizeof(I) == 4) ASSERT_EQ(ozr_qbx_lp64_sp_qbx_create_full_ja_omp(&d), 0);
      else ASSERT_EQ(ozr_qbx_qbx_create_full_ja_omp(&d), 0);
      const Rows whole = full ? as_stored(rows, true) : both_ways(rows, true);
      std::vector<I> expected;
      // Only the order of the rows changes; the columns keep their old numbers, ascending within a
      // row. With perm {2, 0, 1} the list holds row 2, then 0, then 1.
      for (const I row : d.perm) expected.insert(expected.end(), whole[row].begin(), whole[row].end());
      EXPECT_EQ(contents(d.full_ja_perm, expected.size()), expected);
    }
}

TYPED_TEST(Steps, RowsThatAreAlikeBecomeBlocks) {
  using I = TypeParam;
  // Rows 0 and 1 are the same; 2 and 3 share three columns of four; 6 and 7 are alone; 8 and 9 differ in length.
  const Rows rows = {{1, 4}, {4}, {4, 5, 8}, {4, 5, 8}, {}, {}, {}, {}, {9}, {}};
  struct Case {
    int percent, marked;
    std::vector<I> first;
  };
  // Rows 2 and 3 share 3 of 4 columns, or 75 percent, so they stay apart at 76 and join at 75.
  // Rows 6 and 7, with no neighbours, join even at 100. At 0, marking row 3 makes it a block of
  // its own and cuts the first block {0..5} into {0..2}, {3} and {4, 5}.
  for (const Case& c : {Case{100, -1, {0, 2, 3, 4, 5, 6, 8, 9, 10}},
                        {76, -1, {0, 2, 3, 4, 5, 6, 8, 9, 10}},
                        {75, -1, {0, 2, 4, 5, 6, 8, 9, 10}},
                        {0, -1, {0, 6, 8, 10}},
                        {0, 3, {0, 3, 4, 6, 8, 10}}})
    for (const I threads : {1, 4, 16}) {
      WithGraph<I> d(rows, true);
      d.nthreads = threads;
      d.words[OZR_SOLVER_BLOCKS] = -c.percent;
      d.words[OZR_SOLVER_PARTIAL] = c.marked >= 0;
      assign(d, d.row_marks, std::vector<I>(10));
      // Without a marked row this still marks row 0, while the PARTIAL word is 0. Row 0 must then
      // join row 1 as if it had no mark.
      d.row_marks[std::max(c.marked, 0)] = 1;
      ASSERT_EQ(merge_rows(d), 0);
      ASSERT_EQ(contents(d.block_first, d.n + 1), c.first) << c.percent;
      // d.n is now the number of blocks. Each entry moves to the blocks of its row and column, and
      // entries that land on the same pair become one.
      Rows blocks(d.n);
      for (int i = 0; i < 10; ++i)
        for (const int j : rows[i]) blocks[d.row_block[i]].insert(d.row_block[j]);
      expect_lists(d.graph_xadj, d.graph_adjncy, both_ways(blocks, false));
      expect_lists(d.full_ptr, d.block_ja, as_stored(blocks, true));
    }
}

TYPED_TEST(Steps, CountsAreThoseOfAnElimination) {
  using I = TypeParam;
  for (const Rows& rows : {Rows(1), grid(5, 1), grid(30, 30), scattered(3500, 3000)}) {
    const I n = rows.size();
    const Rows graph = both_ways(rows, false);
    const std::vector<I> perm = shuffled<I>(n, 1);
    std::vector<I> inverse(n), parent(n), in_rows(n), in_columns(n);
    for (I k = 0; k < n; ++k) inverse[perm[k] - 1] = k + 1;
    Rows below(n);
    // Eliminates the columns in their new order. When j is reached, the columns before it have
    // already passed on their fill, so its set is complete once its own later neighbours are
    // added.
    for (I j = 0; j < n; ++j) {
      for (const int v : graph[perm[j] - 1])
        if (inverse[v] - 1 > j) below[j].insert(inverse[v] - 1);
      // The count of a column includes its diagonal entry, while the count of a row leaves it out.
      in_columns[j] = below[j].size() + 1;
      for (const int i : below[j]) ++in_rows[i];
      if (below[j].empty()) continue;
      parent[j] = *below[j].begin() + 1;
      // The first row below the diagonal is the parent, and it inherits the rest: a column with
      // {4, 7, 9} hands 7 and 9 to column 4. A column with nothing below keeps parent 0.
      below[parent[j] - 1].insert(std::next(below[j].begin()), below[j].end());
    }

    const Threads threads(4);
    const Switch limit(&core::Switches::team_limit, 2);
    const Compressed<I> lists(graph, 1);
    std::vector<I> by_row(n, -1), by_column(n);
    int64_t total = 0;
    I status = -1;
    const CountArguments<I> call{
        &n,     lists.starts.data(), lists.entries.data(), perm.data(), inverse.data(), parent.data(),
        &total, by_row.data(),       by_column.data(),     nullptr,     &status};
    {
      // The inner scope ends the forced failure before the next call, which must then give full
      // results from the same arrays.
      const Switch fail(&core::Switches::fail_allocation, 1);
      count_entries(call);
      EXPECT_EQ(status, 1);
    }
    count_entries(call);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(by_row, in_rows);
    EXPECT_EQ(by_column, in_columns);
    EXPECT_EQ(total, std::reduce(in_columns.begin(), in_columns.end()));
  }
}

TYPED_TEST(Steps, NeighboursFromEitherForm) {
  using I = TypeParam;
  for (const Rows& rows : {Rows(2), grid(5, 1), scattered(100, 400)})
    for (const auto& [kind, serial, threads] : {std::array<I, 3>{0, 0, 3}, {1, 1, 3}, {1, 0, 3}, {1, 0, 1}}) {
      const I n = rows.size();
      const Compressed<I> in(kind ? as_stored(rows, false) : both_ways(rows, true), 1),
          expected(both_ways(rows, false), 1);
      // Rows(2) has no neighbours at all, so the spare element keeps the array from being empty.
      // It is dropped before the comparison.
      std::vector<I> starts(n + 1), entries(expected.entries.size() + 1), cursors(2 * n + 2);
      list_neighbours(AdjacencyArguments<I>{&n, nullptr, nullptr, &threads, &serial, in.starts.data(),
                                            in.entries.data(), nullptr, starts.data(), entries.data(), cursors.data(),
                                            &kind});
      entries.pop_back();
      EXPECT_EQ(starts, expected.starts);
      EXPECT_EQ(entries, expected.entries);
    }
}

// The analysis asks for neither the input rows nor the full pattern.
TEST(TriangleMap, GivesTheFullPatternAndTheInputRows) {
  using V = std::vector<int32_t>;
  const int32_t n = 3, supernodes = 2, yes = 1;
  // The five input entries are (1,1), (1,2), (2,2), (2,3) and (3,3). Old row 3 becomes new row 1,
  // old 1 becomes 2 and old 2 becomes 3.
  const V starts{1, 3, 5, 6}, columns{1, 2, 2, 3, 3}, new_to_old{3, 1, 2}, old_to_new{2, 3, 1}, first{1, 2, 4};
  const V lists{1, 3, 2, 3};
  const std::vector<int64_t> list_starts{1, 3, 5}, value_starts{1, 3, 5, 7};
  V input(5), full_starts(4), full_columns(7), sources(7), a(3), sort(3), map_starts(4), rows(5);
  std::vector<int64_t> b(3), positions(5);
  ozr_qbx_lp64_invs_perm_mod_quorbex(
      &n, starts.data(), columns.data(), new_to_old.data(), old_to_new.data(), &supernodes, first.data(), nullptr,
      list_starts.data(), lists.data(), value_starts.data(), input.data(), full_starts.data(), full_columns.data(),
      sources.data(), a.data(), b.data(), sort.data(), map_starts.data(), positions.data(), rows.data(), &yes);
  EXPECT_EQ(full_starts, (V{1, 3, 5, 8}));
  EXPECT_EQ(full_columns, (V{1, 3, 2, 3, 1, 2, 3}));
  // Each number is the input entry behind a place in the full pattern. Off the diagonal it is
  // negative where the place has the entry's own orientation: new (2,3) is old (1,2), hence -2,
  // while its mirror (3,2) gets 2.
  EXPECT_EQ(sources, (V{5, 4, 1, -2, -4, 2, 3}));
  EXPECT_EQ(map_starts, (V{1, 3, 5, 6}));
  EXPECT_EQ(input, (V{5, 4, 1, 2, 3}));
  // Places in the factor's values, with the same signs. New column 3 starts at 5 and its supernode
  // lists rows 2 and 3, so the diagonal entry (3,3) lies at 6.
  EXPECT_EQ(positions, (std::vector<int64_t>{1, 2, 3, -4, 6}));
  // The old number of each entry's new column: the second entry sits in new column 3, which was
  // old 2.
  EXPECT_EQ(rows, (V{3, 2, 1, 2, 2}));
}

template <class I, class R>
struct Blocked {
  const I n;
  const Compressed<I> in;
  std::vector<R> values;
  I count = -1, tallest = -1, value_count = -1;
  I *starts = nullptr, *columns = nullptr, *first = nullptr;
  R* blocks = nullptr;

  // There is room for two words per entry, and the numbers run on from 1, so a misplaced value can
  // be told from its neighbours.
  explicit Blocked(const Rows& rows) : n(rows.size()), in(rows, 1), values(2 * in.entries.size()) {
    std::iota(values.begin(), values.end(), 1);
  }
  ~Blocked() {
    for (void* array : std::initializer_list<void*>{starts, columns, first, blocks}) ozr_serv_free(array);
  }
  void convert(I percent, I words) {
    convert_to_vbsr(VbsrArguments<I, R>{&n, values.data(), in.starts.data(), in.entries.data(), &count, &blocks,
                                        &starts, &columns, &first, &tallest, percent, &value_count, words});
  }
};

TYPED_TEST(Steps, ConversionToBlocksKeepsEveryValue) {
  using I = TypeParam;
  const auto size = [](int v) { return 1 + v % 5; };
  Rows rows = as_stored(in_blocks(grid(6, 5), size), false);
  for (const auto& [threads, words] : {std::pair{1, 1}, {7, 2}}) {
    const Threads team(threads);
    Blocked<I, double> m(rows);
    const int64_t held = ozr_core_switches()->live_blocks;
    // Each round makes a later allocation fail, until one conversion gets through and sets count.
    // After a failure the four pointers must be null and the number of live blocks unchanged.
    for (int64_t failing = 1; m.count < 0; ++failing) {
      ASSERT_TRUE(!m.blocks && !m.starts && !m.columns && !m.first && ozr_core_switches()->live_blocks == held);
      const Switch fail(&core::Switches::fail_allocation, failing);
      m.convert(100, words);
    }
    const double* const given = m.blocks;
    // The second conversion must reuse the arrays it finds and write every value again, zeros
    // included, or a -1 would remain.
    std::fill_n(m.blocks, m.value_count * words, -1);
    m.convert(100, words);
    ASSERT_EQ(m.blocks, given);
    ASSERT_EQ(m.count, 30);
    EXPECT_EQ(m.tallest, 5);

    std::vector<double> expected;
    for (I b = 0; b < m.count; ++b) {
      ASSERT_EQ(m.first[b + 1] - m.first[b], size(b));
      const Rows wanted = as_stored(grid(6, 5), false);
      ASSERT_TRUE(std::equal(m.columns + m.starts[b] - 1, m.columns + m.starts[b + 1] - 1, wanted[b].begin(),
                             wanted[b].end(), [](I got, int d) { return got == d + 1; }));
      for (const int d : wanted[b])
        for (I j = m.first[d] - 1; j < m.first[d + 1] - 1; ++j)
          for (I i = m.first[b] - 1; i < m.first[b + 1] - 1; ++i) {
            // Blocks are stored column by column, with zeros where the input has no entry. With
            // two words, entry k = 3 takes values 6 and 7; k goes unused when column j is absent.
            const int64_t k = m.in.starts[i] - 1 + std::distance(rows[i].begin(), rows[i].find(j));
            for (int w = 0; w < words; ++w) expected.push_back(rows[i].count(j) ? m.values[k * words + w] : 0);
          }
    }
    EXPECT_EQ(std::vector(m.blocks, m.blocks + m.value_count * words), expected);
  }
}

TEST(ConversionToBlocks, RoundsItsThresholdLikeItsValues) {
  // Row 1 lacks one of the ten columns of row 0. The rows after them are short, or empty.
  Rows rows(12);
  rows[0] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9};
  rows[1] = {0, 1, 2, 3, 4, 5, 6, 7, 8};
  Blocked<int32_t, float> single(rows);
  Blocked<int32_t, double> twice(rows);
  single.convert(90, 1);
  twice.convert(90, 1);
  // Nine columns of ten is exactly the threshold of 90 percent, so rounding decides: in float the
  // first two rows join, in double they stay apart. The rows after them are grouped alike.
  EXPECT_EQ(std::vector(single.first, single.first + single.count + 1), (std::vector{1, 3, 10, 11, 12, 13}));
  EXPECT_EQ(std::vector(twice.first, twice.first + twice.count + 1), (std::vector{1, 2, 3, 10, 11, 12, 13}));
}

}  // namespace
}  // namespace ozr::test
