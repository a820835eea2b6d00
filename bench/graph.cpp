// Graph products on a random power-law graph of 2^20 vertices and 16 million edges.
#include <algorithm>
#include <cmath>
#include <random>

#include "bench/support.h"
#include "core/graph/balance.h"
#include "ozr/graph.h"

namespace {

constexpr int64_t vertices = 1 << 20, edges = 16'000'000;

// Undirected, without loops or double edges, every vertex with an edge: both ends of an edge are drawn with a
// chance that falls with the vertex's rank, and ranks are scattered over the vertices.
struct PowerLawGraph {
  std::vector<int64_t> start = std::vector<int64_t>(vertices + 1);
  std::vector<int32_t> neighbour;
  std::vector<float> weight;

  PowerLawGraph() {
    std::mt19937_64 generator(1);
    std::vector<int32_t> vertex_of_rank(vertices);
    for (int64_t i = 0; i < vertices; ++i) vertex_of_rank[i] = static_cast<int32_t>(i);
    std::shuffle(vertex_of_rank.begin(), vertex_of_rank.end(), generator);
    std::uniform_real_distribution<double> chance(0, 1);
    const auto draw = [&] { return vertex_of_rank[static_cast<int64_t>(vertices * std::pow(chance(generator), 2))]; };
    std::vector<uint64_t> pairs;
    const auto join = [&](uint64_t a, uint64_t b) {
      if (a == b) return;
      pairs.push_back(a << 32 | b);
      pairs.push_back(b << 32 | a);
    };
    for (int64_t v = 0; v < vertices; ++v) join(v, draw());
    while (static_cast<int64_t>(pairs.size()) < edges + edges / 100) join(draw(), draw());
    std::sort(pairs.begin(), pairs.end());
    pairs.erase(std::unique(pairs.begin(), pairs.end()), pairs.end());
    for (const uint64_t pair : pairs) {
      ++start[(pair >> 32) + 1];
      neighbour.push_back(static_cast<int32_t>(pair));
    }
    for (int64_t v = 0; v < vertices; ++v) start[v + 1] += start[v];
    weight.assign(neighbour.size(), 0.5f);
  }
  int64_t count() const { return static_cast<int64_t>(neighbour.size()); }
};

PowerLawGraph& graph() {
  static PowerLawGraph one;
  return one;
}

// Bytes a second count the matrix once and both vectors once; `of_triad` compares them with plain memory traffic.
void matrix_times_dense_vector(benchmark::State& state) {
  PowerLawGraph& g = graph();
  std::vector<float> x(vertices, 1), y(vertices);
  const ozr::bench::Threads use(static_cast<int>(state.range(0)));
  graph_matrix_handle* a;
  graph_vector_handle *vx, *vy;
  ozr_graph_matrix_create_internal(&a);
  ozr_graph_vector_create_internal(&vx);
  ozr_graph_vector_create_internal(&vy);
  ozr_graph_matrix_set_csr_internal(a, vertices, vertices, g.start.data(), OZR_GRAPH_INDEX64, g.neighbour.data(),
                                    OZR_GRAPH_INDEX32, g.weight.data(), OZR_GRAPH_FP32);
  ozr_graph_vector_set_dense_internal(vx, vertices, x.data(), OZR_GRAPH_FP32);
  ozr_graph_vector_set_dense_internal(vy, vertices, y.data(), OZR_GRAPH_FP32);
  if (state.range(1)) ozr_graph_optimize_mxv_internal(a);
  for (auto _ : state)
    if (ozr_graph_mxv_internal(vy, nullptr, 0, OZR_GRAPH_PLUS_TIMES_FP32, a, vx, nullptr, 0, 0) != 0)
      state.SkipWithError("the product failed");
  const double bytes = 8.0 * g.count() + 16.0 * vertices;
  state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * bytes));
  static const double triad = ozr::bench::triad_rate();
  state.counters["of_triad"] =
      benchmark::Counter(bytes / triad, benchmark::Counter::kIsIterationInvariantRate);
  ozr_graph_vector_destroy_internal(&vy);
  ozr_graph_vector_destroy_internal(&vx);
  ozr_graph_matrix_destroy_internal(&a);
}
BENCHMARK(matrix_times_dense_vector)
    ->ArgNames({"threads", "optimized"})
    ->ArgsProduct({{1, ozr::bench::all_cores()}, {0, 1}})
    ->UseRealTime();

}  // namespace

BENCHMARK_MAIN();
