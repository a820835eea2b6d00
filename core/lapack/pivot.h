// The division of a column by its pivot, which all LU factorizations share.
#pragma once

#include <cmath>
#include <limits>

#include "common/builds.h"
#include "core/blas/kernels.h"

namespace ozr::core {

template <class T>
void divide_by_pivot(int64_t n, T pivot, T* x) {
  using R = real_t<T>;
  if (std::abs(pivot) < std::numeric_limits<R>::min()) {  // its reciprocal could overflow
    constexpr R lift = 1 / std::numeric_limits<R>::epsilon();
    for (int64_t i = 0; i < n; ++i) x[i] = x[i] * lift / (pivot * lift);
  } else if (n > 0) {
    const T reciprocal = T(1) / pivot;
    const int64_t one = 1;
    kernel::scal(&n, &reciprocal, x, &one);
  }
}

}  // namespace ozr::core
