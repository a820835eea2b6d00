// ozr_blas_gemm_s8u8s32, _s16s16s32 and _bf16bf16f32: the routes of a call are in `gemm`.
#include "blas/low_precision/driver.h"
#include "blas/low_precision/gemv.h"
#include "blas/low_precision/interface_1.h"

namespace ozr::blas {
namespace {

template <class F>
void gemm(const LowCall<F>& g) {
  if (g.m < 1 || g.n < 1) return;
  // With alpha 0 the products count for nothing, so a depth of 0 takes their place and leaves beta
  // and the offsets of C to apply. The second call has k = 0 and so passes this test.
  if (g.alpha == 0 && g.k > 0) {
    LowCall<F> nothing_to_add = g;
    nothing_to_add.k = 0;
    return gemm(nothing_to_add);
  }
  if (low_precision_jump_to_gemv(g)) return;
  if (ozr_blas_get_kernel_api_version() != 2) return low_precision_driver_v1(g);
  // 1.0 makes the product a double before the sizes are multiplied, so large ones can't overflow
  // an integer. Small calls skip setting up a team.
  if (threads_for_operations<typename F::A>(1.0 * g.m * g.n * g.k) <= 1) return kernel::gemm(g);
  gemm_thread_opts opts;
  initialize_thread_opts(opts);
  const double operations = 8.0 * g.m * g.n * g.k;
  thread_checker<float>(g.m, g.n, g.k, operations / operations_a_microsecond<float>(),
                        threads_for_operations<float>(operations), opts);
  if (opts.team_size == 1) return kernel::gemm(g);
  low_precision_driver(g, opts);
}

// Every letter but N asks for the transpose.
const char* operation(const char* letter) { return is(letter, 'N') ? "N" : "T"; }

template <class F, class O>
void integer_gemm(ozr_letter transa, ozr_letter transb, ozr_letter offsetc, ozr_in m, ozr_in n, ozr_in k,
                  const float* alpha, const typename F::A* a, ozr_in lda, const O* ao, const typename F::B* b,
                  ozr_in ldb, const O* bo, const float* beta, int32_t* c, ozr_in ldc, const int32_t* co) {
  // An empty C returns before alpha, beta, the offsets or the leading dimensions are read.
  if (*m < 1 || *n < 1) return;
  // A negative depth counts as 0. ao and bo are read here, while co stays a pointer, as the number
  // of its values depends on offsetc.
  gemm(LowCall<F>{operation(transa), operation(transb), offsetc, *m, *n, std::max<int64_t>(*k, 0), *alpha, a, *lda, *ao,
                  b, *ldb, *bo, *beta, c, *ldc, co});
}

void bfloat16_gemm(ozr_letter transa, ozr_letter transb, ozr_in m, ozr_in n, ozr_in k, const float* alpha,
                   const ozr_bfloat16* a, ozr_in lda, const ozr_bfloat16* b, ozr_in ldb, const float* beta, float* c,
                   ozr_in ldc) {
  if (*m < 1 || *n < 1) return;
  // bfloat16 has no offsets: zeros for A and B, and N with a null pointer for C, fill their places
  // in the shared call.
  gemm(LowCall<bf16bf16f32>{operation(transa), operation(transb), "N", *m, *n, std::max<int64_t>(*k, 0), *alpha, a,
                            *lda, 0, b, *ldb, 0, *beta, c, *ldc, nullptr});
}

}  // namespace
}  // namespace ozr::blas

#define EXPORT_INTEGER(f, A, B, O)                                                                               \
  OZR_EXPORT(void, ozr_blas_gemm_##f, ozr::blas::integer_gemm<ozr::blas::f>, ozr_letter, ozr_letter, ozr_letter, \
             ozr_in, ozr_in, ozr_in, const float*, const A*, ozr_in, const O*, const B*, ozr_in, const O*,       \
             const float*, int32_t*, ozr_in, const int32_t*)
// Both offsets are int8_t here, so the one for B is signed although the elements of B are
// unsigned.
EXPORT_INTEGER(s8u8s32, int8_t, uint8_t, int8_t)
EXPORT_INTEGER(s16s16s32, int16_t, int16_t, int16_t)
OZR_EXPORT(void, ozr_blas_gemm_bf16bf16f32, ozr::blas::bfloat16_gemm, ozr_letter, ozr_letter, ozr_in, ozr_in, ozr_in,
           const float*, const ozr_bfloat16*, ozr_in, const ozr_bfloat16*, ozr_in, const float*, float*, ozr_in)
