// Serial BLAS with plain values for arguments and one name for symmetric and Hermitian: the transpose is the
// conjugate transpose, the second vector of a rank-1 update is conjugated, and so is the first one of a dot
// product.
#pragma once

#include "common/builds.h"
#include "core/blas/kernels.h"

namespace ozr::serial {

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
  if constexpr (is_complex<T>) return kernel::dotc(&n, x, &incx, y, &incy);
  else return kernel::dot(&n, x, &incx, y, &incy);
}

// A += alpha*X*Y^H + conj(alpha)*Y*X^H
template <class T>
void syr2k(char uplo, int64_t n, int64_t k, T alpha, const T* x, int64_t ldx, const T* y, int64_t ldy, T* a,
           int64_t lda) {
  const real_t<T> one = 1;
  if constexpr (is_complex<T>) kernel::her2k(&uplo, "N", &n, &k, &alpha, x, &ldx, y, &ldy, &one, a, &lda);
  else kernel::syr2k(&uplo, "N", &n, &k, &alpha, x, &ldx, y, &ldy, &one, a, &lda);
}

template <class T>
void gemm(char opa, char opb, int64_t m, int64_t n, int64_t k, T alpha, const T* a, int64_t lda, const T* b,
          int64_t ldb, T beta, T* c, int64_t ldc) {
  if (m > 0 && n > 0) kernel::gemm(&opa, &opb, &m, &n, &k, &alpha, a, &lda, b, &ldb, &beta, c, &ldc);
}

}  // namespace ozr::serial
