// The one layout of a factor, and the one way to read it.
//
// The arrays hold numbers that count from 1, as the drivers take them. Everything that these classes give counts from
// 0. A "block" is a row in scalar storage, and a block row otherwise; "scalar" always means single rows.
//
// A supernode is a run of columns with one list of blocks: its own, then those below, ascending. Its values are one
// dense panel by columns, the whole diagonal block on top. Pivots stay inside that block; once it is factored:
//   cholesky       A11 = L11 L11^H                 L21 = A21 L11^-H
//   diagonal, bunch_kaufman
//                  P A11 P^T = L11 D L11^*         L21 = A21 P^T L11^-* D^-1      (* is H if Hermitian, else T)
//   lu             P A11 Q = L11 U11               L21 = A21 Q U11^-1,   U12 = L11^-1 P A12
// But for Cholesky, L11 is a plain unit triangle, and D or U11 lie on the diagonal. Of a 2 x 2 pivot in columns j and
// j + 1, D(j + 1, j) lies at (j, j + 1), and (j + 1, j) holds zero. U12 is stored transposed, not conjugated.
// `pivots` gives P: row j was exchanged with row pivots[j] of the block, counted from 1, for j in turn. A 2 x 2 pivot
// has -p in both entries: its second row was exchanged with row p. `column_pivots` gives Q in the same way.
#pragma once

#include <cstdint>

#include "common/splits.h"
#include "core/solver/method.h"

namespace ozr::solver {

// The list of blocks of one supernode.
template <class I>
struct RowList {
  const I* entries = nullptr;
  int64_t count = 0;
  int64_t own = 0;  // the first so many are the diagonal block
  int64_t block_size = 1;
  const int64_t* block_first = nullptr;  // varying blocks only
  const int64_t* offsets = nullptr;      // varying blocks only; where null, offset() adds up the sizes

  bool scalar() const { return block_size == 1 && !block_first; }
  int64_t block(int64_t place) const { return entries[place] - 1; }
  // The scalar rows of the block at this place of the list.
  Range rows(int64_t place) const {
    const int64_t b = block(place);
    if (!block_first) return {b * block_size, block_size};
    return {block_first[b] - 1, block_first[b + 1] - block_first[b]};
  }
  // Scalar rows of the panel above this place; `count` gives the height.
  int64_t offset(int64_t place) const {
    if (!block_first) return place * block_size;
    if (offsets && place > 0) return offsets[place - 1] + rows(place - 1).count;
    int64_t sum = 0;
    for (int64_t p = 0; p < place; ++p) sum += rows(p).count;
    return sum;
  }
  Range below() const { return {own, count - own}; }

  // visit(scalar row) for all blocks at these places.
  template <class Visit>
  void for_each_row(Range places, Visit&& visit) const {
    if (scalar()) {
      for (int64_t p = places.first; p < places.end(); ++p) visit(block(p));
      return;
    }
    for (int64_t p = places.first; p < places.end(); ++p)
      for (int64_t row = rows(p).first, end = rows(p).end(); row < end; ++row) visit(row);
  }
};

// One supernode with its values, wherever they lie: in a factor, in a buffer of a file, in a message.
template <class I, class T>
struct Panel {
  int64_t first = 0;  // scalar column
  int64_t width = 0, height = 0;
  RowList<I> list;
  T* l = nullptr;  // height x width
  T* u = nullptr;  // (height - width) x width
  I* pivots = nullptr;
  I* column_pivots = nullptr;
  T* inverse = nullptr;  // width x width, where it is kept: L11^-1 and U11^-1, each in the place of its triangle

  int64_t below() const { return height - width; }
};

// Where everything lies, without the values.
template <class I>
struct Layout {
  int64_t supernode_count = 0;
  const I* supernode_first = nullptr;              // block column of each supernode, and one more
  const int64_t* supernode_index_start = nullptr;  // of its list in supernode_index, and one more
  const I* supernode_index = nullptr;
  const int64_t* factor_column_start = nullptr;  // of each block column of L, counted in blocks, and one more
  const int64_t* u_column_start = nullptr;       // the same for U, but in scalars with varying blocks; null without U
  int64_t block_size = 1;
  // Varying blocks, in the factor's order: first scalar row of each, first value of each block column of L, and for
  // each entry of supernode_index the scalar rows above it in its panel.
  const int64_t* block_first = nullptr;
  const int64_t* vbsr_value_start = nullptr;
  const int64_t* vbsr_row_offset = nullptr;

  // The following also take supernode_count, and give the end then.
  int64_t first_block(int64_t k) const { return supernode_first[k] - 1; }
  int64_t first_column(int64_t k) const {
    return block_first ? block_first[first_block(k)] - 1 : first_block(k) * block_size;
  }
  int64_t l_start(int64_t k) const {
    const int64_t b = first_block(k);
    return block_first ? vbsr_value_start[b] - 1 : (factor_column_start[b] - 1) * block_size * block_size;
  }
  int64_t u_start(int64_t k) const {
    return u_column_start ? (u_column_start[first_block(k)] - 1) * block_size * block_size : 0;
  }

  int64_t order() const { return first_column(supernode_count); }
  int64_t width(int64_t k) const { return first_column(k + 1) - first_column(k); }
  int64_t height(int64_t k) const {
    if (block_first) return (l_start(k + 1) - l_start(k)) / width(k);
    return (supernode_index_start[k + 1] - supernode_index_start[k]) * block_size;
  }
  RowList<I> list(int64_t k) const {
    const int64_t start = supernode_index_start[k] - 1;
    return {supernode_index + start,
            supernode_index_start[k + 1] - 1 - start,
            first_block(k + 1) - first_block(k),
            block_size,
            block_first,
            vbsr_row_offset ? vbsr_row_offset + start : nullptr};
  }
};

template <class I, class T>
struct FactorView : Layout<I> {
  T* l_values = nullptr;
  T* u_values = nullptr;
  I* pivots = nullptr;  // one for each scalar column; null where the kind has none
  I* column_pivots = nullptr;
  int64_t l_origin = 0, u_origin = 0;  // where the values begin, if they are only those of a run of supernodes
  T* inverse_blocks = nullptr;
  const int64_t* inverse_block_start = nullptr;

  Panel<I, T> panel(int64_t k) const {
    return panel_at(k, l_values + (this->l_start(k) - l_origin),
                    u_values ? u_values + (this->u_start(k) - u_origin) : nullptr);
  }
  // For values that are kept elsewhere.
  Panel<I, T> panel_at(int64_t k, T* l, T* u) const {
    const int64_t first = this->first_column(k);
    return {first,
            this->width(k),
            this->height(k),
            this->list(k),
            l,
            u,
            pivots ? pivots + first : nullptr,
            column_pivots ? column_pivots + first : nullptr,
            inverse_blocks ? inverse_blocks + inverse_block_start[k] : nullptr};
  }
};

// The earlier supernodes that have rows in the columns of each supernode, ascending.
template <class I>
struct UpdateLists {
  const int64_t* update_list_start = nullptr;  // from 0
  const I* update_source = nullptr;
  const I* update_row_count = nullptr;

  Range entries(int64_t k) const { return {update_list_start[k], update_list_start[k + 1] - update_list_start[k]}; }
  int64_t source(int64_t entry) const { return update_source[entry] - 1; }
  // Blocks of the source from its first one in the target's columns to the end of its list.
  int64_t tail(int64_t entry) const { return update_row_count[entry]; }
};

}  // namespace ozr::solver
