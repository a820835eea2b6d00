// The order of the columns, and their fronts. R has the pattern of the Cholesky factor of A^T A, so the direct solver's
// steps find both from the graph of that product.
#include "core/solver/ordering/threaded.h"
#include "core/solver/symbolic/steps.h"
#include "sparse/qr/state.h"
#include "sparse/row_teams.h"
#include "sparse/utilities.h"

namespace ozr::sparse::qr {
namespace {

// The columns that have entries, singletons first.
template <class I>
struct Vertices {
  int64_t count = 0;
  Array<I> vertex_col, col_vertex;
};

template <class I>
bool find_singletons(const Pattern<I>& columns, Vertices<I>& v) {
  if (!v.vertex_col.take(columns.rows) || !v.col_vertex.take(columns.rows)) return false;
  for (const bool singletons : {true, false})
    for (I c = 0; c < columns.rows; ++c)
      if (const int64_t entries = columns.end(c) - columns.first(c); singletons ? entries == 1 : entries > 1) {
        v.col_vertex[c] = v.count;
        v.vertex_col[v.count++] = c;
      }
  return true;
}

// Two vertices are neighbours if their columns share a row.
template <class I>
bool find_sym_ptrn(const Pattern<I>& a, const Pattern<I>& columns, const Vertices<I>& v,
                   solver::PatternData<I>& graph) {
  constexpr int64_t most_threads = 16;  // each has a mark for every vertex
  const int64_t threads = std::min(threads_for(a), most_threads);
  Array<I> marks;
  if (!marks.take(threads * v.count) || !graph.graph_xadj.take(graph, v.count + 1, 0)) return false;
  I* const starts = graph.graph_xadj.data();

  // Without lists it only counts.
  const auto pass = [&](I* lists) {
    solver::Chunks vertices(v.count, 64);
    run_team(threads, [&](Team team) {
      I* const mark = &marks[team.rank * v.count];
      std::fill_n(mark, v.count, -1);
      vertices.share([&](I vertex) {
        const I c = v.vertex_col[vertex];
        I found = 0;
        mark[vertex] = vertex;
        for (int64_t p = columns.first(c); p < columns.end(c) && found < v.count - 1; ++p)
          for (int64_t row = columns.column(p), q = a.first(row), end = a.end(row); q < end; ++q) {
            const I other = v.col_vertex[a.column(q)];
            if (std::exchange(mark[other], vertex) == vertex) continue;
            if (lists) lists[starts[vertex] + found] = other;
            ++found;
          }
        // Sorted, so that the order of the entries in a row has no effect on the order of the columns.
        if (lists) std::sort(lists + starts[vertex], lists + starts[vertex + 1]);
        else starts[vertex + 1] = found;
      });
    });
  };
  pass(nullptr);
  for (int64_t k = 0; k < v.count; ++k)
    if (__builtin_add_overflow(starts[k], starts[k + 1], &starts[k + 1])) return false;
  if (!graph.graph_adjncy.take(graph, starts[v.count])) return false;
  pass(graph.graph_adjncy.data());
  graph.n = v.count;
  graph.last_row = v.count - 1;
  return true;
}

template <class I>
bool make_graph(const Pattern<I>& a, Vertices<I>& vertices, solver::PatternData<I>& graph) {
  const auto columns = transpose_of(a);
  return columns && find_singletons<I>(*columns, vertices) && find_sym_ptrn<I>(a, *columns, vertices, graph);
}

template <class I>
bool prepare_perm(solver::PatternData<I>& graph) {
  Array<I> inverse;
  if (!graph.etree_perm.take(graph, graph.n) || !inverse.take(graph.n)) return false;
  if (graph.graph_adjncy.size() > 0)
    return solver::fill_reducing_order<I>(graph.n, graph.graph_xadj.data(), graph.graph_adjncy.data(), 0,
                                          graph.etree_perm.data(), inverse.data(), graph.nthreads);
  std::iota(graph.etree_perm.begin(), graph.etree_perm.end(), I{0});
  return true;
}

// `order` gets the vertex at each position.
template <class I>
bool find_snode(solver::PatternData<I>& graph, I* order, Analysis<I>& s) {
  solver::ColumnTree<I> tree;
  solver::Supernodes<I> nodes;
  Array<I> one_part;
  I bounds[2];
  if (!solver::make_column_tree<I>(graph, 0, nullptr, tree) ||
      !solver::find_supernodes<I>(graph, {graph.n}, tree, nodes) || !one_part.take(nodes.count, 0) ||
      !solver::renumber(graph, tree.vertex, one_part.data(), 1, nodes, bounds, order) || !s.fronts.take(nodes.count))
    return false;
  s.n_fronts = nodes.count;
  for (I f = 0, first = 0; f < nodes.count; first += nodes.columns[f++])
    s.fronts[f] = {first, nodes.columns[f], nodes.columns[f] + nodes.below[f], nodes.parent[f]};
  for (I f = nodes.count - 1; f >= 0; --f)
    if (const I parent = nodes.parent[f]; parent >= 0)
      s.fronts[f].sibling = std::exchange(s.fronts[parent].first_child, f);
  return true;
}

}  // namespace

template <class I>
bool order_columns(const Pattern<I>& a, Analysis<I>& s) {
  Vertices<I> vertices;
  solver::PatternData<I> graph;
  graph.nthreads = threads_for(a);
  if (!make_graph(a, vertices, graph) || !prepare_perm(graph) || !s.col_perm.take(vertices.count) ||
      !s.col_iperm.take(a.cols) || !find_snode(graph, s.col_perm.data(), s))
    return false;
  s.m = a.rows;
  s.n = a.cols;
  s.positions = vertices.count;
  for (I p = 0; p < s.positions; ++p) {
    s.col_perm[p] = vertices.vertex_col[s.col_perm[p]];
    s.col_iperm[s.col_perm[p]] = p;
  }
  return true;
}

template bool order_columns(const Pattern<int32_t>&, Analysis<int32_t>&);
template bool order_columns(const Pattern<int64_t>&, Analysis<int64_t>&);

}  // namespace ozr::sparse::qr
