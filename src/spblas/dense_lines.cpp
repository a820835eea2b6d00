// The loops behind dense_lines.h.
#include "spblas/dense_lines.h"

#include <algorithm>
#include <utility>

#include "spblas/cells.h"

namespace ozr::spblas {
namespace {

// Scales, adds or clears dense lines, and moves elements between column and row order.
// scaled_lines chooses a step, Clear or Scaled, by factor and length, and hands it to a loop over
// the lines; short lines get a loop compiled for their exact length, long ones wide vectors.
// columns_to_rows and rows_to_columns cut the matrix into groups of rows and let Crossing
// transpose small squares in each. Both fall back to plain loops where vectors have 16 bytes or a
// row is too short for a square.
template <class T>
struct Clear {
  explicit Clear(T) {}
  template <class Length>
  OZR_INLINE void operator()(const T*, T* y, Length length) const {
    for (int64_t i = 0; i < length; ++i) y[i] = T(0);
  }
};

// Writes factor*x to y, or adds it. Whole vectors go first, then narrower ones, then single
// elements: a float line of fixed length 7 takes 4 elements, then 2, then 1.
template <Into into, class T, int bytes = 16>  // which every processor has
struct Scaled {
  using Own = Cells<T, bytes>;
  T factor;
  typename Own::Factors factors;
  explicit Scaled(T by) : factor(by), factors(Own::factor_of_conjugated(by, 1)) {}

  template <class Length>
  OZR_INLINE void operator()(const T* x, T* y, Length length) const {
    constexpr bool add = into == Into::add;
    int64_t i = 0;
    for (; i + Own::elements <= length; i += Own::elements) {
      const auto product = factors * Own::load(x[i]);
      // With Into::set the old y is not read, so it may hold anything.
      Own::store(y[i], add ? Own::load(y[i]) + product : product);
    }
    constexpr bool fixed = !std::is_same_v<Length, int64_t>;
    // The length passed on is a plain int64_t even if this one was fixed, so halving below 16
    // bytes happens just once.
    if constexpr (bytes > 16 || (fixed && bytes / 2 > sizeof(T)))
      return Scaled<into, T, bytes / 2>(factor)(x + i, y + i, length - i);
    // Fewer than Own::elements are left here, so that many tries less one are enough; the test
    // inside ends the work early.
    for (int left = 1; left < Own::elements; ++left)  // no loop that the compiler prepares for many
      if (i < length) y[i] = add ? y[i] + factor * x[i] : factor * x[i], ++i;
  }
};

// A function for each length, which takes all in registers and keeps it there.
template <class Step, class T, class Length>
[[gnu::noinline]] void each_line(const T* x, int64_t x_ld, T* y, int64_t y_ld, int64_t count, Length length,
                                 const T& factor) {
  // The step keeps its own copy of the factor, so stores to y cannot change it between lines.
  const Step step(factor);
  for (; count > 0; --count, x += x_ld, y += y_ld) step(x, y, length);
}

// Short lines are frequent, and gain most from a fixed length.
template <int most, class Step, class T>
OZR_INLINE void each_short_line(const T* x, int64_t x_ld, T* y, int64_t y_ld, int64_t count, int64_t length,
                                const T& factor) {
  // Counts down at compile time until the length matches. The length must not exceed `most` of the
  // first call; a length of 0 matches nothing, and nothing is written.
  if (length == most) each_line<Step>(x, x_ld, y, y_ld, count, std::integral_constant<int, most>(), factor);
  else if constexpr (most > 1) each_short_line<most - 1, Step>(x, x_ld, y, y_ld, count, length, factor);
}

// Long ones gain from wide vectors, if each store stays within a cache line.
template <Into into, class T>
void each_long_line(const T& factor, Lines<const T> from, Lines<T> to) {
  with_vectors<32>([=, factor = factor]<int bytes> {
    const Scaled<into, T> narrow(factor);
    const Scaled<into, T, bytes> wide(factor);
    for (int64_t line = 0; line < to.count; ++line) {
      const T* const x = from.first + line * from.ld;
      T* const y = to.first + line * to.ld;
      // Elements up to the next multiple of `bytes`. If y lies 8 bytes past a multiple of 32,
      // doubles give 24 / 8 = 3. The line must have at least that many, which the minimum of 64 in
      // scaled_lines ensures.
      const int64_t before = (-reinterpret_cast<uintptr_t>(y) % bytes) / sizeof(T);
      narrow(x, y, before);
      wide(x + before, y + before, to.length - before);
    }
  });
}

template <int most_short, class Step, class T>
OZR_INLINE void all_lines(const T* x, int64_t x_ld, T* y, int64_t y_ld, int64_t count, int64_t length,
                          const T& factor) {
  // A single line would not repay the search for its length. The second test also keeps lengths
  // that each_short_line cannot match away from it.
  if (count == 1 || length > most_short) each_line<Step>(x, x_ld, y, y_ld, count, length, factor);
  else each_short_line<most_short, Step>(x, x_ld, y, y_ld, count, length, factor);
}

// Squares of elements are transposed in registers, with up to four in each direction: few columns are frequent.
template <class T, int widest>
struct Crossing {
  using Number = std::conditional_t<sizeof(T) == 8, double, real_t<T>>;  // an element is moved as one or two of them
  // With `widest` 32, side is 4 for float, double and cfloat, and 2 for cdouble.
  static constexpr int bytes = std::min<int>(widest, 4 * sizeof(T)), side = bytes / sizeof(T);
  using Vector = simd::Vector<Number, bytes>;
  using Parts = simd::Vector<real_t<T>, bytes>;

