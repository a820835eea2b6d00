// The serial block reflector kernels: larft forms T, larfb applies H or its adjoint.
#include "core/lapack/block_reflector.h"

#include "common/letters.h"
#include "common/splits.h"

namespace ozr::core {
namespace {

constexpr int64_t few_reflectors = 8;  // that are multiplied one by one

// The half of some reflectors that has elements in the triangle's rows of the other, and that one.
struct Halves {
  Range longer, shorter;
};
Halves halves(Range all, bool backward) {
  const int64_t half = all.count / 2;
  const Range front{all.first, half}, back{all.first + half, all.count - half};
  return backward ? Halves{back, front} : Halves{front, back};
}

// The triangle of X^H * X, for so many rows of X, which is stored as V is.
template <class T>
void add_squares(const BlockReflector<T>& v, int64_t k, int64_t rows, const T* x, real_t<T> beta, T* t, int64_t ldt) {
  const char uplo = v.backward ? 'L' : 'U', op = adjoint(v.op());
  const real_t<T> one = 1;
  if constexpr (is_complex<T>) kernel::herk(&uplo, &op, &k, &rows, &one, x, &v.ld, &beta, t, &ldt);
  else kernel::syrk(&uplo, &op, &k, &rows, &one, x, &v.ld, &beta, t, &ldt);
}

// Products of some reflectors, of their elements in as many rows of the triangle.
template <class T>
void multiply_triangle(const BlockReflector<T>& v, Range some, T* t, int64_t ldt) {
  const int64_t down = v.rowwise ? v.ld : 1, across = v.rowwise ? 1 : v.ld;
  if (some.count > few_reflectors) {
    const auto [longer, shorter] = halves(some, v.backward);
    const T* const x = v.triangle + shorter.first * down + longer.first * across;
    T* const between = t + longer.first + shorter.first * ldt;
    for (int64_t j = 0; j < shorter.count; ++j)
      for (int64_t i = 0; i < longer.count; ++i) {
        const T element = x[j * down + i * across];
        between[i + j * ldt] = v.rowwise ? element : conjugate(element);
      }
    serial::trmm('R', v.uplo(), v.op(), 'U', longer.count, shorter.count, T(1), v.triangle + shorter.first * (v.ld + 1),
                 v.ld, between, ldt);
    multiply_triangle(v, longer, t, ldt);
    multiply_triangle(v, shorter, t, ldt);
    return add_squares(v, longer.count, shorter.count, x, real_t<T>(1), t + longer.first * (ldt + 1), ldt);
  }
  for (int64_t j = some.first; j < some.end(); ++j)
    for (int64_t i = v.backward ? j + 1 : some.first; i < (v.backward ? some.end() : j); ++i) {
      // Row j is where the shorter reflector has its 1.
      const T *const x = v.triangle + i * across, *const y = v.triangle + j * across;
      T sum = conjugate(x[j * down]);
      for (int64_t r = v.backward ? some.first : j + 1; r < (v.backward ? j : some.end()); ++r)
        sum += conjugate(x[r * down]) * y[r * down];
      t[i + j * ldt] = v.rowwise ? conjugate(sum) : sum;
    }
}

template <class T>
void larft(ozr_letter direct, ozr_letter storev, ozr_in n, ozr_in k, const T* v, ozr_in ldv, const T* tau, T* t,
           ozr_in ldt) {
  if (*n > 0 && *k > 0)
    form_factor(BlockReflector<T>::stored(!is(direct, 'F'), !is(storev, 'C'), *n, *k, v, *ldv), tau, t, *ldt);
}

// `work` is a block of k columns, with a row for each column of C, or for each row if applied from the right. Callers
// keep other things below it.
template <class T>
void larfb(ozr_letter side, ozr_letter trans, ozr_letter direct, ozr_letter storev, ozr_in m, ozr_in n, ozr_in k,
           const T* v, ozr_in ldv, const T* t, ozr_in ldt, T* c, ozr_in ldc, T* work, ozr_in ldwork) {
  if (*m <= 0 || *n <= 0 || *k <= 0) return;
  const bool left = is(side, 'L'), backward = !is(direct, 'F');
  const auto reflector = BlockReflector<T>::stored(backward, !is(storev, 'C'), left ? *m : *n, *k, v, *ldv);
  const char uplo = backward ? 'L' : 'U', op = is(trans, 'N') ? 'N' : 'C';
  if (left && *ldwork == *n) {  // without gaps the block can be taken the other way round, which saves transposing
    reflector.multiply(c, *ldc, *n, work);
    serial::trmm('L', uplo, op, 'N', *k, *n, T(1), t, *ldt, work, *k);
    reflector.subtract(work, *n, c, *ldc);
  } else if (left) {
    reflector.multiply_adjoint(c, *ldc, *n, work, *ldwork);
    serial::trmm('R', uplo, adjoint(op), 'N', *n, *k, T(1), t, *ldt, work, *ldwork);
    reflector.subtract_adjoint(work, *ldwork, *n, c, *ldc);
  } else {
    reflector.multiply_right(c, *ldc, *m, work, *ldwork);
    serial::trmm('R', uplo, op, 'N', *m, *k, T(1), t, *ldt, work, *ldwork);
    reflector.subtract_right(work, *ldwork, *m, c, *ldc);
  }
}

}  // namespace

template <class T>
void multiply_reflectors(const BlockReflector<T>& v, T* t, int64_t ldt) {
  if (v.triangle) multiply_triangle(v, {0, v.k}, t, ldt);
  add_squares(v, v.k, v.rest, v.rectangle, real_t<T>(v.triangle ? 1 : 0), t, ldt);
}

template <class T>
void finish_factor(bool backward, int64_t k, const T* tau, T* t, int64_t ldt) {
  const char uplo = backward ? 'L' : 'U';
  if (k > few_reflectors) {
    const auto [longer, shorter] = halves({0, k}, backward);
    T *const first = t + longer.first * (ldt + 1), *const second = t + shorter.first * (ldt + 1);
    T* const between = t + longer.first + shorter.first * ldt;
    finish_factor(backward, longer.count, tau + longer.first, first, ldt);
    finish_factor(backward, shorter.count, tau + shorter.first, second, ldt);
    serial::trmm('L', uplo, 'N', 'N', longer.count, shorter.count, T(-1), first, ldt, between, ldt);
    serial::trmm('R', uplo, 'N', 'N', longer.count, shorter.count, T(1), second, ldt, between, ldt);
    return;
  }
  const int64_t one = 1;
  for (int64_t step = 0; step < k; ++step) {
    const int64_t j = backward ? k - 1 - step : step, first = backward ? j + 1 : 0;
    T* const column = t + first + j * ldt;
    for (int64_t i = 0; i < step; ++i) column[i] *= -tau[j];
    kernel::trmv(&uplo, "N", "N", &step, t + first * (ldt + 1), &ldt, column, &one);
    t[j * (ldt + 1)] = tau[j];
  }
}

template <class T>
void form_factor(const BlockReflector<T>& v, const T* tau, T* t, int64_t ldt) {
  multiply_reflectors(v, t, ldt);
  finish_factor(v.backward, v.k, tau, t, ldt);
}

#define INSTANTIATE(p, T)                                                             \
  template OZR_API void form_factor(const BlockReflector<T>&, const T*, T*, int64_t); \
  template OZR_API void multiply_reflectors(const BlockReflector<T>&, T*, int64_t);   \
  template OZR_API void finish_factor(bool, int64_t, const T*, T*, int64_t);
OZR_FOR_ELEMENTS(INSTANTIATE)

#define EXPORT(p, T)                                                                                                 \
  OZR_EXPORT(void, ozr_lapack_x##p##larft, larft<T>, ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, ozr_in,       \
             const T*, T*, ozr_in)                                                                                   \
  OZR_EXPORT(void, ozr_lapack_x##p##larfb, larfb<T>, ozr_letter, ozr_letter, ozr_letter, ozr_letter, ozr_in, ozr_in, \
             ozr_in, const T*, ozr_in, const T*, ozr_in, T*, ozr_in, T*, ozr_in)
OZR_FOR_ELEMENTS(EXPORT)

}  // namespace ozr::core
