// Serial multiplies, triangular solves and copies of batches in compact storage: the arguments of the entries, but
// complex factors go by value too. The matrices begin at the addresses given.
#pragma once

#include "common/builds.h"
#include "ozr/blas_batch.h"

namespace ozr::kernel {
template <class T>
struct Compact;
}

#define OZR_COMPACT_KERNELS(p, T)                                                                \
  extern "C" {                                                                                   \
  OZR_API void ozr_blas_x##p##gemm_compact(OZR_GEMM_COMPACT_TYPES(::ozr::real_t<T>, T));         \
  OZR_API void ozr_blas_x##p##trsm_compact(OZR_TRSM_COMPACT_TYPES(::ozr::real_t<T>, T));         \
  OZR_API void ozr_blas_x##p##gepack_compact(OZR_GEPACK_COMPACT_TYPES(T, ::ozr::real_t<T>));     \
  OZR_API void ozr_blas_x##p##geunpack_compact(OZR_GEUNPACK_COMPACT_TYPES(T, ::ozr::real_t<T>)); \
  }                                                                                              \
  template <>                                                                                    \
  struct ozr::kernel::Compact<T> {                                                               \
    static constexpr auto gemm = &ozr_blas_x##p##gemm_compact;                                   \
    static constexpr auto trsm = &ozr_blas_x##p##trsm_compact;                                   \
    static constexpr auto gepack = &ozr_blas_x##p##gepack_compact;                               \
    static constexpr auto geunpack = &ozr_blas_x##p##geunpack_compact;                           \
  };
OZR_FOR_ELEMENTS(OZR_COMPACT_KERNELS)
#undef OZR_COMPACT_KERNELS
