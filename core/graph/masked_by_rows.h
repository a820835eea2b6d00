// A row of C<M> = A B for a sparse mask, with B by rows: its terms are added up by column, where the mask has one. The
// same as the dot products of masked_rows, but far shorter where columns that many rows ask for are long.
#pragma once

#include <algorithm>
#include <cstdint>

#include "common/any_index.h"
#include "core/graph/mxm.h"

namespace ozr::kernel {

// Whether row i of C takes less than half the time with B by rows.
template <class I>
bool rows_are_shorter(int64_t i, const MaskedProduct& m) {
  const AnyIndex a_ptr(m.a.ptr, m.wide_pointers), c_ptr(m.c_ptr, m.wide_pointers);
  const AnyIndex columns(m.b.ptr, m.wide_pointers), rows(m.b_rows.ptr, m.wide_pointers);
  const auto length = [](const AnyIndex& ptr, int64_t line) { return ptr[line + 1] - ptr[line]; };
  const I *a_idx = static_cast<const I*>(m.a.idx), *c_idx = static_cast<const I*>(m.c_idx);
  const int64_t most = longest_read_whole * length(a_ptr, i);
  int64_t ahead = 0;
  for (int64_t k = c_ptr[i]; k < c_ptr[i + 1]; ++k) ahead += std::min(length(columns, c_idx[k]), most);
  for (int64_t k = a_ptr[i]; k < a_ptr[i + 1] && ahead > 0; ++k) ahead -= 2 * length(rows, a_idx[k]);
  return ahead > 0;
}

// Lists which of `count` columns the row has, without a branch: it couldn't be foretold.
template <class I>
[[gnu::noinline]] int64_t list_common(const uint64_t* bits, const I* columns, int64_t count, int32_t* list) {
  int64_t found = 0;
  for (int32_t j = 0; j < count; ++j) {
    list[found] = j;
    found += bits[columns[j] >> 6] >> (columns[j] & 63) & 1;
  }
  return found;
}

template <class Out>
struct ColumnSum {
  Sum<Out> sum;
  int64_t terms;
};

// `column_bits` and `row_bits` (columns and rows of B) are all 0 between calls; `sums` has room for a row of C.
// Gives the number of zombies made.
template <class Out, class I>
int64_t masked_row_by_rows(int64_t i, const MaskedProduct& m, uint64_t* column_bits, void* sums, uint64_t* row_bits) {
  const AnyIndex a_ptr(m.a.ptr, m.wide_pointers), b_ptr(m.b_rows.ptr, m.wide_pointers), c_ptr(m.c_ptr, m.wide_pointers);
  const auto *a_idx = static_cast<const I*>(m.a.idx), *b_idx = static_cast<const I*>(m.b_rows.idx);
  const auto *a_values = static_cast<const Out*>(m.a.values), *b_values = static_cast<const Out*>(m.b_rows.values);
  I* c_idx = static_cast<I*>(m.c_idx);
  Out* c_values = static_cast<Out*>(m.c_values);
  const SpreadRow<ColumnSum<Out>> row{column_bits, static_cast<ColumnSum<Out>*>(sums)};
  const SpreadRow<Out> met{row_bits, nullptr};

  for (int64_t k = c_ptr[i]; k < c_ptr[i + 1]; ++k) {
    row.values[c_idx[k]] = {};
    row.set(c_idx[k]);
  }
  for (int64_t k = a_ptr[i]; k < a_ptr[i + 1]; ++k) {
    if (!a_values) {  // repeated entries without values count once
      if (met.has(a_idx[k])) continue;
      met.set(a_idx[k]);
    }
    const Out factor = a_values ? a_values[k] : Out(1);
    constexpr int64_t most = 256;
    for (int64_t start = b_ptr[a_idx[k]], stop = b_ptr[a_idx[k] + 1]; start < stop; start += most) {
      int32_t list[most];
      const int64_t found = list_common(column_bits, b_idx + start, std::min(most, stop - start), list);
      for (int64_t n = 0; n < found; ++n) {
        const int64_t j = start + list[n];
        ColumnSum<Out>& column = row.values[b_idx[j]];
        const Out term = b_values ? multiply(factor, b_values[j]) : factor;
        column.sum = add(column.sum, Sum<Out>(term));
        ++column.terms;
      }
    }
  }
  if (!a_values)
    for (int64_t k = a_ptr[i]; k < a_ptr[i + 1]; ++k) met.clear_around(a_idx[k]);

  int64_t zombies = 0;
  for (int64_t k = c_ptr[i]; k < c_ptr[i + 1]; ++k) {
    const ColumnSum<Out> column = masked_out<Out>(m, k) ? ColumnSum<Out>{} : row.values[c_idx[k]];
    row.clear_around(c_idx[k]);
    c_values[k] = static_cast<Out>(column.sum);
    if (column.terms == 0 && m.mark_zombies) {
      c_idx[k] = -1;
      ++zombies;
    }
  }
  return zombies;
}

}  // namespace ozr::kernel
