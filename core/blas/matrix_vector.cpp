// The serial matrix-vector products, general and triangular, small triangular solves, and rank-1 updates. The published
// ones take work memory under a lock, where the threads of a team would queue. They still report wrong arguments.
#include <algorithm>
#include <cmath>
#include <utility>

#include "common/builds.h"
#include "common/caches.h"
#include "common/splits.h"
#include "common/vectors.h"
#include "core/blas/folded.h"
#include "core/blas/kernels.h"
#include "core/blas/pivot.h"
#include "core/blas/short_columns.h"
#include "core/blas/small_multiply.h"
#include "core/common/published.h"
#include "core/service/service.h"

// Declared without parameter types, the published routines share one function type, so trmv, trsv
// and the others can take any of them as `published`.
#define DECLARE(name, op, ret, ...) extern "C" ret name##_(...);
OZR_BLAS_MATRIX_VECTOR(DECLARE)
extern "C" void strsv_(...), dtrsv_(...), ctrsv_(...), ztrsv_(...), csymv_(...), zsymv_(...), zhemv_(...), csyr_(...),
    zsyr_(...), sspr_(...), dspr_(...), cspr_(...), zspr_(...);
// The length goes last, as Fortran passes it for a character argument. The name therefore needs no
// terminating zero.
extern "C" void xerbla_(const char* routine, const int64_t* argument, size_t length);

namespace {

using ozr::vector_at;
using ozr::vector_registers;
using ozr::with_vectors;
using ozr::core::call_published;
using ozr::core::folded;
using ozr::core::lane_sums;
using ozr::core::last_lanes;
using ozr::core::on_column_vectors;
using ozr::simd::Vector;

// The innermost loops see reals only. A complex matrix has twice as many, and two sets of factors or vectors: with the
// real and with the imaginary parts, or with the parts as they are and exchanged.
template <class T>
constexpr int sets = ozr::is_complex<T> ? 2 : 1;
// Eight columns for real elements and four for complex ones, which need two sets of sums or
// factors for each column.
template <class T>
constexpr int wide = 8 / sets<T>;  // columns at once
// All sets together hold 2048 reals: one set of 2048 for real elements, or two of 1024, which are
// 512 complex numbers each.
template <int sets>
constexpr int64_t block = 2048 / sets;  // reals of a column at once

// The vector at `first`, which stays in a register for all sets. The compiler would load it again for each, and twice
// as slowly where it lies across cache lines.
template <int bytes, int sets, class R>
[[gnu::always_inline]] inline Vector<R, bytes> loaded_once(const R* first) {
  Vector<R, bytes> v = vector_at<bytes>(first);
  // The empty statement claims to change v, so the compiler must keep the loaded value in a
  // register and cannot fold the load into each multiplication.
  if constexpr (sets > 1) asm("" : "+v"(v));
  return v;
}

// sums[s] += A * factors[s], for `width` columns. Short columns are mostly their end, so it goes by ever shorter
// vectors.
template <int bytes, int width, int sets, class R>
void add_columns(bool hints, int64_t reals, const R* a, int64_t ld, const R (*factors)[width], R (*sums)[block<sets>],
                 int64_t i = 0) {
  constexpr int64_t lanes = bytes / sizeof(R);
  R f[sets][width];  // a copy, which no store can change
  for (int s = 0; s < sets; ++s)
    for (int c = 0; c < width; ++c) f[s][c] = factors[s][c];
  // Hints run 1024 bytes ahead, or one column ahead where columns are shorter than that.
  const int64_t ahead = std::min<int64_t>(1024 / sizeof(R), reals);
  for (; i + lanes <= reals; i += lanes) {
    // With 1000 floats in a column, 256 ahead of i = 800 is 1056, past the end. The hint then goes
    // to element 56 of the column `width` places further on, which the next call will read.
    const int64_t soon = i + ahead < reals ? i + ahead : i + ahead - reals + width * ld;  // on into the next columns
    // One hint for each cache line of 64 bytes is enough.
    if (hints && i * sizeof(R) % 64 == 0)
      for (int c = 0; c < width; ++c) __builtin_prefetch(a + soon + c * ld);
    Vector<R, bytes> sum[sets];
    // The sums stay in registers over all `width` columns, so they are loaded and stored once for
    // that many products.
    for (int s = 0; s < sets; ++s) sum[s] = vector_at<bytes>(sums[s] + i);
    for (int c = 0; c < width; ++c) {
      const Vector<R, bytes> ac = loaded_once<bytes, sets>(a + i + c * ld);
      for (int s = 0; s < sets; ++s) sum[s] += ac * f[s][c];
    }
    for (int s = 0; s < sets; ++s) vector_at<bytes>(sums[s] + i) = sum[s];
  }
  // The narrower call goes on at i, so nothing is added twice. With vectors of 64 bytes, 29 floats
  // go as 16 + 8 + 4, and the loop below adds the last one. Only the 16-byte version reaches that
  // loop.
  if constexpr (bytes > 16) return add_columns<bytes / 2, width, sets>(false, reals, a, ld, factors, sums, i);
  for (; i < reals; ++i)
    for (int s = 0; s < sets; ++s)
      for (int c = 0; c < width; ++c) sums[s][i] += a[i + c * ld] * factors[s][c];
}

// products[s][c] = sum[s][c] + the reals from i on of column c times x[s], the elements with even and with odd places
// apart. Short columns are mostly such an end, so it goes by ever shorter vectors.
template <int bytes, int width, int sets, class R>
void multiply_ends(int64_t i, int64_t reals, const R* a, int64_t ld, const R (*x)[block<sets>],
                   const Vector<R, bytes> (&sum)[sets][width], R (*products)[width][2]) {
  // Half the lanes of the incoming sums. Fewer reals than the whole vector has are left on entry,
  // and fewer than `lanes` after this step, so each level needs at most one vector.
  constexpr int64_t lanes = bytes / sizeof(R) / 2;
  if constexpr (lanes >= 2) {
    Vector<R, bytes / 2> rest[sets][width];
    // Halving keeps even and odd places apart, because the narrower vector still has an even
    // number of lanes.
    for (int s = 0; s < sets; ++s)
      for (int c = 0; c < width; ++c) rest[s][c] = folded<bytes, R>(sum[s][c]);
    if (i + lanes <= reals) {
      for (int c = 0; c < width; ++c) {
        const Vector<R, bytes / 2> ac = loaded_once<bytes / 2, sets>(a + i + c * ld);
        for (int s = 0; s < sets; ++s) rest[s][c] += ac * vector_at<bytes / 2>(x[s] + i);
      }
      i += lanes;
    }
    multiply_ends<bytes / 2, width, sets>(i, reals, a, ld, x, rest, products);
  } else {
    for (int s = 0; s < sets; ++s)
      for (int c = 0; c < width; ++c) {
        // At most one real is left here. Since only even numbers of reals were taken before, its
        // place is even and it belongs to the first sum.
        products[s][c][0] = sum[s][c][0] + (i < reals ? a[i + c * ld] * x[s][i] : R(0));
        products[s][c][1] = sum[s][c][1];
      }
  }
}

// Keeps one vector of sums for each column and set, and leaves the incomplete vector at the end to
// multiply_ends. Each step advances by an even number of lanes, so a real at an even place stays
// in an even lane, which complex products rely on.
template <int bytes, int width, int sets, class R>
void multiply_columns(int64_t reals, const R* a, int64_t ld, const R (*x)[block<sets>], R (*products)[width][2]) {
  constexpr int64_t lanes = bytes / sizeof(R);
  Vector<R, bytes> sum[sets][width] = {};
  int64_t i = 0;
  for (; i + lanes <= reals; i += lanes)
    for (int c = 0; c < width; ++c) {
      const Vector<R, bytes> ac = loaded_once<bytes, sets>(a + i + c * ld);
      for (int s = 0; s < sets; ++s) sum[s][c] += ac * vector_at<bytes>(x[s] + i);
    }
  multiply_ends<bytes, width, sets>(i, reals, a, ld, x, sum, products);
}

template <class T>
OZR_HOT void scale(int64_t n, T beta, T* y, int64_t incy) {
  if (beta == T(1)) return;
  // Zeros are written instead of multiplied in, so a NaN or an infinity that was in y does not
  // survive.
  if (beta == T(0))
    for (int64_t i = 0; i < n; ++i) y[i * incy] = T(0);
  else
    for (int64_t i = 0; i < n; ++i) y[i * incy] *= beta;
}

// y := beta * y + A * factors, for so few columns that they need no sums in between.
template <int columns, class T>
OZR_HOT void add_multiples(int64_t rows, const T* __restrict a, int64_t lda, const T* factors, T beta, T* __restrict y,
                           int64_t incy) {
  // factors is not __restrict, so without this copy the compiler would have to expect each store
  // to y to change it.
  T f[columns];
  std::copy_n(factors, columns, f);
  const auto sum = [&](int64_t i) {
    T total = f[0] * a[i];
#pragma GCC unroll 4
    for (int c = 1; c < columns; ++c) total += f[c] * a[i + c * lda];
    return total;
  };
  // With beta = 0 the old y is never read, so it may hold anything.
  if (beta == T(0))
    for (int64_t i = 0; i < rows; ++i) y[i * incy] = sum(i);
  else
    for (int64_t i = 0; i < rows; ++i) y[i * incy] = beta * y[i * incy] + sum(i);
}

// The dot products of `factors` and columns of two or three elements. Without gaps between them the compiler makes
// vectors.
template <int rows, class R>
OZR_HOT void dot_tiny_columns(int64_t columns, const R* __restrict a, int64_t lda, const R* factors,
                              R* __restrict products) {
  R f[rows];
  std::copy_n(factors, rows, f);
  const auto dot = [&](const R* column) {
    R sum = column[0] * f[0];
#pragma GCC unroll 4
    for (int i = 1; i < rows; ++i) sum += column[i] * f[i];
    return sum;
  };
  if (lda == rows)
    for (int64_t j = 0; j < columns; ++j) products[j] = dot(a + j * rows);
  else
    for (int64_t j = 0; j < columns; ++j) products[j] = dot(a + j * lda);
}

// Describes one product for a stored m x n matrix. For plain() x has n elements and y has m, for
// transposed() it is the other way round. Both pointers are at element 0 even if the increment is
// negative, and both methods choose a way by the shape of the matrix. x and y must not overlap.
template <class T>
struct Product {
  using R = ozr::real_t<T>;
  // Rows are taken in blocks of 2048 real or 512 complex elements, so that a block fits the
  // buffers of sums.
  static constexpr int64_t parts = sizeof(T) / sizeof(R), rows_at_once = block<sets<T>> / parts;

