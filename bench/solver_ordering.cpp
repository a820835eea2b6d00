// The fill-reducing ordering: its time, and the size and cost of the Cholesky factor that it leads to.
#include "core/solver/ordering/threaded.h"
#include "solver_ordering/graphs.h"
#include "support.h"

namespace {

using namespace ozr;

// make is a plain function pointer, so the table costs nothing at start and a graph is built only
// when its benchmark runs.
struct Shape {
  const char* name;
  test::Lists (*make)();
};

const Shape shapes[] = {
    {"cube_48", [] { return test::grid(48, 48); }},           {"cube_60", [] { return test::grid(60, 60); }},
    {"cube_64", [] { return test::grid(64, 64); }},           {"plate_1000", [] { return test::grid(1000, 1); }},
    {"solid_32", [] { return test::grid(32, 32, true, 3); }}, {"cloud_2d_500", [] { return test::cloud(500, 1); }},
    {"cloud_3d_50", [] { return test::cloud(50, 50); }}};

// Building the graph and counting the fill stay outside the timed loop. The loop times the
// ordering alone, which writes the permutation and its inverse.
void run(benchmark::State& state, const Shape& shape) {
  const test::Lists graph = shape.make();
  test::Adjacency<int32_t> a(graph);
  std::vector<int32_t> perm(a.n), iperm(a.n);
  for (auto _ : state)
    if (!solver::fill_reducing_order(a.n, a.xadj.data(), a.adjncy.data(), 0, perm.data(), iperm.data(), state.range(0)))
      return state.SkipWithError("no memory");
  // The counters describe the ordering from the last iteration, since perm and iperm are
  // overwritten each time.
  const test::Fill fill = test::fill_of(graph, iperm);
  state.counters["entries"] = fill.entries;
  state.counters["operations"] = fill.operations;
}

}  // namespace

int main(int argc, char** argv) { bench::run_all(argc, argv, shapes, run); }
