// The serial block reflector kernels: larft forms T, larfb applies H or its adjoint.
#include "core/lapack/block_reflector.h"

#include "common/letters.h"

namespace ozr::core {
namespace {

// V^H * V without its diagonal, in the triangle that T takes: the upper one, or the lower one if backward.
template <class T>
void products_of_reflectors(const BlockReflector<T>& v, T* t, int64_t ldt) {
  const char uplo = v.backward ? 'L' : 'U', op = adjoint(v.op());
  const real_t<T> one = 1, zero = 0;
  if constexpr (is_complex<T>) kernel::herk(&uplo, &op, &v.k, &v.rest, &one, v.rectangle, &v.ld, &zero, t, &ldt);
  else kernel::syrk(&uplo, &op, &v.k, &v.rest, &one, v.rectangle, &v.ld, &zero, t, &ldt);

  if (!v.triangle) return;
  const int64_t down = v.rowwise ? v.ld : 1, across = v.rowwise ? 1 : v.ld;
  for (int64_t j = 0; j < v.k; ++j)
    for (int64_t i = v.backward ? j + 1 : 0; i < (v.backward ? v.k : j); ++i) {
      // Row j is where the shorter reflector has its 1.
      const T *const x = v.triangle + i * across, *const y = v.triangle + j * across;
      T sum = conjugate(x[j * down]);
      for (int64_t r = v.backward ? 0 : j + 1; r < (v.backward ? j : v.k); ++r)
        sum += conjugate(x[r * down]) * y[r * down];
      t[i + j * ldt] += v.rowwise ? conjugate(sum) : sum;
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
void form_factor(const BlockReflector<T>& v, const T* tau, T* t, int64_t ldt) {
  products_of_reflectors(v, t, ldt);
  const char uplo = v.backward ? 'L' : 'U';
  const int64_t one = 1;
  for (int64_t step = 0; step < v.k; ++step) {
    const int64_t j = v.backward ? v.k - 1 - step : step, first = v.backward ? j + 1 : 0;
    T* const column = t + first + j * ldt;
    for (int64_t i = 0; i < step; ++i) column[i] *= -tau[j];
    kernel::trmv(&uplo, "N", "N", &step, t + first * (ldt + 1), &ldt, column, &one);
    t[j * (ldt + 1)] = tau[j];
  }
}
#define INSTANTIATE(p, T) template OZR_API void form_factor(const BlockReflector<T>&, const T*, T*, int64_t);
OZR_FOR_ELEMENTS(INSTANTIATE)

#define EXPORT(p, T)                                                                                                 \
  OZR_EXPORT(void, ozr_lapack_x##p##larft, larft<T>, ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, ozr_in,       \
             const T*, T*, ozr_in)                                                                                   \
  OZR_EXPORT(void, ozr_lapack_x##p##larfb, larfb<T>, ozr_letter, ozr_letter, ozr_letter, ozr_letter, ozr_in, ozr_in, \
             ozr_in, const T*, ozr_in, const T*, ozr_in, T*, ozr_in, T*, ozr_in)
OZR_FOR_ELEMENTS(EXPORT)

}  // namespace ozr::core
