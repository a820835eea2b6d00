// The graph of B + B^T from the ranks' rows of B. Each rank transposes its rows and sends every column to the rank that
// has the row of that number, which unites the two.
#include "cluster/ordering/rows.h"
#include "common/road.h"
#include "core/cluster/threaded/ordering.h"
#include "core/solver/threaded/analysis.h"
#include "solver/analysis/lists.h"

namespace ozr::cluster {
namespace {

using solver::PatternData;

// Leaves the length of each column in fill_count.
template <class I>
void transpose_own_rows(PatternData<I>& d, Graph<I> rows) {
  // Each length is counted one place too high, so the sums below turn at_ptr[c] into the start of
  // column c. That works only because make_graph hands over at_ptr and fill_count filled with
  // zeros.
  for (const I column : std::span(rows.entries, rows.size())) ++d.at_ptr[column + 1];
  std::partial_sum(d.at_ptr.begin(), d.at_ptr.end(), d.at_ptr.begin());
  // fill_count is the write position within each column, so at_ptr keeps the starts. Rows {0, 1}
  // and {1} with first_row 4 give at_ptr 0, 1, 3, at_ind 4, 4, 5 and lengths 1, 2. Going through
  // the rows in order makes each column ascend.
  for (I i = 0; i < rows.count; ++i)
    for (const I column : rows[i]) d.at_ind[d.at_ptr[column] + d.fill_count[column]++] = d.first_row + i;
}

// The whole columns that have the numbers of the own rows. They ascend, as the ranks' ranges do.
template <class I>
bool collect_columns(Together& all, PatternData<I>& d, OwnedGraph<I>& columns) {
  const int ranks = all.comm.size();
  const int64_t rows = columns.count = d.nrows_local;
  Exchange<I> exchange;
  exchange.take(all);
  all.take(columns.starts, rows + 1, 0);
  if (!all.agree()) return false;
  // First the lengths travel: rank q gets those of the columns in its range, and row q of
  // row_block_work, `rows` long, takes what rank q sends here.
  for (int q = 0; q <= ranks; ++q) exchange.sent[q] = d.row_block_displs[q], exchange.received[q] = q * rows;
  exchange.run(all.comm, d.fill_count.data(), d.row_block_work.data());

  // Now the offsets are for the entries. sent[0] and received[0] are still 0 from the first
  // exchange, so only the ends are set.
  for (int q = 0; q < ranks; ++q) {
    const I* const counts = d.row_block_work.data() + q * rows;
    exchange.sent[q + 1] = d.at_ptr[d.row_block_displs[q + 1]];
    exchange.received[q + 1] = std::accumulate(counts, counts + rows, exchange.received[q]);
  }
  Array<I> received;
  all.take(received, exchange.received[ranks]);
  all.take(columns.entries, exchange.received[ranks]);
  if (!all.agree()) return false;
  exchange.run(all.comm, d.at_ind.data(), received.data());
  I* next = columns.entries.data();
  // received[q] moves along as the read position in rank q's part, so it no longer holds offsets
  // afterwards. Appending the parts by rising rank needs no merge.
  for (int64_t i = 0; i < rows; ++i) {
    for (int q = 0; q < ranks; ++q) {
      const I count = d.row_block_work[q * rows + i];
      next = std::copy_n(received.data() + exchange.received[q], count, next);
      exchange.received[q] += count;
    }
    columns.starts[i + 1] = next - columns.entries.data();
  }
  return true;
}

template <class I>
int32_t make_graph(PatternData<I>& d, int32_t (*allocate)(PatternData<I>*, int32_t)) {
  OZR_ROAD("cluster.ordering.graph");
  Together all(d);
  const int ranks = all.comm.size();
  const Graph<I> rows{d.nrows_local, d.ia.data(), d.ja.data()};
  all.take(d.at_ptr, d.n + int64_t{1}, 0);
  all.take(d.at_ind, rows.size());
  all.take(d.fill_count, d.n, 0);
  all.take(d.row_block_ranges, 2 * ranks);
  all.take(d.row_block_displs, ranks + 1, 0);
  all.take(d.row_block_work, ranks * rows.count);
  all.take(d.graph_xadj, rows.count + 1, 0);
  all.take(d.graph_ptr, d.n + int64_t{1});
  all.take(d.full_ptr, d.n + int64_t{1});
  // All ranks must leave together here, or the others would wait in the collective calls below.
  if (!all.agree()) return OZR_SOLVER_NO_MEMORY;

  // last_row is inclusive, hence the + 1 below; a rank without rows needs last_row = first_row - 1
  // to count 0.
  const I own_range[2] = {d.first_row, d.last_row};
  all.comm.all_gather(own_range, d.row_block_ranges.data(), 2);
  for (int q = 0; q < ranks; ++q)
    d.row_block_displs[q + 1] = d.row_block_displs[q] + (d.row_block_ranges[2 * q + 1] - d.row_block_ranges[2 * q] + 1);
  transpose_own_rows(d, rows);
  OwnedGraph<I> columns;
  if (!collect_columns(all, d, columns)) return OZR_SOLVER_NO_MEMORY;

  // Walked twice, first to count and then to write. Both walks must visit the same edges in the
  // same order, as the second writes without a bounds check.
  const auto for_each_edge = [&](auto&& visit) {
    for (I i = 0; i < rows.count; ++i)
      solver::for_union(columns.view()[i], rows[i], [&](I column) {
        if (column != d.first_row + i) visit(i, column);
      });
  };
  int64_t edges = 0;
  for_each_edge([&](I i, I) { ++d.graph_xadj[i + 1], ++edges; });
  // The starts with a diagonal entry per row reach edges + n, which must fit in I: with 32 bits
  // and n = 1000000, at most 2146483647 edges.
  if (all.comm.all_reduce(edges) > std::numeric_limits<I>::max() - d.n) return OZR_SOLVER_NO_MEMORY;
  std::partial_sum(d.graph_xadj.begin(), d.graph_xadj.end(), d.graph_xadj.begin());
  d.graph_nnz = edges;
  // The callback gets only the record and a code, so graph_nnz has to be set before it.
  all.note(allocate(&d, solver::threaded::graph_adjncy_code) == 0, edges * sizeof(I));
  if (!all.agree()) return OZR_SOLVER_NO_MEMORY;
  I* next = d.graph_adjncy.data();
  for_each_edge([&](I, I column) { *next++ = column; });

  whole_starts(all.comm, Graph<I>{rows.count, d.graph_xadj.data(), d.graph_adjncy.data()},
               d.full_storage ? &rows : nullptr, d.row_block_displs.data(), d.graph_ptr.data(), d.full_ptr.data());
  return 0;
}

}  // namespace

#define EXPORT(b, I, R)                                                                \
  int32_t threaded::ozr_cqbx_##b##create_pattern_for_metis_omp(PatternData<I>* data) { \
    return make_graph(*data, solver::threaded::ozr_qbx_##b##qbx_f_alloc_data);         \
  }
OZR_FOR_SOLVER(EXPORT)

}  // namespace ozr::cluster
