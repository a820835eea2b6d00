// Matrices in coordinates: triples of value, row and column in any order.
#pragma once

#include <atomic>
#include <utility>

#include "common/any_index.h"
#include "common/hot_team.h"
#include "common/work.h"
#include "core/service/service.h"
#include "spblas/cells.h"
#include "spblas/line_shares.h"
#include "spblas/shape.h"

namespace ozr::spblas {

// Whether none of these rows lies before the last one, a piece at a time, without a branch for each. One that does
// leaves a sign.
template <class I>
bool never_falls(const I* row, int64_t e, int64_t end) {
  using Unsigned = std::make_unsigned_t<I>;
  I steps = 0;
  for (int64_t stop; e < end && steps >= 0; e = stop)
    for (stop = std::min(end, e + 512); e < stop; ++e)
      steps |= static_cast<I>(static_cast<Unsigned>(row[e]) - static_cast<Unsigned>(row[e - 1]));
  return steps >= 0;
}

template <class T, class I>
class Triples : public Shape {
 public:
  static constexpr bool line_is_row = false;

  Triples(Code code, int64_t rows, int64_t columns, int base, const T* val, const I* rowind, const I* colind,
          const I* nnz)
      : Shape(code, rows, columns),
        count_(std::max<int64_t>(*nnz, 0)),
        base_(base),
        val_(val),
        row_(rowind),
        column_(colind) {}

  int64_t lines() const { return count_; }
  int64_t stored() const { return count_; }
  int64_t row(int64_t line) const { return row_[line] - base_; }
  Range cut(int64_t threads, int64_t rank) const { return even_cuts(count_, threads, rank); }
  Range reach(Range lines, bool own, bool mirrored) const {
    const Range to = own ? range_of(row_ + lines.first, lines.count) : Range{0, 0};
    Range all = hull(to, mirrored ? range_of(column_ + lines.first, lines.count) : Range{0, 0});
    all.first -= all.empty() ? 0 : base_;
    return all;
  }
  Share share() const { return {500, ozr_serv_tarvo_cpu() ? 8 : 16}; }

  template <class F>
  void entries(int64_t line, F f) const {
    f(column_[line] - base_, val_[line]);
  }

  // y += what these lines give for some columns. In a triangle or on a diagonal the processor learns which
  // entries count, up to tens of thousands, but only from a single branch for each. So one loop does for every test
  // that needs another, and an upper triangle whose entries count twice is the lower one of the transpose.
  template <class Plan, class Width, class X, class Y>
  void add_columns(const Plan& plan, Range lines, Width width, X x, Y y) const {
    const Part own{column_, row_, plan.own_factor, plan.conjugate_own};
    const Part mirrored{row_, column_, plan.mirrored_factor, plan.conjugate_mirrored};
    constexpr int64_t far = INT64_MAX / 4;
    const int64_t end = plan.square ? this->order_ + base_ : INT64_MAX;
    const int64_t least = plan.stored_diagonal ? 0 : 1;  // the distance from the diagonal
    if (plan.own && plan.mirrored)
      return run<X, Width>([&]<int bytes> {
        const bool below = plan.side > 0;
        add_both<bytes>(lines, below ? own : mirrored, below ? mirrored : own, least, end, width, x, y);
      });
    const Part& part = plan.own ? own : mirrored;
    const auto add = [&](auto counts) {
      run<X, Width>([&]<int bytes> { add_part<bytes>(lines, part, counts, width, x, y); });
    };
    if (plan.whole) {
      if constexpr (Width::most == 1)
        if (come_in_runs(part.to)) return add_runs(lines, part, x, y);
      return add([](int64_t, int64_t) { return true; });
    }
    if (!plan.side) return add([=](int64_t from, int64_t to) { return (from == to) & (to < end); });
    const int64_t nearest = (plan.side > 0) == plan.own ? least : -far, count = far + 1 - least;
    add([=](int64_t from, int64_t to) {
      return (uint64_t(to - from - nearest) < uint64_t(count)) & (std::max(from, to) < end);
    });
  }

 private:
  // What entries do for one side: they add to rows `to` what they make of rows `from`.
  struct Part {
    const I *from, *to;
    T factor;
    Conjugation<T> conjugate;
  };

