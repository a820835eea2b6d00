// Serial kernels of the matrix times matrix products, on a range of rows. A thread takes its ranges in ascending
// order and keeps its scratch from one to the next.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <functional>

#include "common/any_index.h"
#include "common/work.h"
#include "core/graph/semiring.h"

namespace ozr::kernel {

// Values have the result's type. Without them every entry counts as 1.
struct CompressedRows {
  const void *ptr, *idx, *values;
};

// --- C = A B, row by row. `marker` has a word for each column of B, all -1 at first. ---

// Puts the number of entries of row i of C at row_count[i].
template <class P, class I>
void count_product_rows(int64_t first, int64_t end, const CompressedRows& a, const CompressedRows& b,
                        void* row_count_any, int64_t* marker) {
  const auto *a_ptr = static_cast<const P*>(a.ptr), *b_ptr = static_cast<const P*>(b.ptr);
  const auto *a_idx = static_cast<const I*>(a.idx), *b_idx = static_cast<const I*>(b.idx);
  P* row_count = static_cast<P*>(row_count_any);
  for (int64_t i = first; i < end; ++i) {
    int64_t count = 0;
    for (int64_t k = a_ptr[i]; k < a_ptr[i + 1]; ++k)
      for (int64_t j = b_ptr[a_idx[k]]; j < b_ptr[a_idx[k] + 1]; ++j) {
        count += marker[b_idx[j]] != i;
        marker[b_idx[j]] = i;
      }
    row_count[i] = static_cast<P>(count);
  }
}

// Sorts the columns of a long row. They are those that `marker` holds `mark` for.
template <class I>
[[gnu::noinline]] void sort_columns(I* first, I* last, const int64_t* marker, int64_t mark) {
  if (std::is_sorted(first, last)) return;  // as products of grids and bands are
  const auto [least, most] = std::minmax_element(first, last);
  if (*most - *least > 8 * (last - first)) return std::sort(first, last);
  for (I column = *least; first < last; ++column) {
    *first = column;
    first += marker[column] == mark;
  }
}

// Adds up the terms of row i, each where `marker` has its column's place.
template <class P, class I, class Out, class T>
[[gnu::always_inline]] inline void sum_terms(int64_t i, const CompressedRows& a, const CompressedRows& b,
                                             const int64_t* marker, T* sums) {
  const auto *a_ptr = static_cast<const P*>(a.ptr), *b_ptr = static_cast<const P*>(b.ptr);
  const auto *a_idx = static_cast<const I*>(a.idx), *b_idx = static_cast<const I*>(b.idx);
  const auto *a_values = static_cast<const Out*>(a.values), *b_values = static_cast<const Out*>(b.values);
  for (int64_t k = a_ptr[i]; k < a_ptr[i + 1]; ++k) {
    const Out factor = a_values[k];
    for (int64_t j = b_ptr[a_idx[k]]; j < b_ptr[a_idx[k] + 1]; ++j) {
      T& sum = sums[marker[b_idx[j]]];
      sum = add(sum, static_cast<T>(multiply(factor, b_values[j])));
    }
  }
}

// The same for a row of `count` places from `start` on, for so many terms that sums of C's type would lose digits.
// False without memory.
template <class Out, class P, class I>
[[gnu::noinline]] bool sum_many_terms(int64_t i, const CompressedRows& a, const CompressedRows& b,
                                      const int64_t* marker, Out* values, int64_t start, int64_t count) {
  const WorkArray<Sum<Out>> sums(count);
  if (!sums) return false;
  std::fill_n(sums.data(), count, 0);
  sum_terms<P, I, Out>(i, a, b, marker, sums.data() - start);
  std::copy_n(sums.data(), count, values + start);
  return true;
}

// Fills rows whose places are known, columns ascending.
template <class Out, class P, class I>
void fill_product_rows(int64_t first, int64_t end, const CompressedRows& a, const CompressedRows& b,
                       const void* c_ptr_any, void* c_idx_any, void* c_values_any, int64_t* marker) {
  const auto *a_ptr = static_cast<const P*>(a.ptr), *b_ptr = static_cast<const P*>(b.ptr);
  const auto *a_idx = static_cast<const I*>(a.idx), *b_idx = static_cast<const I*>(b.idx);
  const P* c_ptr = static_cast<const P*>(c_ptr_any);
  I* c_idx = static_cast<I*>(c_idx_any);
  Out* c_values = static_cast<Out*>(c_values_any);
  for (int64_t i = first; i < end; ++i) {
    if (c_ptr[i] == c_ptr[i + 1]) continue;
    // A column is new to this row while its mark lies before the row's first place.
    const int64_t start = c_ptr[i];
    int64_t filled = start;
    for (int64_t k = a_ptr[i]; k < a_ptr[i + 1]; ++k)
      for (int64_t j = b_ptr[a_idx[k]]; j < b_ptr[a_idx[k] + 1]; ++j) {
        if (marker[b_idx[j]] >= start) continue;
        marker[b_idx[j]] = start;
        c_idx[filled++] = b_idx[j];
      }
    if (constexpr int64_t few = 32; filled - start < few) std::sort(c_idx + start, c_idx + filled);
    else sort_columns(c_idx + start, c_idx + filled, marker, start);
    for (int64_t p = start; p < filled; ++p) marker[c_idx[p]] = p;
    if constexpr (!std::is_same_v<Out, Sum<Out>>)
      if (a_ptr[i + 1] - a_ptr[i] > most_terms &&
          sum_many_terms<Out, P, I>(i, a, b, marker, c_values, start, filled - start))
        continue;
    std::fill(c_values + start, c_values + filled, Out(0));
    sum_terms<P, I, Out>(i, a, b, marker, c_values);
  }
}

// --- C<M> = A B for a sparse mask: C has the mask's places, each a dot product. ---

struct MaskedProduct {
  CompressedRows a;       // by rows
  CompressedRows b;       // by columns
  CompressedRows b_rows;  // by rows, if they may serve as well
  bool wide_pointers;
  const void* c_ptr;
  void *c_idx, *c_values;
  // Mask values of the first place of C on; at most one of them is set.
  const uint8_t* mask_flags;
  const void* mask_values;  // of C's type
  // Places without a value are zombies: their column becomes negative. Otherwise they keep their 0.
  bool mark_zombies;
  // If it's there, long columns of B may be searched. All 0 at first, it has room for every 64th entry of B.
  uint8_t* column_order;
};

// Whether the mask has a place, but with the value 0.
template <class Out>
bool masked_out(const MaskedProduct& m, int64_t place) {
  if (m.mask_flags) return m.mask_flags[place] == 0;
  return m.mask_values && static_cast<const Out*>(m.mask_values)[place] == Out(0);
}

// A column of B that is this many times longer than a row of A isn't read whole for it, but searched.
inline constexpr int64_t longest_read_whole = 64;

// A row of A spread out, so that columns of B can be in any order: bits for the columns it has, and their values.
template <class Out>
struct SpreadRow {
  uint64_t* bits;
  Out* values;
  bool has(int64_t column) const { return bits[column >> 6] >> (column & 63) & 1; }
  void set(int64_t column) const { bits[column >> 6] |= uint64_t{1} << (column & 63); }
  void clear_around(int64_t column) const { bits[column >> 6] = 0; }
};

template <class T>
struct DotProduct {
  T sum = 0;
  int64_t terms = 0;
};

// A row of A, spread out, times the columns of B.
template <class Out, bool a_valued, bool b_valued, class I>
struct RowTimesColumns {
  SpreadRow<Out> row;
  const I* idx;
  const Out* values;