  int64_t m, n;
  T alpha;
  const T* a;
  int64_t lda;
  const T* x;
  int64_t incx;
  T* y;
  int64_t incy;

  const R* reals(int64_t i, int64_t j) const { return reinterpret_cast<const R*>(a + i + j * lda); }

  // y := beta * y + alpha * A * x
  void plain(T beta) const {
    constexpr int64_t few = ozr::is_complex<T> ? 1 : 4;
    // n is at least 1 here: gemv and the triangular and symmetric products leave out empty
    // matrices before they come to this point.
    if (n <= few) {
      T factors[few];
      for (int64_t j = 0; j < n; ++j) factors[j] = alpha * x[j * incx];
      // std::min keeps the complex version from asking for more columns than `factors` has. For
      // complex elements only n = 1 gets here.
      const auto add = n == 1   ? add_multiples<1, T>
                       : n == 2 ? add_multiples<std::min<int>(2, few), T>
                       : n == 3 ? add_multiples<std::min<int>(3, few), T>
                                : add_multiples<few, T>;
      return add(m, a, lda, factors, beta, y, incy);
    }
    if constexpr (!ozr::is_complex<T>)
      if (m == 1 && !ozr::cbwr::strict()) {
        // A single real row is one dot product. It needs no buffer of sums, and y has one element,
        // so incy does not matter.
        const T sum = alpha * row_sum();
        *y = beta == T(0) ? sum : beta * *y + sum;
        return;
      }
    if (has_few_rows()) few_rows(beta);
    else with_vectors([p = *this, beta]<int bytes> { plain_in<bytes>(p, beta); });
  }
  // y := beta * y + alpha * A' * x, or with the conjugate of A
  void transposed(bool conjugated, T beta = T(1)) const {
    constexpr int64_t few_elements = 10;  // as band solves have for each unknown
    // For so few elements, setting up vectors would cost more than plain loops.
    if (m * n <= few_elements) return conjugated ? add_dots<true>(beta) : add_dots<false>(beta);
    // dot_short_columns moves its last group back to fill a vector, so there must be at least as
    // many results as the widest vector has lanes.
    if (has_few_rows() && n * static_cast<int64_t>(sizeof(R)) >= ozr::widest_vector) {
      with_vectors<32>(
          [p = *this, conjugated, beta]<int bytes> { p.template dot_short_columns<bytes>(conjugated, beta); });
    } else {
      // transposed_in adds to y once for each block of rows, so beta has to be applied beforehand
      // and only once.
      scale(n, beta, y, incy);
      with_vectors([p = *this, conjugated]<int bytes> { transposed_in<bytes>(p, conjugated); });
    }
  }

