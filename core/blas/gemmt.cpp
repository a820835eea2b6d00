// One triangle of a general matrix product, which the published BLAS lacks: halves the triangle until a small square
// is left; what lies between the halves is an ordinary product.
#include <algorithm>

#include "common/builds.h"
#include "core/blas/kernels.h"

namespace {

template <class T>
struct Triangle {
  char uplo, transa, transb;
  int64_t k, lda, ldb, ldc;
  T alpha, beta;

  const T* rows_of_a(const T* a, int64_t i) const { return a + (transa == 'N' ? i : i * lda); }
  const T* columns_of_b(const T* b, int64_t j) const { return b + (transb == 'N' ? j * ldb : j); }

  void product(int64_t m, int64_t n, const T* a, const T* b, T factor, T* c, int64_t ld) const {
    ozr::kernel::gemm(&transa, &transb, &m, &n, &k, &alpha, a, &lda, b, &ldb, &factor, c, &ld);
  }

  void run(int64_t n, const T* a, const T* b, T* c) const {
    constexpr int64_t small = 48;
    if (n > small) {
      const int64_t h = n / 2;
      run(h, a, b, c);
      run(n - h, rows_of_a(a, h), columns_of_b(b, h), c + h + h * ldc);
      if (uplo == 'L') product(n - h, h, rows_of_a(a, h), b, beta, c + h, ldc);
      else product(h, n - h, a, columns_of_b(b, h), beta, c + h * ldc, ldc);
      return;
    }
    T square[small * small];
    product(n, n, a, b, T(0), square, n);
    for (int64_t j = 0; j < n; ++j)
      for (int64_t i = uplo == 'L' ? j : 0; i < (uplo == 'L' ? n : j + 1); ++i) {
        T& to = c[i + j * ldc];
        to = beta == T(0) ? square[i + j * n] : square[i + j * n] + beta * to;  // with beta 0, C may hold anything
      }
  }
};

char upper(ozr_letter letter) { return *letter >= 'a' ? *letter - 32 : *letter; }

template <class T>
void gemmt(ozr_letter uplo, ozr_letter transa, ozr_letter transb, ozr_in n, ozr_in k, const T* alpha, const T* a,
           ozr_in lda, const T* b, ozr_in ldb, const T* beta, T* c, ozr_in ldc) {
  if (*n < 1) return;
  Triangle<T>{upper(uplo), upper(transa), upper(transb), *k, *lda, *ldb, *ldc, *alpha, *beta}.run(*n, a, b, c);
}

}  // namespace

#define EXPORT_AS(name, T)                                                                                      \
  OZR_EXPORT(void, name, gemmt<T>, ozr_letter, ozr_letter, ozr_letter, ozr_in, ozr_in, const T*, const T*,      \
             ozr_in, const T*, ozr_in, const T*, T*, ozr_in)
#define EXPORT(p, T) EXPORT_AS(ozr_blas_x##p##gemmt, T) EXPORT_AS(ozr_blas_##p##gemmt, T)
OZR_FOR_ELEMENTS(EXPORT)
