// The numeric factorization: all fronts from the leaves up, on one team.
#include "common/road.h"
#include "sparse/qr/front.h"
#include "sparse/row_teams.h"

namespace ozr::sparse::qr {
namespace {

// There are two signs: a row of R whose first stored element is zero, or too few rows. With 3
// pivots and rows that begin at columns 0 and 2, there are 2 rows, so a pivot is missing.
template <class T, class I>
bool has_zero_pivot(const Front<I>& front, const FrontFactor<T, I>& factor) {
  for (int64_t i = 0; i < factor.n_r_rows; ++i)
    if (factor.r_block[factor.r_start(i, front.n_cols)] == 0) return true;
  return factor.n_r_rows < front.n_piv;
}

// Drops columns if there are thresholds.
template <class T, class I>
bool factor_fronts(const Rows<T, I>& a, const Analysis<I>& s, const T* thresholds, Factors<T, I>& factors) {
  // The arrays of the previous run go, but the list of fronts stays, as its length is fixed by the
  // analysis.
  factors.memory.release();
  const int64_t threads = threads_for(s.front_elements);
  const Objects<Workspace<T, I>> spaces(threads);
  // One for each front, not each thread, since a parent may be assembled by another thread than
  // its child.
  const Objects<Contribution<T, I>> contributions(s.n_fronts);
  Array<T> work;
  if (!factors.fronts && !factors.fronts.take(s.n_fronts)) return false;
  if (!spaces || !contributions || !work.take(threads * staircase_work_size<T>())) return false;
  for (int64_t rank = 0; rank < threads; ++rank)
    if (!spaces[rank].take(s, threads)) return false;

  const Job<T, I> job{a, s, thresholds, factors.fronts.data(), contributions.data(), work.data()};
  std::atomic<bool> failed{false}, singular{false};
  const auto visit = [&](I f, Board& board) {
    // After a failure, a parent must not read a contribution that was never stored.
    if (failed) return;
    if (!factor_front(job, f, spaces[board.owner()], board)) failed = true;
    else if (!thresholds && has_zero_pivot(s.fronts[f], factors.fronts[f])) singular = true;
  };
  if (!walk_up(s.tree, threads, visit, [&](int rank) { spaces[rank].front_matrix = {}; }) || failed) return false;

  // The fronts' factors point into the threads' pools, which would otherwise end with the
  // workspaces.
  for (int64_t rank = 0; rank < threads; ++rank) factors.memory.adopt(spaces[rank].factor_memory);
  factors.singular = singular;
  // Needs at least one front, as an empty range has no maximum.
  factors.max_front_rows = std::ranges::max(std::span(job.factors, s.n_fronts), {}, &FrontFactor<T, I>::n_rows).n_rows;
  return true;
}

}  // namespace

template <class T, class I>
bool factorize(const Rows<T, I>& a, const Analysis<I>& s, bool pivoting, Factors<T, I>& factors) {
  if (!pivoting) return factor_fronts<T>(a, s, nullptr, factors);
  Dropping<T> dropping;
  if (!begin_dropping(a, s, dropping)) return false;
  // Each pass factorizes everything anew with the current thresholds. The loop ends when a choice
  // changes nothing, so the factors kept match the final thresholds.
  for (bool changed = true; changed;) {
    OZR_ROAD("sparse_qr.drop_columns");
    if (!factor_fronts<T>(a, s, dropping.thresholds.data(), factors)) return false;
    if (!choose_dropped(s, factors, dropping, changed)) return false;
  }
  return true;
}

#define INSTANTIATE(w, p, T, I) template bool factorize(const Rows<T, I>&, const Analysis<I>&, bool, Factors<T, I>&);
OZR_FOR_QR(INSTANTIATE)

}  // namespace ozr::sparse::qr
