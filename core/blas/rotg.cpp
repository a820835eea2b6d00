// Plane rotations from numbers of any size: the published routine squares them. Out of its range they are brought near
// 1 by a power of two, which the length r alone has to give back.
#include <algorithm>
#include <cmath>

#include "common/builds.h"
#include "core/blas/kernels.h"
#include "core/common/published.h"

#define DECLARE(p, T) extern "C" void p##rotg_(...);
OZR_FOR_ELEMENTS(DECLARE)

namespace {

using namespace ozr;

template <class T, class S>
void rotg(void (*published)(...), T* a, T* b, real_t<T>* c, S* s) {
  using R = real_t<T>;
  const R size =
      std::max({std::abs(std::real(*a)), std::abs(std::imag(*a)), std::abs(std::real(*b)), std::abs(std::imag(*b))});
  constexpr int far = std::numeric_limits<R>::max_exponent / 4;
  if (!(size > 0 && std::isfinite(size)) || std::abs(std::ilogb(size)) < far)
    return core::call_published(published, a, b, c, s);
  const int exponent = std::ilogb(size);
  const auto times_power = [](T x, int power) {
    if constexpr (is_complex<T>) return T(std::scalbn(x.real(), power), std::scalbn(x.imag(), power));
    else return std::scalbn(x, power);
  };
  T near_a = times_power(*a, -exponent), near_b = times_power(*b, -exponent);
  core::call_published(published, &near_a, &near_b, c, s);
  *a = times_power(near_a, exponent);
  if constexpr (!is_complex<T>) *b = near_b;  // from which c and s can be had again
}

}  // namespace

#define EXPORT(p, T) \
  extern "C" OZR_API void ozr_blas_x##p##rotg(T* a, T* b, ozr::real_t<T>* c, T* s) { rotg(p##rotg_, a, b, c, s); }
OZR_FOR_ELEMENTS(EXPORT)
