// Small patterns for the tests of the analysis.
#pragma once

#include <random>
#include <set>
#include <vector>

#include "core/solver/data.h"

namespace ozr::test {

// The columns of each row; not always symmetric.
using Rows = std::vector<std::set<int>>;

// Point i lies at i % x, i / x % y and i / (x * y). Each row names the next neighbour in each
// direction, and the previous one along x only where i is no multiple of 3. So grid(3, 1) gives
// {1}, {0, 2}, {1}: some links are stated from both sides, others from one.
inline Rows grid(int x, int y, int z = 1) {
  Rows rows(x * y * z);
  for (int i = 0; i < x * y * z; ++i) {
    if ((i + 1) % x) rows[i].insert(i + 1);
    if ((i / x + 1) % y) rows[i].insert(i + x);
    if (i / (x * y) + 1 < z) rows[i].insert(i + x * y);
    if (i % 3 && i % x) rows[i].insert(i - 1);
  }
  return rows;
}

// The seed is n, so a pattern repeats from run to run. Equal draws merge in the set, which makes
// `entries` an upper bound, and a row may stay empty or lack its diagonal.
inline Rows scattered(int n, int entries) {
  std::mt19937 random(n);
  Rows rows(n);
  for (int e = 0; e < entries; ++e) {
    const int i = random() % n;
    rows[i].insert(random() % n);
  }
  return rows;
}

// Row v becomes size(v) rows with the same dense blocks.
template <class Size>
Rows in_blocks(const Rows& rows, Size size) {
  // Running sums: sizes 1, 2, 3 give 0, 1, 3, 6, so block 2 holds rows 3 to 5.
  std::vector<int> first{0};
  for (size_t v = 0; v < rows.size(); ++v) first.push_back(first.back() + size(v));
  Rows result(first.back());
  for (size_t v = 0; v < rows.size(); ++v) {
    std::set<int> blocks = rows[v];
    blocks.insert(v);
    for (int i = first[v]; i < first[v + 1]; ++i)
      for (const int w : blocks)
        for (int j = first[w]; j < first[w + 1]; ++j) result[i].insert(j);
  }
  return result;
}

// With the diagonal; unless `full`, entries below it move to the upper triangle.
inline Rows as_stored(const Rows& rows, bool full) {
  Rows result(rows.size());
  for (int i = 0; i < std::ssize(rows); ++i) {
    result[i].insert(i);
    // In the triangular form, column 2 of row 5 becomes column 5 of row 2, and merges with that
    // entry if it exists.
    for (const int j : rows[i]) result[full ? i : std::min(i, j)].insert(full ? j : std::max(i, j));
  }
  return result;
}

template <class I>
struct Compressed {
  std::vector<I> starts, entries;

  // Both arrays count from `base`. The sets hand out their columns in ascending order without
  // duplicates.
  explicit Compressed(const Rows& rows, I base = 0) : starts{base} {
    for (const auto& row : rows) {
      for (const int j : row) entries.push_back(j + base);
      starts.push_back(entries.size() + base);
    }
  }
};

template <class I>
void assign(solver::Ledger& ledger, solver::Array<I>& array, const std::vector<I>& values) {
  if (!array.take(ledger, values.size())) throw std::bad_alloc();
  std::ranges::copy(values, array.data());
}

template <class I>
std::vector<I> contents(const solver::Array<I>& array, int64_t count) {
  return {array.data(), array.data() + count};
}

template <class I>
void store(solver::PatternData<I>& data, const Rows& rows, bool full) {
  const Compressed<I> stored(as_stored(rows, full));
  // The pattern is stored zero-based, and last_row is the last row itself, not one past it.
  assign(data, data.ia, stored.starts);
  assign(data, data.ja, stored.entries);
  data.full_storage = full;
  data.n = data.nrows_local = rows.size();
  data.last_row = data.n - 1;
  data.nnz_local = stored.entries.size();
}

}  // namespace ozr::test
