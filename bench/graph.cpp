// Graph products on a random power-law graph of 2^20 vertices and 16 million edges.
#include "tests/support/graph.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <random>

#include "bench/support.h"

namespace {

// `edges` counts stored entries, and each undirected edge is stored from both ends, so 16 million
// entries are about 8 million edges.
constexpr int64_t vertices = 1 << 20, edges = 16'000'000;

// Undirected, without loops or double edges, every vertex with an edge: both ends of an edge are drawn with a
// chance that falls with the vertex's rank, and ranks are scattered over the vertices.
struct PowerLawGraph {
  // Compressed rows: the neighbours of v are at start[v] up to but not including start[v + 1],
  // which takes one element more than there are vertices.
  std::vector<int64_t> start = std::vector<int64_t>(vertices + 1);
  std::vector<int32_t> neighbour;
  std::vector<float> weight;

  // Draws pairs, sorts them, drops the doubles and packs the rest into rows. The fixed seed makes
  // the same graph in each run of the program.
  PowerLawGraph() {
    std::mt19937_64 generator(1);
    std::vector<int32_t> vertex_of_rank(vertices);
    for (int64_t i = 0; i < vertices; ++i) vertex_of_rank[i] = static_cast<int32_t>(i);
    std::shuffle(vertex_of_rank.begin(), vertex_of_rank.end(), generator);
    std::uniform_real_distribution<double> chance(0, 1);
    // Squaring the chance favours low ranks: a draw falls below rank r with probability sqrt(r /
    // vertices), so the first quarter of the ranks gets half of the draws. A chance below 1 keeps
    // the index within the table.
    const auto draw = [&] { return vertex_of_rank[static_cast<int64_t>(vertices * std::pow(chance(generator), 2))]; };
    std::vector<uint64_t> pairs;
    const auto join = [&](uint64_t a, uint64_t b) {
      if (a == b) return;
      // The row goes into the high 32 bits and the neighbour into the low ones, so that plain
      // sorting orders by row and then by neighbour. Storing both directions keeps the matrix
      // symmetric.
      pairs.push_back(a << 32 | b);
      pairs.push_back(b << 32 | a);
    };
    for (int64_t v = 0; v < vertices; ++v) join(v, draw());
    while (static_cast<int64_t>(pairs.size()) < edges + edges / 100) join(draw(), draw());
    // Equal pairs must be adjacent for unique to find them. The drawing went one percent beyond
    // `edges` to allow for the pairs that vanish here; count() tells how many are left.
    std::sort(pairs.begin(), pairs.end());
    pairs.erase(std::unique(pairs.begin(), pairs.end()), pairs.end());
    for (const uint64_t pair : pairs) {
      // Counting a row one place further on lets the sum below turn counts into starts: rows of 2,
      // 0 and 3 entries are counted as 0, 2, 0, 3 and become 0, 2, 2, 5.
      ++start[(pair >> 32) + 1];
      // The cast keeps the low 32 bits, the neighbour. Each row comes out in ascending order,
      // which count_triangles relies on.
      neighbour.push_back(static_cast<int32_t>(pair));
    }
    for (int64_t v = 0; v < vertices; ++v) start[v + 1] += start[v];
    weight.assign(neighbour.size(), 0.5f);
  }
  int64_t count() const { return static_cast<int64_t>(neighbour.size()); }
};

// Built at the first call and shared by all benchmarks here. They call it before their timed
// loops, so the building is not measured.
PowerLawGraph& graph() {
  static PowerLawGraph one;
  return one;
}

using ozr::test::Descriptor, ozr::test::Matrix, ozr::test::Vector;

// The same arrays would describe the transpose too, since the graph is symmetric; a product from
// either side follows the same edges.
void give_rows(const Matrix& a, PowerLawGraph& g) {
  ozr_graph_matrix_set_csr_internal(a, vertices, vertices, g.start.data(), OZR_GRAPH_INDEX64, g.neighbour.data(),
                                    OZR_GRAPH_INDEX32, g.weight.data(), OZR_GRAPH_FP32);
}

// Bytes a second count the matrix once and both vectors once. `of_triad` compares the best run with the best that
// plain memory traffic gives, so that other work on the machine counts less.
void matrix_times_dense_vector(benchmark::State& state) {
  PowerLawGraph& g = graph();
  std::vector<float> x(vertices, 1), y(vertices);
  const ozr::bench::Threads use(static_cast<int>(state.range(0)));
  const Matrix a;
  const Vector vx, vy;
  give_rows(a, g);
  ozr_graph_vector_set_dense_internal(vx, vertices, x.data(), OZR_GRAPH_FP32);
  ozr_graph_vector_set_dense_internal(vy, vertices, y.data(), OZR_GRAPH_FP32);
  // The second argument of the benchmark chooses whether the matrix is prepared first. That
  // preparation is outside the timed loop.
  if (state.range(1)) ozr_graph_optimize_mxv_internal(a);
  const auto product = [&] {
    if (ozr_graph_mxv_internal(vy, nullptr, 0, OZR_GRAPH_PLUS_TIMES_FP32, a, vx, nullptr, 0, 0) != 0)
      state.SkipWithError("the product failed");
  };
  // Larger than any real time, so the first run replaces it.
  double best = 1e300;
  for (auto _ : state) ozr::bench::timed(product, best);
  // An entry takes 8 bytes, 4 for the index and 4 for the weight. A vertex takes 16: 8 for its row
  // start and 4 in each of the two vectors.
  const double bytes = 8.0 * g.count() + 16.0 * vertices;
  state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * bytes));
  state.counters["of_triad"] = bytes / best / ozr::bench::memory_rate();
}
BENCHMARK(matrix_times_dense_vector)
    ->ArgNames({"threads", "optimized"})
    ->ArgsProduct({{1, ozr::bench::all_cores()}, {0, 1}})
    ->UseRealTime();

