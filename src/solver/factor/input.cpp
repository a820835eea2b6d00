// How the matrix gets into the panels.
#include "solver/factor/input.h"

#include "core/solver/threaded.h"

namespace ozr::solver {

// Values of the matrix are put at their places in one supernode's panel, by maps whose positions
// count from 1. Unscaled blocks are copied whole by load_blocks and copy_block; all other input
// goes through the kernel's load, and scaling then multiplies the entries in place. The diagonal
// is copied between the two, so that it has the unscaled values. Nothing shared is written but the
// panel and its part of the diagonal, so threads can load different supernodes at once.
template <class I, class T>
void Input<I, T>::load(const Layout<I>& layout, int64_t k, const Panel<I, T>& panel, T* diagonal) const {
  if (layout.block_size > 1 && !scale_factors) load_blocks(layout, k, panel);
  else solver::load(method, layout, k, map, values, panel);
  if (diagonal)
    for (int64_t j = 0; j < panel.width; ++j) diagonal[panel.first + j] = panel.l[j * (panel.height + 1)];
  if (scale_factors) scale(layout, k, panel);
}

template <class I, class T>
void Input<I, T>::scale(const Layout<I>& layout, int64_t k, const Panel<I, T>& panel) const {
  // With U there are two sets of factors, one after the other: for a block_count of 100, second
  // starts at scale_factors[100]. Without U both sides use the same set.
  const real_t<T>* const second = scale_factors + (method.has_u() ? map.block_count : 0);
  const auto scale_entry = [&](T& x, I first, int64_t e) {
    x = x * scale_factors[first - 1] * second[map_input_row[e] - 1];
  };
  const auto column_of = [&](int64_t e) { return col_index[map.map_input_pos[e] - 1]; };
  for (int64_t j = layout.first_block(k); j < layout.first_block(k + 1); ++j) {
    for (int64_t e = entries(map.map_column_start, j).first; e < entries(map.map_column_start, j).end(); ++e) {
      // The sign only chooses where the column comes from: the input's column index if positive,
      // else the old number of column j. The place is the same for both, so 13 and -13 with an
      // l_start of 10 both mean panel.l[2].
      const int64_t position = map.map_factor_pos[e];
      scale_entry(panel.l[std::abs(position) - 1 - layout.l_start(k)], position > 0 ? column_of(e) : new_to_old[j], e);
    }
    if (!method.has_u()) continue;
    // U's entries count from 0 here, but their input positions and rows come after those of L. If
    // L has 40 entries, e = 2 reads place 42.
    for (int64_t e = entries(map.u_map_column_start, j).first; e < entries(map.u_map_column_start, j).end(); ++e)
      scale_entry(panel.u[map.u_map_factor_pos[e] - 1 - layout.u_start(k)], column_of(entries_of_l() + e),
                  entries_of_l() + e);
  }
}

template <class I, class T>
void Input<I, T>::copy_block(int64_t entry, bool mirrored, int64_t rows, int64_t columns, T* to, int64_t ld) const {
  const bool varying = vbsr_input_value_start && !method.has_u();
  const int64_t block = map.map_input_pos[entry] - 1;
  // Blocks of one size follow from their number: block 4 of size 3 by 3 starts at value 36. Blocks
  // of varying size need the table, whose starts are used as they are, from 0.
  const T* const from = values + (varying ? vbsr_input_value_start[block] : block * rows * columns);
  // Mirroring and storage by rows each swap the indices, so together they cancel out. In a 2 by 2
  // block by rows, row 1 of column 0 is from[2], or from[1] if it is mirrored.
  const bool transposed = mirrored != (blocks_by_rows && !varying);
  for (int64_t j = 0; j < columns; ++j)
    for (int64_t i = 0; i < rows; ++i) {
      const T x = from[transposed ? j + i * columns : i + j * rows];
      to[i + j * ld] = mirrored && method.hermitian ? conjugate(x) : x;
    }
}

template <class I, class T>
void Input<I, T>::load_blocks(const Layout<I>& layout, int64_t k, const Panel<I, T>& panel) const {
  // The factor has more blocks than the matrix, and updates subtract from what is there, so places
  // without input must start at zero.
  std::fill_n(panel.l, panel.height * panel.width, T(0));
  if (method.has_u()) std::fill_n(panel.u, panel.below() * panel.width, T(0));
  const RowList<I>& list = panel.list;
  for (int64_t own = 0; own < list.own; ++own) {
    const int64_t j = list.block(own), left = list.offset(own), width = list.rows(own).count;
    const Range in_l = entries(map.map_column_start, j);
    for (int64_t e = in_l.first; e < in_l.end(); ++e) {
      // The difference is the block's place in the panel's row list, from which its rows and
      // offset follow.
      const int64_t place = std::abs(map.map_factor_pos[e]) - layout.factor_column_start[j];
      // A symmetric diagonal block comes first, and has its values in the upper triangle.
      const bool mirrored = map.map_factor_pos[e] < 0 || (e == in_l.first && !method.has_u());
      copy_block(e, mirrored, list.rows(place).count, width, panel.l + list.offset(place) + left * panel.height,
                 panel.height);
    }
    if (!method.has_u()) continue;
    const Range in_u = entries(map.u_map_column_start, j);
    for (int64_t e = in_u.first; e < in_u.end(); ++e) {
      // The U panel holds the part beyond the diagonal block, transposed, so a U block is copied
      // mirrored and its place runs down the panel. A block 3 places after the column's start,
      // with a width of 4, begins at row 12.
      const int64_t top = (map.u_map_factor_pos[e] - layout.u_column_start[j]) * width;
      copy_block(entries_of_l() + e, true, width, width, panel.u + top + left * panel.below(), panel.below());
    }
  }
}

#define INSTANTIATE(I, T) template struct Input<I, T>;
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver
