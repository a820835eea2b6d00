// Hands out a Schur complement, panel by panel. The marked rows are dense, so each value has a place that follows from
// its row and column alone: panels can be stored in any order, and at the same time.
#pragma once

#include "core/solver/data.h"
#include "solver/factor/by_list.h"

namespace ozr::solver::record {

template <class I, class T>
class SchurStore {
 public:
  explicit SchurStore(const SolverData<I>& data)
      : method_(data.method()), size_(data.marked), sparse_(data.settings.sparse_schur), to_(data.record) {}

  // For a panel of marked rows that has the updates of all unmarked ones.
  void store(const Panel<I, T>& panel) const {
    if (!sparse_) return store_schur_complement(method_, panel, static_cast<T*>(to_.solution), size_);
    const int64_t first = size_ - panel.height;
    for (int64_t i = 0; i < panel.height; ++i)
      put(first + i, {first, method_.has_u() ? panel.width : std::min(panel.width, i + 1)}, panel.l + i, panel.height);
    for (int64_t j = 0; j < panel.width; ++j) {
      if (method_.has_u()) put(first + j, {first + panel.width, panel.below()}, panel.u + j * panel.below(), 1);
      to_.schur_ia[first + j + 1] = row_start(first + j + 1);
    }
    if (first == 0) to_.schur_ia[0] = 0;
  }

 private:
  int64_t row_start(int64_t row) const { return schur_entries(method_.has_u(), size_, row); }

  void put(int64_t row, Range columns, const T* values, int64_t stride) const {
    const int64_t start = row_start(row) + columns.first;
    for (int64_t j = 0; j < columns.count; ++j) {
      to_.schur_ja[start + j] = columns.first + j;
      static_cast<T*>(to_.schur_values)[start + j] = values[j * stride];
    }
  }

  const Method method_;
  const int64_t size_;
  const bool sparse_;
  const RecordFields<I>& to_;
};

}  // namespace ozr::solver::record