 private:
  using Sums = R (*)[block<sets<T>>];

  template <bool conjugated>
  void add_dots(T beta) const {
    for (int64_t j = 0; j < n; ++j) {
      const T* const column = a + j * lda;
      T sum = 0;
      for (int64_t i = 0; i < m; ++i) sum += (conjugated ? ozr::conjugate(column[i]) : column[i]) * x[i * incx];
      T& to = y[j * incy];
      // Here beta can be applied along with the sum, since each element of y is written once.
      to = beta == T(0) ? alpha * sum : beta * to + alpha * sum;
    }
  }
  // One sum over many columns would lose what is small beside it.
  int64_t columns_at_once() const { return n <= 512 ? 512 : std::max<int64_t>(512, std::sqrt(n)) / wide<T> * wide<T>; }
  // A single row times x.
  T row_sum() const {
    T sum = 0;
    // Up to 512 columns are summed in one piece. Beyond that a piece has about the square root of
    // n, rounded down to whole groups of columns: for n = 500000 that is 707, which becomes 704.
    for (int64_t j = 0, piece = columns_at_once(); j < n; j += piece) {
      const int64_t count = std::min(piece, n - j);
      // x points to element 0, which lies highest if incx is negative. For j = 0, count = 5 and
      // incx = -2 the piece begins at x - 8, where its last element is.
      const T* const lowest = x + (incx < 0 ? j + count - 1 : j) * incx;  // where a vector begins for BLAS
      sum += ozr::kernel::dot(&count, a + j * lda, &lda, lowest, &incx);
    }
    return sum;
  }

