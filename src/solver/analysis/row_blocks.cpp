// Joins neighbouring rows that are alike into blocks, and replaces the graph in the record by that of the blocks.
// For one process, which holds all rows.
#include "core/solver/threaded/analysis.h"
#include "solver/analysis/lists.h"

namespace ozr::solver {
namespace {

constexpr int32_t no_memory_for_pattern = -1;
constexpr int64_t serial_rows_a_thread = 5000;

// Columns that rows a and a + 1 share. An entry that joins the two stands for the diagonal entry that the other lacks.
template <class I>
int64_t matches(int64_t a, std::span<const I> upper, std::span<const I> lower) {
  return shared_entries(upper, lower) + std::ranges::binary_search(upper, a + 1) + std::ranges::binary_search(lower, a);
}

template <class I>
bool joins_row_above(const PatternData<I>& d, Graph<I> graph, int64_t row) {
  const std::span<const I> upper = graph[row - 1], lower = graph[row];
  const bool with_marks = d.parameters[OZR_SOLVER_PARTIAL] || d.parameters[OZR_SOLVER_SCHUR];
  if (with_marks && (d.row_marks[row - 1] == 1 || d.row_marks[row] == 1)) return false;
  if (upper.empty() || lower.empty()) return upper.size() == lower.size();
  // In whole numbers, so that a share of exactly so many percent passes.
  const int64_t percent = -std::clamp<int64_t>(d.parameters[OZR_SOLVER_BLOCKS], -101, 0);
  const int64_t shorter = std::min(upper.size(), lower.size()), longer = std::max(upper.size(), lower.size());
  return 100 * shorter >= percent * longer && 100 * matches(row - 1, upper, lower) >= percent * (longer + 1);
}

template <class I>
int32_t make_row_blocks(PatternData<I>& d) {
  for (Array<I>* work : {&d.fill_count, &d.work_1, &d.work_2, &d.work_3}) work->release();
  const I n = d.n;
  const Graph<I> graph{n, d.graph_xadj.data(), d.graph_adjncy.data()};
  Array<I> labels, first, displs, graph_ptr, full_ptr;
  if (!labels.take(d, n)) return OZR_SOLVER_NO_MEMORY;
  const I blocks = label_rows(n, n < d.nthreads ? 1 : d.nthreads, labels.data(),
                              [&](int64_t row) { return joins_row_above(d, graph, row); });
  if (!first.take(d, blocks + 1, n) || !displs.take(d, 2, 0) || !graph_ptr.take(d, blocks + 1) ||
      !full_ptr.take(d, blocks + 1))
    return OZR_SOLVER_NO_MEMORY;
  for (I row = n - 1; row >= 0; --row) first[labels[row]] = row;
  displs[1] = blocks;

  const auto rows_of = [&](I block, auto&& visit) {
    for (I row = first[block]; row < first[block + 1]; ++row) visit(row);
  };
  OwnedGraph<I> of_graph, of_matrix;
  if (!quotient(d, graph, labels.data(), blocks, rows_of, Loops::dropped, of_graph)) return no_memory_for_pattern;
  if (d.full_storage &&
      !quotient(d, Graph<I>{n, d.ia.data(), d.ja.data()}, labels.data(), blocks, rows_of, Loops::kept, of_matrix))
    return no_memory_for_pattern;
  for_blocks(blocks / d.nthreads > serial_rows_a_thread ? d.nthreads : 1, blocks + 1, [&](int64_t b) {
    graph_ptr[b] = of_graph.starts[b];
    full_ptr[b] = d.full_storage ? of_matrix.starts[b] : of_graph.starts[b] + b;
  });

  d.n_point = std::exchange(d.n, blocks);
  d.nrows_local_point = std::exchange(d.nrows_local, blocks);
  d.first_row_point = std::exchange(d.first_row, 0);
  d.last_row_point = std::exchange(d.last_row, blocks - 1);
  d.row_block_displs_point = std::exchange(d.row_block_displs, std::move(displs));
  d.graph_ptr_point = std::exchange(d.graph_ptr, std::move(graph_ptr));
  d.full_ptr_point = std::exchange(d.full_ptr, std::move(full_ptr));
  d.row_block = std::move(labels);
  d.block_first = std::move(first);
  d.graph_xadj = std::move(of_graph.starts);
  d.graph_adjncy = std::move(of_graph.entries);
  d.block_ia = std::move(of_matrix.starts);
  d.block_ja = std::move(of_matrix.entries);
  return 0;
}

}  // namespace

#define EXPORT(b, I, R) \
  int32_t threaded::ozr_qbx_##b##qbx_create_vbsr_omp(PatternData<I>* data) { return make_row_blocks(*data); }
OZR_FOR_SOLVER(EXPORT)

}  // namespace ozr::solver
