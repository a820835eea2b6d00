/*
 * Exchanges rows and columns by a counting sort. A serial pass counts the entries of each column
 * and notes the rank of each entry within its column, and a running sum turns the counts into
 * column starts. Start plus rank is then a place no other entry has, so a team can move the rows
 * in any order without locks and with the same result.
 */
#include "graph/transposed_copy.h"

#include <limits>

#include "common/team.h"
#include "core/graph/balance.h"
#include "graph/kernel_table.h"
#include "graph/records.h"
#include "graph/threads.h"

namespace ozr::graph {
namespace {

// Value type of a structure-only copy; the code that moves or returns values is compiled out for
// it.
struct nothing {};

// Values are only moved, so their width is all that matters.
template <class T>
using bits_of = std::conditional_t<sizeof(T) == 8, uint64_t, std::conditional_t<sizeof(T) == 4, uint32_t, uint8_t>>;

template <class T>
Array new_array(int64_t count) {
  return Array::create(count * sizeof(T), 0);
}

// The arrays of a form.
template <class P, class I, class V>
struct Arrays {
  P* ptr;
  I* idx;
  V* values;
};

// Moves the entries of some rows. What it reads comes by value, so that it stays in registers.
template <class P, class I, class V>
void move_rows(int64_t row, int64_t end, Arrays<const P, const I, const V> from, const P* rank_in_column,
               Arrays<const P, I, V> to) {
  // Row pointers may start above zero, while ranks are numbered from 0.
  const int64_t first = from.ptr[0];
  for (int64_t j = from.ptr[row]; row < end; ++row)
    for (const int64_t stop = from.ptr[row + 1]; j < stop; ++j) {
      const int64_t place = to.ptr[from.idx[j]] + rank_in_column[j - first];
      to.idx[place] = static_cast<I>(row);
      if constexpr (!std::is_same_v<V, nothing>) to.values[place] = from.values[j];
    }
}

template <class P, class I, class V>
int32_t transposed_copy(int64_t nrows, int64_t ncols, const void* row_ptr_in, const void* col_idx_in,
                        const void* values_in, void** col_ptr_out, void** row_idx_out, void** values_out) {
  constexpr bool valued = !std::is_same_v<V, nothing>;
  // Row numbers become the indices of the result, so they must fit its index type.
  if (sizeof(I) == 4 && nrows > std::numeric_limits<int32_t>::max()) return OZR_GRAPH_NOT_SUPPORTED;
  const auto* row_ptr = static_cast<const P*>(row_ptr_in);
  const auto* col_idx = static_cast<const I*>(col_idx_in);
  const auto* values = static_cast<const V*>(values_in);
  const int64_t first = row_ptr[0], nnz = row_ptr[nrows] - first;
  const int64_t parts = threads_for(nnz, 5e5);

  // Must start zeroed, as the counts are built up in place.
  Array columns = Array::owned(ozr_serv_calloc(ncols + 1, sizeof(P), alignment), 0);
  Array rows = new_array<I>(nnz);
  Array moved = valued ? new_array<V>(nnz) : Array();
  const WorkArray<P> rank_in_column(nnz);
  const WorkArray<int64_t> bounds(parts + 1);
  if (!columns || !rows || (valued && !moved) || !rank_in_column || !bounds) return OZR_GRAPH_NO_MEMORY;

  // One pass finds the place of every entry, so that the threads can then move them freely.
  P* col_ptr = columns.as<P>();
  // Counts go one slot up, so that the sum leaves starts. Columns 2, 0, 2 of three get ranks 0, 0,
  // 1 and counts 0, 1, 0, 2, which sum to 0, 1, 1, 3; the entries land at 1, 0, 2.
  for (int64_t j = 0; j < nnz; ++j) rank_in_column[j] = col_ptr[col_idx[first + j] + 1]++;
  for (int64_t c = 0; c < ncols; ++c) col_ptr[c + 1] += col_ptr[c];

  kernel::balance_work(nrows, parts, row_ptr, bounds.data());
  run_team(parts, [&](Team team) {
    // The team may have fewer threads than parts: with 8 parts and 3 threads, rank 0 takes 0, 3
    // and 6.
    for (int64_t part = team.rank; part < parts; part += team.size)
      move_rows<P, I, V>(bounds[part], bounds[part + 1], {row_ptr, col_idx, values}, rank_in_column.data(),
                         {col_ptr, rows.as<I>(), moved.as<V>()});
  });
  *col_ptr_out = columns.release();
  *row_idx_out = rows.release();
  // A structure-only copy leaves the caller's values pointer untouched.
  if constexpr (valued) *values_out = moved.release();
  return OZR_GRAPH_SUCCESS;
}

constexpr auto create_transposed_format = build_table<TransposedCopy, 40>([]<int slot>() -> TransposedCopy* {
  using Value = bits_of<value_at<digit(slot, 2, 5)>>;
  return &transposed_copy<pointer_at<digit(slot, 20, 2)>, index_at<digit(slot, 10, 2)>,
                          std::conditional_t<digit(slot, 1, 2) == 1, nothing, Value>>;
});

}  // namespace

TransposedCopy* extract_create_transposed_format_thr_funcptr(int32_t ptr_type, int32_t idx_type, int32_t value_type,
                                                             int32_t structure_only) {
  // Digits 1, 0, 3 with structure_only 1 give slot 27; any other structure_only value selects a
  // copy with values.
  return create_transposed_format[20 * pointer_digit(ptr_type) + 10 * index_digit(idx_type) +
                                  2 * value_digit(value_type) + (structure_only == 1)];
}

}  // namespace ozr::graph
