// The serial matrix multiply: without packing where that doesn't pay.
#include "core/blas/engine/engine.h"
#include "core/blas/engine/products.h"
#include "core/blas/kernels.h"
#include "core/blas/small_multiply.h"
#include "core/common/rejected.h"

namespace ozr::core {
namespace {

template <class T>
void gemm(ozr_letter transa, ozr_letter transb, ozr_in m, ozr_in n, ozr_in k, const T* alpha, const T* a, ozr_in lda,
          const T* b, ozr_in ldb, const T* beta, T* c, ozr_in ldc) {
  // A rejected call returns here, with C as it was.
  if (rejected<T>("GEMM", -blas::wrong_gemm_argument(transa, transb, *m, *n, *k, *lda, *ldb, *ldc))) return;
  const blas::GemmArguments<T> g{transa, transb, *m, *n, *k, *alpha, a, *lda, b, *ldb, *beta, c, *ldc};
  // False means that the product is still to be done, so the call goes on to the packing engine.
  // In strict mode the unpacked way isn't even tried.
  if (!cbwr::strict() && multiply_unpacked(g)) return;
  const auto rows = blas::blas_initialize_matrix(nullptr, nullptr, transa, *m, *k, a, *lda);
  const auto columns = blas::blas_initialize_matrix(nullptr, nullptr, transb, *k, *n, b, *ldb);
  // The flag is true for the left factor and false for the right one. The target names no
  // triangle, so the whole of C is updated; gemmt passes one here.
  multiply(*m, *n, *k, *alpha, General<T>{Lines<T>::of_a(rows), true}, General<T>{Lines<T>::of_b(columns), false},
           *beta, Target<T>{c, *ldc});
}

}  // namespace
}  // namespace ozr::core

#define EXPORT_AS(name, T) OZR_EXPORT(void, name, ozr::core::gemm<T>, OZR_GEMM_TYPES(T))
// Each element type gets two exported names for the same function.
#define EXPORT(p, T) EXPORT_AS(ozr_blas_x##p##gemm, T) EXPORT_AS(ozr_blas_##p##gemm, T)
OZR_FOR_ELEMENTS(EXPORT)
