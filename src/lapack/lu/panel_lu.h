// LU factorization by column panels on a thread team, with partial pivoting or without.
#pragma once

#include "lapack/lu/crew_lu.h"
#include "lapack/panel_graph.h"
#include "lapack/support.h"

namespace ozr::lapack {

template <class T>
struct PanelLu {
  int64_t m;
  T* a;
  int64_t lda;
  int64_t* pivots;  // null: no pivoting
  Panels panels;
  int64_t first_zero = 0;  // written by the leading crew only
  PivotSearch<T> search{};

  T* at(int64_t i, int64_t j) const { return a + i + j * lda; }

  void update(const Crew& crew, int64_t from, Range targets) {
    const Range source = panels[from], columns = panels[targets], own = crew.share(columns.count);
    const T minus = -1, plus = 1;
    if (!own.empty()) {
      interchange(source, {columns.first + own.first, own.count});
      kernel::trsm("L", "L", "N", "U", &source.count, &own.count, &plus, at(source.first, source.first), &lda,
                   at(source.first, columns.first + own.first), &lda);
    }
    crew.barrier();
    const Range rows = crew.share(m - source.end());
    if (rows.count > 0)
      kernel::gemm("N", "N", &rows.count, &columns.count, &source.count, &minus,
                   at(source.end() + rows.first, source.first), &lda, at(source.first, columns.first), &lda, &plus,
                   at(source.end() + rows.first, columns.first), &lda);
  }

  bool factor(const Crew& crew, int64_t panel) {
    const Range columns = panels[panel];
    const int64_t rows = m - columns.first;
    T* const corner = at(columns.first, columns.first);
    int64_t zero = 0;
    if (pivots && crew.size > 1) {
      if (crew.leads()) OZR_ROAD("lu.crew_panel");
      zero = CrewLu<T>(crew, search, rows, columns.count, corner, lda, pivots + columns.first).factor();
    } else if (pivots) {
      kernel::getrf(&rows, &columns.count, corner, &lda, pivots + columns.first, &zero);
    } else if (crew.leads()) {
      kernel::getrfnpi(&rows, &columns.count, &columns.count, corner, &lda, &zero);
    }
    if (!crew.leads()) return true;
    if (pivots)
      for (int64_t j = columns.first; j < columns.end(); ++j) pivots[j] += columns.first;
    if (zero && !first_zero) first_zero = columns.first + zero;
    return !pivots || !must_stop<T>("GETRF", columns.end());
  }

  // Applies the row interchanges of some factored columns to others.
  void interchange(Range factored, Range columns) const {
    const int64_t from = factored.first + 1, to = factored.end(), one = 1;
    if (pivots && from <= to) kernel::laswp(&columns.count, at(0, columns.first), &lda, &from, &to, pivots, &one);
  }
};

// Factors on `threads` threads, of which `lead` share each panel. False when there was no memory, and nothing was done.
template <class T>
bool factor_on_team(PanelLu<T>& work, int64_t threads, int64_t lead, int64_t* info) {
  const Panels& panels = work.panels;
  PanelGraph graph(panels, lead);
  if (!graph) return false;
  if (work.pivots && lead > 1 && !(work.search.candidates = decltype(work.search.candidates)(lead))) return false;
  OZR_ROAD("lu.team");
  std::atomic<int64_t> next{0};
  run_team(threads, [&](Team team) {
    graph.run(team, work);
    if (!work.pivots) return;
    team.barrier();
    if (graph.stopped()) return;
    // The columns of a factored panel still miss the interchanges of all later ones.
    for (int64_t p; (p = next.fetch_add(1, std::memory_order_relaxed)) < panels.factored_count();) {
      const Range columns = panels[p];
      work.interchange({columns.end(), panels.factored - columns.end()}, columns);
    }
  });
  *info = graph.stopped() ? stopped_by_request : work.first_zero;
  return true;
}

}  // namespace ozr::lapack
