// The serial BLAS kernels ozr_blas_x<p><operation>: the arguments of the entry without the x, the whole operation.
// In templates, ozr::kernel::axpy(...) picks the kernel by its element type.
#pragma once

#include "ozr/blas.h"

#define OZR_KERNEL(name, op, ret, ...)                                                        \
  extern "C" OZR_API ret ozr_blas_x##name(__VA_ARGS__);                                       \
  namespace ozr::kernel {                                                                     \
  inline ret op(OZR_PARAMS(__VA_ARGS__)) { return ozr_blas_x##name(OZR_NAMES(__VA_ARGS__)); } \
  }
OZR_BLAS_ENTRIES(OZR_KERNEL)
#undef OZR_KERNEL

namespace ozr::kernel {
// A complex dot product as a value.
#define OZR_DOT_VALUE(op, T)                                                \
  inline T op(ozr_in n, const T* x, ozr_in incx, const T* y, ozr_in incy) { \
    T result;                                                               \
    op(&result, n, x, incx, y, incy);                                       \
    return result;                                                          \
  }
OZR_DOT_VALUE(dotc, ozr_complex8)
OZR_DOT_VALUE(dotu, ozr_complex8)
OZR_DOT_VALUE(dotc, ozr_complex16)
OZR_DOT_VALUE(dotu, ozr_complex16)
#undef OZR_DOT_VALUE
}  // namespace ozr::kernel
