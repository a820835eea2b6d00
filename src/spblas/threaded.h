// Who computes what: the threaded runs of products and solves, the same for every format.
//
//   rows apart      lines that write only their own rows: each thread takes some
//   shared result   transposed and mirrored products of few vectors: each thread takes lines, which can reach any row.
//                   Where they reach for most of the result, each has one of its own (product_apart), else only those
//                   blocks of one that others own (SharedResult). Adding these up must cost less than it saves.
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
#include "spblas/operations.h"
#include "spblas/runs.h"

namespace ozr::spblas {

// The result of a product whose lines can reach any row, for one vector, or for as many by rows as fill two cache
// lines. It is cut into blocks; each thread owns some and writes them directly. What it adds to others' blocks goes to
// memory of its own, of which only the blocks that are reached are ever cleared, and added up at the end: few for a
// matrix with a narrow band.
template <class T, bool by_rows>
class SharedResult {
 public:
  static constexpr int64_t most_columns = by_rows ? 2 * line_columns<T> : 1;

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
      const Place& to = table_[i >> shift];
      if (!to.data) open(i >> shift);
      return to.data + (by_rows ? i * to.step + column_ : i);
    }
    Part from_column(int64_t c) const {
      Part right = *this;
      right.column_ += c;
      return right;
    }
    T& operator()(int64_t i, int64_t c) const { return row(i)[c]; }

