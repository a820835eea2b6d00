// Joins neighbouring rows that are alike into blocks, also across two ranks, and replaces the graph in the record by
// that of the blocks.
#include "solver/analysis/row_blocks.h"

#include "cluster/ordering/rows.h"
#include "common/road.h"
#include "core/cluster/threaded/ordering.h"

namespace ozr::cluster {
namespace {

using solver::Loops;
using solver::PatternData;
using solver::RowBlocks;

// The block of every row, on every rank.
template <class I>
bool label_rows(Together& all, const PatternData<I>& d, Array<I>& labels) {
  const int ranks = all.comm.size();
  const Graph<I> graph{d.nrows_local, d.graph_xadj.data(), d.graph_adjncy.data()};
  Array<I> with_rows;  // how many of the earlier ranks have any
  all.take(with_rows, ranks + 1, 0);
  all.take(labels, d.n);
  if (!all.agree()) return false;
  // With row ranges starting at 0, 3, 3 and ending at 5, this gives 0, 1, 1, 2: the rank without
  // rows adds no last row.
  for (int q = 0; q < ranks; ++q) with_rows[q + 1] = with_rows[q] + (d.row_block_displs[q + 1] > d.row_block_displs[q]);
  // 0 or 1, so a rank without rows passes an empty graph and doesn't reach before its starts.
  const int64_t last = graph.count > 0;
  OwnedGraph<I> last_rows;
  if (!gather_rows(all, Graph<I>{last, graph.starts + (graph.count - last), graph.entries}, with_rows.data(),
                   last_rows))
    return false;

  // A label is first a flag, 1 where a row begins a new block. The first own row is compared with
  // the last row of the nearest earlier rank that has any; the test for row 0 comes first, since
  // nothing lies above it and the index would be -1.
  for (I i = 0, row = d.first_row; i < graph.count; ++i, ++row)
    labels[row] = row > 0 && !solver::joins_row_above(
                                 d, row, i > 0 ? graph[i - 1] : last_rows.view()[with_rows[all.comm.rank()] - 1],
                                 graph[i], i == 0);
  // The sums run over all rows, so the flags of all ranks must be in place. Flags 0, 0, 1, 0, 1
  // become blocks 0, 0, 1, 1, 2.
  complete(all.comm, labels.data(), [&](int rank) { return d.row_block_displs[rank]; });
  std::partial_sum(labels.begin(), labels.end(), labels.begin());
  return true;
}

// The lists of the rank's blocks, from a pattern by rows. `owned_rows` are the ranges that go with the ranks' blocks.
template <class I>
bool pattern_of_blocks(Together& all, const PatternData<I>& d, const RowBlocks<I>& b, const I* owned_rows,
                       const I* entries, const I* whole_starts, Loops loops, OwnedGraph<I>& result) {
  const int me = all.comm.rank();
  const I first = b.displs[me], end = b.displs[me + 1], blocks = b.displs[all.comm.size()];
  OwnedGraph<I> rows;
  if (!move_rows(all, entries, whole_starts, d.row_block_displs.data(), owned_rows, rows)) return false;
  // Visits positions in the moved rows, not global row numbers, and nothing for a block of another
  // rank.
  const auto rows_of = [&](I block, auto&& visit) {
    if (block >= first && block < end)
      for (I row = b.first[block]; row < b.first[block + 1]; ++row) visit(row - owned_rows[me]);
  };
  all.note(solver::quotient(all.ledger, rows.view(), b.labels.data(), blocks, rows_of, loops, result),
           rows.entries.size() * sizeof(I));
  if (!all.agree()) return false;
  // The lists of the other ranks' blocks are empty here.
  result.count = end - first;
  // Earlier blocks have empty lists, so starts[first] is 0 and the entries can stay. Copying
  // forwards is sound because each value is read at or after the place written.
  for (I k = 0; k <= result.count; ++k) result.starts[k] = result.starts[first + k];
  return true;
}

template <class I>
int32_t make_row_blocks(PatternData<I>& d) {
  OZR_ROAD("cluster.ordering.blocks");
  for (Array<I>* work : {&d.fill_count, &d.work_1, &d.work_2, &d.work_3}) work->release();
  Together all(d);
  const int ranks = all.comm.size();
  RowBlocks<I> b;
  if (!label_rows(all, d, b.labels)) return OZR_SOLVER_NO_MEMORY;
  const I n = d.n, blocks = n > 0 ? b.labels[n - 1] + 1 : 0;
  Array<I> owned_rows;
  all.take(owned_rows, ranks + 1);
  all.take(b.displs, ranks + 1);
  // Filled with n so that first[blocks] is the end of the last block. The walk below goes down,
  // which leaves the lowest row of each block.
  all.take(b.first, blocks + 1, n);
  all.take(b.graph_ptr, blocks + 1);
  all.take(b.full_ptr, blocks + 1);
  if (!all.agree()) return OZR_SOLVER_NO_MEMORY;
  for (I row = n - 1; row >= 0; --row) b.first[b.labels[row]] = row;
  for (int q = 0; q <= ranks; ++q) {
    // A block across two ranks goes to the later one. Labels 0, 0, 1, 1, 2 with row ranges 0, 3, 5
    // give block ranges 0, 1, 3 and owned_rows 0, 2, 5, so row 2 moves to rank 1.
    b.displs[q] = d.row_block_displs[q] < n ? b.labels[d.row_block_displs[q]] : blocks;
    owned_rows[q] = b.first[b.displs[q]];
  }

  if (!pattern_of_blocks(all, d, b, owned_rows.data(), d.graph_adjncy.data(), d.graph_ptr.data(), Loops::dropped,
                         b.of_graph) ||
      (d.full_storage &&
       !pattern_of_blocks(all, d, b, owned_rows.data(), d.ja.data(), d.full_ptr.data(), Loops::kept, b.of_matrix)))
    return solver::no_memory_for_pattern;
  const Graph<I> matrix = b.of_matrix.view();
  whole_starts(all.comm, b.of_graph.view(), d.full_storage ? &matrix : nullptr, b.displs.data(), b.graph_ptr.data(),
               b.full_ptr.data());
  solver::install(d, std::move(b));
  return 0;
}

}  // namespace

#define EXPORT(b, I, R) \
  int32_t threaded::ozr_cqbx_##b##create_vbsr_omp(PatternData<I>* data) { return make_row_blocks(*data); }
OZR_FOR_SOLVER(EXPORT)

}  // namespace ozr::cluster
