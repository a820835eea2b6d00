// ozr_blas_x?ptrmm: a multiply with a triangle in packed storage.
#pragma once

#include "common/builds.h"
#include "core/blas/engine/engine.h"
#include "ozr/blas_batch.h"

namespace ozr::blas {

// The place of the first wrong argument, 0 if there is none. Any side but the left one is the right one.
inline int64_t wrong_ptrmm_argument(ozr_letter uplo, ozr_letter transa, ozr_letter diag, int64_t m, int64_t ldb) {
  return option_code(uplo, "UL", -1) < 0      ? 2
         : option_code(transa, "NTC", -1) < 0 ? 3
         : option_code(diag, "UN", -1) < 0    ? 4
         : ldb < m                            ? 10
                                              : 0;
}

}  // namespace ozr::blas

#define OZR_PTRMM_KERNEL(p, T)                                                                               \
  extern "C" OZR_API void ozr_blas_x##p##ptrmm(OZR_PTRMM_TYPES(T));                                          \
  namespace ozr::kernel {                                                                                    \
  inline void ptrmm(OZR_PARAMS(OZR_PTRMM_TYPES(T))) { ozr_blas_x##p##ptrmm(OZR_NAMES(OZR_PTRMM_TYPES(T))); } \
  }
OZR_FOR_REAL(OZR_PTRMM_KERNEL)
#undef OZR_PTRMM_KERNEL
