// ozr_blas_ozr_?gemm_jit: the arguments and the result of ?gemm, without the preparations that only pay in larger
// products.
#pragma once

#include "common/builds.h"
#include "ozr/blas_batch.h"

namespace ozr::core {
inline constexpr int64_t deepest_small_multiply = 512;  // deeper ones go to the ordinary kernel
}

#define OZR_SMALL_MULTIPLY(p, T)                                                                                    \
  extern "C" OZR_API void ozr_blas_ozr_##p##gemm_jit(OZR_GEMM_TYPES(T));                                            \
  namespace ozr::kernel {                                                                                           \
  inline void gemm_jit(OZR_PARAMS(OZR_GEMM_TYPES(T))) { ozr_blas_ozr_##p##gemm_jit(OZR_NAMES(OZR_GEMM_TYPES(T))); } \
  }
OZR_FOR_ELEMENTS(OZR_SMALL_MULTIPLY)
#undef OZR_SMALL_MULTIPLY
