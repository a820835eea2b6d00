// Who computes what: the threaded runs of products and solves, the same for every format.
//
//   rows apart      lines that write only their own rows: each thread takes some
//   shared result   transposed and mirrored products of few vectors: each thread takes lines, which can reach any row.
//                   What is not its own goes to a copy of the result. Adding these up must cost less than it saves.
//   columns         the same products of many vectors, and solves: each thread takes columns
//
// More than a few vectors by columns go through copies by rows (CopiesByRows) where that pays. While the library may
// choose, a team must be worth its cost.
#pragma once

#include <bit>

#include "common/hot_team.h"
#include "common/road.h"
#include "common/team.h"
#include "common/work.h"
#include "core/service/waking.h"
#include "spblas/engine.h"
#include "spblas/line_shares.h"
#include "spblas/operations.h"
#include "spblas/runs.h"
#include "spblas/solves.h"

namespace ozr::spblas {

// Whether lines stay within a thread's own rows, but for a few entries. Tries some lines.
template <class Matrix>
bool seldom_crosses(const Matrix& a, Range lines, Range own) {
  constexpr int64_t sample = 256;
  const int64_t middle = lines.first + lines.count / 2;
  int64_t seen = 0, inside = 0;
  for (int64_t line = middle; line < std::min(lines.end(), middle + sample) && seen < sample; ++line)
    a.entries(line, [&](int64_t j, auto) { ++seen, inside += holds(own, j); });
  return 32 * (seen - inside) <= seen;
}

// What lines of one thread add to rows of others goes to a copy of the result. Only those of its rows are cleared, and
// added up at the end, that lie between the outermost ones which are reached: below and above the middle of the
// thread's own rows, so that these are few for a matrix with a narrow band.
template <class T, bool by_rows>
class CopiedRows {
 public:
  struct Parts {
    Range low, high;
  };
  CopiedRows(View<T, by_rows> copy, Range columns, int64_t length, int64_t middle)
      : copy_(copy), columns_(columns), length_(length), middle_(middle) {}
  void include(Range rows) {
    extend(parts_.low, std::max<int64_t>(rows.first, 0), std::min(rows.end(), middle_));
    extend(parts_.high, std::max(rows.first, middle_), std::min(rows.end(), length_));
  }
  const Parts& parts() const { return parts_; }
  bool is_mostly_used() const { return 2 * (parts_.low.count + parts_.high.count) > length_; }

