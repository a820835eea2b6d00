// Serial kernels of a sparse matrix times a sparse vector. The product walks the columns that the vector selects, lists
// the rows that it meets, and collects the terms of each. What it costs depends on those columns alone, not on the
// length of the vector: a search through a graph makes thousands of products that meet a few rows each.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>

#include "core/graph/balance.h"
#include "core/graph/mxv.h"

namespace ozr::kernel {

// Both kinds of table give a row its place among the values, and tell whether it may come and whether it is there.

// For each row a byte, all 0 between calls.
struct RowFlags {
  uint8_t* flags = nullptr;
  // Null, or keeps out the rows where it is 0. If complemented, the others.
  const uint8_t* mask = nullptr;
  bool complement = false;
  // In a search nothing foretells whether a row may come or is there already, so where it comes once both are one
  // branch.
  template <bool once>
  bool takes(int64_t row) const {
    return !((mask ? complement ? mask[row] : !mask[row] : 0) | (once ? flags[row] : 0));
  }
  int64_t place(int64_t row) const { return row; }
  bool has(int64_t place) const { return flags[place] != 0; }
  void add(int64_t row, int64_t) const { flags[row] = 1; }
};

// For a vector that is far longer than the matrix has entries. A word holds a row's number + 1; 0 is an empty place.
struct RowHash {
  uint64_t* words = nullptr;
  int64_t size = 0;  // a power of two, above the number of rows that may come

  static int64_t size_for(int64_t rows) { return static_cast<int64_t>(std::bit_ceil<uint64_t>(2 * rows + 2)); }
  int64_t place(int64_t row) const {
    const int shift = 64 - std::countr_zero(static_cast<uint64_t>(size));
    int64_t place = static_cast<int64_t>(static_cast<uint64_t>(row) * 0x9E3779B97F4A7C15 >> shift);
    while (words[place] != 0 && words[place] != static_cast<uint64_t>(row) + 1) place = (place + 1) & (size - 1);
    return place;
  }
  template <bool>
  bool takes(int64_t) const {
    return true;
  }
  bool has(int64_t place) const { return words[place] != 0; }
  void add(int64_t row, int64_t place) const { words[place] = static_cast<uint64_t>(row) + 1; }
};

struct RowTable {
  RowFlags rows;  // if it has flags
  RowHash hash;   // otherwise
  void* values;   // at the places of the rows
  void* list;     // the rows found, of the vector's index type

  // Calls f(the table in use).
  template <class F>
  auto with(F f) const {
    return rows.flags ? f(rows) : f(hash);
  }
};

// A by columns, and the entries of x.
struct SelectedColumns {
  const void *col_ptr, *row_idx, *values;
  int64_t count;
  const void *x_idx, *x_values;
};

template <class P, class I>
int64_t count_terms(const SelectedColumns& a) {
  const P* col_ptr = static_cast<const P*>(a.col_ptr);
  const I* x_idx = static_cast<const I*>(a.x_idx);
  int64_t terms = 0;
  for (int64_t k = 0; k < a.count; ++k) terms += std::max<int64_t>(col_ptr[x_idx[k] + 1] - col_ptr[x_idx[k]], 0);
  return terms;
}

// The elements of the table's values. Only sums grow long: the other semirings choose one of their terms.
template <class Semiring, class Out>
using Collected = std::conditional_t<std::is_same_v<Semiring, PlusTimes>, Sum<Out>, Out>;

struct Found {
  int64_t rows;
  bool sound;  // false if a column ends before it begins
};

// Terms are taken in the order of x and of the stored columns: real sums depend on it, and `any` keeps the first.
template <class Semiring, class Out, class P, class I, bool valued>
Found collect(const SelectedColumns& a, const RowTable& table) {
  constexpr bool all_one = std::is_same_v<Semiring, AnyPair>;  // which nobody needs to keep
  constexpr int64_t ahead = 8;                                 // columns lie anywhere
  constexpr bool keeps_first = std::is_base_of_v<AnyTimes, Semiring>;
  const P* col_ptr = static_cast<const P*>(a.col_ptr);
  const I *row_idx = static_cast<const I*>(a.row_idx), *x_idx = static_cast<const I*>(a.x_idx);
  const Out *values = static_cast<const Out*>(a.values), *x_values = static_cast<const Out*>(a.x_values);
  using Result = Collected<Semiring, Out>;
  Result* results = static_cast<Result*>(table.values);
  I* const list = static_cast<I*>(table.list);
  return table.with([=, count = a.count](auto rows) {
    int64_t found = 0;
    for (int64_t k = 0; k < count; ++k) {
      const int64_t first = col_ptr[x_idx[k]], end = col_ptr[x_idx[k] + 1];
      if (end < first) return Found{found, false};
      if (k + ahead < count) __builtin_prefetch(row_idx + col_ptr[x_idx[k + ahead]]);
      const Out x = all_one ? Out(1) : x_values[k];
      for (int64_t j = first; j < end; ++j) {
        const I row = row_idx[j];
        if (!rows.template takes<keeps_first>(row)) continue;
        const int64_t place = rows.place(row);
        if (rows.has(place)) {
          if constexpr (!keeps_first)
            results[place] = Semiring::combine(results[place], Result(mxv_term<Semiring, valued>(values, j, x)));
        } else {
          rows.add(row, place);
          list[found++] = row;
          if constexpr (!all_one) results[place] = mxv_term<Semiring, valued>(values, j, x);
        }
      }
    }
    return Found{found, true};
  });
}

// Sorts by moving each row back to its place. False if that takes too long; all rows are still there then.
template <class I>
bool sort_nearly_sorted(int64_t count, I* rows) {
  int64_t moves = 2 * count;
  for (int64_t i = 1; i < count && moves >= 0; ++i) {
    const I row = rows[i];
    int64_t place = i;
    for (; place > 0 && rows[place - 1] > row; --place) rows[place] = rows[place - 1];
    rows[place] = row;
    moves -= i - place;
  }
  return moves >= 0;
}

// Sorts rows without repeats. `bits` is null, or has a 0 for each row, also afterwards.
template <class I>
void sort_rows(int64_t count, I* rows, uint64_t* bits) {
  if (sort_nearly_sorted(count, rows)) return;  // as most numberings of grids and roads have them found
  const auto [lowest, highest] = std::minmax_element(rows, rows + count);
  int64_t word = *lowest >> 6;
  const int64_t last = *highest >> 6;
  if (constexpr int64_t words_a_row = 32; !bits || last - word > words_a_row * count)
    return std::sort(rows, rows + count);
  for (int64_t i = 0; i < count; ++i) bits[rows[i] >> 6] |= uint64_t{1} << (rows[i] & 63);
  for (; word <= last; ++word)
    for (uint64_t left = std::exchange(bits[word], 0); left != 0; left &= left - 1)
      *rows++ = static_cast<I>(64 * word + std::countr_zero(left));
}

template <class Result, class V, class I>
void look_up(const RowTable& table, int64_t count, const I* rows, V* values) {
  table.with([=, from = static_cast<const Result*>(table.values)](auto places) {
    for (int64_t i = 0; i < count; ++i) values[i] = static_cast<V>(from[places.place(rows[i])]);
  });
}

}  // namespace ozr::kernel