  void few_rows(T beta) const {
    // has_few_rows() limits a column to `highest` bytes, so this holds all of y when its elements
    // lie apart. They are gathered here and scattered again at the end.
    R memory[highest / sizeof(R)];
    T* const sums = incy == 1 ? y : reinterpret_cast<T*>(memory);
    if (incy != 1)
      for (int64_t i = 0; i < m; ++i) sums[i] = y[i * incy];
    // The first piece applies beta and the later ones add to its result with a factor of 1.
    // Otherwise beta would act on y once for each piece.
    for (int64_t j = 0, piece = columns_at_once(); j < n; j += piece)
      ozr::core::multiply_small_vector(m, std::min(piece, n - j), alpha, a + j * lda, lda, x + j * incx, incx,
                                       j == 0 ? beta : T(1), sums);
    if (incy != 1)
      for (int64_t i = 0; i < m; ++i) y[i * incy] = sums[i];
  }
  // The product comes by value, so that no store can change it.
  template <int bytes>
  static void plain_in(const Product p, T beta) {
    const int64_t piece = p.columns_at_once();
    alignas(ozr::widest_vector) R sums[sets<T>][block<sets<T>>];
    // Each block of rows goes over all columns before the next begins, so `sums` is reused and
    // never holds more than one block.
    for (int64_t i = 0; i < p.m; i += rows_at_once) {
      const int64_t rows = std::min(rows_at_once, p.m - i);
      for (int64_t j = 0; j < p.n; j += piece) {
        p.sum_columns<bytes>(i, rows, j, std::min(p.n, j + piece), sums);
        // alpha is applied here, once for each sum and not for each product. As in few_rows, only
        // the first piece may apply beta.
        p.put(i, rows, sums, j == 0 ? beta : T(1));
      }
    }
  }
  template <int bytes>
  void sum_columns(int64_t i, int64_t rows, int64_t j, int64_t end, Sums sums) const {
    for (int s = 0; s < sets<T>; ++s) std::fill_n(sums[s], rows * parts, R(0));
    if constexpr (bytes > 16) {
      // Fifteen real columns go as 8 + 4 + 1 + 1 + 1. Vectors of 16 bytes take single columns
      // only.
      for (; j + wide<T> <= end; j += wide<T>) add<bytes, wide<T>>(i, j, rows, sums);
      if (j + wide<T> / 2 <= end) add<bytes, wide<T> / 2>(i, j, rows, sums), j += wide<T> / 2;
    }
    for (; j < end; ++j) add<bytes, 1>(i, j, rows, sums);
  }
  static constexpr int64_t highest = 128;  // bytes
  // Whether registers hold a whole column of sums. Strict results can't depend on what a thread gets.
  bool has_few_rows() const {
    // For doubles this means 2 to 16 rows, for complex doubles 1 to 8. A single real row is left
    // out, which is why dot_short_columns meets real columns of two or more elements only.
    const int64_t height = m * static_cast<int64_t>(sizeof(T));
    return height > static_cast<int64_t>(sizeof(R)) && height <= highest && ozr::vector_bytes() > 16 &&
           !ozr::cbwr::strict();
  }
  // The transposed product where each column fills few vectors: as many columns as a vector has lanes are summed
  // together.
  template <int widest>
  void dot_short_columns(bool conjugated, T beta) const {
    R factors[sets<T>][ozr::widest_vector * 2 / sizeof(R)];  // for the real and for the imaginary parts of the results
    for (int64_t i = 0; i < m; ++i) {
      const T v = x[i * incx];
      // Each result is a sum over the reals of a column, so the signs go into the factors. For an
      // element a and v = 3 + 4i, the real part is 3 * re(a) - 4 * im(a) and the imaginary part 4
      // * re(a) + 3 * im(a). The conjugate of a turns the sign of im(a) in both.
      if constexpr (ozr::is_complex<T>) {
        factors[0][2 * i] = v.real(), factors[0][2 * i + 1] = conjugated ? v.imag() : -v.imag();
        factors[1][2 * i] = v.imag(), factors[1][2 * i + 1] = conjugated ? -v.real() : v.real();
      } else {
        factors[0][i] = v;
      }
    }
    constexpr int64_t at_once = 512;
    R sums[sets<T>][at_once];
    for (int64_t j = 0; j < n; j += at_once) {
      // The last lanes can overlap those before.
      const int64_t lanes = widest / sizeof(R), first = std::min(j, n - lanes), count = std::min(at_once, n - first);
      // m is 2 or 3 here, as has_few_rows() excludes a single real row.
      if (!ozr::is_complex<T> && m <= 3)
        (m == 2 ? dot_tiny_columns<2, R> : dot_tiny_columns<3, R>)(count, reals(0, first), lda, factors[0], sums[0]);
      else
        on_column_vectors<R, widest>(m * sizeof(T), [&]<int bytes, int vectors> {
          for (int s = 0; s < sets<T>; ++s) dot_columns<bytes, vectors>(first, count, factors[s], sums[s]);
        });
      // Results that an earlier group has already put into y. With n = 515 and 8 lanes, the second
      // group begins at 507 instead of 512, so the first 5 of its 8 sums are skipped. Adding them
      // again would spoil y.
      const int64_t done = j - first;
      if constexpr (ozr::is_complex<T>) {
        R memory[2 * at_once];  // complex numbers would all be set to zero first
        T* const results = reinterpret_cast<T*>(memory);
        for (int64_t c = done; c < count; ++c) results[c] = T(sums[0][c], sums[1][c]);
        // The results serve as a matrix of one column with alpha as its factor, which gives y :=
        // beta * y + alpha * results. The leading dimension of 0 is never used with one column.
        add_multiples<1>(count - done, results + done, 0, &alpha, beta, y + j * incy, incy);
      } else {
        add_multiples<1>(count - done, sums[0] + done, 0, &alpha, beta, y + j * incy, incy);
      }
    }
  }
  template <int bytes, int vectors>
  void dot_columns(int64_t first, int64_t count, const R* factors, R* sums) const {
    using V = Vector<R, bytes>;
    constexpr int64_t lanes = bytes / sizeof(R);
    // For 13 reals in two vectors of 8 lanes, 5 are left for the last one.
    const int64_t height = m * parts, more = height - (vectors - 1) * lanes;  // in the last vector
    V factor[vectors];
    for (int v = 0; v < vectors - 1; ++v) factor[v] = vector_at<bytes>(factors + v * lanes);
    // Factors and columns pass through the same function with the same count, so that their lanes
    // correspond. The first vectors - 1 vectors are read from the start of the column.
    factor[vectors - 1] = vectors == 1 ? vector_at<bytes>(factors) : last_lanes<bytes>(factors + height, more);
    constexpr int64_t together = std::min<int64_t>(lanes, 4);
    for (int64_t c = 0; c < count; c += together) {
      // The last group moves back to stay full: 10 columns in fours begin at 0, 4 and 6. Sums
      // computed twice only overwrite themselves.
      c = std::min(c, count - together);
      V products[together];
      for (int64_t l = 0; l < together; ++l) {
        const R* const column = reals(0, first + c + l);
        products[l] =
            factor[vectors - 1] * (vectors == 1 ? vector_at<bytes>(column) : last_lanes<bytes>(column + height, more));
        for (int v = 0; v < vectors - 1; ++v) products[l] += factor[v] * vector_at<bytes>(column + v * lanes);
      }
      // Adds up the lanes of each product vector and stores the sums of all columns of the group
      // at once.
      vector_at<together * sizeof(R)>(sums + c) = lane_sums<bytes, R>(products);
    }
  }
  void put(int64_t i, int64_t rows, const R (*sums)[block<sets<T>>], T beta) const {
    for (int64_t r = 0; r < rows; ++r) {
      T& to = y[(i + r) * incy];
      // The sets hold A times the real and A times the imaginary parts of x. For one element 1 +
      // 2i and x = 3 + 4i they are (3, 6) and (4, 8), which combine to 3 - 8 = -5 and 6 + 4 = 10.
      T sum;
      if constexpr (ozr::is_complex<T>)
        sum = {sums[0][2 * r] - sums[1][2 * r + 1], sums[0][2 * r + 1] + sums[1][2 * r]};
      else sum = sums[0][r];
      to = beta == T(0) ? alpha * sum : beta * to + alpha * sum;
    }
  }
  template <int bytes, int width>
  void add(int64_t i, int64_t j, int64_t rows, Sums sums) const {
    // x is split into real and imaginary factors without alpha, which put() applies later.
    R factors[sets<T>][width];
    for (int c = 0; c < width; ++c) {
      const T factor = x[(j + c) * incx];
      factors[0][c] = std::real(factor);
      if constexpr (ozr::is_complex<T>) factors[1][c] = std::imag(factor);
    }
    const bool hints =
        lda > m || m * n * sizeof(T) > ozr::cached_bytes;  // in one piece within the cache, hints only cost
    add_columns<bytes, width, sets<T>>(hints, rows * parts, reals(i, j), lda * parts, factors, sums);
  }

