// Plane rotations: found from numbers of any size, and the modified ones applied in vectors.
#include <algorithm>
#include <cmath>

#include "common/builds.h"
#include "core/blas/kernels.h"
#include "core/common/published.h"

extern "C" void srotg_(...);
extern "C" void drotg_(...);

namespace {

using namespace ozr;

// The published routine squares the numbers: those out of its range are brought near 1 by a power of two, which the
// length r alone has to give back.
template <class R>
void rotg(void (*published)(...), R* a, R* b, R* c, R* s) {
  const R size = std::max(std::abs(*a), std::abs(*b));
  constexpr int far = std::numeric_limits<R>::max_exponent / 4;
  if (!(size > 0 && std::isfinite(size)) || std::abs(std::ilogb(size)) < far)
    return core::call_published(published, a, b, c, s);
  const int exponent = std::ilogb(size);
  R near_a = std::scalbn(*a, -exponent), near_b = std::scalbn(*b, -exponent);
  core::call_published(published, &near_a, &near_b, c, s);
  *a = std::scalbn(near_a, exponent);
  *b = near_b;  // from which c and s can be had again
}

// r has the direction of a. The squares of any two numbers fit into long double.
template <class R>
void rotg(std::complex<R>* a, const std::complex<R>* b, R* c, std::complex<R>* s) {
  using Wide = std::complex<long double>;
  const Wide from(*a), other(*b);
  if (from == Wide()) {
    *c = 0, *s = 1, *a = *b;
    return;
  }
  const long double size = std::sqrt(std::norm(from)), length = std::sqrt(std::norm(from) + std::norm(other));
  const Wide direction = from / size;
  *c = static_cast<R>(size / length);
  *s = std::complex<R>(direction * std::conj(other) / length);
  *a = std::complex<R>(direction * length);
}

// Which elements of H are stored behind this number, by columns. The others are ones; beside the diagonal the lower is
// -1.
enum Form { rescaled = -1, ones_on_diagonal = 0, ones_beside = 1, identity = -2 };

// H, which makes the second component of (x, y) zero, and the squared weights that go with it. Wide numbers hold every
// product of the arguments. At the end the weights are brought near 1; the published routine never ends there when one
// has overflowed.
template <class R>
void rotmg(R* d1, R* d2, R* x, const R* y, R* param) {
  using Wide = long double;
  const Wide weight1 = *d1, weight2 = *d2, x1 = *x, y1 = *y, p1 = weight1 * x1, p2 = weight2 * y1;
  if (p2 == 0) {
    param[0] = identity;
    return;
  }
  const bool keeps_x = std::abs(p1 * x1) > std::abs(p2 * y1);
  const Wide ratio = keeps_x ? y1 / x1 : x1 / y1, weights = keeps_x ? p2 / p1 : p1 / p2, u = 1 + ratio * weights;
  if (weight1 < 0 || u <= 0 || (!keeps_x && p2 * y1 < 0)) {  // no rotation has such weights
    *d1 = *d2 = *x = 0;
    param[0] = rescaled;
    std::fill_n(param + 1, 4, R(0));
    return;
  }
  Form form = keeps_x ? ones_on_diagonal : ones_beside;
  Wide weight[] = {(keeps_x ? weight1 : weight2) / u, (keeps_x ? weight2 : weight1) / u};
  Wide length = (keeps_x ? x1 : y1) * u;
  Wide h[2][2] = {{keeps_x ? 1 : weights, keeps_x ? weights : 1}, {keeps_x ? -ratio : -1, keeps_x ? 1 : ratio}};

  constexpr Wide unit = 4096;
  for (int row = 0; row < 2; ++row) {
    const auto multiply = [&](Wide factor) {
      weight[row] *= factor * factor;
      for (Wide& element : h[row]) element /= factor;
      if (row == 0) length /= factor;
      form = rescaled;
    };
    if (weight[row] == 0 || !std::isfinite(weight[row])) continue;
    while (std::abs(weight[row]) <= 1 / (unit * unit)) multiply(unit);
    while (std::abs(weight[row]) >= unit * unit) multiply(1 / unit);
  }
  *d1 = static_cast<R>(weight[0]), *d2 = static_cast<R>(weight[1]), *x = static_cast<R>(length);
  param[0] = form;
  if (form != ones_beside) param[2] = static_cast<R>(h[1][0]), param[3] = static_cast<R>(h[0][1]);
  if (form != ones_on_diagonal) param[1] = static_cast<R>(h[0][0]), param[4] = static_cast<R>(h[1][1]);
}

template <class R>
struct Turn {
  R h11, h21, h12, h22;
  void operator()(R& x, R& y) const {
    const R old_x = x, old_y = y;
    x = h11 * old_x + h12 * old_y;
    y = h21 * old_x + h22 * old_y;
  }
};

template <class R>
OZR_HOT void turn_all(int64_t n, const Turn<R> turn, R* x, R* y) {
  for (int64_t i = 0; i < n; ++i) turn(x[i], y[i]);
}

template <class R>
void rotm(int64_t n, R* x, int64_t incx, R* y, int64_t incy, const R* param) {
  const R form = param[0];
  if (n < 1 || form == R(identity)) return;
  Turn<R> turn{param[1], param[2], param[3], param[4]};
  if (form == R(ones_on_diagonal)) turn.h11 = turn.h22 = 1;
  if (form > R(ones_on_diagonal)) turn.h12 = 1, turn.h21 = -1;
  constexpr int64_t worth_vectors = 8;
  if (incx == 1 && incy == 1 && n >= worth_vectors) return turn_all(n, turn, x, y);
  if (incx < 0) x -= (n - 1) * incx;
  if (incy < 0) y -= (n - 1) * incy;
#pragma GCC unroll 4
  for (; n > 0; --n, x += incx, y += incy) {
    R new_x = *x, new_y = *y;
    turn(new_x, new_y);
    asm("" : "+x"(new_x), "+x"(new_y));  // vectors would take longer to gather
    *x = new_x;
    *y = new_y;
  }
}

}  // namespace

#define EXPORT_REAL(p, T)                                                                                       \
  extern "C" OZR_API void ozr_blas_x##p##rotg(T* a, T* b, T* c, T* s) { rotg(p##rotg_, a, b, c, s); }           \
  extern "C" OZR_API void ozr_blas_x##p##rotmg(T* d1, T* d2, T* x, const T* y, T* param) {                      \
    rotmg(d1, d2, x, y, param);                                                                                 \
  }                                                                                                             \
  extern "C" OZR_API void ozr_blas_x##p##rotm(ozr_in n, T* x, ozr_in incx, T* y, ozr_in incy, const T* param) { \
    rotm(*n, x, *incx, y, *incy, param);                                                                        \
  }
OZR_FOR_REAL(EXPORT_REAL)
#define EXPORT_COMPLEX(p, T) \
  extern "C" OZR_API void ozr_blas_x##p##rotg(T* a, T* b, ozr::real_t<T>* c, T* s) { rotg(a, b, c, s); }
OZR_FOR_COMPLEX(EXPORT_COMPLEX)