 private:
  void extend(Range& part, int64_t first, int64_t end) const {
    if (first >= end) return;
    if (part.empty()) part = {first, 0};
    const Range all = hull(part, {first, end - first});
    scale(T(0), copy_, {all.first, part.first - all.first}, columns_);
    scale(T(0), copy_, {part.end(), all.end() - part.end()}, columns_);
    part = all;
  }
  View<T, by_rows> copy_;
  Range columns_;
  int64_t length_, middle_;
  Parts parts_;
};

// Y := alpha*op(A)*X + beta*Y by threads that share out the lines, some columns at a time. False, with nothing done,
// without memory for it.
template <bool by_rows, class T>
int64_t shared_at_once(int64_t columns) {
  return std::min<int64_t>(columns, by_rows ? 2 * line_columns<T> : 4);
}
template <class T, class Matrix, bool by_rows>
bool product_of_lines(const Plan<T>& plan, const Matrix& a, View<const T, by_rows> x, View<T, by_rows> y,
                      int64_t length, int64_t columns, int64_t threads) {
  const int64_t at_once = shared_at_once<by_rows, T>(columns), size = length * at_once;
  const WorkArray<T> copies(threads * size);
  using Copied = CopiedRows<T, by_rows>;
  const WorkArray<typename Copied::Parts> reached(threads);
  if (!copies || !reached) return false;
  OZR_ROAD("spblas.shared_result");
  const bool square = Matrix::line_is_row && a.lines() == length;
  for (int64_t c = 0; c < columns; c += at_once)
    run_team(threads, [&, from = x.from_column(c), to = y.from_column(c)](Team team) {
      const Range all{0, std::min(at_once, columns - c)}, lines = a.cut(team.size, team.rank);
      const Range own = square ? lines : block_split(length, team.size, team.rank);
      const auto copy_of = [&](int64_t rank) {
        return View<T, by_rows>{&copies[rank * size], by_rows ? at_once : length};
      };
      const auto copy = copy_of(team.rank);
      Copied copied(copy, all, length, own.first + own.count / 2);
      BusyRows<T> busy(plan, a, all.count), busy_copied(plan, a, all.count);
      scale(plan.beta, to, own, all);
      const int64_t step = std::max(lines.count / 64, int64_t{1024});
      for (Range some{lines.first, 0}; some.first < lines.end(); some.first = some.end()) {
        some.count = std::min(step, lines.end() - some.first);
        bool stays = false;
        if (copied.is_mostly_used()) {  // there is no band, and looking on would take too long
          copied.include({0, length});
          some.count = lines.end() - some.first;
        } else {
          const bool diagonal = Matrix::line_is_row && plan.ones;  // which each line adds for itself
          const Range rows = a.reach(some, plan.own || diagonal, plan.mirrored);
          stays = rows.empty() || (own.first <= rows.first && rows.end() <= own.end());
          if (!stays) copied.include(rows);
        }
        const auto result = stays ? to : copy;
        if (by_rows || all.count > 1)
          product_columns<false>(plan, a, some, all, from, result, stays ? busy : busy_copied);
        else if constexpr (!by_rows) product_of_vector(plan, a, some, from, result, {}, stays ? busy : busy_copied);
      }
      busy.give_back(to);
      busy_copied.give_back(copy);
      add_ones(plan, a, own, all, from, to);
      reached[team.rank] = copied.parts();
      team.barrier();
      for (int other = 0; other < team.size; ++other)
        for (const Range& part : {reached[other].low, reached[other].high}) {
          const int64_t first = std::max(own.first, part.first), end = std::min(own.end(), part.end());
          const auto theirs = copy_of(other);
          for_elements<by_rows>({first, end - first}, all, [&](int64_t i, int64_t k) { to(i, k) += theirs(i, k); });
        }
    });
  return true;
}

// The same where that pays. Else the columns are shared out, in so many `pieces` of `together`; these threads lose so
// many microseconds by writing into the same cache lines.
template <class T, class Matrix, bool by_rows>
bool product_shared(Plan<T> plan, const Matrix& a, View<const T, by_rows> x, View<T, by_rows> y, int64_t length,
                    int64_t columns, int64_t pieces, int64_t together, double same_lines) {
  const int64_t at_once = shared_at_once<by_rows, T>(columns), apart = length * at_once;
  int64_t threads = threads_for_one_result<T>(a, columns, by_rows);
  // What the threads keep apart takes no more than four times the memory of the operands.
  if (threads > 1) threads = std::min(threads, 4 * (a.stored() + 2 * length * columns) / apart);
  if (threads <= 1) return false;
  const bool long_lines = a.stored() > 4 * threads * length * columns;  // beside the result
  const auto is_banded = [&] {
    return seldom_crosses(a, a.cut(threads, threads / 2), block_split(length, threads, threads / 2));
  };
  // By columns each thread reads all entries for those that it takes, which is most of the work for one or two. A few
  // more are as well taken apart, unless threads keep next to nothing for each other.
  const bool few = by_rows ? 2 * pieces <= threads : columns <= 2;
  if (!long_lines && !few && !((by_rows || columns <= at_once) && is_banded())) return false;
  const int64_t times = plan.own && plan.mirrored ? 2 : 1, most = (pieces + threads - 1) / threads * together;
  const auto alone = [&](int64_t some) { return times * microseconds_alone<T>(a, some, by_rows); };
  const double one = alone(columns), regions = 12. * ((columns + at_once - 1) / at_once);
  const double shared_out = by_rows              ? std::min(one, one * most / columns + same_lines)
                            : columns <= at_once ? one
                                                 : alone(std::min(columns, most));
  const double saved = shared_out - one / threads - regions;
  const double results = 1e-4 * sizeof(T) * length * columns;
  if (ozr_serv_get_dynamic() && (saved < 0 || (saved < results && !is_banded()))) return false;
  return product_of_lines(plan, a, x, y, length, columns, threads);
}

// Copies by rows of some columns of both operands, for products of vectors by columns: an entry then meets them all in
// a vector or two, which columns of zeros fill up. Where lines write only their own rows, each thread has a few rows of
// the result at a time.
template <class T>
struct CopiesByRows {
  static constexpr int64_t few_rows = 128;
  int64_t ld;
  WorkArray<T> x, y;

