// The numeric factorization: all fronts from the leaves up, on one team.
#include <cmath>
#include <limits>
#include <numeric>

#include "sparse/qr/front.h"
#include "sparse/row_teams.h"

namespace ozr::sparse::qr {
namespace {

// What may be left of a dependent column, beside its norm.
template <class T, class I>
double rounding_errors(const Analysis<I>& s) {
  return 10 * std::sqrt(double(s.m)) * std::numeric_limits<T>::epsilon();
}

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
  const double share = rounding_errors<T>(s);
  for (int64_t p = 0; p < s.positions; ++p) {
    const T threshold = share * std::sqrt(squares[s.col_perm[p]]);
    thresholds[p] = std::isfinite(threshold) ? threshold : 0;  // infinite elements are to be seen in x
  }
  return true;
}

// Where earlier columns nearly depend on each other, they magnify the errors in what is left of a dependent one, and it
// passes its threshold. Its pivot is false if a change of all columns by a few epsilon would make it zero. The
// combination of columns that is no longer than the pivot tells: R x = pivot.
template <class T, class I>
class FalsePivots {
 public:
  FalsePivots(const Analysis<I>& s, const Factors<T, I>& factors, Array<T>& thresholds)
      : s_(s), factors_(factors), thresholds_(thresholds) {}

  // Raises the thresholds of their columns. False without memory.
  bool find() {
    double smallest = std::numeric_limits<double>::infinity();  // over its threshold
    visit([&](const Pivot& pivot) { smallest = std::min(smallest, pivot.size / double(thresholds_[pivot.position])); });
    const double errors = rounding_errors<T>(s_), small = std::sqrt(std::numeric_limits<T>::epsilon()) / errors;
    const double suspicious = std::max(small, 1 / (errors * smallest));
    if (smallest > small) return true;

    const int64_t fronts = s_.n_fronts;
    if (!pivots_.take(s_.positions) || !subtrees_.take(fronts) || !b_.take(s_.m, 0) || !x_.take(s_.positions, 0) ||
        !work_.take(s_.max_front_cols))
      return false;
    std::iota(subtrees_.data(), subtrees_.data() + fronts, I(0));
    for (int64_t f = 0; f < fronts; ++f)
      if (const I parent = s_.fronts[f].parent; parent >= 0)
        subtrees_[parent] = std::min(subtrees_[parent], subtrees_[f]);
    int64_t count = 0;
    visit([&](const Pivot& pivot) {
      if (pivot.size <= suspicious * thresholds_[pivot.position]) pivots_[count++] = pivot;
    });
    if (count > 0) test(0, count);
    return true;
  }
  bool any() const { return any_; }

 private:
  struct Pivot {
    int64_t front, position, row;
    T size;
  };

  template <class Body>
  void visit(Body body) const {
    for (int64_t f = 0; f < s_.n_fronts; ++f) {
      const FrontFactor<T, I>& factor = factors_.fronts[f];
      for (int64_t i = 0; i < factor.n_r_rows; ++i)
        body(Pivot{f, s_.fronts[f].first + factor.lead[i], factor.row_keys[i],
                   std::abs(factor.r_block[factor.r_start(i, s_.fronts[f].n_cols)])});
    }
  }

