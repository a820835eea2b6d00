// Up the tree of fronts with one of the two triangular factors, and down with the other.
#pragma once

#include "core/solver/kernels/solve_pieces.h"
#include "core/solver/kernels/solve_thin.h"
#include "core/solver/pivoting/factors.h"

namespace ozr::solver::pivoting {

enum Direction : bool { up, down };

// One batch of right sides.
template <class I, class T>
class Sweeps {
 public:
  // `work` has a share of `work_size` for each thread. Fronts from the `solved_fronts`-th on only pass x on.
  Sweeps(const Plan<I>& plan, const Factors<I, T>& factors, int64_t solved_fronts, Op op, const Columns<T>& x, T* work,
         int64_t work_size)
      : plan_(plan),
        factors_(factors),
        solved_fronts_(solved_fronts),
        op_(op),
        x_(x),
        work_(work),
        work_size_(work_size) {}

  // The numbers that a vector has on its way in this direction.
  const Numbering<I>& numbering(Direction direction) const {
    return (direction == up) == (op_ == Op::plain) ? factors_.rows : factors_.columns;
  }

  // Over some of the trees. False without memory.
  bool ascend(Range fronts, int64_t threads) const;
  bool descend(Range fronts, int64_t threads) const;

  void solve_up(I front, Board& board) const;
  void solve_down(I front, Board& board) const;

 private:
  // The list has the rows of `below` behind those of the block.
  struct Side : solver::Side<I, T> {
    RowList<I> list;
  };

  bool walk(Range fronts, int64_t threads, Direction direction, fronts::Visit visit) const;
  Side side_of(I f, Direction direction) const;
  Piece<I, T> piece_of(I f, const Side& side, Range rows, Range columns) const;
  void solve_corner(I f, const Side& side, Board& board) const;
  void collect(I t) const;
  void fetch(I t) const;
  T* work_of(int rank) const { return work_ + rank * work_size_; }

  const Plan<I>& plan_;
  const Factors<I, T>& factors_;
  const int64_t solved_fronts_;
  const Op op_;
  const Columns<T> x_;
  T* const work_;
  const int64_t work_size_;
};

}  // namespace ozr::solver::pivoting
