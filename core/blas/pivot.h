// The division of a column by its pivot, which all LU factorizations share.
#pragma once

#include <cmath>
#include <limits>

#include "common/builds.h"
#include "core/blas/kernels.h"

namespace ozr::core {

// At most 1.5 times the absolute value, but without a root.
template <class T>
real_t<T> size_of(const T& x) {
  if constexpr (is_complex<T>) return std::abs(x.real()) + std::abs(x.imag());
  else return std::abs(x);
}

template <class T>
bool is_subnormal(const T& pivot) {  // or zero; its reciprocal could overflow
  constexpr auto least = std::numeric_limits<real_t<T>>::min();
  return std::abs(std::real(pivot)) < least && std::abs(std::imag(pivot)) < least;
}
bool has_subnormal_pivot(int64_t n, const auto& diagonal) {  // diagonal(i) is a pivot
  for (int64_t i = 0; i < n; ++i)
    if (is_subnormal(diagonal(i))) return true;
  return false;
}
template <class T>
bool has_subnormal_pivot(int64_t n, const T* a, int64_t lda) {
  return has_subnormal_pivot(n, [=](int64_t i) { return a[i * (lda + 1)]; });
}

// Makes subnormal numbers normal ones.
template <class R>
inline constexpr R lift = 1 / std::numeric_limits<R>::epsilon();

template <class T>
void divide_by_pivot(int64_t n, T pivot, T* x) {
  using R = real_t<T>;
  if (is_subnormal(pivot)) {
    for (int64_t i = 0; i < n; ++i) x[i] = x[i] * lift<R> / (pivot * lift<R>);
  } else if (n > 0) {
    const T reciprocal = T(1) / pivot;
    const int64_t one = 1;
    kernel::scal(&n, &reciprocal, x, &one);
  }
}

}  // namespace ozr::core
