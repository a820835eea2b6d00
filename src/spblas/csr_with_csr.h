// Sums and products of matrices in compressed rows, for the classic entries and for handles.
//
// Sum and Product say what a row of the result is made of; Result counts the rows, then fills them. Terms are:
//   terms<false>(row, f)  calls f(column), a column any number of times, and reads no values
//   terms<true>(row, f)   calls f(column, term): a scalar, or for blocks a function that adds itself to a T*
//   for_thread()          what one thread calls them on; empty without memory
//   pattern()             the same without values, so that terms<false> is compiled once for all element types
#pragma once

#include <atomic>
#include <limits>
#include <optional>

#include "common/array.h"
#include "common/hot_team.h"
#include "common/splits.h"
#include "common/work.h"
#include "core/sparse/matrix.h"

namespace ozr::spblas {

using sparse::Rows;

// The arrays of an operand, which is only read.
template <class T, class I>
Rows<T, I> operand(int64_t rows, int64_t base, const T* values, const I* index, const I* start, const I* end) {
  return {.rows = rows,
          .base = base != 0,
          .row_start = const_cast<I*>(start),
          .row_end = const_cast<I*>(end),
          .col_index = const_cast<I*>(index),
          .values = const_cast<T*>(values)};
}

using NoValue = char;  // the element type of a mere pattern
template <class T, class I>
Rows<NoValue, I> pattern_of(const Rows<T, I>& a) {
  return {a.rows, a.cols, a.block_size, a.base, a.block_layout, a.row_start, a.row_end, a.col_index};
}

// In the place of the arithmetic of blocks, where they have size 1.
struct Scalars {};
template <class Blocks>
inline constexpr bool scalar = std::is_same_v<Blocks, Scalars>;

// Adds a term to entry p of `values`.
template <class T, class Term>
void add_term(T* values, int64_t p, int64_t area, Term term) {
  if constexpr (std::is_same_v<Term, T>) values[p] += term;
  else term(values + p * area);
}
// Makes that entry ready for its first term. Only the negative zero changes no term, not even its sign.
template <class Term, class T>
void clear_entry(T* values, int64_t p, int64_t area) {
  if constexpr (std::is_same_v<Term, T>) values[p] = -T(0);
  else std::fill_n(values + p * area, area, -T(0));
}

// a + factor*b. The rows are merged, so sorted ones give a sorted one.
template <class T, class I, class Blocks = Scalars>
struct Sum {
  Rows<T, I> a, b;
  T factor;
  Blocks add{};  // add(matrix, position, scale, to)

  const Sum* for_thread() const { return this; }
  auto pattern() const { return Sum<NoValue, I>{pattern_of(a), pattern_of(b), {}}; }
  template <bool Values, class F>
  void terms(int64_t row, F f) const {
    const auto term = [&](const Rows<T, I>& x, int64_t p, auto scale) {
      if constexpr (!Values) f(x.column(p));
      else if constexpr (scalar<Blocks>) f(x.column(p), scale(x.values[p]));
      else f(x.column(p), [&](T* to) { add(x, p, scale, to); });
    };
    const int64_t a_end = a.end(row), b_end = b.end(row);
    for (int64_t p = a.first(row), q = b.first(row); p < a_end || q < b_end;) {
      if (q >= b_end || (p < a_end && a.column(p) <= b.column(q))) term(a, p++, [](T v) { return v; });
      else term(b, q++, [&](T v) { return factor * v; });
    }
  }
};

enum class Cut { whole, upper, lower };

// a*b, or one triangle of it with the diagonal; for that the rows of b must be sorted.
template <class T, class I, class Blocks = Scalars, Cut cut = Cut::whole>
struct Product {
  Rows<T, I> a, b;
  Blocks multiply{};  // multiply(x, y, to) adds x*y

