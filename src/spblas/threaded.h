// Who computes what: the threaded runs of products and solves, the same for every format.
//
//   rows apart      each thread takes lines and writes only their rows
//   shared result   transposed and mirrored products of few vectors: each thread takes lines, which can reach any row
//   columns         the same products of many vectors, and solves: each thread takes columns
//
// While the library may choose, a team must be worth its cost.
#pragma once

#include "common/road.h"
#include "common/team.h"
#include "common/work.h"
#include "spblas/engine.h"

namespace ozr::spblas {

// The result of a product whose lines can reach any row, for one vector, or for as many by rows as fill a cache line.
// It is cut into blocks; each thread owns some and writes them directly. What it adds to others' blocks goes to memory
// of its own, of which only the blocks that are reached are ever cleared, and added up at the end: few for a matrix
// with a narrow band.
template <class T, bool by_rows>
class SharedResult {
 public:
  static constexpr int64_t most_columns = by_rows ? line_columns<T> : 1;

  SharedResult(int64_t length, int64_t columns, int64_t threads)
      : length_(length),
        step_(std::min(columns, most_columns)),
        blocks_((length + block - 1) >> shift),
        table_(threads * blocks_),
        apart_(threads * length * step_) {}
  explicit operator bool() const { return table_ && apart_; }

  struct Place {  // of row i: data + i*step
    T* data;
    int64_t step;
  };
  class Part {
   public:
    using Element = T;
    static constexpr bool shared = true;
    T* row(int64_t i) const {
      if (holds(direct_, i)) [[likely]]
        return &y_(i, 0);
      const Place& to = table_[i >> shift];
      if (!to.data) open(i >> shift);
      return to.data + i * (by_rows ? to.step : 1);
    }
    T& operator()(int64_t i, int64_t c) const { return row(i)[c]; }

    // A test for the thread's own rows is quicker than the table only while its outcome seldom changes: try some lines.
    template <class Matrix>
    void suit(const Matrix& a, Range lines) {
      int64_t seen = 0, changes = 0;
      bool last = true;
      const int64_t middle = lines.first + lines.count / 2;
      for (int64_t line = middle; line < std::min(lines.end(), middle + 256) && seen < 256; ++line)
        a.entries(line, [&](int64_t j, T) {
          ++seen;
          changes += std::exchange(last, holds(direct_, j)) != holds(direct_, j);
        });
      if (32 * changes > seen) direct_.count = 0;
    }

   private:
    friend SharedResult;
    Part(const SharedResult& whole, int rank, View<T, by_rows> y, Range direct)
        : y_(y),
          direct_(direct),
          table_(&whole.table_[rank * whole.blocks_]),
          own_(&whole.apart_[rank * whole.length_ * whole.step_]),
          length_(whole.length_),
          step_(whole.step_) {}
    __attribute__((noinline)) void open(int64_t b) const {
      std::fill(own_ + (b << shift) * step_, own_ + std::min(length_, (b + 1) << shift) * step_, T(0));
      table_[b] = {own_, step_};
    }
    View<T, by_rows> y_;
    Range direct_;  // rows that are reached without the table
    Place* table_;
    T* own_;
    int64_t length_, step_;
  };

  // Every thread: begin, add through the part, end.
  Part begin(Team team, T beta, View<T, by_rows> y, int64_t columns) const {
    const Range mine = block_split(blocks_, team.size, team.rank);
    const Range rows = overlap({mine.first << shift, mine.count << shift}, {0, length_});
    Part part(*this, team.rank, y, rows);
    std::fill_n(part.table_, blocks_, Place{});
    std::fill_n(part.table_ + mine.first, mine.count, Place{y.data, y.ld});
    scale(beta, y, rows, {0, columns});
    return part;
  }
  void end(Team team, View<T, by_rows> y, int64_t columns) const {
    team.barrier();
    const Range mine = block_split(blocks_, team.size, team.rank);
    for (int64_t b = mine.first; b < mine.end(); ++b)
      for (int other = 0; other < team.size; ++other) {
        const T* from = table_[other * blocks_ + b].data;
        if (!from || other == team.rank) continue;
        for (int64_t i = b << shift; i < std::min(length_, (b + 1) << shift); ++i)
          for (int64_t c = 0; c < columns; ++c) y(i, c) += from[i * step_ + c];
      }
  }

