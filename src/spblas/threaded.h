// Who computes what: the threaded runs of products and solves, the same for every format.
//
//   rows apart      each thread takes lines and writes only their rows
//   shared result   transposed and mirrored products of one vector: each thread takes lines, which can reach any row
//   columns         the same products of many vectors, and solves: each thread takes columns
#pragma once

#include "common/road.h"
#include "common/team.h"
#include "common/work.h"
#include "spblas/engine.h"

namespace ozr::spblas {

// The result vector of a product whose lines can reach any row. It is cut into blocks; each thread owns some and
// writes them directly. What it adds to others' blocks goes to a vector of its own, of which only the blocks that
// are reached are ever cleared, and added up at the end: few for a matrix with a narrow band.
template <class T>
class SharedResult {
 public:
  SharedResult(T* y, int64_t length, int64_t threads)
      : y_(y), length_(length), blocks_((length + block - 1) >> shift), table_(threads * blocks_),
        apart_(threads * length) {}
  explicit operator bool() const { return table_ && apart_; }

  class Part {
   public:
    static constexpr bool shared = true;
    T* row(int64_t i) const {
      T*& to = table_[i >> shift];
      if (!to) open(i >> shift);
      return to + i;
    }

   private:
    friend SharedResult;
    Part(const SharedResult& whole, int rank)
        : table_(&whole.table_[rank * whole.blocks_]), own_(&whole.apart_[rank * whole.length_]),
          length_(whole.length_) {}
    __attribute__((noinline)) void open(int64_t b) const {
      std::fill(own_ + (b << shift), own_ + std::min(length_, (b + 1) << shift), T(0));
      table_[b] = own_;
    }
    T** table_;
    T* own_;
    int64_t length_;
  };

  // Every thread: begin, add through the part, end.
  Part begin(Team team, T beta) const {
    const Range mine = block_split(blocks_, team.size, team.rank);
    Part part(*this, team.rank);
    std::fill_n(part.table_, blocks_, nullptr);
    std::fill_n(part.table_ + mine.first, mine.count, y_);
    const int64_t first = mine.first << shift;
    scale(beta, View<T, false>{y_}, {first, std::min(length_, mine.end() << shift) - first}, {0, 1});
    return part;
  }
  void end(Team team) const {
    team.barrier();
    const Range mine = block_split(blocks_, team.size, team.rank);
    for (int64_t b = mine.first; b < mine.end(); ++b)
      for (int other = 0; other < team.size; ++other) {
        if (const T* from = table_[other * blocks_ + b]; from && from != y_)
          for (int64_t i = b << shift; i < std::min(length_, (b + 1) << shift); ++i) y_[i] += from[i];
      }
  }

 private:
  static constexpr int shift = 11;
  static constexpr int64_t block = 1 << shift;
  T* y_;
  int64_t length_, blocks_;
  WorkArray<T*> table_;  // a row a thread: where it adds to each block, null until it does
  WorkArray<T> apart_;
};

// Y := alpha*op(A)*X + beta*Y, for dense matrices of this many columns. Without a type only beta acts.
template <class T, class Matrix, bool by_rows>
void multiply(Code code, const Matrix& a, T alpha, View<const T, by_rows> x, T beta, View<T, by_rows> y,
              int64_t columns) {
  const Range result{0, code.op == 'n' || code.op == 's' ? a.rows() : a.columns()}, all{0, columns};
  if (columns < 1 || result.empty()) return;
  if (alpha == T(0) || !code.type) return scale(beta, y, result, all);
  const Plan<T> plan(code, alpha, beta);
  if (code.identity()) {
    scale(beta, y, result, all);
    return for_elements<by_rows>({0, a.order()}, all, [&](int64_t i, int64_t c) { y(i, c) += alpha * x(i, c); });
  }
  if (Matrix::line_is_row && plan.rows_apart()) {
    run_team(threads_for_rows(a.lines()), [&](Team team) {
      product_columns(plan, a, a.cut(team.size, team.rank), all, x, y);
    });
    return scale(beta, y, {a.lines(), result.count - a.lines()}, all);  // what a smaller square does not reach
  }
  if (const int64_t threads = !by_rows && columns == 1 ? threads_for_one_result(a) : 1; threads > 1) {
    if (const SharedResult<T> shared(y.data, result.count, threads); shared) {
      OZR_ROAD("spblas.shared_result");
      run_team(threads, [&](Team team) {
        const auto part = shared.begin(team, beta);
        if (team.master()) add_ones(plan, a, all, x, part);
        product(plan, a, a.cut(team.size, team.rank), Columns<1>(), x, part);
        shared.end(team);
      });
      return;
    }
  }
  // By rows, threads must not meet in a cache line; where lines begin inside a row, they meet seldom.
  const bool whole_lines = reinterpret_cast<uintptr_t>(y.data) % 64 == 0 && y.ld * sizeof(T) % 64 == 0;
  const int64_t together = by_rows ? line_columns<T> * (whole_lines ? 1 : 4) : 1;
  run_team(threads_for_columns(a, columns, (columns + together - 1) / together), [&](Team team) {
    const Range mine = block_split(columns, team.size, team.rank, together);
    scale(beta, y, result, mine);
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
