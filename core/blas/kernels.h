// The serial BLAS kernels ozr_blas_x<p><operation>: the arguments of the entry without the x, the whole operation.
// In templates, ozr::kernel::axpy(...) picks the kernel by its element type.
#pragma once

#include "ozr/blas.h"

#define OZR_KERNEL(name, op, ret, ...)                   \
  extern "C" OZR_API ret ozr_blas_x##name(__VA_ARGS__);  \
  namespace ozr::kernel {                                \
  inline ret op(OZR_PARAMS(__VA_ARGS__)) { return ozr_blas_x##name(OZR_NAMES(__VA_ARGS__)); } \
  }
OZR_BLAS_ENTRIES(OZR_KERNEL)
#undef OZR_KERNEL
