// What a factorization hands to the user beside the factor: engines give it for B, the user gets it for A.
#pragma once

#include "core/solver/engines/engine.h"
#include "core/solver/prepare/prepared.h"

namespace ozr::solver {

template <class I, class T>
class Exported {
 public:
  Exported(SolverData<I>& data, const Prepared<I, T>& prepared) : data_(data), prepared_(prepared) {}

  // Before a factorization: where the engine is to put things. `x` is the user's. False without memory.
  bool begin(T* x, void** handle, Exports<I, T>& exports) {
    const Settings& settings = data_.settings;
    std::fill_n(handle + OZR_SOLVER_FIRST_EXPORT, 3, nullptr);
    if (settings.sparse_schur)
      exports = {.schur_ia = &schur_ia_, .schur_ja = &schur_ja_, .schur_values = &schur_values_};
    else if (settings.schur) exports.schur = x;
    if (settings.schur && !marked_rows_) {
      if (!marked_rows_.take(data_, data_.marked)) return false;
      for (int64_t i = 0, k = 0; i < data_.order; ++i)
        if (data_.row_marks[i]) marked_rows_[k++] = i;
    }
    if (!settings.export_diagonals) return true;
    if (!diagonal_.take(data_, data_.order, 0) || !pivots_.take(data_, data_.order, 0) ||
        !pivots_of_b_.take(data_, data_.order, 0) || !rows_.take(data_, data_.widest) ||
        !columns_.take(data_, data_.widest))
      return false;
    exports.pivots = pivots_of_b_.data();
    return true;
  }

  // After one that succeeded.
  void finish(void** handle, const Exports<I, T>& exports) {
    void** const words = handle + OZR_SOLVER_FIRST_EXPORT;
    if (exports.schur)
      for (int64_t i = 0; i < data_.marked; ++i)
        for (int64_t j = 0; j < data_.marked; ++j)
          unscale(exports.schur[i * data_.marked + j], marked_rows_[i], marked_rows_[j]);
    if (exports.schur_ia) {
      for (int64_t i = 0; i < data_.marked; ++i)
        for (int64_t p = schur_ia_[i]; p < schur_ia_[i + 1]; ++p)
          unscale(schur_values_[p], marked_rows_[i], marked_rows_[schur_ja_[p]]);
      words[0] = schur_ia_.data();
      words[1] = schur_ja_.data();
      words[2] = schur_values_.data();
    }
    if (exports.pivots) {
      find_diagonal();
      const bool all = data_.settings.schur != OZR_SOLVER_SCHUR_ONLY;
      for (int64_t k = 0; k < (all ? data_.supernode_count : data_.first_marked_supernode()); ++k) place_pivots(k);
      words[0] = diagonal_.data();
      words[1] = pivots_.data();
    }
  }

 private:
  void unscale(T& value, int64_t i, int64_t j) const {
    value = value / prepared_.row_scale(i) / prepared_.column_scale(j);
  }

  void find_diagonal() {
    for (int64_t i = 0; i < data_.order; ++i) {
      const int64_t j = prepared_.row_in_a(i);
      const I* const end = data_.ja.data() + data_.ia[i + 1];
      const I* const found = std::lower_bound<const I*>(data_.ja.data() + data_.ia[i], end, j);
      if (found == end || *found != j) continue;
      diagonal_[j] = data_.factor->values.template as<T>()[found - data_.ja.data()];
      unscale(diagonal_[j], i, j);
    }
  }

  // The interchanges tell which row and column of B each pivot of the supernode came from.
  void place_pivots(int64_t k) {
    const Layout<I> layout = data_.layout();
    const int64_t first = layout.first_column(k), width = layout.width(k);
    I* next = rows_.data();
    for (int64_t block = layout.first_block(k); block < layout.first_block(k + 1); ++block) {
      const Range rows = data_.rows_of_block(data_.new_to_old[block] - 1);
      for (int64_t i = rows.first; i < rows.end(); ++i) *next++ = i;
    }
    const Method method = data_.method();
    std::copy_n(rows_.data(), width, columns_.data());
    if (method.kind != Kind::cholesky) interchange(data_.factor->column_pivots, first, width, rows_.data());
    if (method.has_u()) interchange(data_.factor->column_fct_info, first, width, columns_.data());
    for (int64_t j = 0; j < width; ++j) {
      const int64_t column = method.has_u() ? columns_[j] : rows_[j];
      unscale(pivots_[column] = pivots_of_b_[first + j], rows_[j], column);
    }
  }

  static void interchange(const Array<I>& pivots, int64_t first, int64_t width, I* items) {
    for (int64_t j = 0; pivots && j < width; ++j) {
      if (pivots[first + j] < 0) ++j;
      std::swap(items[j], items[std::abs(pivots[first + j]) - 1]);
    }
  }

  SolverData<I>& data_;
  const Prepared<I, T>& prepared_;
  Array<I> marked_rows_, schur_ia_, schur_ja_, rows_, columns_;
  Array<T> schur_values_, diagonal_, pivots_, pivots_of_b_;
};

}  // namespace ozr::solver
