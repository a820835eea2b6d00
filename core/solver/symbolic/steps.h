// The steps of the analysis, which analysis.cpp puts together. Each is false when memory runs out.
//
// A "vertex" is a row of B or a block of rows, a "column" a vertex at its place in an order of elimination. The records
// of this file count from 0, and -1 is nobody.
#pragma once

#include "core/solver/symbolic/analysis.h"
#include "core/solver/symbolic/graph.h"

namespace ozr::solver {

// Scalar columns of a panel. Wider supernodes are split, which is what gives threads work near the root.
inline constexpr int64_t widest_panel = 192;

template <class I>
struct Vertices {
  int64_t count = 0;
  int64_t block_size = 1;
  const I* first = nullptr;      // row of each, and one more, where their sizes vary
  const I* partner = nullptr;    // of each, as in SolverData; joined to it by an edge
  const I* row_marks = nullptr;  // of each scalar row
  int64_t marked = 0;            // vertices

  int64_t first_row(int64_t v) const { return first ? first[v] : v * block_size; }
  int64_t width(int64_t v) const { return first_row(v + 1) - first_row(v); }
  bool is_marked(int64_t v) const { return marked && row_marks[first_row(v)] == 1; }
  // The other one of a pair, or -1.
  I mate(int64_t v) const { return partner && partner[v] >= 0 && partner[partner[v]] == v ? partner[v] : -1; }
};

// The children of each node of a forest, ascending.
template <class I>
struct Children {
  Array<I> first, next;

