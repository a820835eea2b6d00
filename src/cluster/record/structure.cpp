// The record kernel's analysis after the ordering. The ranks share the column counts and the value map; the rest each
// finds for itself, by the steps of the solver of one machine.
#include "cluster/record/held_rows.h"
#include "common/road.h"
#include "core/cluster/threaded/record.h"

namespace ozr::cluster::record {
namespace {

using solver::Array, solver::SolverData;

// Fits only steps whose single way to fail is lack of memory.
int error_unless(bool had_memory) { return had_memory ? OZR_SOLVER_SUCCESS : OZR_SOLVER_NO_MEMORY; }

// Every rank links the whole tree from the whole graph, so nothing is sent. It must run before
// count_columns, which climbs `etree_parent`.
template <class I>
int find_tree(SolverData<I>& data) {
  OZR_ROAD("cluster.record.tree");
  const RankRecord<I>& own = *data.on_rank;
  const solver::PatternData<I>& p = own.pattern;
  // A root keeps -1, and that ends the walks in count_columns.
  std::fill_n(p.etree_parent.data(), p.n, -1);
  std::iota(p.fill_count.data(), p.fill_count.data() + p.n, 0);
  for (const Range columns : own.tree_columns)
    solver::link_columns(own.whole_graph.view(), p.etree_perm.data(), p.etree_iperm.data(), columns,
                         p.etree_parent.data(), p.fill_count.data());
  return OZR_SOLVER_SUCCESS;
}

// A row of L has the columns on the paths from its entries up to itself. Each rank walks those of its own rows.
template <class I>
int count_columns(SolverData<I>& data) {
  OZR_ROAD("cluster.record.counts");
  const solver::PatternData<I>& p = data.on_rank->pattern;
  const solver::Graph<I> graph{p.nrows_local, p.graph_xadj.data(), p.graph_adjncy.data()};
  // For each column the last row that counted it, so that paths which merge are counted once per
  // row.
  Array<I> last_row;
  if (!take_on_all(data, last_row, p.n)) return OZR_SOLVER_NO_MEMORY;
  I* const counts = p.column_counts.data();
  std::fill_n(counts, p.n, 0);
  std::fill_n(last_row.data(), p.n, -1);
  for (int64_t local = 0; local < graph.count; ++local) {
    const I row = p.etree_iperm[p.first_row + local];
    // The diagonal entry, which the walk below leaves out because it stops before `row`.
    ++counts[row];
    // Say row 5 has neighbours 1 and 2, with parents 1 to 3, 2 to 3 and 3 to 5. The first walk
    // counts 1 and 3, the second counts 2 and stops at 3, already marked with 5. The test for j >=
    // 0 has to come first, as j may be -1 and would index `last_row`.
    for (const I neighbour : graph[local])
      for (I j = p.etree_iperm[neighbour]; j >= 0 && j < row && std::exchange(last_row[j], row) != row;
           j = p.etree_parent[j])
        ++counts[j];
  }
  // The rows of one column are spread over the ranks, so each has only part of its count until the
  // sum.
  data.on_rank->comm.all_reduce(counts, counts, p.n);
  return OZR_SOLVER_SUCCESS;
}

template <class I>
int list_rows(SolverData<I>& data) {
  OZR_ROAD("cluster.record.lists");
  const RankRecord<I>& own = *data.on_rank;
  const I first_part = 0;
  // Values are placed only once the row lists exist.
  return error_unless(
      solver::make_row_lists(data, own.whole_graph.view(), own.supernodes, own.first_panel.data(), &first_part, 0) &&
      solver::place_values(data, own.vertices));
}

template <class I>
int count_updates(SolverData<I>& data) {
  OZR_ROAD("cluster.record.update_counts");
  // The qualifier is needed: without it the function would call itself.
  return error_unless(solver::count_updates(data));
}

template <class I>
int list_updates(SolverData<I>& data) {
  OZR_ROAD("cluster.record.update_lists");
  return error_unless(solver::list_updates(data));
}

// Fills `full_ja` for map_values. An entry in row 2, column 7 of a symmetric matrix has its image
// in row 7, column 2, so what it gives to the image is its own row. Memory is agreed on first,
// since `bring` is collective and no rank may enter it alone.
template <class I>
int bring_pattern(SolverData<I>& data) {
  OZR_ROAD("cluster.record.pattern");
  RankRecord<I>& own = *data.on_rank;
  HeldRows<I, I> rows(data);
  return error_unless(take_on_all(data, own.full_ja, rows.size()) &&
                      rows.bring(
                          own.pattern.ja.data(), [](I row, int64_t) { return row; }, own.full_ja.data()));
}

template <class I>
int map_values(SolverData<I>& data) {
  OZR_ROAD("cluster.record.map");
  const RankRecord<I>& own = *data.on_rank;
  // Leaf rows first, then shared ones: the order in which HeldRows laid out `full_ja`. Another
  // order would pair rows with the wrong columns.
  const std::span<const I> held[] = {rows_of_panels(data, leaf_panels(data, own.comm.rank())),
                                     rows_of_panels(data, shared_panels(data))};
  const int64_t count = held[0].size() + held[1].size();
  Array<I> rows, starts;
  Array<bool> own_panels;
  if (!rows.take(data, count) || !starts.take(data, count + 1, 0) ||
      !own_panels.take(data, data.supernode_count, false))
    return OZR_SOLVER_NO_MEMORY;
  std::ranges::copy(held[1], std::ranges::copy(held[0], rows.data()).out);
  // Rows of 3, 2 and 4 entries start at 0, 3 and 5, and the last start, 9, is the end.
  for (int64_t i = 0; i < count; ++i) starts[i + 1] = starts[i] + own.full_ptr[rows[i] + 1] - own.full_ptr[rows[i]];
  const Distribution<I> distribution = distribution_of(data);
  // The rank has one run of panels on each level; those outside its runs stay false.
  for (int level = 0; level < distribution.levels(); ++level) {
    const Range run = distribution.run(own.comm.rank(), level);
    std::fill_n(own_panels.data() + run.first, run.count, true);
  }
  return error_unless(
      solver::map_whole_rows<I>(data, {count, starts.data(), own.full_ja.data()}, rows.data(), own_panels.data()));
}

// Both kinds share map_values, because `full_ja` has whole rows for either; each entry point
// refuses the other kind.
template <class I>
int map_symmetric(SolverData<I>& data) {
  return data.method().has_u() ? OZR_SOLVER_BAD_INPUT : map_values(data);
}

template <class I>
int map_general(SolverData<I>& data) {
  return data.method().has_u() ? map_values(data) : OZR_SOLVER_BAD_INPUT;
}

}  // namespace

// clang-format off
#define EXPORT_STEP(name, body, I) extern "C" OZR_API int32_t name(SolverData<I>* data) { return record::body(*data); }
#define EXPORT(b, I, R) OZR_CQBX_STRUCTURE_DRIVERS(EXPORT_STEP, b, I)
OZR_FOR_SOLVER(EXPORT)
#define EXPORT_THREADS(b, I) extern "C" OZR_API void ozr_cqbx_##b##cqbx_get_num_threads(I* count) { *count = 1; }
OZR_FOR_SOLVER_INDICES(EXPORT_THREADS)
// clang-format on

}  // namespace ozr::cluster::record