  const Product* for_thread() const { return this; }
  auto pattern() const { return Product<NoValue, I, Scalars, cut>{pattern_of(a), pattern_of(b)}; }
  template <bool Values, class F>
  void terms(int64_t row, F f) const {
    for (int64_t p = a.first(row), end = a.end(row); p < end; ++p) {
      if constexpr (!Values) meet(row, p, [&](int64_t q) { f(b.column(q)); });
      else if constexpr (scalar<Blocks>)
        meet(row, p, [&, v = a.values[p]](int64_t q) { f(b.column(q), v * b.values[q]); });
      else meet(row, p, [&](int64_t q) { f(b.column(q), [&](T* to) { multiply(a.block(p), b.block(q), to); }); });
    }
  }

 private:
  // The positions of b that entry p of a meets. A triangle is walked from its outer edge, which spares a search.
  template <class F>
  void meet(int64_t row, int64_t p, F f) const {
    const int64_t first = b.first(a.column(p)), end = b.end(a.column(p));
    if constexpr (cut == Cut::upper)
      for (int64_t q = end - 1; q >= first && b.column(q) >= row; --q) f(q);
    else
      for (int64_t q = first; q < end && (cut == Cut::whole || b.column(q) <= row); ++q) f(q);
  }
};

// Deals rows in many small runs, for their costs differ. Each thread gets its rows in ascending order.
class RowDealer {
 public:
  explicit RowDealer(int64_t rows) : rows_(rows) {}
  template <class F>
  void deal_runs(Team team, F f) {  // f(first, end)
    // Runs of a few rows would share the cache lines of the row pointers.
    const int64_t even = rows_ / team.size, some = std::min<int64_t>(even / 8, 15);
    const int64_t each = team.size == 1 ? rows_ : std::max(even / 32, some) + 1;
    for (int64_t first; (first = next_.fetch_add(each, std::memory_order_relaxed)) < rows_;)
      f(first, std::min(first + each, rows_));
  }
  template <class F>
  void deal(Team team, F f) {
    deal_runs(team, [&](int64_t first, int64_t end) {
      for (int64_t i = first; i < end; ++i) f(i);
    });
  }

 private:
  const int64_t rows_;
  alignas(64) std::atomic<int64_t> next_{0};
};

// One a column, zero at first. Of very many most are never written to, so those take no memory until they are.
template <class I>
class Marks {
 public:
  explicit Marks(int64_t columns) {
    if (columns > many) {
      fresh_ = Array<I>(static_cast<I*>(ozr_serv_calloc(columns, sizeof(I), 0)));
    } else {
      reused_ = WorkArray<I>(columns);
      if (reused_) std::fill_n(reused_.data(), columns, I(0));
    }
  }
  I* data() const { return fresh_ ? fresh_.data() : reused_.data(); }

 private:
  static constexpr int64_t many = int64_t{1} << 26;
  Array<I> fresh_;
  WorkArray<I> reused_;
};

// Builds c, in three arrays. A row has its columns in the order in which its terms first name them.
template <class T, class I>
struct Result {
  Rows<T, I> c;
  int64_t threads;

  // Leaves the length of each row in row_end. False without memory.
  template <class Terms>
  bool count(const Terms& terms) const {
    return pattern().count_columns(terms.pattern()) == OZR_SPARSE_SUCCESS;
  }

  // Turns the lengths into pointers; gives the first row, from 1, that ends beyond `room` entries, or 0.
  int64_t add_up(int64_t room = INT64_MAX) const {
    room = std::min<int64_t>(room, std::numeric_limits<I>::max() - 1);
    c.row_start[0] = static_cast<I>(c.base);
    for (int64_t i = 0, total = 0; i < c.rows; ++i) {
      total += c.row_end[i];
      if (total > room) return i + 1;
      c.row_end[i] = static_cast<I>(total + c.base);
    }
    return 0;
  }

