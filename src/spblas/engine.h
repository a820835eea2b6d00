// The serial engine of all formats: products and solves over the stored entries of some lines of a matrix.
//
// A format is a small class that gives its entries line by line:
//   class Format : public Shape
//   static constexpr bool line_is_row;        // line l holds row l, and no other line does
//   int64_t lines() const;
//   int64_t stored() const;                   // how many entries there are
//   int64_t row(int64_t line) const;
//   void entries(int64_t line, f) const;      // calls f(column, value), both indices from 0
//   Range cut(threads, rank) const;           // the lines of one thread
//   Range reach(lines, own, mirrored) const;  // the rows of the result between the outermost ones that these write
//   void split_long(lines, f) const;          // if there: f(matrix, lines, whether the last call had the same one) for
//                                             // these lines, with long ones in pieces
//   bool is_empty(int64_t line) const;        // if there: transposed products pass over such lines
//   bool is_ragged(int64_t columns) const;
//   void ragged_entries(lines, f) const;      // if there: calls f(line, column, value) for a few lines
//   void add_columns(plan, lines, width, x, y) const;
//                                             // where lines are no rows: y += what they give for some columns
//   void multiply_blocks(plan, apart, block_rows, x, y) const;
//   void solve_blocks(code, rest, y) const;
//                                             // if there: the same as the loops, for one vector and block_size() lines
//                                             // at a time
//   void diagonal_entries(line, f) const;     // likewise: the entries of the line on the diagonal
//
// An entry (i, j, v) can do two things in a product: its own part adds v*x(j) to y(i), its mirrored part v*x(i) to
// y(j). A Plan says which, so few loops serve every operation, type, triangle and diagonal.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <utility>

#include "common/builds.h"
#include "common/splits.h"
#include "spblas/busy_rows.h"
#include "spblas/cells.h"
#include "spblas/dense_lines.h"
#include "spblas/shape.h"

namespace ozr::spblas {

template <class T>
struct Plan {
  bool own, mirrored, whole;   // whole: both triangles count, the diagonal is nothing special
  bool square;                 // entries outside the largest square do not count
  int side = 0;                // off the diagonal counts what lies below (1), above (-1), nothing (0)
  bool stored_diagonal, ones;  // neither: the diagonal is zero
  Conjugation<T> conjugate_own, conjugate_mirrored;
  T own_factor, mirrored_factor, beta;
  bool ragged = false;  // lines are short and of many lengths

  Plan(Code code, T alpha, T beta_)
      : own(true),
        mirrored(false),
        whole(code.type == 'g'),
        square(!whole && code.type != 't'),
        own_factor(alpha),
        mirrored_factor(alpha),
        beta(beta_) {
    const bool transposed = code.op == 't' || code.op == 'c', conjugated = code.op == 's' || code.op == 'c';
    conjugate_own = conjugate_mirrored = Conjugation<T>(conjugated);
    if (code.type != 'd') side = code.triangle == 'l' ? 1 : -1;
    ones = !whole && code.diagonal == 'u';
    stored_diagonal = !ones;
    switch (code.type) {
      case 'g':
      case 't':
        own = !transposed;
        mirrored = transposed;
        break;
      case 's': mirrored = true; break;
      case 'h':  // equal to its conjugate transpose
        mirrored = true;
        conjugate_own = Conjugation<T>(code.op == 't' || code.op == 's');
        conjugate_mirrored = Conjugation<T>(code.op == 'n' || code.op == 'c');
        break;
      case 'a':
        mirrored = true;
        (transposed ? own_factor : mirrored_factor) = -alpha;
        stored_diagonal = ones = false;
        break;
    }
  }
  // Each line writes only its own row of the result, so lines can be dealt out freely.
  bool rows_apart() const { return own && !mirrored; }
};

// One comparison for both ends. The count must not be negative.
inline bool holds(Range range, int64_t i) { return uint64_t(i - range.first) < uint64_t(range.count); }

// The matrix for dense operands by rows. Most of their loops read few indices beside all else, so one does for both
// widths.
template <class Matrix>
auto of_any_index(const Matrix& a) {
  if constexpr (requires { a.of_any_index(); }) return a.of_any_index();
  else return a;
}

// Dense operands: element (i, c) of column c. One vector is a column.
template <class T, bool by_rows>
struct View {
  using Element = T;
  static constexpr bool rows_together = by_rows;
  struct Row {
    T* data;
    int64_t ld;
    T& operator[](int64_t c) const { return data[by_rows ? c : c * ld]; }
  };

