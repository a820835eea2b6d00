// What every engine relies on in the structure of a factor, for each storage.
#include <map>
#include <memory>
#include <numeric>

#include "core/solver/symbolic/analysis.h"
#include "solver_analysis/patterns.h"
#include "support/run.h"

namespace ozr::test {
namespace {

using namespace solver;

// One matrix with the requests made for it. `expected` follows `wish` unless a case names it,
// which it does where the analysis has to fall back to scalar storage.
struct Case {
  const char* name;
  Rows rows;
  Storage wish = Storage::scalar, expected = wish;
  int domains = 4;
  int mark_step = 0;      // every so many-th block is marked
  int pair_step = 0;      // every so many-th row is paired with the next
  bool reversed = false;  // the given order
};

std::vector<Case> cases() {
  using enum Storage;
  // Three rows a block is also the block size that Analysed asks for with bsr. Pairs of step 15
  // then join rows 0 and 1, 15 and 16, and so on, within one block, while pairs of step 2 join
  // rows 2 and 3 of different blocks, which bsr cannot keep.
  const auto threes = [](int) { return 3; };
  const auto varying = [](int v) { return 1 + v % 4; };
  return {
      {.name = "one row", .rows = Rows(1)},
      {.name = "diagonal", .rows = Rows(50)},
      {.name = "path", .rows = grid(300, 1), .domains = 1},
      {.name = "grid on threads", .rows = grid(110, 100), .domains = 8},
      {.name = "many domains", .rows = grid(9, 9, 9), .domains = 64},
      {.name = "wide", .rows = scattered(700, 9000), .domains = 2},
      {.name = "pieces", .rows = scattered(500, 300)},
      {.name = "pairs", .rows = grid(20, 20), .pair_step = 2},
      {.name = "pairs in a split", .rows = in_blocks(scattered(190, 2000), threes), .pair_step = 3},
      {.name = "marks", .rows = grid(30, 30), .mark_step = 4},
      {.name = "marks in pieces", .rows = scattered(300, 200), .mark_step = 7},
      {.name = "all marked", .rows = grid(5, 5), .mark_step = 1},
      {.name = "given", .rows = grid(20, 15), .reversed = true},
      {.name = "bsr", .rows = in_blocks(scattered(200, 1200), threes), .wish = bsr},
      {.name = "bsr marks, pairs", .rows = in_blocks(grid(9, 8), threes), .wish = bsr, .mark_step = 5, .pair_step = 15},
      {.name = "bsr given", .rows = in_blocks(grid(9, 8), threes), .wish = bsr, .reversed = true},
      {.name = "bsr parts a pair",
       .rows = in_blocks(grid(30, 1), threes),
       .wish = bsr,
       .expected = scalar,
       .pair_step = 2},
      {.name = "vbsr", .rows = in_blocks(scattered(250, 1500), varying), .wish = vbsr},
      {.name = "vbsr marks", .rows = in_blocks(grid(9, 8), varying), .wish = vbsr, .mark_step = 11},
      {.name = "vbsr would be dense", .rows = Rows(400), .wish = vbsr, .expected = scalar},
      {.name = "vbsr against the order",
       .rows = in_blocks(grid(5, 5), varying),
       .wish = vbsr,
       .expected = scalar,
       .reversed = true},
  };
}

// The input of one case and, after analyse_structure, its result, with the checks that read it.
// `wishes` points into `given`, so `given` has to be complete before `wishes` is set and must live
// as long as the analysis runs.
template <class I>
struct Analysed {
  SolverData<I> d;
  AnalysisWishes<I> wishes;
  std::vector<I> given;