  // Most are good, so they are tested together as long as that shows it. Only what lies below them in the tree takes
  // part.
  void test(int64_t first, int64_t end) {
    const std::span<const Pivot> tested(&pivots_[first], end - first);
    I low = subtrees_[tested[0].front];
    for (const Pivot& pivot : tested) {
      b_[pivot.row] = pivot.size;
      low = std::min(low, subtrees_[pivot.front]);
    }
    for (int64_t f = tested.back().front; f >= low; --f)
      solve_front(s_, factors_, f, b_.data(), x_.data(), work_.data());
    for (const Pivot& pivot : tested) b_[pivot.row] = 0;

    double change = 0;
    bool clean = true;  // it is of no use before the columns that were found are gone
    const Front<I>& last = s_.fronts[tested.back().front];
    for (int64_t p = s_.fronts[low].first; p < last.first + last.n_piv; ++p) {
      const T part = std::abs(std::exchange(x_[p], T(0)));
      if (part == 0) continue;
      clean = clean && !std::isinf(thresholds_[p]);
      change += double(part) * thresholds_[p];
    }
    change *= 8 * std::numeric_limits<T>::epsilon() / rounding_errors<T>(s_);
    if (!clean || !(change >= std::ranges::min(tested, {}, &Pivot::size).size)) return;
    if (tested.size() > 1) {
      test(first, (first + end) / 2);
      test((first + end) / 2, end);
      return;
    }
    thresholds_[tested[0].position] = std::numeric_limits<T>::infinity();
    any_ = true;
  }

  const Analysis<I>& s_;
  const Factors<T, I>& factors_;
  Array<T>& thresholds_;
  Array<Pivot> pivots_;
  Array<I> subtrees_;  // the first front of each
  Array<T> b_, x_, work_;
  bool any_ = false;
};

template <class T, class I>
bool has_zero_pivot(const Front<I>& front, const FrontFactor<T, I>& factor) {
  for (int64_t i = 0; i < factor.n_r_rows; ++i)
    if (factor.r_block[factor.r_start(i, front.n_cols)] == 0) return true;
  return factor.n_r_rows < front.n_piv;
}

// Drops columns if there are thresholds.
template <class T, class I>
bool factor_fronts(const Rows<T, I>& a, const Analysis<I>& s, const T* thresholds, Factors<T, I>& factors) {
  factors.memory.release();
  const int64_t threads = threads_for(s.front_elements);
  const Objects<Workspace<T, I>> spaces(threads);
  const Objects<Contribution<T, I>> contributions(s.n_fronts);
  Array<T> work;
  if (!factors.fronts && !factors.fronts.take(s.n_fronts)) return false;
  if (!spaces || !contributions || !work.take(threads * staircase_work_size<T>())) return false;
  for (int64_t rank = 0; rank < threads; ++rank)
    if (!spaces[rank].take(s, threads)) return false;

  const Job<T, I> job{a, s, thresholds, factors.fronts.data(), contributions.data(), work.data()};
  std::atomic<bool> failed{false}, singular{false};
  const auto visit = [&](I f, Board& board) {
    if (failed) return;
    if (!factor_front(job, f, spaces[board.owner()], board)) failed = true;
    else if (!thresholds && has_zero_pivot(s.fronts[f], factors.fronts[f])) singular = true;
  };
  if (!walk_up(s.tree, threads, visit, [&](int rank) { spaces[rank].front_matrix = {}; }) || failed) return false;

  for (int64_t rank = 0; rank < threads; ++rank) factors.memory.adopt(spaces[rank].factor_memory);
  factors.singular = singular;
  factors.max_front_rows = std::ranges::max(std::span(job.factors, s.n_fronts), {}, &FrontFactor<T, I>::n_rows).n_rows;
  return true;
}

}  // namespace

template <class T, class I>
bool factorize(const Rows<T, I>& a, const Analysis<I>& s, bool pivoting, Factors<T, I>& factors) {
  if (!pivoting) return factor_fronts<T>(a, s, nullptr, factors);
  Array<T> thresholds;
  if (!find_thresholds(a, s, thresholds)) return false;
  for (;;) {
    if (!factor_fronts<T>(a, s, thresholds.data(), factors)) return false;
    FalsePivots<T, I> pivots(s, factors, thresholds);
    if (!pivots.find()) return false;
    if (!pivots.any()) return true;
  }
}

#define INSTANTIATE(w, p, T, I) template bool factorize(const Rows<T, I>&, const Analysis<I>&, bool, Factors<T, I>&);
OZR_FOR_QR(INSTANTIATE)

}  // namespace ozr::sparse::qr
