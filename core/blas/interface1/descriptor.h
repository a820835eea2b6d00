// Kernel interface 1: a descriptor says which blocks suit the processor, and one multiply takes operands as they are or
// packed. The 3M multiplies use it on every interface.
//
// A packed block of op(A) lies in strips of `row_granule` rows, one of op(B) in strips of `column_granule` columns;
// `leading`, the granule times the depth, leads from strip to strip. The last strip is filled up, and a depth is at
// most the descriptor's `depth_block`.
#pragma once

#include <cstddef>

#include "common/builds.h"
#include "ozr/blas.h"

namespace ozr::blas {

// Which operands of `multiply` are packed. The others are hints for operands in place.
enum KernelMode : int32_t {
  in_place = 0,
  in_place_cells = 2,
  in_place_pairs = 4,
  in_place_balanced = 128,
  packed_a_wide = 8,
  packed_a = 16,
  packed_b = 32,
  packed_both = 64
};

struct packed_format {
  int64_t reserved;
  int64_t bytes;               // of one packed block
  int32_t alignment_exponent;  // blocks begin at multiples of 2 to this power
  int32_t reserved20;
};

template <class T>
struct gemm_kernel_desc {
  // `trans` is the letter of the operand.
  using Copy = void (*)(ozr_letter trans, int64_t lines, int64_t depth, const T* source, int64_t ld, T* to,
                        int64_t leading);
  // A complex block as three real panels: real parts, imaginary parts, and their sums. `ld` counts real numbers.
  using PackParts = void (*)(ozr_letter trans, int64_t lines, int64_t depth, const T* source, int64_t ld,
                             T* const panels[3]);
  enum : uint32_t { takes_parts = 0x140 };

  int64_t reserved0;
  uint32_t flags, reserved12;
  int64_t row_block, column_block, depth_block;
  int64_t row_granule, column_granule, depth_granule;
  int64_t reserved64[4];
  packed_format a;
  int64_t reserved120;
  packed_format b;
  void (*choose_blocks)(int64_t m, int64_t n, int64_t k, gemm_kernel_desc*);
  void (*get_bufs_size)(gemm_kernel_desc*);  // after a change of block sizes; may lower the depth
  void* reserved168;
  Copy copy_a, copy_a_transposed;
  void* reserved192;
  Copy copy_b, copy_b_transposed;
  void* reserved216;
  PackParts pack_parts_of_a, pack_parts_of_b;
  void* reserved240[5];
};
static_assert(sizeof(gemm_kernel_desc<double>) == 280 && offsetof(gemm_kernel_desc<double>, row_granule) == 40);
static_assert(offsetof(gemm_kernel_desc<float>, a) == 96 && offsetof(gemm_kernel_desc<float>, b) == 128);
static_assert(offsetof(gemm_kernel_desc<float>, get_bufs_size) == 160 &&
              offsetof(gemm_kernel_desc<float>, copy_a) == 176);
static_assert(offsetof(gemm_kernel_desc<float>, copy_b) == 200 &&
              offsetof(gemm_kernel_desc<float>, pack_parts_of_a) == 224);

template <class T>
struct Interface1;

}  // namespace ozr::blas

#define OZR_DECLARE_INTERFACE_1(p, T)                                                                                 \
  extern "C" {                                                                                                        \
  OZR_API int32_t ozr_blas_##p##gemm_api_support(void); /* 1: there are descriptors */                                \
  OZR_API void ozr_blas_##p##gemm_get_optimal_kernel(ozr::blas::gemm_kernel_desc<T>*);                                \
  OZR_API void ozr_blas_x##p##gemm_par(ozr_letter transa, ozr_letter transb, ozr_in m, ozr_in n, ozr_in k,            \
                                       const T* alpha, const T* a, ozr_in lda, const T* b, ozr_in ldb, const T* beta, \
                                       T* c, ozr_in ldc, int32_t mode, const ozr::blas::gemm_kernel_desc<T>*);        \
  }                                                                                                                   \
  template <>                                                                                                         \
  struct ozr::blas::Interface1<T> {                                                                                   \
    static constexpr auto api_support = ozr_blas_##p##gemm_api_support;                                               \
    static constexpr auto get_optimal_kernel = ozr_blas_##p##gemm_get_optimal_kernel;                                 \
    static constexpr auto multiply = ozr_blas_x##p##gemm_par;                                                         \
  };
OZR_FOR_ELEMENTS(OZR_DECLARE_INTERFACE_1)
#undef OZR_DECLARE_INTERFACE_1
