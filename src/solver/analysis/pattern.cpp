// From the stored pattern of a matrix to its transpose, to the graph of A + A^T, and to its full rows in a new order.
// For one process, which holds all rows.
#include "core/solver/threaded/analysis.h"
#include "ozr/serv.h"
#include "solver/analysis/lists.h"

namespace ozr::solver {
namespace {

// Builds the graph of a matrix for the ordering step and later its rows in the new order, all in
// one PatternData record. make_graph() transposes the stored pattern, sizes and fills the
// neighbour lists from it, and merges in the stored rows if a full pattern proves unsymmetric.
// make_full_rows() needs the transpose and graph_nnz from the record, so it comes after that, once
// perm is known. Rows must ascend and contain their diagonal entry, as the start positions are
// computed from that.
constexpr int64_t most_threads = 16;
constexpr int64_t serial_rows = 5000;

template <class I>
Graph<I> stored(const PatternData<I>& d) {
  return {d.nrows_local, d.ia.data(), d.ja.data()};
}
template <class I>
Graph<I> transposed(const PatternData<I>& d) {
  return {d.n, d.at_ptr.data(), d.at_ind.data()};
}

template <class I>
void set_row_blocks(PatternData<I>& d) {
  d.row_block_ranges[0] = d.first_row;
  d.row_block_ranges[1] = d.last_row;
  // Both ends of a range belong to it, hence the 1: rows 0 to 9 move the next block to 10.
  d.row_block_displs[0] = 0;
  for (int k = 0; k < d.row_block_count; ++k)
    d.row_block_displs[k + 1] = d.row_block_displs[k] + d.row_block_ranges[2 * k + 1] - d.row_block_ranges[2 * k] + 1;
  std::fill_n(d.row_block_work.data(), int64_t{d.row_block_count} * d.nrows_local, 0);
}

template <class I>
bool add_stored_pattern(PatternData<I>& d) {
  const int64_t m = d.nrows_local;
  const Graph<I> a{m, d.graph_xadj.data(), d.graph_adjncy.data()}, b = stored(d);
  const int64_t threads = m > serial_rows ? ozr_serv_domain_get_max_threads(OZR_DOMAIN_QUORBEX) : 1;
  OwnedGraph<I> sum;
  // The old graph is replaced only after the union is complete; without memory it stays as it was.
  if (!unite(d, a, b, Loops::dropped, threads, sum)) return false;
  d.graph_xadj = std::move(sum.starts);
  d.graph_adjncy = std::move(sum.entries);
  return true;
}

template <class I>
int32_t make_graph(PatternData<I>& d, int32_t (*allocate)(PatternData<I>*, int32_t)) {
  const int64_t m = d.nrows_local;
  const int64_t threads = m > serial_rows ? std::min<int64_t>(d.nthreads, most_threads) : 1;
  set_row_blocks(d);
  transpose(stored(d), d.at_ptr.data(), d.at_ind.data(), d.fill_count.data(), threads);
  const Graph<I> a = stored(d), at = transposed(d);

  // Each of the k rows before row k has one diagonal entry to leave out of each pattern. For a
  // dense upper triangle of order 3, the starts 0, 1, 3, 6 and 0, 3, 5, 6 give 0, 2, 4, 6.
  for_blocks(threads_for(m, threads), m + 1,
             [&](int64_t k) { d.graph_xadj[k] = at.starts[k] - k + (d.full_storage ? 0 : a.starts[k] - k); });
  d.graph_nnz = d.graph_xadj[m];
  if (const int32_t status = allocate(&d, threaded::graph_adjncy_code)) return status;
  for_blocks(threads, m, [&](int64_t k) {
    I* next = d.graph_adjncy.data() + d.graph_xadj[k];
    // With only the upper triangle stored, the transpose gives the neighbours below k and the
    // stored row those above it, so the list ascends without sorting. The stored row must begin
    // with its diagonal entry, which is skipped.
    for (const I row : at[k])
      if (row != k) *next++ = row;
    if (!d.full_storage)
      for (const I column : a[k].subspan(1)) *next++ = column;
  });
  const auto is_symmetric = [&] {
    return std::equal(a.starts, a.starts + m + 1, at.starts) && std::equal(a.entries, a.entries + a.size(), at.entries);
  };
  // Up to here a full pattern's graph comes from the transpose alone, which is enough only if both
  // are equal.
  if (d.full_storage && !is_symmetric() && !add_stored_pattern(d)) return OZR_SOLVER_NO_MEMORY;

  for_blocks(threads_for(d.n, threads), d.n + 1, [&](int64_t k) {
    d.graph_ptr[k] = d.graph_xadj[k];
    // Puts the k diagonal entries back: the graph starts 0, 2, 4, 6 become 0, 3, 6, 9.
    d.full_ptr[k] = d.full_storage ? d.ia[k] : d.graph_xadj[k] + k;
  });
  return 0;
}

template <class I>
int32_t make_full_rows(PatternData<I>& d) {
  constexpr int64_t short_rows = 6;
  const int64_t n = d.n_point, room = int64_t{d.nrows_local_point} + d.graph_nnz + 1;
  Graph<I> full{n, d.full_ptr_point.data(), d.ja.data()};
  Array<I> assembled, places;
  if (!d.full_storage) {
    if (!assembled.take(d, room)) return OZR_SOLVER_NO_MEMORY;
    full.entries = assembled.data();
    const Graph<I> a = stored(d), at = transposed(d);
    Chunks rows(n, 100);
    // The transposed row loses its diagonal entry and the stored row keeps it, so each full row
    // has it once.
    run_team(threads_for(n, d.nthreads), [&](Team) {
      rows.share(
          [&](I i) { std::ranges::copy(a[i], std::ranges::remove_copy(at[i], &assembled[full.starts[i]], i).out); });
    });
  }
  if (!d.full_ja_perm.take(d, room) || !places.take(d, n + 1, 0)) return OZR_SOLVER_NO_MEMORY;
  // Row k of the result is old row perm[k], with its column numbers unchanged. Row sizes 3, 1, 2
  // and perm 2, 0, 1 give the places 0, 2, 5, 6.
  for (int64_t k = 0; k < n; ++k) places[k + 1] = places[k] + full[d.perm[k]].size();
  const int64_t entries = (d.full_storage ? d.full_ptr_point : d.graph_ptr_point)[n];
  for_blocks(entries > short_rows * n ? std::min<int64_t>(d.nthreads, most_threads) : 1, n,
             [&](int64_t k) { std::ranges::copy(full[d.perm[k]], &d.full_ja_perm[places[k]]); });
  return 0;
}

}  // namespace

#define EXPORT(b, I, R)                                                                   \
  int32_t threaded::ozr_qbx_##b##qbx_create_pattern_for_metis_omp(PatternData<I>* data) { \
    return solver::make_graph(*data, ozr_qbx_##b##qbx_f_alloc_data);                      \
  }                                                                                       \
  int32_t threaded::ozr_qbx_##b##qbx_create_full_ja_omp(PatternData<I>* data) { return make_full_rows(*data); }
OZR_FOR_SOLVER(EXPORT)

}  // namespace ozr::solver