   private:
    friend SharedResult;
    Part(const SharedResult& whole, int rank)
        : table_(&whole.table_[rank * whole.blocks_]),
          own_(&whole.apart_[rank * whole.length_ * whole.step_]),
          length_(whole.length_),
          step_(whole.step_) {}
    __attribute__((noinline)) void open(int64_t b) const {
      std::fill(own_ + (b << shift) * step_, own_ + std::min(length_, (b + 1) << shift) * step_, T(0));
      table_[b] = {own_, step_};
    }
    Place* table_;
    T* own_;
    int64_t length_, step_, column_ = 0;
  };

  // A part of one vector that reaches the thread's own rows without the table.
  struct NearPart {
    using Element = T;
    static constexpr bool shared = true;
    Part part;
    T* y;
    Range own;
    T* row(int64_t i) const { return __builtin_expect(holds(own, i), true) ? y + i : part.row(i); }
    T& operator()(int64_t i, int64_t) const { return *row(i); }
  };

  Range own_rows(Team team) const {
    const Range mine = block_split(blocks_, team.size, team.rank);
    const int64_t first = std::min(length_, mine.first << shift);
    return {first, std::min(length_, mine.end() << shift) - first};
  }

  // Every thread: begin, scale its own rows and add through the part, end.
  Part begin(Team team, View<T, by_rows> y) const {
    const Range mine = block_split(blocks_, team.size, team.rank);
    Part part(*this, team.rank);
    std::fill_n(part.table_, blocks_, Place{});
    std::fill_n(part.table_ + mine.first, mine.count, Place{y.data, y.ld});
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

// Whether lines stay within a thread's own rows, but for a few entries. Else a test for these, whose outcome changes,
// is slower than the table. Tries some lines.
template <class Matrix>
bool seldom_crosses(const Matrix& a, Range lines, Range own) {
  constexpr int64_t sample = 256;
  const int64_t middle = lines.first + lines.count / 2;
  int64_t seen = 0, changes = 0, inside = 0;
  bool last = true;
  for (int64_t line = middle; line < std::min(lines.end(), middle + sample) && seen < sample; ++line)
    a.entries(line, [&](int64_t j, auto) {
      ++seen;
      changes += holds(own, j) != last;
      last = holds(own, j);
      inside += last;
    });
  return 32 * changes <= seen && 2 * inside >= seen;
}

// Whether the lines reach for most of a result of this length. A few of them tell, and the fewer, the longer they are.
template <class Matrix>
bool reaches_most(const Matrix& a, Range lines, int64_t length) {
  constexpr int64_t parts = 64, entries = 2048;
  const int64_t looks = std::clamp<int64_t>(entries * a.lines() / (a.stored() + 1), 8, 2 * parts);
  const double scale = static_cast<double>(parts) / static_cast<double>(length);  // a division takes far longer
  uint64_t reached = 0;
  for (int64_t line = lines.first; line < lines.end() && 2 * std::popcount(reached) <= parts;
       line += lines.count / looks + 1)
    a.entries(line, [&](int64_t j, auto) {
      reached |= uint64_t{j < length} << (static_cast<uint64_t>(static_cast<double>(j) * scale) % parts);
    });
  return 2 * std::popcount(reached) > parts;
}

// Y := alpha*op(A)*X + beta*Y for vectors by columns, where each thread keeps a whole result of its own. Those that go
// `together` meet each entry at once, in copies by rows. False, with nothing done, without memory for it.
template <class T, class Matrix>
bool product_apart(const Plan<T>& plan, const Matrix& a, View<const T, false> x, View<T, false> y, int64_t length,
                   int64_t columns, int64_t together, int64_t threads) {
  const int64_t size = length * together, x_rows = plan.own ? a.order() : a.rows();
  const WorkArray<T> results(threads * size), rows_of_x(together > 1 ? x_rows * together : 1);
  if (!results || !rows_of_x) return false;
  OZR_ROAD("spblas.shared_result");
  for (int64_t c = 0; c < columns; c += together)
    run_team(threads, [&, from = x.from_column(c), to = y.from_column(c)](Team team) {
      const Range all{0, together}, rows = block_split(length, team.size, team.rank);
      T* const own = &results[team.rank * size];
      std::fill_n(own, size, T(0));
      const auto add = [&](const auto& a, auto operand, auto mine) {
        product_columns<false>(plan, a, a.cut(team.size, team.rank), all, operand, mine);
        if (team.master()) add_ones(plan, a, all, operand, mine);
      };
      if (together == 1) {
        add(a, from, View<T, false>{own});
      } else if constexpr (Matrix::dense_by_rows) {
        const Range read = block_split(x_rows, team.size, team.rank);
        columns_to_rows(&from(read.first, 0), from.ld, read.count, together, &rows_of_x[read.first * together],
                        together, together);
        team.barrier();
        add(of_any_index(a), View<const T, true>{rows_of_x.data(), together}, View<T, true>{own, together});
      }
      team.barrier();
      scale(plan.beta, to, rows, all);
      for (int other = 0; other < team.size; ++other)
        for_elements<false>(rows, all,
                            [&](int64_t i, int64_t k) { to(i, k) += results[other * size + i * together + k]; });
    });
  return true;
}

// Y := alpha*op(A)*X + beta*Y with one result for all threads, some columns at a time. False, with nothing done, where
// that doesn't pay, as when the columns fall into enough pieces of `together` to share out, or without memory for it.
// Threads that share them out lose so many microseconds by writing into the same cache lines.
template <class T, class Matrix, bool by_rows>
bool product_shared(Plan<T> plan, const Matrix& a, View<const T, by_rows> x, View<T, by_rows> y, int64_t length,
                    int64_t columns, int64_t pieces, int64_t together, double same_lines) {
  constexpr int64_t at_once = SharedResult<T, by_rows>::most_columns;
  // What the threads keep apart takes no more than four times the memory of the operands.
  const int64_t apart = length * std::min(columns, at_once);
  int64_t threads = threads_for_one_result<T>(a, columns, by_rows);
  if (threads > 1) threads = std::min(threads, 4 * (a.stored() + 2 * columns * length) / apart);
  if (threads <= 1) return false;
  if (columns == 1) plan.look_at_lines(a, threads);
  // With up to three columns each, threads that share them out still take as long for an entry as for all columns.
  if constexpr (!by_rows && Matrix::dense_by_rows)
    if (1 < columns && columns <= 3 * threads && (columns <= threads ? 1 : 4) * threads * length * columns < a.stored())
      return product_apart(plan, a, x, y, length, columns, columns, threads);
  const int64_t times = plan.own && plan.mirrored ? 2 : 1, bytes = sizeof(T) * length * columns;
  const auto alone = [&](int64_t some) { return times * microseconds_alone<T>(a, some, by_rows); };
  const double one = alone(columns), each = one / static_cast<double>(threads);
  const double regions = 12. * ((columns + at_once - 1) / at_once);
  // Within a narrow band the threads keep next to nothing apart, and by lines they never write into neighbouring
  // places. Those that share out few columns do, and take longer than one thread where data are slow to change hands.
  const auto banded = [&] {
    return seldom_crosses(a, a.cut(threads, threads / 2), block_split(length, threads, threads / 2));
  };
  const bool narrow = same_lines > 0 || regions <= 60, pays = narrow && regions * threads / 8 < each;
  const bool by_lines = by_rows && 2 * pieces > threads && (pieces <= threads || pays) && banded();
  if (2 * pieces > threads && !by_lines) return false;
  // Each thread clears a result of its own and adds it up, which can take longer than it saves. Else the columns are
  // shared out, and some thread has `most`. By rows each cache line of them takes its own time.
  const int64_t most = std::min(columns, (pieces + threads - 1) / threads * together);
  const double shared_out = by_rows ? std::min(one, one * most / columns + same_lines) : alone(most);
  const double saved = shared_out - each;
  const bool worth_regions = by_rows || saved >= regions;
  const bool worth_results = saved >= regions + 1e-4 * bytes;
  if (ozr_serv_get_dynamic() && !by_lines &&
      (!worth_regions || (!worth_results && reaches_most(a, a.cut(threads, threads / 2), length))))
    return false;
  if constexpr (!by_rows)
    if (reaches_most(a, a.cut(threads, threads / 2), length))
      return product_apart(plan, a, x, y, length, columns, 1, threads);
  const SharedResult<T, by_rows> shared(length, columns, threads);
  if (!shared) return false;
  OZR_ROAD("spblas.shared_result");
  for (int64_t c = 0; c < columns; c += at_once) {
    const int64_t width = std::min(at_once, columns - c);
    const auto from = x.from_column(c);
    const auto to = y.from_column(c);
    run_team(threads, [&](Team team) {
      const Range lines = a.cut(team.size, team.rank), own = shared.own_rows(team);
      const auto part = shared.begin(team, to);
      if constexpr (by_rows) {
        scale(plan.beta, to, own, {0, width});
        product_columns<false>(plan, a, lines, {0, width}, from, part);
      } else if (!HasBlocks<Matrix> && seldom_crosses(a, lines, own)) {
        product_near(plan, a, lines, from, to, own, typename SharedResult<T, false>::NearPart{part, to.data, own});
      } else {
        scale(plan.beta, to, own, {0, width});
        BusyRows<T> busy(plan, a, 1);
        product_spread(plan, a, lines, from, part, busy);
        busy.give_back(part);
      }
      if (team.master()) add_ones(plan, a, {0, width}, from, part);
      shared.end(team, to, width);
    });
  }
  return true;
}

// y := alpha*op(A)*x + beta*y by threads that each write rows of their own, as some formats can tell. False, with
// nothing done, where they can't or a team doesn't pay.
template <class T, class Matrix>
bool product_of_own_rows(const Plan<T>& plan, const Matrix& a, View<const T, false> x, View<T, false> y,
                         int64_t length) {
  const int64_t threads = plan.whole ? threads_for_lines<T>(a, 1, 8000) : 1;
  return threads > 1 && a.share_rows(core::awake_threads(threads, microseconds_alone<T>(a, 1, false)), length,
                                     [&](Range lines, Range own) { product_near(plan, a, lines, x, y, own, y); });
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
      add_ones(plan, a, some, operand, ys);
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
  if constexpr (Matrix::line_is_row)
    if (plan.rows_apart()) {
      int64_t threads = threads_for_lines<T>(a, columns, 8000, by_rows);
      const int64_t x_rows = plan.square ? a.order() : a.columns();
      bool by_copies = false;
      if constexpr (!by_rows && Matrix::dense_by_rows)
        if (code.type != 'd') {
          // One thread with copies is sooner done than two or three, unless each of these reads mostly its own part.
          if (!is_complex<T> && threads > 1 && threads < 4 && ozr_serv_get_dynamic() &&
              gains_by_copies(plan, a.stored(), columns, 5 * x_rows) &&
              !seldom_crosses(a, a.cut(threads, threads / 2), block_split(x_rows, threads, threads / 2)))
            threads = 1;
          by_copies = gains_by_rows(plan, a, columns, x_rows, threads);
        }
      const int64_t awake =
          threads > 1 ? core::awake_threads(threads, microseconds_alone<T>(a, columns, by_rows)) : threads;
      const auto look = [&] {  // the result must not depend on who is awake
        Plan<T> own = plan;
        if (columns == 1) own.look_at_lines(a, threads);
        return own;
      };
      bool done = false;
      if constexpr (!by_rows && Matrix::dense_by_rows)
        if (by_copies)
          if (const CopiesByRows<T> copies(columns, x_rows, threads * CopiesByRows<T>::few_rows); copies) {
            run_hot_team(awake, [&](Team team) {
              product_by_rows<true>(team, copies, look(), of_any_index(a), all, x, x_rows, y, a.lines());
            });
            done = true;
          }
      if (!done)
        run_hot_team(awake, [&](Team team) {
          const Range mine = a.cut(team.size, team.rank);
          if (code.type == 'd') multiply_diagonal(plan, a, mine, all, x, y);
          else product_columns<true>(look(), a, mine, all, x, y);
        });
      return scale(beta, y, {a.lines(), result.count - a.lines()}, all);  // what a smaller square does not reach
    }
  if constexpr (!by_rows && requires { a.share_rows(1, 1, [](Range, Range) {}); })
    if (columns == 1 && product_of_own_rows(plan, a, x, y, result.count)) return;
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
  if (columns == 1) plan.look_at_lines(a, 1);
  const auto multiply_some = [&](Range mine) {
    if constexpr (!by_rows)
      if (mine.count == 1) {
        const auto to = y.from_column(mine.first);
        product_near(plan, a, {0, a.lines()}, x.from_column(mine.first), to, result, to);
        return add_ones(plan, a, mine, x, y);
      }
    scale(beta, y, result, mine);
    if constexpr (!by_rows)
      if (const int64_t x_rows = a.operand(code).count;
          mine.count > Matrix::few_columns && gains_by_copies(plan, a.stored(), mine.count, x_rows + result.count))
        if (const CopiesByRows<T> copies(mine.count, x_rows, result.count); copies)
          return product_by_rows<false>({}, copies, plan, of_any_index(a), mine, x, x_rows, y, result.count);
    add_ones(plan, a, mine, x, y);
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

// Up to four columns are as quick where they lie, and short rows pay for two copies only with many. Complex numbers
// hardly fill vectors better by rows, but in single precision they do where each entry writes to all columns.
template <class T, class Matrix>
bool worth_copying_by_rows(Code code, const Matrix& a, int64_t columns) {
  if (columns <= 4 || code.type == 'd') return false;
  if (!is_complex<T>) return columns >= 16 || a.stored() > 2 * a.order();
  if (columns < 8 && a.stored() > 12 * a.order()) return true;  // else long rows are read two to four times
  return ((code.op == 't' || code.op == 'c') && a.stored() > 3 * a.order()) || in_no_order(a);
}

// Y := inverse(op(A)) * alpha*B through a copy by rows, some columns at a time: an entry then meets them all in a
// vector or two. False, with nothing done, without memory for it.
template <class T, class Matrix>
bool solve_by_rows(Code code, const Matrix& a, T alpha, Range columns, View<const T, false> b, View<T, false> y) {
  const int64_t ld = std::min<int64_t>(columns.count, 2 * line_columns<T>);
  const WorkArray<T> copy(a.order() * ld);
  if (!copy) return false;
  const View<T, true> copies{copy.data(), ld};
  for (int64_t first = columns.first; first < columns.end(); first += ld) {
    const Range some{0, std::min(ld, columns.end() - first)};
    const auto from = b.from_column(first);
    const auto to = y.from_column(first);
    columns_to_rows(from.data, from.ld, a.order(), some.count, copy.data(), ld, some.count);
    scale(alpha, copies, {0, a.order()}, some);
    solve_columns(code, of_any_index(a), some, copies);
    rows_to_columns<Into::set>(copy.data(), ld, a.order(), some.count, to.data, to.ld);
  }
  return true;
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
  share_solves(code, a, alpha, b, y, columns, [&](Range mine) {
    if constexpr (!by_rows && !std::is_same_v<T, cdouble>)
      if (worth_copying_by_rows<T>(code, a, mine.count) && solve_by_rows(code, a, alpha, mine, b, y)) return;
    copy_scaled(alpha, b, y, a.order(), mine);
    solve_columns(code, a, mine, y);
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
