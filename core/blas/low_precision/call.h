// One multiply of small elements: its arguments by value, its blocks, and the serial kernels.
#pragma once

#include "common/letters.h"
#include "core/blas/gemm_arguments.h"
#include "core/blas/low_precision/offsets.h"

namespace ozr::blas {

// Carries the arguments of one small-element multiply by value, so that a driver can cut it into
// blocks and pass each to a serial kernel. The matrix views and the integer result are built from
// these fields on demand; the pointers are borrowed and must outlive the call.
template <class F>
struct LowCall {
  using A = typename F::A;
  using B = typename F::B;
  using C = typename F::C;
  using Offset = typename F::Offset;
  const char *transa, *transb, *offsetc;
  int64_t m, n, k;
  float alpha;
  const A* a;
  int64_t lda;
  Offset ao;
  const B* b;
  int64_t ldb;
  Offset bo;
  float beta;
  C* c;
  int64_t ldc;
  const C* co;

  static constexpr bool is_integer = std::is_same_v<C, int32_t>;

  // Both views have the shape after transposition: op(A) is m by k, op(B) is k by n.
  blas_matrix matrix_a() const { return blas_initialize_matrix(nullptr, nullptr, transa, m, k, a, lda); }
  blas_matrix matrix_b() const { return blas_initialize_matrix(nullptr, nullptr, transb, k, n, b, ldb); }
  core::IntegerResult<F> result() const {
    core::IntegerResult<F> r(alpha, beta, ao, bo, offsetc, co, k);
    r.use_matrix(true, matrix_a());
    r.use_matrix(false, matrix_b());
    return r;
  }

  LowCall block(Range rows, Range columns) const {
    LowCall g = tile_of(*this, rows, columns);
    const auto offset = core::offset_of_c(offsetc);
    // The offsets must move with the block: for rows from 100 on, the first is co[100]. A single
    // offset for all of C stays where it is.
    if (offset == core::OffsetOfC::one_a_row) g.co += rows.first;
    if (offset == core::OffsetOfC::one_a_column) g.co += columns.first;
    return g;
  }
};

}  // namespace ozr::blas

// The serial multiplies.
#define OZR_DECLARE_LOW_KERNEL(f)                                                      \
  extern "C" OZR_API void ozr_blas_xgemm_##f(const ozr::blas::LowCall<ozr::blas::f>*); \
  namespace ozr::kernel {                                                              \
  inline void gemm(const blas::LowCall<blas::f>& call) { ozr_blas_xgemm_##f(&call); }  \
  }
OZR_FOR_LOW_PRECISION(OZR_DECLARE_LOW_KERNEL)
#undef OZR_DECLARE_LOW_KERNEL
