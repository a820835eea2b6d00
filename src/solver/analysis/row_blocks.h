// Which neighbouring rows form a block, and how the record goes over from rows to blocks; on one process or several.
#pragma once

#include "core/solver/data.h"
#include "solver/analysis/lists.h"

namespace ozr::solver {

inline constexpr int32_t no_memory_for_pattern = -1;

// `upper` and `lower` are the neighbours of row - 1 and of row. Between two processes the rule is a little milder.
template <class I>
bool joins_row_above(const PatternData<I>& d, int64_t row, std::span<const I> upper, std::span<const I> lower,
                     bool between_processes = false) {
  const bool with_marks = d.parameters[OZR_SOLVER_PARTIAL] || d.parameters[OZR_SOLVER_SCHUR];
  if (with_marks && (d.row_marks[row - 1] == 1 || d.row_marks[row] == 1)) return false;
  if (upper.empty() || lower.empty()) return upper.size() == lower.size();
  // In whole numbers, so that a share of exactly so many percent passes.
  const int64_t percent = -std::clamp<int64_t>(d.parameters[OZR_SOLVER_BLOCKS], -101, 0);
  const int64_t shorter = std::min(upper.size(), lower.size()), longer = std::max(upper.size(), lower.size());
  return 100 * shorter >= percent * longer &&
         100 * matches(row - 1, upper, row, lower) >= percent * (longer + !between_processes);
}

template <class I>
struct RowBlocks {
  Array<I> labels;                    // the block of each row
  Array<I> first;                     // the first row of each block, and n
  Array<I> displs;                    // the first block of each process, and their number
  Array<I> graph_ptr, full_ptr;       // over all processes
  OwnedGraph<I> of_graph, of_matrix;  // of this one's blocks; the second for full storage only
};

template <class I>
void install(PatternData<I>& d, RowBlocks<I>&& b) {
  const I first = b.displs[d.process_rank], end = b.displs[d.process_rank + 1];
  d.n_point = std::exchange(d.n, b.displs[d.row_block_count]);
  d.nrows_local_point = std::exchange(d.nrows_local, end - first);
  d.first_row_point = std::exchange(d.first_row, first);
  d.last_row_point = std::exchange(d.last_row, end - 1);
  d.row_block_displs_point = std::exchange(d.row_block_displs, std::move(b.displs));
  d.graph_ptr_point = std::exchange(d.graph_ptr, std::move(b.graph_ptr));
  d.full_ptr_point = std::exchange(d.full_ptr, std::move(b.full_ptr));
  d.row_block = std::move(b.labels);
  d.block_first = std::move(b.first);
  d.graph_xadj = std::move(b.of_graph.starts);
  d.graph_adjncy = std::move(b.of_graph.entries);
  d.block_ia = std::move(b.of_matrix.starts);
  d.block_ja = std::move(b.of_matrix.entries);
}

}  // namespace ozr::solver
