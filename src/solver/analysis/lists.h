// Threaded work on square patterns whose rows ascend. Results count from the base of the input.
#pragma once

#include "common/hot_team.h"
#include "core/solver/symbolic/graph.h"

namespace ozr::solver {

// Every thread reads all rows and keeps the entries of its own columns, so that these come out ascending.
template <class I>
void transpose(Graph<I> a, I* starts, I* entries, I* filled, int64_t threads) {
  std::fill_n(starts, a.count + 1, 0);
  starts[0] = a.base;
  for (const I c : std::span(a.entries, a.size())) ++starts[c - a.base + 1];
  std::partial_sum(starts, starts + a.count + 1, starts);
  run_hot_team(threads, [&](Team team) {
    const Range mine = even_cuts(a.count, team.size, team.rank);
    std::fill_n(filled + mine.first, mine.count, 0);
    for (I i = 0; i < a.count; ++i)
      for (const I column : a[i])
        if (const I c = column - a.base; c >= mine.first && c < mine.end())
          entries[starts[c] - a.base + filled[c]++] = i + a.base;
  });
}

// emit(column) for the union of two ascending lists.
template <class I, class Emit>
void for_union(std::span<const I> x, std::span<const I> y, Emit&& emit) {
  for (size_t p = 0, q = 0; p < x.size() || q < y.size();) {
    const I column = q == y.size() || (p < x.size() && x[p] < y[q]) ? x[p] : y[q];
    p += p < x.size() && x[p] == column;
    q += q < y.size() && y[q] == column;
    emit(column);
  }
}

// False without memory.
template <class I>
bool unite(Ledger& ledger, Graph<I> a, Graph<I> b, Loops loops, int64_t threads, OwnedGraph<I>& sum) {
  const auto merge = [&](I row, auto&& emit) {
    for_union(a[row], b[row], [&](I column) {
      if (loops == Loops::kept || column != row + a.base) emit(column);
    });
  };
  sum.count = a.count;
  if (!sum.starts.take(ledger, a.count + 1, 0)) return false;
  sum.starts[0] = a.base;
  for_blocks(threads, a.count, [&](I row) { merge(row, [&](I) { ++sum.starts[row + 1]; }); });
  std::partial_sum(sum.starts.begin(), sum.starts.end(), sum.starts.begin());
  if (!sum.entries.take(ledger, sum.starts[a.count] - a.base)) return false;
  Chunks rows(a.count, 100);
  run_hot_team(threads, [&](Team) {
    rows.share([&](I row) {
      I* next = sum.entries.data() + (sum.starts[row] - a.base);
      merge(row, [&](I column) { *next++ = column; });
    });
  });
  return true;
}

template <class I>
int64_t shared_entries(std::span<const I> a, std::span<const I> b) {
  int64_t count = 0;
  for (size_t i = 0, j = 0; i < a.size() && j < b.size();) {
    const I x = a[i], y = b[j];
    count += x == y;
    i += x <= y;
    j += y <= x;
  }
  return count;
}

// Neighbours that two vertices share. An edge between the two stands for the diagonal entry that the other lacks.
template <class I>
int64_t matches(int64_t a, std::span<const I> of_a, int64_t b, std::span<const I> of_b) {
  return shared_entries(of_a, of_b) + std::ranges::binary_search(of_a, b) + std::ranges::binary_search(of_b, a);
}

// The block of each row, from 0, where joins(row) says that it shares that of the row above. Gives their number.
template <class I, class Joins>
I label_rows(int64_t n, int64_t threads, I* labels, Joins&& joins) {
  for_blocks(threads, n, [&](int64_t row) { labels[row] = row > 0 && !joins(row); });
  std::partial_sum(labels, labels + n, labels);
  return n > 0 ? labels[n - 1] + 1 : 0;
}

}  // namespace ozr::solver