  template <int bytes>
  static void transposed_in(const Product p, bool conjugated) {
    alignas(ozr::widest_vector) R vector[sets<T>][block<sets<T>>];
    for (int64_t i = 0; i < p.m; i += rows_at_once) {
      const int64_t rows = std::min(rows_at_once, p.m - i);
      // x is copied so that its reals are neighbours whatever the increment. The second complex
      // set has the two parts exchanged, which gives the mixed products re * im and im * re with
      // the same loop.
      for (int64_t r = 0; r < rows; ++r) {
        const T v = p.x[(i + r) * p.incx];
        if constexpr (ozr::is_complex<T>) {
          vector[0][2 * r] = vector[1][2 * r + 1] = v.real();
          vector[0][2 * r + 1] = vector[1][2 * r] = v.imag();
        } else {
          vector[0][r] = v;
        }
      }
      int64_t j = 0;
      if constexpr (bytes > 16) {
        for (; j + wide<T> <= p.n; j += wide<T>) p.multiply<bytes, wide<T>>(i, j, rows, vector, conjugated);
        if (j + wide<T> / 2 <= p.n) p.multiply<bytes, wide<T> / 2>(i, j, rows, vector, conjugated), j += wide<T> / 2;
      }
      for (; j < p.n; ++j) p.multiply<bytes, 1>(i, j, rows, vector, conjugated);
    }
  }
  template <int bytes, int width>
  void multiply(int64_t i, int64_t j, int64_t rows, const R (*vector)[block<sets<T>>], bool conjugated) const {
    R products[sets<T>][width][2];
    multiply_columns<bytes, width, sets<T>>(rows * parts, reals(i, j), lda * parts, vector, products);
    for (int c = 0; c < width; ++c) {
      const auto& [even, odd] = products[0][c];
      T product;
      // For an element 1 + 2i and x = 3 + 4i the four sums are even = 3, odd = 8, crossed_even = 4
      // and crossed_odd = 6. That gives -5 + 10i, or 11 - 2i with the conjugate. Conjugation thus
      // only changes signs here, and the loops over the matrix need not know of it.
      if constexpr (ozr::is_complex<T>) {
        const auto& [crossed_even, crossed_odd] = products[1][c];  // re*im and im*re
        product = conjugated ? T(even + odd, crossed_even - crossed_odd) : T(even - odd, crossed_even + crossed_odd);
      } else {
        product = even + odd;
      }
      // Adds this block's share only. The sums of all blocks of rows meet in y, which transposed()
      // has scaled before.
      y[(j + c) * incy] += alpha * product;
    }
  }
};

// Setting bit 32 makes a letter small, so either case is accepted. count - 1 leaves out the zero
// that ends the string.
template <size_t count>
bool is_one_of(ozr_letter option, const char (&letters)[count]) {
  return std::find(letters, letters + count - 1, *option | 32) != letters + count - 1;
}

// Computes each shape itself and calls no published gemv. It checks the arguments, moves both
// vectors to their element 0, turns a row without gaps into a column and hands the rest to
// Product.
template <class T>
void gemv(ozr_letter trans, ozr_in m, ozr_in n, const T* alpha, const T* a, ozr_in lda, const T* x, ozr_in incx,
          const T* beta, T* y, ozr_in incy) {
  bool plain = is_one_of(trans, "n");
  // The number is the place of the argument in the BLAS call. The first wrong one is reported, so
  // the order of the tests matters.
  const int64_t wrong = !is_one_of(trans, "ntc")          ? 1
                        : *m < 0                          ? 2
                        : *n < 0                          ? 3
                        : *lda < std::max<int64_t>(1, *m) ? 6
                        : *incx == 0                      ? 8
                        : *incy == 0                      ? 11
                                                          : 0;
  if (wrong) {
    // For doubles the letter 'd' becomes 'D' and the name DGEMV. It has no terminating zero, and
    // its length is passed along.
    const char name[] = {ozr::letter<T> - 'a' + 'A', 'G', 'E', 'M', 'V'};
    return xerbla_(name, &wrong, sizeof name);
  }
  // With an empty matrix y stays as it is and is not even scaled by beta.
  if (*m == 0 || *n == 0) return;
  const int64_t in = plain ? *n : *m, out = plain ? *m : *n;
  // BLAS passes the lowest address of a vector even if its increment is negative. From here on
  // element i is at i * incx in both cases, and y is treated alike.
  x = ozr::slice_base(x, in, *incx, {0, 1});
  y = ozr::slice_base(y, out, *incy, {0, 1});
  Product<T> product{*m, *n, *alpha, a, *lda, x, *incx, y, *incy};
  const bool conjugated = ozr::is_complex<T> && is_one_of(trans, "c");
  // A 1 x 100 matrix with lda = 1 becomes a 100 x 1 matrix with lda = 100, and the plain product
  // becomes the transposed one or the reverse. Conjugated products are left out, because plain()
  // has no way to conjugate.
  if (*m == 1 && *lda == 1 && !conjugated) {  // a row without gaps is a column, which fills vectors
    std::swap(product.m, product.n);
    product.lda = product.m;
    plain = !plain;
  }
  // Neither A nor x is read if alpha is 0.
  if (*alpha == T(0)) scale(out, *beta, y, *incy);
  else if (plain) product.plain(*beta);
  else product.transposed(conjugated, *beta);
}

// x := op(A) * x for a small triangle.
template <class T>
OZR_HOT void multiply_square(bool upper, bool plain, bool conjugated, bool unit, int64_t n, const T* a, int64_t lda,
                             T* __restrict x) {
  const auto element = [conjugated](const T& c) { return conjugated ? ozr::conjugate(c) : c; };
  for (int64_t k = 0; k < n; ++k) {
    // The order keeps every element of x unchanged until its last use. An upper plain product goes
    // forward, since column j changes only the elements above j, which are past their turn. An
    // upper transposed one goes backward, since result j needs the old elements above it. A lower
    // triangle reverses both.
    const int64_t j = upper == plain ? k : n - 1 - k, first = upper ? 0 : j + 1, end = upper ? j : n;
    const T* const column = a + j * lda;
    // The old value is needed for the whole column, while x[j] receives its result only at the
    // end.
    const T old = x[j];
    T result = unit ? old : element(column[j]) * old;
    if (plain)
      for (int64_t i = first; i < end; ++i) x[i] += column[i] * old;
    else
      for (int64_t i = first; i < end; ++i) result += element(column[i]) * x[i];
    x[j] = result;
  }
}

// x := op(A) * x in blocks, in the order in which no block needs one that is done.
template <class T>
class TriangularProduct {
 public:
  TriangularProduct(ozr_letter uplo, ozr_letter trans, ozr_letter diag, int64_t n, const T* a, int64_t lda, T* x,
                    int64_t incx)
      : upper_((*uplo | 32) == 'u'),
        plain_((*trans | 32) == 'n'),
        conjugated_((*trans | 32) == 'c'),
        unit_((*diag | 32) == 'u'),
        n_(n),
        lda_(lda),
        incx_(incx),
        a_(a),
        x_(x) {}

