// The order of the columns, and their fronts. R has the pattern of the Cholesky factor of A^T A, so the direct solver's
// steps find both from the graph of that product.
#include <bit>

#include "core/solver/ordering/threaded.h"
#include "core/solver/symbolic/steps.h"
#include "sparse/qr/state.h"
#include "sparse/row_teams.h"
#include "sparse/utilities.h"

namespace ozr::sparse::qr {
namespace {

// The columns that have entries: singletons first, then by their first rows. So columns with the same rows lie
// together.
template <class I>
struct Vertices {
  int64_t count = 0;
  Array<I> vertex_col, col_vertex;
};

template <class I>
bool number_columns(const Pattern<I>& columns, Vertices<I>& v) {
  Array<I> next;  // the vertex of the next column that begins at a row
  if (!v.vertex_col.take(columns.rows) || !v.col_vertex.take(columns.rows) || !next.take(columns.cols + 1, 0))
    return false;
  const auto place_of = [&](int64_t c) {  // that of the singletons comes first
    const int64_t first = columns.first(c), entries = columns.end(c) - first;
    return entries == 1 ? 0 : columns.column(first) + 1;
  };
  const auto for_columns = [&](auto visit) {
    for (int64_t c = 0; c < columns.rows; ++c)
      if (columns.end(c) > columns.first(c)) visit(c, next[place_of(c)]);
  };
  for_columns([](int64_t, I& count) { ++count; });
  for (int64_t place = 0; place <= columns.cols; ++place) v.count += std::exchange(next[place], v.count);
  for_columns([&](int64_t c, I& vertex) {
    v.col_vertex[c] = vertex;
    v.vertex_col[vertex++] = c;
  });
  return true;
}

// The rows of A as sets of vertices: each row lists its words, of 64 vertices, that aren't empty. Rows unite by words,
// so that a dense block costs no more here than its factorization will.
template <class I>
class VertexSets {
 public:
  struct Word {
    I place;
    uint64_t members;
  };

  bool make(const Pattern<I>& a, const Pattern<I>& columns, const Vertices<I>& v) {
    if (!start_.take(a.rows) || !end_.take(a.rows) || !words_.take(span(a))) return false;
    for (int64_t row = 0; row < a.rows; ++row) start_[row] = end_[row] = &words_[a.first(row) - a.first(0)];
    for (int64_t vertex = 0; vertex < v.count; ++vertex) {
      const int64_t c = v.vertex_col[vertex], place = vertex / 64;
      for (int64_t p = columns.first(c); p < columns.end(c); ++p) {
        const int64_t row = columns.column(p);
        Word*& end = end_[row];
        if (end == start_[row] || end[-1].place != place) *end++ = {static_cast<I>(place), 0};
        end[-1].members |= uint64_t{1} << vertex % 64;
      }
    }
    return true;
  }
  std::span<const Word> of(int64_t row) const { return {start_[row], end_[row]}; }

 private:
  Array<Word*> start_, end_;
  Array<Word> words_;
};

// The union of the rows of a column, in work space of a thread.
template <class I>
class Neighbours {
 public:
  Neighbours(const VertexSets<I>& sets, uint64_t* members, I* places, int64_t width)
      : sets_(sets), members_(members), places_(places) {
    std::fill_n(members, width, 0);
  }

  void unite(const Pattern<I>& columns, int64_t column, int64_t most) {
    for (int64_t k = 0; k < used_; ++k) members_[places_[k]] = 0;
    size_ = used_ = 0;
    for (int64_t p = columns.first(column); p < columns.end(column) && size_ < most; ++p)
      for (const auto& [place, members] : sets_.of(columns.column(p))) {
        uint64_t& all = members_[place];
        const uint64_t more = members & ~all;
        if (more == 0) continue;  // the usual case in a dense block
        if (all == 0) places_[used_++] = place;
        size_ += std::popcount(more);
        all |= more;
      }
  }
  int64_t size() const { return size_; }
  // In ascending order, so that the order of the entries in a row has no effect on the order of the columns.
  void list_without(I vertex, I* list) {
    std::sort(places_, places_ + used_);
    for (int64_t k = 0; k < used_; ++k)
      for (uint64_t left = members_[places_[k]]; left != 0; left &= left - 1)
        if (const I other = places_[k] * 64 + std::countr_zero(left); other != vertex) *list++ = other;
  }

 private:
  const VertexSets<I>& sets_;
  uint64_t* const members_;
  I* const places_;  // of the words in use
  int64_t size_ = 0, used_ = 0;
};

// Two vertices are neighbours if their columns share a row.
template <class I>
bool find_sym_ptrn(const Pattern<I>& a, const Pattern<I>& columns, const Vertices<I>& v,
                   solver::PatternData<I>& graph) {
  const int64_t threads = threads_for(a), width = v.count / 64 + 1;
  VertexSets<I> sets;
  Array<uint64_t> members;
  Array<I> places;
  if (!sets.make(a, columns, v) || !members.take(threads * width) || !places.take(threads * width) ||
      !graph.graph_xadj.take(graph, v.count + 1, 0))
    return false;
  I* const starts = graph.graph_xadj.data();

  const auto same_rows = [&](I c, I d) {
    return std::equal(columns.col_index + columns.first(c), columns.col_index + columns.end(c),
                      columns.col_index + columns.first(d), columns.col_index + columns.end(d));
  };
  // Without lists it only counts.
  const auto pass = [&](I* lists) {
    solver::Chunks vertices(v.count, 64);
    run_team(threads, [&](Team team) {
      Neighbours<I> own(sets, &members[team.rank * width], &places[team.rank * width], width);
      I united = -1;  // the column whose rows are
      vertices.share([&](I vertex) {
        const I c = v.vertex_col[vertex];
        if (united < 0 || !same_rows(c, united)) own.unite(columns, c, v.count);
        united = c;
        if (lists) own.list_without(vertex, lists + starts[vertex]);
        else starts[vertex + 1] = own.size() - 1;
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
  return columns && number_columns<I>(*columns, vertices) && find_sym_ptrn<I>(a, *columns, vertices, graph);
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
