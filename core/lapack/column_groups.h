// Products with a few neighbouring columns, for routines that need both A^H*x and A*f and read the columns
// only once: the second product finds them in the cache.
#pragma once

#include <algorithm>

#include "common/vectors.h"
#include "core/lapack/serial.h"

namespace ozr::kernel {

// Multiplies a fixed number of neighbouring columns by vectors: `dots` gives the inner product of
// each with x, `add` adds their sum, times a factor each, to y. Both go down the rows once with a
// vector from every column at a time, and finish the rows that do not fill a vector one by one.
// `ColumnGroup` picks the vector length and passes the call on. `sums` and `factors` have `width`
// elements.
template <class T, int bytes>
struct ColumnGroupLoops {
  using R = real_t<T>;
  static constexpr int width = is_complex<T> ? 4 : 8;

  static void dots(int64_t rows, const T* a, int64_t lda, const T* x, T* sums) {
    Order exchanged;
    exchange(exchanged);
    int64_t r = 0;
    // For conj(a) * x, `straight` collects re*re and im*im, `crossed` re*im and im*re. With a =
    // 1+2i and x = 3+4i these are 3, 8 and 4, 6, which give 11-2i.
    Pack straight[width] = {}, crossed[width] = {};
    for (; r + lanes <= rows; r += lanes) {
      const Pack xs = at(x + r);
      for (int c = 0; c < width; ++c) straight[c] += at(a + r + c * lda) * xs;
      if constexpr (is_complex<T>) {
        const Pack xt = __builtin_shuffle(xs, exchanged);
        for (int c = 0; c < width; ++c) crossed[c] += at(a + r + c * lda) * xt;
      }
    }
    for (int c = 0; c < width; ++c) {
      T sum = 0;
      if constexpr (is_complex<T>)
        for (int64_t l = 0; l < lanes; ++l)
          sum += T(straight[c][2 * l] + straight[c][2 * l + 1], crossed[c][2 * l] - crossed[c][2 * l + 1]);
      else
        for (int64_t l = 0; l < lanes; ++l) sum += straight[c][l];
      // With fewer rows than lanes this loop does everything; with none the sums are 0.
      for (int64_t i = r; i < rows; ++i) sum += conjugate(a[i + c * lda]) * x[i];
      sums[c] = sum;
    }
  }

  static void add(int64_t rows, const T* a, int64_t lda, const T* factors, T* y) {
    T f[width];
    // Local copies, which the stores to y cannot change.
    for (int c = 0; c < width; ++c) f[c] = factors[c];
    Order exchanged;
    exchange(exchanged);
    int64_t r = 0;
    for (; r + lanes <= rows; r += lanes) {
      Pack sum = at(y + r);
      if constexpr (is_complex<T>) {
        Pack imaginary = {}, sign;
        // Times i*f.imag(), an element's parts change places and the new real part changes its
        // sign. That is done once for the sum of all columns, not for each of them.
        for (int64_t l = 0; l < 2 * lanes; ++l) sign[l] = l % 2 ? 1 : -1;
        for (int c = 0; c < width; ++c) {
          const Pack column = at(a + r + c * lda);
          sum += column * f[c].real();
          imaginary += column * f[c].imag();
        }
        sum += sign * __builtin_shuffle(imaginary, exchanged);
      } else {
        for (int c = 0; c < width; ++c) sum += at(a + r + c * lda) * f[c];
      }
      vector_at<bytes>(reinterpret_cast<R*>(y + r)) = sum;
    }
    for (; r < rows; ++r)
      for (int c = 0; c < width; ++c) y[r] += a[r + c * lda] * f[c];
  }

 private:
  // Elements, not real numbers: 32 bytes hold two complex doubles or four real ones.
  static constexpr int64_t lanes = bytes / sizeof(T);
  using Pack = simd::Vector<R, bytes>;
  using Order = simd::Indices<R, bytes>;

  // For __builtin_shuffle: real and imaginary parts change places.
  static constexpr void exchange(Order& order) {
    for (int64_t l = 0; l < bytes / static_cast<int64_t>(sizeof(R)); ++l) order[l] = l ^ 1;
  }
  static Pack at(const T* p) { return vector_at<bytes>(reinterpret_cast<const R*>(p)); }
};

template <class T>
struct ColumnGroup {
  static constexpr int widest = 32;  // wider loads would cross cache lines too often
  // Depends on T alone, so it holds for whichever vector length is picked.
  static constexpr int width = ColumnGroupLoops<T, widest>::width;

  // sums[c] = column c^H * x
  static void dots(int64_t rows, const T* a, int64_t lda, const T* x, T* sums) {
    with_vectors<16, widest>([&]<int bytes> { ColumnGroupLoops<T, bytes>::dots(rows, a, lda, x, sums); });
  }
  // y += A * factors
  static void add(int64_t rows, const T* a, int64_t lda, const T* factors, T* y) {
    with_vectors<16, widest>([&]<int bytes> { ColumnGroupLoops<T, bytes>::add(rows, a, lda, factors, y); });
  }
};

}  // namespace ozr::kernel