// The rate is edges a run times runs over time; each caller decides which edges count.
void count_edges(benchmark::State& state, int64_t edges_a_run) {
  state.counters["edges"] =
      benchmark::Counter(static_cast<double>(edges_a_run), benchmark::Counter::kIsIterationInvariantRate);
}

// From one vertex to all that can be reached, a level a product.
void breadth_first_search(benchmark::State& state) {
  PowerLawGraph& g = graph();
  const Matrix a;
  give_rows(a, g);
  // These bytes are the mask's values. The mask is set up once, and the search relies on each
  // product seeing what was written here since the last one.
  std::vector<uint8_t> visited(vertices);
  const Vector mask;
  ozr_graph_vector_set_dense_internal(mask, vertices, visited.data(), OZR_GRAPH_BOOL);
  const Descriptor unvisited;
  // The complement lets a product deliver only vertices whose byte is still 0.
  ozr_graph_descriptor_set_field_internal(unvisited, OZR_GRAPH_MASK, OZR_GRAPH_COMPLEMENT);
  int64_t levels = 0, reached = 0;
  for (auto _ : state) {
    std::fill(visited.begin(), visited.end(), 0);
    int32_t source = 0;
    float any = 1;
    visited[source] = 1;
    const Vector first, next;
    ozr_graph_vector_set_sparse_internal(first, vertices, 1, &source, OZR_GRAPH_INDEX32, &any, OZR_GRAPH_FP32);
    // The first product reads `first`; from the second level on, `next` is both the input and the
    // output.
    graph_vector_handle* frontier = first;
    int64_t found = 1;
    // `found` starts at 1 for the source, so `reached` includes it. On a path of three vertices,
    // starting at one end, the products find 1, 1 and 0 vertices, which gives levels = 3 and
    // reached = 3.
    for (levels = 0, reached = 0; found > 0; ++levels) {
      reached += found;
      if (ozr_graph_vxm_internal(next, mask, 0, OZR_GRAPH_ANY_PAIR_BOOL, frontier, a, unvisited, 0, 0) != 0) {
        state.SkipWithError("the product failed");
        return;
      }
      void* rows;
      ozr_graph_vector_get_sparse_internal(next, nullptr, &found, &rows, nullptr, nullptr, nullptr);
      // Must come before the next product. Otherwise the symmetric edges would lead back to these
      // vertices, and the search would not end.
      for (int64_t k = 0; k < found; ++k) visited[static_cast<int32_t*>(rows)[k]] = 1;
      frontier = next;
    }
  }
  state.counters["levels"] = static_cast<double>(levels);
  state.counters["reached"] = static_cast<double>(reached);
  // Counts all stored entries for each search, whether or not their vertices were reached.
  count_edges(state, g.count());
}
BENCHMARK(breadth_first_search)->Unit(benchmark::kMillisecond)->UseRealTime();

// Each edge of the lower triangle counts the neighbours that its ends have in common there.
void count_triangles(benchmark::State& state) {
  PowerLawGraph& g = graph();
  std::vector<int64_t> start = {0};
  std::vector<int32_t> neighbour;
  for (int64_t v = 0; v < vertices; ++v) {
    // Stops at the first neighbour that is not below v, which is right only because rows are
    // ascending: row 5 with neighbours 1, 3, 8 keeps 1 and 3. Each undirected edge is thus kept
    // once.
    for (int64_t k = g.start[v]; k < g.start[v + 1] && g.neighbour[k] < v; ++k) neighbour.push_back(g.neighbour[k]);
    start.push_back(static_cast<int64_t>(neighbour.size()));
  }
  const Matrix lower;
  // The weights of the full graph serve here too. There are more than enough of them, and their
  // values do not matter, because the product counts pairs.
  ozr_graph_matrix_set_csr_internal(lower, vertices, vertices, start.data(), OZR_GRAPH_INDEX64, neighbour.data(),
                                    OZR_GRAPH_INDEX32, g.weight.data(), OZR_GRAPH_FP32);
  const Descriptor d;
  ozr_graph_descriptor_set_field_internal(d, OZR_GRAPH_MASK, OZR_GRAPH_STRUCTURE_ONLY);
  // With the second factor transposed, entry (i, j) counts the columns that rows i and j share. A
  // triangle a < b < c is counted once, at entry (c, b) through column a.
  ozr_graph_descriptor_set_field_internal(d, OZR_GRAPH_SECOND_INPUT, OZR_GRAPH_TRANSPOSE);
  const ozr::bench::Threads use(static_cast<int>(state.range(0)));
  int64_t triangles = 0;
  for (auto _ : state) {
    const Matrix c;
    if (ozr_graph_mxm_internal(c, lower, 0, OZR_GRAPH_PLUS_PAIR_INT64, lower, lower, d, 0, 0) != 0) {
      state.SkipWithError("the product failed");
      return;
    }
    int64_t count;
    void* values;
    ozr_graph_matrix_get_property_internal(c, OZR_GRAPH_NNZ, &count);
    ozr_graph_matrix_get_csr_internal(c, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, &values, nullptr);
    // The values belong to c, so they are summed before it goes out of scope at the end of the
    // run. The sum is part of the measured time.
    triangles = std::accumulate(static_cast<int64_t*>(values), static_cast<int64_t*>(values) + count, int64_t{0});
  }
  state.counters["triangles"] = static_cast<double>(triangles);
  // Each undirected edge counts once here, but twice in the breadth-first search, so the two rates
  // are not directly comparable.
  count_edges(state, static_cast<int64_t>(neighbour.size()));
}
BENCHMARK(count_triangles)->Apply(ozr::bench::one_and_all)->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
