// The rows and columns of each front, and the tasks that threads take them in.
#include <numeric>

#include "sparse/qr/state.h"
#include "sparse/row_teams.h"

namespace ozr::sparse::qr {
namespace {

template <class I>
bool group_rows(const Pattern<I>& a, Analysis<I>& s) {
  Array<I> lead;  // of each row; behind the last position if it is empty
  if (!lead.take(s.m) || !s.row_perm.take(s.m) || !s.lead_row_ptr.take(s.positions + 1, 0)) return false;
  for_rows(a, [&](int64_t row) {
    I first = s.positions;
    for (int64_t p = a.first(row); p < a.end(row); ++p) first = std::min(first, s.col_iperm[a.column(p)]);
    lead[row] = first;
  });
  I* const bounds = s.lead_row_ptr.data();
  for (int64_t row = 0; row < s.m; ++row) ++bounds[lead[row]];
  std::partial_sum(bounds, bounds + s.positions + 1, bounds);
  for (I row = s.m - 1; row >= 0; --row) s.row_perm[--bounds[lead[row]]] = row;
  return true;
}

// The sizes of the fronts, and from them the tasks.
template <class I>
bool cut_into_tasks(Analysis<I>& s) {
  constexpr double least_tasks = 1000, work_of_any_front = 2000, work_of_an_element = 30;
  Array<double> work;        // a rough count of operations
  Array<int64_t> left_over;  // rows that the children hand to each front
  if (!work.take(s.n_fronts) || !left_over.take(s.n_fronts, 0)) return false;
  for (int64_t f = 0; f < s.n_fronts; ++f) {
    const Front<I>& front = s.fronts[f];
    const int64_t rows = left_over[f] + s.rows_from(front.first, front.n_piv).size(), cols = front.n_cols;
    work[f] = work_of_any_front + rows * cols * (work_of_an_element + std::min(rows, cols));
    s.front_elements += rows * cols;
    s.max_front_size = std::max(s.max_front_size, rows * cols);
    s.max_front_cols = std::max(s.max_front_cols, cols);
    if (front.parent >= 0) left_over[front.parent] += std::max<int64_t>(std::min(rows, cols) - front.n_piv, 0);
  }
  return fronts::cut_tree(
      s.n_fronts, [&](int64_t f) -> int64_t { return s.fronts[f].parent; }, work.data(), least_tasks, s.tree);
}

// A front has its pivots, the columns of its own rows, and those that its children don't finish.
template <class I>
void list_columns(const Pattern<I>& a, const Analysis<I>& s, I f, I* mark) {
  const Front<I>& front = s.fronts[f];
  std::iota(front.cols, front.cols + front.n_piv, front.first);
  I* end = front.cols + front.n_piv;
  const auto add = [&](I position) {
    if (position >= front.first + front.n_piv && std::exchange(mark[position], f) != f) *end++ = position;
  };
  for (const I row : s.rows_from(front.first, front.n_piv))
    for (int64_t p = a.first(row); p < a.end(row); ++p) add(s.col_iperm[a.column(p)]);
  for (I c = front.first_child; c >= 0; c = s.fronts[c].sibling)
    std::for_each(s.fronts[c].cols + s.fronts[c].n_piv, s.fronts[c].cols + s.fronts[c].n_cols, add);
  std::sort(front.cols + front.n_piv, end);
}

template <class I>
bool elimination_game(const Pattern<I>& a, Analysis<I>& s) {
  constexpr int64_t most_threads = 8;  // each has a mark for every position
  const int64_t threads = std::min(threads_for(a), most_threads);
  const std::span fronts(s.fronts.data(), s.n_fronts);
  int64_t length = 0;
  for (const Front<I>& front : fronts) length += front.n_cols;
  Array<I> marks;
  if (!s.front_col_list.take(length) || !marks.take(threads * s.positions, -1)) return false;
  I* next = s.front_col_list.data();
  for (Front<I>& front : fronts) front.cols = std::exchange(next, next + front.n_cols);
  return walk_up(s.tree, threads,
                 [&](I f, const Board& board) { list_columns(a, s, f, &marks[board.owner() * s.positions]); });
}

}  // namespace

template <class I>
bool describe_fronts(const Pattern<I>& a, Analysis<I>& s) {
  return group_rows(a, s) && cut_into_tasks(s) && elimination_game(a, s);
}

template bool describe_fronts(const Pattern<int32_t>&, Analysis<int32_t>&);
template bool describe_fronts(const Pattern<int64_t>&, Analysis<int64_t>&);

}  // namespace ozr::sparse::qr
