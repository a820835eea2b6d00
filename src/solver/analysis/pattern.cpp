// From the stored pattern of a matrix to its transpose and to the graph of A + A^T.
#include "core/solver/symbolic/graph.h"
#include "core/solver/threaded/analysis.h"
#include "ozr/serv.h"

namespace ozr::solver {
namespace {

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
  d.row_block_displs[0] = 0;
  for (int k = 0; k < d.row_block_count; ++k)
    d.row_block_displs[k + 1] = d.row_block_displs[k] + d.row_block_ranges[2 * k + 1] - d.row_block_ranges[2 * k] + 1;
  std::fill_n(d.row_block_work.data(), int64_t{d.row_block_count} * d.nrows_local, 0);
}

// Every thread reads all rows and keeps the entries of its own columns, so that these come out ascending.
template <class I>
void transpose(PatternData<I>& d, int64_t threads) {
  const Graph<I> a = stored(d);
  std::fill_n(d.at_ptr.data(), d.n + 1, 0);
  for (int64_t e = 0; e < d.nnz_local; ++e) ++d.at_ptr[a.entries[e] + 1];
  std::partial_sum(d.at_ptr.data(), d.at_ptr.data() + d.n + 1, d.at_ptr.data());
  run_team(threads, [&](Team team) {
    const Range mine = even_cuts(d.n, team.size, team.rank);
    std::fill_n(d.fill_count.data() + mine.first, mine.count, 0);
    for (I i = 0; i < a.count; ++i)
      for (const I c : a[i])
        if (c >= mine.first && c < mine.end()) d.at_ind[d.at_ptr[c] + d.fill_count[c]++] = d.first_row + i;
  });
}

// emit(column) for the union of two ascending lists without `diagonal`.
template <class I, class Emit>
void unite(std::span<const I> a, std::span<const I> b, I diagonal, Emit&& emit) {
  for (size_t p = 0, q = 0; p < a.size() || q < b.size();) {
    const I column = q == b.size() || (p < a.size() && a[p] < b[q]) ? a[p] : b[q];
    p += p < a.size() && a[p] == column;
    q += q < b.size() && b[q] == column;
    if (column != diagonal) emit(column);
  }
}

template <class I>
bool add_stored_pattern(PatternData<I>& d) {
  const int64_t m = d.nrows_local;
  const Graph<I> a{m, d.graph_xadj.data(), d.graph_adjncy.data()}, b = stored(d);
  const int64_t threads = m > serial_rows ? ozr_serv_domain_get_max_threads(OZR_DOMAIN_QUORBEX) : 1;
  Array<I> starts, entries;
  if (!starts.take(d, m + 1, 0)) return false;
  for_blocks(threads, m, [&](I i) { unite<I>(a[i], b[i], d.first_row + i, [&](I) { ++starts[i + 1]; }); });
  std::partial_sum(starts.begin(), starts.end(), starts.begin());
  if (!entries.take(d, starts[m])) return false;
  Chunks rows(m, 100);
  run_team(threads, [&](Team) {
    rows.share([&](I i) {
      I* next = entries.data() + starts[i];
      unite<I>(a[i], b[i], d.first_row + i, [&](I column) { *next++ = column; });
    });
  });
  d.graph_xadj = std::move(starts);
  d.graph_adjncy = std::move(entries);
  return true;
}

template <class I>
int32_t make_graph(PatternData<I>& d, int32_t (*allocate)(PatternData<I>*, int32_t)) {
  const int64_t m = d.nrows_local, f = d.first_row;
  const int64_t threads = m > serial_rows ? std::min<int64_t>(d.nthreads, most_threads) : 1;
  set_row_blocks(d);
  transpose(d, threads);
  const Graph<I> a = stored(d), at = transposed(d);

  for_blocks(threads_for(m, threads), m + 1, [&](int64_t k) {
    d.graph_xadj[k] = at.starts[f + k] - k + (d.full_storage ? -at.starts[f] : a.starts[k] - k);
  });
  d.graph_nnz = d.graph_xadj[m];
  if (const int32_t status = allocate(&d, threaded::graph_adjncy_code)) return status;
  for_blocks(threads, m, [&](int64_t k) {
    I* next = d.graph_adjncy.data() + d.graph_xadj[k];
    for (const I row : at[f + k])
      if (row != f + k) *next++ = row;
    if (!d.full_storage)
      for (const I column : a[k].subspan(1)) *next++ = column;
  });
  if (d.full_storage && !add_stored_pattern(d)) return OZR_SOLVER_NO_MEMORY;

  for_blocks(threads_for(d.n, threads), d.n + 1, [&](int64_t k) {
    d.graph_ptr[k] = d.graph_xadj[k];
    d.full_ptr[k] = d.full_storage ? d.ia[k] : d.graph_xadj[k] + k;
  });
  return 0;
}

}  // namespace

#define EXPORT(b, I, R)                                                                   \
  int32_t threaded::ozr_qbx_##b##qbx_create_pattern_for_metis_omp(PatternData<I>* data) { \
    return solver::make_graph(*data, ozr_qbx_##b##qbx_f_alloc_data);                      \
  }
OZR_FOR_SOLVER(EXPORT)

}  // namespace ozr::solver
