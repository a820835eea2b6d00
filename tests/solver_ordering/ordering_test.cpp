// The fill-reducing ordering: its results for graphs of all shapes, its options, teams and failures.
#include <set>
#include <thread>

#include "solver/ordering/dissection.h"
#include "solver_ordering/graphs.h"
#include "support/run.h"

namespace ozr::test {
namespace {

using namespace solver;
using namespace solver::ordering;

// Checks the ordering by calling it on graphs of known shape and testing what comes back: that it
// is a permutation, that separators separate, that fill stays under a limit, and that failures are
// reported. Many tests go through Result, which makes one whole call with the options of a Wish;
// comparing two Results shows whether threads or index base had an influence. Others call single
// steps directly, such as the cut or the dissection.
struct Wish {
  int threads = 1, domains = 4, flags = ordering_flag::compress, prune = -1, base = 0, debug = 0;
};

template <class I = int32_t>
struct Result {
  std::vector<I> perm, iperm, ranges;
  I domains, status = 0;

  Result(const Lists& lists, Wish wish) : perm(lists.size()), iperm(perm), ranges(64), domains(wish.domains) {
    const Adjacency<I> given(lists, wish.base);
    Adjacency<I> a = given;
    const I options[] = {1, 3, 1, 2, wish.debug, wish.flags, wish.prune, 0}, base = wish.base, threads = wish.threads;
    threaded::nodend(OrderingArguments<I>{&a.n, a.xadj.data(), a.adjncy.data(), &base, options, perm.data(),
                                          iperm.data(), &threads, ranges.data(), &domains, &status});
    EXPECT_TRUE(a.xadj == given.xadj && a.adjncy == given.adjncy);
    // The call may change domains: the tests expect a wish for 3 to come back as 4, and 0 as 1. A
    // domain takes two rows of two entries, so the 64 entries do for 16 domains.
    ranges.resize(4 * domains);
    // Back to base 0, unused rows included, which lets results of different bases compare equal.
    for (auto* array : {&perm, &iperm, &ranges})
      for (I& entry : *array) entry -= base;
  }
  bool operator==(const Result&) const = default;

