// The numeric factorization: all fronts from the leaves up, on one team.
#include <cmath>
#include <limits>

#include "sparse/qr/front.h"
#include "sparse/row_teams.h"

namespace ozr::sparse::qr {
namespace {

// A column counts as dependent once no more is left of it than rounding errors of its own size.
template <class T, class I>
bool find_thresholds(const Rows<T, I>& a, const Analysis<I>& s, Array<T>& thresholds) {
  Array<long double> squares;  // whose range holds the square of any double
  Array<T> row;                // adds up repeated entries
  if (!squares.take(s.n, 0) || !row.take(s.n, 0) || !thresholds.take(s.positions)) return false;
  for (int64_t i = 0; i < s.m; ++i) {
    for (int64_t p = a.first(i); p < a.end(i); ++p) row[a.column(p)] += a.values[p];
    for (int64_t p = a.first(i); p < a.end(i); ++p) {
      const long double value = std::exchange(row[a.column(p)], T(0));
      squares[a.column(p)] += value * value;
    }
  }
  const double share = 10 * std::sqrt(double(s.m)) * std::numeric_limits<T>::epsilon();
  for (int64_t p = 0; p < s.positions; ++p) thresholds[p] = share * std::sqrt(squares[s.col_perm[p]]);
  return true;
}

template <class T, class I>
bool has_zero_pivot(const Front<I>& front, const FrontFactor<T, I>& factor) {
  for (int64_t i = 0; i < factor.n_r_rows; ++i)
    if (factor.r_block[factor.r_start(i, front.n_cols)] == 0) return true;
  return factor.n_r_rows < front.n_piv;
}

}  // namespace

template <class T, class I>
bool factorize(const Rows<T, I>& a, const Analysis<I>& s, bool pivoting, Factors<T, I>& factors) {
  factors.memory.release();
  const int64_t threads = threads_for(s.front_elements);
  const Objects<Workspace<T, I>> spaces(threads);
  const Objects<Contribution<T, I>> contributions(s.n_fronts);
  Array<T> thresholds, work;
  if (!spaces || !contributions || !factors.fronts.take(s.n_fronts) || !work.take(threads * staircase_work_size<T>()))
    return false;
  if (pivoting && !find_thresholds(a, s, thresholds)) return false;
  for (int64_t rank = 0; rank < threads; ++rank)
    if (!spaces[rank].take(s, threads)) return false;

  const Job<T, I> job{a, s, thresholds.data(), factors.fronts.data(), contributions.data(), work.data()};
  std::atomic<bool> failed{false}, singular{false};
  const auto visit = [&](I f, Board& board) {
    if (failed) return;
    if (!factor_front(job, f, spaces[board.owner()], board)) failed = true;
    else if (!pivoting && has_zero_pivot(s.fronts[f], factors.fronts[f])) singular = true;
  };
  if (!walk_up(s.tree, threads, visit, [&](int rank) { spaces[rank].front_matrix = {}; }) || failed) return false;

  for (int64_t rank = 0; rank < threads; ++rank) factors.memory.adopt(spaces[rank].factor_memory);
  factors.singular = singular;
  factors.max_front_rows = std::ranges::max(std::span(job.factors, s.n_fronts), {}, &FrontFactor<T, I>::n_rows).n_rows;
  return true;
}

#define INSTANTIATE(w, p, T, I) template bool factorize(const Rows<T, I>&, const Analysis<I>&, bool, Factors<T, I>&);
OZR_FOR_QR(INSTANTIATE)

}  // namespace ozr::sparse::qr