  // Sets the columns unless they are given, and the values if c has them. Nothing leaves its row: where pointers or
  // columns were made for other terms, the status is INVALID_VALUE.
  template <class Terms>
  int fill(const Terms& terms, bool columns_given = false) const {
    if (!c.values) return pattern().fill_columns(terms.pattern());
    return pass(terms, [columns_given](auto& of, const Rows<T, I>& to, I* place, int64_t i) {
      Row row(to, place, i);
      const int64_t area = to.area();
      if (columns_given) row.keep_columns();
      of.template terms<true>(i, [&]<class Term>(int64_t j, Term term) {
        if (!row.has(j)) {
          if (!row.append(j)) return;
          clear_entry<Term>(to.values, row.position(j), area);
        }
        add_term(to.values, row.position(j), area, term);
      });
      return row.fits();
    });
  }

 private:
  template <class, class>
  friend struct Result;
  Result<NoValue, I> pattern() const { return {pattern_of(c), threads}; }

  // Once for all element types.
  template <class Terms>
  [[gnu::noinline]] int count_columns(const Terms& terms) const {
    return pass(terms, [](auto& of, const Rows<T, I>& to, I* seen, int64_t i) {
      const I mark = static_cast<I>(i + 1);  // seen[j] is that of the last row that had column j
      I found = 0;
      of.template terms<false>(i, [&](int64_t j) { found += std::exchange(seen[j], mark) != mark; });
      to.row_end[i] = found;
      return true;
    });
  }

  template <class Terms>
  [[gnu::noinline]] int fill_columns(const Terms& terms) const {
    return pass(terms, [](auto& of, const Rows<T, I>& to, I* place, int64_t i) {
      Row row(to, place, i);
      of.template terms<false>(i, [&](int64_t j) { row.has(j) || row.append(j); });
      return row.fits();
    });
  }

  // A row while it is filled. place[j] is where column j has its entry, from 1; those of older rows lie before it.
  class Row {
   public:
    Row(const Rows<T, I>& c, I* place, int64_t i) : c_(c), place_(place), first_(c.first(i)), end_(c.end(i)) {}
    bool has(int64_t j) const { return place_[j] > first_; }
    int64_t position(int64_t j) const { return place_[j] - int64_t{1}; }
    bool append(int64_t j) {
      if (next_++ >= end_) return false;
      c_.col_index[next_ - 1] = static_cast<I>(j + c_.base);
      place_[j] = static_cast<I>(next_);
      return true;
    }
    void keep_columns() {
      for (; next_ < end_; ++next_) place_[c_.column(next_)] = static_cast<I>(next_ + 1);
      std::fill(c_.block(first_), c_.block(end_), -T(0));
    }
    bool fits() const { return next_ == end_; }

   private:
    const Rows<T, I>& c_;
    I* const place_;
    const int64_t first_, end_;
    int64_t next_ = first_;
  };

  // It works on copies of the records, which no store can change and so stay in registers.
  template <class Terms, class Step>
  [[gnu::noinline, gnu::flatten]] static bool some_rows(Terms& terms, const Rows<T, I> to, I* marks, int64_t first,
                                                        int64_t end, Step step) {
    std::conditional_t<std::is_copy_constructible_v<Terms>, std::remove_const_t<Terms>, Terms&> of = terms;
    bool fits = true;
    for (int64_t i = first; i < end; ++i) fits &= step(of, to, marks, i);
    return fits;
  }

  // Calls step(terms, c, marks, row) for all rows; each thread has marks of its own.
  template <class Terms, class Step>
  int pass(const Terms& terms, Step step) const {
    std::atomic<int> status{OZR_SPARSE_SUCCESS};
    RowDealer rows(c.rows);
    run_hot_team(threads, [&](Team team) {
      auto of = terms.for_thread();
      const Marks<I> marks(c.cols);
      if (!of || !marks.data()) return status.store(OZR_SPARSE_NO_MEMORY);
      rows.deal_runs(team, [&](int64_t first, int64_t end) {
        if (!some_rows(*of, c, marks.data(), first, end, step)) status = OZR_SPARSE_INVALID_VALUE;
      });
    });
    return status;
  }
};

}  // namespace ozr::spblas
