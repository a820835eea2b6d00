// Serial products of a matrix in slices of 8 rows with a vector. A slice is a run of steps; a step has one value for
// each of its rows, zero where the row has none.
//
//   ESB   step k holds the k-th entry of every row, and has 8 columns
//   DIA   a step is a piece of a diagonal, and has the column of its first row, from -7 on; they ascend in a slice
#pragma once

#include <algorithm>
#include <cstring>
#include <optional>

#include "common/vectors.h"
#include "sparse/kernels/row_products.h"
#include "spblas/cells.h"

namespace ozr::sparse {

enum class SliceLayout { esb, dia };
inline constexpr int slice_height = 8;
constexpr int columns_of_step(SliceLayout layout) { return layout == SliceLayout::esb ? slice_height : 1; }

// Whatever the matrix has: narrow ones are half the memory to read.
using SliceIndex = int32_t;

template <class T>
struct SliceArrays {
  const int64_t* start;       // the first step of each slice, and their number
  const SliceIndex* columns;  // from 0
  const T* values;
  const SliceIndex* order;  // of the rows; null: they follow each other
  bool conjugated;          // the product takes the conjugates of the values
};

template <int distance = 1, class V>
OZR_INLINE bool lanes_add_up_to_nan(const V& v) {
  if constexpr (distance * sizeof v[0] == sizeof v) return v[0] != v[0];
  else return lanes_add_up_to_nan<2 * distance>(v + simd::shuffle(v, v, [](int l) { return l ^ distance; }));
}

// The parts of x[columns[0]], x[columns[1]], ... Single loads: gather instructions are slower on many processors.
template <class V, class T>
OZR_INLINE V gather(const T* x, const SliceIndex* columns) {
  return [&]<int... l>(std::integer_sequence<int, l...>) __attribute__((always_inline)) {
    constexpr int parts = is_complex<T> ? 2 : 1;
    return V{reinterpret_cast<const real_t<T>*>(x + columns[l / parts])[l % parts]...};
  }
  (std::make_integer_sequence<int, sizeof(V) / sizeof(real_t<T>)>());
}

// An operand with zeros beyond its ends, for the diagonals that reach past one.
template <class T>
class Prolonged {
 public:
  Prolonged(const T* x, int64_t size) : x_(x), last_inside_(size - slice_height) {
    std::memset(first_, 0, past * sizeof(T));
    std::memcpy(first_ + past * parts, x, slice_height * sizeof(T));
    std::memcpy(last_, x + last_inside_, slice_height * sizeof(T));
    std::memset(last_ + slice_height * parts, 0, past * sizeof(T));
  }
  // 8 elements.
  const real_t<T>* from(int64_t column) const {
    return column < 0              ? first_ + (past + column) * parts
           : column > last_inside_ ? last_ + (column - last_inside_) * parts
                                   : reinterpret_cast<const real_t<T>*>(x_ + column);
  }

