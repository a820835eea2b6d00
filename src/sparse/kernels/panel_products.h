// Serial products of some compressed rows with a dense matrix.
#pragma once

#include "sparse/kernels/slice_products.h"

namespace ozr::sparse {

// Y := alpha A X + beta Y
template <class T>
struct PanelProduct : VectorProduct<T> {
  int64_t columns, ldx, ldy;
  bool fetches = true;  // asks for rows of X ahead of time, which costs more than all else where they are near
};

// sum += factor * v, where v holds elements of type T. The factor is read part by part: a complex copy of it would go
// through the stack.
template <class T, class V>
OZR_INLINE void add_multiple(V& sum, const T& factor, const V& v) {
  const auto* const parts = reinterpret_cast<const real_t<T>*>(&factor);
  sum += parts[0] * v;
  if constexpr (is_complex<T>) sum += parts[1] * spblas::times_i(v);
}

template <class T, class V>
OZR_INLINE void add_multiple_at(V& sum, const T& factor, const T* from) {
  const V v = vector_at<sizeof(V)>(reinterpret_cast<const real_t<T>*>(from));
  add_multiple(sum, factor, v);
}

// Operands by rows: `count` vectors of the rows of Y in block row i, from column `first` on. The last one is moved back
// to end with the row, and then overlaps the one before it.
template <int bytes, int count, bool blocks, class T, class I>
OZR_INLINE void multiply_tile(const Rows<T, I>& a, int64_t i, int64_t first, const PanelProduct<T>& p) {
  using R = real_t<T>;
  using V = simd::Vector<R, bytes>;
  constexpr int64_t each = bytes / sizeof(T), ahead = blocks ? 4 : 12;
  const int64_t size = blocks ? a.block_size : 1, last = std::min((count - 1) * each, p.columns - each - first);
  const int64_t end = a.end(i), last_entry = a.end(a.rows - 1) - 1;
  const auto at = [&](auto* row, int q) { return row + (q == count - 1 ? last : q * each); };
  // The imaginary parts of complex factors have sums of their own, whose parts change places at the end.
  for (int64_t r = 0; r < size; ++r) {
    V sums[count] = {}, crossed[count] = {};
    // Written within the loop this takes up to an eighth longer for complex numbers.
    const auto add_entry = [&](int64_t k) __attribute__((always_inline)) {
      if (blocks || p.fetches) {
        const T* const soon = p.x + (a.column(std::min(k + ahead, last_entry)) * size + r) * p.ldx + first;
        for (int64_t e = 0; e < count * each; e += 64 / sizeof(T)) __builtin_prefetch(soon + e);
        __builtin_prefetch(soon + last + each - 1);
      }
      const T* from = p.x + a.column(k) * size * p.ldx + first;
      for (int64_t c = 0; c < size; ++c, from += p.ldx) {
        const R* const value = reinterpret_cast<const R*>(blocks ? &a.block(k)[a.in_block(r, c)] : &a.values[k]);
#pragma GCC unroll 16
        for (int q = 0; q < count; ++q) {
          const V x = vector_at<bytes>(reinterpret_cast<const R*>(at(from, q)));
          sums[q] += value[0] * x;
          if constexpr (is_complex<T>) crossed[q] += value[1] * x;
        }
      }
    };
    for (int64_t k = a.first(i); k < end; ++k) add_entry(k);
    if constexpr (is_complex<T>)
      for (int q = 0; q < count; ++q) sums[q] += spblas::times_i(crossed[q]);
    T* const to = p.y + (i * size + r) * p.ldy + first;
    V results[count] = {};
#pragma GCC unroll 16
    for (int q = 0; q < count; ++q) {
      add_multiple(results[q], p.alpha, sums[q]);
      if (p.beta != T(0)) add_multiple_at(results[q], p.beta, at(to, q));
    }
#pragma GCC unroll 16
    for (int q = 0; q < count; ++q) vector_at<bytes>(reinterpret_cast<R*>(at(to, q))) = results[q];
  }
}

// Blocks with `count` columns by rows, without vectors.
template <int count, class T, class I>
void multiply_few_columns(const Rows<T, I> a, Range rows, const PanelProduct<T> p) {
  const int64_t size = a.block_size;
  const typename RowSum<T>::Factor factor(p.alpha, spblas::Conjugation<T>());
  for (int64_t i = rows.first; i < rows.end(); ++i)
    for (int64_t r = 0; r < size; ++r) {
      RowSum<T> sums[count];
      for (int64_t k = a.first(i), end = a.end(i); k < end; ++k) {
        const T* x = p.x + a.column(k) * size * p.ldx;
        for (int64_t c = 0; c < size; ++c, x += p.ldx)
          for (int q = 0; q < count; ++q) sums[q].add(a.block(k)[a.in_block(r, c)], spblas::Conjugation<T>(), x[q]);
      }
      for (int q = 0; q < count; ++q) p.store((i * size + r) * p.ldy + q, sums[q], factor);
    }
}

// Rows of Y are at least as long as a vector. Tiles are about equally wide, so that vectors that overlap are in the
// same one.
template <int bytes, bool blocks, class T, class I>
void multiply_panel_by_rows(const Rows<T, I> a, Range rows, const PanelProduct<T> p) {
  constexpr int64_t each = bytes / sizeof(T);
  constexpr int most = 6;
  const int64_t vectors = (p.columns + each - 1) / each, tiles = (vectors + most - 1) / most;
  const int64_t narrow = vectors / tiles, wide_tiles = vectors % tiles;
  const int64_t run = tiles == 1 ? rows.count : 1;  // rows that one tile goes through before the next
  for (int64_t top = rows.first; top < rows.end(); top += run)
    for (int64_t tile = 0, first = 0; tile < tiles; ++tile) {
      const int64_t width = narrow + (tile < wide_tiles), end = std::min(top + run, rows.end());
      with_constant_size<most>(width, [&](auto count) {
        if constexpr (count > 0)
          for (int64_t i = top; i < end; ++i) multiply_tile<bytes, count, blocks>(a, i, first, p);
      });
      first += width * each;
    }
}

}  // namespace ozr::sparse
