// Joins neighbouring rows that are alike into blocks, and replaces the graph in the record by that of the blocks.
// For one process, which holds all rows.
#include "solver/analysis/row_blocks.h"

#include "core/solver/threaded/analysis.h"

namespace ozr::solver {
namespace {

// The loop that copies the block starts goes parallel above this share: with 8 threads, 40000
// blocks give 5000 each and stay serial, 40008 give 5001 and use the team.
constexpr int64_t serial_rows_a_thread = 5000;

template <class I>
int32_t make_row_blocks(PatternData<I>& d) {
  for (Array<I>* work : {&d.fill_count, &d.work_1, &d.work_2, &d.work_3}) work->release();
  const I n = d.n;
  const Graph<I> graph{n, d.graph_xadj.data(), d.graph_adjncy.data()};
  RowBlocks<I> b;
  auto& [labels, first, displs, graph_ptr, full_ptr, of_graph, of_matrix] = b;
  if (!labels.take(d, n)) return OZR_SOLVER_NO_MEMORY;
  // The test looks at row - 1, so it has a meaning from row 1 on only.
  const I blocks = label_rows(n, n < d.nthreads ? 1 : d.nthreads, labels.data(),
                              [&](int64_t row) { return joins_row_above(d, row, graph[row - 1], graph[row]); });
  if (!first.take(d, blocks + 1, n) || !displs.take(d, 2, 0) || !graph_ptr.take(d, blocks + 1) ||
      !full_ptr.take(d, blocks + 1))
    return OZR_SOLVER_NO_MEMORY;
  // Going down, the lowest row of a block is written last and stays: labels 0, 0, 1 give first =
  // 0, 2, then n = 3 from the fill.
  for (I row = n - 1; row >= 0; --row) first[labels[row]] = row;
  displs[1] = blocks;

  const auto rows_of = [&](I block, auto&& visit) {
    for (I row = first[block]; row < first[block + 1]; ++row) visit(row);
  };
  if (!quotient(d, graph, labels.data(), blocks, rows_of, Loops::dropped, of_graph)) return no_memory_for_pattern;
  if (d.full_storage &&
      !quotient(d, Graph<I>{n, d.ia.data(), d.ja.data()}, labels.data(), blocks, rows_of, Loops::kept, of_matrix))
    return no_memory_for_pattern;
  for_blocks(blocks / d.nthreads > serial_rows_a_thread ? d.nthreads : 1, blocks + 1, [&](int64_t k) {
    graph_ptr[k] = of_graph.starts[k];
    // The graph has no loops, so each earlier block row adds one diagonal block: starts 0, 2, 3
    // become 0, 3, 5.
    full_ptr[k] = d.full_storage ? of_matrix.starts[k] : of_graph.starts[k] + k;
  });

  // Comes last, so that a failed allocation leaves the graph of the rows in the record.
  install(d, std::move(b));
  return 0;
}

}  // namespace

#define EXPORT(b, I, R) \
  int32_t threaded::ozr_qbx_##b##qbx_create_vbsr_omp(PatternData<I>* data) { return make_row_blocks(*data); }
OZR_FOR_SOLVER(EXPORT)

}  // namespace ozr::solver