  Analysed(const Case& c, int type) {
    const int n = c.rows.size(), size = c.wish == Storage::bsr ? 3 : 1;
    store(d, c.rows, is_general(type));
    d.settings.type = type;
    d.order = n;
    d.nthreads = 3;
    d.parameters = d.resolved_parameters;
    d.parameters[OZR_SOLVER_BLOCKS] = -90;
    d.parameters[OZR_SOLVER_SCHUR] = c.mark_step > 0;
    std::vector<I> marks(n), partner(n, -1);
    for (int i = 0; i < n; ++i) {
      // The last block of each mark_step is marked as a whole: with blocks of 3 and a step of 5,
      // these are rows 12 to 14, 27 to 29 and so on. `marked` counts rows, not blocks.
      if (c.mark_step) d.marked += marks[i] = i / size % c.mark_step == c.mark_step - 1;
      // Sets both directions at once: partner[i] = i + 1 and partner[i + 1] = i. Rows without a
      // partner keep -1. The last multiple of the step must have a row after it.
      if (c.pair_step && i % c.pair_step == 0) partner[partner[i] = i + 1] = i;
      // Reverses the blocks but keeps the rows inside each ascending. For 216 rows in blocks of 3
      // it starts 213, 214, 215, 210; with size 1 it is a plain reversal.
      if (c.reversed) given.push_back(n - size - i / size * size + i % size);
    }
    if (c.mark_step) assign(d, d.row_marks, marks);
    if (c.pair_step) assign(d, d.partner, partner);
    wishes = {c.wish, size, c.reversed ? given.data() : nullptr, c.domains};
  }

  // The scalar rows of B in the order of the factor.
  std::vector<int64_t> order() const {
    // new_to_old counts blocks from 1, so block number v covers the rows from first(v - 1) up to
    // first(v). With blocks of 3, number 2 gives rows 3, 4 and 5.
    std::vector<int64_t> rows;
    const auto first = [&](I v) {
      return d.storage == Storage::vbsr ? d.vbsr_input_block_first[v] - 1 : v * d.block_size;
    };
    for (I j = 0; j < d.block_count; ++j)
      for (int64_t row = first(d.new_to_old[j] - 1); row < first(d.new_to_old[j]); ++row) rows.push_back(row);
    return rows;
  }
  // Expands the block list of supernode k into zero-based scalar positions in the factor, its own
  // columns first. These are positions in what order() returns, not rows of the input.
  std::vector<int64_t> scalar_rows(int64_t k) const {
    std::vector<int64_t> rows;
    const RowList<I> list = d.layout().list(k);
    list.for_each_row({0, list.count}, [&](int64_t row) { rows.push_back(row); });
    return rows;
  }

  // Checks that the order is a permutation which keeps marks, pairs and a given order. The other
  // checks build on it, since check_map translates positions through the same order.
  void check_order() const {
    const std::vector<int64_t> rows = order();
    std::vector<int64_t> panel_of(d.order, -1);
    ASSERT_EQ(std::ssize(rows), d.order);
    for (int64_t k = 0; k < d.supernode_count; ++k)
      for (int64_t j = 0; j < d.layout().width(k); ++j) panel_of[rows[d.layout().first_column(k) + j]] = k;
    for (I j = 0; j < d.block_count; ++j) ASSERT_EQ(d.old_to_new[d.new_to_old[j] - 1], j + 1);
    for (int64_t i = 0; i < d.order; ++i) {
      // Marked rows are exactly those of the supernodes from first_marked_supernode() on. Testing
      // `marked` first matters, since row_marks is filled only in cases with marks.
      ASSERT_EQ(panel_of[i] >= d.first_marked_supernode(), d.marked && d.row_marks[i]);
      ASSERT_TRUE(!d.partner || d.partner[i] < 0 || panel_of[i] == panel_of[d.partner[i]]);
    }
    // The marked rows come last and keep their order in the input among themselves.
    EXPECT_TRUE(std::is_sorted(rows.end() - d.marked, rows.end()));
    // A given order is kept wherever it matters: between rows that an entry joins.
    std::vector<int64_t> asked(d.order), got(d.order);
    // The place of each row in the given order and in the factor's. Without a given order, both
    // loops are skipped.
    for (size_t j = 0; j < given.size(); ++j) asked[given[j]] = got[rows[j]] = j;
    for (size_t i = 0; i < given.size(); ++i)
      for (I e = d.ia[i]; e < d.ia[i + 1]; ++e) ASSERT_EQ(asked[i] < asked[d.ja[e]], got[i] < got[d.ja[e]]);
  }

