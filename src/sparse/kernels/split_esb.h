// The split ESB layout of a square matrix, and the kernels that solve, sweep and multiply on it.
//
// The rows of a task are cut into slices of eight. What a slice holds on one side of the diagonal is split in two. The
// outer entries read rows of other slices, and are summed for all eight rows at once. The rest goes row by row: entries
// of the slice's own block, which must wait for the rows before them, and those that only a few long rows have.
#pragma once

#include <algorithm>
#include <cstdint>

#include "common/builds.h"
#include "common/vectors.h"
#include "sparse/kernels/row_products.h"
#include "sparse/kernels/sorted_pattern.h"
#include "spblas/cells.h"

namespace ozr::sparse::split_esb {

inline constexpr int height = 8;

// Of rows, columns and positions, whatever the matrix has: narrow ones are half the memory to read. A matrix that needs
// wide ones is not laid out like this.
using Index = int32_t;

// The entries on one side of the diagonal. Columns count from 0.
template <class T>
struct Half {
  // Entry j of row r of slice g is at height * (outer_ptr[g] + j) + r. Short rows are filled up with zeros in their own
  // column, which no outer entry has.
  const Index* outer_ptr;
  const Index* outer_col;
  const T* outer_val;
  // The rest, in compressed rows.
  const Index* block_ptr;
  const Index* block_col;
  const T* block_val;
};

struct Slice {
  int64_t number, first_row;
  int rows;
};

// Consecutive rows, in consecutive slices.
struct Task {
  Index first_row, rows, first_slice;

