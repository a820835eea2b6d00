// The serial engine of skylines: lower triangles whose rows lie in one piece each, from the first entry to the
// diagonal. So all work is done by two dense loops, which gather from a range of a vector and spread over it.
#pragma once

#include "common/any_index.h"
#include "spblas/engine.h"
#include "spblas/line_shares.h"
#include "spblas/together.h"

namespace ozr::spblas {

// The base of the pointers is what the first one says.
template <class T>
class Skyline : public Shape {
 public:
  static constexpr bool line_is_row = true;

  Skyline(Code code, int64_t rows, int64_t columns, const T* val, AnyIndex pntr)
      : Shape(code, rows, columns),
        only_diagonal_(code.type == 'd'),
        base_(code.identity() ? 0 : pntr[0]),
        val_(val ? val - base_ : nullptr),  // so that pointers are positions: short rows notice each instruction
        pntr_(pntr) {}

  int64_t lines() const { return order_; }
  int64_t stored() const { return only_diagonal_ ? order_ : before(order_); }
  Range cut(int64_t threads, int64_t rank) const {
    const auto row_at = [&](int64_t k) {
      return line_at_share(order_, k, threads, [&](int64_t row) { return before(row); });
    };
    const int64_t first = row_at(rank);
    return {first, row_at(rank + 1) - first};
  }

  // What lies before the diagonal, and the diagonal, which follows it.
  struct Row {
    int64_t first, count;
    const T* values;
    T diagonal;
  };
  Row row(int64_t i) const { return row(i, pntr_[i], pntr_[i + 1]); }
  Row row(int64_t i, int64_t start, int64_t end) const {
    const int64_t stored = end - start;
    if (stored < 1) return {i, 0, val_, T(0)};
    const int64_t count = std::min(stored - 1, i);
    return {i - count, count, val_ + end - 1 - count, val_[end - 1]};
  }
  // Of a mere diagonal.
  template <class F>
  void entries(int64_t i, F f) const {
    if (const int64_t end = pntr_[i + 1]; end > pntr_[i]) f(i, val_[end - 1]);
  }
  int64_t first_column(Range rows) const {
    const auto find = [=](const auto* pntr) {
      int64_t first = rows.first;
      for (int64_t i = rows.first; i < rows.end(); ++i) first = std::min(first, i + 1 + pntr[i] - pntr[i + 1]);
      return std::max<int64_t>(first, 0);
    };
    return pntr_.is_wide() ? find(static_cast<const int64_t*>(pntr_)) : find(static_cast<const int32_t*>(pntr_));
  }

  // How many entries lie before a row.
  int64_t before(int64_t row) const { return start(row) - base_; }
  int64_t start(int64_t row) const { return pntr_[row]; }

 private:
  bool only_diagonal_;
  int64_t base_;
  const T* val_;
  AnyIndex pntr_;
};

// y += alpha * (what these rows give). Row i of both operands lies at i * width.
template <bool own, bool mirrored, class Loops, class T>
void multiply_rows(const Loops loops, const Plan<T> plan, const Skyline<T> a, Range rows, const T* x, T* y) {
  for (int64_t i = rows.first, start, end = a.start(i); i < rows.end(); ++i) {
    start = end;
    end = a.start(i + 1);
    const auto row = a.row(i, start, end);
    const auto value = loops.load(x + i * loops.width);
    const T diagonal = plan.ones ? T(1) : plan.stored_diagonal ? plan.conjugate_own(row.diagonal) : T(0);
    const int64_t first = row.first * loops.width;
    auto sum = loops.times(diagonal, value);
    if (__builtin_expect(diagonal == T(0), false))
      sum = typename Loops::Value{};  // x may be infinite where no diagonal is stored
    sum =
        loops.template entries<own, mirrored>(sum, row.count, {plan.conjugate_own, plan.conjugate_mirrored}, row.values,
                                              x + first, loops.times(plan.mirrored_factor, value), y + first);
    loops.add(y + i * loops.width, loops.times(plan.own_factor, sum));
  }
}

// y := inverse(op(A)) * y. The plain triangle gathers what is known into the next row, the transposed one spreads each
// new row over the rest.
template <bool spread, class Loops, class T>
void solve_rows(const Loops loops, const Conjugation<T> conjugate, bool ones, const Skyline<T> a, T* y) {
  using Value = typename Loops::Value;
  const Conjugations<T> signs{conjugate, conjugate};
  for (int64_t step = 0; step < a.lines(); ++step) {
    const int64_t i = spread ? a.lines() - 1 - step : step;
    const auto row = a.row(i);
    auto value = loops.load(y + i * loops.width);
    T* const rest = y + row.first * loops.width;
    if (!spread)
      value += -loops.template entries<true, false>(Value{}, row.count, signs, row.values, rest, value, nullptr);
    if (!ones) value = loops.divided(value, conjugate(row.diagonal));
    loops.store(y + i * loops.width, value);
    if (spread) loops.template entries<false, true>(Value{}, row.count, signs, row.values, rest, -value, rest);
  }
}
template <bool spread, class T>
[[gnu::noinline]] void solve_apart(const Conjugation<T> conjugate, bool ones, const Skyline<T> a, T* y) {
  solve_rows<spread>(OneVector<T>(), conjugate, ones, a, y);
}

}  // namespace ozr::spblas
