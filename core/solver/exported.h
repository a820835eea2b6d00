// What a factorization hands to the user beside the factor: engines give it for B, the user gets it for A.
#pragma once

#include "core/solver/engines/engine.h"
#include "core/solver/prepare/scales.h"

namespace ozr::solver {

template <class I, class T>
class Exported {
 public:
  explicit Exported(SolverData<I>& data) : data_(data) {}

  // Before a factorization: where the engine is to put things. `x` is the user's. False without memory.
  bool begin(T* x, void** handle, Exports<I, T>& exports) {
    const Settings& settings = data_.settings;
    std::fill_n(handle + OZR_SOLVER_FIRST_EXPORT, 3, nullptr);
    if (settings.sparse_schur)
      exports = {.schur_ia = &schur_ia_, .schur_ja = &schur_ja_, .schur_values = &schur_values_};
    else if (settings.schur) exports.schur = x;
    if (!settings.export_diagonals) return true;
    if (!diagonal_.take(data_, data_.order, 0) || !pivots_.take(data_, data_.order, 0) ||
        !pivots_of_b_.take(data_, data_.order, 0) || !rows_.take(data_, data_.order, -1) ||
        !columns_.take(data_, data_.order, -1))
      return false;
    exports.pivots = pivots_of_b_.data();
    exports.pivot_rows = rows_.data();
    exports.pivot_columns = columns_.data();
    return true;
  }

  // After one that succeeded, with its scales. Of a sparse Schur complement the lower triangle is enough for a
  // symmetric A, also where B is a general matrix. False without memory.
  bool finish(void** handle, const Exports<I, T>& exports, const Scales<I, T>& scales, bool symmetric) {
    const int64_t size = data_.marked;
    if (exports.schur && !give_schur(scales, false, size * size, exports.schur, [&](int64_t i) { return i * size; }))
      return false;
    if (exports.schur_ia) {
      if (!give_schur(scales, !data_.full_storage, schur_ia_[size], schur_values_.data(),
                      [&](int64_t i) { return schur_ia_[i]; }))
        return false;
      if (symmetric && data_.full_storage) keep_lower();
    }
    if (exports.pivots) {
      find_diagonal(scales);
      const bool all = data_.settings.schur != OZR_SOLVER_SCHUR_ONLY, are_placed = rows_[0] >= 0;
      for (int64_t k = 0; are_placed && k < data_.order && rows_[k] >= 0; ++k)
        scales.undo(pivots_[columns_[k]] = pivots_of_b_[k], rows_[k], columns_[k]);
      for (int64_t k = 0; !are_placed && k < (all ? data_.supernode_count : data_.first_marked_supernode()); ++k)
        place_pivots(k, scales);
    }
    give(handle);
    return true;
  }

  // What another analysis handed out, which may not live as long. False without memory.
  bool copy(const Exported& other, void** handle) {
    const auto copy_one = [&](const auto& from, auto& to) {
      if (!from) return true;
      if (!to.at_least(data_, from.size())) return false;
      std::copy(from.begin(), from.end(), to.begin());
      return true;
    };
    if (!copy_one(other.schur_ia_, schur_ia_) || !copy_one(other.schur_ja_, schur_ja_) ||
        !copy_one(other.schur_values_, schur_values_) || !copy_one(other.diagonal_, diagonal_) ||
        !copy_one(other.pivots_, pivots_))
      return false;
    give(handle);
    return true;
  }

 private:
  void give(void** handle) const {
    void** const words = handle + OZR_SOLVER_FIRST_EXPORT;
    if (data_.settings.sparse_schur)
      words[0] = schur_ia_.data(), words[1] = schur_ja_.data(), words[2] = schur_values_.data();
    if (data_.settings.export_diagonals) words[0] = diagonal_.data(), words[1] = pivots_.data();
  }

  // A marked row of B: its number, and those of its row and column of A among the marked ones.
  struct MarkedRow {
    I in_b, row, column;
  };

