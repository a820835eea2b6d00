// Where the stored entries of a symmetric matrix go in the panels of its factor. Serial; the caller gives all memory.
#include <cmath>
#include <cstdlib>
#include <numeric>

#include "core/solver/threaded/analysis.h"

namespace ozr::solver {
namespace {

using threaded::ValueMapArguments;

// From this length on, a pass over all n columns orders a row sooner than comparisons do.
int64_t sort_limit(int64_t n) {
  int64_t m = n;
  // m shrinks once more after the first length that passes, and the added quarter about makes up
  // for it. For n = 100 it goes 100, 80, 64, 51, 40; 40 passes, m becomes 32, and 32 + 8 = 40 is
  // returned.
  for (bool costly = n > 0; costly; m = static_cast<int64_t>(static_cast<float>(m) * 0.8f))
    costly = 3.0 * m * std::log(m) + 1 > 5.0 * n;
  return std::min(m + m / 4, n);
}

// Writes each stored entry off the diagonal into two rows of the new order, its own and the
// mirrored one. The first entry of every input list must be the diagonal, which is written once.
template <class I>
void fill_both_triangles(const ValueMapArguments<I>& a) {
  const I n = *a.n;
  I* const starts = a.full_row_start;
  std::fill_n(starts, n + 1, 0);
  starts[0] = 1;
  for (I j = 0; j < n; ++j) {
    // The - 1 leaves out the diagonal, which the loop below counts. New numbers start at 1, so
    // each count lands one slot after its row, as the running sum needs.
    starts[a.old_to_new[j]] += a.row_start[j + 1] - a.row_start[j] - 1;
    for (I k = a.row_start[j]; k < a.row_start[j + 1]; ++k) ++starts[a.old_to_new[a.col_index[k - 1] - 1]];
  }
  std::partial_sum(starts, starts + n + 1, starts);

  I* const next = a.work_a;
  std::copy_n(starts, n, next);
  const auto append = [&](I row, I column, I source) {
    const I place = next[row - 1]++ - 1;
    a.full_col_index[place] = column;
    a.full_source[place] = source;
  };
  for (I i = 1; i <= n; ++i) {
    const I j = a.new_to_old[i - 1] - 1;
    append(i, i, a.row_start[j]);
    for (I k = a.row_start[j] + 1; k < a.row_start[j + 1]; ++k) {
      const I other = a.old_to_new[a.col_index[k - 1] - 1];
      append(other, i, k);
      // The minus marks the copy in the row that owns the input list; map_columns carries the sign
      // over to the factor position.
      append(i, other, -k);
    }
  }
}

template <class I>
void sort_rows(const ValueMapArguments<I>& a) {
  const I n = *a.n;
  const int64_t limit = sort_limit(n);
  for (I i = 0; i < n; ++i) {
    const I length = a.full_row_start[i + 1] - a.full_row_start[i];
    I* const columns = a.full_col_index + a.full_row_start[i] - 1;
    I* const sources = a.full_source + a.full_row_start[i] - 1;
    if (length < limit) {
      threaded::sort_by_keys(threaded::SortArguments<I>{&length, columns, sources, a.work_b, a.sort_work});
      continue;
    }
    // A full row overwrites every slot, so only shorter ones need the zeros.
    if (length < n) std::fill_n(a.work_b, n, 0);  // no source is 0
    for (I q = 0; q < length; ++q) a.work_b[columns[q] - 1] = sources[q];
    // Columns must differ within a row, because the scan ends only when it has met `length` of
    // them.
    for (I column = 1, q = 0; q < length; ++column)
      if (a.work_b[column - 1]) {
        columns[q] = column;
        sources[q++] = a.work_b[column - 1];
      }
  }
}

template <class I>
void map_columns(const ValueMapArguments<I>& a) {
  I* const place_of = a.work_a;
  I next = 0;
  a.map_column_start[0] = 1;
  for (I s = 0; s < *a.supernode_count; ++s) {
    const I* const list = a.supernode_index + a.supernode_index_start[s] - 1;
    const I height = a.supernode_index_start[s + 1] - a.supernode_index_start[s];
    // Places of earlier supernodes are not cleared, so every row used below must be in this
    // supernode's list.
    for (I p = 0; p < height; ++p) place_of[list[p] - 1] = p;
    int64_t top = a.factor_column_start[a.supernode_first[s] - 1];
    for (I column = a.supernode_first[s]; column < a.supernode_first[s + 1]; ++column, top += height) {
      for (I t = a.full_row_start[column - 1] - 1; t < a.full_row_start[column] - 1; ++t) {
        const I row = a.full_col_index[t], source = a.full_source[t];
        // Of the two copies of an entry, only the one on or below the diagonal is kept, so each
        // stored entry is mapped once.
        if (row < column) continue;
        // With top = 1 and height = 4, the second column starts at 5, and its row at place 2 goes
        // to 7.
        const int64_t position = top + place_of[row - 1];
        a.map_input_pos[next] = std::abs(source);
        a.map_factor_pos[next] = source > 0 ? position : -position;
        if (*a.want_input_rows) a.map_input_row[next] = a.new_to_old[row - 1];
        ++next;
      }
      a.map_column_start[column] = next + 1;
    }
  }
}

// The order matters: map_columns reuses work_a, which holds the write positions during the fill,
// and sorted rows make the factor rows ascend within each column.
template <class I>
void make_value_map(const ValueMapArguments<I>& a) {
  fill_both_triangles(a);
  sort_rows(a);
  map_columns(a);
}

}  // namespace

#define EXPORT(b, I) \
  OZR_EXPORT_DRIVER(void, ozr_qbx_##b##invs_perm_mod_quorbex, make_value_map, ValueMapArguments, OZR_QBX_VALUE_MAP, I)
OZR_FOR_SOLVER_INDICES(EXPORT)

}  // namespace ozr::solver
