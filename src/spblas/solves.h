// The serial solves of all formats, over the same lines as in engine.h.
#pragma once

#include "spblas/engine.h"
#include "spblas/together.h"

namespace ozr::spblas {

// The rows of a solve, as long as they ascend: these take no test for each entry. Returns how many that were. `loops`
// hold the columns of a row (together.h), which lie together.
template <bool spread, bool below, class Loops, class T, class Matrix, class Distance>
OZR_INLINE int64_t solve_ascending(const Loops loops, Code code, const Matrix a, T* const y, Distance ld) {
  constexpr bool forward = below != spread;
  const bool ones = code.diagonal == 'u';
  const Conjugation<T> conjugate(code.op == 's' || code.op == 'c');
  const int64_t n = a.lines();
  T* stored = y - a.base() * ld;  // for indices as they are
  asm("" : "+r"(stored));         // or the base is subtracted from each one after all
  for (int64_t step = 0; step < n; ++step) {
    const int64_t i = forward ? step : n - 1 - step;
    const T* diagonal = nullptr;
    Range side{};
    if constexpr (spread)
      if (!a.find_side(below, i, diagonal, side) || (!ones && !diagonal)) return step;
    auto value = loops.load(y + i * ld);
    if constexpr (!spread) {
      const auto take = [&](int64_t j, T v) __attribute__((always_inline)) {
        loops.subtract(value, conjugate(v), stored + j * ld);
      };
      if (!a.template ascending_entries<below>(i, diagonal, take) || (!ones && !diagonal)) return step;
    }
    if (!ones) value = loops.divided(value, conjugate(*diagonal));
    loops.store(y + i * ld, value);
    const auto give = [&](int64_t j, T v) __attribute__((always_inline)) {
      loops.add(stored + j * ld, loops.times(-conjugate(v), value));
    };
    if constexpr (spread) a.stored_entries(side, give);
  }
  return n;
}

// Solves the rows that are left of one real vector, where entries come in no order. Wrong guesses would cost more than
// the sums, so no branch depends on it: what doesn't count meets a zero.
template <class T, class Matrix, class Distance>
[[gnu::noinline]] void solve_uneven(Code code, const Matrix a, T* y, Distance ld, int64_t done) {
  const bool forward = code.triangle == 'l', ones = code.diagonal == 'u';
  const int64_t n = a.lines();
  for (int64_t step = done; step < n; ++step) {
    const int64_t i = forward ? step : n - 1 - step;
    const Range triangle = forward ? Range{0, i} : Range{i + 1, n - i - 1};
    const T right = std::exchange(y[i * ld], T(0));
    T value = right;
    const T* diagonal = nullptr;
    int64_t count = 0;
    a.entries(
        i, [&](int64_t j, const T& v) __attribute__((always_inline)) {
          int64_t from = holds(triangle, j) ? j : i;
          asm("" : "+r"(from));  // or the compiler makes a branch of it
          value -= v * y[from * ld];
          diagonal = i == j ? &v : diagonal;
          count += i == j;
        });
    if (value != value) [[unlikely]] {  // perhaps the zero has met an infinity
      value = right;
      a.entries(i, [&](int64_t j, T v) {
        if (holds(triangle, j)) value -= v * y[j * ld];
      });
    }
    if (!ones) value = value / (count == 1 ? *diagonal : Diagonal<T>(a, i).sum);
    y[i * ld] = value;
  }
}

// y := inverse(op(A)) * y, in place. Lines must be rows. A triangle is gone through from its pointed end; the plain
// one gathers what is known into the next row, the transposed one spreads each new row over the rest.
template <bool spread, class Loops, class T, class Matrix, class Distance>
OZR_INLINE void solve_loop(const Loops loops, Code code, const Matrix a, T* y, Distance ld) {
  const bool below = code.triangle == 'l', ones = code.diagonal == 'u', forward = below != spread;
  const Conjugation<T> conjugate(code.op == 's' || code.op == 'c');
  const int64_t n = a.lines();
  int64_t done = 0;
  if constexpr (requires { a.base(); })
    done = below ? solve_ascending<spread, true>(loops, code, a, y, ld)
                 : solve_ascending<spread, false>(loops, code, a, y, ld);
  if constexpr (!spread && Loops::width == 1 && !is_complex<T> && requires { a.base(); })
    return solve_uneven(code, a, y, ld, done);
  for (int64_t step = done; step < n; ++step) {
    const int64_t i = forward ? step : n - 1 - step;
    const Range triangle = below ? Range{0, i} : Range{i + 1, n - i - 1};
    T diagonal = 0;
    auto value = loops.load(y + i * ld);
    const auto give = [&](int64_t j, T v) __attribute__((always_inline)) {
      loops.add(y + j * ld, loops.times(-conjugate(v), value));
    };
    const auto take = [&](int64_t j, T v) __attribute__((always_inline)) {
      loops.subtract(value, conjugate(v), y + j * ld);
    };
    const auto each = [&](auto inside, auto any) __attribute__((always_inline)) {
      if constexpr (HasBlocks<Matrix>) a.entries_beside(below, i, inside, any);
      else a.entries(i, any);
    };
    if (!spread)
      each(
          take, [&](int64_t j, T v) __attribute__((always_inline)) {
            if (i == j) diagonal += v;
            else if (holds(triangle, j)) take(j, v);
          });
    else if (!ones) diagonal = Diagonal<T>(a, i).sum;
    if (!ones) value = loops.divided(value, conjugate(diagonal));
    loops.store(y + i * ld, value);
    if (spread)
      each(
          give, [&](int64_t j, T v) __attribute__((always_inline)) {
            if (holds(triangle, j)) give(j, v);
          });
  }
}

// The same for one column, whose elements lie a `step` apart.
template <bool spread, class T, class Matrix, class Distance = std::integral_constant<int64_t, 1>>
[[gnu::noinline]] void solve_column(Code code, const Matrix& a, T* y, Distance step = {}) {
  solve_loop<spread>(OneVector<T>(), code, a, y, step);
}

// The same for some columns, whose rows lie `ld` apart. Blocks leave the widest vectors nothing to gain but for complex
// numbers.
template <bool spread, int width, class T, class Matrix>
[[gnu::noinline]] void solve_rows_together(Code code, const Matrix& a, int64_t columns, T* y, int64_t ld) {
  constexpr int row = width * sizeof(T), widest = HasBlocks<Matrix> && !is_complex<T> ? std::min(row, 32) : row;
  with_vectors<32, widest>([=, a = a]<int bytes> {
    solve_loop<spread>(Vectors<std::min(bytes, widest), T, LappedColumns<width>>{int(columns)}, code, a, y, ld);
  });
}

// Y := alpha * inverse(op(A)) * B for a diagonal, which all these columns read together.
template <class T, class Matrix, bool by_rows>
void solve_diagonal(Code code, const Matrix& a, const T& alpha, View<const T, by_rows> b, View<T, by_rows> y,
                    Range columns) {
  copy_scaled(alpha, b, y, a.order(), columns);
  const Conjugation<T> conjugate(code.op == 's' || code.op == 'c');
  for (int64_t i = 0; i < a.lines(); ++i) {
    const T diagonal = conjugate(Diagonal<T>(a, i).sum);
    const auto row = y.row(i);
    for (int64_t c = columns.first; c < columns.end(); ++c) row[c] = row[c] / diagonal;
  }
}

// The same for one vector, where columns lie apart.
template <class T, class Matrix>
void solve_vector(Code code, const Matrix& a, T* y) {
  const bool spread = code.op == 't' || code.op == 'c';
  if constexpr (HasBlocks<Matrix>) {
    a.solve_blocks(code, Plan<T>({code.op}, T(-1), T(1)), y);
  } else {
    spread ? solve_column<true>(code, a, y) : solve_column<false>(code, a, y);
  }
}

}  // namespace ozr::spblas