  void run() const {
    const int64_t blocks = (n_ + square - 1) / square;
    for (int64_t b = 0; b < blocks; ++b) {
      // Upper plain and lower transposed results depend on elements after them, so blocks go
      // forward and find those still unchanged. The other two cases go backward.
      const bool needs_later = upper_ == plain_;
      // For n = 70 the blocks begin at 0, 32 and 64, and the last has 6 elements. Going backward
      // starts with that short one.
      const int64_t first = (needs_later ? b : blocks - 1 - b) * square, count = std::min(square, n_ - first);
      // The triangle must come first. If the rest were added before, the triangle would multiply
      // it too.
      multiply_block(first, count);
      const int64_t others = needs_later ? first + count : 0, end = needs_later ? n_ : first;
      // The last block in the order has nothing beside its triangle, and Product expects a matrix
      // that is not empty.
      if (others == end) continue;
      // A plain product takes the rectangle in the block's rows, a transposed one that in the
      // block's columns. It reads x outside the block and writes inside it, so the two vectors
      // never overlap.
      const int64_t row = plain_ ? first : others, column = plain_ ? others : first;
      const Product<T> rest{plain_ ? count : end - others,
                            plain_ ? end - others : count,
                            T(1),
                            a_ + row + column * lda_,
                            lda_,
                            x_ + others * incx_,
                            incx_,
                            x_ + first * incx_,
                            incx_};
      if (plain_) rest.plain(T(1));
      else rest.transposed(conjugated_);
    }
  }

 private:
  static constexpr int64_t square = 32;

  // On a copy if x lies apart: elements of a row of a matrix can drive each other out of the cache.
  void multiply_block(int64_t first, int64_t count) const {
    T* const x = x_ + first * incx_;
    const auto multiply = [&](T* neighbours) {
      // A step of lda + 1 goes down the diagonal, so this is the element (first, first).
      multiply_square(upper_, plain_, conjugated_, unit_, count, a_ + first * (lda_ + 1), lda_, neighbours);
    };
    if (incx_ == 1) return multiply(x);
    using R = ozr::real_t<T>;
    R memory[square * sizeof(T) / sizeof(R)];  // complex numbers would all be set to zero first
    T* const copy = reinterpret_cast<T*>(memory);
    for (int64_t i = 0; i < count; ++i) copy[i] = x[i * incx_];
    multiply(copy);
    for (int64_t i = 0; i < count; ++i) x[i * incx_] = copy[i];
  }

