// Solves with the factors of the fronts: up the tree with one of them, and down with the other.
#include "core/solver/kernels/solve_pieces.h"
#include "core/solver/pivoting/factors.h"
#include "core/solver/symbolic/graph.h"

namespace ozr::solver::pivoting {
namespace {

enum Direction : bool { up, down };

// One batch of right sides.
template <class I, class T>
class Sweeps {
 public:
  // `work` has a share of `work_size` for each thread.
  Sweeps(const Plan<I>& plan, const Factors<I, T>& factors, Op op, const Columns<T>& x, T* work, int64_t work_size)
      : plan_(plan), factors_(factors), op_(op), x_(x), work_(work), work_size_(work_size) {}

  // The numbers that a vector has on its way in this direction.
  const Numbering<I>& numbering(Direction direction) const {
    return (direction == up) == (op_ == Op::plain) ? factors_.rows : factors_.columns;
  }

  // False without memory.
  bool ascend(int64_t fronts_end, int64_t threads) const {
    return walk_up(plan_.tree, threads, [&](I f, Board& board) {
      if (const I t = plan_.task_of[f]; f == plan_.tree.tasks[t].first) collect(t);
      if (f < fronts_end) solve_up(f, board);
    });
  }
  bool descend(int64_t fronts_end, int64_t threads) const {
    return walk_down(plan_.tree, threads, [&](I f, Board& board) {
      if (const I t = plan_.task_of[f]; f == plan_.tree.tasks[t].end - 1) fetch(t);
      if (f < fronts_end) solve_down(f, board);
    });
  }

  void solve_up(I f, Board& board) const {
    const Side side = side_of(f, up);
    solve_block(side.corner, side.shape, from_row(x_, factors_.first_pivot[f]));
    share(board, side.rest.rows, side.rest.columns, [&](Range rows, T* work) {
      const Range all{0, side.rest.columns};
      subtract_from_rows(piece_of(f, side, rows, all), work, x_, x_);
    });
  }
  void solve_down(I f, Board& board) const {
    const Side side = side_of(f, down);
    share(board, side.rest.columns, side.rest.rows, [&](Range columns, T* work) {
      const Range all{0, side.rest.rows};
      subtract_from_columns(piece_of(f, side, all, columns), work, x_, x_);
    });
    solve_block(side.corner, side.shape, from_row(x_, factors_.first_pivot[f]));
  }

 private:
  // The triangular factor of one direction, as far as a front holds it.
  struct Side {
    SolveBlock<T> corner;
    SolveTriangle shape;
    SolveBlock<T> rest;
    RowList<I> list;
  };
  Side side_of(I f, Direction direction) const {
    const FrontFactor<I, T>& front = factors_.fronts[f];
    const I pivots = front.pivots;
    const bool transposed = op_ != Op::plain, conjugated = op_ == Op::conjugate_transposed;
    const SolveBlock<T> corner{front.l, pivots, pivots, front.rows, conjugated};
    if ((direction == up) == transposed)
      return {corner,
              {.lower = false, .transposed = transposed},
              {front.u, front.rest_columns(), pivots, front.rest_columns(), conjugated},
              {front.column_list, front.columns, pivots}};
    return {corner,
            {.transposed = transposed, .unit = true},
            {front.l + pivots, front.rest_rows(), pivots, front.rows, conjugated},
            {front.row_list, front.rows, pivots}};
  }
  Piece<I, T> piece_of(I f, const Side& side, Range rows, Range columns) const {
    return {side.rest.part(rows, columns),
            side.list,
            {side.list.own + rows.first, rows.count},
            factors_.first_pivot[f] + columns.first};
  }

  // body(range, work) for runs of `count` lines of this length.
  template <class Body>
  void share(Board& board, int64_t count, int64_t length, Body body) const {
    constexpr int64_t elements = 50'000;
    const int64_t run = std::max<int64_t>(elements / (length + 1), 8);
    if (count > 0 && length > 0)
      board.share((count + run - 1) / run, [&](int64_t i, int rank) {
        body(Range{i * run, std::min(run, count - i * run)}, work_ + rank * work_size_);
      });
  }

  // Adds up what the children of a task left to it.
  void collect(I t) const {
    const Numbering<I>& numbers = numbering(up);
    for (int64_t c = 0; c < x_.count; ++c) {
      T* const x = x_.x + c * x_.ld;
      std::fill(x + numbers.rest_start[t], x + numbers.rest_start[t + 1], T(0));
      for (I child = plan_.first_child_task[t]; child >= 0; child = plan_.sibling_task[child])
        for (I k = numbers.rest_start[child]; k < numbers.rest_start[child + 1]; ++k) x[numbers.place_above(k)] += x[k];
    }
  }
  // Gets what its parent has found.
  void fetch(I t) const {
    const Numbering<I>& numbers = numbering(down);
    for (int64_t c = 0; c < x_.count; ++c) {
      T* const x = x_.x + c * x_.ld;
      for (I k = numbers.rest_start[t]; k < numbers.rest_start[t + 1]; ++k) x[k] = x[numbers.place_above(k)];
    }
  }

