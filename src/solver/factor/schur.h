// Hands out a Schur complement, panel by panel. The marked rows are dense, so each value has a place that follows from
// its row and column alone: panels can be stored in any order, and at the same time.
#pragma once

#include "core/solver/data.h"

namespace ozr::solver {

template <class I, class T>
class SchurStore {
 public:
  // A whole matrix by rows.
  SchurStore(Method method, int64_t size, T* matrix) : method_(method), size_(size), matrix_(matrix) {}
  // As the record asks.
  explicit SchurStore(const SolverData<I>& data)
      : SchurStore(data.method(), data.marked, static_cast<T*>(data.record.solution)) {
    if (data.settings.sparse_schur) rows_ = &data.record;
  }

  // For a panel of marked rows that has the updates of all unmarked ones.
  void store(const Panel<I, T>& panel) const {
    const int64_t first = size_ - panel.height;
    for (int64_t i = 0; i < panel.height; ++i)
      put(first + i, {first, method_.has_u() ? panel.width : std::min(panel.width, i + 1)}, panel.l + i, panel.height);
    for (int64_t j = 0; method_.has_u() && j < panel.width; ++j)
      put(first + j, {first + panel.width, panel.below()}, panel.u + j * panel.below(), 1);
    if (!rows_) return;
    for (int64_t j = first == 0 ? -1 : 0; j < panel.width; ++j)
      rows_->schur_ia[first + j + 1] = row_start(first + j + 1);
  }

 private:
  int64_t row_start(int64_t row) const { return schur_entries(method_.has_u(), size_, row); }

  void put(int64_t row, Range columns, const T* values, int64_t stride) const {
    if (!rows_) {
      for (int64_t j = 0, column = columns.first; j < columns.count; ++j, ++column) {
        const T value = values[j * stride];
        if (!method_.has_u()) matrix_[column * size_ + row] = method_.hermitian ? conjugate(value) : value;
        matrix_[row * size_ + column] = value;
      }
      return;
    }
    const int64_t start = row_start(row) + columns.first;
    for (int64_t j = 0; j < columns.count; ++j) {
      rows_->schur_ja[start + j] = columns.first + j;
      static_cast<T*>(rows_->schur_values)[start + j] = values[j * stride];
    }
  }

  Method method_;
  int64_t size_;
  T* matrix_;
  const RecordFields<I>* rows_ = nullptr;
};

}  // namespace ozr::solver
