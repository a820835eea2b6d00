// The serial LAPACK kernels ozr_lapack_x<p><operation>, with the arguments of the entries.
// In templates, ozr::kernel::getrf(...) picks the kernel by its element type.
#pragma once

#include "core/blas/kernels.h"
#include "ozr/lapack.h"

#define OZR_KERNEL(name, op, ret, ...)                                                          \
  extern "C" OZR_API ret ozr_lapack_x##name(__VA_ARGS__);                                       \
  namespace ozr::kernel {                                                                       \
  inline ret op(OZR_PARAMS(__VA_ARGS__)) { return ozr_lapack_x##name(OZR_NAMES(__VA_ARGS__)); } \
  }
OZR_LAPACK_ENTRIES(OZR_KERNEL)
OZR_LAPACK_OWN(OZR_KERNEL)
#undef OZR_KERNEL