  bool upper_, plain_, conjugated_, unit_;
  int64_t n_, lda_, incx_;
  const T* a_;
  T* x_;
};

template <class T>
void trmv(void (*published)(...), ozr_letter uplo, ozr_letter trans, ozr_letter diag, ozr_in n, const T* a, ozr_in lda,
          T* x, ozr_in incx) {
  const bool sound = is_one_of(uplo, "ul") && is_one_of(trans, "ntc") && is_one_of(diag, "un") && *n >= 0 &&
                     *lda >= std::max<int64_t>(1, *n) && *incx != 0;
  // The published routine gets wrong arguments unchanged and reports them.
  if (!sound) return call_published(published, uplo, trans, diag, n, a, lda, x, incx);
  TriangularProduct<T>(uplo, trans, diag, *n, a, *lda, ozr::slice_base(x, *n, *incx, {0, 1}), *incx).run();
}

// Solves with a small triangle, whose coefficient (i, k), k <= i, in the order of solving is
// a[i * row_step + k * column_step].
template <class T>
void solve_triangle(int64_t order, const T* a, int64_t row_step, int64_t column_step, bool conjugated, bool unit, T* x,
                    int64_t incx) {
  const auto coefficient = [=](int64_t i, int64_t k) {
    const T c = a[i * row_step + k * column_step];
    return conjugated ? ozr::conjugate(c) : c;
  };
  // As soon as an unknown is known, its multiples are taken from all later right-hand sides, so
  // each x[k] is complete when its turn comes.
  for (int64_t k = 0; k < order; ++k) {
    T value = x[k * incx];
    // Divides by the pivot itself, since the reciprocal of a very small pivot can overflow where
    // the quotient does not.
    if (!unit) value /= coefficient(k, k);
    x[k * incx] = value;
    for (int64_t i = k + 1; i < order; ++i) x[i * incx] -= coefficient(i, k) * value;
  }
}
// Unknowns that solve_triangle finds together. Everything outside these small triangles goes
// through Product.
constexpr int64_t most_at_once = 8;

// x := the solution of op(A) * solution = x, some unknowns at a time.
template <class T>
void solve_vector(bool upper, bool plain, bool conjugated, bool unit, int64_t n, const T* a, int64_t lda, T* x,
                  int64_t incx) {
  // Lower plain and upper transposed systems begin with the first unknown, the other two with the
  // last.
  const bool forward = upper != plain;
  for (int64_t done = 0; done < n;) {
    // For n = 20 the groups have 8, 8 and 4 unknowns. They begin at 0, 8 and 16 going forward, at
    // 12, 4 and 0 going backward.
    const int64_t count = std::min(most_at_once, n - done), first = forward ? done : n - done - count;
    const int64_t solved = forward ? 0 : first + count, others = forward ? first + count : 0;
    // A transposed solve takes away the share of all solved unknowns just before a group is
    // solved. A plain one does it afterwards, for all unknowns still open. Either way the columns
    // of A are read from top to bottom.
    if (!plain && done > 0)
      Product<T>{done, count, T(-1), a + solved + first * lda, lda, x + solved * incx, incx, x + first * incx, incx}
          .transposed(conjugated);
    // Going backward, the group starts at its last unknown and all steps are negative. For the
    // group from 12 to 19 the start is 19. The transposed matrix exchanges the steps for rows and
    // columns.
    const int64_t start = forward ? first : first + count - 1, step = forward ? 1 : -1;
    solve_triangle(count, a + start * (lda + 1), step * (plain ? 1 : lda), step * (plain ? lda : 1), conjugated, unit,
                   x + start * incx, step * incx);
    done += count;
    if (plain && done < n)
      Product<T>{n - done, count, T(-1), a + others + first * lda, lda, x + first * incx, incx, x + others * incx, incx}
          .plain(T(1));
  }
}

// The published solve is faster for large triangles, but complex ones multiply by reciprocals of the pivots.
template <class T>
void trsv(void (*published)(...), ozr_letter uplo, ozr_letter trans, ozr_letter diag, ozr_in n, const T* a, ozr_in lda,
          T* x, ozr_in incx) {
  // In unknowns: 300 for real elements, 200 for single and 100 for double complex ones.
  constexpr int64_t most = ozr::is_complex<T> ? 1600 / sizeof(T) : 300;
  const bool sound = *n >= 0 && is_one_of(uplo, "ul") && is_one_of(trans, "ntc") && is_one_of(diag, "un") &&
                     *lda >= std::max<int64_t>(1, *n) && *incx != 0;
  const bool unit = is_one_of(diag, "u");
  // A large complex triangle stays here if a pivot is subnormal, as its reciprocal can overflow.
  // The pivots are looked at only after the arguments have been found sound, because n and lda are
  // needed to reach them.
  if (!sound || (*n > most && !(ozr::is_complex<T> && !unit && ozr::core::has_subnormal_pivot(*n, a, *lda))))
    return call_published(published, uplo, trans, diag, n, a, lda, x, incx);
  solve_vector(is_one_of(uplo, "u"), is_one_of(trans, "n"), is_one_of(trans, "c"), unit, *n, a, *lda,
               ozr::slice_base(x, *n, *incx, {0, 1}), *incx);
}

// y := alpha * A * x + beta * y where one triangle of a symmetric or Hermitian A is stored: its columns by groups,
// whose part beside the diagonal is used twice while it is in the cache.
template <bool hermitian, class T>
void multiply_symmetric(void (*published)(...), ozr_letter uplo, ozr_in size, const T* alpha, const T* a, ozr_in ld,
                        const T* x, ozr_in incx, const T* beta, T* y, ozr_in incy) {
  const int64_t n = *size, lda = *ld;
  const bool sound = is_one_of(uplo, "ul") && n >= 0 && lda >= std::max<int64_t>(1, n) && *incx != 0 && *incy != 0;
  // An empty matrix also goes to the published routine, so the loops below can rely on n >= 1.
  if (!sound || n < 1) return call_published(published, uplo, size, alpha, a, ld, x, incx, beta, y, incy);
  x = ozr::slice_base(x, n, *incx, {0, 1});
  y = ozr::slice_base(y, n, *incy, {0, 1});
  // y is scaled as a whole beforehand, since every group adds to its own part of y and to the part
  // beside it.
  if (*beta != T(1))
    for (int64_t i = 0; i < n; ++i) y[i * *incy] = *beta == T(0) ? T(0) : *beta * y[i * *incy];
  if (*alpha == T(0)) return;
  constexpr int64_t group = 16;
  const bool upper = is_one_of(uplo, "u");
  for (int64_t first = 0; first < n; first += group) {
    const int64_t end = std::min(first + group, n);
    for (int64_t j = first; j < end; ++j) {
      const T factor = *alpha * x[j * *incx];
      const T diagonal = a[j + j * lda];
      // The diagonal of a Hermitian matrix is real by definition, so a stored imaginary part is
      // ignored.
      T sum = hermitian ? T(std::real(diagonal)) * x[j * *incx] : diagonal * x[j * *incx];
      // Only the triangle within the group is done here. Each element counts twice: as (i, j) for
      // y[i], and as (j, i), conjugated if Hermitian, for the sum that goes to y[j].
      for (int64_t i = upper ? first : j + 1; i < (upper ? j : end); ++i) {
        const T element = a[i + j * lda];
        y[i * *incy] += element * factor;
        sum += (hermitian ? ozr::conjugate(element) : element) * x[i * *incx];
      }
      y[j * *incy] += *alpha * sum;
    }
    // The rectangle lies above the group in an upper triangle and below it in a lower one. For a
    // lower one with n = 40, the group from 16 to 31 has 8 rows below it, from 32 on.
    const int64_t others = upper ? 0 : end, rows = upper ? first : n - end;
    // So it is for the first group of an upper triangle and the last group of a lower one.
    if (rows == 0) continue;
    const T* const beside = a + others + first * lda;
    // The rectangle first adds to y beside the group, and then, transposed, to y within the group.
    // Both products read x, which never changes, so neither sees the other's result.
    Product<T>{rows, end - first, *alpha, beside, lda, x + first * *incx, *incx, y + others * *incy, *incy}.plain(T(1));
    Product<T>{rows, end - first, *alpha, beside, lda, x + others * *incx, *incx, y + first * *incy, *incy}.transposed(
        hermitian);
  }
}

// a += alpha * x * x^T on one triangle; lda is 0 where it is packed.
template <class T>
OZR_HOT void update_triangle(bool upper, int64_t n, T alpha, const T* __restrict x, int64_t incx, T* __restrict a,
                             int64_t lda) {
  for (int64_t j = 0; j < n; ++j) {
    const int64_t count = upper ? j + 1 : n - j;
    const T factor = alpha * x[j * incx];
    // The first stored row of a column is row 0 in an upper triangle and the diagonal in a lower
    // one, so x is taken from there.
    const T* const rows = upper ? x : x + j * incx;
    T* const column = a;
    // Moves to the first stored element of the next column, even if this one is skipped below.
    // Packed columns follow each other: for n = 4 they begin at 0, 1, 3 and 6 if upper, at 0, 4, 7
    // and 9 if lower. In a full lower triangle lda + 1 leads to the next diagonal element.
    a += lda == 0 ? count : upper ? lda : lda + 1;
    if (factor == T(0)) continue;
    // The loop without an increment is kept apart, so that the compiler can make vectors of
    // neighbouring elements.
    if (incx == 1) {
      for (int64_t i = 0; i < count; ++i) column[i] += factor * rows[i];
    } else {
      for (int64_t i = 0; i < count; ++i) column[i] += factor * rows[i * incx];
    }
  }
}

// Serves full and packed triangles alike: lda is one argument for the full ones and absent for
// packed ones.
template <class T, class... LeadingDimension>
void update_symmetric(void (*published)(...), ozr_letter uplo, ozr_in n, const T* alpha, const T* x, ozr_in incx, T* a,
                      LeadingDimension... lda) {
  // Without an lda the fold over its test is true, so packed calls check the other arguments only.
  const bool sound = is_one_of(uplo, "ul") && *n >= 0 && ((*lda >= std::max<int64_t>(1, *n)) && ...) && *incx != 0;
  // The published routine gathers real numbers that lie apart.
  if (!sound || (!ozr::is_complex<T> && *incx != 1))
    return call_published(published, uplo, n, alpha, x, incx, a, lda...);
  if (*alpha == T(0)) return;
  // The fold gives lda, or 0 if there is none, by which update_triangle knows a packed triangle.
  update_triangle(is_one_of(uplo, "u"), *n, *alpha, ozr::slice_base(x, *n, *incx, {0, 1}), *incx, a, (*lda + ... + 0));
}

// Treats the update as a matrix product of depth 1: x is the single column on the left, and alpha
// times y, conjugated if wanted, the single row on the right.
template <bool conjugated, class T>
void ger(void (*published)(...), ozr_in m, ozr_in n, const T* alpha, const T* x, ozr_in incx, const T* y, ozr_in incy,
         T* a, ozr_in lda) {
  const bool sound = *m >= 0 && *n >= 0 && *incx != 0 && *incy != 0 && *lda >= std::max<int64_t>(1, *m);
  if (!sound) return call_published(published, m, n, alpha, x, incx, y, incy, a, lda);
  // n = 0 needs no test, since the loop below then does not run.
  if (*m == 0 || *alpha == T(0)) return;
  // Only y is moved to its element 0, as it is read here. x goes on to the kernel as it came,
  // together with its increment.
  y = ozr::slice_base(y, *n, *incy, {0, 1});
  constexpr int64_t most = 128, one = 1;
  constexpr T unit = 1;
  ozr::real_t<T> memory[most * sizeof(T) / sizeof(ozr::real_t<T>)];
  T* const factors = reinterpret_cast<T*>(memory);
  // 300 columns go as 128 + 128 + 44, so that the factors fit into the fixed buffer. `columns` is
  // set in the body before the loop step uses it.
  for (int64_t first = 0, columns; first < *n; first += columns) {
    columns = std::min(most, *n - first);
    for (int64_t j = 0; j < columns; ++j) {
      const T value = y[(first + j) * *incy];
      // alpha is multiplied in once for each column, so the kernel can run with a factor of 1.
      factors[j] = *alpha * (conjugated ? ozr::conjugate(value) : value);
    }
    ozr::kernel::gemmger("N", "N", m, &columns, &unit, x, incx, factors, &one, &unit, a + first * *lda, lda);
  }
}

}  // namespace