  // Columns that lie together meet in vectors. A complex number alone is one of two.
  template <bool together, int bytes, class Row, class To>
  OZR_INLINE static void add_row(int columns, T value, const Row& from, const To& to) {
    if constexpr (together) return add_scaled<bytes>(columns, value, Conjugation<T>(), from.data, to.data);
    using C = Cells<T, is_complex<T> ? sizeof(T) : 0>;
    for (int c = 0; c < columns; ++c) C::store(to[c], C::load(to[c]) + C::times(value, C::load(from[c])));
  }

  // Each loop is a function of its own, built for wide vectors where columns fill them.
  template <class X, class Width, class Loop>
  [[gnu::noinline]] static void run(Loop loop) {
    if constexpr (X::rows_together && Width::most > 2) with_vectors<16, 32>(loop);
    else loop.template operator()<16>();
  }

  template <int bytes, class Counts, class Width, class X, class Y>
  OZR_INLINE void add_part(Range lines, const Part part, Counts counts, Width width, X x, Y y) const {
    const int64_t base = base_, last = lines.end();
    const T* const val = val_;
#pragma GCC unroll 4
    for (int64_t e = lines.first; e < last; ++e) {
      const int64_t from = part.from[e], to = part.to[e];
      if (!counts(from, to)) continue;
      const T value = part.factor * part.conjugate(val[e]);
      add_row<X::rows_together, bytes>(width, value, x.row(from - base), y.row(to - base));
    }
  }

  // Neighbours that share a row add up in registers.
  template <class X, class Y>
  [[gnu::noinline]] void add_runs(Range lines, const Part part, X x, Y y) const {
    constexpr int bytes = sizeof(T) == 16 ? 16 : 0;
    using Products = spblas::Products<T, bytes, is_complex<T>>;
    using C = Cells<T, bytes>;
    const typename Products::Factor factor(part.factor, part.conjugate);
    const int64_t base = base_, end = lines.end();
    const T* const val = val_;
    for (int64_t e = lines.first; e < end;) {
      const I row = part.to[e];
      Products sum;
      do sum.add(val[e], part.conjugate, x(part.from[e] - base, 0));
      while (++e < end && part.to[e] == row);
      T& to = y(row - base, 0);
      C::store(to, C::load(to) + sum.total(factor));
    }
  }
  // Whether most neighbours do, and the processor can tell where each run ends: by heart, or as most are of one length.
  // All threads get the same answer, as the rounding depends on it.
  bool come_in_runs(const I* to) const {
    constexpr int64_t learned = 50000, sample = 64;
    if (count_ < sample) return false;
    const int64_t first = (count_ - sample) / 2;
    int64_t runs = 0, differ = 0, last = 0, length = 0;
    for (int64_t e = first + 1; e < first + sample; ++e) {
      ++length;
      if (to[e] == to[e - 1]) continue;
      ++runs;
      differ += length != std::exchange(last, std::exchange(length, 0));
    }
    return 2 * runs < sample && (count_ < learned || 4 * differ < runs + 8);
  }

  // The lower triangle. On the diagonal the second part goes nowhere, which takes no branch for a few columns.
  template <int bytes, class Width, class X, class Y>
  OZR_INLINE void add_both(Range lines, const Part own, const Part mirrored, int64_t least, int64_t end, Width width,
                           X x, Y y) const {
    const int64_t base = base_, last = lines.end();
    const T* const val = val_;
    T nowhere[4] = {};
#pragma GCC unroll 4
    for (int64_t e = lines.first; e < last; ++e) {
      const int64_t i = own.to[e], j = own.from[e];
      if (!((j + least <= i) & (i < end))) continue;
      const T value = own.factor * own.conjugate(val[e]), other = mirrored.factor * mirrored.conjugate(val[e]);
      add_row<X::rows_together, bytes>(width, value, x.row(j - base), y.row(i - base));
      auto to = y.row(j - base);
      if constexpr (Width::most <= 4) {
        if (i == j) to = {nowhere, 1};
      } else if (i == j) continue;
      add_row<X::rows_together, bytes>(width, other, x.row(i - base), to);
    }
  }

