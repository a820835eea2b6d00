// ozr_blas_ozr_?gemm_jit: the arguments and the result of ?gemm, without the preparations that only pay in larger
// products.
#pragma once

#include <cmath>

#include "common/builds.h"
#include "core/blas/gemm_arguments.h"
#include "ozr/blas_batch.h"

namespace ozr::core {
inline constexpr int64_t deepest_small_multiply = 512;  // summed at once

// The product of sound arguments, unless packing pays or it takes more than `longest` microseconds: false, and nothing
// is done then.
template <class T>
OZR_API bool multiply_unpacked(const blas::GemmArguments<T>& g, double longest = HUGE_VAL);

// Microseconds that one thread takes, as estimated.
template <class T>
OZR_API double time_of_product(const blas::GemmArguments<T>& g);

// Any product of sound arguments with the bits of the packed kernel up to a depth of `most_in_order`, so that they
// don't depend on how C is cut.
inline constexpr int64_t most_in_order = 127;
template <class T>
OZR_API void multiply_in_order(const blas::GemmArguments<T>& g);

// y := alpha*A*x + beta*y, with the same sums as above in another order.
template <class T>
OZR_API void multiply_small_vector(int64_t m, int64_t n, T alpha, const T* a, int64_t lda, const T* x, int64_t incx,
                                   T beta, T* y);

}  // namespace ozr::core

#define OZR_SMALL_MULTIPLY(p, T)                                                                                    \
  extern "C" OZR_API void ozr_blas_ozr_##p##gemm_jit(OZR_GEMM_TYPES(T));                                            \
  namespace ozr::kernel {                                                                                           \
  inline void gemm_jit(OZR_PARAMS(OZR_GEMM_TYPES(T))) { ozr_blas_ozr_##p##gemm_jit(OZR_NAMES(OZR_GEMM_TYPES(T))); } \
  }
OZR_FOR_ELEMENTS(OZR_SMALL_MULTIPLY)
#undef OZR_SMALL_MULTIPLY
