// A vector that selects rows: those where it has an entry other than 0.
#pragma once

#include <algorithm>
#include <cstdint>

#include "core/graph/mxspv.h"

namespace ozr::kernel {

struct VectorMask {
  int64_t count;
  const void *indices, *values;
  bool dense;       // a value for each row; the indices are not read
  bool complement;  // selects all other rows
};

// Marks the rows of a sparse mask's entries in an empty table.
template <class I, class V>
void mark_rows(const VectorMask& mask, const RowTable& table) {
  const I* indices = static_cast<const I*>(mask.indices);
  const V* values = static_cast<const V*>(mask.values);
  for (int64_t j = 0; j < mask.count; ++j)
    if (values[j] != V(0)) table.words[table.find(indices[j])] = RowTable::word(indices[j], RowTable::marked);
}

// Closes up the rows that the mask selects and gives their number.
template <class I, class V, class Row>
int64_t keep_selected(const VectorMask& mask, int64_t count, void* rows_any) {
  const I *indices = static_cast<const I*>(mask.indices), *end = indices + (mask.dense ? 0 : mask.count);
  const V* values = static_cast<const V*>(mask.values);
  const auto has = [&](Row row) {
    if (mask.dense) return values[row] != V(0);
    const I* found = std::lower_bound(indices, end, row);
    return found != end && *found == row && values[found - indices] != V(0);
  };
  Row* rows = static_cast<Row*>(rows_any);
  return std::remove_if(rows, rows + count, [&](Row row) { return has(row) == mask.complement; }) - rows;
}

}  // namespace ozr::kernel