 private:
  static constexpr int shift = by_rows ? 8 : 11;
  static constexpr int64_t block = 1 << shift;
  int64_t length_, step_, blocks_;
  WorkArray<Place> table_;  // a row a thread: where it adds to each block, null until it does
  WorkArray<T> apart_;
};

// Y := alpha*op(A)*X + beta*Y with one result for all threads, some columns at a time. False, with nothing done, where
// that doesn't pay, as when the columns fall into enough `pieces` to share out, or without memory for it.
template <class T, class Matrix, bool by_rows>
bool product_shared(const Plan<T>& plan, const Matrix& a, View<const T, by_rows> x, View<T, by_rows> y, int64_t length,
                    int64_t columns, int64_t pieces) {
  constexpr int64_t at_once = SharedResult<T, by_rows>::most_columns;
  // What the threads keep apart takes no more than four times the memory of the operands.
  const int64_t apart = length * std::min(columns, at_once);
  const int64_t threads = std::min(threads_for_one_result(a, columns), 4 * (a.stored() + 2 * columns * length) / apart);
  if (threads <= 1 || (by_rows ? pieces >= threads : 2 * pieces > threads)) return false;
  const SharedResult<T, by_rows> shared(length, columns, threads);
  if (!shared) return false;
  OZR_ROAD("spblas.shared_result");
  for (int64_t c = 0; c < columns; c += at_once) {
    const int64_t width = std::min(at_once, columns - c);
    const auto from = x.from_column(c);
    const auto to = y.from_column(c);
    run_team(threads, [&](Team team) {
      const Range lines = a.cut(team.size, team.rank);
      auto part = shared.begin(team, plan.beta, to, width);
      part.suit(a, lines);
      if (team.master()) add_ones(plan, a, {0, width}, from, part);
      if (width == at_once) product(plan, a, lines, Columns<at_once>(), from, part);
      else if constexpr (by_rows) product(plan, a, lines, FewColumns<at_once>{static_cast<int>(width)}, from, part);
      shared.end(team, to, width);
    });
  }
  return true;
}

// Y += alpha*op(A)*X through copies by rows, some columns at a time: an entry then meets them all in a vector or two.
// False, with nothing done, where the copies cost more than they save, or without memory for them.
template <class T, class Matrix>
bool product_by_rows(const Plan<T>& plan, const Matrix& a, Range columns, View<const T, false> x, int64_t x_rows,
                     View<T, false> y, int64_t y_rows) {
  if (columns.count <= 2 || a.stored() <= 3 * std::max(x_rows, y_rows)) return false;
  const int64_t ld = std::min<int64_t>(columns.count, 2 * line_columns<T>);
  const WorkArray<T> x_copy(x_rows * ld), y_copy(y_rows * ld);
  if (!x_copy || !y_copy) return false;
  const View<T, true> xs{x_copy.data(), ld}, ys{y_copy.data(), ld};
  for (int64_t first = columns.first; first < columns.end(); first += ld) {
    const Range some{0, std::min(ld, columns.end() - first)};
    const auto from = x.from_column(first);
    const auto to = y.from_column(first);
    const View<const T, true> operand{xs.data, ld};
    for_tiles(x_rows, some, [&](int64_t i, int64_t c) { xs(i, c) = from(i, c); });
    std::fill_n(ys.data, y_rows * ld, T(0));
    add_ones(plan, a, some, operand, ys);
    product_columns(plan, a, {0, a.lines()}, some, operand, ys);
    for_tiles(y_rows, some, [&](int64_t i, int64_t c) { to(i, c) += ys(i, c); });
  }
  return true;
}

// Y := alpha*op(A)*X + beta*Y, for dense matrices of this many columns. Without a type only beta acts.
template <class T, class Matrix, bool by_rows>
void multiply(Code code, const Matrix& a, T alpha, View<const T, by_rows> x, T beta, View<T, by_rows> y,
              int64_t columns) {
  const bool transposed = code.op == 't' || code.op == 'c';
  const Range result{0, transposed ? a.columns() : a.rows()}, all{0, columns};
  if (columns < 1 || result.empty()) return;
  if (alpha == T(0) || !code.type) return scale(beta, y, result, all);
  const Plan<T> plan(code, alpha, beta);
  if (code.identity()) {
    scale(beta, y, result, all);
    return for_elements<by_rows>({0, a.order()}, all, [&](int64_t i, int64_t c) { y(i, c) += alpha * x(i, c); });
  }
  if (Matrix::line_is_row && plan.rows_apart()) {
    run_team(threads_for_lines(a, columns, 8000),
             [&](Team team) { product_columns(plan, a, a.cut(team.size, team.rank), all, x, y); });
    return scale(beta, y, {a.lines(), result.count - a.lines()}, all);  // what a smaller square does not reach
  }
  // By rows, threads must not meet in a cache line; where lines begin inside a row, they meet seldom.
  const bool whole_lines = reinterpret_cast<uintptr_t>(y.data) % 64 == 0 && y.ld * sizeof(T) % 64 == 0;
  const int64_t together = by_rows ? line_columns<T> * (whole_lines ? 1 : 4) : 1;
  const int64_t pieces = (columns + together - 1) / together;
  if (product_shared(plan, a, x, y, result.count, columns, pieces)) return;
  run_team(threads_for_columns(a, columns, pieces), [&](Team team) {
    const Range mine = block_split(columns, team.size, team.rank, together);
    scale(beta, y, result, mine);
    if constexpr (!by_rows)
      if (product_by_rows(plan, a, mine, x, transposed ? a.rows() : a.columns(), y, result.count)) return;
    add_ones(plan, a, mine, x, y);
    product_columns(plan, a, {0, a.lines()}, mine, x, y);
  });
}

// Y := alpha * inverse(op(A)) * B, also in place.
template <class T, class Matrix, bool by_rows>
void solve(Code code, const Matrix& a, T alpha, View<const T, by_rows> b, View<T, by_rows> y, int64_t columns) {
  run_team(threads_for_solves(columns), [&](Team team) {
    const Range mine = last_takes_rest(columns, team.size, team.rank);
    copy_scaled(alpha, b, y, a.order(), mine);
    if (alpha != T(0) && (code.type != 'd' || code.diagonal == 'n')) solve_columns(code, a, mine, y);
  });
}

// The same with a layout that is known only now.
template <class T, class Matrix>
void multiply(Code code, const Matrix& a, bool by_rows, T alpha, const T* b, int64_t ldb, T beta, T* c, int64_t ldc,
              int64_t columns) {
  if (by_rows) multiply(code, a, alpha, View<const T, true>{b, ldb}, beta, View<T, true>{c, ldc}, columns);
  else multiply(code, a, alpha, View<const T, false>{b, ldb}, beta, View<T, false>{c, ldc}, columns);
}
template <class T, class Matrix>
void solve(Code code, const Matrix& a, bool by_rows, T alpha, const T* b, int64_t ldb, T* c, int64_t ldc,
           int64_t columns) {
  if (by_rows) solve(code, a, alpha, View<const T, true>{b, ldb}, View<T, true>{c, ldc}, columns);
  else solve(code, a, alpha, View<const T, false>{b, ldb}, View<T, false>{c, ldc}, columns);
}

}  // namespace ozr::spblas