  RowTimesColumns(const MaskedProduct& m, SpreadRow<Out> row_)
      : row(row_), idx(static_cast<const I*>(m.b.idx)), values(static_cast<const Out*>(m.b.values)) {}

  template <class T>
  [[gnu::always_inline]] void meet(int64_t j, DotProduct<T>& product) const {
    const int64_t l = idx[j];
    if constexpr (!a_valued && !b_valued) {
      product.terms += row.has(l);
    } else if (row.has(l)) {
      ++product.terms;
      const Out right = b_valued ? values[j] : Out(1);
      product.sum = add(product.sum, T(a_valued ? multiply(row.values[l], right) : right));
    }
  }
  template <class T>
  DotProduct<T> read(int64_t start, int64_t stop) const {
    DotProduct<T> product;
    for (int64_t j = start; j < stop; ++j) meet(j, product);
    return product;
  }
};

// Whether a column of B ascends that starts at `place`. It is looked at once, by whoever comes first: a column that is
// searched is so long that it has a word of column_order to itself.
template <class I>
bool column_ascends(uint8_t* column_order, int64_t place, const I* first, const I* last) {
  enum : uint8_t { unknown, yes, no };
  const std::atomic_ref order(column_order[place / longest_read_whole]);
  uint8_t known = order.load(std::memory_order_relaxed);
  if (known == unknown) {
    known = std::adjacent_find(first, last, std::greater_equal<I>()) == last ? yes : no;  // repeated entries don't
    order.store(known, std::memory_order_relaxed);
  }
  return known == yes;
}

// Row i of A times a column of B that is long, or far longer than the row. A column with most vertices of a graph would
// be read whole for most rows, and is searched for their few entries instead. Apart, it leaves others their registers.
template <class Out, bool a_valued, bool b_valued, class I>
[[gnu::noinline]] DotProduct<Out> long_product(const MaskedProduct& m, SpreadRow<Out> row, int64_t i, int64_t start,
                                               int64_t stop) {
  const RowTimesColumns<Out, a_valued, b_valued, I> b(m, row);
  const AnyIndex a_ptr(m.a.ptr, m.wide_pointers);
  const I* a = static_cast<const I*>(m.a.idx) + a_ptr[i];
  const int64_t count = a_ptr[i + 1] - a_ptr[i];
  const I *from = b.idx + start, *const last = b.idx + stop;
  DotProduct<Sum<Out>> product;
  bool searched =
      m.column_order && stop - start > longest_read_whole * count && column_ascends(m.column_order, start, from, last);
  for (int64_t k = 0; searched && k < count; ++k) {
    from = std::lower_bound(from, last, a[k]);
    if (from != last && *from == a[k]) b.meet(from - b.idx, product);
    searched = k == 0 || a[k - 1] < a[k];
  }
  if (!searched) product = b.template read<Sum<Out>>(start, stop);
  return {static_cast<Out>(product.sum), product.terms};
}

// The first row from `row` on that has entries, or `end`. Rows without any come in long runs.
inline int64_t next_filled_row(const AnyIndex& ptr, int64_t row, int64_t end) {
  while (row + 8 <= end && ptr[row] == ptr[row + 8]) row += 8;
  while (row < end && ptr[row] == ptr[row + 1]) ++row;
  return row;
}

template <class Out, bool a_valued, bool b_valued, class I>
int64_t masked_rows(int64_t first, int64_t end, const MaskedProduct& m, SpreadRow<Out> row) {
  const AnyIndex a_ptr(m.a.ptr, m.wide_pointers), b_ptr(m.b.ptr, m.wide_pointers), c_ptr(m.c_ptr, m.wide_pointers);
  const auto* a_idx = static_cast<const I*>(m.a.idx);
  const auto* a_values = static_cast<const Out*>(m.a.values);
  const RowTimesColumns<Out, a_valued, b_valued, I> b(m, row);
  I* c_idx = static_cast<I*>(m.c_idx);
  Out* c_values = static_cast<Out*>(m.c_values);

  int64_t zombies = 0;
  for (int64_t i = first; i < end; ++i) {
    const auto [c_start, c_stop] = c_ptr.ends(i);
    const auto [a_start, a_stop] = a_ptr.ends(i);
    if (c_start == c_stop) {
      i = next_filled_row(c_ptr, i, end) - 1;
      continue;
    }
    if (a_start == a_stop) {
      const int64_t next = next_filled_row(a_ptr, i, end);
      if (m.mark_zombies) {
        std::fill(c_idx + c_ptr[i], c_idx + c_ptr[next], I(-1));
        zombies += c_ptr[next] - c_ptr[i];
      }
      i = next - 1;
      continue;
    }
    for (int64_t k = a_start; k < a_stop; ++k) {
      if constexpr (a_valued) {
        Out& value = row.values[a_idx[k]];
        value = add(row.has(a_idx[k]) ? value : Out(0), a_values[k]);  // repeated entries add up
      }
      row.set(a_idx[k]);
    }
    const int64_t longest = std::min(most_terms, longest_read_whole * (a_stop - a_start));
    for (int64_t k = c_start; k < c_stop; ++k) {
      DotProduct<Out> product;
      if (!masked_out<Out>(m, k)) {
        const auto [start, stop] = b_ptr.ends(c_idx[k]);
        product = __builtin_expect(stop - start > longest, false)
                      ? long_product<Out, a_valued, b_valued, I>(m, row, i, start, stop)
                      : b.template read<Out>(start, stop);
      }
      if constexpr (!a_valued && !b_valued) product.sum = static_cast<Out>(product.terms);
      c_values[k] = product.sum;
      if (product.terms == 0 && m.mark_zombies) {
        c_idx[k] = -1;
        ++zombies;
      }
    }
    for (int64_t k = a_start; k < a_stop; ++k) row.clear_around(a_idx[k]);
  }
  return zombies;
}

// `bits` are all 0 at first; `values` has room for a whole row. Gives the number of zombies made.
template <class Out, class I>
int64_t masked_rows(int64_t first, int64_t end, const MaskedProduct& m, uint64_t* bits, void* values) {
  const SpreadRow<Out> row{bits, static_cast<Out*>(values)};
  if (m.a.values && m.b.values) return masked_rows<Out, true, true, I>(first, end, m, row);
  if (m.a.values) return masked_rows<Out, true, false, I>(first, end, m, row);
  if (m.b.values) return masked_rows<Out, false, true, I>(first, end, m, row);
  return masked_rows<Out, false, false, I>(first, end, m, row);
}

// Keeps the entries that `keep(row, place)` wants, in their order, and gives their number. Rows start at place 0.
template <class P, class I, class V, class Keep>
int64_t filter_entries(int64_t nrows, void* ptr_any, void* idx_any, void* values_any, Keep keep) {
  P* ptr = static_cast<P*>(ptr_any);
  I* idx = static_cast<I*>(idx_any);
  V* values = static_cast<V*>(values_any);
  int64_t kept = 0, k = 0;
  for (int64_t i = 0; i < nrows; ++i) {
    for (const int64_t stop = ptr[i + 1]; k < stop; ++k) {
      if (!keep(i, k)) continue;
      idx[kept] = idx[k];
      values[kept++] = values[k];
    }
    ptr[i + 1] = static_cast<P>(kept);
  }
  return kept;
}

}  // namespace ozr::kernel
