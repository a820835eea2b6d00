// Serial products of some compressed rows, of elements or of blocks, with a vector.
#pragma once

#include "common/builds.h"
#include "common/splits.h"
#include "core/sparse/matrix.h"
#include "sparse/kernels/block_sums.h"
#include "spblas/block_sums.h"

namespace ozr::sparse {

// Adds up the terms of a dot product: millions of them in single precision would lose most digits.
template <class T>
using Sum = std::conditional_t<is_complex<T>, cdouble, double>;

// y := alpha A x + beta y
template <class T>
struct VectorProduct {
  T alpha, beta;
  const T* x;
  T* y;
  bool with_dot = false;  // kernels then return their rows' share of x^H y

  template <int bytes, bool apart>
  void store(int64_t i, const spblas::Products<T, bytes, apart>& sum,
             const typename spblas::Products<T, bytes, apart>::Factor& factor) const {
    using C = spblas::Cells<T, bytes>;
    auto value = sum.total(factor);
    if (spblas::is_rare(beta != T(0))) value += C::times(beta, C::load(y[i]));
    C::store(y[i], value);
  }
  void store(int64_t i, T sum) const { y[i] = beta == T(0) ? alpha * sum : alpha * sum + beta * y[i]; }
};

// Asks for the part of an array that is read some hundred entries later: the processor's own guess starts anew at every
// page. The address may lie past the end.
template <class E>
OZR_INLINE void fetch_ahead(const E* now) {
  asm volatile("prefetcht0 2048(%0)" : : "r"(now));
}

using spblas::RowSum;

// Block size 1, three arrays.
template <class T, class I>
OZR_INLINE Sum<T> multiply_rows(const Rows<T, I> a, Range rows, const VectorProduct<T> p) {
  const T* const x = p.x - a.base;
  const typename RowSum<T>::Factor factor(p.alpha, spblas::Conjugation<T>());
  Sum<T> dot = 0;
  if (rows.empty()) return dot;  // it may lie behind the last row, which has no start
  for (int64_t i = rows.first, k = a.first(i); i < rows.end(); ++i) {
    const int64_t end = a.end(i);
    if (k >= end) {
      p.store(i, T(0));
      if (p.with_dot) dot += Sum<T>(conjugate(p.x[i]) * p.y[i]);
      continue;
    }
    RowSum<T> even, odd;
    const auto add = [&](RowSum<T> & sum, int64_t at) __attribute__((always_inline)) {
      sum.add(a.values[at], spblas::Conjugation<T>(), x[a.col_index[at]]);
    };
    fetch_ahead(a.col_index + k);
    for (; k + 4 <= end; k += 4) {
      fetch_ahead(a.values + k);
      add(even, k);
      add(odd, k + 1);
      add(even, k + 2);
      add(odd, k + 3);
    }
    // Rows are of any length: without these hints the compiler takes what is left over for rare, and puts it far away.
    if (__builtin_expect_with_probability(k + 2 <= end, true, 0.5)) {
      add(even, k);
      add(odd, k + 1);
      k += 2;
    }
    if (__builtin_expect_with_probability(k < end, true, 0.5)) add(even, k++);
    even.add(odd);
    p.store(i, even, factor);
    if (p.with_dot) dot += Sum<T>(conjugate(p.x[i]) * p.y[i]);
  }
  return dot;
}

template <int Size, bool by_rows, class T, class I>
OZR_INLINE void multiply_complex_rows(const Rows<T, I> a, Range rows, const VectorProduct<T> p) {
  for (int64_t i = rows.first; i < rows.end(); ++i) {
    const auto column = [&](int64_t k) __attribute__((always_inline)) {
      for (int e = 0; e < Size * Size; e += 64 / sizeof(T)) fetch_ahead(a.values + k * Size * Size + e);
      return a.column(k);
    };
    spblas::add_blocks(
        {a.first(i), a.end(i) - a.first(i)}, Size, by_rows, a.values, p.x, column, p.alpha,
        spblas::Conjugation<T>(), [&](int64_t r, T sum) __attribute__((always_inline)) {
          T& to = p.y[i * Size + r];
          to = p.beta == T(0) ? sum : sum + p.beta * to;
        });
  }
}

// Whole blocks at a time, with the sums of a block row in registers.
template <int Size, bool by_rows, class T, class I>
[[gnu::noinline]] void multiply_small_blocks(const Rows<T, I>& matrix, Range rows, const VectorProduct<T> p) {
  const Rows<T, I> a = matrix;
  if constexpr (is_complex<T>) return with_vectors<32>([&]<int> { multiply_complex_rows<Size, by_rows>(a, rows, p); });
  for (int64_t i = rows.first; i < rows.end(); ++i) {
    T minus[Size] = {};
    for (int64_t k = a.first(i), end = a.end(i); k < end; ++k) {
      const T* const block = a.values + k * Size * Size;
      for (int e = 0; e < Size * Size; e += 64 / sizeof(T)) fetch_ahead(block + e);
      subtract_block<Size>(Size, by_rows, block, p.x + a.column(k) * Size, minus);
    }
    for (int r = 0; r < Size; ++r) p.store(i * Size + r, T(0) - minus[r]);
  }
}

// Any size: the same, for some rows of the blocks at a time.
template <class T, class I>
void multiply_large_blocks(const Rows<T, I>& a, Range rows, const VectorProduct<T> p) {
  constexpr int64_t most = 64;
  const int64_t size = a.block_size;
  for (int64_t i = rows.first; i < rows.end(); ++i)
    for (int64_t top = 0; top < size; top += most) {
      const int64_t height = std::min(most, size - top);
      T sums[most] = {};
      for (int64_t k = a.first(i); k < a.end(i); ++k) {
        const T *const block = a.block(k), *const x = p.x + a.column(k) * size;
        if (a.block_layout == 0) {
          for (int64_t r = 0; r < height; ++r) {
            T sum = 0;
            for (int64_t c = 0; c < size; ++c) sum += block[(top + r) * size + c] * x[c];
            sums[r] += sum;
          }
        } else {
          for (int64_t c = 0; c < size; ++c)
            for (int64_t r = 0; r < height; ++r) sums[r] += block[top + r + c * size] * x[c];
        }
      }
      for (int64_t r = 0; r < height; ++r) p.store(i * size + top + r, sums[r]);
    }
}

template <class T, class I>
void multiply_blocks(const Rows<T, I>& a, Range rows, const VectorProduct<T>& p) {
  if (is_complex<T> && vector_bytes() == 16) return multiply_large_blocks(a, rows, p);
  with_constant_size(a.block_size, [&](auto size) {
    if constexpr (size < 2 || size == 7) multiply_large_blocks(a, rows, p);  // 1 and 7 are rare
    else if (a.block_layout == 0) multiply_small_blocks<size, true>(a, rows, p);
    else multiply_small_blocks<size, false>(a, rows, p);
  });
}

}  // namespace ozr::sparse
