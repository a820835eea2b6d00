// ozr_blas_x?ptrmm: a multiply with a triangle in packed storage.
#pragma once

#include "common/builds.h"
#include "ozr/blas_batch.h"

#define OZR_PTRMM_KERNEL(p, T)                                                                               \
  extern "C" OZR_API void ozr_blas_x##p##ptrmm(OZR_PTRMM_TYPES(T));                                          \
  namespace ozr::kernel {                                                                                    \
  inline void ptrmm(OZR_PARAMS(OZR_PTRMM_TYPES(T))) { ozr_blas_x##p##ptrmm(OZR_NAMES(OZR_PTRMM_TYPES(T))); } \
  }
OZR_FOR_REAL(OZR_PTRMM_KERNEL)
#undef OZR_PTRMM_KERNEL