  // The casts turn negative entries into huge ones, which fail the range check before they can
  // index. If iperm undoes perm at all positions, no vertex occurs twice.
  bool is_permutation() const {
    for (size_t k = 0; k < perm.size(); ++k)
      if (size_t(perm[k]) >= perm.size() || size_t(iperm[perm[k]]) != k) return false;
    return status == 0;
  }
};

Lists clique(int n) {
  Lists g;
  while (g.size() < n) g.add_hub();
  return g;
}

Lists pieces() {
  return grid(20, 1).add_piece(Lists(30)).add_piece(clique(25)).add_piece(grid(9, 9)).add_piece(grid(17, 1));
}

template <class I>
class OrderingOf : public ::testing::Test {};
using Indices = ::testing::Types<int32_t, int64_t>;
TYPED_TEST_SUITE(OrderingOf, Indices);

TYPED_TEST(OrderingOf, AnyGraphGetsOnePermutationWhateverTheTeamAndBase) {
  Lists loops = grid(30, 1);
  for (int v = 0; v < loops.size(); ++v) loops.of[v].push_back(v);
  const Lists graphs[] = {Lists(0),
                          Lists(1),
                          Lists(6000),
                          clique(2),
                          clique(450),
                          pieces(),
                          loops,
                          cloud(12, 12),
                          Lists(900).add_hub(),
                          grid(6, 6, true, 3).add_hub()};
  for (const Lists& g : graphs)
    for (Wish wish : {Wish{}, Wish{.flags = 0}, Wish{.prune = 30}, Wish{.flags = 3}}) {
      SCOPED_TRACE(testing::Message() << "n " << g.size() << ", flags " << wish.flags << ", prune " << wish.prune);
      const Result<TypeParam> alone(g, wish);
      EXPECT_TRUE(alone.is_permutation());
      wish.threads = 8, wish.base = 1;
      EXPECT_TRUE(alone == Result<TypeParam>(g, wish));
    }
}

TEST(Ordering, CrewsShortTeamsAndCallsSideBySideChangeNothing) {
  const Lists g = cloud(265, 1);  // large enough for every shared loop
  const Result alone(g, {});
  ASSERT_TRUE(alone.is_permutation());
  for (const int granted : {3, 8}) {
    const Switch limit(&core::Switches::team_limit, granted);
    const Road groups("ordering.groups");
    // Declared last, the thread is joined before limit and groups go, so both calls run under the
    // same limit.
    const std::jthread beside([&] { EXPECT_TRUE(alone == Result(g, {.threads = 8})); });
    EXPECT_TRUE(alone == Result(g, {.threads = 8}));
    EXPECT_GT(groups.runs(), 0);
  }
  for (const int granted : {1, 130}) {
    const Switch limit(&core::Switches::team_limit, granted);
    EXPECT_TRUE(Result(pieces(), {}) == Result(pieces(), {.threads = 130}));
  }
}

TEST(Ordering, RangesTileTheOrderAndSeparatorsSeparate) {
  const std::pair<Lists, Wish> cases[] = {{grid(14, 14), {.threads = 8}},
                                          {cloud(50, 1), {.domains = 3}},
                                          {grid(11, 11, true, 3), {.threads = 2}},
                                          {grid(40, 1).add_hub(), {.prune = 200}},
                                          {Lists(2000).add_hub(), {.prune = 200}}};
  for (const auto& [g, wish] : cases) {
    const Result r(g, wish);
    ASSERT_EQ(r.domains, 4);
    // Eight rows for four domains: 0 to 3 are the domains, 6 separates 0 from 1, 7 separates 2
    // from 3, 5 is the root and 4 is unused.
    constexpr int root = 5, parent[] = {6, 6, 7, 7, -1, -1, root, root};
    std::vector<int> row_at;
    for (const int row : {0, 1, 6, 2, 3, 7, root}) {
      // An empty row has its low end above its high end and takes no positions. The others must
      // follow one another without a gap; row_at then gives the row of a position.
      if (r.ranges[2 * row] > r.ranges[2 * row + 1]) continue;
      ASSERT_EQ(r.ranges[2 * row], std::ssize(row_at)) << "row " << row;
      row_at.resize(r.ranges[2 * row + 1] + 1, row);
    }
    ASSERT_EQ(std::ssize(row_at), g.size());
    for (int v = 0; v < g.size(); ++v)
      for (const int u : g.of[v]) {
        // An edge is tested from its earlier end only, since both lists hold it. The later end may
        // lie in the same row or in a separator above: rows 0 and 6 may touch, rows 0 and 1 or 0
        // and 7 may not.
        const int low = row_at[r.iperm[v]], high = row_at[r.iperm[u]];
        ASSERT_TRUE(r.iperm[u] < r.iperm[v] || high == low || high == parent[low] || high == root);
      }
  }
}

TEST(Ordering, SmallPartsStandInTheirSeparatorRowsAndLeaveTheDomainsEmpty) {
  Lists path(101);
  for (int v = 0; v < 100; ++v) path.join(v, v + 1);
  // One vertex cuts the path of 101 into halves of 50. The halves fill rows 6 and 7 with positions
  // 0 to 49 and 50 to 99, the cut has position 100 in row 5, and the domain rows stay empty as 1,
  // 0.
  EXPECT_EQ(Result(path, {}).ranges, (std::vector{1, 0, 1, 0, 1, 0, 1, 0, -1, -1, 100, 100, 0, 49, 50, 99}));
  EXPECT_EQ(Result(path, {.domains = 0}).ranges, (std::vector{0, 100, -1, -1}));
}

// A grid with equations that each join five points anywhere.
Lists grid_with_far_links(int length, int links) {
  // The links are vertices too, numbered after the points. The set keeps their five ends distinct,
  // so length must be at least 3, or the loop below would not end.
  Lists g = grid(length, 1).add_piece(Lists(links));
  std::mt19937 random(1);
  const int points = length * length;
  for (int link = 0; link < links; ++link) {
    std::set<int> ends;
    while (ends.size() < 5) ends.insert(random() % points);
    for (const int end : ends) g.join(points + link, end);
  }
  return g;
}

// Each vertex hangs on an earlier one, and some are joined again.
Lists network(int n, int more) {
  Lists g(n);
  std::mt19937 random(1);
  std::set<std::pair<int, int>> edges;
  for (int v = 1; v < n; ++v) edges.emplace(random() % v, v);
  // The loop above gave a tree of n - 1 edges, and the set drops repeats, so the number added is
  // exact. That many free pairs must exist, or this would not end.
  while (std::ssize(edges) < n - 1 + more)
    if (const int u = random() % n, v = random() % n; u < v) edges.emplace(u, v);
  for (const auto& [u, v] : edges) g.join(u, v);
  return g;
}

TYPED_TEST(OrderingOf, VerticesWithFewNeighboursComeFirst) {
  using I = TypeParam;
  core::Switches& switches = *ozr_core_switches();
  const Lists ring_and_rest = Lists(network(3, 0)).add_piece(clique(4)).add_piece(clique(8)).add_piece(Lists(9));
  for (const Lists& g : {Lists(5), network(300, 0).add_hub(), network(700, 200), ring_and_rest})
    for (const I base : {0, 1})
      for (int failing = 0; failing < 30; ++failing) {
        Adjacency<I> a(g, base);
        std::vector<I> perm(a.n), iperm(a.n);
        const Switch fail(&core::Switches::fail_allocation, failing);
        const bool done =
            fill_reducing_order<I>(a.n, a.xadj.data(), a.adjncy.data(), base, perm.data(), iperm.data(), 2);
        // The switch counts down. If it is still above 0 after the call, the chosen allocation was
        // not reached and the order must be done; otherwise the call must report the failure. With
        // failing at 0 none is set.
        ASSERT_EQ(done, failing == 0 || switches.fail_allocation > 0);
        for (I k = 0; done && k < a.n; ++k) ASSERT_EQ(iperm[perm[k] - base], k + base);
      }
}

TEST(Ordering, FillStaysLow) {
  std::vector<int32_t> natural(100);
  std::iota(natural.begin(), natural.end(), 0);
  // Columns 0 to 8 hold 3 to 11 entries, 63 together, the next 81 hold 11 each, and the last ten
  // hold 10 down to 1, or 55: 1009 in all. This checks fill_of before the limits below rely on it.
  ASSERT_EQ(fill_of(grid(10, 1), natural).entries, 19 + 90 * 11);  // the band

  const std::pair<Lists, double> cases[] = {{grid(30, 30), 3.4e6},        {grid(150, 1), 4.6e5},
                                            {cloud(22, 22), 1.5e6},       {grid(12, 12, true, 3), 1.4e6},
                                            {grid(60, 1).add_hub(), 6e4}, {grid_with_far_links(300, 2500), 1.5e7},
                                            {network(6000, 1500), 1.2e5}};
  for (const auto& [g, most] : cases) {
    Adjacency<int32_t> a(g);
    std::vector<int32_t> perm(a.n), iperm(a.n);
    ASSERT_TRUE(fill_reducing_order(a.n, a.xadj.data(), a.adjncy.data(), 0, perm.data(), iperm.data(), 2));
    // fill_of wants the position of a vertex, which is iperm and not perm.
    EXPECT_LT(fill_of(g, iperm).entries, most);
  }
}

TEST(Ordering, TwinsStayTogetherAndDenseVerticesComeLast) {
  const Result solid(grid(7, 7, true, 3), {});
  // The three unknowns of a point have the same neighbours apart from one another. Their positions
  // must follow that of the first, v - v % 3, in turn.
  for (size_t v = 0; v < solid.perm.size(); ++v) ASSERT_EQ(solid.iperm[v], solid.iperm[v - v % 3] + v % 3);
  // Vertex 502 is the hub of the 500 lone vertices: two vertices come before that piece, and the
  // hub is its last.
  const Result hub(Lists(1).add_hub().add_piece(Lists(500).add_hub()).add_piece(grid(40, 1)), {.prune = 200});
  EXPECT_EQ(hub.perm.back(), 502);
}

TEST(Ordering, ComponentsAreOrderedOneAfterTheOther) {
  const Result r(grid(50, 1).add_piece(grid(15, 1)), {.domains = 1, .flags = ordering_flag::by_components});
  // The smaller grid has vertices 2500 to 2724. A spread of 224 means that its 225 positions have
  // no gap; it may stand before or after the larger grid.
  const auto [first, last] = std::minmax_element(r.iperm.begin() + 2500, r.iperm.end());
  EXPECT_TRUE(*last - *first == 224 && (*first == 0 || *first == 2500));
  EXPECT_EQ(r.ranges, (std::vector{0, 2724, -1, -1}));
}

TEST(Ordering, PrintsItsTimeOnRequest) {
  testing::internal::CaptureStdout();
  Result(grid(5, 5), {.debug = ordering_flag::timings});
  EXPECT_TRUE(testing::internal::GetCapturedStdout().starts_with("Ordering: "));
}

TEST(Ordering, AnyFailedAllocationIsReportedAndLeavesNothingBehind) {
  core::Switches& switches = *ozr_core_switches();
  const std::tuple<Lists, Wish, int> cases[] = {{grid(30, 1, true, 2), {.threads = 4, .base = 1}, 1},
                                                {pieces(), {.flags = ordering_flag::by_components, .prune = 30}, 1},
                                                {grid(18, 18), {.threads = 4, .flags = 0}, 3}};
  for (const auto& [g, wish, step] : cases)
    for (int failing = 1; failing < 100; failing += step) {
      // Read anew in each round: after the call, failed or not, as many blocks must be alive as
      // before it.
      const int64_t held = switches.live_blocks;
      const Switch fail(&core::Switches::fail_allocation, failing);
      const Result r(g, wish);
      ASSERT_EQ(switches.live_blocks, held);
      ASSERT_TRUE(switches.fail_allocation > 0 ? r.is_permutation() : r.status != 0) << failing;
    }
}

// Returns void, as the ASSERT macros need. An edge is in both lists, so testing one direction
// finds it. Both parts must hold more than a third of the vertices.
void expect_separated(const Lists& g, const Side* side, int most_in_separator) {
  for (int v = 0; v < g.size(); ++v)
    for (const int u : g.of[v]) ASSERT_FALSE(side[v] == part0 && side[u] == part1);
  EXPECT_LE(std::count(side, side + g.size(), separator), most_in_separator);
  for (const Side part : {part0, part1}) EXPECT_GT(std::count(side, side + g.size(), part), g.size() / 3);
}

TEST(Bisection, CutsAGridByNoMoreThanALine) {
  const Lists g = grid(40, 1, true);
  const Adjacency<int64_t> a(g);
  std::vector<Side> side(a.n);
  ASSERT_TRUE(find_separator<int64_t>({a.n, a.xadj.data(), a.adjncy.data()}, side.data()));
  expect_separated(g, side.data(), 40);
}

TEST(Bisection, CoversAnEdgeCutWithTheFewestVertices) {
  Lists g(12);  // 0 to 5 against 6 to 11: a star on each side, and a path whose matching needs a second thought
  for (const auto& [u, v] : {std::pair{0, 6}, {0, 7}, {1, 8}, {2, 8}, {3, 9}, {3, 10}, {4, 9}}) g.join(u, v);
  const Adjacency<int32_t> a(g);
  OwnedGraph graph;
  OwnedControl control;
  ASSERT_TRUE(setup_graph<int32_t>(graph, {a.n, a.xadj.data(), a.adjncy.data()}) && allocate_workspace(control, graph));
  for (int v = 0; v < 12; ++v) graph.side[v] = v < 6 ? part0 : part1;
  ASSERT_TRUE(min_cover_separator(control, graph));
  // Vertices 0 and 8 cover the stars. The path 10, 3, 9, 4 needs two more: a matching that begins
  // with 3 to 9 has to change to 3 to 10 and 4 to 9 to show it. Vertices 5 and 11 have no edge and
  // stay out.
  EXPECT_EQ(std::vector(graph.separator_list, graph.separator_list + graph.separator_size), (std::vector{0, 3, 4, 8}));
}

TEST(Dissection, NestedRegionsGiveTheSerialOrderWithEitherKindOfSeparator) {
  const Lists g = cloud(14, 14);
  const Adjacency<int64_t> a(g);
  const auto order = [&](Operation operation, int budget) {
    OwnedGraph graph;
    OwnedControl control;
    control.operation = operation;
    EXPECT_TRUE(setup_graph<int64_t>(graph, {a.n, a.xadj.data(), a.adjncy.data()}) &&
                allocate_workspace(control, graph));
    std::vector<int64_t> ordering(a.n, -1), ranges(16, -1);
    int64_t status = 0;
    ozr_qbx_metis_mlevelnesteddissection_quorbex(&control, &graph, ordering.data(), usual_imbalance, a.n, ranges.data(),
                                                 0, 4, 1, budget, 4, &status);
    EXPECT_EQ(status, 0);
    return std::pair{ordering, ranges};
  };
  const double usual = fill_of(g, Result(g, {}).iperm).entries;
  for (const Operation operation : {Operation::vertex_separator, Operation::edge_cut_and_cover}) {
    const Road nested("ordering.nested");
    const auto serial = order(operation, 1);
    EXPECT_TRUE(serial == order(operation, 6));
    EXPECT_EQ(nested.runs(), 3);
    EXPECT_LT(fill_of(g, serial.first).entries, 1.1 * usual);
  }
}

}  // namespace
}  // namespace ozr::test