  // With the entries of B in the lists, as check_map shows, this makes room for all fill.
  void check_lists() const {
    const Layout<I> layout = d.layout();
    std::vector<std::vector<std::pair<int64_t, int64_t>>> updates(d.supernode_count);
    for (int64_t k = 0; k < d.supernode_count; ++k) {
      const RowList<I> list = layout.list(k);
      const I *below = list.entries + list.own, *end = list.entries + list.count;
      // Strictly ascending, so no row is listed twice. The first `own` entries are the supernode's
      // diagonal part, and the rest are the rows below it.
      ASSERT_EQ(std::adjacent_find(list.entries, end, std::greater_equal()), end);
      ASSERT_EQ(list.block(0), layout.first_block(k));
      ASSERT_EQ(list.block(list.own - 1) + 1, layout.first_block(k + 1));
      ASSERT_EQ(std::ssize(scalar_rows(k)), layout.height(k));
      ASSERT_EQ(list.offset(list.count), layout.height(k));
      ASSERT_LE(layout.width(k), std::min<int64_t>(d.widest, 192));
      ASSERT_LE(layout.height(k), d.tallest);
      // A marked supernode holds every row down to the end of the matrix, so the marked part is
      // stored as dense.
      ASSERT_TRUE(k < d.first_marked_supernode() || layout.height(k) == d.order - layout.first_column(k));
      ASSERT_EQ(d.super_parent[k] == 0, below == end);
      if (below == end) continue;
      const RowList<I> above = layout.list(d.super_parent[k] - 1);
      // The rows below a supernode must all occur in its parent's list. Applied up the tree, this
      // gives every later supernode that k updates a place for each row of the update.
      ASSERT_TRUE(std::includes(above.entries, above.entries + above.count, below, end));
      // Collects what the update table should hold: for each supernode that k reaches, k and the
      // number of list entries from the first one there to the end. If 9, 10 and 14 lie below and
      // 9 and 10 share a supernode, that one gets 3 and the supernode of 14 gets 1. The list
      // ascends, so comparing with the last source is enough to add k once.
      for (const I* row = below; row < end; ++row)
        if (auto& of_target = updates[d.column_supernode[*row - 1] - 1];
            of_target.empty() || of_target.back().first != k)
          of_target.emplace_back(k, end - row);
    }
    for (int64_t k = 0; k < d.supernode_count; ++k) {
      std::vector<std::pair<int64_t, int64_t>> found;
      // Sources were collected in ascending order, so the comparison also fixes the order of the
      // table.
      for (int64_t e = d.updates().entries(k).first; e < d.updates().entries(k).end(); ++e)
        found.emplace_back(d.updates().source(e), d.updates().tail(e));
      ASSERT_EQ(found, updates[k]);
      ASSERT_EQ(d.update_count[k], std::ssize(found));
    }
  }

  // Reads the row and column back from each position, and compares them with those of the entry.
  void check_map() const {
    const Layout<I> layout = d.layout();
    const std::vector<int64_t> rows = order();
    // map_input_pos holds the entries for L first and those for U after them, so in_l is where the
    // U part begins.
    const int64_t b = d.block_size, in_l = d.map_column_start[d.block_count] - 1;
    std::vector<int> met(d.ia[d.order]);
    const auto expect = [&](int64_t entry, int64_t row, int64_t column) {
      ASSERT_TRUE(d.ia[rows[row]] <= entry && entry < d.ia[rows[row] + 1] && d.ja[entry] == rows[column]);
      ++met[entry];
    };
    for (int64_t k = 0; k < d.supernode_count; ++k) {
      const std::vector<int64_t> list = scalar_rows(k);
      const auto check = [&](int64_t offset, int64_t skipped, bool swapped, int64_t input) {
        // Offsets count blocks of b * b values, column by column. With b = 3, a height of 12 and a
        // width of 6 there are 4 block rows and 2 block columns, and offset 5 is block row 1 of
        // block column 1: list[3] and the fourth column of the supernode.
        const int64_t height = (layout.height(k) - skipped) / b;
        ASSERT_TRUE(offset >= 0 && offset < height * layout.width(k) / b);
        int64_t row = list[skipped + offset % height * b], column = layout.first_column(k) + offset / height * b;
        ASSERT_TRUE(d.method().has_u() || row >= column);
        // The factor holds this value at the mirrored position, so row and column trade places
        // before they are compared with the input. A negative position in the L map says so;
        // positions in U are mirrored throughout.
        if (swapped) std::swap(row, column);
        // A block's sources are listed row by row, and a negative one is a place of the block that
        // has no entry in the input. With b = 1 the input position is the entry itself.
        for (int64_t t = 0; t < b * b; ++t)
          if (const int64_t e = b > 1 ? d.block_value_source[input * b * b + t] : input; e >= 0)
            expect(e, row + t / b, column + t % b);
      };
      const int64_t first = layout.first_block(k), end = layout.first_block(k + 1);
      for (int64_t p = d.map_column_start[first] - 1; p < d.map_column_start[end] - 1; ++p)
        check(std::abs(d.map_factor_pos[p]) - 1 - layout.l_start(k) / (b * b), 0, d.map_factor_pos[p] < 0,
              d.map_input_pos[p] - 1);
      // The panel of U leaves out the diagonal block, so its first row is the one after the
      // supernode's width.
      if (d.method().has_u())
        for (int64_t p = d.u_map_column_start[first] - 1; p < d.u_map_column_start[end] - 1; ++p)
          check(d.u_map_factor_pos[p] - 1 - layout.u_start(k) / (b * b), layout.width(k), true,
                d.map_input_pos[in_l + p] - 1);
      // A failed assertion inside the lambdas leaves only the lambda, so the loop has to stop here
      // by itself.
      ASSERT_FALSE(::testing::Test::HasFailure());
    }
    // Each input entry must be met exactly once: none is lost, and none is added twice.
    EXPECT_EQ(std::ranges::count(met, 1), std::ssize(met));
  }