  T* data;
  int64_t ld = 0;
  Row row(int64_t i) const { return {data + (by_rows ? i * ld : i), ld}; }
  T& operator()(int64_t i, int64_t c) const { return row(i)[c]; }
  View from_column(int64_t c) const { return {data + (by_rows ? c : c * ld), ld}; }  // also of no rows
};

// How many columns a loop treats at once, which stay in registers. A place is where a vector begins.
template <int count>
struct Columns {
  static constexpr int most = count, vector = count == 3 ? 1 : count;  // the columns of its widest vector
  static constexpr bool overlaps = false;
  constexpr operator int() const { return count; }
  static constexpr int place(int column) { return column; }
};

// Columns without loops of their own, for dense operands by rows. Where columns lie apart, the processor would reach
// for the next one at the end of such a loop, while another thread may be writing it.
struct AnyColumns {
  static constexpr int most = INT32_MAX;
  int count;
  operator int() const { return count; }
};

// More than half of a block: its second half begins early, so that full vectors do for any number. What both halves
// have is computed twice, alike.
template <int block>
struct LappedColumns {
  static constexpr int most = block, vector = block / 2;
  static constexpr bool overlaps = true;
  int count;
  operator int() const { return count; }
  int place(int column) const { return column < vector ? column : column - (block - count); }
};

template <class T>
inline constexpr int line_columns = 64 / sizeof(T);  // one cache line by rows

// The bytes of a block of columns where they lie together, for the widest vectors that it fills.
template <class X, class Width>
inline constexpr int row_bytes = bool{X::rows_together} ? Width::vector * sizeof(typename X::Element) : 0;

// Calls f with a count of at most `most` as a fixed number.
template <int most, class F>
OZR_INLINE void with_fixed(int64_t count, F f) {
  if (count == most) f(Columns<most>());
  else if constexpr (most > 1) with_fixed<most - 1>(count, f);
}

// Calls f(first column, width) for blocks of columns. By rows they are as wide as two cache lines, and what is left
// over is a smaller one; by columns every one more is another place in memory to reach for, so they are few.
template <class T, bool by_rows, class F>
OZR_INLINE void for_blocks(Range columns, F f) {
  constexpr int widest = by_rows ? 2 * line_columns<T> : 4;
  int64_t c = columns.first;
  if (vector_bytes() == 16) {  // old processors aren't worth more loops
    for (; c < columns.end(); ++c) f(c, Columns<1>());
    return;
  }
  if constexpr (!by_rows) {
    for (; columns.end() - c >= widest; c += widest) f(c, Columns<widest>());
    return with_fixed<widest - 1>(columns.end() - c, [&](auto width) { f(c, width); });
  }
  const auto rest = [&]<int width>(auto self, Columns<width>) -> void {
    if constexpr (width * sizeof(T) <= 16) {
      with_fixed<width>(columns.end() - c, [&](auto few) { f(c, few); });
    } else {
      for (int64_t left; (left = columns.end() - c) > width / 2; c += width) {
        if constexpr (width < widest)
          if (left >= width) {
            f(c, Columns<width>());
            continue;
          }
        f(c, LappedColumns<width>{static_cast<int>(std::min<int64_t>(left, width))});
      }
      self(self, Columns<width / 2>());
    }
  };
  rest(rest, Columns<widest>());
}

template <class T, bool by_rows>
Lines<T> lines_of(View<T, by_rows> y, Range rows, Range columns) {
  T* const first = y.data + (by_rows ? rows.first * y.ld + columns.first : columns.first * y.ld + rows.first);
  if (by_rows) return {first, y.ld, rows.count, columns.count};
  return {first, y.ld, columns.count, rows.count};
}

template <class T, bool by_rows>
void scale(const T& beta, View<T, by_rows> y, Range rows, Range columns) {
  const Lines<T> lines = lines_of(y, rows, columns);
  if (beta != T(1)) scaled_lines<Into::set, T>(beta, {lines.first, lines.ld, lines.count, lines.length}, lines);
}

// One sum over a long row would lose in single precision what is small beside it, so such a row goes in pieces. Calls
// f(plan, matrix, lines).
template <class T, class Matrix, class F>
OZR_INLINE void in_pieces(const Plan<T>& plan, const Matrix& a, Range lines, F f) {
  if constexpr (sizeof(real_t<T>) == 4 && requires { a.has_long(lines); })
    if (a.has_long(lines))
      return a.split_long(lines, [&](const Matrix& some, Range rows, bool goes_on) {
        Plan<T> rest = plan;
        if (goes_on) rest.beta = T(1), rest.ones = false;
        f(rest, some, rows);
      });
  f(plan, a, lines);
}

// Adds value(cell) to each cell of a row. Where they overlap, all are read before the first one is written.
template <class C, class Width, class Row, class F>
OZR_INLINE void add_cells(Width width, const Row& row, F value) {
  constexpr int step = C::elements, cells = Width::most / step;
  if constexpr (Width::overlaps) {
    typename C::Cell sum[cells];
    for (int c = 0; c < cells; ++c) sum[c] = C::load(row[width.place(c * step)]) + value(c);
    for (int c = 0; c < cells; ++c) C::store(row[width.place(c * step)], sum[c]);
  } else {
    for (int c = 0; c < cells; ++c) C::store(row[c * step], C::load(row[c * step]) + value(c));
  }
}

template <int bytes, bool own, bool mirrored, bool whole, class T, class Matrix, class Width, class X, class Y>
OZR_INLINE void product_loop(const Plan<T> plan, const Matrix a, Range lines, Width width, X x, Y y) {
  using C = Cells<T, bytes>;
  constexpr int step = C::elements, cells = Width::most / step;
  constexpr bool apart =
      is_complex<T> && own && !mirrored && cells <= 4 && (bytes > 0 || (sizeof(T) == 8 && !X::rows_together));
  using Products = spblas::Products<T, bytes, apart>;
  const typename Products::Factor factor(plan.own_factor, plan.conjugate_own);
  const T own_factor = plan.own_factor, mirrored_factor = plan.mirrored_factor, beta = plan.beta;
  const bool ones = !whole && Matrix::line_is_row && plan.ones;  // where lines are not rows, add_ones does it
  constexpr bool both = own && mirrored;
  const int64_t order = a.order(), reach = both ? order : INT64_MAX;
  // Where an entry does one thing, the diagonal belongs to the triangle: a second test would be guessed wrong as well.
  const int64_t closed = !both && plan.stored_diagonal;
  // The columns that count in row i begin behind it or at 0, and are more or fewer from row to row.
  const int64_t begins = plan.side <= 0, grows = plan.side;
  const Range in_row_0{begins * (1 - closed), closed + (plan.side < 0 ? reach - 1 : 0)};
  const bool adds = beta != T(0);
  for (int64_t line = lines.first; line < lines.end(); ++line) {
    const int64_t i = a.row(line);
    if (!Matrix::line_is_row && plan.square && i >= order) continue;
    if constexpr (mirrored && requires { a.is_empty(line); })
      if (!own && !ones && a.is_empty(line)) continue;
    Products products[cells];
    typename C::Cell sum[cells], spread[cells];
    if constexpr (mirrored)
      for (int c = 0; c < cells; ++c) spread[c] = C::times(mirrored_factor, C::load(x(i, width.place(c * step))));
    const Range triangle{in_row_0.first + begins * i, in_row_0.count + grows * i};
    using Value = std::conditional_t<own && mirrored, T, const T&>;  // what is used twice is copied
    const auto entry = [&](int64_t j, Value v) __attribute__((always_inline)) {
      const bool inside = whole || holds(triangle, j);
      if (!inside && (!both || i != j || !plan.stored_diagonal)) return;
      if constexpr (own) {
        if constexpr (Width::most == 1) asm("");  // vectors only slow the sum down, as it must keep its order
        for (int c = 0; c < cells; ++c) products[c].add(v, plan.conjugate_own, x(j, width.place(c * step)));
      }
      if (mirrored && inside) {  // the diagonal counts once
        const T value = plan.conjugate_mirrored(v);
        const auto to = y.row(j);
        add_cells<C>(
            width, to, [&](int c) __attribute__((always_inline)) { return C::times(value, spread[c]); });
      }
    };
    a.entries(line, entry);
    if (!own && !ones) continue;
    for (int c = 0; c < cells; ++c) sum[c] = products[c].total(factor);
    if (ones)
      for (int c = 0; c < cells; ++c) sum[c] += C::times(own_factor, C::load(x(i, width.place(c * step))));
    const auto to = y.row(i);
    if (!own || mirrored || !Matrix::line_is_row)
      for (int c = 0; c < cells; ++c) sum[c] += C::load(to[width.place(c * step)]);
    else if (is_rare(adds))
      for (int c = 0; c < cells; ++c) sum[c] += C::times(beta, C::load(to[width.place(c * step)]));
    for (int c = 0; c < cells; ++c) C::store(to[width.place(c * step)], sum[c]);
  }
}

// The bytes of a complex element alone, which any processor has vectors for. Single precision only gains where the
// products with the imaginary part need nothing exchanged within the loop.
template <class T, bool own>
inline constexpr int one_cell = is_complex<T> && !(own && sizeof(T) == 8) ? sizeof(T) : 0;

// Each loop is a function of its own, or they crowd each other out of the registers. It takes copies, as what others
// can reach is read again after each store. Built for several instruction sets is what fills wide vectors, or
// multiplies and adds complex numbers or three columns and more: fewer sums would wait longer for themselves.
template <bool own, bool mirrored, bool whole, class T, class Matrix, class Width, class X, class Y>
[[gnu::noinline]] void run_loop(const Plan<T> plan, const Matrix a, Range lines, Width width, X x, Y y) {
  constexpr int together = row_bytes<X, Width>, alone = together == 16 ? 16 : one_cell<T, own>;
  if constexpr (together > 16)
    with_vectors<32, together>(
        [&]<int bytes> { product_loop<std::min(bytes, together), own, mirrored, whole>(plan, a, lines, width, x, y); });
  else if constexpr (together == 16 ? is_complex<T> : own && !mirrored && (is_complex<T> || Width::most > 2))
    with_vectors<Width::most == 1 ? 16 : 32, 32>(
        [&]<int> { product_loop<alone, own, mirrored, whole>(plan, a, lines, width, x, y); });
  else product_loop<alone, own, mirrored, whole>(plan, a, lines, width, x, y);
}

// The same for ragged lines. The processor would guess the end of nearly each one wrong, so their entries follow each
// other as if they were triples. That costs less than the sums that stay in registers save, while lines are short.
template <int bytes, bool own, class T, class Matrix, class Width, class X, class Y>
OZR_INLINE void ragged_loop(const Plan<T> plan, const Matrix a, Range lines, Width width, X x, Y y) {
  using C = Cells<T, bytes>;
  constexpr int step = C::elements, cells = Width::most / step;
  constexpr int64_t run = Matrix::ragged_run;
  constexpr bool one = Width::most == 1;  // it would feel a product more for each entry
  const T factor = own ? plan.own_factor : plan.mirrored_factor, beta = plan.beta;
  const Conjugation<T> conjugate = own ? plan.conjugate_own : plan.conjugate_mirrored;
  for (Range part{lines.first, 0}; part.first < lines.end(); part.first += run) {
    part.count = std::min(run, lines.end() - part.first);
    if constexpr (!own || !X::rows_together) {
      if constexpr (own) scale(beta, y, part, {0, width});
      a.ragged_entries(
          part, [=](int64_t i, int64_t j, const T& v) __attribute__((always_inline)) {
            const T value = one ? factor * conjugate(v) : conjugate(v);
            add_cells<C>(
                width, y.row(own ? i : j), [&](int c) __attribute__((always_inline)) {
                  const auto cell = C::load(x(own ? j : i, width.place(c * step)));
                  return C::times(value, one ? cell : C::times(factor, cell));
                });
          });
    } else {
      // Beside y: where its cells overlap, an entry would wait until the one before it is written.
      typename C::Cell sums[run][cells];
      std::fill_n(sums[0], part.count * cells, typename C::Cell{});
      a.ragged_entries(
          part, [ =, &sums ](int64_t i, int64_t j, const T& v) __attribute__((always_inline)) {
            const T value = conjugate(v);
            auto& sum = sums[i - part.first];
            for (int c = 0; c < cells; ++c) sum[c] += C::times(value, C::load(x(j, width.place(c * step))));
          });
      for (int64_t i = 0; i < part.count; ++i) {
        const auto to = y.row(part.first + i);
        for (int c = 0; c < cells; ++c) sums[i][c] = C::times(factor, sums[i][c]);
        if (beta != T(0))
          for (int c = 0; c < cells; ++c) sums[i][c] += C::times(beta, C::load(to[width.place(c * step)]));
        for (int c = 0; c < cells; ++c) C::store(to[width.place(c * step)], sums[i][c]);
      }
    }
  }
}
template <bool own, class T, class Matrix, class Width, class X, class Y>
[[gnu::noinline]] void run_ragged_loop(const Plan<T> plan, const Matrix a, Range lines, Width width, X x, Y y) {
  constexpr int together = row_bytes<X, Width>;
  if constexpr (together > 16)
    with_vectors<32, together>(
        [&]<int bytes> { ragged_loop<std::min(bytes, together), own>(plan, a, lines, width, x, y); });
  else ragged_loop<together == 16 ? 16 : one_cell<T, false>, own>(plan, a, lines, width, x, y);
}

template <bool own, bool mirrored, bool whole, class T, class Matrix, class Width, class X, class Y>
void choose_loop(const Plan<T>& all, const Matrix& matrix, Range lines, Width width, X x, const Y& y) {
  const auto run = [&](const Plan<T>& plan, const Matrix& a, Range some) {
    run_loop<own, mirrored, whole>(plan, a, some, width, x, y);
  };
  if constexpr (own) in_pieces(all, matrix, lines, run);
  else run(all, matrix, lines);
}

// What the entries of a row do in a mirrored triangle: add to the sum of their own row, and to a row of y.
template <class T>
class MirroredRow {
 public:
  struct Factor {
    T value;
    Factor(T value, Conjugation<T>) : value(value) {}
  };
  MirroredRow(const Plan<T>& plan, const T& x) : spread_(plan.mirrored_factor * x), sum_(plan.ones ? x : T(0)) {}
  void add_own(const T& v, const T& x) { sum_ += v * x; }
  void add_mirrored(const T& v, T& y) const { y += v * spread_; }
  void give(const Factor& factor, T& y) const { y += factor.value * sum_; }

