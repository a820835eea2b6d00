// Dot products of single-precision vectors, added up in double precision. The published ones add runs of products in
// single precision.
#include "common/builds.h"
#include "common/splits.h"
#include "core/blas/kernels.h"

namespace {

OZR_HOT double contiguous(int64_t n, const float* x, const float* y) {
  typedef double Lanes __attribute__((vector_size(64)));
  typedef float Part __attribute__((vector_size(32), aligned(alignof(float)), may_alias));
  const auto lanes = [](const float* from) {
    return __builtin_convertvector(*reinterpret_cast<const Part*>(from), Lanes);
  };
  Lanes sums[4] = {};
  int64_t i = 0;
  for (; i + 32 <= n; i += 32)
    for (int k = 0; k < 4; ++k) sums[k] += lanes(x + i + 8 * k) * lanes(y + i + 8 * k);
  sums[0] += sums[1] + sums[2] + sums[3];
  double sum = 0;
  for (int l = 0; l < 8; ++l) sum += sums[0][l];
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
