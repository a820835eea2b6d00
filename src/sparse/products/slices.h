// Copies of a CSR matrix in slices of 8 rows (core/sparse/slice_products.h has the layouts), and the choice among them.
#pragma once

#include <optional>

#include "core/sparse/slice_products.h"
#include "sparse/products/partition.h"

namespace ozr::sparse {

// All take a matrix in three-array form, sorted or not.
template <class T, class I>
struct Slices : Record {
  Array<int64_t> start;
  Array<I> columns;
  Array<T> values;
  Partition partition;

  // The layout that is worth its copy, if any; none without the memory to find out.
  static std::optional<SliceLayout> inspect(const Rows<T, I>& a);
  // Null without memory, and for DIA where the matrix is smaller than a slice.
  static Owned<Slices> build(const Rows<T, I>& a, SliceLayout layout);
};

inline Slot& slot_of(OptimizedData& data, SliceLayout layout) {
  return layout == SliceLayout::esb ? data.esb_mv_data : data.dia_mv_data;
}

}  // namespace ozr::sparse
