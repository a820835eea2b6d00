// The products of small integers and of bfloat16 numbers: element types, and the engine's kernels for them.
//
// The kernels take them from strips of 32-bit elements: four or two integers next to each other along the depth, or
// one number widened to a float. So all drivers for packed panels work on them as well, with depths counted in elements
// of the matrix. They know nothing of offsets (offsets.h).
#pragma once

#include "core/blas/packed/family.h"
#include "ozr/gemm.h"

namespace ozr::blas {

#define OZR_FOR_LOW_PRECISION(X) X(s8u8s32) X(s16s16s32) X(bf16bf16f32)

struct s8u8s32 {
  using A = int8_t;
  using B = uint8_t;
  using Offset = int8_t;
  using C = int32_t;
  using Panel = uint32_t;
  static constexpr const char* routine = "GEMM_S8U8S32";
};
struct s16s16s32 {
  using A = int16_t;
  using B = int16_t;
  using Offset = int16_t;
  using C = int32_t;
  using Panel = int32_t;
  static constexpr const char* routine = "GEMM_S16S16S32";
};
struct bf16bf16f32 {
  using A = ozr_bfloat16;
  using B = ozr_bfloat16;
  using Offset = int16_t;  // none
  using C = float;
  using Panel = float;
  static constexpr const char* routine = "GEMM_BF16BF16F32";
};

}  // namespace ozr::blas

#define OZR_DECLARE_LOW_ENGINE(f)                                                                             \
  extern "C" {                                                                                                \
  OZR_API void ozr_blas_gemm_##f##_map_thread_to_kernel(const ozr::blas::gemm_thread_opts*,                   \
                                                        ozr::blas::gemm_kernel_map*);                         \
  OZR_API void ozr_blas_gemm_##f##_initialize_kernel_info(const ozr::blas::gemm_kernel_map*,                  \
                                                          ozr::blas::gemm_kernel_info<ozr::blas::f::Panel>*); \
  OZR_API void ozr_blas_gemm_##f##_initialize_buffers(const ozr::blas::blas_matrix* a,                        \
                                                      const ozr::blas::blas_matrix* b,                        \
                                                      const ozr::blas::gemm_kernel_map*,                      \
                                                      ozr::blas::gemm_buffer_info*);                          \
  }
OZR_FOR_LOW_PRECISION(OZR_DECLARE_LOW_ENGINE)
#undef OZR_DECLARE_LOW_ENGINE

namespace ozr::blas {

// Panels of integers need no more than the type of their strips.
template <>
struct EngineSetup<uint32_t> {
  static constexpr auto initialize_buffers = ozr_blas_gemm_s8u8s32_initialize_buffers;
};
template <>
struct EngineSetup<int32_t> {
  static constexpr auto initialize_buffers = ozr_blas_gemm_s16s16s32_initialize_buffers;
};

template <class F>
struct LowEngineSetup;
#define OZR_LOW_ENGINE_SETUP(f)                                                                \
  template <>                                                                                  \
  struct LowEngineSetup<f> {                                                                   \
    static constexpr auto map_thread_to_kernel = ozr_blas_gemm_##f##_map_thread_to_kernel;     \
    static constexpr auto initialize_kernel_info = ozr_blas_gemm_##f##_initialize_kernel_info; \
  };
OZR_FOR_LOW_PRECISION(OZR_LOW_ENGINE_SETUP)
#undef OZR_LOW_ENGINE_SETUP

// A family as packed/family.h wants it.
template <class F>
struct LowPrecision : F {
  using typename F::Panel;
  static constexpr int64_t depth_a_step = std::is_same_v<F, bf16bf16f32> ? 1 : 4 / sizeof(typename F::A);
  static constexpr bool stores_sums = !std::is_same_v<F, bf16bf16f32>;

  static gemm_kernel_info<Panel> kernels(const gemm_thread_opts& opts) {
    gemm_kernel_info<Panel> info;
    LowEngineSetup<F>::map_thread_to_kernel(&opts, &info.map);
    LowEngineSetup<F>::initialize_kernel_info(&info.map, &info);
    return info;
  }
  static gemm_buffer_info buffers(const gemm_kernel_info<Panel>& info) { return buffer_info<Panel>({}, {}, info); }
};

}  // namespace ozr::blas
