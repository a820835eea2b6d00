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
//   static constexpr bool pauses;             // if true: in lines for which has_long(lines) is true,
//                                             // entries_in_pairs(line, f, g, pause) also calls pause() now
//                                             // and then
//   bool is_empty(int64_t line) const;        // if there: transposed products pass over such lines
//   void entries_in_pairs(line, f, g) const;  // if there: the same as entries, by turns for both, two at a time
//   bool is_ragged(threads) const;
//   void ragged_entries(lines, f) const;      // if there: calls f(line, column, value) for a few lines
//   void entries_beside(line, side, f, g) const;
//                                             // if there: f for what lies below the diagonal (1), above it (-1) or
//                                             // nowhere (0), g(value) on it
//   void add_columns(plan, lines, width, x, y) const;
//                                             // where lines are no rows: Y += what they give for columns apart
//   void multiply_blocks<apart>(plan, block_rows, x, y) const;
//   void solve_blocks<spread>(code, rest, y) const;
//                                             // if there: the same as the loops, for one vector and block_size() lines
//                                             // at a time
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
  bool ragged = false;  // the lines are short and of many lengths (look_at_lines)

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
  template <class Matrix>
  void look_at_lines(const Matrix& a, int64_t threads) {
    if constexpr (requires { a.is_ragged(threads); }) ragged = whole && a.is_ragged(threads);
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
  static constexpr bool shared = false, rows_together = by_rows;
  struct Row {
    T* data;
    int64_t ld;
    T& operator[](int64_t c) const { return data[by_rows ? c : c * ld]; }
  };

  T* data;
  int64_t ld = 0;
  Row row(int64_t i) const { return {data + (by_rows ? i * ld : i), ld}; }
  T& operator()(int64_t i, int64_t c) const { return row(i)[c]; }
  View from_column(int64_t c) const { return {&(*this)(0, c), ld}; }
};

template <class Matrix, class T>
concept HasPairs = requires(const Matrix& a) {
  a.entries_in_pairs(
      0, [](int64_t, T) {}, [](int64_t, T) {});
};

