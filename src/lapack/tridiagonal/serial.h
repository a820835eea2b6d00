// Serial BLAS with plain values for arguments and one name for symmetric and Hermitian: the transpose is the
// conjugate transpose, the second vector of a rank-1 update is conjugated, and so is the first one of a dot product.
#pragma once

#include "core/blas/kernels.h"
#include "lapack/support.h"

namespace ozr::lapack::serial {

// With op 'N' x has n elements and y has m; with 'C' it is the other way round. Only x has a
// stride, so a row of a matrix can serve as x with incx = its leading dimension, while y must be
// contiguous.
template <class T>
void gemv(char op, int64_t m, int64_t n, T alpha, const T* a, int64_t lda, const T* x, int64_t incx, T beta, T* y) {
  const int64_t one = 1;
  kernel::gemv(&op, &m, &n, &alpha, a, &lda, x, &incx, &beta, y, &one);
}

template <class T>
void ger(int64_t m, int64_t n, T alpha, const T* x, int64_t incx, const T* y, int64_t incy, T* a, int64_t lda) {
  if constexpr (is_complex<T>) kernel::gerc(&m, &n, &alpha, x, &incx, y, &incy, a, &lda);
  else kernel::ger(&m, &n, &alpha, x, &incx, y, &incy, a, &lda);
}

template <class T>
T dot(int64_t n, const T* x, int64_t incx, const T* y, int64_t incy) {
  // The conjugated vector comes first, so v^H*(A*v) needs v as x; swapping the two gives the
  // conjugate result for complex T.
  if constexpr (is_complex<T>) return kernel::dotc(&n, x, &incx, y, &incy);
  else return kernel::dot(&n, x, &incx, y, &incy);
}

template <class T>
void axpy(int64_t n, T alpha, const T* x, int64_t incx, T* y) {
  const int64_t one = 1;
  kernel::axpy(&n, &alpha, x, &incx, y, &one);
}

template <class T>
void symv(char uplo, int64_t n, const T* a, int64_t lda, const T* x, int64_t incx, T* y) {
  const int64_t one = 1;
  // As beta is 0, y is overwritten and need not be set beforehand.
  const T alpha = 1, beta = 0;
  if constexpr (is_complex<T>) kernel::hemv(&uplo, &n, &alpha, a, &lda, x, &incx, &beta, y, &one);
  else kernel::symv(&uplo, &n, &alpha, a, &lda, x, &incx, &beta, y, &one);
}

// A += alpha*x*y^H + conj(alpha)*y*x^H
template <class T>
void syr2(char uplo, int64_t n, T alpha, const T* x, int64_t incx, const T* y, int64_t incy, T* a, int64_t lda) {
  if constexpr (is_complex<T>) kernel::her2(&uplo, &n, &alpha, x, &incx, y, &incy, a, &lda);
  else kernel::syr2(&uplo, &n, &alpha, x, &incx, y, &incy, a, &lda);
}

// A += alpha*X*Y^H + conj(alpha)*Y*X^H
template <class T>
void syr2k(char uplo, int64_t n, int64_t k, T alpha, const T* x, int64_t ldx, const T* y, int64_t ldy, T* a,
           int64_t lda) {
  // her2k takes a real beta even though its alpha is complex; for real T this is the same type.
  const real_t<T> one = 1;
  if constexpr (is_complex<T>) kernel::her2k(&uplo, "N", &n, &k, &alpha, x, &ldx, y, &ldy, &one, a, &lda);
  else kernel::syr2k(&uplo, "N", &n, &k, &alpha, x, &ldx, y, &ldy, &one, a, &lda);
}

// C += alpha*X*Y^H
template <class T>
void add_product(int64_t m, int64_t n, int64_t k, T alpha, const T* x, int64_t ldx, const T* y, int64_t ldy, T* c,
                 int64_t ldc) {
  const T one = 1;
  // With k = 0 the call still goes out, and beta = 1 leaves C as it was.
  if (m > 0 && n > 0) kernel::gemm("N", "C", &m, &n, &k, &alpha, x, &ldx, y, &ldy, &one, c, &ldc);
}

// n counts alpha too, so x has n-1 elements. Afterwards alpha holds the remaining off-diagonal
// value and x the tail of v, whose leading 1 is not stored. For n = 2, alpha = 3, x = {4}: alpha
// becomes -5, x {0.5} and tau 1.6.
template <class T>
void larfg(int64_t n, T* alpha, T* x, T* tau) {
  const int64_t one = 1;
  kernel::larfg(&n, alpha, x, &one, tau);
}

}  // namespace ozr::lapack::serial
