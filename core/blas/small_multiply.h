// ozr_blas_ozr_?gemm_jit: the arguments and the result of ?gemm, without the preparations that only pay in larger
// products.
#pragma once

#include "common/builds.h"
#include "core/blas/gemm_arguments.h"
#include "ozr/blas_batch.h"

namespace ozr::core {
inline constexpr int64_t deepest_small_multiply = 512;  // deeper ones go to the ordinary kernel
inline constexpr int64_t most_long_sums = 56 * 56;      // elements of A^T*B that are summed over lanes, not packed

// The same for arguments that are known to be sound, and no deeper than that.
template <class T>
OZR_API void multiply_small(const blas::GemmArguments<T>& g);

// y := alpha*A*x + beta*y, with the same sums as above in another order.
template <class R>
OZR_API void multiply_small_vector(int64_t m, int64_t n, R alpha, const R* a, int64_t lda, const R* x, int64_t incx,
                                   R beta, R* y);

// Any product that is faster without packing, also a small C with long sums. False: it isn't, and nothing is done.
template <class T>
bool multiply_unpacked(blas::GemmArguments<T> g);

// A transposed A with few rows is soon copied, and few columns are few rows of C^T.
template <class T>
bool has_few_rows(const blas::GemmArguments<T>& g) {
  return g.m * sizeof(T) <= 64 && g.n >= 16;
}
template <class T>
bool has_few_columns(const blas::GemmArguments<T>& g) {
  return !is_complex<T> && g.n * sizeof(T) <= 64 && g.m >= 16;
}

// Whether that is faster than packing, as measured.
template <class T>
bool is_small_multiply(const blas::GemmArguments<T>& g) {
  if (g.k > deepest_small_multiply) return false;
  const double size = static_cast<double>(g.m) * g.n * g.k * sizeof(T);
  const auto cube = [](double order) { return order * order * order * sizeof(double); };
  if (size <= cube(32)) return true;
  if (!is(g.transa, 'N')) return size <= cube(64) || has_few_rows(g) || has_few_columns(g);
  if (g.n <= 16 && g.k <= 16) return true;                            // A is hardly used again
  if (g.lda * sizeof(T) % 4096 == 0) return false;                    // its columns drive each other out of the cache
  const bool one_band = g.m * sizeof(T) <= 256 && is(g.transb, 'N');  // B is read once
  return one_band || (size <= cube(128) && g.m * g.n * sizeof(T) <= 1 << 20);
}

// Whether its results are those of the packed kernel, to the last bit: no sums over lanes or slices.
template <class T>
bool sums_in_order(const blas::GemmArguments<T>& g) {
  return g.k < 128 && (g.m > 8 || is(g.transb, 'N'));
}

}  // namespace ozr::core

#define OZR_SMALL_MULTIPLY(p, T)                                                                                    \
  extern "C" OZR_API void ozr_blas_ozr_##p##gemm_jit(OZR_GEMM_TYPES(T));                                            \
  namespace ozr::kernel {                                                                                           \
  inline void gemm_jit(OZR_PARAMS(OZR_GEMM_TYPES(T))) { ozr_blas_ozr_##p##gemm_jit(OZR_NAMES(OZR_GEMM_TYPES(T))); } \
  }
OZR_FOR_ELEMENTS(OZR_SMALL_MULTIPLY)
#undef OZR_SMALL_MULTIPLY
