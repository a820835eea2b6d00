// Dot products of single-precision vectors, added up in double precision. The published ones add runs of products in
// single precision.
#include "common/builds.h"
#include "common/splits.h"
#include "core/blas/kernels.h"

namespace {

OZR_HOT double contiguous(int64_t n, const float* x, const float* y) {
  constexpr int together = 32;  // sums of their own, so that they fill vectors
  double sums[together] = {}, sum = 0;
  int64_t i = 0;
  for (; i + together <= n; i += together)
    for (int k = 0; k < together; ++k) sums[k] += static_cast<double>(x[i + k]) * y[i + k];
  for (const double part : sums) sum += part;
  for (; i < n; ++i) sum += static_cast<double>(x[i]) * y[i];
  return sum;
}

}  // namespace

extern "C" double ozr_blas_xdsdot(ozr_in n, const float* x, ozr_in incx, const float* y, ozr_in incy) {
  if (*incx == 1 && *incy == 1) return contiguous(*n, x, y);
  x = ozr::slice_base(x, *n, *incx, {0, 1});
  y = ozr::slice_base(y, *n, *incy, {0, 1});
  double sum = 0;
  for (int64_t i = 0; i < *n; ++i) sum += static_cast<double>(x[i * *incx]) * y[i * *incy];
  return sum;
}

extern "C" float ozr_blas_xsdsdot(ozr_in n, const float* shift, const float* x, ozr_in incx, const float* y,
                                  ozr_in incy) {
  return static_cast<float>(*shift + ozr_blas_xdsdot(n, x, incx, y, incy));
}
