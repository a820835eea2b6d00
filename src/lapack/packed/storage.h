// LAPACK's packed storage: one triangle, column after column.
#pragma once

#include <algorithm>
#include <cstdint>

#include "common/splits.h"

namespace ozr::lapack {

template <class T>
struct PackedTriangle {
  bool upper;
  int64_t n;
  T* data;

  // Where row 0 of the column is or would be: element (i, j) is column(j)[i].
  T* column(int64_t j) const { return data + (upper ? j * (j + 1) / 2 : j * (2 * n - j - 1) / 2); }
  // The stored rows of column j, cut to first .. end-1.
  Range rows(int64_t j, int64_t first, int64_t end) const {
    const int64_t from = std::max(first, upper ? 0 : j);
    return {from, std::min(end, upper ? j + 1 : n) - from};
  }

  // Copies the stored part of the block at (i, j) to a full array or back; the rest of the array is left alone.
  template <class U>
  void unpack(int64_t i, int64_t j, int64_t height, int64_t width, U* to, int64_t ld) const {
    for (int64_t c = 0; c < width; ++c) {
      const Range r = rows(j + c, i, i + height);
      if (!r.empty()) std::copy_n(column(j + c) + r.first, r.count, to + c * ld + r.first - i);
    }
  }
  template <class U>
  void pack(int64_t i, int64_t j, int64_t height, int64_t width, const U* from, int64_t ld) const {
    for (int64_t c = 0; c < width; ++c) {
      const Range r = rows(j + c, i, i + height);
      if (!r.empty()) std::copy_n(from + c * ld + r.first - i, r.count, column(j + c) + r.first);
    }
  }
};

}  // namespace ozr::lapack
