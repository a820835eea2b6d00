// Serial kernels of a sparse matrix times a sparse vector. The product walks the columns that the vector selects and
// collects the terms of each row in a hash table.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>

#include "core/graph/mxv.h"

namespace ozr::kernel {

// A word holds a row's number + 1 and, below it, two bits of state; 0 is an empty place. Values stand at the place of
// their word and mean nothing before it is `filled`. A mask can mark rows before the product begins.
struct RowTable {
  static constexpr uint64_t marked = 1, filled = 2;

  int64_t size;  // a power of two
  uint64_t factor;
  int shift;
  uint64_t* words = nullptr;
  void* values = nullptr;
  bool takes_marked = true, takes_others = true;  // which rows the product may fill

  // Room for `most` of `nrows` rows. A table that would be about as large as the vector has a place for each row.
  static RowTable for_rows(int64_t most, int64_t nrows) {
    const bool direct = most >= nrows / 2;
    const uint64_t size = std::bit_ceil(std::max<uint64_t>(2, direct ? nrows : 2 * most + 1));
    const int shift = 64 - std::countr_zero(size);
    return {static_cast<int64_t>(size), direct ? uint64_t{1} << shift : 0x9E3779B97F4A7C15, shift};
  }
  bool in_row_order() const { return factor == uint64_t{1} << shift; }

  static uint64_t word(int64_t row, uint64_t state) { return static_cast<uint64_t>(row + 1) << 2 | state; }
  static int64_t row(uint64_t word) { return static_cast<int64_t>(word >> 2) - 1; }
  // The place of the row's word, or the empty one that it would take.
  int64_t find(int64_t row) const {
    int64_t place = static_cast<int64_t>(static_cast<uint64_t>(row) * factor >> shift);
    while (words[place] != 0 && RowTable::row(words[place]) != row) place = (place + 1) & (size - 1);
    return place;
  }
};

// A by columns, and the entries of x.
struct SelectedColumns {
  const void *col_ptr, *row_idx, *values;
  int64_t count;
  const void *x_idx, *x_values;
};

// The number of terms, or -1 when a column ends before it begins. Columns that lie wholly outside the rows
// lowest .. highest count nothing; this takes their rows to ascend.
template <class P, class I>
int64_t count_terms(const SelectedColumns& a, int64_t lowest, int64_t highest) {
  const P* col_ptr = static_cast<const P*>(a.col_ptr);
  const I *row_idx = static_cast<const I*>(a.row_idx), *x_idx = static_cast<const I*>(a.x_idx);
  int64_t terms = 0;
  for (int64_t k = 0; k < a.count; ++k) {
    const int64_t first = col_ptr[x_idx[k]], end = col_ptr[x_idx[k] + 1];
    if (end < first) return -1;
    if (end > first && row_idx[first] <= highest && row_idx[end - 1] >= lowest) terms += end - first;
  }
  return terms;
}

// The elements of the table's values. Only sums grow long: the other semirings choose one of their terms.
template <class Semiring, class Out>
using Collected = std::conditional_t<std::is_same_v<Semiring, PlusTimes>, Sum<Out>, Out>;

// Terms are taken in the order of x and of the stored columns: real sums depend on it, and `any` keeps the first.
template <class Semiring, class Out, class P, class I, class V, bool valued>
void accumulate(const SelectedColumns& a, const RowTable& table) {
  constexpr bool keeps_first = std::is_base_of_v<AnyTimes, Semiring>;
  const P* col_ptr = static_cast<const P*>(a.col_ptr);
  const I *row_idx = static_cast<const I*>(a.row_idx), *x_idx = static_cast<const I*>(a.x_idx);
  const V *values = static_cast<const V*>(a.values), *x_values = static_cast<const V*>(a.x_values);
  using Result = Collected<Semiring, Out>;
  Result* results = static_cast<Result*>(table.values);
  for (int64_t k = 0; k < a.count; ++k) {
    const V x = std::is_same_v<Semiring, AnyPair> ? V(1) : x_values[k];
    const int64_t end = col_ptr[x_idx[k] + 1];
    for (int64_t j = col_ptr[x_idx[k]]; j < end; ++j) {
      const int64_t place = table.find(row_idx[j]);
      const uint64_t word = table.words[place];
      if (word & RowTable::filled) {
        if constexpr (!keeps_first)
          results[place] = Semiring::combine(results[place], Result(mxv_term<Semiring, Out, valued>(values, j, x)));
      } else if (word != 0 ? table.takes_marked : table.takes_others) {
        results[place] = mxv_term<Semiring, Out, valued>(values, j, x);
        table.words[place] = RowTable::word(row_idx[j], RowTable::filled);
      }
    }
  }
}

inline int64_t count_filled(const RowTable& table) {
  return std::count_if(table.words, table.words + table.size, [](uint64_t w) { return w & RowTable::filled; });
}

template <class I>
void list_filled(const RowTable& table, I* rows) {
  for (int64_t place = 0; place < table.size; ++place)
    if (table.words[place] & RowTable::filled) *rows++ = static_cast<I>(RowTable::row(table.words[place]));
}

template <class Result, class V, class I>
void look_up(const RowTable& table, int64_t count, const I* rows, V* values) {
  for (int64_t i = 0; i < count; ++i)
    values[i] = static_cast<V>(static_cast<const Result*>(table.values)[table.find(rows[i])]);
}

}  // namespace ozr::kernel