// How many columns a loop treats at once, which stay in registers. A place is where a vector begins.
template <int count>
struct Columns {
  static constexpr int most = count, vector = count == 3 ? 1 : count;  // the columns of its widest vector
  static constexpr bool overlaps = false;
  constexpr operator int() const { return count; }
  static constexpr int place(int column) { return column; }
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

template <int limit>
struct FewColumns {  // a number that only the call knows
  static constexpr int most = limit;
  int count;
  operator int() const { return count; }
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
  if (by_rows && vector_bytes() == 16) {  // old processors aren't worth more loops
    for (; c < columns.end(); ++c) f(c, Columns<1>());
    return;
  }
  for (; columns.end() - c >= widest; c += widest) f(c, Columns<widest>());
  const int left = static_cast<int>(columns.end() - c);
  if constexpr (!by_rows) return with_fixed<widest - 1>(left, [&](auto width) { f(c, width); });
  const auto rest = [&]<int width>(auto self, Columns<width>) -> void {
    if (left == width) return f(c, Columns<width>());
    if constexpr (width == 1) return;  // none are left
    else if constexpr (width * sizeof(T) < 16) with_fixed<2 * width - 1>(left, [&](auto few) { f(c, few); });
    else left > width ? f(c, LappedColumns<2 * width>{left}) : self(self, Columns<width / 2>());
  };
  rest(rest, Columns<widest / 2>());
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

// One sum over a long row would lose in single precision what is small beside it. Such a row is summed in pieces, by a
// loop of its own, or short rows would pay for it.
template <class T, class Matrix>
inline constexpr bool has_pieces = sizeof(real_t<T>) == 4 && Matrix::pauses;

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

// Where entries can do both things, the plan says whether they do the first one.
template <int bytes, bool own, bool mirrored, bool whole, bool in_pieces, class T, class Matrix, class Width, class X,
          class Y>
OZR_INLINE void product_loop(const Plan<T> plan, const Matrix a, Range lines, Width width, X x, Y y) {
  using C = Cells<T, bytes>;
  constexpr int step = C::elements, cells = Width::most / step;
  constexpr bool in_pairs = whole && is_complex<T> && Width::most == 1 && HasPairs<Matrix, T>;
  constexpr bool turns = whole && own && !mirrored && (in_pieces || in_pairs);
  constexpr bool apart =
      is_complex<T> && own && !mirrored && cells <= 4 && (bytes > 0 || (sizeof(T) == 8 && !X::rows_together));
  using Products = spblas::Products<T, bytes, apart>;
  const typename Products::Factor factor(plan.own_factor, plan.conjugate_own);
  const T own_factor = plan.own_factor, mirrored_factor = plan.mirrored_factor, beta = plan.beta;
  const bool ones = !whole && Matrix::line_is_row && plan.ones;  // where lines are not rows, add_ones does it
  const bool gathers = own && (!mirrored || plan.own), both = gathers && mirrored;
  const int64_t order = a.order(), reach = both ? order : INT64_MAX;
  // Where an entry does one thing, the diagonal belongs to the triangle: a second test would be guessed wrong as well.
  const int64_t closed = !both && plan.stored_diagonal;
  const bool adds = beta != T(0);
  for (int64_t line = lines.first; line < lines.end(); ++line) {
    const int64_t i = a.row(line);
    if (!Matrix::line_is_row && plan.square && i >= order) continue;
    if constexpr (mirrored && requires { a.is_empty(line); })
      if (!gathers && !ones && a.is_empty(line)) continue;
    Products products[cells];
    typename C::Cell sum[cells], spread[cells];
    Products others[turns ? cells : 1];
    typename C::Cell finished[in_pieces ? cells : 1] = {};
    const auto join = [&]() __attribute__((always_inline)) {
      for (int c = 0; turns && c < cells; ++c) products[c].add(std::exchange(others[c], {}));
    };
    const auto put_aside = [&]() __attribute__((always_inline)) {
      join();
      for (int c = 0; c < cells; ++c) finished[c] += std::exchange(products[c], {}).total(factor);
    };
    if constexpr (mirrored)
      for (int c = 0; c < cells; ++c) spread[c] = C::times(mirrored_factor, C::load(x(i, width.place(c * step))));
    const int64_t after = plan.side < 0 ? std::max<int64_t>(reach - i - 1, 0) : 0;
    const Range triangle = plan.side > 0 ? Range{0, i + closed} : Range{i + 1 - closed, after + closed};
    using Value = std::conditional_t<own && mirrored, T, const T&>;  // what is used twice is copied
    const auto entry = [&](int64_t j, Value v) __attribute__((always_inline)) {
      const bool inside = whole || holds(triangle, j);
      if (!inside && (!both || i != j || !plan.stored_diagonal)) return;
      if (gathers) {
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
    const auto second = [&](int64_t j, Value v) __attribute__((always_inline)) {
      if constexpr (!turns) return entry(j, v);
      for (int c = 0; turns && c < cells; ++c) others[c].add(v, plan.conjugate_own, x(j, width.place(c * step)));
    };
    if constexpr (in_pieces) a.entries_in_pairs(line, entry, second, put_aside);
    else if constexpr (turns) a.entries_in_pairs(line, entry, second), join();
    else if constexpr (in_pairs) a.entries_in_pairs(line, entry, entry);
    else a.entries(line, entry);
    if (!gathers && !ones) continue;
    for (int c = 0; c < cells; ++c) sum[c] = products[c].total(factor);
    if constexpr (in_pieces)
      for (int c = 0; c < cells; ++c) sum[c] += finished[c];
    if (ones)
      for (int c = 0; c < cells; ++c) sum[c] += C::times(own_factor, C::load(x(i, width.place(c * step))));
    const auto to = y.row(i);
    if (!own || mirrored || !Matrix::line_is_row || Y::shared)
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
template <bool own, bool mirrored, bool whole, bool in_pieces, class T, class Matrix, class Width, class X, class Y>
[[gnu::noinline]] void run_loop(const Plan<T> plan, const Matrix a, Range lines, Width width, X x, Y y) {
  constexpr int together = row_bytes<X, Width>, alone = together == 16 ? 16 : one_cell<T, own>;
  if constexpr (together > 16)
    with_vectors<32, together>([&]<int bytes> {
      product_loop<std::min(bytes, together), own, mirrored, whole, in_pieces>(plan, a, lines, width, x, y);
    });
  else if constexpr (together == 16 ? is_complex<T> : own && !mirrored && (is_complex<T> || Width::most > 2))
    with_vectors<16, 32>(
        [&]<int> { product_loop<alone, own, mirrored, whole, in_pieces>(plan, a, lines, width, x, y); });
  else product_loop<alone, own, mirrored, whole, in_pieces>(plan, a, lines, width, x, y);
}

// The same for one vector and ragged lines. The processor would guess the end of nearly each one wrong, so their
// entries follow each other as if they were triples. That costs less than the sums that stay in registers save, while
// lines are short.
template <bool own, class T, class Matrix, class Y>
[[gnu::noinline]] void run_ragged_loop(const Plan<T> plan, const Matrix a, Range lines, View<const T, false> x, Y y) {
  constexpr int64_t run = Matrix::ragged_run;
  const T factor = own ? plan.own_factor : plan.mirrored_factor;
  const Conjugation<T> conjugate = own ? plan.conjugate_own : plan.conjugate_mirrored;
  for (Range part{lines.first, 0}; part.first < lines.end(); part.first += run) {
    part.count = std::min(run, lines.end() - part.first);
    if constexpr (own) scale(plan.beta, y, part, {0, 1});
    using C = Cells<T, one_cell<T, false>>;
    a.ragged_entries(
        part, [=](int64_t i, int64_t j, const T& v) __attribute__((always_inline)) {
          T& to = y(own ? i : j, 0);
          C::store(to, C::load(to) + C::times(factor * conjugate(v), C::load(x(own ? j : i, 0))));
        });
  }
}

template <bool own, bool mirrored, bool whole, class T, class Matrix, class Width, class X, class Y>
void choose_loop(const Plan<T>& plan, const Matrix& a, Range lines, Width width, X x, const Y& y) {
  // The few vectors of a row would wait for themselves at each entry. Short rows lose more by having two sums.
  constexpr int64_t many = 16;
  constexpr bool waits = own && !mirrored && whole && !is_complex<T> && row_bytes<X, Width> >= 32 && Matrix::pauses;
  if constexpr (waits || (own && has_pieces<T, Matrix>))
    if ((waits && a.stored() >= many * a.lines()) || (has_pieces<T, Matrix> && a.has_long(lines))) {
      if constexpr (Width::most == 1 || whole) return run_loop<own, mirrored, whole, true>(plan, a, lines, width, x, y);
      else
        for (int c = 0; c < width; ++c)
          run_loop<own, mirrored, whole, true>(plan, a, lines, Columns<1>(), x.from_column(c), y.from_column(c));
      return;
    }
  run_loop<own, mirrored, whole, false>(plan, a, lines, width, x, y);
}

// What the entries of a row do in a mirrored triangle: add to the sum of their own row, and to a row of y.
template <class T, class Matrix>
class MirroredRow {
 public:
  // A long sum in single precision has to keep its digits: in pieces, or else with more of them.
  using Sum = std::conditional_t<Matrix::pauses, T, double>;
  struct Factor {
    T value;
    Factor(T value, Conjugation<T>) : value(value) {}
  };
  MirroredRow(const Plan<T>& plan, const T& x) : spread_(plan.mirrored_factor * x), sum_(plan.ones ? x : T(0)) {}
  void add_own(const T& v, const T& x) { sum_ += v * x; }
  void add_mirrored(const T& v, T& y) const { y += v * spread_; }
  void give(const Factor& factor, T& y) const { y += factor.value * static_cast<T>(sum_); }
  // The sum begins anew.
  void put_aside(Sum& finished) { finished += std::exchange(sum_, Sum(0)); }
  void take_back(Sum finished) { sum_ += finished; }

 private:
  const T spread_;
  Sum sum_;
};

// Both parts of a complex number go together, which halves the arithmetic.
template <class T, class Matrix>
requires(is_complex<T>) class MirroredRow<T, Matrix> {
  using C = Cells<T, sizeof(T)>;

 public:
  using Sum = std::conditional_t<sizeof(T) == 8 && !Matrix::pauses, PreciseProducts,
                                 Products<T, sizeof(T) == 16 ? 16 : 0, true>>;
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
  void put_aside(Sum& finished) { finished.add(std::exchange(sum_, {})); }
  void take_back(const Sum& finished) { sum_.add(finished); }

 private:
  const Conjugation<T> conjugate_;
  typename C::Factors spread_;
  Sum sum_;
};

// One vector times a mirrored triangle, for lines that are rows within `near`, where every column is a row too. The
// rows within `near` lie at y, and `all` reaches any. Short rows are bound by instructions, so a whole result has no
// test for that.
template <bool below, bool in_pieces, class T, class Matrix, class All>
[[gnu::noinline]] void mirrored_rows(const Plan<T> plan, const Matrix a, Range lines, const T* x, T* y, Range near,
                                     const All& all) {
  using Row = MirroredRow<T, Matrix>;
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
      if constexpr (!All::shared) row.add_mirrored(v, y[j]);
      else if (below ? j >= near.first : j < near.end()) [[likely]] row.add_mirrored(v, y[j]);
      else row.add_mirrored(v, all(j, 0));
    };
    if constexpr (in_pieces) {
      typename Row::Sum finished{};
      a.entries_in_pairs(i, entry, entry, [&] { row.put_aside(finished); });
      row.take_back(finished);
    } else {
      a.entries(i, entry);
    }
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
  if constexpr (!Matrix::line_is_row && row_bytes<X, Width> < 64) {
    // From four on, columns that lie together only meet in vectors if their number is left open.
    using Open = std::conditional_t<X::rows_together && (Width::most > 3), FewColumns<2 * line_columns<T>>, Width>;
    return a.add_columns(plan, lines, Open{width}, x, y);
  }
  constexpr bool one_vector = Width::most == 1 && !X::rows_together;
  if constexpr (one_vector && requires { a.is_ragged(1); })
    if (plan.ragged && (apart || a.columns() * static_cast<int64_t>(sizeof(T)) <= near_result))
      return run_ragged_loop<apart>(plan, a, lines, x, y);
  if constexpr (one_vector && !apart && std::is_same_v<Y, View<T, false>> && requires { a.base(); })
    if (plan.whole && a.columns() * static_cast<int64_t>(sizeof(T)) > near_result)
      return spread_rows(plan, a, lines, x.data, y.data);
  if (plan.whole) {  // testing each entry would cost up to a quarter
    const auto multiply = [&](const auto& a) { choose_loop<apart, !apart, true>(plan, a, lines, width, x, y); };
    if constexpr (requires { a.with_true_index(multiply); }) return a.with_true_index(multiply);
    else return multiply(a);
  }
  choose_loop<true, !apart, false>(plan, a, lines, width, x, y);
}

// The same by blocks, for columns apart. Some lines at a time, so that all columns find them near.
template <bool apart, class T, HasBlocks Matrix, class Y>
void product_of_blocks(const Plan<T>& plan, const Matrix& a, Range lines, int columns, View<const T, false> x,
                       const Y& y) {
  constexpr int64_t near = 1 << 14;  // entries
  const auto result = [&](int64_t c) {
    if constexpr (requires { y.from_column(c); }) return y.from_column(c);
    else return y;  // of one vector
  };
  const int64_t size = a.block_size(), first = (lines.first + size - 1) / size, end = lines.end() / size;
  const auto by_lines = [&](Range rest) {
    for (int c = 0; c < columns && !rest.empty(); ++c)
      product<apart>(plan, a, rest, Columns<1>(), x.from_column(c), result(c));
  };
  if (first >= end) return by_lines(lines);
  by_lines({lines.first, first * size - lines.first});
  const int64_t run = columns == 1 ? end - first : 1 + near * a.lines() / (size * (a.stored() + 1));
  for (int64_t i = first; i < end; i += run)
    for (int c = 0; c < columns; ++c) {
      const Range rows{i, std::min(run, end - i)};
      const T* const from = x.from_column(c).data;
      const auto to = result(c);
      a.template multiply_blocks<apart>(plan, rows, from, to);
    }
  by_lines({end * size, lines.end() - end * size});
}

// A diagonal of ones is in no line where lines are not rows: it is added once.
template <class T, class Matrix, class X, class Y>
void add_ones(const Plan<T>& plan, const Matrix& a, Range columns, X x, Y y) {
  if (Matrix::line_is_row || !plan.ones) return;
  for (int64_t c = columns.first; c < columns.end(); ++c)
    for (int64_t i = 0; i < a.order(); ++i) y.row(i)[c] += plan.own_factor * x(i, c);
}

// y += alpha*(what these lines give) for one vector, where lines can reach any row.
template <class T, class Matrix, class Y>
void product_spread(const Plan<T>& plan, const Matrix& a, Range lines, View<const T, false> x, const Y& y,
                    BusyRows<T>& busy) {
  for (Range part{lines.first, 0}; part.first < lines.end(); part.first += busy.piece) {
    part.count = std::min(busy.piece, lines.end() - part.first);
    if constexpr (HasBlocks<Matrix>) product_of_blocks<false>(plan, a, part, 1, x, y);
    else product<false>(plan, a, part, Columns<1>(), x, y);
    busy.look(a, part, y);
  }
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
void product_columns(const Plan<T>& plan, const Matrix& a, Range lines, Range columns, View<const T, by_rows> x, Y y) {
  constexpr int64_t line = line_columns<T>;
  constexpr int64_t rows = Matrix::line_is_row ? 32 : 512;  // a triple is a line of its own
  const int64_t tile = !by_rows                    ? std::min<int64_t>(8192, BusyRows<T>::piece)
                       : columns.count <= 2 * line ? BusyRows<T>::piece
                                                   : rows;
  // But entries that lie anywhere need the few columns of x in the cache, for all lines.
  if constexpr (!by_rows)
    if (columns.count > 4 && lines.count > 4 * tile && !stays_near(a, lines, 4 * tile))
      return for_blocks<T, by_rows>(columns, [&](int64_t c, int width) {
        product_columns<apart>(plan, a, lines, {c, width}, x, y);
      });
  BusyRows<T> busy(plan, a, columns.count);
  for (Range part{lines.first, 0}; part.first < lines.end(); part.first += tile) {
    part.count = std::min(tile, lines.end() - part.first);
    for_blocks<T, by_rows>(columns, [&](int64_t c, auto width) {
      const auto from = x.from_column(c);
      // Large blocks leave the cache between the columns, and complex entries had better meet several at once.
      if constexpr (HasBlocks<Matrix> && !by_rows)
        if (width == 1 || (!is_complex<T> && a.block_size() <= 8))
          return product_of_blocks<apart>(plan, a, part, width, from, y.from_column(c));
      product<apart>(plan, a, part, width, from, y.from_column(c));
    });
    const int64_t done = part.end() - lines.first;
    if (!apart && done % busy.piece == 0)
      busy.look(a, {part.end() - busy.piece, busy.piece}, y.from_column(columns.first));
  }
  if (!apart) busy.give_back(y.from_column(columns.first));
}

// A format that tells the sides of its diagonal apart.
template <class Matrix, class T>
concept KnowsSides = requires(const Matrix& a) {
  a.entries_beside(
      0, 0, [](int64_t, T) {}, [](T) {});
};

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

// y := beta*y + alpha*(what these lines give) for one vector. Beta acts on the rows `near`, which lie at y; `all`
// reaches any row.
template <class T, class Matrix, class All>
void product_near(const Plan<T>& plan, const Matrix& a, Range lines, View<const T, false> x, View<T, false> y,
                  Range near, const All& all) {
  const auto scale_rows = [&](int64_t first, int64_t end) { scale(plan.beta, y, {first, end - first}, {0, 1}); };
  BusyRows<T> busy(plan, a, 1);
  const auto plainly = [&](int64_t first, int64_t end) { product_spread(plan, a, {first, end - first}, x, all, busy); };
  const int64_t first = std::max(near.first, lines.first), end = std::min(near.end(), lines.end());
  const bool mirrored = plan.own && plan.mirrored && a.columns() <= a.order();
  if (!Matrix::line_is_row || HasBlocks<Matrix> || !mirrored || first >= end) {
    scale_rows(near.first, near.end());
    plainly(lines.first, lines.end());
    return busy.give_back(all);
  }
  scale_rows(near.first, first), scale_rows(end, near.end());
  if constexpr (Matrix::line_is_row && !HasBlocks<Matrix>) {
    // A lower triangle reaches no row before its line: those are scaled as they come, which saves a pass over memory.
    const bool below = plan.side > 0;
    if (!below) scale_rows(first, end);
    const int64_t tile = below ? 1024 : busy.piece;
    for (int64_t i = first; i < end; i += tile) {
      const Range rows{i, std::min(tile, end - i)};
      if (below) scale_rows(rows.first, rows.end());
      const auto multiply = [&]<bool in_pieces> {
        if (below) mirrored_rows<true, in_pieces>(plan, a, rows, x.data, y.data, near, all);
        else mirrored_rows<false, in_pieces>(plan, a, rows, x.data, y.data, near, all);
      };
      if constexpr (has_pieces<T, Matrix>)
        a.has_long(rows) ? multiply.template operator()<true>() : multiply.template operator()<false>();
      else multiply.template operator()<false>();
      busy.look(a, rows, all, below ? rows.end() : INT64_MAX);
    }
  }
  plainly(lines.first, first), plainly(end, lines.end());
  busy.give_back(all);
}

template <class T, bool by_rows>
void copy_scaled(const T& alpha, View<const T, by_rows> from, View<T, by_rows> to, int64_t rows, Range columns) {
  const Range all{0, rows};
  if (from.data == to.data && from.ld == to.ld) return scale(alpha, to, all, columns);
  scaled_lines<Into::set, T>(alpha, lines_of(from, all, columns), lines_of(to, all, columns));
}

// The rows of solve_loop, as long as they ascend: these take no test for each entry. Returns how many that were.
template <bool spread, bool below, class T, class Matrix, class Width, class Y>
[[gnu::noinline]] int64_t solve_ascending(Code code, const Matrix a, Width width, const Y y) {
  constexpr bool forward = below != spread;
  const bool ones = code.diagonal == 'u';
  const Conjugation<T> conjugate(code.op == 's' || code.op == 'c');
  const int64_t n = a.lines();
  Y stored{&y(-a.base(), 0), y.ld};  // for indices as they are
  asm("" : "+r"(stored.data));       // or the base is subtracted from each one after all
  for (int64_t step = 0; step < n; ++step) {
    const int64_t i = forward ? step : n - 1 - step;
    const T* diagonal = nullptr;
    Range side{};
    T value[Width::most];
    if constexpr (spread)
      if (!a.template find_side<below>(i, diagonal, side)) return step;
    for (int c = 0; c < width; ++c) value[c] = y(i, c);
    if constexpr (!spread) {
      const auto gather = [&](int64_t j, T v) __attribute__((always_inline)) {
        v = conjugate(v);
        const auto from = stored.row(j);
        for (int c = 0; c < width; ++c) value[c] -= v * from[c];
      };
      if (!a.template ascending_entries<below>(i, diagonal, gather) || (!ones && !diagonal)) return step;
    }
    const T pivot = ones ? T(1) : conjugate(*diagonal);  // as a store might change what lies in memory
    for (int c = 0; c < width; ++c) y(i, c) = value[c] = ones ? value[c] : value[c] / pivot;
    if constexpr (spread)
      a.stored_entries(
          side, [&](int64_t j, T v) __attribute__((always_inline)) {
            v = conjugate(v);
            const auto to = stored.row(j);
            for (int c = 0; c < width; ++c) to[c] -= v * value[c];
          });
  }
  return n;
}

// y := inverse(op(A)) * y, in place. Lines must be rows. A triangle is gone through from its pointed end; the plain
// one gathers what is known into the next row, the transposed one spreads each new row over the rest. Each width is a
// function of its own, or they crowd each other out of the registers.
template <bool spread, class T, class Matrix, class Width, class Y>
[[gnu::noinline]] void solve_loop(Code code, const Matrix& a, Width width, Y y) {
  const int side = code.triangle == 'l' ? 1 : -1;
  const bool ones = code.diagonal == 'u', forward = (side > 0) != spread;
  const Conjugation<T> conjugate(code.op == 's' || code.op == 'c');
  const int64_t n = a.lines(), by = forward ? 1 : -1, end = forward ? n : -1;
  int64_t done = 0;
  // The sums of more columns that lie together take longer than the tests.
  if constexpr (requires { a.base(); } && (Width::most <= 3 || !Y::rows_together))
    if (!spread || !ones)
      done = side > 0 ? solve_ascending<spread, true, T>(code, a, width, y)
                      : solve_ascending<spread, false, T>(code, a, width, y);
  for (int64_t i = forward ? done : n - 1 - done; i != end; i += by) {
    const Range triangle = side > 0 ? Range{0, i} : Range{i + 1, n - i - 1};
    const Range closed = side > 0 ? Range{0, i + 1} : Range{i, n - i};
    T value[Width::most], diagonal = 0;
    for (int c = 0; c < width; ++c) value[c] = y(i, c);
    if (!spread || !ones)
      a.entries(
          i, [&](int64_t j, T v) __attribute__((always_inline)) {
            if (spread ? i != j : !holds(closed, j)) return;
            if (spread || __builtin_expect(i == j, false)) {
              diagonal += v;
              return;
            }
            v = conjugate(v);
            for (int c = 0; c < width; ++c) value[c] -= v * y(j, c);
          });
    for (int c = 0; c < width; ++c) y(i, c) = value[c] = ones ? value[c] : value[c] / conjugate(diagonal);
    const auto spread_entry = [&](int64_t j, T v) __attribute__((always_inline)) {
      if (!holds(triangle, j)) return;
      v = conjugate(v);
      const auto to = y.row(j);
      for (int c = 0; c < width; ++c) to[c] -= v * value[c];
    };
    if constexpr (spread && is_complex<T> && Width::most == 1 && HasPairs<Matrix, T>)
      a.entries_in_pairs(i, spread_entry, spread_entry);
    else if constexpr (spread) a.entries(i, spread_entry);
  }
}

// The same for a format that tells the sides of its diagonal apart, so that no entry is tested.
template <bool spread, class T, KnowsSides<T> Matrix, class Width, class Y>
[[gnu::noinline]] void solve_loop(Code code, const Matrix& a, Width width, Y y) {
  const int side = code.triangle == 'l' ? 1 : -1;
  const bool ones = code.diagonal == 'u', forward = (side > 0) != spread;
  const Conjugation<T> conjugate(code.op == 's' || code.op == 'c');
  const int64_t n = a.lines();
  for (int64_t step = 0; step < n; ++step) {
    const int64_t i = forward ? step : n - 1 - step;
    T value[Width::most], diagonal = 0;
    for (int c = 0; c < width; ++c) value[c] = y(i, c);
    if (!spread || !ones)
      a.entries_beside(
          i, spread ? 0 : side,
          [&](int64_t j, T v) __attribute__((always_inline)) {
            for (int c = 0; c < width; ++c) value[c] -= conjugate(v) * y(j, c);
          },
          [&](T v) __attribute__((always_inline)) { diagonal += v; });
    for (int c = 0; c < width; ++c) y(i, c) = value[c] = ones ? value[c] : value[c] / conjugate(diagonal);
    if constexpr (spread)
      a.entries_beside(
          i, side,
          [&](int64_t j, T v) __attribute__((always_inline)) {
            v = conjugate(v);
            const auto to = y.row(j);
            for (int c = 0; c < width; ++c) to[c] -= v * value[c];
          },
          [](T) {});
  }
}

template <class T, class Matrix>
OZR_INLINE T diagonal_entry(const Matrix& a, int64_t i) {
  T diagonal = 0;
  const auto add = [&](T v) __attribute__((always_inline)) { diagonal += v; };
  if constexpr (KnowsSides<Matrix, T>)
    a.entries_beside(
        i, 0, [](int64_t, T) {}, add);
  else
    a.entries(
        i, [&](int64_t j, T v) __attribute__((always_inline)) {
          if (i == j) add(v);
        });
  return diagonal;
}

// Whether rows have entries of both triangles in no order, so that the processor can't foresee which of them count. A
// few rows tell. What few entries do is learned all the same.
template <class Matrix>
bool in_no_order(const Matrix& a) {
  constexpr int64_t samples = 16, learned = 35000;
  if (a.stored() < learned || a.lines() <= samples) return false;
  int64_t mixed = 0, sorted = 0;
  for (int64_t s = 0; s < samples; ++s) {
    const int64_t i = s * (a.lines() - 1) / samples;
    int64_t rises = 0, falls = 0, below = 0, above = 0, last = -1;
    a.entries(i, [&](int64_t j, auto) {
      if (last >= 0) ++(j > last ? rises : falls);
      below += j<i, above += j> i;
      last = j;
    });
    if (rises + falls > 1) ++(rises && falls && below && above ? mixed : sorted);
  }
  return mixed > sorted;
}

// The same for one vector where rows are in no order. Wrong guesses would cost more than the sums, so no branch depends
// on it: what doesn't count meets a zero.
template <class T, class Matrix>
[[gnu::noinline]] void solve_uneven(Code code, const Matrix a, T* y) {
  const bool forward = code.triangle == 'l', ones = code.diagonal == 'u';
  const Conjugation<T> conjugate(code.op == 's');
  const int64_t n = a.lines();
  const T zero = 0;
  const auto nothing = reinterpret_cast<uintptr_t>(&zero);
  for (int64_t step = 0; step < n; ++step) {
    const int64_t i = forward ? step : n - 1 - step;
    const Range triangle = forward ? Range{0, i} : Range{i + 1, n - i - 1};
    T value = y[i];
    uintptr_t on_diagonal = 0, count = 0;
    a.entries(
        i, [&](int64_t j, const T& v) __attribute__((always_inline)) {
          uintptr_t inside = -uintptr_t(holds(triangle, j)), here = -uintptr_t(i == j);
          asm("" : "+r"(inside), "+r"(here));  // or the compiler makes branches of them
          value -= conjugate(v) *
                   *reinterpret_cast<const T*>(nothing + (inside & (reinterpret_cast<uintptr_t>(y + j) - nothing)));
          on_diagonal |= here & reinterpret_cast<uintptr_t>(&v);
          count -= here;
        });
    if (value != value) [[unlikely]] {  // perhaps the zero has met an infinity
      value = y[i];
      a.entries(i, [&](int64_t j, T v) {
        if (holds(triangle, j)) value -= conjugate(v) * y[j];
      });
    }
    if (!ones)
      value = value / conjugate(count == 1 ? *reinterpret_cast<const T*>(on_diagonal) : diagonal_entry<T>(a, i));
    y[i] = value;
  }
}

// The same solves for a diagonal, which all columns read together.
template <class T, class Matrix, bool by_rows>
void solve_diagonal(Code code, const Matrix& a, Range columns, View<T, by_rows> y) {
  const Conjugation<T> conjugate(code.op == 's' || code.op == 'c');
  for (int64_t i = 0; i < a.lines(); ++i) {
    const T diagonal = conjugate(diagonal_entry<T>(a, i));
    const auto row = y.row(i);
    for (int64_t c = columns.first; c < columns.end(); ++c) row[c] = row[c] / diagonal;
  }
}

// What a row has on the diagonal. Of the other entries only the indices are read.
template <class T>
struct Diagonal {
  T sum = 0;
  bool stored = false;

  template <class Matrix>
  Diagonal(const Matrix& a, int64_t row) {
    const T* last = nullptr;
    int64_t count = 0;
    a.entries(
        row, [&](int64_t j, const T& v) __attribute__((always_inline)) {
          last = j == row ? &v : last;
          count += j == row;
        });
    stored = count > 0;
    if (stored) sum = *last;
    if (count > 1) [[unlikely]]
      sum = 0, a.entries(row, [&](int64_t j, T v) { sum += j == row ? v : T(0); });
  }
  template <KnowsSides<T> Matrix>
  Diagonal(const Matrix& a, int64_t row) {
    a.entries_beside(
        row, 0, [](int64_t, T) {}, [&](T v) __attribute__((always_inline)) { sum += v, stored = true; });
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

// Calls f(first column, width) for blocks of columns, each of a fixed number: then a row stays in registers.
template <class T, bool by_rows, class F>
OZR_INLINE void for_fixed_blocks(Range columns, F f) {
  constexpr int line = by_rows ? line_columns<T> : 4, large = by_rows ? 2 * line : line;
  // What is left over takes one more way through the matrix, and a second one would cost as much again. In other types
  // that is less beside the sums.
  constexpr bool together = by_rows && std::is_same_v<T, double>;
  int64_t c = columns.first;
  for (; columns.end() - c >= large; c += large) f(c, Columns<large>());
  if constexpr (!together)
    if (columns.end() - c >= line) f(c, Columns<line>()), c += line;
  with_fixed<(together ? large : line) - 1>(
      columns.end() - c, [&](auto width) __attribute__((always_inline)) { f(c, width); });
}

template <class T, class Matrix, bool by_rows>
void solve_columns(Code code, const Matrix& a, Range columns, View<T, by_rows> y) {
  if (code.type == 'd') return solve_diagonal(code, a, columns, y);
  const bool spread = code.op == 't' || code.op == 'c';
  if constexpr (by_rows && std::is_same_v<T, cfloat>) {
    // The compiler finds better vectors for these in a loop of any length.
    const FewColumns<line_columns<T>> left{static_cast<int>(columns.count % line_columns<T>)};
    if (left > 5 && !KnowsSides<Matrix, T>) {
      columns.count -= left;
      const auto to = y.from_column(columns.end());
      spread ? solve_loop<true, T>(code, a, left, to) : solve_loop<false, T>(code, a, left, to);
    }
  }
  if constexpr (!by_rows && HasBlocks<Matrix>)
    if (columns.count == 1) {
      const Plan<T> rest({code.op}, T(-1), T(1));
      const auto to = y.from_column(columns.first);
      return spread ? a.template solve_blocks<true>(code, rest, to) : a.template solve_blocks<false>(code, rest, to);
    }
  if constexpr (!by_rows && !KnowsSides<Matrix, T>)
    if (!spread && columns.count == 1 && in_no_order(a)) return solve_uneven(code, a, &y(0, columns.first));
  for_fixed_blocks<T, by_rows>(
      columns, [&]<int count>(int64_t c, Columns<count> width) __attribute__((always_inline)) {
        if (spread) return solve_loop<true, T>(code, a, width, y.from_column(c));
        constexpr int sums = std::min(count, 16);  // more of them would leave the registers
        for (int64_t end = c + count; c < end; c += sums)
          solve_loop<false, T>(code, a, Columns<sums>(), y.from_column(c));
      });
}

}  // namespace ozr::spblas
