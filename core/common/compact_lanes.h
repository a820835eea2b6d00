// Arithmetic on all matrices of a pack at once, a vector lane each (see compact.h).
#pragma once

#include "core/common/compact.h"

namespace ozr::core::compact {

// The option codes of the C interface.
constexpr int32_t row_major = 101, column_major = 102, not_transposed = 111, conjugate_transposed = 113, upper = 121,
                  lower = 122, unit_diagonal = 132, left_side = 141;

// ---- One element of all matrices of a pack ----

template <class R, int bytes>
struct Register {
  typedef R type __attribute__((vector_size(bytes), aligned(alignof(R)), may_alias));
};
template <class R, int bytes>
using Real = typename Register<R, bytes>::type;

#define OZR_INLINE [[gnu::always_inline]] inline

template <class R, int bytes>
struct Complex {
  using V = Real<R, bytes>;
  V re, im;

  // The sum of products of a and b; either can be conjugated at the end, by a sign of -1.
  struct Sum {
    V rr = {}, ii = {}, ri = {}, ir = {};
    OZR_INLINE void add(const Complex& a, const Complex& b) {
      rr += a.re * b.re;
      ii += a.im * b.im;
      ri += a.re * b.im;
      ir += a.im * b.re;
    }
    OZR_INLINE Complex value(R sign_a, R sign_b) const {
      return {rr - sign_a * sign_b * ii, sign_b * ri + sign_a * ir};
    }
  };
  OZR_INLINE Complex times(std::complex<R> x) const {
    return {re * x.real() - im * x.imag(), re * x.imag() + im * x.real()};
  }
  OZR_INLINE void add(const Complex& a) { re += a.re, im += a.im; }
  OZR_INLINE void subtract_product(const Complex& a, const Complex& b) {
    re -= a.re * b.re - a.im * b.im;
    im -= a.re * b.im + a.im * b.re;
  }
  OZR_INLINE void multiply(const Complex& a) {
    const V r = re * a.re - im * a.im;
    im = re * a.im + im * a.re;
    re = r;
  }
  OZR_INLINE void invert() {  // scaled, so that no square overflows
    const V r = re < 0 ? -re : re, i = im < 0 ? -im : im, scale = r > i ? r : i;
    const V x = re / scale, y = im / scale, size = re * x + im * y;
    re = x / size;
    im = -y / size;
  }
  OZR_INLINE void negate() { re = -re, im = -im; }
  OZR_INLINE void conjugate() { im = -im; }
};

template <class R, int bytes>
struct Plain {
  using V = Real<R, bytes>;
  V re;

  struct Sum {
    V s = {};
    OZR_INLINE void add(const Plain& a, const Plain& b) { s += a.re * b.re; }
    OZR_INLINE Plain value(R, R) const { return {s}; }
  };
  OZR_INLINE Plain times(R x) const { return {re * x}; }
  OZR_INLINE void add(const Plain& a) { re += a.re; }
  OZR_INLINE void subtract_product(const Plain& a, const Plain& b) { re -= a.re * b.re; }
  OZR_INLINE void multiply(const Plain& a) { re *= a.re; }
  OZR_INLINE void invert() { re = 1 / re; }
  OZR_INLINE void negate() { re = -re; }
  OZR_INLINE void conjugate() {}
};

template <class T, int bytes>
using Lanes = std::conditional_t<is_complex<T>, Complex<real_t<T>, bytes>, Plain<real_t<T>, bytes>>;

// The matrices of one pack.
template <class E>
struct Pack {
  E* data;
  int64_t row_step, column_step;
  OZR_INLINE E& operator()(int64_t i, int64_t j) const { return data[i * row_step + j * column_step]; }
};

}  // namespace ozr::core::compact
