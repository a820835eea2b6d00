// What the packing and computing code has to know of a kind of product: its element types and its kernels.
#pragma once

#include "core/blas/engine/engine.h"

namespace ozr::blas {

// The elements that the kernels multiply are those of the matrices.
template <class T>
struct SameElements {
  using A = T;
  using B = T;
  using C = T;
  using Panel = T;                            // of packed strips
  static constexpr int64_t depth_a_step = 1;  // along the depth, how many elements of the matrix make one of a strip
  static constexpr bool stores_sums = false;  // of the rows or columns, behind the header of a packed matrix

  static gemm_kernel_info<T> kernels(const gemm_thread_opts& opts) {
    const blas_matrix none{};
    return kernel_info(gemm_call_ctxt<T>{}, none, none, none, opts);
  }
  static gemm_buffer_info buffers(const gemm_kernel_info<T>& info) { return buffer_info<T>({}, {}, info); }
};

}  // namespace ozr::blas
