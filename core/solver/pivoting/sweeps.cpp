/*
 * Applies the triangular factors to a batch of right sides, front by front. The vector holds the
 * pivots of all fronts and behind them a separate rest for each task, so tasks in different
 * branches don't write to the same places. On the way up a task first adds up the rests of its
 * children, and each front then solves its corner and subtracts from the rows below. On the way
 * down a task first copies its rest from its parent, and each front subtracts what is known before
 * it solves its corner.
 */
#include "core/solver/pivoting/sweeps.h"

namespace ozr::solver::pivoting {
namespace {

// body(range, rank) for runs of `count` lines of this length.
template <class Body>
void share(Board& board, int64_t count, int64_t length, Body body) {
  constexpr int64_t elements = 50'000;
  // Lines of length 999 go in runs of 50, so 120 of them make runs of 50, 50 and 20. Very long
  // lines still go by 8. The 1 keeps the division valid for length 0, which is only ruled out
  // below.
  const int64_t run = std::max<int64_t>(elements / (length + 1), 8);
  if (count > 0 && length > 0)
    board.share((count + run - 1) / run, [&](int64_t i, int rank) {
      body(Range{i * run, std::min(run, count - i * run)}, rank);
    });
}

}  // namespace

template <class I, class T>
bool Sweeps<I, T>::ascend(Range fronts, int64_t threads) const {
  return walk(fronts, threads, up, [&](I f, Board& board) {
    if (const I t = plan_.task_of[f]; f == plan_.tree.tasks[t].first) collect(t);
    // The Schur front is left out here when it isn't to be solved, but its task still collects, so
    // that the sums reach it.
    if (f < solved_fronts_) solve_up(f, board);
  });
}

template <class I, class T>
bool Sweeps<I, T>::descend(Range fronts, int64_t threads) const {
  return walk(fronts, threads, down, [&](I f, Board& board) {
    if (const I t = plan_.task_of[f]; f == plan_.tree.tasks[t].end - 1) fetch(t);
    if (f < solved_fronts_) solve_down(f, board);
  });
}

template <class I, class T>
bool Sweeps<I, T>::walk(Range fronts, int64_t threads, Direction direction, fronts::Visit visit) const {
  const I first = plan_.task_of[fronts.first], end = plan_.task_of[fronts.end() - 1] + 1;
  if (threads == 1 || end - first == 1) {
    Board alone(0);
    // Fronts are in postorder, so plain counting up meets children before parents, and counting
    // down the reverse.
    for (int64_t k = 0; k < fronts.count; ++k) visit(direction == up ? fronts.first + k : fronts.end() - 1 - k, alone);
    return true;
  }
  fronts::Tree tree;
  if (!tree.tasks.take(end - first)) return false;
  for (I t = first; t < end; ++t) {
    fronts::Task& task = tree.tasks[tree.count++] = plan_.tree.tasks[t];
    // Only the task numbers are shifted. The fronts in a task keep their numbers in the plan,
    // which the visits rely on. The range must hold whole trees, or a parent would lie outside the
    // copy.
    if (task.parent >= 0) task.parent -= first;
  }
  return direction == up ? walk_up(tree, threads, visit) : walk_down(tree, threads, visit);
}

template <class I, class T>
void Sweeps<I, T>::solve_up(I f, Board& board) const {
  const Side side = side_of(f, up);
  const I* const rows = side.list.entries + side.list.own;
  if (is_thin<T>(side.block.rows, side.below.rows) &&
      forward_thin<I>(side, factors_.first_pivot[f], rows, x_, RowTargets<T>(x_)))
    return;
  // The rows below need the solved pivots, so the corner comes first. The shares then write to
  // different rows and need no locks.
  solve_corner(f, side, board);
  share(board, side.below.rows, side.below.columns, [&](Range rows, int rank) {
    const Range all{0, side.below.columns};
    subtract_from_rows(piece_of(f, side, rows, all), work_of(rank), x_, x_);
  });
}

template <class I, class T>
void Sweeps<I, T>::solve_down(I f, Board& board) const {
  const Side side = side_of(f, down);
  const I* const rows = side.list.entries + side.list.own;
  if (is_thin<T>(side.block.rows, side.below.rows) && backward_thin<I>(side, factors_.first_pivot[f], rows, x_)) return;
  // Here the shares are runs of pivots, again so that no two threads write to the same place.
  share(board, side.below.columns, side.below.rows, [&](Range columns, int rank) {
    const Range all{0, side.below.rows};
    subtract_from_columns(piece_of(f, side, all, columns), work_of(rank), x_, x_);
  });
  solve_corner(f, side, board);
}

template <class I, class T>
typename Sweeps<I, T>::Side Sweeps<I, T>::side_of(I f, Direction direction) const {
  const FrontFactor<I, T>& front = factors_.fronts[f];
  const I pivots = front.pivots;
  const bool transposed = op_ != Op::plain, conjugated = op_ == Op::conjugate_transposed;
  const SolveBlock<T> corner{front.l, pivots, pivots, front.rows, conjugated};
  // Going up takes L, or U transposed; going down takes U, or L transposed. Both triangles lie in
  // the same corner, as the ones on L's diagonal aren't stored. The part of U beside the corner is
  // kept with a column for each pivot, like L below it, so both directions can treat `below`
  // alike.
  if ((direction == up) == transposed)
    return {{corner,
             {.lower = false, .transposed = transposed},
             {front.u, front.rest_columns(), pivots, front.rest_columns(), conjugated}},
            {front.column_list, front.columns, pivots}};
  return {{corner,
           {.transposed = transposed, .unit = true},
           {front.l + pivots, front.rest_rows(), pivots, front.rows, conjugated}},
          {front.row_list, front.rows, pivots}};
}

template <class I, class T>
Piece<I, T> Sweeps<I, T>::piece_of(I f, const Side& side, Range rows, Range columns) const {
  return {side.below.part(rows, columns),
          side.list,
          {side.list.own + rows.first, rows.count},
          factors_.first_pivot[f] + columns.first,
          side.below.columns};
}

// By steps of some columns, between which idle threads help.
template <class I, class T>
void Sweeps<I, T>::solve_corner(I f, const Side& side, Board& board) const {
  constexpr int64_t columns_at_once = 256;
  const Columns<T> x = from_row(x_, factors_.first_pivot[f]);
  const int64_t n = side.block.rows;
  const auto& [lower, transposed, unit] = side.shape;
  for (int64_t done = 0; done < n; done += columns_at_once) {
    const int64_t width = std::min(columns_at_once, n - done);
    // L and transposed U are solved from the top, the other two from the bottom. For n = 600 the
    // steps from the bottom begin at 344, 88 and 0, the last with a width of 88.
    const Range own{lower != transposed ? done : n - done - width, width};
    const Range rest = lower ? Range{own.end(), n - own.end()} : Range{0, own.first};
    // With the transposed triangle each step first collects from the earlier ones, else it serves the later ones.
    const auto subtract = [&](Range from, Range to) {
      share(board, to.count, from.count, [&](Range part, int) {
        // share() counts from 0, but the block and x need places within the corner.
        part.first += to.first;
        subtract_block(transposed ? side.block.part(from, part) : side.block.part(part, from), transposed,
                       from_row(x, from.first), from_row(x, part.first));
      });
    };
    if (transposed) subtract(rest, own);
    solve_block(side.block.part(own, own), side.shape, from_row(x, own.first));
    if (!transposed) subtract(own, rest);
  }
}

// Adds up what the children of a task left to it.
template <class I, class T>
void Sweeps<I, T>::collect(I t) const {
  const Numbering<I>& numbers = numbering(up);
  for (int64_t c = 0; c < x_.count; ++c) {
    T* const x = x_.x + c * x_.ld;
    // Only the rest is cleared: the places of the task's pivots hold the right side, to which the
    // children's sums are added.
    std::fill(x + numbers.rest_start[t], x + numbers.rest_start[t + 1], T(0));
    for (I child = plan_.first_child_task[t]; child >= 0; child = plan_.sibling_task[child])
      for (I k = numbers.rest_start[child]; k < numbers.rest_start[child + 1]; ++k) x[numbers.place_above(k)] += x[k];
  }
}

// Gets what its parent has found.
template <class I, class T>
void Sweeps<I, T>::fetch(I t) const {
  const Numbering<I>& numbers = numbering(down);
  for (int64_t c = 0; c < x_.count; ++c) {
    T* const x = x_.x + c * x_.ld;
    // The place above is a pivot of the parent or part of its rest, so the parent must be
    // finished, with its own fetch done.
    for (I k = numbers.rest_start[t]; k < numbers.rest_start[t + 1]; ++k) x[k] = x[numbers.place_above(k)];
  }
}

#define INSTANTIATE(I, T) template class Sweeps<I, T>;
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver::pivoting
