// A vector that selects rows: those where any of its entries is not 0.
#pragma once

#include <algorithm>
#include <cstdint>

namespace ozr::kernel {

struct VectorMask {
  int64_t count;
  const void *indices, *values;
  bool dense;       // a value for each row; the indices are not read
  bool complement;  // selects all other rows
};

// Sets the bytes of the rows where a sparse mask has an entry to whether it selects them, or back to 0.
template <class I, class V>
void spread_mask(const VectorMask& mask, uint8_t* bytes, bool back) {
  const I* indices = static_cast<const I*>(mask.indices);
  const V* values = static_cast<const V*>(mask.values);
  for (int64_t j = 0; j < mask.count; ++j) {
    uint8_t& selected = bytes[indices[j]];
    selected = !back && (selected || values[j] != V(0));
  }
}

// Closes up the rows that the mask selects and gives their number.
template <class I, class V, class Row>
int64_t keep_selected(const VectorMask& mask, int64_t count, void* rows_any) {
  const I *indices = static_cast<const I*>(mask.indices), *end = indices + (mask.dense ? 0 : mask.count);
  const V* values = static_cast<const V*>(mask.values);
  Row* rows = static_cast<Row*>(rows_any);
  // Without a branch on the mask, which nothing foretells.
  const auto keep = [=, complement = mask.complement](auto has) {
    int64_t kept = 0;
    for (int64_t i = 0; i < count; ++i) {
      const Row row = rows[i];
      rows[kept] = row;
      kept += has(row) != complement;
    }
    return kept;
  };
  if (mask.dense) return keep([=](Row row) { return values[row] != V(0); });
  return keep([=](Row row) {
    for (const I* found = std::lower_bound(indices, end, row); found != end && *found == row; ++found)
      if (values[found - indices] != V(0)) return true;
    return false;
  });
}

}  // namespace ozr::kernel