  int64_t count_, base_;
  const T* val_;
  const I *row_, *column_;
};

// The same triples line by line, without any memory: every row is searched for.
template <class T>
class SearchedTriples : public Shape {
 public:
  static constexpr bool line_is_row = true;

  SearchedTriples(Code code, int64_t order, int base, const T* val, AnyIndex rowind, AnyIndex colind, int64_t count)
      : Shape(code, order, order), count_(count), base_(base), val_(val), row_(rowind), column_(colind) {}

  int64_t lines() const { return order_; }
  int64_t stored() const { return count_; }
  int64_t row(int64_t line) const { return line; }

  template <class F>
  void entries(int64_t line, F f) const {
    for (int64_t e = 0; e < count_; ++e)
      if (row_[e] - base_ == line) f(column_[e] - base_, val_[e]);
  }

 private:
  int64_t count_, base_;
  const T* val_;
  AnyIndex row_, column_;
};

// The same triples as compressed rows. Those that come by rows stay where they are, and only get pointers.
template <class T, class I>
class TriplesByRows {
 public:
  TriplesByRows(int64_t rows, int base, const T* val, const I* rowind, const I* colind, int64_t count)
      : val(val), column(colind), rows_(rows), count_(count), base_(base), row_(rowind), start_(rows + 1) {
    found_ = start_ && find_starts();
  }

  const T* val;
  const I* column;
  const I* start() const { return start_.data(); }
  explicit operator bool() const { return found_; }

  // Gives other triples copies by rows. False without memory for them.
  bool sort() {
    val_copy_ = WorkArray<T>(count_);
    column_copy_ = WorkArray<I>(count_);
    if (!start_ || !val_copy_ || !column_copy_) return false;
    // While row i is filled, start[i] moves from its start to its end: all starts lie one place further until then.
    std::fill_n(start_.data(), rows_ + 1, I(0));
    for_entries([&](int64_t, int64_t i) { ++start_[i]; });
    I before = 0;
    for (int64_t i = 0; i <= rows_; ++i) before += std::exchange(start_[i], before);
    for_entries([&](int64_t e, int64_t i) {
      const I to = start_[i]++;
      val_copy_[to] = val[e];
      column_copy_[to] = column[e];
    });
    std::copy_backward(start_.data(), start_.data() + rows_, start_.data() + rows_ + 1);
    start_[0] = 0;
    val = val_copy_.data();
    column = column_copy_.data();
    return found_ = true;
  }

 private:
  // What lies in no row doesn't count.
  template <class F>
  void for_entries(F f) const {
    for (int64_t e = 0; e < count_; ++e)
      if (const int64_t i = row_[e] - base_; uint64_t(i) < uint64_t(rows_)) f(e, i);
  }

  bool find_starts() {
    const auto same_row = [&](int64_t e) { return 0 < e && e < count_ && row_[e] == row_[e - 1]; };
    std::atomic<bool> by_rows = count_ == 0 || (row_[0] >= base_ && row_[count_ - 1] - base_ < rows_);
    std::fill_n(start_.data(), rows_ + 1, I(0));
    run_hot_team(count_ < 40000 ? 1 : ozr_serv_get_max_threads(), [&](Team team) {
      const Range mine = even_cuts(count_, team.size, team.rank);
      int64_t e = std::max<int64_t>(mine.first, 1), end = mine.end();
      if (!never_falls(row_, e, end)) by_rows = false;
      team.barrier();
      if (!by_rows) return;
      // The last entry of a row tells where the next one starts: all are stored, as that needs no branch.
      while (same_row(end)) ++end;
      for (e = mine.first; same_row(e);) ++e;
      for (; e < end; ++e) start_[row_[e] - base_ + 1] = static_cast<I>(e + 1);
    });
    for (int64_t i = 1; i <= rows_; ++i) start_[i] = std::max(start_[i], start_[i - 1]);  // rows without entries
    return by_rows;
  }

  int64_t rows_, count_, base_;
  const I* row_;
  WorkArray<I> start_, column_copy_;
  WorkArray<T> val_copy_;
  bool found_;
};

}  // namespace ozr::spblas