  int64_t slices() const { return (int64_t{rows} + height - 1) / height; }
  Slice slice(int64_t k) const {
    return {first_slice + k, first_row + k * height, static_cast<int>(std::min<int64_t>(height, rows - k * height))};
  }
};

// What an entry of a row is multiplied with. Among the `true_entries` padding, in the row's own column, meets zeros.
template <bool true_entries, class T>
OZR_INLINE const T& partner(const T* x, Index column, int64_t row) {
  static constexpr T zero{};
  return true_entries && column == row ? zero : x[column];
}

// The two or one complex numbers of a vector, each from its own column.
template <bool true_entries, class T>
OZR_INLINE auto numbers_at(const T* x, const Index* column, int64_t row) {
  using Cell = simd::Vector<real_t<T>, 16>;
  const T& first = partner<true_entries>(x, column[0], row);
  if constexpr (sizeof(T) == 16) return Cell(vector_at<16>(reinterpret_cast<const double*>(&first)));
  else
    return Cell(simd::Vector<double, 16>{spblas::parts_together(first),
                                         spblas::parts_together(partner<true_entries>(x, column[1], row + 1))});
}

// Stores what such a load may read soon. That would have to wait for parts that are stored one by one.
template <class T>
OZR_INLINE void put(T& to, T value) {
  if constexpr (is_complex<T>)
    vector_at<sizeof(T)>(reinterpret_cast<real_t<T>*>(&to)) =
        simd::Vector<real_t<T>, sizeof(T)>{value.real(), value.imag()};
  else to = value;
}

// The sums of a slice whose padding has met an infinity or NaN, made alike, or the last bits would tell. A Slice that
// is handed on would lie in memory in the loops, too.
template <bool Backward, class T>
void add_true_entries(Half<T> half, int64_t slice, int64_t first_row, const T* x, T (&sums)[height]);

// A walk reads the columns of a slice in its own direction, so that it passes through memory in one stream.
template <bool Backward, bool true_entries = false, class T>
OZR_INLINE void add_outer(const Half<T>& half, Slice slice, const T* x, T (&sums)[height]) {
  const int64_t first = half.outer_ptr[slice.number], last = half.outer_ptr[slice.number + 1] - 1;
  T found[height]{}, all{};
  for (int64_t j = 0; j <= last - first; ++j) {
    const int64_t at = height * (Backward ? last - j : first + j);
#pragma GCC unroll 8
    for (int r = 0; r < height; ++r) {
      found[r] += half.outer_val[at + r] * partner<true_entries>(x, half.outer_col[at + r], slice.first_row + r);
      // Eight floats cost more to bring together in a vector than they save there.
      if constexpr (std::is_same_v<T, float>) asm("" : "+x"(found[r]));
    }
  }
  for (int r = 0; r < height; ++r) all += found[r];
  if (!true_entries && all != all) [[unlikely]]
    return add_true_entries<Backward>(half, slice.number, slice.first_row, x, sums);
  for (int r = 0; r < height; ++r) sums[r] += found[r];
}

// The same for complex numbers, in vectors. The real and the imaginary parts times x are added up apart, so that only
// the sums need their parts exchanged.
template <bool Backward, bool true_entries = false, class T>
requires is_complex<T> OZR_INLINE void add_outer(const Half<T>& half, Slice slice, const T* x, T (&sums)[height]) {
  using R = real_t<T>;
  using Cell = simd::Vector<R, 16>;
  constexpr int elements = 16 / sizeof(T), cells = height / elements, together = 4;  // of both sums, for the registers
  const int64_t first = half.outer_ptr[slice.number], last = half.outer_ptr[slice.number + 1] - 1;
  if (last < first) return;
  Cell found[cells], all{};
  for (int top = 0; top < cells; top += together) {
    Cell real[together]{}, imaginary[together]{};
    for (int64_t j = 0; j <= last - first; ++j) {
      const int64_t at = height * (Backward ? last - j : first + j) + top * elements;
#pragma GCC unroll 4
      for (int c = 0; c < together; ++c) {
        const Cell values = vector_at<16>(reinterpret_cast<const R*>(half.outer_val + at + c * elements));
        const int64_t r = (top + c) * elements;
        const Cell xs = numbers_at<true_entries>(x, half.outer_col + at + c * elements, slice.first_row + r);
        real[c] += simd::shuffle(values, values, [](int l) { return l & ~1; }) * xs;
        imaginary[c] += simd::shuffle(values, values, [](int l) { return l | 1; }) * xs;
      }
    }
    for (int c = 0; c < together; ++c) {
      const Cell crossed = spblas::swap_parts(imaginary[c]);
      all += found[top + c] =
          simd::shuffle(real[c] - crossed, real[c] + crossed, [](int l) { return l & 1 ? 2 * elements + l : l; });
    }
  }
  R sum = 0;
  for (int l = 0; l < 2 * elements; ++l) sum += all[l];
  if (!true_entries && sum != sum) [[unlikely]]
    return add_true_entries<Backward>(half, slice.number, slice.first_row, x, sums);
  for (int c = 0; c < cells; ++c) vector_at<16>(reinterpret_cast<R*>(sums + c * elements)) += found[c];
}

template <bool Backward, class T>
OZR_HOT void add_true_entries(Half<T> half, int64_t slice, int64_t first_row, const T* x, T (&sums)[height]) {
  add_outer<Backward, true>(half, {slice, first_row, height}, x, sums);
}

// What the other entries give to a row.
template <class T>
OZR_INLINE T block_sum(const Half<T>& half, int64_t row, const T* x) {
  T sum{};
  for (int64_t k = half.block_ptr[row], end = half.block_ptr[row + 1]; k < end; ++k) {
    sum += half.block_val[k] * x[half.block_col[k]];
    asm("");  // keeps the loop out of vectors: a row has few entries here
  }
  return sum;
}

// The product of x with all entries of the slice on one side.
template <class T>
OZR_INLINE void add_side(const Half<T>& half, Slice slice, const T* x, T (&sums)[height]) {
  add_outer<false>(half, slice, x, sums);
  for (int r = 0; r < slice.rows; ++r) sums[r] += block_sum(half, slice.first_row + r, x);
}

// (D + side) y = alpha b.
template <class T>
struct Substitution {
  T alpha;
  const T* b;
  const T* inv_diag;  // null: ones
  T* y;
  T* side_product = nullptr;  // if wanted: side times y
};

template <Side S, class T>
OZR_HOT void substitute(Half<T> half, Task task, Substitution<T> s) {
  constexpr bool backward = S == Side::upper;
  const bool scaled = s.alpha != T(1);
  const int64_t slices = task.slices();
  for (int64_t k = 0; k < slices; ++k) {
    const Slice slice = task.slice(backward ? slices - 1 - k : k);
    T outer[height]{};
    add_outer<backward>(half, slice, s.y, outer);
    for (int step = 0; step < slice.rows; ++step) {
      const int r = backward ? slice.rows - 1 - step : step;
      const int64_t row = slice.first_row + r;
      const T inner = block_sum(half, row, s.y);
      const T rest = (scaled ? s.alpha * s.b[row] : s.b[row]) - outer[r] - inner;
      put(s.y[row], s.inv_diag ? rest * s.inv_diag[row] : rest);
      if (s.side_product) s.side_product[row] = outer[r] + inner;
    }
  }
}

// The first half of a Gauss-Seidel step: (D + L) x' = b - U alpha x, in place. With alpha 0 the old x is not read.
template <class T>
struct ForwardSweep {
  T alpha;
  const T* b;
  const T* inv_diag;
  T* x;
  T* backward_rhs;  // gets b - L x'
};

template <class T>
OZR_HOT void sweep_forward(Half<T> lower, Half<T> upper, Task task, ForwardSweep<T> s) {
  for (int64_t k = 0; k < task.slices(); ++k) {
    const Slice slice = task.slice(k);
    T old[height]{}, outer[height]{};
    if (s.alpha != T(0)) add_side(upper, slice, s.x, old);
    add_outer<false>(lower, slice, s.x, outer);
    for (int r = 0; r < slice.rows; ++r) {
      const int64_t row = slice.first_row + r;
      const T inner = block_sum(lower, row, s.x), rest = s.b[row] - outer[r];
      s.backward_rhs[row] = rest - inner;
      put(s.x[row], (rest - s.alpha * old[r] - inner) * s.inv_diag[row]);
    }
  }
}

// y = (D + the named sides) x, or y plus that.
template <class T>
struct Product {
  bool lower, upper, add;
  const T* diag;
  const T* x;
  T* y;
};

// Gives the task's share of the dot product of x, conjugated, with the new y.
template <class T>
OZR_HOT Sum<T> multiply(Half<T> lower, Half<T> upper, Task task, Product<T> p) {
  Sum<T> dot = 0;
  for (int64_t k = 0; k < task.slices(); ++k) {
    const Slice slice = task.slice(k);
    T sums[height]{}, part{};
    if (p.lower) add_side(lower, slice, p.x, sums);
    if (p.upper) add_side(upper, slice, p.x, sums);
    for (int r = 0; r < slice.rows; ++r) {
      const int64_t row = slice.first_row + r;
      const T sum = sums[r] + p.diag[row] * p.x[row];
      p.y[row] = p.add ? p.y[row] + sum : sum;
      part += conjugate(p.x[row]) * p.y[row];
    }
    dot += Sum<T>(part);
  }
  return dot;
}

}  // namespace ozr::sparse::split_esb
