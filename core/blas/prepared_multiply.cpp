// ozr_blas_ozr_jit_*: a small product that is described once and runs many times.
#include <new>

#include "common/letters.h"
#include "core/blas/engine/engine.h"
#include "core/blas/small_multiply.h"
#include "core/service/service.h"

// Checks and stores the sizes, letters and factors of a product once, so that later calls pass
// only the handle and three matrices. The caller gets a handle from create, asks runner for the
// function of the same precision, calls that with the handle as often as needed, and at the end
// gives the handle to destroy. The handle doesn't record its precision, so create and runner must
// be used with the same one.
struct ozr_jit_kernel {
  char transa, transb;
  int64_t m, n, k, lda, ldb, ldc;
  ozr::cdouble alpha, beta;  // hold a factor of any precision
};

namespace ozr::core {
namespace {

template <class T>
T factor(const cdouble& value) {
  // A real factor was widened to complex by create, so its real part gives it back unchanged.
  if constexpr (is_complex<T>) return T(value);
  else return static_cast<T>(value.real());
}

template <class T>
int32_t create(ozr_jit_kernel** kernel, ozr_letter transa, ozr_letter transb, ozr_in m, ozr_in n, ozr_in k,
               const T* alpha, ozr_in lda, ozr_in ldb, const T* beta, ozr_in ldc) {
  *kernel = nullptr;
  const auto operation = [](ozr_letter letter) { return is(letter, 'O') ? 'N' : *letter; };
  const char a = operation(transa), b = operation(transb);
  if (!blas::gemm_arguments_are_sound(&a, &b, *m, *n, *k, *lda, *ldb, *ldc)) return 2;
  void* const memory = ozr_serv_malloc(sizeof(ozr_jit_kernel), 0);
  if (!memory) return 1;
  *kernel = new (memory) ozr_jit_kernel{a, b, *m, *n, *k, *lda, *ldb, *ldc, *alpha, *beta};
  return 0;
}

template <class T>
void run(const ozr_jit_kernel* x, const T* a, const T* b, T* c) {
  const T alpha = factor<T>(x->alpha), beta = factor<T>(x->beta);
  kernel::gemm_jit(&x->transa, &x->transb, &x->m, &x->n, &x->k, &alpha, a, &x->lda, b, &x->ldb, &beta, c, &x->ldc);
}

// The handle isn't looked at: the element type alone picks the function.
template <class T>
auto runner(const ozr_jit_kernel*) {
  return &run<T>;
}

}  // namespace
}  // namespace ozr::core

#define EXPORT(p, T)                                                                                         \
  OZR_EXPORT(int32_t, ozr_blas_ozr_jit_create_##p##gemm, ozr::core::create<T>, ozr_jit_kernel**, ozr_letter, \
             ozr_letter, ozr_in, ozr_in, ozr_in, const T*, ozr_in, ozr_in, const T*, ozr_in)                 \
  OZR_EXPORT(ozr_jit_##p##gemm, ozr_blas_ozr_jit_get_##p##gemm_ptr, ozr::core::runner<T>, const ozr_jit_kernel*)
OZR_FOR_ELEMENTS(EXPORT)

extern "C" int32_t ozr_blas_ozr_jit_destroy(ozr_jit_kernel* kernel) {
  ozr_serv_free(kernel);
  return 0;
}
