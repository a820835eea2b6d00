// Several dense columns that go together: copies of their rows in work memory, where an entry meets them all in a
// vector or two.
#pragma once

#include <bit>

#include "common/builds.h"
#include "common/work.h"
#include "spblas/engine.h"

namespace ozr::spblas {

// Several columns go together, in rows of work memory that fill half a cache line or all of it, and for single
// precision also a quarter: copies of columns gain by wider squares. Calls f with the width for so many.
template <class T, class F>
OZR_INLINE auto with_row(int64_t columns, F f) {
  constexpr int line = line_columns<T>;
  if constexpr (sizeof(T) == 4)
    if (columns <= line / 4) return f(Columns<line / 4>());
  return columns <= line / 2 ? f(Columns<line / 2>()) : f(Columns<line>());
}
template <class T>
int64_t step_of(int64_t columns) {
  return columns == 1 ? 1 : with_row<T>(columns, [](int width) { return width; });
}

// Copies some rows into work memory, where they lie together. Zeros fill them up.
template <class T, bool by_rows>
void copy_rows(const T& factor, View<const T, by_rows> x, Range rows, int64_t columns, T* copy, int64_t step) {
  if constexpr (by_rows) {
    std::fill_n(copy, rows.count * step, T(0));
    scaled_lines<Into::set>(factor, &x(rows.first, 0), x.ld, copy, step, rows.count, columns);
  } else {
    columns_to_rows(&x(rows.first, 0), x.ld, rows.count, columns, copy, step, step);
    if (factor != T(1)) scaled_lines<Into::set>(factor, copy, step, copy, step, rows.count, step);
  }
}

template <class T, bool by_rows>
void copy_back(const T* copy, int64_t step, int64_t rows, int64_t columns, View<T, by_rows> y) {
  if constexpr (by_rows) scaled_lines<Into::set>(T(1), copy, step, y.data, y.ld, rows, columns);
  else rows_to_columns<Into::set>(copy, step, rows, columns, y.data, y.ld);
}

// y := solved alpha*b for these columns. together(width, count, data, ld) solves so many of them in place that they
// fill a row as above, or most of two cache lines with double precision, and lie in rows. Where they don't, copies do,
// which zeros fill up. Single ones, fewer than `least`, and all without memory for copies or on old processors, are
// solved where they lie by apart(columns, y).
template <class T, bool by_rows, class F, class G>
void solve_together(const T& alpha, const View<const T, by_rows>& b, const View<T, by_rows>& y, int64_t rows,
                    Range columns, int64_t least, const F& together, const G& apart) {
  WorkArray<T> copy;
  const auto solve_some = [&]<int width>(Columns<width> wide, int64_t c, int64_t count) {
    const auto from = b.from_column(c);
    const auto to = y.from_column(c);
    if (by_rows && (count == width || width > line_columns<T>)) {
      copy_scaled(alpha, from, to, rows, {0, count});
      together(wide, count, to.data, to.ld);
      return true;
    }
    if (!copy) copy = WorkArray<T>(rows * width);
    if (!copy) return false;
    copy_rows(alpha, from, {0, rows}, count, copy.data(), width);
    together(wide, width, copy.data(), width);
    copy_back(copy.data(), width, rows, count, to);
    return true;
  };
  constexpr int line = line_columns<T>, widest = is_complex<T> ? line : 16;
  const auto solve_next = [&](int64_t c, int64_t count) {
    if constexpr (by_rows && sizeof(T) == 8)
      if (count == 2) return solve_some(Columns<2>(), c, count);  // where they lie
    if (count > line) return solve_some(Columns<widest>(), c, count);
    return with_row<T>(count, [&](auto wide) { return solve_some(wide, c, count); });
  };
  int64_t c = columns.first;
  for (int64_t count; columns.end() - c >= least && vector_bytes() > 16; c += count) {
    count = std::min<int64_t>(columns.end() - c, widest);
    if (!solve_next(c, count)) break;
  }
  if (c == columns.end()) return;
  const auto to = y.from_column(c);
  copy_scaled(alpha, b.from_column(c), to, rows, {0, columns.end() - c});
  apart(columns.end() - c, to);
}

// What entries do in a product: v*x(j) is added to the sum if `own`, y(j) += v*factor if `mirrored`.
template <class T>
struct Conjugations {
  Conjugation<T> own, mirrored;
};

// A long row times one vector takes neighbouring entries together, and what is left over with ever shorter vectors.
template <int bytes, class T>
struct LongRow {
  using R = real_t<T>;
  using C = Cells<T, bytes>;
  using Cell = typename C::Cell;

