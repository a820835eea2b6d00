// op(A) is copied to the stack, so that the loops find its rows side by side, in whole vectors, real and imaginary
// parts apart; op(B) and C are used where they are.
#include "core/blas/small_multiply.h"

#include <algorithm>

#include "common/vectors.h"
#include "core/blas/engine/engine.h"
#include "core/blas/kernels.h"

namespace ozr::core {
namespace {

template <class T>
constexpr int parts = sizeof(T) / sizeof(real_t<T>);

template <class T>
struct Operand {  // element (i, l) of op(X)
  const T* data;
  int64_t row_step, column_step;
  bool conjugated;
};

// to := value + beta*to for `count` numbers, in pieces of half the size each.
template <int size, class R>
[[gnu::always_inline]] inline void write(int64_t count, const R* value, R beta, R* to) {
  constexpr int bytes = size * sizeof(R);
  if (count >= size) {
    const simd::Vector<R, bytes> from = vector_at<bytes>(value);
    vector_at<bytes>(to) = beta == 0 ? from : from + beta * vector_at<bytes>(to);
    count -= size, value += size, to += size;
  }
  if constexpr (size > 1) {
    if (count > 0) write<size / 2>(count, value, beta, to);
  }
}

// Columns j .. j+columns-1 of C; those beyond n repeat the last one.
template <int bytes, int columns, class T>
[[gnu::always_inline]] inline void multiply_columns(int64_t rows, int64_t k, const real_t<T>* strip,
                                                    const Operand<T>& b, int64_t j, int64_t n, T beta, T* c,
                                                    int64_t ldc) {
  using R = real_t<T>;
  using V = simd::Vector<R, bytes>;
  constexpr int lanes = bytes / sizeof(R);
  V sum[columns][parts<T>] = {};
  const T* column[columns];
  for (int s = 0; s < columns; ++s) column[s] = b.data + std::min(j + s, n - 1) * b.column_step;
  const R sign = b.conjugated ? -1 : 1;
  const V* a = reinterpret_cast<const V*>(strip);
  for (int64_t l = 0; l < k; ++l, a += parts<T>)
    for (int s = 0; s < columns; ++s) {
      const T& y = column[s][l * b.row_step];
      if constexpr (is_complex<T>) {
        const R re = std::real(y), im = sign * std::imag(y);
        sum[s][0] += a[0] * re - a[1] * im;
        sum[s][1] += a[0] * im + a[1] * re;
      } else {
        sum[s][0] += a[0] * y;
      }
    }
  for (int s = 0; s < columns && j + s < n; ++s) {
    T* const to = c + (j + s) * ldc;
    alignas(bytes) R value[parts<T> * lanes];
    if constexpr (is_complex<T>)
      for (int i = 0; i < lanes; ++i) value[2 * i] = sum[s][0][i], value[2 * i + 1] = sum[s][1][i];
    else *reinterpret_cast<V*>(value) = sum[s][0];
    if (beta == T(0) || beta == T(1) || !is_complex<T>)
      for (int p = 0; p < parts<T>; ++p)
        write<lanes>(std::min<int64_t>(rows * parts<T> - p * lanes, lanes), value + p * lanes, std::real(beta),
                     reinterpret_cast<R*>(to) + p * lanes);
    else
      for (int64_t i = 0; i < rows; ++i) to[i] = reinterpret_cast<const T*>(value)[i] + beta * to[i];
  }
}

template <int bytes, class T>
void multiply_small(int64_t m, int64_t n, int64_t k, T alpha, Operand<T> a, Operand<T> b, T beta, T* c, int64_t ldc) {
  constexpr int lanes = bytes / sizeof(real_t<T>);
  alignas(bytes) real_t<T> strip[deepest_small_multiply * lanes * parts<T>];
  for (int64_t first = 0; first < m; first += lanes) {
    const int64_t rows = std::min<int64_t>(lanes, m - first);
    for (int64_t l = 0; l < k; ++l) {
      const T* from = a.data + first * a.row_step + l * a.column_step;
      real_t<T>* const to = strip + l * lanes * parts<T>;
      for (int64_t i = 0; i < rows; ++i) {
        const T value = alpha * (a.conjugated ? conjugate(from[i * a.row_step]) : from[i * a.row_step]);
        to[i] = std::real(value);
        if constexpr (is_complex<T>) to[lanes + i] = std::imag(value);
      }
    }
    int64_t j = 0;
    for (; n - j > 4; j += 8 / parts<T>)
      multiply_columns<bytes, 8 / parts<T>>(rows, k, strip, b, j, n, beta, c + first, ldc);
    for (; j < n; j += 4 / parts<T>)
      multiply_columns<bytes, 4 / parts<T>>(rows, k, strip, b, j, n, beta, c + first, ldc);
  }
}

template <class T>
void gemm(ozr_letter transa, ozr_letter transb, ozr_in m, ozr_in n, ozr_in k, const T* alpha, const T* a, ozr_in lda,
          const T* b, ozr_in ldb, const T* beta, T* c, ozr_in ldc) {
  if (*k > deepest_small_multiply || !blas::gemm_arguments_are_sound(transa, transb, *m, *n, *k, *lda, *ldb, *ldc))
    return kernel::gemm(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
  const auto operand = [](ozr_letter trans, const T* x, int64_t ld) {
    const int32_t code = blas::option_code(trans, "NTC", 0);
    return Operand<T>{x, code ? ld : 1, code ? 1 : ld, code == 2};
  };
  const Operand<T> left = operand(transa, a, *lda), right = operand(transb, b, *ldb);
  with_vectors(
      [&]<int bytes> { multiply_small<bytes>(*m, *n, *alpha == T(0) ? 0 : *k, *alpha, left, right, *beta, c, *ldc); });
}

}  // namespace
}  // namespace ozr::core

#define EXPORT(p, T) OZR_EXPORT(void, ozr_blas_ozr_##p##gemm_jit, ozr::core::gemm<T>, OZR_GEMM_TYPES(T))
OZR_FOR_ELEMENTS(EXPORT)