 private:
  static constexpr int past = slice_height - 1, parts = is_complex<T> ? 2 : 1;
  const T* x_;
  int64_t last_inside_;
  real_t<T> first_[(past + slice_height) * parts], last_[(slice_height + past) * parts];
};

// The 8 rows of a slice in a few vectors.
template <class T, int widest>
using SliceCells = spblas::Cells<T, std::min<int>(widest, slice_height * sizeof(T))>;

// The sums of one slice. False if one is not a number: padding may have met an infinity of x that no entry meets.
template <int widest, SliceLayout layout, class T>
OZR_INLINE bool sum_slice(const SliceArrays<T>& a, int64_t slice, const T* x, int64_t size,
                          const std::optional<Prolonged<T>>& prolonged, typename SliceCells<T, widest>::Cell* sums) {
  using R = real_t<T>;
  using V = typename SliceCells<T, widest>::Cell;
  constexpr int bytes = sizeof(V), each = bytes / sizeof(T), pieces = slice_height / each;
  V straight[pieces] = {}, crossed[pieces] = {};
  const auto add_step = [&](int64_t k, auto part_of_x) __attribute__((always_inline)) {
    const T* const values = a.values + k * slice_height;
    for (int e = 0; e < slice_height; e += 64 / sizeof(T)) fetch_ahead(values + e);
#pragma GCC unroll 8
    for (int q = 0; q < pieces; ++q) {
      const V from = part_of_x(q * each), v = vector_at<bytes>(reinterpret_cast<const R*>(values + q * each));
      straight[q] += v * from;
      if constexpr (is_complex<T>) crossed[q] += v * spblas::swap_parts(from);
    }
  };
  const int64_t first = a.start[slice], end = a.start[slice + 1];
  if constexpr (layout == SliceLayout::esb) {
    for (int64_t k = first; k < end; ++k) {
      const SliceIndex* const columns = a.columns + k * slice_height;
      fetch_ahead(columns);
      add_step(
          k, [&](int e) __attribute__((always_inline)) { return gather<V>(x, columns + e); });
    }
  } else {
    const auto add_diagonal = [&](int64_t k, const R* from) __attribute__((always_inline)) {
      add_step(
          k, [&](int e) __attribute__((always_inline))->V {
            return vector_at<bytes>(from + e * int(sizeof(T) / sizeof(R)));
          });
    };
    if (first == end || (a.columns[first] >= 0 && int64_t{a.columns[end - 1]} + slice_height <= size)) {
      for (int64_t k = first; k < end; ++k) add_diagonal(k, reinterpret_cast<const R*>(x + a.columns[k]));
    } else {
      for (int64_t k = first; k < end; ++k) add_diagonal(k, prolonged->from(a.columns[k]));
    }
  }
  V all = {};
#pragma GCC unroll 8
  for (int q = 0; q < pieces; ++q) {
    V sum = straight[q];
    if constexpr (is_complex<T>) {
      constexpr int lanes = 2 * each;
      const V by_real = simd::shuffle(sum, crossed[q], [](int l) { return l & 1 ? lanes + l - 1 : l; });
      const V by_imaginary = simd::shuffle(-sum, crossed[q], [](int l) { return l & 1 ? lanes + l : l + 1; });
      sum = a.conjugated ? by_real - by_imaginary : by_real + by_imaginary;
    }
    sums[q] = sum;
    all += sum;
  }
  return !lanes_add_up_to_nan(all);
}

// Row r of a slice times x, by its true entries alone. `pattern` tells these; by now its values may be newer than ours.
template <SliceLayout layout, class T>
T sum_true_entries(const SliceArrays<T>& a, const Rows<T, AnyIndex>& pattern, int64_t slice, int r, int64_t row,
                   const T* x) {
  const int64_t first = a.start[slice];
  const auto term = [&](int64_t step, int64_t column) {
    const T value = a.values[step * slice_height + r];
    return (a.conjugated ? conjugate(value) : value) * x[column];
  };
  T sum = 0;
  if constexpr (layout == SliceLayout::esb) {
    const int64_t end = first + pattern.end(row) - pattern.first(row);
    for (int64_t k = first; k < end && sum == sum; ++k) sum += term(k, a.columns[k * slice_height + r]);
  } else {
    const auto has = [&](int64_t column) {
      int64_t k = pattern.first(row);
      while (k < pattern.end(row) && pattern.column(k) != column) ++k;
      return k < pattern.end(row);
    };
    for (int64_t k = first; k < a.start[slice + 1]; ++k) {
      const int64_t column = int64_t{a.columns[k]} + r;
      if (column < 0 || column >= pattern.cols) continue;
      const T product = term(k, column);
      if (product == product) sum += product;
      else if (has(column)) return product;
    }
  }
  return sum;
}

// A slice row by row. It gets copies: what others know the address of is read again after each store.
template <SliceLayout layout, class T>
[[gnu::noinline]] Sum<T> multiply_slice_by_rows(const SliceArrays<T> a, const Rows<T, AnyIndex>& pattern, int64_t s,
                                                const VectorProduct<T> p) {
  Sum<T> dot = 0;
  const int64_t top = s * slice_height, height = std::min<int64_t>(slice_height, pattern.rows - top);
  for (int r = 0; r < height; ++r) {
    const int64_t row = a.order ? a.order[top + r] : top + r;
    p.store(row, sum_true_entries<layout>(a, pattern, s, r, row, p.x));
    if (p.with_dot) dot += Sum<T>(conjugate(p.x[row]) * p.y[row]);
  }
  return dot;
}

// Those with a doubtful sum go by rows, and one with few.
template <int bytes, SliceLayout layout, bool with_dot, class T>
Sum<T> multiply_slices(const SliceArrays<T> a, const Rows<T, AnyIndex>& pattern, Range slices,
                       const VectorProduct<T> p) {
  const int64_t rows = pattern.rows, columns = pattern.cols;
  Sum<T> dot = 0, dots[slice_height] = {};  // one for each row of a slice, so that none waits for the one before
  std::optional<Prolonged<T>> prolonged;
  if constexpr (layout == SliceLayout::dia) prolonged.emplace(p.x, columns);
  using C = SliceCells<T, bytes>;
  constexpr int pieces = slice_height / C::elements;
  for (int64_t s = slices.first; s < slices.end(); ++s) {
    const int64_t top = s * slice_height;
    typename C::Cell sums[pieces];
    if (top + slice_height > rows || !sum_slice<bytes, layout>(a, s, p.x, columns, prolonged, sums)) [[unlikely]] {
      dot += multiply_slice_by_rows<layout>(a, pattern, s, p);
      continue;
    }
    const auto add_dots = [&](auto row_at) __attribute__((always_inline)) {
      for (int r = 0; with_dot && r < slice_height; ++r) dots[r] += Sum<T>(conjugate(p.x[row_at(r)]) * p.y[row_at(r)]);
    };
    if (!a.order) {
      for (int64_t q = 0, r = top; q < pieces; ++q, r += C::elements) {
        auto result = C::times(p.alpha, sums[q]);
        if (p.beta != T(0)) result += C::times(p.beta, C::load(p.y[r]));
        C::store(p.y[r], result);
      }
      add_dots([=](int r) { return top + r; });
      continue;
    }
    const SliceIndex* const order = a.order + top;
    T results[slice_height];
    for (int q = 0; q < pieces; ++q) C::store(results[q * C::elements], C::times(p.alpha, sums[q]));
    if (p.beta != T(0))
      for (int r = 0; r < slice_height; ++r) results[r] += p.beta * p.y[order[r]];
    for (int r = 0; r < slice_height; ++r) p.y[order[r]] = results[r];
    add_dots([=](int r) { return order[r]; });
  }
  for (const Sum<T>& one : dots) dot += one;
  return dot;
}

}  // namespace ozr::sparse
