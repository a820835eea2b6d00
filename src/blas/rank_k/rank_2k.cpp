// ozr_blas_?syr2k: C := alpha*(A*B^T + B*A^T) + beta*C, or with A and B transposed, on one triangle of C.
// ozr_blas_?her2k: the same with conjugate transposes, conj(alpha) for the second product and a real beta.
#include "blas/rank_k/driver.h"
#include "common/work.h"
#include "core/blas/kernels.h"

namespace ozr::blas {
namespace {

// A small C with a long depth: one threaded product W = alpha*op(A)*op(B) holds all there is to add, as W and W^T.
template <class T>
bool add_small_product(const TriangleUpdate<T>& x) {
  if (x.n > 128 || 16 * x.n > x.k || x.alpha == T(0)) return false;
  if (ozr_serv_cpu_detect() < cpu::avx2) return false;
  const int64_t n = x.n, ldw = (n + 63) / 64 * 64 + 32;
  const WorkArray<T> w(n * ldw, 1024);
  if (!w) return false;
  OZR_ROAD("rank_2k.small_product");
  const T zero = 0;
  entry::gemm(x.transa, x.transb, &n, &n, &x.k, &x.alpha, x.a, &x.lda, x.b, &x.ldb, &zero, w.data(), &ldw);
  const bool lower = option_code(x.uplo, "UL", -1) == uplo_lower;
  for (int64_t j = 0; j < n; ++j)
    for (int64_t i = lower ? j : 0, end = lower ? n : j + 1; i < end; ++i) {
      T& to = x.c[i + j * x.ldc];
      to = (x.beta == T(0) ? T(0) : x.beta * to) + w[i + j * ldw] + w[j + i * ldw];
    }
  return true;
}

// S is the type of beta.
template <Operation operation, class T, class S>
void rank_2k(ozr_letter uplo, ozr_letter trans, ozr_in n, ozr_in k, const T* alpha, const T* a, ozr_in lda, const T* b,
             ozr_in ldb, const S* beta, T* c, ozr_in ldc) {
  constexpr bool hermitian = operation == Operation::her2k_pass;
  const Factors letters = factors<T, hermitian>(trans);
  const TriangleUpdate<T> update{operation, uplo, letters.a, letters.b, *n,       *k, *alpha,
                                 a,         *lda, b,         *ldb,      T(*beta), c,  *ldc};
  if constexpr (!is_complex<T>)
    if (!update.changes_nothing() && update.is_sound() && add_small_product(update)) return;
  update_triangle_of_c(update, [&] {
    if constexpr (hermitian) kernel::her2k(uplo, trans, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
    else kernel::syr2k(uplo, trans, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
  });
}

}  // namespace
}  // namespace ozr::blas

#define EXPORT_AS(name, operation, T, S)                                                                              \
  extern "C" OZR_API void name(OZR_PARAMS(ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, const T*, ozr_in,         \
                                          const T*, ozr_in, const S*, T*, ozr_in)) {                                  \
    ozr::blas::rank_2k<ozr::blas::Operation::operation, T, S>(OZR_NAMES(                                              \
        ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, const T*, ozr_in, const T*, ozr_in, const S*, T*, ozr_in)); \
  }
#define EXPORT_SYR2K(p, T) EXPORT_AS(ozr_blas_##p##syr2k, syr2k_pass, T, T)
#define EXPORT_HER2K(p, T) EXPORT_AS(ozr_blas_##p##her2k, her2k_pass, T, ozr::real_t<T>)
OZR_FOR_ELEMENTS(EXPORT_SYR2K)
OZR_FOR_COMPLEX(EXPORT_HER2K)