  [[nodiscard]] bool link(Ledger& ledger, const I* parent, int64_t count, I base = 0) {
    if (!first.take(ledger, count, -1) || !next.take(ledger, count)) return false;
    for (I node = count - 1; node >= 0; --node)
      if (parent[node] >= base) next[node] = std::exchange(first[parent[node] - base], node);
    return true;
  }
};

// analysis.cpp

// Whether these blocks part no pair, and none is wider than a panel.
template <class I>
bool blocks_suit(const Vertices<I>& blocks, const I* partner);

// Counts the marked vertices, and puts the storage and its sizes into the record.
template <class I>
void use_vertices(SolverData<I>& data, Storage storage, Vertices<I>& vertices);

// order.cpp

// The vertices by nested dissection, pairs side by side and others after their partners; the marked ones last,
// ascending but for that.
template <class I>
bool order_vertices(Ledger& ledger, Graph<I> graph, const Vertices<I>& vertices, I threads, I* order);

// Writes these vertices in their order, except that each one whose partner is still to come follows it at once.
template <class I>
bool put_after_partners(Ledger& ledger, const Vertices<I>& vertices, std::span<const I> sequence, I* order);

// Each part by itself: runs of vertices without edges between them.
template <class I>
bool order_parts(Graph<I> graph, const I* part_first, int64_t parts, I threads, I* order);

// Makes these columns the parents of the roots that their rows reach. `ancestor` is the highest one known of each
// column, at first itself, which shortens later walks.
template <class I>
void link_columns(Graph<I> graph, const I* vertex, const I* column_of, Range columns, I* parent, I* ancestor) {
  for (I i = columns.first; i < columns.end(); ++i) {
    parent[i] = -1;
    ancestor[i] = i;
    for (const I neighbour : graph[vertex[i]])
      for (I j = column_of[neighbour]; j < i;) {
        const I above = std::exchange(ancestor[j], i);
        if (above == j) {
          parent[j] = i;
          break;
        }
        j = above;
      }
  }
}

template <class I>
struct ColumnTree {
  const I* vertex = nullptr;
  const I* parent = nullptr;
  const I* counts = nullptr;  // blocks of each column of L, that on the diagonal too
};

// From the graph and `etree_perm` in `pattern`, where the arrays of the tree stay. Marked columns become dense.
template <class I>
OZR_API bool make_column_tree(PatternData<I>& pattern, int64_t marked, ColumnCounter<I>* counter, ColumnTree<I>& tree);

// supernodes.cpp

// Sets of columns that will be stored with one list. Children have lower numbers than their parents; the marked
// columns, if any, are the last supernode.
template <class I>
struct Supernodes {
  int64_t count = 0;
  Array<I> parent;
  Array<I> columns, below;  // vertices in it, and further ones in its list
  Array<I> of_column;
};

template <class I>
OZR_API bool find_supernodes(Ledger& ledger, const Vertices<I>& vertices, const ColumnTree<I>& tree,
                             Supernodes<I>& result);

// The supernodes that `part_of` puts in one part become a run, in postorder; no parent may lie in an earlier part than
// its child. Gives the first supernode of each part and one more, and the vertices in their new order.
template <class I>
OZR_API bool renumber(Ledger& ledger, const I* old_order, const I* part_of, int64_t parts, Supernodes<I>& supernodes,
                      I* part_first, I* new_order);

// Any order of the columns inside a supernode gives the same storage. This one keeps those together that the same
// descendants reach, so that updates touch fewer panels and longer runs of rows. For the first `count` supernodes of
// a renumbered tree; changes `new_to_old` and `old_to_new`.
template <class I>
bool gather_columns(SolverData<I>& data, Graph<I> graph, const Vertices<I>& vertices, const Supernodes<I>& supernodes,
                    int64_t count);

// domains.cpp

// Cuts the tree into the 2 domains - 1 nodes of a TreeTable, numbered as it lays them out. The root node gets the
// last `at_root` supernodes in any case. `ranks` is that of AnalysisWishes.
template <class I>
bool cut_tree(Ledger& ledger, const Supernodes<I>& supernodes, int64_t at_root, int64_t domains, int64_t ranks,
              I* node_of);

// From the first panel of each node and one more.
template <class I>
bool make_tree_table(SolverData<I>& data, const I* node_first);

// layout.cpp

// Splits renumbered supernodes into the panels that `data` calls supernodes, and says where their lists lie.
// Needs `new_to_old`. `first_panel` gets that of each supernode and one more.
template <class I>
bool lay_out_panels(SolverData<I>& data, const Vertices<I>& vertices, const Supernodes<I>& supernodes, I* first_panel);

// All from the tree of columns to the panels, with the nodes of `data.domains` cut for `ranks`. `node_first` gets the
// first of the supernodes of each node, and one more.
template <class I>
bool form_panels(SolverData<I>& data, Graph<I> graph, const Vertices<I>& vertices, const ColumnTree<I>& tree,
                 int64_t ranks, bool keep_order, Supernodes<I>& supernodes, Array<I>& node_first,
                 Array<I>& first_panel);

// Where the values of each panel lie. Comes after the row lists, which give the heights where blocks vary.
template <class I>
OZR_API bool place_values(SolverData<I>& data, const Vertices<I>& vertices);

// lists.cpp

// The first `independent` parts, runs of supernodes as `renumber` gives them, go to threads.
template <class I>
OZR_API bool make_row_lists(SolverData<I>& data, Graph<I> graph, const Supernodes<I>& supernodes, const I* first_panel,
                            const I* part_first, int64_t independent);

// These need only the panels and their lists; the second also the counts of the first.
template <class I>
OZR_API bool count_updates(SolverData<I>& data);
template <class I>
OZR_API bool list_updates(SolverData<I>& data);
template <class I>
bool make_supernode_order(SolverData<I>& data);

// value_map.cpp

// `stored` is the pattern of B: of its blocks with Storage::bsr, else of its scalars.
template <class I>
bool make_value_map(SolverData<I>& data, Graph<I> stored);
// For some of the panels only, from scalar rows of B that have both triangles: `rows` says which rows they are.
template <class I>
OZR_API bool map_whole_rows(SolverData<I>& data, Graph<I> entries, const I* rows, const bool* wanted_panels);

}  // namespace ozr::solver
