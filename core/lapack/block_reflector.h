// Products with V of a block reflector H = I - V*T*V^H, however V is stored. V is a unit triangle beside a rectangle;
// both are used in place, and nearly all work is plain matrix products.
#pragma once

#include <algorithm>

#include "core/lapack/serial.h"

namespace ozr::serial {

template <class T>
void trmm(char side, char uplo, char op, char diag, int64_t m, int64_t n, T alpha, const T* a, int64_t lda, T* b,
          int64_t ldb) {
  if (m > 0 && n > 0) kernel::trmm(&side, &uplo, &op, &diag, &m, &n, &alpha, a, &lda, b, &ldb);
}

}  // namespace ozr::serial

namespace ozr::core {

constexpr char adjoint(char op) { return op == 'N' ? 'C' : 'N'; }

template <class T>
struct BlockReflector {
  int64_t k = 0;                // reflectors
  int64_t rest = 0;             // rows of V beside the triangle
  const T* triangle = nullptr;  // null: elsewhere, or the identity
  const T* rectangle = nullptr;
  int64_t ld = 1;
  bool backward = false;  // the triangle has the last rows
  bool rowwise = false;   // V^H is stored

  // `length` rows of V, direction and storage as the published routines name them.
  static BlockReflector stored(bool backward, bool rowwise, int64_t length, int64_t k, const T* v, int64_t ldv) {
    const int64_t rest = length - k, step = rowwise ? ldv : 1;
    return {k, rest, backward ? v + rest * step : v, backward ? v : v + k * step, ldv, backward, rowwise};
  }

  char op() const { return rowwise ? 'C' : 'N'; }
  char uplo() const { return backward == rowwise ? 'L' : 'U'; }
  int64_t triangle_row() const { return backward ? rest : 0; }
  int64_t rectangle_row() const { return backward || !triangle ? 0 : k; }

  // W = V^H * C, for so many columns of C; W has k rows and no gaps.
  void multiply(const T* c, int64_t ldc, int64_t columns, T* w) const {
    if (triangle) {
      copy(k, columns, c + triangle_row(), ldc, w, k);
      serial::trmm('L', uplo(), adjoint(op()), 'U', k, columns, T(1), triangle, ld, w, k);
    } else {
      std::fill_n(w, k * columns, T(0));
    }
    if (rest > 0)
      serial::gemm(adjoint(op()), 'N', k, columns, rest, T(1), rectangle, ld, c + rectangle_row(), ldc, T(1), w, k);
  }
  // C -= V * W, and W is lost.
  void subtract(T* w, int64_t columns, T* c, int64_t ldc) const {
    if (rest > 0) serial::gemm(op(), 'N', rest, columns, k, T(-1), rectangle, ld, w, k, T(1), c + rectangle_row(), ldc);
    if (!triangle) return;
    serial::trmm('L', uplo(), op(), 'U', k, columns, T(1), triangle, ld, w, k);
    subtract(k, columns, w, k, c + triangle_row(), ldc);
  }

  // The same with the adjoint of W, which has a row for each column of C: W = C^H * V, and C -= V * W^H.
  void multiply_adjoint(const T* c, int64_t ldc, int64_t columns, T* w, int64_t ldw) const {
    for (int64_t j = 0; j < columns; ++j)
      for (int64_t i = 0; i < k; ++i) w[j + i * ldw] = conjugate(c[triangle_row() + i + j * ldc]);
    serial::trmm('R', uplo(), op(), 'U', columns, k, T(1), triangle, ld, w, ldw);
    if (rest > 0)
      serial::gemm('C', op(), columns, k, rest, T(1), c + rectangle_row(), ldc, rectangle, ld, T(1), w, ldw);
  }
  void subtract_adjoint(T* w, int64_t ldw, int64_t columns, T* c, int64_t ldc) const {
    if (rest > 0)
      serial::gemm(op(), 'C', rest, columns, k, T(-1), rectangle, ld, w, ldw, T(1), c + rectangle_row(), ldc);
    serial::trmm('R', uplo(), adjoint(op()), 'U', columns, k, T(1), triangle, ld, w, ldw);
    for (int64_t j = 0; j < columns; ++j)
      for (int64_t i = 0; i < k; ++i) c[triangle_row() + i + j * ldc] -= conjugate(w[j + i * ldw]);
  }

  // W = C * V for so many rows of C, and C -= W * V^H.
  void multiply_right(const T* c, int64_t ldc, int64_t rows, T* w, int64_t ldw) const {
    copy(rows, k, c + triangle_row() * ldc, ldc, w, ldw);
    serial::trmm('R', uplo(), op(), 'U', rows, k, T(1), triangle, ld, w, ldw);
    if (rest > 0)
      serial::gemm('N', op(), rows, k, rest, T(1), c + rectangle_row() * ldc, ldc, rectangle, ld, T(1), w, ldw);
  }
  void subtract_right(T* w, int64_t ldw, int64_t rows, T* c, int64_t ldc) const {
    if (rest > 0)
      serial::gemm('N', adjoint(op()), rows, rest, k, T(-1), w, ldw, rectangle, ld, T(1), c + rectangle_row() * ldc,
                   ldc);
    serial::trmm('R', uplo(), adjoint(op()), 'U', rows, k, T(1), triangle, ld, w, ldw);
    subtract(rows, k, w, ldw, c + triangle_row() * ldc, ldc);
  }

 private:
  static void copy(int64_t m, int64_t n, const T* a, int64_t lda, T* b, int64_t ldb) {
    for (int64_t j = 0; j < n; ++j) std::copy_n(a + j * lda, m, b + j * ldb);
  }
  static void subtract(int64_t m, int64_t n, const T* a, int64_t lda, T* b, int64_t ldb) {
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = 0; i < m; ++i) b[i + j * ldb] -= a[i + j * lda];
  }
};

// The triangular factor T of the block reflector: upper, or lower if backward. The other triangle stays as it is.
template <class T>
void form_factor(const BlockReflector<T>& v, const T* tau, T* t, int64_t ldt);

// Its two steps, for threads that have rows of their own: products whose sum over all rows of V is V^H * V without its
// diagonal, in that triangle of t, and T in their place.
template <class T>
void multiply_reflectors(const BlockReflector<T>& v, T* t, int64_t ldt);
template <class T>
void finish_factor(bool backward, int64_t k, const T* tau, T* t, int64_t ldt);

}  // namespace ozr::core