  const Plan<I>& plan_;
  const Factors<I, T>& factors_;
  const Op op_;
  const Columns<T> x_;
  T* const work_;
  const int64_t work_size_;
};

template <class I, class T>
class Solve {
 public:
  Solve(const Plan<I>& plan, const Factors<I, T>& factors, const SolveCall<T>& call, int64_t threads)
      : plan_(plan), factors_(factors), call_(call), threads_(threads) {}

  // Right sides go in batches of a fixed size, so that the results don't depend on the threads.
  bool run() {
    constexpr int64_t longest_by_batches = 300'000;
    const int64_t batches = (call_.nrhs + batch_columns - 1) / batch_columns;
    const bool by_batches = threads_ > 1 && batches >= threads_ && length_ < longest_by_batches;
    if (!vectors_.take((by_batches ? threads_ : 1) * length_ * width_) || !work_.take(threads_ * work_size_))
      return false;
    std::atomic<bool> failed{false};
    const auto solve = [&](int64_t batch, int rank, int64_t threads) {
      if (!failed && !solve_batch(batch, rank, threads)) failed = true;
    };
    if (by_batches) {
      Chunks left(batches, 1);
      run_team(threads_, [&](Team team) { left.share([&](int64_t b) { solve(b, team.rank, 1); }); });
    } else {
      for (int64_t b = 0; b < batches; ++b) solve(b, 0, threads_);
    }
    return !failed;
  }

 private:
  static constexpr int64_t batch_columns = 32;

  // On the vectors and the work space of this rank, and of the next ones.
  bool solve_batch(int64_t batch, int rank, int64_t threads) const {
    const int64_t first = batch * batch_columns, n = plan_.order;
    const Columns<T> x{&vectors_[rank * length_ * width_], std::min(batch_columns, call_.nrhs - first), length_};
    const Sweeps<I, T> sweeps(plan_, factors_, call_.op, x, &work_[rank * work_size_], work_size_);
    const Stage stage = call_.stage;
    const int64_t fronts = plan_.front_count, unmarked = plan_.schur_rows && stage != Stage::all ? fronts - 1 : fronts;
    // The diagonal stage solves for the marked rows of a Schur complement, and the backward one for the others.
    const auto& equations = sweeps.numbering(up);
    const auto& unknowns = sweeps.numbering(down);
    for_rows(threads, equations, stage == Stage::backward ? unknowns : equations, [&](I row, I place) {
      for (int64_t c = 0; c < x.count; ++c) x.x[place + c * x.ld] = call_.b[row + (first + c) * n];
    });
    if (stage == Stage::diagonal && plan_.schur_rows) {
      Board alone(0);
      sweeps.solve_up(fronts - 1, alone);
      sweeps.solve_down(fronts - 1, alone);
    }
    if (runs(stage, Stage::forward) && !sweeps.ascend(unmarked, threads)) return false;
    if (runs(stage, Stage::backward) && !sweeps.descend(unmarked, threads)) return false;
    for_rows(threads, runs(stage, Stage::backward) ? unknowns : equations,
             stage == Stage::forward ? equations : unknowns, [&](I row, I place) {
               for (int64_t c = 0; c < x.count; ++c) call_.x[row + (first + c) * n] = x.x[place + c * x.ld];
             });
    return true;
  }

  // visit(row of B, its place in the vector)
  template <class Visit>
  void for_rows(int64_t threads, const Numbering<I>& numbers, const Numbering<I>& marked_numbers, Visit visit) const {
    const int64_t unmarked = plan_.order - plan_.schur_rows;
    for_blocks(threads_for(plan_.order, threads), plan_.order, [&](int64_t k) {
      const I row = plan_.rows[k];
      visit(row, (k < unmarked ? numbers : marked_numbers).place[row]);
    });
  }

  const Plan<I>& plan_;
  const Factors<I, T>& factors_;
  const SolveCall<T>& call_;
  const int64_t threads_;
  const int64_t length_ = std::max(factors_.rows.length(), factors_.columns.length());
  const int64_t width_ = std::min(call_.nrhs, batch_columns);
  const int64_t work_size_ = solve_work_size<T>(factors_.tallest, width_);
  Array<T> vectors_, work_;
};

}  // namespace

template <class I, class T>
bool solve(const Plan<I>& plan, const Factors<I, T>& factors, const SolveCall<T>& call, int64_t threads) {
  return Solve<I, T>(plan, factors, call, threads).run();
}

#define INSTANTIATE(I, T) template bool solve(const Plan<I>&, const Factors<I, T>&, const SolveCall<T>&, int64_t);
OZR_FOR_SOLVER_TYPES(INSTANTIATE)

}  // namespace ozr::solver::pivoting
