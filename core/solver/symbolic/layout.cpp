// Splits supernodes into panels, and gives each its place in the lists and the values of a factor.
#include "core/solver/symbolic/steps.h"
#include "core/solver/threaded.h"

namespace ozr::solver {
namespace {

// begin_panel(column) for panels of about equal width, from the supernode of these columns.
template <class I, class Begin>
void split(const Vertices<I>& vertices, const I* new_to_old, Range columns, Begin&& begin_panel) {
  constexpr int64_t granule = 24;  // suits the tiles of the kernels
  const auto vertex = [&](int64_t j) { return new_to_old[j] - 1; };
  // Even a narrow supernode begins this one panel. The caller relies on it, because the first
  // column must get a panel number.
  begin_panel(columns.first);
  int64_t width = 0;
  for (int64_t j = columns.first; j < columns.end(); ++j) width += vertices.width(vertex(j));
  if (width <= widest_panel) return;
  // Rounding the count up first keeps the limit within `widest_panel`. 200 scalar columns give 2
  // panels and a limit of 120, so single columns are split into 120 and 80.
  const int64_t panels = (width + widest_panel - 1) / widest_panel;
  const int64_t limit = (width + panels * granule - 1) / (panels * granule) * granule;
  for (int64_t j = columns.first, filled = 0; j < columns.end();) {
    // Mates stay in one panel, so they are weighed together, as two scalar columns.
    const bool pair = j + 1 < columns.end() && vertices.mate(vertex(j)) == vertex(j + 1);
    const int64_t more = pair ? 2 : vertices.width(vertex(j));
    // Without the first test, a first vertex wider than the limit would begin its panel twice and
    // use up a number that has no columns.
    if (filled > 0 && filled + more > limit) {
      begin_panel(j);
      filled = 0;
    }
    filled += more;
    j += pair ? 2 : 1;
  }
}

// The start of each block column, from 1, and one more: size(k, column) apart in panel k.
template <class I, class Size>
bool make_starts(SolverData<I>& d, Array<int64_t>& starts, Size&& size) {
  if (!starts.take(d, d.block_count + 1)) return false;
  starts[0] = 1;
  // `column_supernode` counts from 1, while `size` takes both numbers from 0. The total is the
  // last start less one.
  for (int64_t j = 0; j < d.block_count; ++j) starts[j + 1] = starts[j] + size(d.column_supernode[j] - 1, j);
  return true;
}

// Works in scalars, since blocks of different widths have no common stride. The heights of the
// lists are summed first, because the sizes of the columns are derived from them.
template <class I>
bool place_varying_blocks(SolverData<I>& d, const Vertices<I>& vertices) {
  const auto width = [&](int64_t column) { return vertices.width(d.new_to_old[column] - 1); };
  Array<int64_t> heights;
  if (!heights.take(d, d.supernode_count, 0) || !d.vbsr_row_offset.take(d, d.supernode_index.size()) ||
      !d.vbsr_input_block_first.take(d, d.block_count + 1))
    return false;
  for (int64_t v = 0; v <= d.block_count; ++v) d.vbsr_input_block_first[v] = vertices.first_row(v) + 1;
  for (int64_t k = 0; k < d.supernode_count; ++k)
    for (int64_t p = d.supernode_index_start[k] - 1; p < d.supernode_index_start[k + 1] - 1; ++p) {
      // The offset is noted before the block is added, so blocks of 2, 3 and 1 rows lie at 0, 2
      // and 5, and the panel is 6 high.
      d.vbsr_row_offset[p] = heights[k];
      heights[k] += width(d.supernode_index[p] - 1);
    }
  if (!make_starts(d, d.vbsr_block_first, [&](int64_t, int64_t j) { return width(j); }) ||
      !make_starts(d, d.vbsr_value_start, [&](int64_t k, int64_t j) { return heights[k] * width(j); }))
    return false;
  const Layout<I> layout = d.layout();
  // U leaves out the rows of the panel's own columns. A panel 6 high and 2 wide has 4 values in
  // each scalar column.
  return !d.method().has_u() || make_starts(d, d.u_column_start, [&](int64_t k, int64_t j) {
    return (heights[k] - layout.width(k)) * width(j);
  });
}

}  // namespace

template <class I>
bool lay_out_panels(SolverData<I>& d, const Vertices<I>& vertices, const Supernodes<I>& supernodes, I* first_panel) {
  // Zero says that no panel begins at this column, which the filling pass below depends on.
  if (!d.column_supernode.take(d, d.block_count, 0)) return false;
  I panels = 0;
  for (int64_t s = 0, first = 0; s < supernodes.count; first += supernodes.columns[s++]) {
    first_panel[s] = panels;
    split(vertices, d.new_to_old.data(), {first, supernodes.columns[s]},
          [&](int64_t j) { d.column_supernode[j] = ++panels; });
  }
  d.supernode_count = first_panel[supernodes.count] = panels;
  // The fill value is the end of the last panel, an entry that no column writes.
  if (!d.supernode_first.take(d, panels + 1, d.block_count + 1) || !d.super_parent.take(d, panels) ||
      !d.supernode_index_start.take(d, panels + 1, 1))
    return false;
  // Column 0 begins a panel, so the branch that looks at the column before is not taken there.
  for (I j = 0; j < d.block_count; ++j) {
    if (d.column_supernode[j]) d.supernode_first[d.column_supernode[j] - 1] = j + 1;
    else d.column_supernode[j] = d.column_supernode[j - 1];
  }
  // Children hang on the first panel of their parent, which keeps the postorder.
  for (int64_t s = 0; s < supernodes.count; ++s) {
    const I end = first_panel[s + 1], parent = supernodes.parent[s];
    for (I k = first_panel[s]; k < end; ++k) {
      // A list covers the panel's own columns, those of later panels in the supernode, and the
      // rows below. With 200 columns split into 120 and 80 and 50 rows below, the lists are 250
      // and 130 long.
      const int64_t length = d.supernode_first[end] - d.supernode_first[k] + supernodes.below[s];
      d.supernode_index_start[k + 1] = d.supernode_index_start[k] + length;
      // Parents count from 1, and 0 is a root. So k + 2 is the next panel of the same supernode,
      // the parent of every panel but the last.
      d.super_parent[k] = k + 1 < end ? k + 2 : parent < 0 ? 0 : first_panel[parent] + 1;
    }
  }
  return true;
}

// The order of the steps is fixed, as each reads what earlier ones filled. Panels come last
// because they are cut from columns in their final places.
template <class I>
bool form_panels(SolverData<I>& d, Graph<I> graph, const Vertices<I>& vertices, const ColumnTree<I>& tree,
                 int64_t ranks, bool keep_order, Supernodes<I>& supernodes, Array<I>& node_first,
                 Array<I>& first_panel) {
  const int64_t n = vertices.count, nodes = 2 * d.domains - 1;
  Array<I> node_of;
  if (!find_supernodes(d, vertices, tree, supernodes) || !node_of.take(d, supernodes.count) ||
      !node_first.take(d, nodes + 1) || !d.new_to_old.take(d, n) || !d.old_to_new.take(d, n) ||
      !cut_tree(d, supernodes, vertices.marked > 0, d.domains, ranks, node_of.data()) ||
      !renumber(d, tree.vertex, node_of.data(), nodes, supernodes, node_first.data(), d.new_to_old.data()))
    return false;
  // The increment hands out the vertex counted from 0 and leaves it counted from 1, so this must
  // run exactly once. Threads don't collide, since no vertex occurs twice.
  for_blocks(threads_for(n, d.nthreads), n, [&](int64_t j) { d.old_to_new[d.new_to_old[j]++] = j + 1; });
  // Marked columns are the last supernode, which is kept out of the gathering so that their order
  // stays.
  const int64_t unmarked = supernodes.count - (vertices.marked > 0);
  return (keep_order || gather_columns(d, graph, vertices, supernodes, unmarked)) &&
         first_panel.take(d, supernodes.count + 1) && lay_out_panels(d, vertices, supernodes, first_panel.data());
}

template <class I>
bool place_values(SolverData<I>& d, const Vertices<I>& vertices) {
  const auto length = [&](int64_t k) { return d.supernode_index_start[k + 1] - d.supernode_index_start[k]; };
  // The factor columns already have room for the whole diagonal block, so U needs just the rows
  // after it.
  const auto below = [&](int64_t k, int64_t) { return length(k) - (d.supernode_first[k + 1] - d.supernode_first[k]); };
  if (!make_starts(d, d.factor_column_start, [&](int64_t k, int64_t) { return length(k); })) return false;
  if (d.storage == Storage::vbsr ? !place_varying_blocks(d, vertices)
                                 : d.method().has_u() && !make_starts(d, d.u_column_start, below))
    return false;
  const Layout<I> layout = d.layout();
  d.widest = d.tallest = d.total_work = 0;
  for (int64_t k = 0; k < d.supernode_count; ++k) {
    d.widest = std::max(d.widest, layout.width(k));
    d.tallest = std::max(d.tallest, layout.height(k));
    d.total_work += layout.width(k) * length(k);
  }
  return true;
}

// `b` is not used, as these templates depend on the index type alone.
#define INSTANTIATE(b, I)                                                                                      \
  template bool lay_out_panels(SolverData<I>&, const Vertices<I>&, const Supernodes<I>&, I*);                  \
  template bool form_panels(SolverData<I>&, Graph<I>, const Vertices<I>&, const ColumnTree<I>&, int64_t, bool, \
                            Supernodes<I>&, Array<I>&, Array<I>&);                                             \
  template bool place_values(SolverData<I>&, const Vertices<I>&);
OZR_FOR_SOLVER_INDICES(INSTANTIATE)

}  // namespace ozr::solver