  // The first `count` columns; zeros follow them.
  template <int count>
  static OZR_INLINE void to_rows(const T* from, int64_t ld, int64_t rows, T* to, int64_t step) {
    int64_t i = 0;
    for (; i + side <= rows; i += side) {
      // Columns from `count` on stay zero, and so become the zeros at the end of each row.
      Vector square[side] = {};
      for (int c = 0; c < count; ++c) square[c] = vector_at<bytes>(reinterpret_cast<const Number*>(from + c * ld + i));
      if constexpr (count > 0) simd::transpose(square);
      for (int r = 0; r < side; ++r) vector_at<bytes>(reinterpret_cast<Number*>(to + (i + r) * step)) = square[r];
    }
    for (; i < rows; ++i)
      for (int c = 0; c < side; ++c) to[i * step + c] = c < count ? from[c * ld + i] : T(0);
  }
  // Those from `begin` to `end`.
  template <Into into, int begin, int end>
  static OZR_INLINE void to_columns(const T* from, int64_t step, int64_t rows, T* to, int64_t ld) {
    int64_t i = 0;
    for (; i + side <= rows; i += side) {
      Vector square[side];
      // Whole squares are read even if few columns are wanted, so each row needs `side` readable
      // elements from `from` on.
      for (int r = 0; r < side; ++r)
        square[r] = vector_at<bytes>(reinterpret_cast<const Number*>(from + (i + r) * step));
      simd::transpose(square);
      for (int c = begin; c < end; ++c) {
        // Elements of cfloat cross as one double each, but must be added as two floats, hence the
        // change to Parts.
        auto& place = vector_at<bytes>(reinterpret_cast<real_t<T>*>(to + c * ld + i));
        place = into == Into::add ? place + (Parts)square[c] : (Parts)square[c];
      }
    }
    for (; i < rows; ++i)
      for (int c = begin; c < end; ++c) put<into>(from[i * step + c], to[c * ld + i]);
  }
  template <Into into>
  static OZR_INLINE void put(const T& from, T& to) {
    if (into == Into::add) to += from;
    else to = from;
  }
};

// Calls f<count>() for a count of at most `most`.
template <int most, class F>
OZR_INLINE void with_count(int64_t count, F f) {
  // Larger counts are cut to `most`, so callers can pass all the columns that remain: with `most`
  // 4, 9 gives 4 and 3 gives 3.
  if (most == 0 || count >= most) f.template operator()<most>();
  else if constexpr (most > 0) with_count<most - 1>(count, f);
}

// A multiple of every side, so only the last group can leave rows to the scalar loops.
constexpr int64_t rows_together = 64;  // so many stay near while their columns go by

}  // namespace

// Where a row has no room for a square, it begins early: what it writes twice is the same.
template <class T>
void columns_to_rows(const T* from, int64_t ld, int64_t rows, int64_t columns, T* to, int64_t step, int64_t filled) {
  using Square = Crossing<T, 32>;
  constexpr int side = Square::side;
  if (vector_bytes() == 16 || filled < side) {
    for (int64_t i = 0; i < rows; ++i)
      for (int64_t c = 0; c < filled; ++c) to[i * step + c] = c < columns ? from[c * ld + i] : T(0);
    return;
  }
  with_vectors<32, 32>([=]<int> {
    for (int64_t first = 0; first < rows; first += rows_together) {
      const int64_t height = std::min(rows_together, rows - first);
      for (int64_t c = 0; c < filled; c += side) {
        // With 6 filled and side 4, the squares begin at 0 and 2, and the second writes columns 2
        // and 3 again.
        const int64_t begin = std::min(c, filled - side);
        const T* const x = from + first + begin * ld;
        T* const row = to + first * step + begin;
        with_count<side>(
            std::max<int64_t>(columns - begin, 0), [=]<int count>() __attribute__((always_inline)) {
              Square::template to_rows<count>(x, ld, height, row, step);
            });
      }
    }
  });
}

template <Into into, class T>
void rows_to_columns(const T* from, int64_t step, int64_t rows, int64_t columns, T* to, int64_t ld) {
  using Square = Crossing<T, 32>;
  constexpr int side = Square::side;
  // A square needs `side` elements within one row's step.
  if (vector_bytes() == 16 || step < side) {
    for (int64_t c = 0; c < columns; ++c)
      for (int64_t i = 0; i < rows; ++i) Square::template put<into>(from[i * step + c], to[c * ld + i]);
    return;
  }
  with_vectors<32, 32>([=]<int> {
    for (int64_t first = 0; first < rows; first += rows_together) {
      const int64_t height = std::min(rows_together, rows - first);
      const T* const row = from + first * step;
      T* const y = to + first;
      for (int64_t c = 0; c < columns; c += side)
        with_count<side>(
            columns - c, [=]<int count>() __attribute__((always_inline)) {
              // This may read past the last column but stays within the step, so the last row too
              // must have all its `step` elements in memory. With step 6, 6 columns and side 4,
              // the square at 4 does not fit: it is read from column 2, and only columns 4 and 5
              // are stored, since Into::add would count 2 and 3 twice.
              if (c + side <= step) Square::template to_columns<into, 0, count>(row + c, step, height, y + c * ld, ld);
              else  // the last columns of a square that begins early
                Square::template to_columns<into, side - count, side>(row + columns - side, step, height,
                                                                      y + (columns - side) * ld, ld);
            });
    }
  });
}

template <Into into, class T>
void scaled_lines(const T& factor, const T* from, int64_t from_ld, T* to, int64_t to_ld, int64_t count,
                  int64_t length) {
  // Lines of less than 64 bytes, and at most 8 elements: 8 for float, 7 for double and cfloat, 3
  // for cdouble.
  constexpr int most_cleared = std::min<int>(8, 64 / sizeof(T) - 1);
  // This must precede the choice below, which goes by length: 20 lines of 4 become one of 80 and
  // can use wide vectors.
  if (from_ld == length && to_ld == length) length *= std::exchange(count, 1);  // without gaps they are one
  // Clearing does not read `from`, so a NaN there does not reach the result. Adding with factor 0
  // still multiplies, and lets it through.
  const bool clears = into == Into::set && factor == T(0), wide = vector_bytes() > 16;
  if (clears) all_lines<most_cleared, Clear<T>>(from, from_ld, to, to_ld, count, length, factor);
  else if (length >= 64 && wide)
    each_long_line<into, T>(factor, {from, from_ld, count, length}, {to, to_ld, count, length});
  else all_lines<8, Scaled<into, T>>(from, from_ld, to, to_ld, count, length, factor);
}

// The templates are defined in this source file, so other files can link only to the element types
// listed here.
#define INSTANTIATE(T)                                                                               \
  template void scaled_lines<Into::set>(const T&, const T*, int64_t, T*, int64_t, int64_t, int64_t); \
  template void scaled_lines<Into::add>(const T&, const T*, int64_t, T*, int64_t, int64_t, int64_t); \
  template void columns_to_rows(const T*, int64_t, int64_t, int64_t, T*, int64_t, int64_t);          \
  template void rows_to_columns<Into::set>(const T*, int64_t, int64_t, int64_t, T*, int64_t);        \
  template void rows_to_columns<Into::add>(const T*, int64_t, int64_t, int64_t, T*, int64_t);
INSTANTIATE(float)
INSTANTIATE(double)
INSTANTIATE(cfloat)
INSTANTIATE(cdouble)

}  // namespace ozr::spblas
