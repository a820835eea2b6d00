// Who computes what: the threaded runs of products and solves, the same for every format.
//
//   rows apart      each thread takes lines and writes only their rows
//   shared result   transposed and mirrored products of one vector: each thread takes lines, which can reach any row
//   columns         the same products of many vectors, and solves: each thread takes columns
#pragma once

#include "common/road.h"
#include "common/team.h"
#include "common/work.h"
#include "ozr/serv.h"
#include "spblas/engine.h"

namespace ozr::spblas {

// A thread of a team must get at least this much work, in entries times columns, while the library may choose the
// count; `most` bounds the team, as each thread may need a vector of its own.
struct TeamRule {
  int64_t share;
  int32_t most;
};
inline constexpr TeamRule rows_rule{2000, 1 << 30}, shared_rule{2000, 8}, columns_rule{2000, 1 << 30};

inline int64_t team_size(TeamRule rule, int64_t work, int64_t pieces) {
  int64_t threads = ozr_serv_get_max_threads();
  if (threads > 1 && ozr_serv_get_dynamic())
    threads = std::min({threads, work / rule.share, static_cast<int64_t>(rule.most)});
  return std::clamp<int64_t>(threads, 1, std::max<int64_t>(pieces, 1));
}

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
    void add(int64_t i, int64_t, T v) const {
      T*& to = table_[i >> shift];
      if (!to) open(i >> shift);
      to[i] += v;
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

// y := alpha*op(A)*x + beta*y for one vector; y has `length` elements.
template <class T, class Matrix>
void multiply_vector(Code code, const Matrix& a, T alpha, const T* x, T beta, T* y, int64_t length) {
  const View<const T, false> from{x};
  const View<T, false> to{y};
  const Range lines{0, a.lines()};
  if (alpha == T(0)) return scale(beta, to, {0, length}, {0, 1});
  const Plan<T> plan(code, alpha, beta);
  const int64_t work = a.lines() + a.count();
  if (Matrix::line_is_row && plan.rows_apart()) {
    run_team(team_size(rows_rule, work, a.lines()), [&](Team team) {
      product(plan, a, a.cut(team.size, team.rank), Columns<1>(), from, to);
    });
    return;
  }
  if (const int64_t threads = team_size(shared_rule, work, a.lines()); threads > 1) {
    if (const SharedResult<T> result(y, length, threads); result) {
      OZR_ROAD("spblas.shared_result");
      run_team(threads, [&](Team team) {
        const auto part = result.begin(team, beta);
        product(plan, a, a.cut(team.size, team.rank), Columns<1>(), from, part);
        result.end(team);
      });
      return;
    }
  }
  scale(beta, to, {0, length}, {0, 1});
  product(plan, a, lines, Columns<1>(), from, to);
}

// Y := alpha*op(A)*X + beta*Y for `columns` columns; Y has `length` rows.
template <class T, class Matrix, bool by_rows>
void multiply_columns(Code code, const Matrix& a, T alpha, View<const T, by_rows> x, T beta, View<T, by_rows> y,
                      int64_t length, int64_t columns) {
  const int64_t work = (a.lines() + a.count()) * columns;
  const Plan<T> plan(code, alpha, beta);
  const Range all_lines{0, a.lines()}, all_columns{0, columns};
  if (Matrix::line_is_row && plan.rows_apart() && alpha != T(0)) {
    run_team(team_size(rows_rule, work, a.lines()), [&](Team team) {
      product_columns(plan, a, a.cut(team.size, team.rank), all_columns, x, y);
    });
    return;
  }
  run_team(team_size(columns_rule, work, columns), [&](Team team) {
    const Range mine = even_cuts(columns, team.size, team.rank);
    scale(beta, y, {0, length}, mine);
    if (alpha != T(0)) product_columns(plan, a, all_lines, mine, x, y);
  });
}

// Y := alpha * inverse(op(A)) * B, also in place.
template <class T, class Matrix, bool by_rows>
void solve_columns(Code code, const Matrix& a, T alpha, View<const T, by_rows> b, View<T, by_rows> y,
                   int64_t columns) {
  const int64_t work = (a.lines() + a.count()) * columns;
  run_team(team_size(columns_rule, work, columns), [&](Team team) {
    const Range mine = even_cuts(columns, team.size, team.rank);
    copy_scaled(alpha, b, y, a.lines(), mine);
    if (code.type != 'd' || code.diagonal == 'n') solve_columns(code, a, mine, y);
  });
}

}  // namespace ozr::spblas
