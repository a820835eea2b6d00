// Copies of a CSR matrix in slices of 8 rows (kernels/slice_products.h has the layouts), and the choice among them.
#pragma once

#include "sparse/kernels/slice_products.h"
#include "sparse/products/shares.h"

namespace ozr::sparse {

// All take a matrix without gaps, sorted or not.
template <class T>
struct Slices : Record {
  SliceLayout layout;
  int64_t count;
  Array<int64_t> start;
  Array<SliceIndex> order;  // ESB: the rows of the slices, if they don't follow each other
  Array<SliceIndex> columns;
  Array<T> values;

  // The size of a copy, without its entries. Null without memory, for matrices with more than 2^31 rows or columns, and
  // for DIA where the matrix is smaller than a slice.
  template <class I>
  static Owned<Slices> measure(const Rows<T, I>& a, SliceLayout layout);
  // The one that is worth its copy, if any.
  template <class I>
  static Owned<Slices> choose(const Rows<T, I>& a, bool dia_too);
  // Makes the copy. False without memory.
  template <class I>
  [[nodiscard]] bool fill(const Rows<T, I>& a);
  // Gives it new values. Since then the rows may have been sorted.
  template <class I>
  void renew(const Rows<T, I>& a);

  int64_t steps() const { return start[count]; }
  // Of the slices.
  auto shares() const {
    const int64_t step = columns_of_step(layout);
    // Against an entry of a row, as measured: diagonals are quick, but each slice takes its time.
    const int64_t entries =
        layout == SliceLayout::esb ? steps() * slice_height : 4 * count + steps() * (4 + sizeof(real_t<T>)) / 8;
    return Shares(count, spblas::microseconds_for<T>(entries),
                  [to = start.data(), step](int64_t s) { return to[s] * step; });
  }
};

}  // namespace ozr::sparse