 private:
  const T spread_;
  T sum_;
};

// Both parts of a complex number go together, which halves the arithmetic.
template <class T>
requires(is_complex<T>) class MirroredRow<T> {
  using C = Cells<T, sizeof(T)>;

 public:
  using Sum = Products<T, sizeof(T) == 16 ? 16 : 0, true>;
  using Factor = typename Sum::Factor;
  MirroredRow(const Plan<T>& plan, const T& x) : conjugate_(plan.conjugate_own) {
    // Only vectors touch x: one that is put together from its parts would go through memory.
    const typename C::Cell signs{1, plan.conjugate_mirrored.sign};
    spread_ = C::factors(C::times(plan.mirrored_factor, C::load(x)));
    spread_.real *= signs, spread_.crossed *= swap_parts(signs);
    if (plan.ones) sum_.add(1, conjugate_, x);
  }
  void add_own(const T& v, const T& x) { sum_.add(v, conjugate_, x); }
  void add_mirrored(const T& v, T& y) const { C::store(y, C::load(y) + spread_ * C::load(v)); }
  void give(const Factor& factor, T& y) const {
    if constexpr (sizeof(T) == 16) C::store(y, C::load(y) + sum_.total(factor));
    else y += sum_.total(factor);
  }

 private:
  const Conjugation<T> conjugate_;
  typename C::Factors spread_;
  Sum sum_;
};

// One vector times a mirrored triangle, for lines that are rows, where every column is a row too.
template <bool below, class T, class Matrix>
[[gnu::noinline]] void mirrored_rows(const Plan<T> plan, const Matrix a, Range lines, const T* x, T* y) {
  using Row = MirroredRow<T>;
  const typename Row::Factor factor(plan.own_factor, plan.conjugate_own);
  for (int64_t i = lines.first; i < lines.end(); ++i) {
    Row row(plan, x[i]);
    using Value = std::conditional_t<is_complex<T>, const T&, T>;
    const auto entry = [&](int64_t j, Value v) __attribute__((always_inline)) {
      if (i == j) {
        if (plan.stored_diagonal) row.add_own(v, x[j]);
        return;
      }
      if (below ? j > i : j < i) return;
      row.add_own(v, x[j]);
      row.add_mirrored(v, y[j]);
    };
    a.entries(i, entry);
    row.give(factor, y[i]);
  }
}

// One vector times the transpose of whole rows, where the result lies in one piece. How many misses are under way at
// once depends on every instruction of this loop, so y is moved by the base of the indices instead of each of them.
template <class T, class Matrix>
[[gnu::noinline]] void spread_rows(const Plan<T> plan, const Matrix a, Range lines, const T* x, T* y) {
  T* const to = y - a.base();
  for (int64_t i = lines.first; i < lines.end(); ++i) {
    const T spread = plan.mirrored_factor * x[i];
    const auto entry = [&](int64_t index, T v) __attribute__((always_inline)) {
      to[index] += plan.conjugate_mirrored(v) * spread;
    };
    a.stored_entries(i, entry);
  }
}

// Bytes of a result that stays near: it has no such misses.
inline constexpr int64_t near_result = 2 << 20;

template <class Matrix>
concept HasBlocks = requires(const Matrix& a) {
  a.block_size();
};

// If `apart`, each line writes only its own row: y := beta*y + alpha*(what these lines give). Else y += that, and
// plan.beta is not looked at.
template <bool apart, class T, class Matrix, class Width, class X, class Y>
void product(const Plan<T>& plan, const Matrix& a, Range lines, Width width, X x, const Y& y) {
  constexpr bool one_vector = Width::most == 1 && !X::rows_together;
  if constexpr ((one_vector || X::rows_together) && Width::most * sizeof(T) <= 64 && requires { a.is_ragged(1); })
    if (plan.ragged && (apart || a.columns() * Width::most * static_cast<int64_t>(sizeof(T)) <= near_result))
      return in_pieces(plan, a, lines, [&](const Plan<T>& plan, const Matrix& a, Range some) {
        if (some.count > 1) run_ragged_loop<apart>(plan, a, some, width, x, y);
        else run_loop<apart, !apart, true>(plan, a, some, width, x, y);  // perhaps a piece, which has a sum of its own
      });
  if constexpr (one_vector && !apart && requires { a.base(); })
    if (plan.whole && a.columns() * static_cast<int64_t>(sizeof(T)) > near_result)
      return spread_rows(plan, a, lines, x.data, y.data);
  // Short rows stand no tests for what an entry does: they would cost up to a quarter.
  if (plan.whole) return choose_loop<apart, !apart, true>(plan, a, lines, width, x, y);
  if (!apart && !plan.own) return choose_loop<false, true, false>(plan, a, lines, width, x, y);
  choose_loop<true, !apart, false>(plan, a, lines, width, x, y);
}

// The same by blocks, for columns apart. Some lines at a time, so that all columns find them near.
template <bool apart, class T, HasBlocks Matrix, class Y>
void product_of_blocks(const Plan<T>& plan, const Matrix& a, Range lines, int columns, View<const T, false> x,
                       const Y& y) {
  constexpr int64_t near = 1 << 14;  // entries
  const int64_t size = a.block_size(), first = (lines.first + size - 1) / size, end = lines.end() / size;
  const auto by_lines = [&](Range rest) {
    for (int c = 0; c < columns && !rest.empty(); ++c)
      product<apart>(plan, a, rest, Columns<1>(), x.from_column(c), y.from_column(c));
  };
  if (first >= end) return by_lines(lines);
  by_lines({lines.first, first * size - lines.first});
  const int64_t run = columns == 1 ? end - first : 1 + near * a.lines() / (size * (a.stored() + 1));
  for (int64_t i = first; i < end; i += run)
    for (int c = 0; c < columns; ++c) {
      const Range rows{i, std::min(run, end - i)};
      const T* const from = x.from_column(c).data;
      const auto to = y.from_column(c);
      a.multiply_blocks(plan, apart, rows, from, to.data);
    }
  by_lines({end * size, lines.end() - end * size});
}

// A diagonal of ones is in no line where lines are not rows: it is added once to each of these rows.
template <class T, class Matrix, class X, class Y>
void add_ones(const Plan<T>& plan, const Matrix& a, Range rows, Range columns, X x, Y y) {
  if (Matrix::line_is_row || !plan.ones) return;
  const Range own{rows.first, std::max<int64_t>(std::min(rows.end(), a.order()) - rows.first, 0)};
  scaled_lines<Into::add, T>(plan.own_factor, lines_of(x, own, columns), lines_of(y, own, columns));
}

// Whether the lines reach for rows of x near their own. A few of them tell.
template <class Matrix>
bool stays_near(const Matrix& a, Range lines, int64_t reach) {
  int64_t near = 0, far = 0;
  for (int64_t line = lines.first; line < lines.end(); line += lines.count / 16 + 1)
    a.entries(line, [&](int64_t j, auto) { ++(std::abs(j - a.row(line)) < reach ? near : far); });
  return near >= far;
}

// The same for many columns. Some lines at a time meet all columns, so that their entries are read from memory once.
template <bool apart, class T, class Matrix, bool by_rows, class Y>
void product_columns(const Plan<T>& plan, const Matrix& a, Range lines, Range columns, View<const T, by_rows> x, Y y,
                     BusyRows<T>& busy) {
  constexpr int64_t line = line_columns<T>;
  constexpr int64_t rows = Matrix::line_is_row ? 32 : 512;  // a triple is a line of its own
  const int64_t tile = !by_rows                    ? std::min<int64_t>(8192, BusyRows<T>::piece)
                       : columns.count <= 2 * line ? BusyRows<T>::piece
                                                   : rows;
  // But entries that lie anywhere need the few columns of x in the cache, for all lines.
  if constexpr (!by_rows)
    if (columns.count > 4 && lines.count > 4 * tile && !stays_near(a, lines, 4 * tile))
      return for_blocks<T, by_rows>(columns, [&](int64_t c, int width) {
        BusyRows<T> own(plan, a, width);
        product_columns<apart>(plan, a, lines, {c, width}, x, y, own);
        if (!apart) own.give_back(y.from_column(c));
      });
  for (Range part{lines.first, 0}; part.first < lines.end(); part.first += tile) {
    part.count = std::min(tile, lines.end() - part.first);
    if constexpr (!Matrix::line_is_row && by_rows) {
      int64_t c = columns.first;
      const auto add = [&](auto width) {
        a.add_columns(plan, part, width, x.from_column(c), y.from_column(c));
        c += width;
      };
      if (columns.count <= 3) with_fixed<3>(columns.count, add);
      else if (columns.count == line) add(Columns<line>());
      else
        while (c < columns.end())
          add(AnyColumns{static_cast<int>(std::min<int64_t>(columns.end() - c, AnyColumns::most))});
    } else
      for_blocks<T, by_rows>(columns, [&](int64_t c, auto width) {
        const auto from = x.from_column(c);
        const auto to = y.from_column(c);
        if constexpr (!Matrix::line_is_row) return a.add_columns(plan, part, width, from, to);
        if constexpr (HasBlocks<Matrix> && !by_rows)
          if (width == 1 || !is_complex<T> || (plan.whole && plan.own))  // others had better meet several
            return product_of_blocks<apart>(plan, a, part, width, from, to);
        if constexpr (Matrix::line_is_row) product<apart>(plan, a, part, width, from, to);
      });
    const int64_t done = part.end() - lines.first;
    if (!apart && done % busy.piece == 0)
      busy.look(a, {part.end() - busy.piece, busy.piece}, y.from_column(columns.first));
  }
}

template <bool apart, class T, class Matrix, bool by_rows>
void product_columns(const Plan<T>& plan, const Matrix& a, Range lines, Range columns, View<const T, by_rows> x,
                     View<T, by_rows> y) {
  BusyRows<T> busy(plan, a, columns.count);
  product_columns<apart>(plan, a, lines, columns, x, y, busy);
  if (!apart) busy.give_back(y.from_column(columns.first));
}

// Calls f(i, c) for every element, in the order of memory.
template <bool by_rows, class F>
void for_elements(Range rows, Range columns, F f) {
  const Range outer = by_rows ? rows : columns, inner = by_rows ? columns : rows;
  for (int64_t o = outer.first; o < outer.end(); ++o)
    for (int64_t i = inner.first; i < inner.end(); ++i) by_rows ? f(o, i) : f(i, o);
}

// Y := alpha*op(A)*X + beta*Y where that takes no entry of A. False, with nothing done, where it does.
template <class T, bool by_rows>
bool multiply_without_entries(Code code, const Shape& a, const T& alpha, View<const T, by_rows> x, const T& beta,
                              View<T, by_rows> y, int64_t columns) {
  const bool nothing = alpha == T(0) || !code.type;
  if (!nothing && !code.identity()) return false;
  const Range rows{0, a.order()}, all{0, columns}, result = a.result(code);
  const auto from = lines_of(x, rows, all);
  const auto to = lines_of(y, rows, all);
  if (nothing || beta != T(0)) {
    scale(beta, y, result, all);
    if (!nothing) scaled_lines<Into::add, T>(alpha, from, to);
  } else {
    scaled_lines<Into::set, T>(alpha, from, to);
    if (result.count > rows.count) scale(beta, y, {rows.count, result.count - rows.count}, all);
  }
  return true;
}

// y := beta*y + alpha*(what these lines give) for one vector. Beta acts on the rows `scaled`: all that the lines reach,
// or none.
template <class T, class Matrix>
void product_of_vector(const Plan<T>& plan, const Matrix& a, Range lines, View<const T, false> x, View<T, false> y,
                       Range scaled, BusyRows<T>& busy) {
  if constexpr (Matrix::line_is_row && !HasBlocks<Matrix>)
    if (plan.own && plan.mirrored && a.columns() <= a.order()) {
      // A lower triangle reaches no row before its line: those are scaled as they come, which saves a pass over memory.
      const bool below = plan.side > 0;
      const int64_t tile = below ? 1024 : busy.piece;
      for (Range rows{lines.first, 0}; rows.first < lines.end(); rows.first += tile) {
        rows.count = std::min(tile, lines.end() - rows.first);
        if (scaled.count > 0) scale(plan.beta, y, below ? rows : scaled, {0, 1});
        in_pieces(plan, a, rows, [&](const Plan<T>& plan, const Matrix& a, Range some) {
          if (below) mirrored_rows<true>(plan, a, some, x.data, y.data);
          else mirrored_rows<false>(plan, a, some, x.data, y.data);
        });
        busy.look(a, rows, y, below ? rows.end() : INT64_MAX);
        if (!below) scaled = {};
      }
      if (scaled.end() > lines.end()) scale(plan.beta, y, {lines.end(), scaled.end() - lines.end()}, {0, 1});
      return;
    }
  scale(plan.beta, y, scaled, {0, 1});
  for (Range part{lines.first, 0}; part.first < lines.end(); part.first += busy.piece) {
    part.count = std::min(busy.piece, lines.end() - part.first);
    if constexpr (!Matrix::line_is_row) a.add_columns(plan, part, Columns<1>(), x, y);
    else if constexpr (HasBlocks<Matrix>) product_of_blocks<false>(plan, a, part, 1, x, y);
    else product<false>(plan, a, part, Columns<1>(), x, y);
    busy.look(a, part, y);
  }
}

template <class T, bool by_rows>
void copy_scaled(const T& alpha, View<const T, by_rows> from, View<T, by_rows> to, int64_t rows, Range columns) {
  const Range all{0, rows};
  if (from.data == to.data && from.ld == to.ld) return scale(alpha, to, all, columns);
  scaled_lines<Into::set, T>(alpha, lines_of(from, all, columns), lines_of(to, all, columns));
}

// What a row has on the diagonal. Of the other entries only the indices are read.
template <class T>
struct Diagonal {
  T sum = 0;
  bool stored = false;

