// How many entries the rows and columns of a factor have.
//
// Row i holds the columns that are met on the way up the elimination tree from each of its entries to i. Most of that
// way runs along chains j, j + 1, ..., which a walk passes in one step: it notes where it enters and leaves, and
// running sums give the counts at the end.
#pragma once

#include "common/hot_team.h"
#include "core/solver/symbolic/graph.h"

namespace ozr::solver {

// All numbers count from the base of the lists.
template <class I>
struct OrderedGraph {
  int64_t n;
  int64_t first_row;  // of the input, which has the first list
  Graph<I> lists;
  const I *perm, *inverse, *parent;
};

template <class I>
class RowWalks {
 public:
  static constexpr int64_t chunk_rows = 100;

  RowWalks(const OrderedGraph<I>& graph, int64_t threads)
      : g_(graph), threads_(std::clamp<int64_t>(graph.n / (10 * chunk_rows), 1, threads)) {}

  [[nodiscard]] bool take(Ledger& ledger) {
    if (!chain_of_.take(ledger, g_.n) || !chain_last_.take(ledger, g_.n)) return false;
    for (I j = 0; j < g_.n; ++j) {
      chain_of_[j] = chains_;
      if (j + 1 == g_.n || g_.parent[j] - g_.lists.base != j + 1) chain_last_[chains_++] = j;
    }
    return visits_.take(ledger, threads_ * chains_) && changes_.take(ledger, threads_ * g_.n);
  }

  // For processes that share the rows: the others count as empty.
  void take_only_chunks(int64_t first, int64_t step) {
    first_chunk_ = first;
    chunk_step_ = step;
  }

  // Calls row_done(i, entries left of the diagonal) on any thread, then column_done(j, entries below the diagonal).
  template <class RowDone, class ColumnDone>
  void run(RowDone&& row_done, ColumnDone&& column_done) {
    Chunks rows(g_.n, chunk_rows);
    run_hot_team(threads_, [&](Team team) {
      Visit* const visits = visits_.data() + team.rank * chains_;
      I* const changes = changes_.data() + team.rank * g_.n;
      std::fill_n(visits, chains_, Visit{-1, 0});
      std::fill_n(changes, g_.n, 0);
      rows.share([&](I i) { row_done(i, walk(i, visits, changes)); });
      team.barrier();
      const Range mine = even_cuts(g_.n, team.size, team.rank);
      for (int t = 1; t < team.size; ++t)
        for (int64_t j = mine.first; j < mine.end(); ++j) changes_[j] += changes_[t * g_.n + j];
    });
    I count = 0;
    for (int64_t j = 0; j < g_.n; ++j) column_done(j, count += changes_[j]);
  }

 private:
  // The last row that reached a chain, and its lowest column there.
  struct Visit {
    I row, lowest;
  };

  I walk(I i, Visit* visits, I* changes) const {
    const I base = g_.lists.base;
    const int64_t list = g_.perm[i] - base - g_.first_row;
    if (list < 0 || list >= g_.lists.count || (i + 1) / chunk_rows % chunk_step_ != first_chunk_) return 0;
    I met = 0;
    for (const I neighbour : g_.lists[list])
      for (I j = g_.inverse[neighbour - base] - base; j < i;) {
        const I chain = chain_of_[j];
        const bool known = visits[chain].row == i;
        const I end = known ? visits[chain].lowest : std::min<I>(chain_last_[chain] + 1, i);
        if (end <= j) break;
        visits[chain] = {i, j};
        ++changes[j];
        --changes[end];
        met += end - j;
        if (known) break;
        j = g_.parent[end - 1] - base;
      }
    return met;
  }

  const OrderedGraph<I> g_;
  const int64_t threads_;
  int64_t chains_ = 0, first_chunk_ = 0, chunk_step_ = 1;
  Array<I> chain_of_, chain_last_;
  Array<Visit> visits_;  // a slice for each thread
  Array<I> changes_;     // the same: by how much the count of a column exceeds that of the one before
};

}  // namespace ozr::solver