  CopiesByRows(int64_t columns, int64_t x_rows, int64_t y_rows)
      : ld(std::min<int64_t>(filled(columns), 2 * line_columns<T>)), x(x_rows * ld), y(y_rows * ld) {}
  explicit operator bool() const { return x && y; }
  static int64_t filled(int64_t width) {  // those of 16 bytes hardly gain by fuller vectors
    return sizeof(T) == 16 ? width : static_cast<int64_t>(std::bit_ceil(static_cast<uint64_t>(width)));
  }
};

// A product as in product_columns through such copies. All threads of the team call it; without `apart` one alone can.
template <bool apart, class T, class Matrix>
void product_by_rows(Team team, const CopiesByRows<T>& copies, Plan<T> plan, const Matrix& a, Range columns,
                     View<const T, false> x, int64_t x_rows, View<T, false> y, int64_t y_rows) {
  const int64_t ld = copies.ld;
  const View<T, true> xs{copies.x.data(), ld}, ys{copies.y.data(), ld};
  const T beta = std::exchange(plan.beta, T(0));
  const Range read = block_split(x_rows, team.size, team.rank), lines = a.cut(team.size, team.rank);
  for (int64_t first = columns.first; first < columns.end(); first += ld) {
    const Range some{0, std::min(ld, columns.end() - first)}, all{0, copies.filled(some.count)};
    const auto from = x.from_column(first);
    const auto to = y.from_column(first);
    const View<const T, true> operand{xs.data, ld};
    if (first > columns.first) team.barrier();
    columns_to_rows(&from(read.first, 0), from.ld, read.count, some.count, &xs(read.first, 0), ld, all.count);
    team.barrier();
    if constexpr (apart) {
      for (Range part{lines.first, 0}; part.first < lines.end(); part.first += copies.few_rows) {
        part.count = std::min(copies.few_rows, lines.end() - part.first);
        const View<T, true> own{ys.data + (team.rank * copies.few_rows - part.first) * ld, ld};
        product_columns<true>(plan, a, part, all, operand, own);
        if (beta != T(0)) scale(beta, to, part, some);
        const auto give = beta == T(0) ? rows_to_columns<Into::set, T> : rows_to_columns<Into::add, T>;
        give(&own(part.first, 0), ld, part.count, some.count, &to(part.first, 0), to.ld);
      }
    } else {
      std::fill_n(ys.data, y_rows * ld, T(0));
      add_ones(plan, a, {0, y_rows}, some, operand, ys);
      product_columns<false>(plan, a, lines, all, operand, ys);
      rows_to_columns<Into::add>(ys.data, ld, y_rows, some.count, to.data, to.ld);
    }
  }
}

// Whether more is saved with the entries than it costs to copy so many rows, as measured on one thread. An entry that
// does two things saves more, and so do complex numbers that it adds to many rows.
template <class T>
bool gains_by_copies(const Plan<T>& plan, int64_t entries, int64_t columns, int64_t rows) {
  const double an_entry = (plan.own && plan.mirrored ? 5 : 1.5) * (plan.mirrored && is_complex<T> ? 1.5 : 1);
  const double saved = an_entry * (static_cast<double>(columns) - 2.7) * static_cast<double>(entries);
  constexpr int64_t each_round = 250;  // as long as copying so many elements
  const int64_t filled = is_complex<T> ? columns : CopiesByRows<T>::filled(columns),
                rounds = 1 + (columns - 1) / (2 * line_columns<T>);
  return saved > static_cast<double>(rows * filled + each_round * (rounds + 1));
}

// The same where lines write only their own rows, which stay near: one thread copies x and reads it. The threads of a
// team wait for each other, and read most of x from the caches of others, byte by byte, but not within a narrow band.
template <class T, class Matrix>
bool gains_by_rows(const Plan<T>& plan, const Matrix& a, int64_t columns, int64_t x_rows, int64_t threads) {
  const auto gains = [&](int64_t rows) { return gains_by_copies(plan, a.stored(), columns, rows); };
  if (threads == 1) return gains(2 * x_rows);
  const int64_t others = a.lines() + 2000 * threads, byte_by_byte = sizeof(T) * threads * x_rows;
  return gains(byte_by_byte + others) ||
         (gains(4 * x_rows + others) &&
          seldom_crosses(a, a.cut(threads, threads / 2), block_split(x_rows, threads, threads / 2)));
}

// Y := alpha*op(A)*X + beta*Y, for dense matrices of this many columns. Without a type only beta acts.
template <class T, class Matrix, bool by_rows>
void multiply(Code code, const Matrix& a, T alpha, View<const T, by_rows> x, T beta, View<T, by_rows> y,
              int64_t columns) {
  const Range result = a.result(code), all{0, columns};
  if (columns < 1 || result.empty() || multiply_without_entries(code, a, alpha, x, beta, y, columns)) return;
  Plan<T> plan(code, alpha, beta);
  if (!Matrix::line_is_row && code.type == 'd') std::swap(plan.own, plan.mirrored);  // the same for a diagonal
  if constexpr (requires { a.is_ragged(columns); }) plan.ragged = plan.whole && a.is_ragged(columns);
  if constexpr (Matrix::line_is_row)
    if (plan.rows_apart()) {
      int64_t threads = threads_for_lines<T>(a, columns, 8000, by_rows);
      const int64_t x_rows = plan.square ? a.order() : a.columns();
      bool by_copies = false;
      if constexpr (!by_rows && Matrix::dense_by_rows)
        if (code.type != 'd') {
          by_copies = gains_by_rows(plan, a, columns, x_rows, threads);
        }
      const int64_t awake =
          threads > 1 ? core::awake_threads(threads, microseconds_alone<T>(a, columns, by_rows)) : threads;
      bool done = false;
      if constexpr (!by_rows && Matrix::dense_by_rows)
        if (by_copies)
          if (const CopiesByRows<T> copies(columns, x_rows, threads * CopiesByRows<T>::few_rows); copies) {
            run_hot_team(awake, [&](Team team) {
              product_by_rows<true>(team, copies, plan, of_any_index(a), all, x, x_rows, y, a.lines());
            });
            done = true;
          }
      if (!done)
        run_hot_team(awake, [&](Team team) {
          const Range mine = a.cut(team.size, team.rank);
          if (code.type == 'd') multiply_diagonal(plan, a, mine, all, x, y);
          else product_columns<true>(plan, a, mine, all, x, y);
        });
      return scale(beta, y, {a.lines(), result.count - a.lines()}, all);  // what a smaller square does not reach
    }
  // By rows, threads must not meet in a cache line. If these begin at other places in each row, they meet seldom. Else
  // the first one has `before` elements of the row above, so who takes it takes the end of each row, too.
  const bool alike = y.ld * sizeof(T) % 64 == 0;
  const int64_t together = by_rows ? line_columns<T> * (alike ? 1 : 4) : 1;
  const int64_t before = by_rows && alike ? reinterpret_cast<uintptr_t>(y.data) % 64 / sizeof(T) : 0;
  const int64_t end = before > 0 && columns >= together ? (columns + before) / together * together - before : columns;
  // Two lines stay whole, as processors fetch them in pairs.
  const bool whole_rows = by_rows && columns <= 2 * line_columns<T>;
  const int64_t pieces = whole_rows ? 1 : (end + before + together - 1) / together;
  const double same_lines = microseconds_in_same_lines<T>(a, by_rows, result.count, y.ld);
  if (product_shared(plan, a, x, y, result.count, columns, pieces, whole_rows ? columns : together, same_lines)) return;
  const int64_t threads = threads_for_columns<T>(a, columns, pieces, by_rows, same_lines);
  const auto multiply_some = [&](Range mine) {
    if constexpr (!by_rows)
      if (mine.count == 1) {
        const auto to = y.from_column(mine.first);
        BusyRows<T> busy(plan, a, 1);
        product_of_vector(plan, a, {0, a.lines()}, x.from_column(mine.first), to, result, busy);
        busy.give_back(to);
        return add_ones(plan, a, result, mine, x, y);
      }
    scale(beta, y, result, mine);
    // Triples may have a diagonal beside the rest, which doesn't count if they are antisymmetric.
    const int64_t entries = a.stored() / (!Matrix::line_is_row && code.type == 'a' ? 2 : 1);
    if constexpr (!by_rows)
      if (const int64_t x_rows = a.operand(code).count;
          mine.count > 2 && gains_by_copies(plan, entries, mine.count, x_rows + result.count))
        if (const CopiesByRows<T> copies(mine.count, x_rows, result.count); copies)
          return product_by_rows<false>({}, copies, plan, of_any_index(a), mine, x, x_rows, y, result.count);
    add_ones(plan, a, result, mine, x, y);
    product_columns<false>(plan, a, {0, a.lines()}, mine, x, y);
  };
  run_hot_team(threads, [&](Team team) {
    if (team.size == 1) return multiply_some(all);
    const Range lines = block_split(end + before, team.size, team.rank, together);
    const int64_t first = std::max<int64_t>(lines.first - before, 0);
    if (lines.end() - before > first) multiply_some({first, lines.end() - before - first});
    if (team.rank == 0 && end < columns) multiply_some({end, columns - end});
  });
}

// Y := alpha * inverse(op(A)) * B, also in place: solve_mine(columns) does it for those of one thread.
template <class T, bool by_rows, class F>
void share_solves(Code code, const Shape& a, const T& alpha, const View<const T, by_rows>& b, const View<T, by_rows>& y,
                  int64_t columns, const F& solve_mine) {
  run_hot_team(threads_for_solves(columns), [&](Team team) {
    const Range mine = last_takes_rest(columns, team.size, team.rank);
    if (alpha == T(0) || code.identity()) copy_scaled(alpha, b, y, a.order(), mine);
    else solve_mine(mine);
  });
}
template <class T, class Matrix, bool by_rows>
void solve(Code code, const Matrix& a, T alpha, View<const T, by_rows> b, View<T, by_rows> y, int64_t columns) {
  const bool spread = code.op == 't' || code.op == 'c';
  const auto together = [&]<int width>(Columns<width>, int64_t columns, T* data, int64_t ld) {
    const auto solve = [&](const auto& a) {
      spread ? solve_rows_together<true, width>(code, a, columns, data, ld)
             : solve_rows_together<false, width>(code, a, columns, data, ld);
    };
    if constexpr (requires { a.with_true_index(solve); }) a.with_true_index(solve);
    else solve(a);
  };
  const auto apart = [&](int64_t left, View<T, by_rows> to) {
    for (int64_t c = 0; c < left; ++c) {
      T* const column = &to(0, c);
      if constexpr (!by_rows) solve_vector(code, a, column);
      else spread ? solve_column<true>(code, a, column, to.ld) : solve_column<false>(code, a, column, to.ld);
    }
  };
  share_solves(code, a, alpha, b, y, columns, [&](Range mine) {
    if (code.type == 'd') return solve_diagonal(code, a, alpha, b, y, mine);
    solve_together(alpha, b, y, a.order(), mine, 2, together, apart);
  });
}

// Whether operands lie by rows for their loops. A single column without gaps is as well by columns, which is faster.
inline bool lie_by_rows(bool by_rows, int64_t ldb, int64_t ldc, int64_t columns) {
  return by_rows && (columns > 1 || ldb > 1 || ldc > 1);
}

// The same with a layout that is known only now.
template <class T, class Matrix>
void multiply(Code code, const Matrix& a, bool by_rows, T alpha, const T* b, int64_t ldb, T beta, T* c, int64_t ldc,
              int64_t columns) {
  if constexpr (Matrix::dense_by_rows)
    if (lie_by_rows(by_rows, ldb, ldc, columns))
      return multiply(code, of_any_index(a), alpha, View<const T, true>{b, ldb}, beta, View<T, true>{c, ldc}, columns);
  multiply(code, a, alpha, View<const T, false>{b, ldb}, beta, View<T, false>{c, ldc}, columns);
}
template <class T, class Matrix>
void solve(Code code, const Matrix& a, bool by_rows, T alpha, const T* b, int64_t ldb, T* c, int64_t ldc,
           int64_t columns) {
  if constexpr (Matrix::dense_by_rows)
    if (lie_by_rows(by_rows, ldb, ldc, columns))
      return solve(code, of_any_index(a), alpha, View<const T, true>{b, ldb}, View<T, true>{c, ldc}, columns);
  solve(code, a, alpha, View<const T, false>{b, ldb}, View<T, false>{c, ldc}, columns);
}

}  // namespace ozr::spblas