  template <class Matrix>
  Diagonal(const Matrix& a, int64_t row) {
    const auto entries = [&](auto f) __attribute__((always_inline)) {
      if constexpr (HasBlocks<Matrix>) a.diagonal_entries(row, f);
      else a.entries(row, f);
    };
    const T* last = nullptr;
    int64_t count = 0;
    entries([&](int64_t j, const T& v) __attribute__((always_inline)) {
      last = j == row ? &v : last;
      count += j == row;
    });
    stored = count > 0;
    if (stored) sum = *last;
    if (count > 1) [[unlikely]]
      sum = 0, entries([&](int64_t j, T v) { sum += j == row ? v : T(0); });
  }
};

// Y := alpha*D*X + beta*Y for the diagonal in these lines, which all columns read together.
template <class T, class Matrix, bool by_rows>
void multiply_diagonal(const Plan<T>& plan, const Matrix& a, Range lines, Range columns, View<const T, by_rows> x,
                       View<T, by_rows> y) {
  constexpr int64_t tile = 32;
  using C = Cells<T, std::is_same_v<T, cdouble> ? 16 : 0>;  // the compiler finds the vectors of the others
  using Cell = typename C::Cell;
  const T beta = plan.beta;
  T factors[tile];
  bool stored[tile];
  for (Range rows{lines.first, 0}; rows.first < lines.end(); rows.first += tile) {
    rows.count = std::min(tile, lines.end() - rows.first);
    bool all_stored = true;
    for (int64_t r = 0; r < rows.count; ++r) {
      const Diagonal<T> diagonal(a, rows.first + r);
      factors[r] = plan.own_factor * plan.conjugate_own(diagonal.sum);
      all_stored &= stored[r] = diagonal.stored;
    }
    if (!all_stored) {  // zero times infinity would not be nothing
      scale(beta, y, rows, columns);
      for (int64_t r = 0; r < rows.count; ++r)
        for (int64_t c = columns.first; stored[r] && c < columns.end(); ++c) {
          T& to = y(rows.first + r, c);
          C::store(to, C::load(to) + C::times(factors[r], C::load(x(rows.first + r, c))));
        }
      continue;
    }
    const Range outer = by_rows ? rows : columns;
    const int64_t length = by_rows ? columns.count : rows.count;
    for (int64_t o = outer.first; o < outer.end(); ++o) {
      const int64_t row = by_rows ? o : rows.first, column = by_rows ? columns.first : o;
      const T *const from = &x(row, column), *const factor = factors + (row - rows.first);
      T* const to = &y(row, column);
      const auto set = [&](auto value) __attribute__((always_inline)) {
#pragma GCC ivdep
        for (int64_t k = 0; k < length; ++k)
          C::store(to[k], value(k, C::times(factor[by_rows ? 0 : k], C::load(from[k]))));
      };
      if (beta == T(0)) set([](int64_t, Cell v) { return v; });
      else set([&](int64_t k, Cell v) { return C::times(beta, C::load(to[k])) + v; });
    }
  }
}

}  // namespace ozr::spblas