// Joining the letter p to a name gives both the exported function and the published one to fall
// back on, such as dtrmv_ for d. gemv gets none, because it handles all cases and reports errors
// itself.
#define EXPORT(p, T)                                                                                                   \
  extern "C" OZR_API void ozr_blas_x##p##gemv(ozr_letter trans, ozr_in m, ozr_in n, const T* alpha, const T* a,        \
                                              ozr_in lda, const T* x, ozr_in incx, const T* beta, T* y, ozr_in incy) { \
    gemv(trans, m, n, alpha, a, lda, x, incx, beta, y, incy);                                                          \
  }                                                                                                                    \
  extern "C" OZR_API void ozr_blas_x##p##trmv(ozr_letter uplo, ozr_letter trans, ozr_letter diag, ozr_in n,            \
                                              const T* a, ozr_in lda, T* x, ozr_in incx) {                             \
    trmv(p##trmv_, uplo, trans, diag, n, a, lda, x, incx);                                                             \
  }                                                                                                                    \
  extern "C" OZR_API void ozr_blas_x##p##trsv(ozr_letter uplo, ozr_letter trans, ozr_letter diag, ozr_in n,            \
                                              const T* a, ozr_in lda, T* x, ozr_in incx) {                             \
    trsv(p##trsv_, uplo, trans, diag, n, a, lda, x, incx);                                                             \
  }
OZR_FOR_ELEMENTS(EXPORT)

#define EXPORT_GER(name, conjugated, T)                                                                             \
  extern "C" OZR_API void ozr_blas_x##name(ozr_in m, ozr_in n, const T* alpha, const T* x, ozr_in incx, const T* y, \
                                           ozr_in incy, T* a, ozr_in lda) {                                         \
    ger<conjugated>(name##_, m, n, alpha, x, incx, y, incy, a, lda);                                                \
  }
EXPORT_GER(sger, false, float)
EXPORT_GER(dger, false, double)
EXPORT_GER(cgeru, false, ozr::cfloat)
EXPORT_GER(zgeru, false, ozr::cdouble)
EXPORT_GER(cgerc, true, ozr::cfloat)
EXPORT_GER(zgerc, true, ozr::cdouble)

#define EXPORT_SYMMETRIC(name, hermitian, T)                                                                  \
  extern "C" OZR_API void ozr_blas_x##name(ozr_letter uplo, ozr_in n, const T* alpha, const T* a, ozr_in lda, \
                                           const T* x, ozr_in incx, const T* beta, T* y, ozr_in incy) {       \
    multiply_symmetric<hermitian>(name##_, uplo, n, alpha, a, lda, x, incx, beta, y, incy);                   \
  }
EXPORT_SYMMETRIC(csymv, false, ozr::cfloat)
EXPORT_SYMMETRIC(zsymv, false, ozr::cdouble)
EXPORT_SYMMETRIC(zhemv, true, ozr::cdouble)  // in single precision the published one is faster

#define EXPORT_UPDATE(p, T)                                                                                            \
  extern "C" OZR_API void ozr_blas_x##p##syr(ozr_letter uplo, ozr_in n, const T* alpha, const T* x, ozr_in incx, T* a, \
                                             ozr_in lda) {                                                             \
    update_symmetric(p##syr_, uplo, n, alpha, x, incx, a, lda);                                                        \
  }
OZR_FOR_COMPLEX(EXPORT_UPDATE)

#define EXPORT_PACKED_UPDATE(p, T)                                                                               \
  extern "C" OZR_API void ozr_blas_x##p##spr(ozr_letter uplo, ozr_in n, const T* alpha, const T* x, ozr_in incx, \
                                             T* a) {                                                             \
    update_symmetric(p##spr_, uplo, n, alpha, x, incx, a);                                                       \
  }
OZR_FOR_ELEMENTS(EXPORT_PACKED_UPDATE)
