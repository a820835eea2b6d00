// The matrices inside a handle: compressed rows of square blocks, with what analyses have found out about them.
// CSR has blocks of size 1. A CSC matrix is kept as the rows of its transpose, so all code here speaks of rows.
#pragma once

#include "common/any_index.h"
#include "core/sparse/memory.h"
#include "ozr/sparse.h"

namespace ozr::sparse {

// Of the diagonal. A solve runs forward on the lower side and backward on the upper one.
enum class Side { lower, upper };

// Between an ozr_sparse_layout and Rows::block_layout.
inline int block_layout_of(int code) { return code == OZR_SPARSE_BY_ROWS ? 0 : code == OZR_SPARSE_BY_COLUMNS ? 1 : -1; }
inline int layout_code(int block_layout) { return block_layout ? OZR_SPARSE_BY_COLUMNS : OZR_SPARSE_BY_ROWS; }

// Sizes and arrays, whoever owns them; cheap to copy into a kernel. The arrays carry the base, the methods count from
// 0. I is the type of the indices, or AnyIndex.
template <class T, class I>
struct Rows {
  using Index = std::conditional_t<std::is_same_v<I, AnyIndex>, AnyIndex, I*>;
  int64_t rows = 0, cols = 0;  // in blocks
  int64_t block_size = 1;
  int base = 0;
  int block_layout = 0;                       // by rows, 1 by columns: the base that it goes with
  Index row_start{}, row_end{}, col_index{};  // row_start[0] exists even without rows
  T* values = nullptr;                        // null: a pattern

  int64_t first(int64_t row) const { return row_start[row] - base; }
  int64_t end(int64_t row) const { return row_end[row] - base; }
  int64_t column(int64_t position) const { return col_index[position] - base; }
  int64_t area() const { return block_size * block_size; }
  T* block(int64_t position) const { return values + position * area(); }
  int64_t in_block(int64_t r, int64_t c) const { return block_layout ? r + c * block_size : r * block_size + c; }
  // row_start[i + 1] is the end of row i, and the first one begins at position 0.
  bool three_array() const { return row_end == row_start + 1 && row_start[0] == base; }
  // The same, but the ends may lie in an array of their own; row_start[rows] need not exist.
  bool without_gaps() const {
    return three_array() || rows == 0 ||
           (row_start[0] == base && std::equal(row_end, row_end + rows - 1, row_start + 1));
  }
  int64_t nnz() const {  // in blocks
    if (three_array()) return first(rows);
    int64_t count = 0;
    for (int64_t i = 0; i < rows; ++i) count += end(i) - first(i);
    return count;
  }
};

// For kernels that read few indices beside all else, so that one does for both widths.
template <class T, class I>
Rows<T, AnyIndex> of_any_index(const Rows<T, I>& a) {
  return {a.rows, a.cols, a.block_size, a.base, a.block_layout, a.row_start, a.row_end, a.col_index, a.values};
}

// Each group is built when first needed (src/sparse/utilities.h), for sorted rows. Repeated diagonal entries add up.
template <class T, class I>
struct DiagonalData {
  // Positions from 0: row i has its diagonal at lower_end[i] .. upper_start[i], which are equal where it has none.
  Array<I> lower_end, upper_start;
  int64_t missing_count = 0;

  Array<T> diag_values;      // the diagonal blocks in the matrix's block layout, zero where missing
  Array<T> inv_diag;         // 1 / element for every scalar row, 0 for a zero
  int64_t zero_count = 0;    // the missing ones too
  bool has_inverses = true;  // false: one of the smallest numbers has none, and calls must divide

  Array<T> lu_blocks;        // getrf of each diagonal block itself, by columns whatever the block layout
  Array<int64_t> lu_pivots;  // block_size a block, from 1
  int64_t singular_count = 0;

  // All but the positions.
  void forget_values() {
    for (Array<T>* values : {&diag_values, &inv_diag, &lu_blocks}) *values = {};
    lu_pivots = {};
  }
};

template <class T, class I>
struct Matrix : Record, Rows<T, I> {
  bool sorted = false;  // known to be
  Array<I> own_start, own_index;
  Array<T> own_values;
  Array<T> conj_values;  // of a complex matrix that holds A^T, once A^H was asked for
  DiagonalData<T, I> diagonal;

  Matrix() = default;
  // Borrows the arrays: what is sorted or closed up then goes into private ones.
  explicit Matrix(const Rows<T, I>& a) : Rows<T, I>(a) {}

  bool owns_arrays() const { return static_cast<bool>(own_start); }
  // For the transposed matrix of a handle: the values of op(A).
  T* values_for(int op) const {
    return op == OZR_SPARSE_CONJUGATE_TRANSPOSE && conj_values ? conj_values.data() : this->values;
  }

  // A matrix of these sizes, base and block layout, with row pointers to be filled. Null without memory.
  static Owned<Matrix> shaped(const Rows<T, I>& like) {
    auto a = make<Matrix>();
    if (!a || !a->own_start.take(like.rows + 1)) return nullptr;
    static_cast<Rows<T, I>&>(*a) = like;
    a->own_start[0] = static_cast<I>(like.base);
    a->use_own_arrays();
    return a;
  }
  // Room for `count` blocks. Without memory it is left with its row pointers alone.
  [[nodiscard]] bool take_entries(int64_t count, bool with_values) {
    int64_t elements = 0;
    own_values = {};
    const bool there = !__builtin_mul_overflow(count, this->area(), &elements) && own_index.take(count) &&
                       (!with_values || own_values.take(elements));
    if (!there) own_index = {};
    use_own_arrays();
    return there;
  }
  void drop_entries() {
    own_index = {};
    own_values = {};
    use_own_arrays();
  }
  void use_own_arrays() {
    this->row_start = own_start.data();
    this->row_end = own_start ? own_start.data() + 1 : nullptr;
    this->col_index = own_index.data();
    this->values = own_values.data();
  }
};

// The arrays of a COO handle; always the caller's.
template <class T, class I>
struct Coordinates {
  I count = 0;
  I *row = nullptr, *col = nullptr;
  T* values = nullptr;
};

}  // namespace ozr::sparse
