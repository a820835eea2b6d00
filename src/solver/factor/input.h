// The matrix as a driver gets it, and its way into the panels: as it is, scaled, or in blocks.
#pragma once

#include "core/solver/kernels/factor.h"

namespace ozr::solver {

template <class I, class T>
struct Input {
  Method method;
  ValueMap<I> map;
  const T* values = nullptr;
  bool blocks_by_rows = false;
  const int64_t* vbsr_input_value_start = nullptr;
  const real_t<T>* scale_factors = nullptr;  // null: not scaled
  const I* col_index = nullptr;
  const I* map_input_row = nullptr;
  const I* new_to_old = nullptr;

  // `diagonal`, unless it is null, gets the panel's part of the matrix's diagonal before any scaling.
  void load(const Layout<I>& layout, int64_t k, const Panel<I, T>& panel, T* diagonal) const;

 private:
  static Range entries(const I* starts, int64_t column) {
    return {starts[column] - 1, starts[column + 1] - starts[column]};
  }
  // The input positions and rows of U's entries follow those of L.
  int64_t entries_of_l() const { return map.map_column_start[map.block_count] - 1; }

  void scale(const Layout<I>& layout, int64_t k, const Panel<I, T>& panel) const;

  // Only symmetric input comes in blocks of varying size, and always by columns.
  void copy_block(int64_t entry, bool mirrored, int64_t rows, int64_t columns, T* to, int64_t ld) const;

  void load_blocks(const Layout<I>& layout, int64_t k, const Panel<I, T>& panel) const;
};

}  // namespace ozr::solver