  bool find_marked_rows(const Scales<I, T>& scales) {
    Array<I> number;
    if (!number.take(data_, data_.order) || !marked_rows_.take(data_, data_.marked)) return false;
    for (int64_t i = 0, k = 0; i < data_.order; ++i) number[i] = data_.row_marks[i] ? k++ : -1;
    MarkedRow* next = marked_rows_.data();
    for (int64_t block = data_.block_count - data_.marked_blocks; block < data_.block_count; ++block) {
      const Range rows = data_.rows_of_block(data_.new_to_old[block] - 1);
      for (I i = rows.first; i < rows.end(); ++i) *next++ = {i, number[scales.row_in_a(i)], number[i]};
    }
    return true;
  }

  // From the order of elimination to that of A, and into its units. `row_start` gives the first value of a row.
  template <class RowStart>
  bool give_schur(const Scales<I, T>& scales, bool only_lower, int64_t count, T* values, RowStart row_start) {
    Array<T> found;
    Array<real_t<T>> units;  // of each column, as divisions would take most of the time
    if ((!marked_rows_ && !find_marked_rows(scales)) || !found.take(data_, count) || !units.take(data_, data_.marked))
      return false;
    std::copy_n(values, count, found.data());
    for (int64_t j = 0; j < data_.marked; ++j) units[j] = 1 / scales.column(marked_rows_[j].in_b);
    for (int64_t i = 0; i < data_.marked; ++i) {
      const real_t<T> unit = 1 / scales.row(marked_rows_[i].in_b);
      for (int64_t j = 0; j < (only_lower ? i + 1 : data_.marked); ++j) {
        const MarkedRow &of_row = marked_rows_[i], &of_column = marked_rows_[j];
        T value = scales.times(found[row_start(i) + j], unit, units[j]);
        int64_t row = of_row.row, column = of_column.column;
        if (only_lower && row < column) {
          std::swap(row, column);
          if (is_hermitian(data_.settings.type)) value = conjugate(value);
        }
        values[row_start(row) + column] = value;
      }
    }
    return true;
  }

  void keep_lower() {
    I kept = 0;
    for (int64_t i = 0, p = 0; i < data_.marked; ++i) {
      const I end = schur_ia_[i + 1];
      for (schur_ia_[i] = kept; p < end; ++p) {
        if (schur_ja_[p] > i) continue;
        schur_ja_[kept] = schur_ja_[p];
        schur_values_[kept++] = schur_values_[p];
      }
    }
    schur_ia_[data_.marked] = kept;
  }

  void find_diagonal(const Scales<I, T>& scales) {
    for (int64_t i = 0; i < data_.order; ++i) {
      const int64_t j = scales.row_in_a(i);
      const I* const end = data_.ja.data() + data_.ia[i + 1];
      const I* const found = std::lower_bound<const I*>(data_.ja.data() + data_.ia[i], end, j);
      if (found == end || *found != j) continue;
      diagonal_[j] = data_.factor->values.template as<T>()[found - data_.ja.data()];
      scales.undo(diagonal_[j], i, j);
    }
  }

  // The interchanges tell which row and column of B each pivot of the supernode came from.
  void place_pivots(int64_t k, const Scales<I, T>& scales) {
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
      scales.undo(pivots_[column] = pivots_of_b_[first + j], rows_[j], column);
    }
  }

  static void interchange(const Array<I>& pivots, int64_t first, int64_t width, I* items) {
    for (int64_t j = 0; pivots && j < width; ++j) {
      if (pivots[first + j] < 0) ++j;
      std::swap(items[j], items[std::abs(pivots[first + j]) - 1]);
    }
  }

  SolverData<I>& data_;
  Array<MarkedRow> marked_rows_;
  Array<I> schur_ia_, schur_ja_, rows_, columns_;
  Array<T> schur_values_, diagonal_, pivots_, pivots_of_b_;
};

}  // namespace ozr::solver
