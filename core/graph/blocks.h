// A masked product whose mask is A itself, several rows of A at a time: each column of B is read once for all the
// rows of the block that need it.
#pragma once

#include <algorithm>
#include <cstdint>

#include "core/graph/mxm.h"

namespace ozr::kernel {

struct PackedEntry {
  int64_t column;
  int32_t row;  // in the block
  int32_t value;
  int64_t place;  // in C, which has the places of A
};

// Scratch of one thread. `bits` are all 0 between calls.
struct BlockScratch {
  PackedEntry* entries;  // room for the largest block row
  int64_t* run;          // for each column of A where its entries begin, if its bit is set
  uint64_t* bits;
  int64_t* sums;  // one for each row of the block
};

// The rows first <= i < end of C.
template <class Out>
void multiply_block(int64_t first, int64_t end, const MaskedProduct& m, const BlockScratch& scratch) {
  const auto *a_ptr = static_cast<const int64_t*>(m.a.ptr), *a_idx = static_cast<const int64_t*>(m.a.idx);
  const auto *b_ptr = static_cast<const int64_t*>(m.b.ptr), *b_idx = static_cast<const int64_t*>(m.b.idx);
  const auto *a_values = static_cast<const int32_t*>(m.a.values), *b_values = static_cast<const int32_t*>(m.b.values);
  Out* c_values = static_cast<Out*>(m.c_values);

  PackedEntry *entries = scratch.entries, *stop = entries;
  for (int64_t i = first; i < end; ++i)
    for (int64_t k = a_ptr[i]; k < a_ptr[i + 1]; ++k)
      *stop++ = {a_idx[k], static_cast<int32_t>(i - first), a_values[k], k - a_ptr[0]};
  std::sort(entries, stop, [](const PackedEntry& x, const PackedEntry& y) {
    return x.column != y.column ? x.column < y.column : x.place < y.place;
  });
  const SpreadRow<int64_t> columns{scratch.bits, scratch.run};
  for (PackedEntry* e = stop; e-- != entries;) {
    columns.set(e->column);
    columns.values[e->column] = e - entries;
  }

  for (const PackedEntry* run = entries; run != stop;) {
    const int64_t column = run->column;
    std::fill_n(scratch.sums, end - first, 0);
    for (int64_t j = b_ptr[column]; j < b_ptr[column + 1]; ++j) {
      const int64_t l = b_idx[j];
      if (!columns.has(l)) continue;
      for (const PackedEntry* e = entries + columns.values[l]; e != stop && e->column == l; ++e)
        scratch.sums[e->row] = add(scratch.sums[e->row], int64_t{e->value} * b_values[j]);
    }
    for (; run != stop && run->column == column; ++run) c_values[run->place] = static_cast<Out>(scratch.sums[run->row]);
  }
  for (const PackedEntry* e = entries; e != stop; ++e) columns.clear_around(e->column);
}

}  // namespace ozr::kernel