  // With complex numbers `crossed` holds the products of real and imaginary parts.
  static T gather(int64_t n, Conjugation<T> conjugate, const T* values, const T* x, Cell straight, Cell crossed) {
    for (; n >= C::elements; n -= C::elements, values += C::elements, x += C::elements) {
      const Cell value = C::load(*values), factor = C::load(*x);
      straight += value * factor;
      if constexpr (is_complex<T>) crossed += value * swap_parts(factor);
    }
    if constexpr (bytes > 16) {
      return LongRow<bytes / 2, T>::gather(n, conjugate, values, x, C::folded(straight), C::folded(crossed));
    } else {
      T sum;
      if constexpr (is_complex<T>) {
        R real = 0, imaginary = 0;
        for (int l = 0; l < 2 * C::elements; l += 2) {
          real += straight[l] - conjugate.sign * straight[l + 1];
          imaginary += crossed[l] + conjugate.sign * crossed[l + 1];
        }
        sum = {real, imaginary};
      } else {
        sum = straight[0];
        for (int l = 1; l < C::elements; ++l) sum += straight[l];
      }
      for (int64_t j = 0; j < n; ++j) sum += conjugate(values[j]) * x[j];
      return sum;
    }
  }
};

// cells /= by
template <class C, class T, int count>
void divide(typename C::Cell (&cells)[count], T by) {
  if constexpr (is_complex<T>) {
    // Both parts of `by` are divided by the greater one first, so that nothing overflows on the way.
    const bool is_real = std::abs(by.imag()) <= std::abs(by.real());
    const real_t<T> greater = is_real ? by.real() : by.imag(), lesser = is_real ? by.imag() : by.real();
    const real_t<T> ratio = lesser / greater, divisor = greater + lesser * ratio;
    const auto factors = C::factor_of_conjugated(is_real ? T(1, -ratio) : T(ratio, -1), 1);
    for (auto& cell : cells) cell = factors * cell / divisor;
  } else {
    for (auto& cell : cells) cell /= by;
  }
}

// One vector. Only long rows gain from wide vectors.
template <class T>
struct OneVector {
  using C = Cells<T, is_complex<T> ? sizeof(T) : 0>;
  using Value = typename C::Cell;
  static constexpr int width = 1;

  static Value load(const T* x) { return C::load(*x); }
  static void store(T* y, const Value& value) { C::store(*y, value); }
  static void add(T* y, const Value& value) { C::store(*y, C::load(*y) + value); }
  static Value times(T factor, const Value& value) { return C::times(factor, value); }
  static void subtract(Value& value, T factor, const T* x) { C::subtract(value, factor, C::load(*x)); }
  static Value divided(Value value, T by) {
    Value cells[] = {value};
    divide<C>(cells, by);
    return cells[0];
  }

  template <bool own, bool mirrored>
  static Value entries(Value sum, int64_t n, Conjugations<T> signs, const T* values, const T* x, const Value& factor,
                       T* y) {
    if (__builtin_expect(n >= 32, false) && vector_bytes() > 16) {
      T by;
      C::store(by, factor);
      const T all = long_row<own, mirrored>(n, signs, values, x, by, y);
      return sum + C::load(all);
    }
    for (int64_t j = 0; j < n; ++j) {
      asm("");  // vectors would take longer to begin
      if (own) sum += times(signs.own(values[j]), load(x + j));
      if (mirrored) add(y + j, times(signs.mirrored(values[j]), factor));
    }
    return sum;
  }
  template <bool own, bool mirrored>
  [[gnu::noinline]] static T long_row(int64_t n, Conjugations<T> signs, const T* values, const T* x, T factor, T* y) {
    return with_vectors<32>([=]<int bytes> {
      T sum = 0;
      using Row = LongRow<bytes, T>;
      if (own) sum = Row::gather(n, signs.own, values, x, typename Row::Cell{}, typename Row::Cell{});
      if (mirrored) add_scaled<bytes>(n, factor, signs.mirrored, values, y);
      return sum;
    });
  }
};

// Several vectors by rows: an entry meets them all together.
template <int bytes, class T, class Width>
struct Vectors {
  using C = Cells<T, bytes>;
  static constexpr int width = Width::most, cells = width / C::elements;
  Width columns;
  struct Value {
    typename C::Cell cell[cells];
    Value& operator+=(const Value& other) {
      for (int c = 0; c < cells; ++c) cell[c] += other.cell[c];
      return *this;
    }
    Value operator-() const {
      Value negative;
      for (int c = 0; c < cells; ++c) negative.cell[c] = -cell[c];
      return negative;
    }
  };

  int64_t place(int cell) const { return columns.place(cell * C::elements); }
  Value load(const T* x) const {
    Value value;
    for (int c = 0; c < cells; ++c) value.cell[c] = C::load(x[place(c)]);
    return value;
  }
  void store(T* y, const Value& value) const {
    for (int c = 0; c < cells; ++c) C::store(y[place(c)], value.cell[c]);
  }
  void add(T* y, const Value& value) const {
    Value result = load(y);
    store(y, result += value);
  }
  static Value times(T factor, Value value) {
    for (int c = 0; c < cells; ++c) value.cell[c] = C::times(factor, value.cell[c]);
    return value;
  }
  void subtract(Value& value, T factor, const T* x) const {
    for (int c = 0; c < cells; ++c) value.cell[c] -= C::times(factor, C::load(x[place(c)]));
  }
  static Value divided(Value value, T by) {
    divide<C>(value.cell, by);
    return value;
  }
  template <bool own, bool mirrored>
  Value entries(Value sum, int64_t n, Conjugations<T> signs, const T* values, const T* x, const Value& factor,
                T* y) const {
    Value second{};  // or each entry would wait for the sum of the last one
    int64_t j = 0;
    if (!mirrored)
      for (; j + 2 <= n; j += 2) {
        sum += times(signs.own(values[j]), load(x + j * width));
        second += times(signs.own(values[j + 1]), load(x + (j + 1) * width));
      }
    sum += second;
    for (; j < n; ++j) {
      if (own) sum += times(signs.own(values[j]), load(x + j * width));
      if (mirrored) add(y + j * width, times(signs.mirrored(values[j]), factor));
    }
    return sum;
  }
};

}  // namespace ozr::spblas