  // Checks that the supernodes can be factored in the order of the schedule, and that the tree of
  // domains divides them without gaps or overlaps.
  void check_schedules() const {
    const int64_t count = d.supernode_count, domains = d.domains;
    std::vector<int64_t> turn(count, -1);
    for (int64_t t = 0; t < count; ++t) turn[d.supernode_order[t] - 1] = t;
    // The threads under each supernode's node, and the nodes as the head of the table should list them.
    std::vector<Range> threads(count);
    std::map<std::pair<int64_t, int64_t>, Range> nodes;
    for (int64_t t = 0; t < domains; ++t)
      for (int64_t level = 0; level < d.tree().levels(); ++level) {
        // A node at some level serves 2^level domains. Domain 5 has {5, 1} at level 0, {4, 2} at
        // level 1 and {4, 4} at level 2.
        const Range node = d.tree().node(t, level), under{t >> level << level, int64_t{1} << level};
        // Domains that share a node must agree on its range. The key puts the domains first, then
        // the upper nodes by the end of what they serve, lower levels first. For 4 domains this is
        // 0, 1, 2, 3, then 0-1, 2-3 and the root.
        const Range known = nodes.try_emplace({level ? domains + under.end() : t, level}, node).first->second;
        ASSERT_TRUE(known.first == node.first && known.count == node.count);
        std::fill_n(threads.begin() + node.first, node.count, under);
      }
    int64_t next = 0, pair = 0;
    for (const auto& [key, node] : nodes) {
      ASSERT_EQ(node.first, std::exchange(next, node.end()));
      // The table has one pair of words between the domains and the upper nodes that stands for no
      // node.
      if (pair == domains) ++pair;
      // The words count from 1 and include the last supernode, so a range {0, 5} is stored as 1
      // and 5. With a single domain the table is not read.
      ASSERT_TRUE(domains == 1 || (d.tree_words[2 * pair] == node.first + 1 && d.tree_words[2 * pair + 1] == next));
      ++pair;
    }
    ASSERT_EQ(next, count);
    ASSERT_EQ(d.tree().above_domains().first, d.tree().node(domains - 1, 0).end());
    ASSERT_EQ(d.tree().above_domains().end(), count);
    for (int64_t k = 0; k < count; ++k) {
      // A supernode absent from the order still has turn -1. Marked ones must keep their own
      // number as turn and belong to the root, which serves all domains.
      ASSERT_TRUE(k < d.first_marked_supernode() ? turn[k] >= 0 : turn[k] == k && threads[k].count == domains);
      const int64_t parent = d.super_parent[k] - 1;
      // A parent comes after its child both by number and by turn, and its node serves at least
      // the child's domains. Otherwise it could start before its updates are complete.
      ASSERT_TRUE(parent < 0 || (parent > k && turn[parent] > turn[k] && threads[parent].first <= threads[k].first &&
                                 threads[parent].end() >= threads[k].end()));
    }
  }
};

template <class I>
class Structure : public ::testing::Test {};
using Indices = ::testing::Types<int32_t, int64_t>;
TYPED_TEST_SUITE(Structure, Indices);

TYPED_TEST(Structure, HoldsTheMatrixAndItsFill) {
  for (const Case& c : cases())
    for (const int type : {OZR_SOLVER_REAL_SYMMETRIC, OZR_SOLVER_REAL_GENERAL}) {
      SCOPED_TRACE(::testing::Message() << c.name << ", type " << type);
      // A team smaller than asked for.
      const Switch limit(&core::Switches::team_limit, is_general(type) ? 2 : 0);
      Analysed<TypeParam> a(c, type);
      ASSERT_EQ(analyse_structure(a.d, a.wishes), 0);
      ASSERT_EQ(a.d.storage, c.expected);
      // Blocks count as used only if there are fewer of them than rows.
      ASSERT_EQ(a.d.block_count < a.d.order, c.expected != Storage::scalar);
      // The assertions inside a check return only from that check. This wrapper ends the test too,
      // before a later check indexes with broken arrays.
      ASSERT_NO_FATAL_FAILURE(a.check_order());
      ASSERT_NO_FATAL_FAILURE(a.check_lists());
      ASSERT_NO_FATAL_FAILURE(a.check_map());
      ASSERT_NO_FATAL_FAILURE(a.check_schedules());
    }
}

TEST(Structure32, DomainsShareAGridEvenly) {
  Analysed<int32_t> a({.name = "plate", .rows = grid(150, 150), .domains = 8}, OZR_SOLVER_REAL_DEFINITE);
  ASSERT_EQ(analyse_structure(a.d, a.wishes), 0);
  const Layout<int32_t> layout = a.d.layout();
  // Supernodes of a node are consecutive, so the difference of two starts is the room of its
  // columns in L.
  const auto size = [&](Range node) { return layout.l_start(node.end()) - layout.l_start(node.first); };
  const int64_t all = a.d.l_size(), above = size(a.d.tree().above_domains());
  EXPECT_LT(all, 50 * a.d.order);  // a band has 150
  EXPECT_LT(above, 0.3 * all);
  // No domain may exceed an even share by 30%. With 1,000,000 values in all and 200,000 above the
  // domains, a share is 100,000 and the limit 130,000.
  for (int t = 0; t < 8; ++t) EXPECT_LT(size(a.d.tree().node(t, 0)), 1.3 * (all - above) / 8);
}

// Far links leave long columns, which are rarely alike.
TEST(Structure32, PadsLongColumnsLittle) {
  Analysed<int32_t> a({.name = "far links", .rows = scattered(8000, 12000)}, OZR_SOLVER_REAL_DEFINITE);
  ASSERT_EQ(analyse_structure(a.d, a.wishes), 0);
  EXPECT_LT(a.d.l_size(), 150 * a.d.order);
}

TEST(Structure32, ReportsEveryFailingAllocation) {
  for (const Case& c : cases()) {
    // The analysis is repeated for each of its allocations, so only small cases with marks run: 25
    // rows in scalar storage, 216 in bsr and 180 in vbsr.
    if (!c.mark_step || c.rows.size() > 250) continue;
    for (const int type : {OZR_SOLVER_REAL_SYMMETRIC, OZR_SOLVER_REAL_GENERAL})
      for (int64_t failing = 1, reached = true; reached; ++failing) {
        // Counted before the matrix exists and again after it is gone, so a block left behind by a
        // failed analysis shows up.
        const int64_t held = ozr_core_switches()->live_blocks;
        {
          Analysed<int32_t> a(c, type);
          const int32_t* const pattern = a.d.ja.data();
          const Switch fail(&core::Switches::fail_allocation, failing);
          const int error = analyse_structure(a.d, a.wishes);
          // The switch is at zero once the chosen allocation has failed. If the analysis ends
          // before that, it must succeed, and the loop ends since every allocation has had its
          // turn.
          reached = ozr_core_switches()->fail_allocation == 0;
          ASSERT_EQ(error, reached ? OZR_SOLVER_NO_MEMORY : 0) << c.name << " " << failing;
          // The pattern has to stay in the same memory, whether the analysis fails or not.
          ASSERT_EQ(a.d.ja.data(), pattern);
        }
        ASSERT_EQ(ozr_core_switches()->live_blocks, held) << c.name << " " << failing;
      }
  }
}

}  // namespace
}  // namespace ozr::test
