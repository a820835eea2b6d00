// Packing small elements once and multiplying with them many times: ozr_blas_gemm_<family>_pack and _compute.
#include "blas/packed/compute.h"
#include "core/blas/low_precision/call.h"

namespace ozr::blas::packed {
namespace {

template <class F>
struct Low : LowPrecision<F> {
  // A depth above 3072 may be cut into layers when C is small for the team: k = 8000 on 8 threads
  // gives 2 layers, as 3 doesn't divide 8.
  static constexpr GridRules grid_rules{3072, true};

  // Of rows of op(A), or of columns of op(B).
  static void sum_lines(const blas_matrix& source, bool is_a, int64_t first, int64_t count, int32_t* to) {
    // The depth runs along the columns of op(A) and the rows of op(B), so that is the length of
    // each sum.
    if (is_a) core::sum_lines(core::Lines<typename F::A>::of_a(source), first, count, source.cols, to);
    else core::sum_lines(core::Lines<typename F::B>::of_b(source), first, count, source.rows, to);
  }
};

template <class F>
void gemm_pack(ozr_letter which, ozr_letter trans, ozr_in m, ozr_in n, ozr_in k, const void* matrix, ozr_in ld,
               void* packed) {
  if (!is(which, 'A') && !is(which, 'B')) return;
  const char* operation = !trans || is(trans, 'N') ? "N" : "T";
  const auto x = Packing<Low<F>>::from(which, operation, *m, *n, *k, 1, matrix, *ld, packed);
  // Empty matrices, and kernels of another interface, get the plain layout, which compute later
  // reads as an ordinary untransposed matrix. Strips have their panel depth in the header, and
  // compute takes it from there.
  if (x.m < 1 || x.n < 1 || x.k < 1 || ozr_blas_get_kernel_api_version() != 2) return pack_plain(x);
  pack_blocked(x, thread_options());
}

template <class F, class O>
void integer_compute(ozr_letter transa, ozr_letter transb, ozr_letter offsetc, ozr_in m, ozr_in n, ozr_in k,
                     const float* alpha, const void* a, ozr_in lda, const O* ao, const void* b, ozr_in ldb, const O* bo,
                     const float* beta, int32_t* c, ozr_in ldc, const int32_t* co) {
  if (*m < 1 || *n < 1) return;
  using A = typename F::A;
  using B = typename F::B;
  core::IntegerResult<F> result(*alpha, *beta, *ao, *bo, offsetc, co, *k);
  // Kernels run with a factor of 1, since result holds alpha, beta and the offsets. It can't be
  // const: where a family stores sums, compute hands it those of each operand, or the plain
  // matrix.
  compute<Low<F>>({transa, a, *lda}, {transb, b, *ldb}, *k, 1, result, {c, *m, *n, *ldc},
                  [&](const Operand& x, const Operand& y) {
                    // Taken when neither operand has strips or k isn't positive. Plain packed
                    // operands arrive with the letter N and an ld of their own; alpha, beta and
                    // the offsets go on as the caller gave them, since result plays no part here.
                    entry::gemm(x.letter, y.letter, offsetc, m, n, k, alpha, static_cast<const A*>(x.data), &x.ld, ao,
                                static_cast<const B*>(y.data), &y.ld, bo, beta, c, ldc, co);
                  });
}

void bfloat16_compute(ozr_letter transa, ozr_letter transb, ozr_in m, ozr_in n, ozr_in k, const float* alpha,
                      const void* a, ozr_in lda, const void* b, ozr_in ldb, const float* beta, float* c, ozr_in ldc) {
  if (*m < 1 || *n < 1) return;
  const Operand x{transa, a, *lda}, y{transb, b, *ldb};
  // begin gives beta for the first panel of the depth and later panels add with 1, so C is scaled
  // once.
  Scaled<float> result{*beta};
  const int64_t depth = *alpha == 0 ? 0 : *k;  // then the operands aren't read, whatever they hold
  // A depth of 0 ends in this ordinary multiply, which gets the caller's own alpha and k and drops
  // the products itself when alpha is 0.
  compute<Low<bf16bf16f32>>(x, y, depth, *alpha, result, {c, *m, *n, *ldc}, [&](const Operand& p, const Operand& q) {
    ozr_blas_gemm_bf16bf16f32(p.letter, q.letter, m, n, k, alpha, static_cast<const ozr_bfloat16*>(p.data), &p.ld,
                              static_cast<const ozr_bfloat16*>(q.data), &q.ld, beta, c, ldc);
  });
}

}  // namespace
}  // namespace ozr::blas::packed

#define EXPORT_PACK(f)                                                                                           \
  OZR_EXPORT(void, ozr_blas_gemm_##f##_pack, ozr::blas::packed::gemm_pack<ozr::blas::f>, ozr_letter, ozr_letter, \
             ozr_in, ozr_in, ozr_in, const void*, ozr_in, void*)
// Packing has the same parameters in each family, so one macro serves; the compute functions
// differ, as bfloat16 takes no offsets.
OZR_FOR_LOW_PRECISION(EXPORT_PACK)
#define EXPORT_INTEGER(f, O)                                                                                           \
  OZR_EXPORT(void, ozr_blas_gemm_##f##_compute, ozr::blas::packed::integer_compute<ozr::blas::f>, ozr_letter,          \
             ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in, const float*, const void*, ozr_in, const O*, const void*, \
             ozr_in, const O*, const float*, int32_t*, ozr_in, const int32_t*)
EXPORT_INTEGER(s8u8s32, int8_t)
EXPORT_INTEGER(s16s16s32, int16_t)
OZR_EXPORT(void, ozr_blas_gemm_bf16bf16f32_compute, ozr::blas::packed::bfloat16_compute, ozr_letter, ozr_letter, ozr_in,
           ozr_in, ozr_in, const float*, const void*, ozr_in, const void*, ozr_in, const float*, float*, ozr_in)
