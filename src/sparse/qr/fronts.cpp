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

struct Subtree {
  double work = 0;  // a rough count of operations
  int64_t fronts = 0;
  int64_t rows = 0;  // that the children hand to its root
};

// Gives the work of all fronts.
template <class I>
double weigh(Analysis<I>& s, Subtree* subtrees) {
  constexpr double work_of_any_front = 2000, work_of_an_element = 30;
  double total = 0;
  for (int64_t f = 0; f < s.n_fronts; ++f) {
    const Front<I>& front = s.fronts[f];
    Subtree& own = subtrees[f];
    const int64_t rows = own.rows + s.rows_from(front.first, front.n_piv).size(), cols = front.n_cols;
    const double work = work_of_any_front + rows * cols * (work_of_an_element + std::min(rows, cols));
    s.front_elements += rows * cols;
    s.max_front_size = std::max(s.max_front_size, rows * cols);
    s.max_front_cols = std::max(s.max_front_cols, cols);
    total += work;
    own.work += work;
    own.fronts += 1;
    if (front.parent < 0) continue;
    Subtree& above = subtrees[front.parent];
    above.work += own.work;
    above.fronts += own.fronts;
    above.rows += std::max<int64_t>(std::min(rows, cols) - front.n_piv, 0);
  }
  return total;
}

template <class I>
bool cut_tree(Analysis<I>& s) {
  constexpr double least_tasks = 1000;
  Array<Subtree> subtrees;
  Array<Task> tasks;  // their parents are fronts at first
  if (!subtrees.take(s.n_fronts, {}) || !tasks.take(s.n_fronts)) return false;
  const double limit = weigh(s, subtrees.data()) / least_tasks;

  int64_t count = 0;
  double last_work = 0;
  for (int64_t f = 0; f < s.n_fronts; ++f) {
    const int64_t parent = s.fronts[f].parent;
    const double work = subtrees[f].work;
    if (parent >= 0 && subtrees[parent].work <= limit) continue;
    if (count > 0 && tasks[count - 1].parent == parent && last_work + work <= limit) {  // small siblings go together
      tasks[count - 1].end = f + 1;
      last_work += work;
    } else {
      tasks[count++] = {work > limit ? f : f + 1 - subtrees[f].fronts, f + 1, parent, 0};
      last_work = work;
    }
  }

  if (!s.tree.tasks.take(count)) return false;
  s.tree.count = count;
  const std::span all(s.tree.tasks.data(), count);
  std::copy_n(tasks.data(), count, all.begin());
  for (Task& task : all) {
    if (task.parent < 0) continue;
    task.parent = std::ranges::lower_bound(all, task.parent, {}, &Task::first) - all.begin();
    ++all[task.parent].children;
  }
  return true;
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
  return group_rows(a, s) && cut_tree(s) && elimination_game(a, s);
}

template bool describe_fronts(const Pattern<int32_t>&, Analysis<int32_t>&);
template bool describe_fronts(const Pattern<int64_t>&, Analysis<int64_t>&);

}  // namespace ozr::sparse::qr
