// The graph, the blocks and the ordering of a pattern that is spread over the ranks.
#include "core/cluster/threaded/ordering.h"

#include <ranges>
#include <set>

#include "support/ranks.h"
#include "support/run.h"
#include "support/solver.h"

// Builds patterns as one set of columns per row, gives each rank its rows through Spread, and runs
// the pattern, block and ordering calls on them. The pattern call comes first, then the optional
// block call, then the ordering, all on the same record. Results are compared with a graph built
// plainly from the whole pattern, and an ordering is judged by the entries that it brings to the
// factor.
OZR_MAIN_ON_RANKS

namespace ozr::test {
namespace {

using I = int32_t;
using Rows = std::vector<std::set<I>>;
using namespace cluster::threaded;

Rows rows_of(GridShape shape, bool full = false) {
  Rows rows;
  for (const auto& row : grid_system<double>(full ? 11 : 2, shape, false).rows) {
    rows.emplace_back();
    for (const auto& [j, value] : row) rows.back().insert(j);
  }
  return rows;
}

// Of A + A^T.
Rows graph_of(const Rows& rows) {
  Rows graph(rows.size());
  for (I i = 0; i < std::ssize(rows); ++i)
    for (const I j : rows[i])
      if (i != j) graph[i].insert(j), graph[j].insert(i);
  return graph;
}

struct Spread : solver::PatternData<I> {
  Spread(const Rows& rows, bool full) {
    comm = world().number(), process_rank = world().rank(), row_block_count = world().size();
    n = rows.size(), full_storage = full, parameters = params;
    const Range own = even_cuts(n, row_block_count, process_rank);
    // An empty share gives last_row = first_row - 1, so the loop below doesn't run.
    first_row = own.first, last_row = own.end() - 1, nrows_local = own.count;
    std::vector<I> columns;
    EXPECT_TRUE(ia.take(*this, own.count + 1, 0));
    for (I i = first_row; i <= last_row; ++i) {
      // Half storage keeps the diagonal and what is right of it. Rows {0, 1}, {0, 1, 2}, {1, 2} on
      // one rank become ia = 0, 2, 4, 5 and ja = 0, 1, 1, 2, 2.
      columns.insert(columns.end(), rows[i].lower_bound(full ? 0 : i), rows[i].end());
      ia[i - first_row + 1] = nnz_local = columns.size();
    }
    EXPECT_TRUE(ja.take(*this, nnz_local));
    std::ranges::copy(columns, ja.begin());
  }
  void expect_graph(const Rows& graph) const {
    ASSERT_EQ(n, std::ssize(graph));
    // Degrees are known for the whole graph on every rank, neighbours only for the rank's own
    // rows, in ascending order as in the sets.
    for (I v = 0; v < n; ++v) EXPECT_EQ(graph_ptr[v + 1] - graph_ptr[v], std::ssize(graph[v]));
    EXPECT_EQ(world().all_reduce(nrows_local), n);
    for (I i = 0; i < nrows_local; ++i)
      EXPECT_TRUE(std::ranges::equal(std::span(&graph_adjncy[graph_xadj[i]], &graph_adjncy[graph_xadj[i + 1]]),
                                     graph[first_row + i]));
  }
  std::vector<I> order(I levels) {
    n_nd_levels = levels, n_nd_domains = 1 << (levels - 1);
    // Three levels make 4 domains and 8 entries. The callers add them up to n, so an entry left at
    // -1 would show.
    std::vector<I> tree(2 * n_nd_domains, -1);
    EXPECT_EQ(ozr_cqbx_lp64_create_pattern_for_metis_omp(this), 0);
    EXPECT_EQ(ozr_cqbx_lp64_my_metis_omp(this, tree.data()), 0);
    std::vector<I> sorted(perm.begin(), perm.end());
    std::ranges::sort(sorted);
    EXPECT_TRUE(std::ranges::equal(sorted, std::views::iota(0, n)));
    return tree;
  }
  // Zeroed before the constructor's body hands its address to the base, so a copied Spread would
  // still use the array of the first.
  I params[64] = {};
};

// Entries of the factor below its diagonal.
int64_t fill(const Rows& graph, const I* perm) {
  // Eliminates the columns in their new order without numbers. Each passes all but its first entry
  // on to the column of that first entry, which comes later and so isn't counted yet. A star of
  // four points costs 3 + 2 + 1 = 6 entries if its centre goes first, and 3 if it goes last.
  Rows later(graph.size());
  for (size_t v = 0; v < graph.size(); ++v)
    for (const I u : graph[v])
      if (perm[u] > perm[v]) later[perm[v]].insert(perm[u]);
  int64_t entries = 0;
  for (std::set<I>& column : later) {
    entries += column.size();
    if (!column.empty()) later[column.extract(column.begin()).value()].merge(column);
  }
  return entries;
}

TEST(ClusterGraph, IsThatOfTheWholePatternAndOfItsBlocks) {
  for (const bool full : {false, true})
    for (const GridShape shape : {GridShape{1, 1, 1, 2}, {7, 5, 1, 3}}) {
      Rows rows = rows_of({shape.x, shape.y}, full), blocked(rows.size() * shape.unknowns);
      // On the larger grid this entry has no partner at (n - 1, 0), so the graph has to add the
      // other side.
      if (full) rows[0].insert(rows.size() - 1);
      // Row 7 with 3 unknowns belongs to point 2, and a neighbour 4 of that point gives columns
      // 12, 13 and 14.
      for (size_t i = 0; i < blocked.size(); ++i)
        for (const I j : rows[i / shape.unknowns])
          for (I k = 0; k < shape.unknowns; ++k) blocked[i].insert(j * shape.unknowns + k);
      const auto stored = [](const Rows& r) {
        return std::transform_reduce(r.begin(), r.end(), I{}, std::plus(), std::ranges::ssize);
      };
      Spread d(blocked, full);
      ASSERT_EQ(ozr_cqbx_lp64_create_pattern_for_metis_omp(&d), 0);
      d.expect_graph(graph_of(blocked));
      // Both sides count even if half is stored: one point of two unknowns stores 3 entries, yet
      // full_ptr has to end at 4.
      EXPECT_EQ(d.full_ptr[d.n], stored(blocked));

      d.params[OZR_SOLVER_BLOCKS] = -100;
      ASSERT_EQ(ozr_cqbx_lp64_create_vbsr_omp(&d), 0);
      d.expect_graph(graph_of(rows));
      EXPECT_EQ(d.full_ptr[d.n], stored(rows));
      // After the block call n counts blocks, while n_point still counts single rows.
      for (I row = 0; row < d.n_point; ++row) EXPECT_EQ(d.row_block[row], row / shape.unknowns);
      for (I i = 0; full && i < d.nrows_local; ++i)
        EXPECT_TRUE(std::ranges::equal(std::span(&d.block_ja[d.block_ia[i]], &d.block_ja[d.block_ia[i + 1]]),
                                       rows[d.first_row + i]));
    }
}

TEST(ClusterOrdering, DissectsAGrid) {
  const Rows rows = rows_of({60, 60}), graph = graph_of(rows);
  Spread d(rows, false);
  const std::vector<I> tree = d.order(3);
  EXPECT_EQ(std::reduce(tree.begin(), tree.end()), d.n);
  // A straight cut through 60 by 60 points takes 60 of them; a quarter more or less is allowed.
  EXPECT_TRUE(tree[6] >= 45 && tree[6] <= 75) << tree[6];
  // The lower half ends before the upper one begins, and only the last separator joins them.
  const I lower = tree[0] + tree[1] + tree[4], both = d.n - tree[6];
  EXPECT_NEAR(lower, both / 2, both / 10);
  for (I v = 0; v < d.n; ++v)
    for (const I u : graph[v]) EXPECT_FALSE(d.perm[v] < lower && d.perm[u] >= lower && d.perm[u] < both);
  EXPECT_LT(fill(graph, d.perm.data()), 80'000);  // the band has 212 000
}

// None of these contracts or cuts well.
TEST(ClusterOrdering, EndsSoonOnAwkwardGraphs) {
  const struct {
    I n;
    bool (*linked)(I, I);
    int64_t most_fill;
  } cases[] = {{1, [](I, I) { return false; }, 0},
               {30000, [](I, I) { return false; }, 0},
               {30000, [](I i, I j) { return i == 0; }, 29999},
               {30000, [](I i, I j) { return j == i + 1 && i % 3 < 2; }, 20000},
               {10000, [](I i, I j) { return j == i + 1; }, 20000},
               {60, [](I, I) { return true; }, 1770}};
  for (const auto& [n, linked, most_fill] : cases) {
    Rows rows(n);
    // Only row 0 looks at all columns, as the star needs; the others look 59 ahead, so that 30000
    // rows stay cheap.
    for (I i = 0; i < n; ++i)
      for (I j = i; j < n && (i == 0 || j < i + 60); ++j)
        if (j == i || linked(i, j)) rows[i].insert(j);
    Spread d(rows, false);
    const std::vector<I> tree = d.order(2);
    EXPECT_EQ(std::reduce(tree.begin(), tree.end()), n);
    // The star and the chains of three have orders without fill, so their limits are their links,
    // 29999 and 10000 * 2. The long path may gain about one entry a row, and 60 rows that are all
    // linked give 60 * 59 / 2 = 1770 in any order.
    EXPECT_LE(fill(graph_of(rows), d.perm.data()), most_fill) << n;
  }
}

TEST(ClusterOrdering, FailsOnAllRanksWhenOneHasNoMemory) {
  const Rows rows = rows_of({4, 3, 1, 2}, true);
  auto& switches = *ozr_core_switches();
  const int64_t before = switches.live_blocks;
  for (int64_t k = 1, left = 0; left == 0; k += k < 70 ? 1 : 9) {
    Spread d(rows, true);
    d.params[OZR_SOLVER_BLOCKS] = -100;
    I tree[2];
    switches.fail_allocation = world().rank() == world().size() / 3 ? k : 0;
    int status = ozr_cqbx_lp64_create_pattern_for_metis_omp(&d);
    // All ranks have to go on or stop together, which is why a failure on one must give every rank
    // the same status.
    if (status == 0) status = ozr_cqbx_lp64_create_vbsr_omp(&d);
    if (status == 0) status = ozr_cqbx_lp64_my_metis_omp(&d, tree);
    // Reads the rest and switches failing off in one step. A rest above 0 means that the k-th
    // allocation wasn't reached.
    left = world().all_reduce(std::max<int64_t>(switches.fail_allocation.exchange(0), 0));
    ASSERT_EQ(world().all_reduce(status), status * world().size()) << k;
    ASSERT_EQ(status == 0, left > 0) << k;
  }
  EXPECT_EQ(switches.live_blocks, before);
}

}  // namespace
}  // namespace ozr::test
